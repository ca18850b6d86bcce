import { t } from "../state/language";
import { connectionsOf, startNode, type Node, type Workflow } from "./document";
import { counts, findType, inWords } from "./nodeTypes";

export type Problems = Map<string, string[]>;

function isEmpty(value: unknown): boolean {
  if (typeof value === "string") return !value.trim();
  // A condition that compares nothing.
  if (Array.isArray(value)) return value.every((part) => isEmpty(part?.value1 ?? part));
  return value === undefined || value === null || value === 0;
}

export function missingSettings(node: Node): string[] {
  const settings = findType(node.template)?.settings ?? [];
  return settings
    .filter((setting) => setting.required && counts(setting, node) && isEmpty(node.parameters[setting.key]))
    .map((setting) => setting.key);
}

// What the server would refuse or what can't work, by node, in words.
export function findProblems(workflow: Workflow): Problems {
  const problems: Problems = new Map();
  const add = (node: Node, text: string) => problems.set(node.instId, [...(problems.get(node.instId) ?? []), text]);
  const first = startNode(workflow);
  const reached = new Set(workflow.apps.flatMap(connectionsOf).map(({ to }) => to));
  const catches = workflow.apps.some((node) => node.template === "error-trigger");
  for (const node of workflow.apps) {
    const type = findType(node.template);
    if (!type) {
      add(node, t("canvas.unknown_kind", { kind: node.template }));
      continue;
    }
    for (const key of missingSettings(node))
      add(
        node,
        t("canvas.missing", { setting: inWords(type.settings!.find((setting) => setting.key === key)!.title) }),
      );
    if (workflow.engine === "fast" && type.fast === false) add(node, t("canvas.not_fast"));
    if (type.starts && node !== first && !catches) add(node, t("canvas.second_start"));
    if (!type.starts && node.template !== "error-trigger" && !reached.has(node.instId))
      add(node, t("canvas.unreached"));
  }
  return problems;
}
