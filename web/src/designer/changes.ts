import { textOf } from "../forms/merge";
import { labelled } from "../state/formats";
import { t } from "../state/language";
import type { FormData, FormField } from "../workflow/forms/formData";

const byKey = ({ fields }: FormData) => new Map(fields.map((field) => [field.__vModel__, field]));
const contentOf = (field: FormField) => textOf({ ...field, __config__: { ...field.__config__, renderKey: "" } });

// In words: the questions that somebody has changed, deleted or added.
export function changedQuestions(before: FormData, now: FormData): string[] {
  const [old, current] = [byKey(before), byKey(now)];
  const changed = [...current].flatMap(([key, field]) => {
    const { label } = field.__config__;
    const former = old.get(key);
    if (!former) return label;
    if (contentOf(former) === contentOf(field)) return [];
    return former.__config__.label === label ? label : labelled(former.__config__.label, label);
  });
  const deleted = [...old].filter(([key]) => !current.has(key));
  return [...changed, ...deleted.map(([, { __config__ }]) => t("form.deleted", { name: __config__.label }))];
}
