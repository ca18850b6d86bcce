import { computed, shallowRef, watch, type Ref } from "vue";
import { fetchForm } from "../../api/workspace/forms";
import type { Workflow } from "../../workflow/document";
import { exampleAnswers } from "../../workflow/forms/answers";
import { readForm } from "../../workflow/forms/formData";
import { formOf, outputWith } from "../../workflow/forms/formNodes";
import type { Resources } from "../../workflow/resources";
import type { Forms } from "../../workflow/samples";
import type { Outputs } from "../../workflow/values/expression";

const shownBy = ({ apps }: Workflow) => [...new Set(apps.map(formOf).filter(Boolean))];

// Those that can be read.
async function fetchForms(uids: string[]): Promise<Forms> {
  const answers = await Promise.allSettled(uids.map((uid) => fetchForm({ uid })));
  const found = answers.flatMap((answer) => {
    const form = answer.status === "fulfilled" && readForm(answer.value.jsonStr);
    return form ? ([[answer.value.uid, form]] as const) : [];
  });
  return new Map(found);
}
export const fetchFormsOf = (workflow: Workflow) => fetchForms(shownBy(workflow));

// The forms that the workflow shows to people: other nodes can use their answers before there are any.
export function useForms(workflow: Ref<Workflow>, listed: () => Resources["forms"]) {
  const forms = shallowRef<Forms>(new Map());
  const uids = computed(() => shownBy(workflow.value).join());

  // The list is fetched anew whenever one of them may have changed.
  watch([uids, listed], async ([shown], _, onStale) => {
    let stale = false;
    onStale(() => (stale = true));
    const found = await fetchForms(shown.split(",").filter(Boolean));
    if (!stale) forms.value = found;
  });

  // What the nodes would give.
  const examples = computed<Outputs>(
    () =>
      new Map(
        workflow.value.apps.flatMap((node) => {
          const form = forms.value.get(formOf(node));
          return form ? [[node.instId, [outputWith(node, exampleAnswers(form))]] as const] : [];
        }),
      ),
  );

  return { forms, examples };
}

export type KnownForms = ReturnType<typeof useForms>;
