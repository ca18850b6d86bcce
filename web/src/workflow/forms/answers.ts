import { formatDate, formatTime } from "../../state/formats";
import { t } from "../../state/language";
import { enteredNumber, numbersMeant } from "../../state/entered";
import { asksTime, choicesOf, hasChoices, kindOf, labelsOf, type FormData, type FormField } from "./formData";

// What is entered into a form, by the key of the field. A number is text until it is sent.
export type Answers = Record<string, unknown>;

const numberText = (value: unknown): string =>
  value === undefined || value === null ? "" : enteredNumber(String(value));

// Undefined for a text that is no number, or that could be two.
function readNumber(entered: string): number | undefined {
  const [meant, other] = numbersMeant(entered);
  if (meant === undefined || other !== undefined) return undefined;
  const number = Number(meant);
  // More digits than a number holds would be changed in silence.
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : undefined;
}

// The field for a date with time has a T where the answer has a blank.
const toPicker = (field: FormField, value: unknown) =>
  asksTime(field)
    ? String(value ?? "")
        .replace(" ", "T")
        .slice(0, 16)
    : String(value ?? "");
const fromPicker = (field: FormField, value: unknown) =>
  !value ? null : asksTime(field) ? `${String(value).replace("T", " ")}:00` : value;

// What a field shows for an answer, and the other way round. A choice that isn't offered any more couldn't be seen.
export function toEntry(field: FormField, value: unknown): unknown {
  const kind = kindOf(field);
  const offered = labelsOf(field);
  if (kind === "choices") return Array.isArray(value) ? value.filter((chosen) => offered.has(chosen)) : [];
  if (kind === "choice") return offered.has(value) ? value : "";
  if (kind === "switch") return value === true || value === "true";
  if (kind === "number") return numberText(value);
  return kind === "date" ? toPicker(field, value) : String(value ?? "");
}

export function fromEntry(field: FormField, entry: unknown): unknown {
  const kind = kindOf(field);
  if (kind === "number") return readNumber(String(entry)) ?? null;
  return kind === "date" ? fromPicker(field, entry) : entry;
}

const eachField = ({ fields }: FormData, give: (field: FormField) => unknown): Answers =>
  Object.fromEntries(fields.map((field) => [field.__vModel__, give(field)]));

export const firstEntries = (form: FormData): Answers =>
  eachField(form, (field) => toEntry(field, field.__config__.defaultValue));

const shownDate = /^\d{4,}-\d\d-\d\d/;
const shownMoment = /^\d{4,}-\d\d-\d\dT\d\d:\d\d/;

// What was entered earlier, as far as the field can show it. What was typed stays as it was.
function fitting(field: FormField, entry: unknown): unknown {
  const kind = kindOf(field);
  if (kind === "date") return (asksTime(field) ? shownMoment : shownDate).exec(String(entry))?.[0] ?? "";
  if (kind === "switch" || hasChoices(kind)) return toEntry(field, entry);
  return typeof entry === "string" ? entry : "";
}

// The entries of a form that was opened again, and may have changed since.
export const entriesWith = (form: FormData, earlier: Answers): Answers => ({
  ...firstEntries(form),
  ...eachField({ fields: form.fields.filter(({ __vModel__: key }) => key in earlier) }, (field) =>
    fitting(field, earlier[field.__vModel__]),
  ),
});

export const toEntries = (form: FormData, answers: Answers): Answers =>
  eachField(form, (field) => toEntry(field, answers[field.__vModel__]));
export const toAnswers = (form: FormData, entries: Answers): Answers =>
  eachField(form, (field) => fromEntry(field, entries[field.__vModel__]));

// Something that somebody could answer, where nobody has yet.
export function exampleAnswers(form: FormData): Answers {
  const first = (field: FormField) => choicesOf(field)[0]?.value ?? "";
  return eachField(form, (field) => {
    const { defaultValue, label } = field.__config__;
    if (defaultValue !== undefined) return defaultValue;
    const examples = { number: 1, choice: first(field), choices: [first(field)], switch: true, date: "2026-01-31" };
    const example = examples[kindOf(field) as keyof typeof examples] ?? label;
    return asksTime(field) ? `${example} 18:00:00` : example;
  });
}

// In words: why this can't be sent.
export function entryProblem(field: FormField, entry: unknown): string {
  const kind = kindOf(field);
  const empty = Array.isArray(entry) ? entry.length === 0 : entry === false || !String(entry ?? "").trim();
  if (!empty && kind === "number" && readNumber(String(entry)) === undefined) return t("answers.no_number");
  // Browsers take "28" for the year 28.
  if (!empty && kind === "date" && String(entry).startsWith("0")) return t("answers.no_year");
  if (!empty) return "";
  if (!field.__config__.required) return "";
  const texts = { choice: "answers.choose", choices: "answers.choose_some", switch: "answers.switch_on" };
  return t(texts[kind as keyof typeof texts] ?? "answers.fill_in");
}

// An answer as people read it; "" when there is none.
export function inWords(field: FormField, value: unknown): string {
  const kind = kindOf(field);
  const labels = labelsOf(field);
  const nameOf = (chosen: unknown) => labels.get(chosen) ?? chosen;
  if (kind === "switch") return t(value ? "answers.yes" : "answers.no");
  if (value === null || value === undefined || value === "") return "";
  if (kind === "number") return numberText(value);
  if (kind === "choice") return String(nameOf(value));
  if (kind === "choices" && Array.isArray(value)) return value.map(nameOf).join("\n");
  if (kind !== "date") return typeof value === "object" ? JSON.stringify(value) : String(value);
  return asksTime(field) ? formatTime(String(value)) : formatDate(String(value));
}
