import { languageTag, t } from "../../state/language";

const isNumber = (field: string) => /^\d+$/.test(field);
const stepOf = (field: string, whole: number) => {
  const step = field === "*" ? 1 : Number(/^\*\/(\d+)$/.exec(field)?.[1]);
  // Another step begins anew with each minute, hour or day, so it isn't "every".
  return whole % step === 0 ? step : 0;
};

// The values of a field that lists them: "1-3,5". None for any other.
function valuesOf(field: string): number[] {
  if (!/^\d\d?(-\d\d?)?(,\d\d?(-\d\d?)?)*$/.test(field)) return [];
  const values = field.split(",").flatMap((part) => {
    const [from, to = from] = part.split("-").map(Number);
    return Array.from({ length: to - from + 1 }, (_, at) => from + at);
  });
  return [...new Set(values)];
}

const listed = (words: string[]) => new Intl.ListFormat(languageTag(), { style: "short" }).format(words);
const moment = (date: Date, options: Intl.DateTimeFormatOptions) =>
  date.toLocaleString(languageTag(), { ...options, timeZone: "UTC" });

function every(count: number, unit: string): string {
  if (count === 1) return t(`cron.every_${unit}`);
  const time = count.toLocaleString(languageTag(), { style: "unit", unit, unitDisplay: "short" });
  return t("cron.every", { time });
}

function timesOfDay(second: string, minute: string, hour: string): string {
  if (!isNumber(second)) return minute + hour === "**" && stepOf(second, 60) ? every(stepOf(second, 60), "second") : "";
  if (!isNumber(minute)) return hour === "*" && stepOf(minute, 60) ? every(stepOf(minute, 60), "minute") : "";
  if (stepOf(hour, 24)) return every(stepOf(hour, 24), "hour");
  const hours = valuesOf(hour);
  if (hours.length > 4) return "";
  return listed(hours.map((at) => moment(new Date(Date.UTC(2023, 0, 1, at, Number(minute))), { timeStyle: "short" })));
}

function weekdays(field: string): string {
  // That year began on a Sunday.
  const names = valuesOf(field).map((day) => moment(new Date(Date.UTC(2023, 0, 1 + day)), { weekday: "short" }));
  return names.length > 2 && !field.includes(",")
    ? t("cron.from_to", { from: names[0], to: names.at(-1)! })
    : listed(names);
}

// A schedule of five or six fields in words, or "" when it is too intricate for a few.
export function describeSchedule(expression: string): string {
  const [second, minute, hour, day, month, weekday] = ["0", ...expression.trim().split(/\s+/)].slice(-6);
  const times = month === "*" ? timesOfDay(second, minute, hour) : "";
  if (!times) return "";
  if (day === "*" && weekday === "*") return valuesOf(hour).length > 0 ? `${t("cron.daily")} · ${times}` : times;
  if (weekday === "*" && isNumber(day)) return `${t("cron.monthly", { day })} · ${times}`;
  return day === "*" && weekdays(weekday) ? `${weekdays(weekday)} · ${times}` : "";
}

// As its author wrote it: before five fields the server puts a second that follows from the workflow's id.
export function asWritten(expression: string, workflowId: number): string {
  const second = `${workflowId % 60} `;
  return expression.startsWith(second) ? expression.slice(second.length) : expression;
}
