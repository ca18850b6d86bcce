// A program with its arguments, as people type it in a shell. Only quotes and backslashes mean something.
const word = /(?:[^\s"'\\]|\\[^]|"(?:[^"\\]|\\[^])*"|'[^']*')+/g;
const piece = /\\([^])|"((?:[^"\\]|\\[^])*)"|'([^']*)'/g;

// Undefined when a quote isn't closed.
export function splitCommand(line: string): string[] | undefined {
  if (line.replace(word, "").trim()) return undefined;
  return (line.match(word) ?? []).map((text) =>
    text.replace(piece, (_, escaped, double, single) => escaped ?? single ?? double.replace(/\\(["\\])/g, "$1")),
  );
}

export const joinCommand = (words: string[]): string =>
  words.map((text) => (/^[^\s"'\\]+$/.test(text) ? text : `"${text.replace(/["\\]/g, "\\$&")}"`)).join(" ");

// Variables as lines "NAME=value". A value with line breaks or quotes stands in JSON's quotes.
export const joinVariables = (variables: Record<string, string> = {}): string =>
  Object.entries(variables)
    .map(([name, value]) => `${name}=${/[\n"]|^\s|\s$/.test(value) ? JSON.stringify(value) : value}`)
    .join("\n");

// Undefined when a line is none.
export function splitVariables(text: string): Record<string, string> | undefined {
  const variables: Record<string, string> = {};
  for (const line of text.split("\n").filter((each) => each.trim())) {
    const [, name, value] = /^([^\s=]+)\s*=\s*([^]*)/.exec(line.trim()) ?? [];
    if (name === undefined) return undefined;
    try {
      variables[name] = value.startsWith('"') ? String(JSON.parse(value)) : value;
    } catch {
      variables[name] = value;
    }
  }
  return variables;
}
