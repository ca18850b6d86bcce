import { isRecord, parseJson } from "../api/json";
import { allColumns, type Column, type ColumnType, type Condition } from "../api/workspace/dataTables";
import { numberProblem, readNumber } from "../forms/readNumber";

// The comparisons that the server knows, by the type of the column.
const ordered = ["equals", "not_equals", "gt", "gte", "lt", "lte", "between", "is_null", "is_not_null"];
const operators: Record<ColumnType, string[]> = {
  string: ["contains", "equals", "not_equals", "is_empty", "is_not_empty", "is_null", "is_not_null"],
  number: ordered,
  boolean: ["is_true", "is_false", "is_null", "is_not_null"],
  datetime: ["gte", "lte", "gt", "lt", "between", "equals", "not_equals", "is_null", "is_not_null"],
};

export const operatorsOf = (type: ColumnType): string[] => operators[type];

// The members that hold what an operator compares with.
export const operandsOf = (operator: string): ("value" | "value2")[] =>
  operator === "between" ? ["value", "value2"] : operator.startsWith("is_") ? [] : ["value"];

export const typeOf = (columns: Column[], name: string): ColumnType =>
  allColumns(columns).find((column) => column.name === name)?.type ?? "string";

// The name of an operator in the catalogues. Times are earlier and later, not smaller and greater.
export const operatorKey = (type: ColumnType, operator: string): string =>
  `data_filters.${type === "datetime" && /^[gl]te?$/.test(operator) ? "time_" : ""}${operator}`;

export const conditionOn = ({ name, type }: Column): Condition => ({
  column: name,
  operator: operatorsOf(type)[0],
  value: "",
  value2: "",
});

// The page's filters, as its address holds them. Times are narrowed by whole days there.
export const operatorsOfDays = operatorsOf("datetime").filter((operator) => operator !== "not_equals");

// One on a column that has gone is left out.
export function readConditions(columns: Column[], text: string): Condition[] {
  const read = parseJson(text);
  const conditions: Condition[] = Array.isArray(read)
    ? read.filter(isRecord).map((each) => ({ ...blankCondition, ...each }))
    : [];
  return conditions.filter(({ column }) => allColumns(columns).some(({ name }) => name === column));
}

const blankCondition = { column: "", operator: "", value: "", value2: "" };

const isComplete = (condition: Condition): boolean =>
  Boolean(condition.column && condition.operator) &&
  operandsOf(condition.operator).every((operand) => condition[operand].trim());

// "2026-03-02 00:00:00-03:00", by the clock of this browser.
function momentHere(day: string, time: string): string {
  const ahead = -new Date(`${day}T${time}`).getTimezoneOffset();
  const parts = [Math.floor(Math.abs(ahead) / 60), Math.abs(ahead) % 60].map((part) => String(part).padStart(2, "0"));
  return `${day} ${time}${ahead < 0 ? "-" : "+"}${parts.join(":")}`;
}

// The days that are compared are those which people see in the cells.
function withMoments(condition: Condition): Condition {
  const begin = (day: string) => momentHere(day, "00:00:00");
  const end = (day: string) => momentHere(day, "23:59:59");
  const { operator, value, value2 } = condition;
  const shown = { ...condition, asShown: true };
  if (operator === "equals") return { ...shown, operator: "between", value: begin(value), value2: end(value) };
  if (operator === "between") return { ...shown, value: begin(value), value2: end(value2) };
  return { ...shown, value: operator === "gt" || operator === "lte" ? end(value) : begin(value) };
}

// In words: a condition can't be applied, since it compares with no number.
export function conditionProblem(columns: Column[], condition: Condition): string {
  if (typeOf(columns, condition.column) !== "number") return "";
  const entered = operandsOf(condition.operator).map((operand) => condition[operand]);
  const [problem = ""] = entered.flatMap((text) => (text.trim() && numberProblem(text)) || []);
  return problem;
}

function withNumbers(condition: Condition): Condition {
  const numbers = operandsOf(condition.operator).map((operand) => [operand, readNumber(condition[operand])]);
  return { ...condition, ...Object.fromEntries(numbers) };
}

// As the server compares it.
const sent: Record<ColumnType, (condition: Condition) => Condition> = {
  string: (condition) => condition,
  number: withNumbers,
  boolean: (condition) => condition,
  datetime: (condition) => (operandsOf(condition.operator).length > 0 ? withMoments(condition) : condition),
};

export const conditionsToSend = (columns: Column[], text: string): Condition[] =>
  readConditions(columns, text)
    .filter((each) => isComplete(each) && !conditionProblem(columns, each))
    .map((each) => sent[typeOf(columns, each.column)](each));
