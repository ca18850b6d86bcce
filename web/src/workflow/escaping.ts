// How the server writes values into a text: see src/engine/parameters/escaping.cpp, and for "lua" src/nodes/scripts/filled_code.cpp.
import { expressionPattern } from "./expression";
import { isJson, takenApart, withoutExpressions } from "./json";

// Where an expression stands: `filled` is the result so far, `before` and `after` are the author's text around it.
interface Place {
  filled: string;
  before: string;
  after: string;
}

const isStructure = (text: string) => typeof takenApart(text) !== "string";
const inJsonString = (value: string) => JSON.stringify(value.replaceAll("\0", "")).slice(1, -1);
const inAnyQuotes = (value: string) => inJsonString(value).replaceAll("'", "\\'");

// Whether JSON lacks a member's value or an element where an expression gives nothing.
const lacksValue = ({ filled, after }: Place) =>
  /\[\s*$/.test(filled) ? /^\s*,/.test(after) : /[:,]\s*$/.test(filled) && /^\s*[,\]}]/.test(after);

const inJson = (value: string, place: Place) =>
  place.before.replace(/\\./g, "").split('"').length % 2 === 0
    ? inJsonString(value)
    : isStructure(value)
      ? value
      : value || !lacksValue(place)
        ? inAnyQuotes(value)
        : "null";

// A single string, or several objects with a line each.
const resemblesJson = (text: string) => /^\s*[[{][[{\s]*"/.test(text) || (/^\s*"/.test(text) && isJson(text));

function inLua(value: string, { before }: Place): string {
  if (/["']/.test(before.replace(/"(\\.|[^"\\])*"|'(\\.|[^'\\])*'/g, ""))) return inAnyQuotes(value);
  if (!value) return "nil";
  return /^(-?\d+(\.\d+)?([eE][-+]?\d+)?|true|false)$/.test(value.trim()) ? value.trim() : `"${inJsonString(value)}"`;
}

const percentEncoded = (value: string, kept = "") =>
  [...new TextEncoder().encode(value.replaceAll("\0", ""))]
    .map((byte) => {
      const sign = String.fromCharCode(byte);
      return /[\w.~-]/.test(sign) || kept.includes(sign)
        ? sign
        : `%${byte.toString(16).toUpperCase().padStart(2, "0")}`;
    })
    .join("");

function partOfUrl(value: string, { filled, after }: Place) {
  if (!filled) return "beginning";
  if (/[?#]/.test(filled)) return /^[^?#]*\?$/.test(filled) && /^(#|$)/.test(after) ? "whole query" : "query";
  const host = filled.replace(/^.*?:\/\//, "");
  if (host.includes("/")) return "path";
  if (!/^([/?#]|$)/.test(after.replace(expressionPattern(), ""))) return "host";
  if (!host) return "beginning";
  return value.startsWith("/") ? "path" : "host";
}

function inUrl(value: string, place: Place): string {
  const part = partOfUrl(value, place);
  if (part === "beginning") return value;
  if (part === "whole query") return value.replaceAll("#", "%23");
  return percentEncoded(value, { host: ":[]", path: "/", query: "" }[part]);
}

// Whether the path has a segment ".." that touches the characters from `begin` to `end`.
function leadsUp(url: string, [begin, end]: number[]): boolean {
  const segments = url.slice(url.lastIndexOf("/", begin), end) + url.slice(end).split(/[/?#]/)[0];
  return `${segments}/`.includes("/../");
}

function writerFor(text: string, escaping: string): (value: string, place: Place) => string {
  if (escaping === "lua") return inLua;
  if (escaping === "url") return inUrl;
  const isWhole = expressionPattern().exec(text)?.[0] === text;
  if (escaping === "none" || isWhole) return (value) => value;
  if (isStructure(withoutExpressions(text))) return inJson;
  if (escaping !== "json") return inAnyQuotes;
  return resemblesJson(withoutExpressions(text)) ? inJsonString : (value) => value;
}

// `values` has one for each expression in their order; undefined where it isn't known.
export function fillText(text: string, values: (string | undefined)[], escaping: string) {
  const write = writerFor(text, escaping);
  const inPath: number[][] = [];
  let filled = "";
  let end = 0;
  for (const [at, match] of [...text.matchAll(expressionPattern())].entries()) {
    filled += text.slice(end, match.index);
    end = match.index + match[0].length;
    const value = values[at];
    const place = { filled, before: text.slice(0, match.index), after: text.slice(end) };
    filled += value === undefined ? "…" : write(value, place);
    if (escaping === "url" && partOfUrl(value ?? "", place) === "path")
      inPath.push([place.filled.length, filled.length]);
  }
  filled += text.slice(end);
  return { text: filled, leadsUp: inPath.some((range) => leadsUp(filled, range)) };
}
