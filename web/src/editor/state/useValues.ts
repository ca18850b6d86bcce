import { computed, ref, shallowRef, watch, type Ref } from "vue";
import { isRecord } from "../../api/json";
import {
  fetchExecution,
  fetchOutput,
  isTest,
  listExecutions,
  listFastExecutions,
  type Execution,
} from "../../api/runs/executions";
import type { Node, Runtime, Workflow } from "../../workflow/document";
import { exampleOutputs } from "../../workflow/examples";
import { isInLoop } from "../../workflow/graph";
import { findType } from "../../workflow/nodeTypes";
import type { Resources } from "../../workflow/resources";
import { sampleOutputs } from "../../workflow/samples";
import { absent, evaluate, Failed, latestOutput, sourceOf, type Outputs } from "../../workflow/values/expression";
import { writtenJson } from "../../workflow/values/json";
import type { KnownForms } from "./useForms";
import type { Run } from "./useRun";

// Expressions read into the JSON that a language model has written.
function opened({ template }: Node, output: unknown): unknown {
  const member = findType(template)?.modelText ?? "";
  const written = isRecord(output) && typeof output[member] === "string" ? writtenJson(output[member]) : undefined;
  return written ? { ...(output as object), [member]: written } : output;
}

// A text that a pass has left which failed is what its script had printed: no expression reads it.
const givenBy = ({ status, output, failedPasses }: Runtime): unknown[] =>
  Array.from(output ?? [], (given, at) => {
    const hasFailed = failedPasses ? failedPasses.includes(at + 1) : status === "error";
    return hasFailed && typeof given === "string" ? null : given;
  });

// The latest pass that gave something, or -1. One that has failed stands there with null, and one that waits or was stopped
// with something else than what it gives in the end.
function lastGiven(runtime: Runtime): number {
  const { status } = runtime;
  const passes = givenBy(runtime);
  if (status !== "done" && status !== "error") passes.pop();
  while (status !== "done" && passes.at(-1) === null) passes.pop();
  return passes.length - 1;
}

// Of a node that repeats itself, expressions see the last pass only.
function seen(node: Node, runtime: Runtime): unknown[] {
  const last = lastGiven(runtime);
  const passes = givenBy(runtime).map((output, at) => (at > last ? absent : opened(node, output)));
  if (node.loopHandler?.loopType !== "for") return passes;
  return [last < passes.length - 1 ? new Failed(passes[last]) : passes[last]];
}

const outputsOf = ({ apps }: Workflow): Outputs =>
  new Map(
    apps.flatMap((node) =>
      node.runtime && lastGiven(node.runtime) >= 0 ? [[node.instId, seen(node, node.runtime)]] : [],
    ),
  );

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

  // A changed sample shows what the next test will give.
  const samples = computed(() => sampleOutputs(workflow.value, forms.value));
  watch(samples, (now, before) => {
    const changed = [...new Set([...before.keys(), ...now.keys()])].filter(
      (id) => JSON.stringify(now.get(id)) !== JSON.stringify(before.get(id)),
    );
    if (changed.some((id) => given.value.has(id)))
      given.value = new Map([...given.value].filter(([id]) => !changed.includes(id)));
  });

  const outputs = computed<Outputs>(
    () =>
      new Map([...examples.value, ...exampleOutputs(workflow.value, resources()), ...samples.value, ...given.value]),
  );

  // A workflow that has run before needs no test for it. Asked for when somebody opens the first node.
  let recalled = false;
  const ranBefore = shallowRef<Execution>();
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

  // What a node reads by an expression; undefined when it isn't known yet.
  function valueOf(expression: string, reader: string): unknown {
    if (!expression.startsWith("var.env."))
      return evaluate(expression, outputs.value, isInLoop(workflow.value, reader, sourceOf(expression)));
    return resources().projectVariables?.find(({ key }) => `var.env.${key}` === expression)?.value;
  }

  // Whether a node's values are made up for tests, and not what a caller has sent.
  function isSampled(id: string): boolean {
    const ran = run.document.value ?? ranBefore.value;
    return samples.value.has(id) && (!ran || isTest(ran) || !given.value.has(id));
  }

  const outputFor = (reader: string, id: string): unknown =>
    latestOutput(id, outputs.value, isInLoop(workflow.value, reader, id));

  // Large outputs don't come with a run. The latest ones are asked for when there is a field that takes values.
  const needed = ref(false);
  async function complete({ apps }: Workflow) {
    for (const { runtime, ...node } of apps) {
      const last = runtime ? lastGiven(runtime) : -1;
      const known = given.value.get(node.instId);
      if (last < 0 || last >= (runtime!.earlier ?? 0) || latestOutput(node.instId, given.value) !== undefined) continue;
      const output = runtime!.output!.slice();
      output[last] = await fetchOutput(runtime!.uid!, node.instId, last);
      // Another run may have begun meanwhile.
      if (given.value.get(node.instId) === known)
        given.value = new Map([...given.value, [node.instId, seen(node, { ...runtime!, output })]]);
    }
  }
  watch([needed, run.open, ranBefore], () => {
    const ran = run.document.value ?? ranBefore.value;
    if (needed.value && !run.open.value && ran) complete(ran).catch(() => {});
  });

  function forget(id: string) {
    given.value = new Map([...given.value].filter(([other]) => other !== id));
    if (!ranBefore.value) return;
    ranBefore.value = { ...ranBefore.value, apps: ranBefore.value.apps.filter(({ instId }) => instId !== id) };
  }

  function need() {
    needed.value = true;
    void recall();
  }

  return { latest, recall, need, forget, valueOf, outputFor, isSampled };
}
