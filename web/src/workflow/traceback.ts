// Interpreters and databases point at a mistake with a line of "^" and "~" below the line of code. That works only
// while neither line is wrapped.
const pointer = /^(.*)\n([\t ]*)([~^]+) *$/gm;

// The text without those lines, in parts of which every second one is what was pointed at.
export function splitAtPointers(text: string): string[] {
  const parts = [""];
  let at = 0;
  for (const { 0: whole, 1: code, 2: gap, 3: marks, index } of text.matchAll(pointer)) {
    const end = gap.length + marks.length;
    // A pointer to something missing lies beyond the line's end.
    const letters = [...code.padEnd(end)];
    parts[parts.length - 1] += text.slice(at, index) + letters.slice(0, gap.length).join("");
    parts.push(letters.slice(gap.length, end).join(""), letters.slice(end).join(""));
    at = index + whole.length;
  }
  parts[parts.length - 1] += text.slice(at);
  return parts;
}
