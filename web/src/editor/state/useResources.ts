import { computed, onScopeDispose, shallowRef, watch, type Ref } from "vue";
import { listCredentials } from "../../api/credentials";
import { fetchAll } from "../../api/page";
import { listProjectVariables, listWorkflowVariables } from "../../api/variables";
import { listWorkflows } from "../../api/workflows";
import { attempt } from "../../forms/attempt";
import type { Workflow } from "../../workflow/document";
import { findType } from "../../workflow/nodeTypes";
import type { Resources } from "../../workflow/resources";

type List = keyof Resources;

// The credentials, variables and other workflows that the open workflow can refer to, for its fields and its check.
export function useResources(workflow: Ref<Workflow>, workflowId: Ref<number>, readOnly: boolean) {
  const known = shallowRef<Resources>({});
  const sources: { [Name in List]-?: () => Promise<Resources[Name]> } = {
    credentials: () => fetchAll(listCredentials([])),
    workflows: () => fetchAll(listWorkflows),
    workflowVariables: async () => (workflowId.value ? listWorkflowVariables(workflowId.value) : []),
    projectVariables: () => fetchAll(listProjectVariables),
  };

  // A late answer never replaces a newer one.
  let requests = 0;
  const newest: Partial<Record<List, number>> = {};
  async function load(list: List) {
    const request = ++requests;
    const entries = await sources[list]();
    if (request < (newest[list] ?? 0)) return;
    newest[list] = request;
    known.value = { ...known.value, [list]: entries };
  }

  const hasSetting = (kind: string) =>
    workflow.value.apps.some(({ template }) => findType(template)?.settings?.some((each) => each.kind === kind));
  // Credentials and workflows are fetched only for a workflow with a node that chooses one.
  const needed = {
    credentials: computed(() => hasSetting("credential")),
    workflows: computed(() => hasSetting("workflow")),
    workflowVariables: computed(() => !readOnly),
    projectVariables: computed(() => !readOnly),
  };
  const neededLists = () => (Object.keys(needed) as List[]).filter((list) => needed[list].value);
  watch(
    neededLists,
    (lists, before = []) => attempt(() => Promise.all(lists.filter((list) => !before.includes(list)).map(load))),
    { immediate: true },
  );

  // The lists change on other pages and by other people. One that can't be fetched stays as it was.
  const refresh = () => Promise.allSettled(neededLists().map(load));
  addEventListener("focus", refresh);
  onScopeDispose(() => removeEventListener("focus", refresh));

  return { known, load, refresh };
}
