import { t } from "../state/language";
import {
  choicesOf,
  copyOf,
  hasChoices,
  idOf,
  kindOf,
  type Choice,
  type FormData,
  type FormField,
} from "../workflow/forms/formData";
import { keyFor } from "../workflow/values/keys";

// The changes that people make to a form. Each gives a new document.

const withFields = (form: FormData, fields: FormField[]): FormData => ({ ...form, fields });
const without = ({ fields }: FormData, id: string) => fields.filter((field) => idOf(field) !== id);
const inserted = (fields: FormField[], field: FormField, at: number) => [
  ...fields.slice(0, at),
  field,
  ...fields.slice(at),
];

export const findField = ({ fields }: FormData, id: string): FormField | undefined =>
  fields.find((field) => idOf(field) === id);

// Expressions read answers by their keys, and hold no other signs.
const keyPattern = /^[A-Za-z_][\w-]*$/;

const keyOf = (label: string, taken: Set<string>) => keyFor(label, taken, "field");
const otherKeys = (form: FormData, id: string) => new Set(without(form, id).map((field) => field.__vModel__));

export function insertField(form: FormData, field: FormField, at: number): FormData {
  const __vModel__ = field.__vModel__ || keyOf(field.__config__.label, otherKeys(form, idOf(field)));
  return withFields(form, inserted(form.fields, { ...field, __vModel__ }, at));
}

export const removeField = (form: FormData, id: string): FormData => withFields(form, without(form, id));

// "at" counts the fields as they stand before.
export function moveField(form: FormData, id: string, at: number): FormData {
  const from = form.fields.findIndex((field) => idOf(field) === id);
  const to = Math.min(Math.max(at > from ? at - 1 : at, 0), form.fields.length - 1);
  if (from < 0 || from === to) return form;
  return withFields(form, inserted(without(form, id), form.fields[from], to));
}

export function duplicateField(form: FormData, id: string): [FormData, FormField] {
  const at = form.fields.findIndex((field) => idOf(field) === id);
  const copy = copyOf(form.fields[at]);
  return [insertField(form, copy, at + 1), copy];
}

// The field that was moved, deleted or added, if that is all that lies between the two. Of two that have changed places, it
// may be either.
export function replacedFields(before: FormField[], now: FormField[]): FormField[] {
  const [old, ids] = [before.map(idOf), now.map(idOf)];
  const at = Math.max(
    old.findIndex((id, index) => id !== ids[index]),
    ids.findIndex((id, index) => id !== old[index]),
  );
  const others = (list: string[], id: string) => list.filter((each) => each !== id).join();
  return [before[at], now[at]].filter((field) => field && others(old, idOf(field)) === others(ids, idOf(field)));
}

export const changeField = (form: FormData, id: string, change: Partial<FormField>): FormData =>
  withFields(
    form,
    form.fields.map((field) => (idOf(field) === id ? { ...field, ...change } : field)),
  );

export const configure = (form: FormData, id: string, change: Partial<FormField["__config__"]>): FormData =>
  changeField(form, id, { __config__: { ...findField(form, id)!.__config__, ...change } });

// The key follows the label until somebody has written another or the form has been saved: workflows may use it then.
export function relabel(form: FormData, id: string, label: string, saved: FormData): FormData {
  const { __vModel__: key, __config__: before } = findField(form, id)!;
  const others = otherKeys(form, id);
  const follows = !findField(saved, id) && key === keyOf(before.label, others);
  const relabelled = configure(form, id, { label });
  return follows ? changeField(relabelled, id, { __vModel__: keyOf(label, others) }) : relabelled;
}

export interface Fault {
  id: string;
  // The setting that is to blame.
  setting: "label" | "key" | "choices";
  text: string;
}

