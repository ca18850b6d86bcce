import { t } from "../../state/language";
import { findNode, type Condition, type Workflow } from "../document";
import type { Setting } from "../nodeTypes";
import { conditionInWords } from "../values/comparisons";
import { asText, expressionPattern } from "../values/expression";
import { describeSchedule } from "../values/scheduleWords";
import { choiceName, describeExpression } from "../words";

// One side of a changed value: the part that differs, and a little of what stands around it.
export interface Excerpt {
  lead: string;
  changed: string;
  tail: string;
}

// Their values are secrets, or ids that tell nobody anything.
const unshownKinds = ["password", "credential", "workflow"];
const contextLength = 60;
const maxLength = 400;

export const mayShow = (setting: Setting | undefined): setting is Setting =>
  setting !== undefined && !unshownKinds.includes(setting.kind);

function itemInWords(item: unknown, setting: Setting, workflow: Workflow): string {
  const { kind } = setting;
  const text = asText(item);
  if (kind === "switch") return t(item ? "workflows.on" : "workflows.off");
  if (!item) return text;
  if (kind === "conditions") return conditionInWords(item as Condition);
  if (kind === "choice") return choiceName(setting, text);
  if (kind === "schedule") return describeSchedule(text) || text;
  if (kind === "nodes") return findNode(workflow, text)?.name ?? text;
  if (kind === "snippet" || kind === "snippets") return text.split("/").at(-1)!;
  return text;
}

// A setting's value in the words of its form, a list with one line for each item.
export function valueInWords(value: unknown, setting: Setting, workflow: Workflow): string {
  return (Array.isArray(value) ? value : [value])
    .map((item) => itemInWords(item, setting, workflow))
    .join("\n")
    .replace(expressionPattern(), (_, expression) => `{{${describeExpression(workflow, expression)}}}`);
}

// Without the lines that both texts have, unless only their order has changed.
function withoutCommonLines(texts: string[]): string[] {
  const lines = texts.map((text) => text.split("\n"));
  const known = lines.map((own) => new Set(own));
  const rest = lines.map((own, side) => own.filter((line) => !known[1 - side].has(line)).join("\n"));
  return rest.some(Boolean) ? rest : texts;
}

const firstOf = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text);
const lastOf = (text: string, length: number) => (text.length > length ? `…${text.slice(-length)}` : text);

// The old and the new text, cut to where they differ. Words stay whole.
export function excerpts(before: string, after: string): Excerpt[] {
  const sides = withoutCommonLines([before, after]).map((text) => text.match(/[\p{L}\p{N}]+|./gsu) ?? []);
  const [old, now] = sides;
  const shorter = Math.min(old.length, now.length);
  let lead = 0;
  while (lead < shorter && old[lead] === now[lead]) lead++;
  let tail = 0;
  while (lead + tail < shorter && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  return sides.map((words) => ({
    lead: lastOf(words.slice(0, lead).join(""), contextLength),
    changed: firstOf(words.slice(lead, words.length - tail).join(""), maxLength),
    tail: firstOf(words.slice(words.length - tail).join(""), contextLength),
  }));
}
