import { isRecord } from "../api/json";
import { allColumns, type Column, type ColumnType } from "../api/workspace/dataTables";
import { t } from "../state/language";
import { findNode, type Node, type Workflow } from "./document";
import { findType, type Setting } from "./nodeTypes";
import type { Resources } from "./resources";
import { asText, expressionsIn } from "./values/expression";

// The settings of nodes that work on a data table: the table itself, and lists of rows or conditions that name its
// columns.

export const isOfRows = (kind: string): boolean => kind.startsWith("data-rows");
export const isTableList = (kind: string): boolean => isOfRows(kind) || kind === "data-filters";

// The columns of the table that a node has chosen, if it is known.
export function columnsFor({ template, parameters }: Node, { dataTables }: Resources): Column[] | undefined {
  const key = findType(template)?.settings?.find(({ kind }) => kind === "data-table")?.key ?? "";
  return dataTables?.find(({ uid }) => uid === parameters[key])?.columns;
}

// The type of the column whose cell an expression reads from the rows that a node has found.
export function columnTypeOf(expression: string, workflow: Workflow, resources: Resources): string | undefined {
  const [id, , , member, ...path] = expression.split(".");
  const source = findNode(workflow, id);
  const columns = source && member === "rows" && columnsFor(source, resources);
  return columns ? allColumns(columns).find(({ name }) => name === path.at(-1))?.type : undefined;
}

// How people type a value of each type.
export const exampleCells: Record<ColumnType, string | undefined> = {
  string: undefined,
  number: "12.5",
  boolean: "true",
  datetime: "2026-12-31 18:30",
};

const isBlank = (value: unknown) => !asText(value).trim();

export const isBlankRow = (row: unknown): boolean => !isRecord(row) || Object.values(row).every(isBlank);

// In words: a row to change has no id.
export function missingId(kind: string, rows: unknown): string {
  if (kind !== "data-rows-by-id" || !Array.isArray(rows)) return "";
  const at = rows.findIndex((row) => isBlank(row?.id));
  return at < 0 ? "" : t("data_rows.no_id", { number: at + 1 });
}

// In words: the table doesn't have a column that the setting names.
export function columnProblem(node: Node, { kind }: Setting, value: unknown, resources: Resources): string {
  const columns = columnsFor(node, resources);
  if (!columns || !isTableList(kind) || !Array.isArray(value)) return "";
  const known = allColumns(columns).map(({ name }) => name.toLowerCase());
  const named = value.filter(isRecord).flatMap((entry) => (isOfRows(kind) ? Object.keys(entry) : asText(entry.column)));
  const missing = named.find((name) => name && expressionsIn(name).length === 0 && !known.includes(name.toLowerCase()));
  return missing ? t("data_rows.no_column", { name: missing }) : "";
}
