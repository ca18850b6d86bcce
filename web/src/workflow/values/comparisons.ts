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
export function comparisonFor(value: unknown, condition: Condition): Partial<Condition> {
  const { type, operation, value1, value2 } = condition;
  const isWhole = asText(value1).replace(expressionPattern(), "x") === "x";
  if (type !== blankCondition.type || operation !== blankCondition.operation || !isWhole) return {};
  if (typeof value === "boolean" && !value2) return { type: "Boolean", operation: "true" };
  const fitsNumber = !Number.isNaN(Number(value2 ?? ""));
  return typeof value === "number" && fitsNumber ? { type: "Number", operation: "number_equal" } : {};
}

// What a script prints keeps its line break, and the server trims nothing before it compares.
export const endsInLineBreak = (text: string): boolean => /^[^\n]*\n$/.test(text);
export const readsToTheEnd = ({ operation }: Condition): boolean => !/contain|start_with|regex/.test(operation);

// Their names in the catalogues.
export const comparisonKey = (operation: string): string =>
  ({ "2006-01-02 15:04:05#after": "after", "2006-01-02 15:04:05#before": "before" })[operation] ?? operation;
export const typeKey = (type: string): string => (type === "Date&Time" ? "date" : type.toLowerCase());

export const conditionInWords = ({ type, value1, operation, value2 }: Condition): string =>
  [value1, t(`condition.${comparisonKey(operation)}`), type === "Boolean" ? "" : value2].join(" ").trim();
