import { Calendar, EditPen, Histogram, Open } from "@element-plus/icons-vue";
import type { Component } from "vue";
import { InputError } from "../api/explain";
import type { Column, ColumnType } from "../api/workspace/dataTables";
import { t } from "../state/language";

export const columnTypes: Record<ColumnType, Component> = {
  string: EditPen,
  number: Histogram,
  boolean: Open,
  datetime: Calendar,
};

export const blankColumn: Column = { name: "", type: "string", unique: false };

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
