import { Calendar, EditPen, Histogram, Open } from "@element-plus/icons-vue";
import type { Component } from "vue";
import type { Column } from "../api/workspace/dataTables";
import { InputError } from "../api/explain";
import { t } from "../state/language";

export const columnTypes: Record<string, Component> = {
  string: EditPen,
  number: Histogram,
  boolean: Open,
  datetime: Calendar,
};

// What a value of each type can look like.
export const examples: Record<string, string> = { number: "12.5", boolean: "true", datetime: "2026-12-31 18:30" };

export const blankColumn: Column = { name: "", type: "string", unique: false };

// Every table has these. Nobody changes them.
const idColumn: Column = { name: "id", type: "number", unique: true };
export const timeColumns: Column[] = ["createdAt", "updatedAt"].map((name) => ({
  name,
  type: "datetime",
  unique: false,
}));

export const allColumns = (own: Column[]): Column[] => [...own, idColumn, ...timeColumns];

export function columnTitle({ name }: Column): string {
  if (name === "createdAt") return t("data_tables.created");
  return name === "updatedAt" ? t("data_tables.changed") : name;
}

const reserved = ["id", "created_at", "updated_at", "createdat", "updatedat"];

// Throws when a table that has these others can't take the column. Databases ignore the case of a column's name.
export function checkColumn({ name }: Column, others: Column[], field: string) {
  const refuse = (text: string) => {
    throw new InputError(t(text, { name }), field);
  };
  if (!/^[a-zA-Z_]\w*$/.test(name)) refuse("data_tables.column_signs");
  if (reserved.includes(name.toLowerCase())) refuse("data_tables.column_reserved");
  if (others.some((other) => other.name.toLowerCase() === name.toLowerCase())) refuse("data_tables.column_taken");
}
