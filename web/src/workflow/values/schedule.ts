import { languageTag, t } from "../../state/language";

// The usual schedules, as people choose them and as the server reads them: minute, hour, day, month, day of the week.

export const rhythms = ["minutes", "hourly", "daily", "workdays", "weekly", "monthly"] as const;

export interface Schedule {
  rhythm: (typeof rhythms)[number];
  step: number;
  minute: number;
  hour: number;
  day: number;
  weekday: number;
}

export const usualSchedule: Schedule = { rhythm: "daily", step: 5, minute: 0, hour: 9, day: 1, weekday: 1 };

// Other steps would begin anew at each full hour.
export const steps = [1, 2, 5, 10, 15, 20, 30];

export const writeSchedule = ({ rhythm, step, minute, hour, day, weekday }: Schedule): string =>
  ({
    minutes: `*/${step} * * * *`,
    hourly: `${minute} * * * *`,
    daily: `${minute} ${hour} * * *`,
    workdays: `${minute} ${hour} * * 1-5`,
    weekly: `${minute} ${hour} * * ${weekday}`,
    monthly: `${minute} ${hour} ${day} * *`,
  })[rhythm];

const fieldsOf = (expression: string) => expression.trim().split(/\s+/);

// Undefined for one that is none of the usual ones.
export function readSchedule(expression: string): Schedule | undefined {
  const fields = fieldsOf(expression);
  if (scheduleProblem(expression)) return undefined;
  const number = (text: string, otherwise: number) => (/^\d+$/.test(text) ? Number(text) : otherwise);
  const found = {
    step: steps.find((step) => fields[0] === `*/${step}`) ?? usualSchedule.step,
    minute: number(fields[0], usualSchedule.minute),
    hour: number(fields[1], usualSchedule.hour),
    day: number(fields[2], usualSchedule.day),
    weekday: number(fields[4], usualSchedule.weekday),
  };
  return rhythms.map((rhythm) => ({ ...found, rhythm })).find((one) => writeSchedule(one) === fields.join(" "));
}

// Second, minute, hour, day, month, day of the week.
const ranges = [
  [0, 59],
  [0, 59],
  [0, 23],
  [1, 31],
  [1, 12],
  [0, 6],
];

function fits(item: string, [min, max]: number[]): boolean {
  const parts = /^(?:\*|(0|[1-9]\d?)(?:-(0|[1-9]\d?))?)(?:\/[1-9]\d*)?$/.exec(item);
  if (!parts) return false;
  const first = Number(parts[1] ?? min);
  const last = Number(parts[2] ?? first);
  return min <= first && first <= last && last <= max;
}

// Why the server would refuse it; "" when it wouldn't.
export function scheduleProblem(expression: string): string {
  const fields = fieldsOf(expression);
  if (fields.length === 5) fields.unshift("0");
  if (fields.length !== 6) return t("schedule.five_parts");
  const at = fields.findIndex((field, at) => !field.split(",").every((item) => fits(item, ranges[at])));
  return at < 0 ? "" : t("schedule.wrong_part", { part: fields[at], least: ranges[at][0], most: ranges[at][1] });
}

const spelled = new Map([
  ["@hourly", "0 * * * *"],
  ["@daily", "0 0 * * *"],
  ["@midnight", "0 0 * * *"],
  ["@weekly", "0 0 * * 0"],
  ["@monthly", "0 0 1 * *"],
  ["@yearly", "0 0 1 1 *"],
  ["@annually", "0 0 1 1 *"],
]);
const days = ["sun", "mon", "tue", "wed", "thu", "fri", "sat"];
const months = ["", "jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];

// A schedule with numbers in place of words. A word that means nothing there stays.
export function withoutWords(expression: string): string {
  const fields = fieldsOf(spelled.get(expression) ?? expression);
  const inNumbers = (field: string, names: string[]) =>
    field.replace(/[a-z]+/gi, (word) => {
      const number = names.indexOf(word.toLowerCase());
      return number < 0 ? word : String(number);
    });
  return [...fields.slice(0, -2), inNumbers(fields.at(-2) ?? "", months), inNumbers(fields.at(-1)!, days)].join(" ");
}

export const timeOf = ({ hour, minute }: Schedule): string =>
  [hour, minute].map((number) => String(number).padStart(2, "0")).join(":");

// The year 2023 began on a Sunday.
export const weekdayName = (weekday: number): string =>
  new Date(2023, 0, 1 + weekday).toLocaleDateString(languageTag(), { weekday: "long" });
