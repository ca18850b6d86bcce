import { computed, shallowRef, watch, type Ref } from "vue";
import { fetchExecution, listExecutions, listFastExecutions } from "../../api/executions";
import type { Workflow } from "../../workflow/document";
import { exampleOutputs } from "../../workflow/examples";
import { evaluate, type Outputs } from "../../workflow/expression";
import type { Resources } from "../../workflow/resources";
import { sampleOutputs } from "../../workflow/samples";
import type { KnownForms } from "./useForms";
import type { Run } from "./useRun";

function outputsOf({ apps }: Workflow): Outputs {
  const outputs: Outputs = new Map();
  for (const { instId, runtime, loopHandler } of apps) {
    if (runtime?.status !== "done" || !runtime.output?.length) continue;
    // Of a node that repeats itself, expressions see the last pass only.
    outputs.set(instId, loopHandler?.loopType === "for" ? runtime.output.slice(-1) : runtime.output);
  }
  return outputs;
}

// What expressions stand for, as far as samples and runs tell.
export function useValues(
  workflow: Ref<Workflow>,
  run: Run,
  { forms, examples }: KnownForms,
  resources: () => Resources,
) {
  // What each node gave when it last ran: a test that takes another branch forgets nothing.
  const given = shallowRef<Outputs>(new Map());
  watch(run.document, (ran) => {
    if (ran) given.value = new Map([...given.value, ...outputsOf(ran)]);
  });
  const outputs = computed<Outputs>(
    () =>
      new Map([
        ...examples.value,
        ...exampleOutputs(workflow.value, resources()),
        ...given.value,
        ...sampleOutputs(workflow.value, forms.value),
      ]),
  );

  // A workflow that has run before needs no test for it. Asked for by the first field that takes values.
  let recalled = false;
  async function recall() {
    const { workflowId, engine } = workflow.value;
    if (recalled || !workflowId || run.uid.value) return;
    recalled = true;
    try {
      const list = engine === "fast" ? listFastExecutions : listExecutions;
      const latest = (await list({ workflowId, status: [], keyword: "", limit: 1, offset: 0 })).list?.[0];
      const earlier = latest ? outputsOf(await fetchExecution(latest.uid)) : [];
      given.value = new Map([...earlier, ...given.value]);
    } catch {
      // The fields also work without these values.
    }
  }

  // Undefined when the value isn't known yet.
  function valueOf(expression: string): unknown {
    if (!expression.startsWith("var.env.")) return evaluate(expression, outputs.value);
    return resources().projectVariables?.find(({ key }) => `var.env.${key}` === expression)?.value;
  }

  return { outputs, recall, valueOf };
}
