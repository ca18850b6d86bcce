import { isLongNumber, isRecord } from "../../api/json";
import { composed } from "../../state/composed";

// Behind a node's id and "output" come names that people have chosen, in any script. The last two signs join letters.
const nameSigns = String.raw`\p{L}\p{M}\p{N}\u200c\u200d`;
const blank = String.raw`[ \t\n\f\r]`;
const words = (sign: string) => `${sign}+(?:${blank}+${sign}+)*`;
const path = words(String.raw`[\w.\-*#()]`);
const outputPath = String.raw`[\w\-]+\.output\.${blank}*${words(String.raw`[\w.\-*#()${nameSigns}]`)}`;

// An expression between double braces, as the server recognises it. The blanks around it don't belong to it.
export const expressionPattern = () =>
  new RegExp(String.raw`\{\{${blank}*(?:(${outputPath}|${path})${blank}*)?\}\}`, "gu");

export const expressionsIn = (text: string): string[] =>
  [...text.matchAll(expressionPattern())].map(([, expression = ""]) => expression);

// Parts of a path that an expression can hold.
const partSigns = String.raw`\w \-${nameSigns}`;
const wholePart = new RegExp(`^[${partSigns}*]+$`, "u");
const otherSigns = new RegExp(`[^${partSigns}]+`, "gu");
export const maybePart = (part: string): boolean => wholePart.test(part);

// Finds the parts that lead to an object's members. "*" stands there for one or more signs that no expression can hold. A
// name that differs from another one only in them has no part.
export function partsFor(names: string[]): (name: string) => string {
  const starred = (name: string) => name.replace(otherSigns, "*").trimEnd();
  let counts: Map<string, number> | undefined;
  function count() {
    const found = new Map<string, number>();
    for (const part of names.map(starred)) found.set(part, (found.get(part) ?? 0) + 1);
    return found;
  }
  return (name) => {
    if (maybePart(name) && !name.includes("*")) return name;
    counts ??= count();
    return counts.get(starred(name)) === 1 ? starred(name) : "";
  };
}

// The part of a node's latest output. In a loop "0" would stay with the first pass.
export const outputExpression = (id: string, path: string[]): string => [id, "output", "-1", ...path].join(".");

// The id of the node that an expression reads; "" for a variable, a function or a pattern.
export function sourceOf(expression: string): string {
  const [id] = expression.split(".");
  return id === "var" || /[(*]/.test(id) ? "" : id;
}

// Stands for a part that an output doesn't have, and for the output of a pass that gave none. A run takes an empty text for
// it.
export const absent = Symbol("absent");
const isThere = (value: unknown): boolean => value !== absent;

// Stands for the last pass of a node that repeats itself, when that one failed. Whoever counts from the end still finds what the
// passes before it gave last.
export class Failed {
  constructor(readonly before: unknown) {}
}

// What nodes gave, one element for each pass.
export type Outputs = Map<string, unknown[]>;

function step(value: unknown, part: string): unknown {
  // An output that is still on the server.
  if (value === undefined) return undefined;
  if (!value || typeof value !== "object") return absent;
  if (!Array.isArray(value)) {
    // An expression loses the blanks at its end, and with them those of a name. Accents may be characters of their own.
    const plain = (name: string) => composed(name.trimEnd());
    const name = Object.hasOwn(value, part) ? part : Object.keys(value).find((each) => plain(each) === plain(part));
    return name === undefined ? absent : (value as Record<string, unknown>)[name];
  }
  if (part === "#") return value.length;
  const at = /^-?\d+$/.test(part) ? Math.max(Number(part), -value.length) : Infinity;
  return value.length > 0 && at < value.length ? value.at(at) : absent;
}

const fromStart = (passes: unknown[]) => passes.map((pass) => (pass instanceof Failed ? absent : pass));
const fromEnd = (passes: unknown[]) =>
  passes.map((pass) => (pass instanceof Failed ? pass.before : pass)).filter(isThere);

// What "-1" stands for: the last pass that gave something. A node in the same loop has read each of them when it was the
// last, and may need a part that only some have.
const latestPasses = (passes: unknown[], isInLoop: boolean) => fromEnd(passes).slice(isInLoop ? 0 : -1);

// The value behind "node.output.0.name" among the outputs at hand; undefined when it isn't known yet.
export function evaluate(expression: string, outputs: Outputs, isInLoop = false): unknown {
  const [id, member, ...path] = expression.split(".");
  const passes = outputs.get(id);
  if (member !== "output" || !passes || expression.includes("*")) return undefined;
  if (path[0] !== "-1") return path.reduce<unknown>(step, (path[0]?.startsWith("-") ? fromEnd : fromStart)(passes));
  const values = latestPasses(passes, isInLoop).map((output) => path.slice(1).reduce(step, output));
  return values.some(isThere) ? values.filter(isThere).at(-1) : absent;
}

const merge = (earlier: unknown, later: unknown): unknown =>
  isRecord(earlier) && isRecord(later) && !isLongNumber(later)
    ? {
        ...earlier,
        ...Object.fromEntries(Object.entries(later).map(([key, part]) => [key, merge(earlier[key], part)])),
      }
    : later;

// A node's latest output, with all parts that `evaluate` finds there.
export const latestOutput = (id: string, outputs: Outputs, isInLoop = false): unknown =>
  latestPasses(outputs.get(id) ?? [], isInLoop).reduce(merge, undefined);

export const asText = (value: unknown): string =>
  value === undefined || value === null ? "" : typeof value === "string" ? value : JSON.stringify(value);