// What keeps a field from working, in words.
export function faultOf(form: FormData, field: FormField): Fault | undefined {
  const id = idOf(field);
  const { __vModel__: key, __config__: config } = field;
  if (!config.label.trim()) return { id, setting: "label", text: t("designer.no_label") };
  if (hasChoices(kindOf(field))) {
    const labels = choicesOf(field).map(({ label }) => label.trim());
    if (labels.length === 0 || labels.includes("")) return { id, setting: "choices", text: t("designer.no_choices") };
    const seen = new Set<string>();
    const twice = labels.find((label) => seen.has(label) || !seen.add(label));
    if (twice) return { id, setting: "choices", text: t("designer.choice_twice", { name: twice }) };
  }
  if (!keyPattern.test(key)) return { id, setting: "key", text: t("designer.key_signs") };
  return otherKeys(form, id).has(key) ? { id, setting: "key", text: t("designer.key_twice") } : undefined;
}

// The words from which a label may go on: "Large" for "Large (over 500 EUR)".
const beginningsOf = (label: string): string[] =>
  [...label.matchAll(/\p{P}?\s|\p{Ps}/gu)].map(({ index }) => label.slice(0, index));

// A choice that nobody has named yet.
const isPlaceholder = (value: unknown) =>
  value === t("designer.choice_number", { number: /\d+/.exec(String(value))?.[0] ?? "" });

// Gives a field one choice for each label, while these are being typed. Words that go on from those of a choice, or from the
// value that workflows get for it, still mean this choice: its value stays, since workflows may compare an answer with it, and
// so does the default. Any other text is a new choice, or else an answer could mean whoever stood there before.
export function rewording(field: FormField, saved?: FormField): (form: FormData, labels: string[]) => FormData {
  const used = new Set(saved && choicesOf(saved).map(({ value }) => value));
  const isKept = (old?: Choice) => old !== undefined && (old.value !== old.label || used.has(old.value));
  const first = choicesOf(field);
  const byLabel = new Map([...first].reverse().map((old) => [old.label, old]));
  const named = [...first].reverse().filter(({ value }) => !isPlaceholder(value));
  const byWords = [new Map(named.map((old) => [old.label, old])), new Map(named.map((old) => [old.value, old]))];

  function match(labels: string[]) {
    const free = new Set(first);
    const take = (old?: Choice) => (old && free.delete(old) ? old : undefined);
    const olds = labels.map((label) => take(byLabel.get(label)));
    const longer = labels.map((label, at) => {
      const begun = olds[at] ? [] : [label, ...beginningsOf(label)];
      const found = begun.flatMap((words) => byWords.map((known) => known.get(words)));
      return [...new Set(found)].filter((old) => old && free.has(old));
    });
    const claimed = longer.flat();
    longer.forEach(([old, another], at) => {
      if (!another && claimed.indexOf(old) === claimed.lastIndexOf(old)) olds[at] ??= take(old);
    });
    return labels.map((label, at) => ({ label, old: olds[at] }));
  }

  return (form, labels) => {
    const choices = match(labels);
    const taken = new Set(choices.flatMap(({ old }) => (isKept(old) ? [old!.value] : [])));
    let number = 2;
    const newValue = (label: string) => {
      let value = label;
      while (taken.has(value)) value = `${label} ${number++}`;
      taken.add(value);
      return value;
    };
    const options = choices.map(({ label, old }) => ({ label, value: isKept(old) ? old!.value : newValue(label) }));
    const byOld = new Map(choices.flatMap(({ old }, at) => (old ? [[old.value, options[at].value]] : [])));
    const follow = (value: unknown) => byOld.get(value);
    const { defaultValue: chosen } = field.__config__;
    const defaultValue = Array.isArray(chosen)
      ? chosen.map(follow).filter((value) => value !== undefined)
      : follow(chosen);
    const id = idOf(field);
    const __slot__ = { ...findField(form, id)!.__slot__, options };
    return configure(changeField(form, id, { __slot__, options: undefined }), id, { defaultValue });
  };
}
