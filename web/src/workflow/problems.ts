import { t } from "../state/language";
import { connectionsOf } from "./connections";
import { begins, startNode, type Condition, type Node, type Workflow } from "./document";
import { asText, expressionsIn, sourceOf } from "./expression";
import { isJson } from "./json";
import { findType, inWords, takesValues, typeTitle, type Setting } from "./nodeTypes";
import { scheduleProblem } from "./schedule";
import { settingsOf } from "./settings";
import { readTable, tables } from "./tables";

export type Problems = Map<string, string[]>;

function isEmpty({ kind }: Setting, value: unknown): boolean {
  if (kind in tables) return readTable(tables[kind], asText(value))?.length === 0;
  if (typeof value === "string") return !value.trim();
  // A condition that compares nothing.
  if (Array.isArray(value)) return value.every((part) => !asText(part?.value1 ?? part).trim());
  return value === undefined || value === null || (value === 0 && kind !== "number");
}

// What holds an expression is known only in a run.
const isFixed = (text: string) => expressionsIn(text).length === 0;
const isNoNumber = (text: string) => isFixed(text) && !/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text);

function conditionsProblem(conditions: Condition[]): string {
  const at = conditions.findIndex(
    ({ type, value1, value2 }) => type === "Number" && [value1, value2].map(asText).some(isNoNumber),
  );
  return at < 0 ? "" : t("field.compares_numbers", { number: at + 1 });
}

// What is wrong with a value that is there, by the kind of its setting.
function misfit(kind: string, value: unknown): string {
  const text = asText(value);
  if (!text.trim()) return "";
  if (kind === "number") return isNoNumber(text) || Number(text) < 0 ? t("field.no_number") : "";
  if (kind === "url") return /^(https?:\/\/|\{\{)/i.test(text) ? "" : t("field.no_address");
  if (kind === "path") return /[/?#\s]/.test(text.trim()) ? t("field.no_path") : "";
  if (kind === "addresses") return /^[\da-f.:;]+$/i.test(text.trim()) ? "" : t("field.no_addresses");
  if (kind === "schedule") return scheduleProblem(text);
  if (kind === "conditions" && Array.isArray(value)) return conditionsProblem(value);
  return kind in tables && !isJson(text) ? t("test.no_json") : "";
}

export interface Fault {
  missing: boolean;
  text: string;
}

// What keeps a setting from working, in words that stand beside its field. `ids`: those of all nodes.
export function settingFault(node: Node, setting: Setting, ids: Set<string>): Fault | undefined {
  const value = node.parameters[setting.key];
  if (setting.required && isEmpty(setting, value)) return { missing: true, text: t("canvas.required") };
  const sources = takesValues(node.template) ? expressionsIn(asText(value)).map(sourceOf) : [];
  const text = sources.some((id) => id && !ids.has(id)) ? t("field.source_gone") : misfit(setting.kind, value);
  return text ? { missing: false, text } : undefined;
}

export const idsOf = (workflow: Workflow): Set<string> => new Set(workflow.apps.map((node) => node.instId));

// What is wrong with the kind of a node or with its place in the workflow.
export function placeProblems(workflow: Workflow): (node: Node) => string[] {
  const first = startNode(workflow);
  const reached = new Set(workflow.apps.flatMap(connectionsOf).map(({ to }) => to));
  const catches = workflow.apps.some((node) => node.template === "error-trigger");
  return (node) => {
    const type = findType(node.template);
    if (!type) return [t("canvas.unknown_kind", { kind: node.template })];
    const problems = [];
    if (workflow.engine === "fast" && type.fast === false) problems.push(t("canvas.not_fast"));
    if (type.starts && node !== first && !catches) problems.push(t("canvas.second_start"));
    if (!begins(node.template) && !reached.has(node.instId)) problems.push(t("canvas.unreached"));
    if (node.template === "mcp-trigger" && !node.connections?.length)
      problems.push(t("field.no_tool", { node: typeTitle("mcp-tool") }));
    return problems;
  };
}

// What the server would refuse or what can't work, by node, in words.
export function findProblems(workflow: Workflow): Problems {
  const problems: Problems = new Map();
  const ids = idsOf(workflow);
  const ofPlace = placeProblems(workflow);
  for (const node of workflow.apps) {
    const texts = (node.isIgnore ? [] : settingsOf(node)).flatMap((setting) => {
      const fault = settingFault(node, setting, ids);
      const words = { setting: inWords(setting.title), problem: fault?.text ?? "" };
      return fault ? t(fault.missing ? "canvas.missing" : "field.wrong", words) : [];
    });
    texts.push(...ofPlace(node));
    if (texts.length > 0) problems.set(node.instId, texts);
  }
  return problems;
}
