import { call, read } from "../call";
import type { Page, Query } from "../page";

// Small tables of a project's own data, which people fill by hand and workflows read and write.

const types = ["string", "number", "boolean", "datetime"] as const;
export type ColumnType = (typeof types)[number];

export interface Column {
  name: string;
  type: ColumnType;
  unique: boolean;
}

// Every table has these. Nobody changes them.
const idColumn: Column = { name: "id", type: "number", unique: true };
export const timeColumns = ["createdAt", "updatedAt"].map((name): Column => ({
  name,
  type: "datetime",
  unique: false,
}));

export const allColumns = (own: Column[]): Column[] => [...own, idColumn, ...timeColumns];

export interface DataTable {
  uid: string;
  name: string;
  columns: Column[];
  createAt: string;
  updateAt: string;
}

// Every cell is a text, whatever its column's type. An empty one is null.
export type Cell = string | null;

export interface Row {
  id: number;
  // By the names of the columns, and "createdAt" and "updatedAt".
  cells: Record<string, Cell>;
}

export interface Condition {
  column: string;
  operator: string;
  value: string;
  value2: string;
  // Times are compared as people see them whose offset the values name.
  asShown?: boolean;
}

const ask = <Result>(route: string, body: object, project?: string) =>
  read<Result>(`data_table/${route}`, { body, project });
const change = <Result>(route: string, body: object) => call<Result>(`data_table/${route}`, { body });

// A column of a type that this editor doesn't know has texts.
const known = (table: DataTable): DataTable => ({
  ...table,
  columns: table.columns.map((column) => ({ ...column, type: types.find((type) => type === column.type) ?? "string" })),
});

export async function listDataTables(query: Query): Promise<Page<DataTable>> {
  const page = await ask<Page<DataTable>>("list", query);
  return { ...page, list: page.list && page.list.map(known) };
}
export const fetchDataTable = async (uid: string, project?: string) =>
  known(await ask<DataTable>("get", { uid }, project));
export const createDataTable = async (name: string, columns: Column[]) =>
  (await change<{ uid: string }>("create", { name, columns })).uid;
type NewTable = Pick<DataTable, "name" | "columns">;
const isIn = (columns: Column[], { name, type, unique }: Column) =>
  columns.some((column) => column.name === name && column.type === type && column.unique === unique);
export const tableThings = {
  fetch: async (uid: string) => ({ ...(await fetchDataTable(uid)), currentVersion: "" }),
  change: async (uid: string, { name, columns }: NewTable) => {
    const stored = await fetchDataTable(uid);
    for (const column of stored.columns) if (!isIn(columns, column)) await deleteColumn(uid, column.name);
    for (const column of columns) if (!isIn(stored.columns, column)) await addColumn(uid, column);
    if (name !== stored.name) await renameDataTable(uid, name);
    return { currentVersion: "" };
  },
  create: ({ name, columns }: NewTable) => createDataTable(name, columns),
  // One with rows is older.
  search: async ({ name }: NewTable) => {
    const { list } = await listDataTables({ keyword: name, limit: 10, offset: 0 });
    const counts = await Promise.all((list ?? []).map(({ uid }) => countRows(uid)));
    return (list ?? []).filter((_, at) => counts[at] === 0).map(({ uid }) => uid);
  },
};
export const renameDataTable = (uid: string, name: string) => change("rename", { uid, name });
export const deleteDataTable = (uid: string) => change("delete", { uid });

export const addColumn = (uid: string, column: Column) => change("add_column", { uid, ...column });
export const deleteColumn = (uid: string, colName: string) => change("delete_column", { uid, colName });

export async function listRows(
  uid: string,
  filters: Condition[],
  { limit, offset }: Omit<Query, "keyword">,
): Promise<Page<Row>> {
  type Answer = { rows: ({ id: number } & object)[]; total: number };
  const { rows, total } = await ask<Answer>("rows", { uid, limit, offset, filters });
  return { list: rows.map(({ id, ...cells }) => ({ id, cells })), total };
}
export const countRows = async (uid: string) => (await listRows(uid, [], { limit: 1, offset: 0 })).total;
export const addRow = async (uid: string) => (await change<{ id: number }>("add_row", { uid, data: {} })).id;
// Refused if the cell isn't as it was "before". Gives the cells of the row as they are stored.
export const changeCell = (uid: string, rowId: number, column: string, cell: Cell, before: Cell) =>
  change<Row["cells"]>("update_row", { uid, rowId, data: { [column]: cell }, before: { [column]: before } });
export const fetchRow = async (uid: string, id: number): Promise<Row | undefined> => {
  const condition = { column: "id", operator: "equals", value: String(id), value2: "" };
  return (await listRows(uid, [condition], { limit: 1, offset: 0 })).list?.[0];
};
export const deleteRows = (uid: string, rowIds: number[]) => change("delete_rows", { uid, rowIds });

// A column that the table didn't take from a file, by its place there, from 1.
export interface LeftOutColumn {
  name: string;
  number: number;
  reason: "reserved" | "unnamed" | "repeated";
}

// What an import didn't take from a file.
export interface SkippedParts {
  columns: LeftOutColumn[];
  lines: number[]; // above the names of the columns, such as a title
  sheets: string[]; // of the workbook, behind the first one
  zeros: string[]; // columns of numbers in which values such as "00501" have lost their zeros
}

// What can be read in several ways in a file: all its letters, or a cell, in the form that the table would take.
export interface ImportQuestion {
  member: "encoding" | "decimal" | "dates";
  column: string;
  cell: string;
  answers: { value: string; meaning: string }[];
}

// By the questions' members. Without an encoding, the server finds it out.
export type ImportAnswers = Partial<Record<ImportQuestion["member"], string>>;

// With "ask", the server stores nothing and asks first if the file leaves it a choice.
export async function importFile(
  uid: string,
  file: File,
  overwrite: boolean,
  answers: ImportAnswers,
  ask: boolean,
): Promise<{ questions: ImportQuestion[]; skipped: SkippedParts }> {
  const body = new FormData();
  body.append("uid", uid);
  body.append("mode", overwrite ? "overwrite" : "append");
  for (const [member, answer] of Object.entries(answers)) body.append(member, answer);
  body.append("ask", String(ask));
  body.append("file", file);
  type Answer = {
    questions?: ImportQuestion[];
    leftOut?: LeftOutColumn[];
    skippedLines?: number[];
    otherSheets?: string[];
    withoutZeros?: string[];
  };
  const answer = await call<Answer>("data_table/import", { body });
  const skipped = {
    columns: answer.leftOut ?? [],
    lines: answer.skippedLines ?? [],
    sheets: answer.otherSheets ?? [],
    zeros: answer.withoutZeros ?? [],
  };
  return { questions: answer.questions ?? [], skipped };
}
