import { InputError } from "../api/explain";
import type { Cell, ColumnType } from "../api/workspace/dataTables";
import { mostRepeated, readNumber } from "../forms/readNumber";
import { formatDate, formatTime } from "../state/formats";
import { datesMeant } from "../state/entered";
import { languageTag, t } from "../state/language";

// How the text in a cell is shown and typed, by the type of its column. What doesn't fit its type, as an import or a
// workflow may leave it, is shown as it is.

// "2026-03-15T09:30:00+02:00". The server puts a "Z" behind a time that somebody has written without a zone.
function readTime(text: string | null) {
  const pattern = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d)(:\d\d)?(\.\d+)?)?\s?(?:(Z)|([+-]\d\d:\d\d))?$/;
  const [, date, minutes = "00:00", seconds = ":00", fraction, utc = "", offset = ""] = pattern.exec(text ?? "") ?? [];
  const clock = `${date}T${minutes}${seconds}`;
  return Number.isNaN(Date.parse(`${clock}Z`)) ? undefined : { clock, fraction, utc, offset };
}

// What clocks show that are so far ahead of UTC.
const clockAt = (moment: number, ahead: number) => new Date(moment + ahead).toISOString().slice(0, 19);
const aheadOf = (offset: string) => -Date.parse(`1970-01-01T00:00:00${offset}`);
const aheadHere = (moment: number) => -60_000 * new Date(moment).getTimezoneOffset();

function showNumber(cell: string): string {
  const isNumber = cell.trim() !== "" && Number.isFinite(Number(cell));
  if (!isNumber) return cell;
  // Neither years nor order numbers want their digits in groups.
  return Number(cell).toLocaleString(languageTag(), { useGrouping: false, maximumFractionDigits: 15 });
}

// A moment is shown, and changed, by the reader's clock. Without an offset, a time is the same wherever one looks.
function showTime(cell: string): string {
  const time = readTime(cell);
  if (!time) return cell;
  const { clock, fraction, offset } = time;
  if (!offset && clock.endsWith("T00:00:00")) return formatDate(clock);
  const text = formatTime(clock + offset, clock.endsWith(":00") ? "short" : "medium");
  // Only programs write parts of a second, and theirs is a moment in UTC.
  return fraction && !offset ? `${text} (UTC)` : text;
}

// Whether a switch is on; undefined for what is neither.
export function isOn(cell: Cell): boolean | undefined {
  const text = (cell ?? "").trim().toLowerCase();
  if (["1", "true", "yes"].includes(text)) return true;
  return ["", "0", "false", "no"].includes(text) ? false : undefined;
}
export const switchKey = (on: boolean) => (on ? "data_tables.on" : "data_tables.off");

// In a grid, a cell is one line. The browser would lay out all of a text of megabytes, which takes it seconds.
const mostShown = 1000;
export const beginningOf = (type: ColumnType, cell: Cell): string => showCell(type, cell).slice(0, mostShown);

const shown: Record<ColumnType, (cell: string) => string> = {
  string: (cell) => cell,
  number: showNumber,
  boolean: (cell) => cell,
  datetime: showTime,
};
export const showCell = (type: ColumnType, cell: Cell): string => (cell ? shown[type](cell) : "");

// When a row was made or changed.
export const showMoment = (cell: Cell): string => (cell ? formatTime(cell, "short") : "");

// What the field for a cell begins with.
export function typedCell(type: ColumnType, cell: Cell): string {
  if (type !== "datetime" || !cell) return showCell(type, cell);
  const time = readTime(cell);
  if (!time) return "";
  const moment = Date.parse(time.clock + time.offset);
  return (time.offset ? clockAt(moment, aheadHere(moment)) : time.clock).replace(/:00$/, "");
}

// The date that a text means, unless that depends on the reader.
function readDate(text: string): string | undefined {
  const [meant, other] = datesMeant(text);
  if (other === undefined) return meant;
  const [one, two] = [meant, other].map(showTime);
  throw new InputError(t("data_tables.two_meanings", { value: text, one, two }));
}

// What somebody has typed or pasted, as the server keeps it. A moment stays one, in the zone that the cell had before.
export function readCell(type: ColumnType, typed: string, before: Cell = null): Cell {
  const text = typed.trim();
  if (text === "") return null;
  const value = text.slice(0, mostRepeated);
  switch (type) {
    case "string":
      return typed;
    case "number": {
      const number = readNumber(text);
      // As the server refuses it.
      const isWhole = /^[-+]?\d+$/.test(number) && String(Number(number)) !== number;
      if (isWhole && BigInt(Number(number)) !== BigInt(number.replace("+", "")))
        throw new InputError(t("data_tables.long_number", { value }));
      return number;
    }
    case "boolean": {
      const isShownAs = (on: boolean) => t(switchKey(on)).toLowerCase() === text.toLowerCase();
      const on = [true, false].find(isShownAs) ?? isOn(text);
      if (on === undefined) throw new InputError(t("data_tables.no_switch", { value }));
      return on ? "1" : "0";
    }
    case "datetime": {
      const time = readTime(readDate(text) ?? text);
      if (!time) throw new InputError(t("data_tables.no_date", { value }));
      const offset = readTime(before)?.offset;
      const isOfHere = offset && !time.utc && !time.offset;
      const clock = isOfHere ? clockAt(Date.parse(time.clock), aheadOf(offset)) : time.clock;
      return clock.replace("T", " ") + (isOfHere ? offset : time.utc + time.offset);
    }
  }
}

// Now, as a field for date and time wants it.
export function today(): string {
  const now = new Date();
  const digits = [now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, "0"));
  return `${now.getFullYear()}-${digits.join("-")}T00:00`;
}
