import { shallowRef, watch, type Ref } from "vue";
import { fetchWorkflow } from "../api/workflows/workflows";
import { fetchFormUses } from "../api/workspace/forms";
import { attempt } from "../forms/attempt";
import type { Workflow } from "../workflow/document";
import { choicesOf, hasChoices, kindOf, type FormData, type FormField } from "../workflow/forms/formData";
import { conditionsOf } from "../workflow/settings";
import { asText, expressionsIn } from "../workflow/values/expression";
import { questionOf } from "../workflow/words";

// A workflow that still compares answers with choices which the form has no more.
interface Use {
  id: number;
  name: string;
  choices: string[];
}

const offeredBy = (field: FormField) => (hasChoices(kindOf(field)) ? choicesOf(field) : []);

// The questions of earlier forms, with those of their choices that are gone now.
export function goneChoices(earlier: FormData[], now: FormData): FormData {
  const offered = new Map(
    now.fields.map((field) => [field.__vModel__, new Set(offeredBy(field).map(({ value }) => value))]),
  );
  const gone = new Map<string, FormField>();
  for (const field of earlier.flatMap(({ fields }) => fields)) {
    const key = field.__vModel__;
    const options = offeredBy(field).filter(({ value }) => !offered.get(key)?.has(value));
    const others = gone.get(key)?.__slot__?.options ?? [];
    if (options.length > 0) gone.set(key, { ...field, __slot__: { options: [...others, ...options] } });
  }
  return { fields: [...gone.values()] };
}

// Those of them with which the workflow compares answers to the form `uid`.
export function comparedChoices(workflow: Workflow, uid: string, gone: FormData): string[] {
  const forms = new Map([[uid, gone]]);
  const isGone = (expression: string, text: string) => {
    const question = questionOf(workflow, expression, forms);
    return question && choicesOf(question).some(({ value }) => asText(value) === text);
  };
  const found = workflow.apps.flatMap(conditionsOf).flatMap(({ value1, value2 }) => {
    const sides = [value1, value2].map(asText);
    return sides.filter((text, at) => expressionsIn(sides[1 - at]).some((expression) => isGone(expression, text)));
  });
  return [...new Set(found)];
}

// After each save, the workflows in which a choice has to be replaced, too.
export function useGoneChoices(uid: Ref<string>, saved: Ref<{ form: FormData }>) {
  const uses = shallowRef<Use[]>([]);
  const earlier: FormData[] = [];

  watch(saved, (now, before) =>
    attempt(async () => {
      earlier.push(before.form);
      const gone = goneChoices(earlier, now.form);
      const workflows = gone.fields.length > 0 ? await fetchFormUses(uid.value) : [];
      const found = await Promise.all(
        workflows.map(async ({ id, name }) => ({
          id,
          name,
          choices: comparedChoices(await fetchWorkflow(id), uid.value, gone),
        })),
      );
      if (saved.value === now) uses.value = found.filter(({ choices }) => choices.length > 0);
    }),
  );
  return uses;
}
