import { expressionPattern } from "./expression";

// How a script gets a list or an object back from the text as which it arrives, and numbers from the texts in it.
const readers: Record<string, [string, string?]> = {
  javascript: ["JSON.parse", "Number"],
  python: ["json.loads", "float"],
  php: ["json_decode"], // which calculates with texts
};
const textOfDigits = /:"-?\d+(\.\d+)?"/;

// The first list or object that stands in quotes in a script that never reads any.
export function unreadValue(
  code: string,
  language: string,
  valueOf: (expression: string) => unknown,
): { expression: string; reader: string; toNumber?: string } | undefined {
  const [reader, toNumber] = readers[language] ?? [];
  if (!reader || code.includes(reader)) return undefined;
  const unread = [...code.matchAll(expressionPattern())].find(({ 0: whole, 1: expression, index }) => {
    const around = code.slice(Math.max(0, index - 1), index) + code.slice(index + whole.length)[0];
    const value = /^(["'`])\1$/.test(around) && valueOf(expression);
    return value && typeof value === "object";
  });
  if (!unread) return undefined;
  const hasNumbers = textOfDigits.test(JSON.stringify(valueOf(unread[1])));
  return { expression: unread[1], reader, toNumber: hasNumbers ? toNumber : undefined };
}
