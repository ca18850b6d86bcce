// The document of a form: docs/forms.md. Members that aren't named here stay as they are, and so do kinds of fields that
// other programs have written. It is never changed in place.

export interface Choice {
  label: string;
  value: unknown;
}

export interface FormField {
  // The key of its answer.
  __vModel__: string;
  __config__: {
    label: string;
    tag: string;
    required?: boolean;
    defaultValue?: unknown;
    // Tells the fields apart while they are edited.
    renderKey: string;
    [more: string]: unknown;
  };
  placeholder?: string;
  type?: string;
  __slot__?: { options: Choice[] };
  [more: string]: unknown;
}

export interface FormData {
  fields: FormField[];
  [more: string]: unknown;
}

// What marks each kind of field in the document.
const marks = {
  text: { tag: "el-input" },
  long_text: { tag: "el-input", type: "textarea" },
  number: { tag: "el-input-number" },
  choice: { tag: "el-select" },
  choices: { tag: "el-checkbox-group" },
  switch: { tag: "el-switch" },
  date: { tag: "el-date-picker", type: "date" },
} satisfies Record<string, { tag: string; type?: string }>;

export type Kind = keyof typeof marks;
export const kinds = Object.keys(marks) as Kind[];

// Other tags that mean the same are understood too.
export function kindOf({ type, multiple, __config__: { tag } }: FormField): Kind {
  if (/number/.test(tag)) return "number";
  if (/switch/.test(tag)) return "switch";
  if (/date/.test(tag)) return "date";
  if (/checkbox/.test(tag)) return "choices";
  if (/select|radio/.test(tag)) return multiple ? "choices" : "choice";
  return type === "textarea" ? "long_text" : "text";
}

export const hasChoices = (kind: Kind): boolean => kind === "choice" || kind === "choices";
// Whether a field for a date also asks for the time of day.
export const asksTime = ({ type }: FormField): boolean => type === "datetime";

export function choicesOf({ __slot__, options }: FormField): Choice[] {
  const choices: unknown = __slot__?.options ?? options;
  if (!Array.isArray(choices)) return [];
  return choices.map((choice) =>
    typeof choice === "object" && choice !== null
      ? { label: String(choice.label ?? choice.value), value: choice.value }
      : { label: String(choice), value: choice },
  );
}

// Those that workflows don't get as people read them.
export const rewordedChoices = (field: FormField): Choice[] =>
  hasChoices(kindOf(field)) ? choicesOf(field).filter(({ label, value }) => String(value) !== label) : [];

// The labels by the values for which they stand.
export const labelsOf = (field: FormField): Map<unknown, string> =>
  new Map(
    choicesOf(field)
      .map(({ value, label }) => [value, label] as const)
      .reverse(),
  );

const newKey = () => Math.random().toString(36).slice(2, 10);

export function newField(kind: Kind, label: string, choices: string[]): FormField {
  const { tag, ...type } = marks[kind] as { tag: string; type?: string };
  return {
    __vModel__: "",
    __config__: { label, tag, required: false, renderKey: newKey() },
    ...type,
    ...(hasChoices(kind) && { __slot__: { options: choices.map((choice) => ({ label: choice, value: choice })) } }),
  };
}

export const copyOf = (field: FormField): FormField => ({
  ...field,
  __vModel__: "",
  __config__: { ...field.__config__, renderKey: newKey() },
});

export const idOf = (field: FormField): string => field.__config__.renderKey;

// Undefined for a text that is no form.
export function readForm(text: string): FormData | undefined {
  try {
    const form = JSON.parse(text || "{}");
    const ids = new Set<unknown>();
    const fields = (form.fields ?? []).map((field: FormField) => {
      const { renderKey, label, tag } = field.__config__;
      // Without one, it is the same whenever the form is read.
      const wanted = renderKey || field.__vModel__;
      const id = wanted && !ids.has(wanted) ? String(wanted) : newKey();
      ids.add(id);
      return {
        ...field,
        __vModel__: String(field.__vModel__),
        __config__: { ...field.__config__, label: String(label ?? field.__vModel__), tag: String(tag), renderKey: id },
      };
    });
    return { ...form, fields };
  } catch {
    return undefined;
  }
}
