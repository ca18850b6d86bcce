import { computed, onScopeDispose, ref, shallowReactive, shallowRef } from "vue";
import { ApiError } from "../api/call";
import { fetchExecution, fetchResult, isOpen, stopExecution } from "../api/executions";
import { explain } from "../api/explain";
import type { Runtime, Workflow } from "../workflow/document";

const interval = 500;

// One run, followed until it ends.
export function useRun() {
  const uid = ref("");
  const document = shallowRef<Workflow | null>(null);
  const states = shallowReactive(new Map<string, Runtime>());
  const status = ref("");
  const output = ref("");
  const problem = ref("");
  const open = computed(() => status.value !== "" && isOpen(status.value));
  let timer = 0;

  function show(run: Workflow) {
    document.value = run;
    for (const { instId, runtime } of run.apps) {
      if (!runtime?.status) states.delete(instId);
      else if (JSON.stringify(states.get(instId)) !== JSON.stringify(runtime)) states.set(instId, runtime);
    }
  }

  async function look(asked: string) {
    try {
      const run = await fetchExecution(asked);
      const result = isOpen(run.status) ? null : await fetchResult(asked);
      if (asked !== uid.value) return;
      show(run);
      problem.value = "";
      output.value = result?.output ?? "";
      status.value = run.status;
      if (!result) timer = window.setTimeout(look, interval, asked);
    } catch (error) {
      if (asked !== uid.value) return;
      problem.value = explain(error);
      // A lost connection may come back; the run goes on without us.
      if (error instanceof ApiError && error.code === "unreachable")
        timer = window.setTimeout(look, 4 * interval, asked);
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

  const stop = () => stopExecution(uid.value);

  onScopeDispose(() => clearTimeout(timer));
  return { uid, document, states, status, output, problem, open, follow, stop, clear };
}

export type Run = ReturnType<typeof useRun>;
