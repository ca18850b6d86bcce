import { t } from "../state/language";
import { comparisonKey } from "./comparisons";
import type { Condition, Node } from "./document";
import { counts, findType, isApi, typeTitle } from "./nodeTypes";

const inOneLine = (condition: Condition) =>
  [
    condition.value1,
    t(`condition.${comparisonKey(condition.operation)}`),
    condition.type === "Boolean" ? "" : condition.value2,
  ]
    .join(" ")
    .trim();

// The setting that tells most about what a node does, as its card shows it; with expressions still in it.
export function summaryOf(node: Node): string {
  const { parameters } = node;
  if (node.desc) return node.desc;
  if (isApi(node.template)) return `${parameters.method} …/${parameters.module}/${parameters.function}`;
  for (const setting of findType(node.template)?.settings ?? []) {
    const value = parameters[setting.key];
    if (!value || !counts(setting, node)) continue;
    if (setting.kind === "conditions" && Array.isArray(value) && value.length > 0)
      return value
        .filter(({ value1 }) => value1)
        .map(inOneLine)
        .join(parameters.relation === "or" ? " / " : " + ");
    if (["text", "long-text", "variable"].includes(setting.kind) && typeof value === "string") return value;
  }
  const kind = typeTitle(node.template);
  return kind === node.name ? "" : kind;
}
