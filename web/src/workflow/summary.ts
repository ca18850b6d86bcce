import { formatNumber, labelled } from "../state/formats";
import type { Node } from "./document";
import { counts, findType, isApi, originOf, typeTitle } from "./nodeTypes";
import { conditionInWords } from "./values/comparisons";
import { describeSchedule } from "./values/scheduleWords";

const telling = ["text", "long-text", "url", "data", "records", "chart", "sql", "lua", "variable"];

// The setting that tells most about what a node does, as its card shows it; with expressions still in it.
export function summaryOf(node: Node): string {
  const { parameters } = node;
  if (node.desc) return node.desc;
  if (isApi(node.template)) return `${parameters.method} …/${parameters.module}/${parameters.function}`;
  for (const setting of findType(node.template)?.settings ?? []) {
    const value = parameters[setting.key];
    if (!value || !counts(setting, node)) continue;
    if (setting.unit && Number(value))
      return labelled(typeTitle(node.template), formatNumber(Number(value), { style: "unit", unit: setting.unit }));
    if (setting.kind === "conditions" && Array.isArray(value) && value.length > 0)
      return value
        .filter(({ value1 }) => value1)
        .map(conditionInWords)
        .join(parameters.relation === "or" ? " / " : " + ");
    if (setting.kind === "schedule") return describeSchedule(String(value)) || String(value);
    if (telling.includes(setting.kind) && typeof value === "string" && value !== "{}" && value !== node.name)
      return value;
  }
  const kind = typeTitle(node.template);
  // A long name needs the room more, and "Script 2" says its kind already.
  const shown = node.name.length > 21 || node.name.startsWith(kind) ? "" : kind;
  return [shown, originOf(node.template)].filter(Boolean).join(" · ");
}
