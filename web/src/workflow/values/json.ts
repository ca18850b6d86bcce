import { parseJson } from "../../api/json";
import { expressionPattern } from "./expression";

export const withoutExpressions = (text: string) => text.replace(expressionPattern(), "0");

// Whether the author of a text that may be anything means it as JSON.
export const looksLikeJson = (text: string): boolean => /^\s*(\{|\[\s*($|["\d{[\]]))/.test(withoutExpressions(text));

// Whether it is JSON, whatever its expressions will stand for.
export const isJson = (text: string): boolean => parseJson(withoutExpressions(text)) !== undefined;

// The object or list that a model has written, often as a block of Markdown code.
export function writtenJson(text: string): unknown {
  const lines = text.trim().split("\n");
  const isBlock = /^```\w*\s*$/.test(lines[0]) && lines.at(-1)!.trim() === "```";
  const value = takenApart(isBlock ? lines.slice(1, -1).join("\n") : text);
  return typeof value === "object" ? value : undefined;
}

// As nodes hand a text on: an object or a list is parsed, everything else stays a text.
export const takenApart = (text: string): unknown => (/^\s*[{[]/.test(text) ? (parseJson(text) ?? text) : text);
