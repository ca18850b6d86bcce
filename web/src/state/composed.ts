// With each accented letter as one character, whatever keyboard or system has written it. Browsers take long to put
// thousands of accents behind one letter in order, so these stay as they are.
export const composed = (text: string): string => (/\p{M}{31}/u.test(text) ? text : text.normalize());
