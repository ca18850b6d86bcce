import { formatNumber } from "./formats";

export const decimalComma = () => formatNumber(1.5).includes(",");

// "1234.5" for a number with this decimal sign. Blanks, apostrophes and the other sign may part its thousands.
function plainNumber(text: string, decimal: "," | "."): string | undefined {
  const [whole, fraction, ...more] = text.split(decimal);
  const parted = new RegExp(`^[+-]?[1-9]\\d{0,2}([\\s'’${decimal === "," ? "." : ","}])\\d{3}(\\1\\d{3})*$`);
  const digits = parted.test(whole) ? whole.replace(/[^\d+-]/g, "") : whole;
  const plain = fraction === undefined ? digits : `${digits}.${fraction}`;
  return more.length === 0 && /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(plain) ? plain : undefined;
}

// The numbers that somebody may have meant, as programs write them: none for a text that is no number, and two where it
// depends on the reader whether "1,000" is one or a thousand. The sign of this page's language is its decimal sign.
export function numbersMeant(entered: string): string[] {
  const text = entered.trim();
  const [own, foreign] = decimalComma() ? ([",", "."] as const) : ([".", ","] as const);
  const readings = [plainNumber(text, own), plainNumber(text, foreign)].filter((reading) => reading !== undefined);
  return text.includes(own) ? readings.slice(0, 1) : [...new Set(readings)];
}

// The same for a date: "2/3/2026 9:05" is "2026-03-02 09:05" or "2026-02-03 09:05". Behind a day, not a month, are points.
export function datesMeant(entered: string): string[] {
  const pattern = /^(\d{1,2})([-/.])(\d{1,2})\2(\d{4})(?:,?\s+(\d{1,2})(:\d\d(?::\d\d)?))?$/;
  const [, first, sign, second, year, hour, minutes] = pattern.exec(entered.trim()) ?? [];
  if (!first) return [];
  const clock = hour ? ` ${hour.padStart(2, "0")}${minutes}` : "";
  const orders = [[first, second], ...(sign === "." ? [] : [[second, first]])];
  const possible = orders.filter(([, month]) => Number(month) <= 12);
  const dates = possible.map(([day, month]) => `${year}-${month.padStart(2, "0")}-${day.padStart(2, "0")}${clock}`);
  return [...new Set(dates)];
}
