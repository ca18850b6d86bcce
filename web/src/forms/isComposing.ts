// Whether a key belongs to the word that an input method is still composing. In Safari, the Enter that ends the word
// comes after the composition, and only its old code tells.
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229;
