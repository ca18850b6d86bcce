import { formatNumber } from "./formats";

const decimalComma = () => formatNumber(1.5).includes(",");

// "1234.5" as a field for a number shows it, with all of its digits.
export const enteredNumber = (number: string): string => (decimalComma() ? number.replace(".", ",") : number);

// Phones in Cairo write "١٢", and input methods in Shanghai "１２". The last four bits of such a digit are its value.
const withPlainDigits = (text: string) => text.replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) & 15));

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
  const [own, foreign] = decimalComma() ? ([",", "."] as const) : ([".", ","] as const);
  const text = withPlainDigits(entered.trim()).replaceAll("٬", "").replace("٫", own);
  const readings = [plainNumber(text, own), plainNumber(text, foreign)].filter((reading) => reading !== undefined);
  return text.includes(own) ? readings.slice(0, 1) : [...new Set(readings)];
}

const currency = [
  String.raw`(?:US|HK|NT|MX|[ACRS])?\p{Sc}|zł|Kč|kr\.?|Ft|р\.|руб\.?|元|AED|ARS|AUD|BGN|BRL|CAD|CHF|CLP|CNY|COP|CZK|DKK|EGP`,
  "EUR|GBP|HKD|HUF|IDR|ILS|INR|ISK|JPY|KRW|KZT|MXN|MYR|NOK|NZD|PLN|RMB|RON|RUB|SAR|SEK|SGD|THB|TRY|TWD|UAH|USD|VND|ZAR",
].join("|");
const amount = new RegExp(
  String.raw`^([-(]?) ?(${currency})? ?([-(]?) ?(\d(?:[\d.,'’ ]*\d)?)? ?(${currency})? ?\)?$`,
  "u",
);

// Few amounts of money have thousandths: "$1,000" is a thousand for readers in every country, unless its column has "$0,125".
const wholeAmount = /^-?[1-9]\d{0,2}([.,'’ ])\d{3}(\1\d{3})*$/;
function withoutThousands(amounts: string[]): string[] {
  const decimals = new Set(amounts.map((one) => (wholeAmount.test(one) ? undefined : /[.,](?=\d*$)/.exec(one)?.[0])));
  return amounts.map((one) => {
    const sign = wholeAmount.exec(one)?.[1];
    return sign && !decimals.has(sign) ? one.replaceAll(sign, "") : one;
  });
}

// "CAD-1001" is the name of a thing rather than a debt in dollars.
const article = /^[A-Z]{3}-\d+$/;

// A spreadsheet copies amounts with their currency. Where all that is filled in a column has the same, they are numbers,
// here without it. The server reads files so, too.
export function withoutCurrency(column: string[]): string[] {
  if (column.every((cell) => !cell.trim() || article.test(cell.trim()))) return column;
  const currencies = new Set<string>();
  const numbers = column.map((cell) => {
    const text = cell.trim().replace(/\s+/g, " ");
    if (!text) return cell;
    const [, outer = "", before = "", inner = "", number = "", behind = ""] = amount.exec(text) ?? [];
    const sign = outer + inner;
    const isAmount = !before !== !behind && sign.length < 2 && (sign === "(") === text.endsWith(")");
    currencies.add(isAmount && (number || sign === "-") ? before + behind : "");
    return number ? (sign && "-") + number : "0";
  });
  return currencies.size === 1 && !currencies.has("") ? withoutThousands(numbers) : column;
}

const clock = String.raw`(?:,?\s+(\d{1,2})(:\d\d(?::\d\d)?)(?:\s*([ap])m)?)?`;
const yearFirst = new RegExp(String.raw`^(\d{4})[-/年](\d{1,2})[-/月](\d{1,2})日?${clock}$`, "i");
const yearLast = new RegExp(String.raw`^(\d{1,2})([-/.])(\d{1,2})\2(\d{4})${clock}$`, "i");

function plainDate([year, month, day, hour, minutes, half]: string[]): string {
  const date = `${year}-${month.padStart(2, "0")}-${day.padStart(2, "0")}`;
  if (!hour) return date;
  const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : hour;
  return `${date} ${String(hours).padStart(2, "0")}${minutes}`;
}

// The same for a date: "2/3/2026 9:05" is "2026-03-02 09:05" or "2026-02-03 09:05". Behind a day, not a month, are points.
export function datesMeant(entered: string): string[] {
  const text = withPlainDigits(entered.trim());
  const [, ...parts] = yearFirst.exec(text) ?? [];
  if (parts.length > 0) return [plainDate(parts)];
  const [, first, sign, second, year, ...time] = yearLast.exec(text) ?? [];
  if (!first) return [];
  const orders = [[second, first], ...(sign === "." ? [] : [[first, second]])];
  const possible = orders.filter(([month]) => Number(month) <= 12);
  return [...new Set(possible.map((monthAndDay) => plainDate([year, ...monthAndDay, ...time])))];
}
