import { isRecord, parseJson, prettyJson } from "../../api/json";

// Settings that the server reads as a JSON text, and people as a table.

export type Row = Record<string, unknown> & { name: string };

export interface Column {
  key: string;
  // "value" is a text that takes expressions.
  kind: "text" | "value" | "choice" | "switch";
  // The stored words, with their names in the catalogues.
  choices?: Record<string, string>;
  // Stands on a line of its own.
  wide?: boolean;
  example?: string;
}

export interface Table {
  columns: Column[];
  blank: Row;
  // Undefined where the columns can't say all that is in the record.
  read: (record: Record<string, unknown>) => Row[] | undefined;
  write: (rows: Row[]) => object;
}

function rowsOf(record: object, read: (value: unknown) => object | false): Row[] | undefined {
  const rows = Object.entries(record).map(([name, value]) => {
    const cells = read(value);
    return cells && { ...cells, name };
  });
  return rows.includes(false) ? undefined : (rows as Row[]);
}

const byName = (rows: Row[], write: (row: Row) => unknown) =>
  Object.fromEntries(rows.map((row) => [row.name, write(row)]));

// Headers and the parameters of an address.
const pairs: Table = {
  columns: [
    { key: "name", kind: "text", wide: true },
    { key: "value", kind: "value", wide: true },
  ],
  blank: { name: "", value: "" },
  read: (record) => rowsOf(record, (value) => typeof value === "string" && { value }),
  write: (rows) => byName(rows, ({ value }) => value),
};

const selectorKind = (selector: unknown) => (/^[/(]/.test(String(selector)) ? "xpath" : "css");

// What to take from a web page.
const rules: Table = {
  columns: [
    { key: "name", kind: "text" },
    {
      key: "take",
      kind: "choice",
      choices: { "string(.)": "text", "@href": "link", "@src": "picture", "node()": "inner", ".": "outer" },
    },
    { key: "selector", kind: "value", wide: true, example: ".news a" },
  ],
  blank: { name: "", take: "string(.)", selector: "" },
  read: (record) =>
    rowsOf(record, (rule) => {
      if (!isRecord(rule) || Object.keys(rule).length !== 2 || typeof rule.value !== "string") return false;
      const selector = rule.css ?? rule.xpath;
      return typeof selector === "string" && selectorKind(selector) in rule && { selector, take: rule.value };
    }),
  write: (rows) => byName(rows, ({ selector, take }) => ({ [selectorKind(selector)]: selector, value: take })),
};

const argumentTypes = { string: "string", number: "number", boolean: "boolean", array: "array", object: "object" };

// What agents pass to a tool, as a JSON schema. What else a schema says about an argument goes along in its row.
const toolArguments: Table = {
  columns: [
    { key: "name", kind: "text" },
    { key: "type", kind: "choice", choices: argumentTypes },
    { key: "description", kind: "text", wide: true },
    { key: "required", kind: "switch", wide: true },
  ],
  blank: { name: "", type: "string", description: "", required: true },
  read({ type = "object", properties = {}, required = [], ...others }) {
    if (type !== "object" || !isRecord(properties) || !Array.isArray(required) || Object.keys(others).length > 0)
      return;
    return rowsOf(
      properties,
      (schema) => isRecord(schema) && { type: schema.type, description: schema.description ?? "", schema },
    )?.map((row) => ({ ...row, required: required.includes(row.name) }));
  },
  write: (rows) => ({
    type: "object",
    properties: byName(rows, ({ schema, type, description }) => ({ ...(schema as object), type, description })),
    required: rows.filter((row) => row.required).map((row) => row.name),
  }),
};

// By the kind of the setting.
export const tables: Record<string, Table> = { pairs, rules, arguments: toolArguments };

export function readTable(table: Table, text: string): Row[] | undefined {
  const record = text.trim() ? parseJson(text) : {};
  return isRecord(record) ? table.read(record) : undefined;
}

// A row without a name is still being written.
export const writeTable = (table: Table, rows: Row[]): string =>
  prettyJson(table.write(rows.map((row) => ({ ...row, name: row.name.trim() })).filter((row) => row.name)));
