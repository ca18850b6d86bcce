import { languageTag, t, wordFor } from "./language";

// How numbers, sizes and times are written in the current language.

export const formatNumber = (number: number, options?: Intl.NumberFormatOptions): string =>
  number.toLocaleString(languageTag(), options);

const sizes = ["byte", "kilobyte", "megabyte", "gigabyte"];

export function formatBytes(bytes: number): string {
  const power = Math.min(sizes.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
  const style = { style: "unit", unit: sizes[power], unitDisplay: power ? "short" : "long" } as const;
  return formatNumber(bytes / 1024 ** power, { ...style, maximumFractionDigits: power && 1 });
}

// This browser's, such as "Europe/Berlin".
export const ownTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

// In its two largest units: "1 min 16 s".
export function duration(milliseconds: number): string {
  const amount = (number: number | string, unit: string) => `${number} ${wordFor("run.unit", unit)}`;
  if (milliseconds < 1000) return amount(milliseconds, "ms");
  // Rounded before a unit is chosen, or there would be "60 s".
  const tenths = Math.round(milliseconds / 100);
  if (tenths < 600)
    return amount(formatNumber(tenths / 10, { minimumFractionDigits: 1, maximumFractionDigits: 1 }), "s");
  const seconds = Math.round(milliseconds / 1000);
  const inUnits = (large: string, size: number, small: string, part: number) =>
    `${amount(Math.floor(seconds / size), large)} ${amount(Math.floor((seconds % size) / part), small)}`;
  if (seconds < 3600) return inUnits("min", 60, "s", 1);
  return seconds < 86400 ? inUnits("h", 3600, "min", 60) : inUnits("d", 86400, "h", 3600);
}

// A moment names its zone, "2026-03-02T09:05:00+01:00", and people read it by their own clock. A time without one stays as
// it is, wherever they are.
function show(time: string, options: Intl.DateTimeFormatOptions): string {
  if (/(Z|[+-]\d\d:\d\d)$/.test(time)) return new Date(time).toLocaleString(languageTag(), options);
  const isDay = time.length === "2026-03-02".length;
  // Read as UTC, whose clock skips no hour.
  const shown = new Date(isDay ? time : `${time.replace(" ", "T")}Z`);
  return shown.toLocaleString(languageTag(), { ...options, timeZone: "UTC" });
}

export const formatDate = (time: string): string => show(time, { dateStyle: "medium" });

// Without the year, where there is little room.
export const formatDay = (time: string): string => show(time, { day: "numeric", month: "short" });

// The time of day for today, else the day.
export function formatMoment(time: string): string {
  if (new Date(time).toDateString() !== new Date().toDateString()) return formatDay(time);
  return show(time, { timeStyle: "short" });
}

export const formatTime = (time: string, timeStyle: "medium" | "short" = "medium"): string =>
  show(time, { dateStyle: "medium", timeStyle });

// For the server, a day and time of this browser, in which all times are shown.
export const momentOf = (day: string, time: string): string => new Date(`${day}T${time}`).toISOString();

// "Next: Send an email"
export const labelled = (label: string, text: string): string => t("list.labelled", { label, text });
