// How the server writes values into a text: see src/engine/parameters/escaping.h, and for "lua" src/nodes/code/filled_code.cpp.
import { parseJson } from "../../api/json";
import { expressionPattern } from "./expression";
import { isJson, withoutExpressions } from "./json";
import { writeXml } from "./xml";

// Where an expression stands: `filled` is the result so far, `before` and `after` are the author's text around it.
interface Place {
  filled: string;
  before: string;
  after: string;
}

const inJsonString = (value: string) => JSON.stringify(value.replaceAll("\0", "")).slice(1, -1);

// Whether JSON lacks a member's value or an element where an expression gives nothing.
const lacksValue = ({ before, after }: Place) =>
  /\[\s*$/.test(before) ? /^\s*,/.test(after) : /[:,]\s*$/.test(before) && /^\s*[,\]}]/.test(after);

// Outside quotes a number, an object and a list stay what they are. Any other text becomes a string.
function asJsonValue(value: string): string {
  const list = parseJson(`[${value}]`);
  return Array.isArray(list) && list.length === 1 ? value : `"${inJsonString(value)}"`;
}

// Without a quotation mark or a brace, "[{{x}}]" may be a list or a text in brackets. Words fit both.
const mayBePlain = (text: string) => !/["{]/.test(withoutExpressions(text));
const isWord = (value: string) => !/["\\,:[\]{}]/.test(value);

// Where the text that the server's JsonScanner has read ends.
interface End {
  json: boolean;
  // What the string holds that is still open.
  string?: string;
}

// JSON begins with brackets that a quotation mark follows, wherever that is. In a text that lies within a JSON string,
// quotation marks between braces always begin strings.
function endOf(written: string, kind: "text" | "json" | "within string"): End {
  let open = 0;
  let braces = 0;
  let json = false;
  let string = 0; // where it begins
  for (let at = 0; at < written.length; at += 1) {
    const sign = written[at];
    if (string) {
      if (sign === "\\") at += 1;
      else if (sign === '"') string = 0;
    } else if ("{[".includes(sign)) {
      open += 1;
      if (sign === "{") braces += 1;
    } else if ("}]".includes(sign)) {
      open = Math.max(open - 1, 0);
      if (sign === "}") braces = Math.max(braces - 1, 0);
      json &&= open > 0;
    } else if (sign === '"') {
      json = open > 0;
      if (json || kind === "json" || (kind === "within string" && braces > 0)) string = at + 1;
    } else if (!json && !/[\s\d.,+-]/.test(sign)) open = 0;
  }
  return { json: json || kind === "json", string: string ? written.slice(string) : undefined };
}

// As the reader of a JSON string sees it. A backslash before a value, for which "0" stands, is literal.
const unescaped = (string: string) =>
  string.replace(/\\([^])/g, (escape, sign: string) => (sign === "0" ? escape : "nrt".includes(sign) ? " " : sign));

const isWholeJson = (text: string) => /^\s*["{[]/.test(withoutExpressions(text)) && isJson(text);

function inText(text: string): (value: string, place: Place) => string {
  const isWhole = isWholeJson(text);
  function write(value: string, place: Place, written: string, kind: Parameters<typeof endOf>[1]): string {
    const { json, string } = endOf(written, kind);
    if (string !== undefined) {
      const backslash = string.replace(/\\[^]/g, "").endsWith("\\") ? "\\" : "";
      return backslash + inJsonString(write(value, place, unescaped(string), "within string"));
    }
    if (!json) return value;
    if (!value) return lacksValue(place) ? "null" : "";
    return mayBePlain(text) && isWord(value) ? value : asJsonValue(value);
  }
  return (value, place) => write(value, place, withoutExpressions(place.before), isWhole ? "json" : "text");
}

// With the quotation mark that ends it, if there is one.
const luaString = /"(?:\\[^]|[^"\\])*("?)|'(?:\\[^]|[^'\\])*('?)/g;

function inLua(value: string, { before }: Place): string {
  if ([...before.matchAll(luaString)].some(([, double, single]) => !double && !single))
    return inJsonString(value).replaceAll("'", "\\'");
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

// As an earlier step has encoded it.
const isPercentEncoded = (value: string) => value.includes("%") && /^([\w.~+-]|%[\da-f]{2})+$/i.test(value);

function partOfUrl(value: string, { filled, after }: Place) {
  if (!filled) return "beginning";
  if (/[?#]/.test(filled)) return /^[^?#]*\?$/.test(filled) && /^(#|$)/.test(after) ? "whole query" : "query";
  const host = filled.replace(/^.*?:\/\//, "");
  if (host.includes("/")) return "path";
  if (!/^([/?#]|$)/.test(after.replace(expressionPattern(), ""))) return "host";
  if (!host) return "beginning";
  return value.startsWith("/") ? "path" : "host";
}

function inUrl(given: string, place: Place): string {
  const value = given.replace(/\r?\n$/, ""); // which all has that a script prints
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

// Between two "&" the author passes finished pairs.
const isWholePair = ({ before, after }: Place) => /(^|&)\s*$/.test(before) && /^\s*(&|$)/.test(after);

function writerFor(text: string, escaping: string): (value: string, place: Place) => string {
  if (escaping === "lua") return inLua;
  if (escaping === "url") return inUrl;
  const isWhole = expressionPattern().exec(text)?.[0] === text;
  if (escaping === "none" || isWhole) return (value) => value;
  const write = inText(text);
  // Many services take JSON under any Content-Type.
  if (isWholeJson(text)) return write;
  if (escaping === "form")
    return (value, place) => {
      const written = write(value, place);
      return isWholePair(place) || isPercentEncoded(written) ? written : percentEncoded(written);
    };
  return escaping === "xml" ? (value, place) => writeXml(write(value, place), place.before) : write;
}

// How values are written into a body with this Content-Type.
export function escapingFor(contentType: string): string {
  const type = contentType.split(";")[0].trim().toLowerCase();
  if (type === "application/x-www-form-urlencoded") return "form";
  return /^(text|application)\/xml$|\+xml$/.test(type) ? "xml" : "";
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
