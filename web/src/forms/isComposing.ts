// Whether a key belongs to the word that an input method is still composing. In Safari, the Enter that ends the word
// comes after the composition, and only its old code tells.
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229;

// Such a key does nothing else: Enter takes the word, Escape gives it up, and arrows walk through what it may be. The field
// for code sees to that itself.
export function ignoreComposingKeys() {
  const ignore = (event: KeyboardEvent) => {
    if (isComposing(event) && !(event.target as HTMLElement).isContentEditable) event.stopImmediatePropagation();
  };
  addEventListener("keydown", ignore, true);
}
