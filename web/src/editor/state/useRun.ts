import { computed, onScopeDispose, ref, shallowReactive, shallowRef } from "vue";
import { ApiError } from "../../api/call";
import { explain } from "../../api/explain";
import { fetchExecution, fetchResult, isOpen, stopExecution, type Execution } from "../../api/runs/executions";
import { starting } from "../../api/unclearStart";
import { testWorkflow } from "../../api/workflows/workflows";
import type { Runtime, Workflow } from "../../workflow/document";

const interval = 500;

// An output may be huge, so two states of a node are told apart without reading it. Only that of a running node
// changes.
const markOf = ({ status, endAt, error, output }: Runtime) =>
  JSON.stringify([status, endAt, error, output?.length, status === "doing" && output?.at(-1)]);

// One run, followed until it ends.
export function useRun() {
  const uid = ref("");
  const document = shallowRef<Execution | null>(null);
  const states = shallowReactive(new Map<string, Runtime>());
  const status = ref("");
  const output = ref("");
  // Why it didn't start, or can't be followed.
  const problem = ref("");
  const open = computed(() => status.value !== "" && isOpen(status.value));
  let timer = 0;
  let left = false;

  function show(run: Execution) {
    document.value = run;
    for (const { instId, runtime } of run.apps) {
      const shown = states.get(instId);
      if (!runtime?.status) states.delete(instId);
      else if (!shown || markOf(shown) !== markOf(runtime)) states.set(instId, runtime);
    }
  }

  async function look(asked: string) {
    const again = (delay: number) => (timer = window.setTimeout(look, delay, asked));
    try {
      const run = await fetchExecution(asked);
      const result = isOpen(run.status) ? null : await fetchResult(asked);
      if (asked !== uid.value || left) return;
      show(run);
      problem.value = "";
      output.value = result?.output ?? "";
      // A response that was already in flight doesn't reflect the stop yet.
      if (result || status.value !== "stopping") status.value = run.status;
      if (!result) again(interval);
    } catch (error) {
      if (asked !== uid.value || left) return;
      problem.value = explain(error);
      // The run goes on without us, and the error may be temporary.
      const passes =
        error instanceof ApiError &&
        ["unreachable", "internalError", "requestError.tooManyRequest"].includes(error.code);
      if (passes) again(4 * interval);
      else status.value = "";
    }
  }

  function clear() {
    clearTimeout(timer);
    uid.value = "";
    document.value = null;
    states.clear();
    status.value = output.value = problem.value = "";
  }

  async function follow(started: string) {
    clear();
    uid.value = started;
    status.value = "todo";
    await look(started);
  }

  // Runs a document as it stands, saved or not.
  async function test(workflow: Workflow) {
    if (open.value) return;
    clear();
    status.value = "todo";
    try {
      await follow(await starting(testWorkflow(workflow)));
    } catch (error) {
      status.value = "";
      problem.value = explain(error);
    }
  }

  async function stop() {
    if (!uid.value) return;
    await stopExecution(uid.value);
    if (open.value) status.value = "stopping";
  }

  onScopeDispose(() => {
    left = true;
    clearTimeout(timer);
  });
  return { uid, document, states, status, output, problem, open, follow, test, stop, clear };
}

export type Run = ReturnType<typeof useRun>;
