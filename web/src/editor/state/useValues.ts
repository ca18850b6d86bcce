import { computed, ref, shallowRef, watch, type Ref } from "vue";
import { isRecord } from "../../api/json";
import { fetchExecution, fetchOutput, listExecutions, listFastExecutions } from "../../api/runs/executions";
import type { Node, Runtime, Workflow } from "../../workflow/document";
import { exampleOutputs } from "../../workflow/examples";
import { findType } from "../../workflow/nodeTypes";
import type { Resources } from "../../workflow/resources";
import { sampleOutputs } from "../../workflow/samples";
import { evaluate, type Outputs } from "../../workflow/values/expression";
import { writtenJson } from "../../workflow/values/json";
import type { KnownForms } from "./useForms";
import type { Run } from "./useRun";

// Expressions read into the JSON that a language model has written.
function opened({ template }: Node, output: unknown): unknown {
  const member = findType(template)?.modelText ?? "";
  const written = isRecord(output) && typeof output[member] === "string" ? writtenJson(output[member]) : undefined;
  return written ? { ...(output as object), [member]: written } : output;
}

// Of a node that repeats itself, they see the last pass only.
const seen = (node: Node, outputs: unknown[]) =>
  (node.loopHandler?.loopType === "for" ? outputs.slice(-1) : outputs).map((output) => opened(node, output));

function outputsOf({ apps }: Workflow): Outputs {
  const outputs: Outputs = new Map();
  for (const node of apps)
    if (node.runtime?.status === "done" && node.runtime.output?.length)
      outputs.set(node.instId, seen(node, node.runtime.output));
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

  // A workflow that has run before needs no test for it. Asked for when somebody opens the first node.
  let recalled = false;
  const ranBefore = shallowRef<Workflow>();
  // What that run stored of each node.
  const latest = computed(
    () =>
      new Map<string, Runtime>(
        ranBefore.value?.apps.flatMap(({ instId, runtime }) => (runtime?.status ? [[instId, runtime]] : [])),
      ),
  );
  async function recall() {
    const { workflowId, engine } = workflow.value;
    if (recalled || !workflowId || run.uid.value) return;
    recalled = true;
    try {
      const list = engine === "fast" ? listFastExecutions : listExecutions;
      const newest = (await list({ workflowId, status: [], keyword: "", limit: 1, offset: 0 })).list?.[0];
      if (!newest) return;
      const ran = await fetchExecution(newest.uid);
      given.value = new Map([...outputsOf(ran), ...given.value]);
      ranBefore.value = ran;
    } catch {
      // The fields also work without these values.
    }
  }

  // Undefined when the value isn't known yet.
  function valueOf(expression: string): unknown {
    if (!expression.startsWith("var.env.")) return evaluate(expression, outputs.value);
    return resources().projectVariables?.find(({ key }) => `var.env.${key}` === expression)?.value;
  }

  // Large outputs don't come with a run. The latest ones are asked for when there is a field that takes values.
  const needed = ref(false);
  async function complete({ apps }: Workflow) {
    for (const { runtime, ...node } of apps) {
      const { status, output, earlier, uid } = runtime ?? {};
      const known = given.value.get(node.instId);
      if (status !== "done" || !output || output.length !== earlier || known?.at(-1) !== undefined) continue;
      const whole = output.slice();
      whole[output.length - 1] = await fetchOutput(uid!, node.instId, output.length - 1);
      // Another run may have begun meanwhile.
      if (given.value.get(node.instId) === known)
        given.value = new Map([...given.value, [node.instId, seen(node, whole)]]);
    }
  }
  watch([needed, run.open, ranBefore], () => {
    const ran = run.document.value ?? ranBefore.value;
    if (needed.value && !run.open.value && ran) complete(ran).catch(() => {});
  });

  function need() {
    needed.value = true;
    void recall();
  }

  return { outputs, latest, recall, need, valueOf };
}
