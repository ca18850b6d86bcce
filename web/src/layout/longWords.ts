// The browser takes long to lay out a word of thousands of letters, in some scripts longer than anybody waits. It doesn't
// when a line may break after each of these pieces.
export const breakable = (text: string): string[] => text.split(/(\S{200})(?=\S)/u).filter(Boolean);
