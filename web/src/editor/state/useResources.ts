import { computed, onScopeDispose, shallowRef, watch, type Ref } from "vue";
import { attempt } from "../../forms/attempt";
import type { Workflow } from "../../workflow/document";
import type { Resources } from "../../workflow/resources";
import { chosenLists, fetchList, loadCustomTypes, variableLists, type List } from "../check";

// The credentials, snippets, variables and other workflows that the open workflow can refer to, for its fields and its check.
export function useResources(workflow: Ref<Workflow>, workflowId: Ref<number>, readOnly: boolean) {
  const known = shallowRef<Resources>({});

  // A late answer never replaces a newer one.
  let requests = 0;
  const newest: Partial<Record<List, number>> = {};
  async function load(list: List) {
    const request = ++requests;
    const entries = await fetchList[list](workflowId.value, workflow.value);
    if (request < (newest[list] ?? 0)) return;
    newest[list] = request;
    known.value = { ...known.value, [list]: entries };
  }

  const needed = computed(() => [...chosenLists(workflow.value), ...(readOnly ? [] : variableLists)]);
  watch(
    needed,
    (lists, before = []) => attempt(() => Promise.all(lists.filter((list) => !before.includes(list)).map(load))),
    { immediate: true },
  );

  void attempt(() => loadCustomTypes(workflow.value));

  // The lists change on other pages and by other people. One that can't be fetched stays as it was.
  const refresh = () => Promise.allSettled([loadCustomTypes(workflow.value), ...needed.value.map(load)]);
  addEventListener("focus", refresh);
  onScopeDispose(() => removeEventListener("focus", refresh));

  return { known, load, refresh };
}
