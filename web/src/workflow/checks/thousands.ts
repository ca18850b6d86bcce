import { isRecord } from "../../api/json";
import { allColumns } from "../../api/workspace/dataTables";
import { numbersMeant } from "../../state/entered";
import { formatNumber } from "../../state/formats";
import { t } from "../../state/language";
import { columnsFor, isOfRows } from "../dataTables";
import type { Node } from "../document";
import type { Setting } from "../nodeTypes";
import type { Resources } from "../resources";
import { asText } from "../values/expression";

// Workflows read numbers as programs write them. Where a point parts thousands, "1.000" is hardly meant as one.

function numbersIn(node: Node, { kind }: Setting, value: unknown, resources: Resources): unknown[] {
  if (kind === "number" || kind === "integer") return [value];
  const entries = Array.isArray(value) ? value.filter(isRecord) : [];
  if (kind === "conditions")
    return entries.filter(({ type }) => type === "Number").flatMap(({ value1, value2 }) => [value1, value2]);
  const columns = allColumns(columnsFor(node, resources) ?? []);
  const isNumber = (name: unknown) => columns.some((column) => column.name === name && column.type === "number");
  if (kind === "data-filters")
    return entries.filter(({ column }) => isNumber(column)).flatMap(({ value, value2 }) => [value, value2]);
  return isOfRows(kind)
    ? entries.flatMap((row) =>
        Object.keys(row)
          .filter(isNumber)
          .map((name) => row[name]),
      )
    : [];
}

// In words: a number of the setting means another one than people of this language read.
export function thousandsProblem(node: Node, setting: Setting, value: unknown, resources: Resources): string {
  for (const number of numbersIn(node, setting, value, resources)) {
    const text = asText(number).trim();
    const [thousands, meaning] = numbersMeant(text);
    if (meaning !== undefined && text.includes("."))
      return t("field.thousands", { value: text, meaning: formatNumber(Number(meaning)), thousands });
  }
  return "";
}
