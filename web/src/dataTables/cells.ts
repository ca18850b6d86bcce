import { InputError } from "../api/explain";
import type { Cell } from "../api/workspace/dataTables";
import { languageTag, t } from "../state/language";

// How the text in a cell is shown and typed, by the type of its column. What doesn't fit its type, as an import or a
// workflow may leave it, is shown as it is.

// "2026-03-15T09:30:00Z". Without a zone it is the time on the wall, wherever one looks.
const timePattern = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d)(:\d\d)?(?:\.\d+)?)?\s?(Z|[+-]\d\d:\d\d)?$/;

const zoneOf = (cell: Cell) => timePattern.exec(cell ?? "")?.[4] ?? "";

const decimalComma = () => (1.5).toLocaleString(languageTag()).includes(",");

function showNumber(cell: string): string {
  const isNumber = cell.trim() !== "" && Number.isFinite(Number(cell));
  if (!isNumber) return cell;
  // Neither years nor order numbers want their digits in groups.
  return Number(cell).toLocaleString(languageTag(), { useGrouping: false, maximumFractionDigits: 15 });
}

function showTime(cell: string): string {
  const [, date, minutes = "00:00", seconds = ":00", zone = "Z"] = timePattern.exec(cell) ?? [];
  const time = new Date(`${date}T${minutes}${seconds}Z`);
  if (!date || Number.isNaN(time.getTime())) return cell;
  const timeStyle = seconds !== ":00" ? "medium" : minutes !== "00:00" ? "short" : undefined;
  const text = time.toLocaleString(languageTag(), { dateStyle: "medium", timeStyle, timeZone: "UTC" });
  return zone === "Z" ? text : `${text} (${zone})`;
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
export const beginningOf = (type: string, cell: Cell): string => showCell(type, cell).slice(0, mostShown);

export function showCell(type: string, cell: Cell): string {
  if (!cell) return "";
  if (type === "number") return showNumber(cell);
  return type === "datetime" ? showTime(cell) : cell;
}

// When a row was made or changed, in the time of this browser.
export const showMoment = (cell: Cell): string =>
  cell ? new Date(cell).toLocaleString(languageTag(), { dateStyle: "medium", timeStyle: "short" }) : "";

// What the field for a cell begins with.
export function typedCell(type: string, cell: Cell): string {
  if (type !== "datetime" || !cell) return showCell(type, cell);
  const [, date, minutes = "00:00", seconds = ":00"] = timePattern.exec(cell) ?? [];
  return date ? `${date}T${minutes}${seconds === ":00" ? "" : seconds}` : "";
}

// What somebody has typed or pasted, as the server keeps it. A time stays in the zone that the cell had before.
export function readCell(type: string, typed: string, before: Cell = null): Cell {
  const text = typed.trim();
  if (text === "") return null;
  if (type === "number") {
    const number = decimalComma() ? text.replace(/^([^.,]*),([^.,]*)$/, "$1.$2") : text;
    if (!Number.isFinite(Number(number))) throw new InputError(t("data_tables.no_number", { value: text }));
    // As the server refuses it.
    const isWhole = /^[-+]?\d+$/.test(number) && String(Number(number)) !== number;
    if (isWhole && BigInt(Number(number)) !== BigInt(number.replace("+", "")))
      throw new InputError(t("data_tables.long_number", { value: text }));
    return number;
  }
  if (type === "boolean") {
    const on = isOn(text);
    if (on === undefined) throw new InputError(t("data_tables.no_switch", { value: text }));
    return on ? "1" : "0";
  }
  if (type === "datetime") {
    const [, date, minutes = "00:00", seconds = ":00", zone = zoneOf(before)] = timePattern.exec(text) ?? [];
    if (!date) throw new InputError(t("data_tables.no_date", { value: text }));
    return `${date} ${minutes}${seconds}${zone}`;
  }
  return typed;
}

// Now, as a field for date and time wants it.
export function today(): string {
  const now = new Date();
  const digits = [now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, "0"));
  return `${now.getFullYear()}-${digits.join("-")}T00:00`;
}
