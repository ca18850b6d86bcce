import { t } from "../../state/language";
import { blankCondition, type Condition } from "../document";
import { asText, expressionPattern } from "./expression";

// The comparisons that the server knows, by the type of the values.
export const comparisons: Record<string, string[]> = {
  String: [
    "equal",
    "not_equal",
    "contain",
    "not_contain",
    "start_with",
    "not_start_with",
    "end_with",
    "not_end_with",
    "regex",
  ],
  Number: ["number_equal", "number_not_equal", "gt", "gte", "lt", "lte"],
  Boolean: ["true", "false"],
  "Date&Time": [
    "2006-01-02 15:04:05#after",
    "2006-01-02 15:04:05#before",
    "unix_timestamp_after",
    "unix_timestamp_before",
  ],
};

// The comparison that suits a value which has just been picked, where the one for texts still stands from the beginning.
// `kind`: that of the value, which for the cell of a data table is the type of its column.
export function comparisonFor(kind: string, condition: Condition): Partial<Condition> {
  const { type, operation, value1, value2 } = condition;
  const isWhole = asText(value1).replace(expressionPattern(), "x") === "x";
  if (type !== blankCondition.type || operation !== blankCondition.operation || !isWhole) return {};
  if (kind === "boolean" && !value2) return { type: "Boolean", operation: "true" };
  if (kind === "datetime" && !value2) return { type: "Date&Time", operation: comparisons["Date&Time"][0] };
  const fitsNumber = !Number.isNaN(Number(value2 ?? ""));
  return kind === "number" && fitsNumber ? { type: "Number", operation: "number_equal" } : {};
}

// Their names in the catalogues.
export const comparisonKey = (operation: string): string =>
  ({ "2006-01-02 15:04:05#after": "after", "2006-01-02 15:04:05#before": "before" })[operation] ?? operation;
export const typeKey = (type: string): string => (type === "Date&Time" ? "date" : type.toLowerCase());

export const conditionInWords = ({ type, value1, operation, value2 }: Condition): string =>
  [value1, t(`condition.${comparisonKey(operation)}`), type === "Boolean" ? "" : value2].join(" ").trim();
