import { isRecord } from "../../api/json";
import { expressionPattern } from "./expression";

// An output may be long and deep, and its records are never far from its beginning.
const maxDepth = 3;
const maxMembers = 100;

function pathIn(value: unknown, depth = 1): string[] | undefined {
  if (!isRecord(value) || depth > maxDepth) return undefined;
  const members = Object.entries(value).slice(0, maxMembers);
  const list = members.find(([, member]) => Array.isArray(member) && member.some(isRecord));
  if (list) return [list[0]];
  for (const [name, member] of members) {
    const path = pathIn(member, depth + 1);
    if (path) return [name, ...path];
  }
  return undefined;
}

// Where the records are in the only value of a text, such as "rows" or "body.orders"; "" when it is one record itself, or a
// list of them.
export function partWithRecords(text: string, valueOf: (expression: string) => unknown): string {
  const [whole, expression] = expressionPattern().exec(text.trim()) ?? [];
  return expression && whole === text.trim() ? (pathIn(valueOf(expression))?.join(".") ?? "") : "";
}
