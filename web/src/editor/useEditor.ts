import { computed, inject, provide, ref, shallowReactive, shallowRef, type InjectionKey } from "vue";
import { fetchAll } from "../api/page";
import {
  listProjectVariables,
  listWorkflowVariables,
  type ProjectVariable,
  type WorkflowVariable,
} from "../api/variables";
import {
  addNode,
  changeNode,
  findNode,
  nodesBefore,
  remove,
  startNode,
  type Node,
  type Outlet,
  type Workflow,
} from "../workflow/document";
import type { Outputs } from "../workflow/expression";
import { findProblems } from "../workflow/problems";
import { useHistory } from "./useHistory";
import { useRun } from "./useRun";

// What stands at the side of the canvas besides the settings of a selected node.
export type Side = "" | "test" | "versions" | "properties";

interface Variables {
  workflow: WorkflowVariable[];
  project: ProjectVariable[];
}

const key: InjectionKey<Editor> = Symbol("editor");

// One open workflow: the document, what is selected in it, and its latest run. The parts of the page share it.
export function provideEditor(first: Workflow, readOnly: boolean) {
  const history = useHistory(first);
  const workflow = history.value;
  const run = useRun();
  const selected = shallowRef<string[]>([]);
  const side = ref<Side>("");
  // Where the palette puts the next node; null: wherever there is room.
  const target = ref<Outlet | null>(null);
  const paletteOpen = ref(false);
  const workflowId = ref(first.workflowId);
  const variables = shallowRef<Variables>({ workflow: [], project: [] });
  // Whether its trigger is live on the server.
  const enabled = ref(first.enabled);
  // Nodes whose settings have been seen once: from then on they say what is missing.
  const visited = shallowReactive(new Set<string>());
  // What the panel of a node shows when there is a choice. Whoever looks through a test goes on to do so.
  const tab = ref<"settings" | "result">(readOnly ? "result" : "settings");
  // Nodes to point out, by id: what a comparison found.
  const marks = shallowRef(new Map<string, string>());

  // How long the nodes take on average, while that is shown: milliseconds, and the share of the slowest one's, by id.
  const heat = shallowRef(new Map<string, { cost: number; share: number }>());

  const problems = computed(() => (readOnly ? new Map<string, string[]>() : findProblems(workflow.value)));
  const node = computed(() => (selected.value.length === 1 ? findNode(workflow.value, selected.value[0]) : undefined));

  // What nodes gave: in the latest run, else, for the first node, the sample of what starts the workflow.
  const outputs = computed<Outputs>(() => {
    const known: Outputs = new Map();
    const first = startNode(workflow.value);
    const sample = first?.parameters.debug_data;
    if (first && typeof sample === "string" && sample.trim()) {
      try {
        known.set(first.instId, [JSON.parse(sample)]);
      } catch {
        known.set(first.instId, [sample]);
      }
    }
    for (const [id, runtime] of run.states)
      if (id !== first?.instId && runtime.output?.length && runtime.status !== "error") known.set(id, runtime.output);
    return known;
  });

  async function loadVariables() {
    const [own, project] = await Promise.all([
      workflowId.value ? listWorkflowVariables(workflowId.value) : [],
      fetchAll(listProjectVariables),
    ]);
    variables.value = { workflow: own, project };
  }

  function add(template: string, at?: number[]) {
    const after = target.value && findNode(workflow.value, target.value.from) ? target.value : undefined;
    const added = addNode(workflow.value, template, { at, after });
    history.change(added.workflow);
    target.value = null;
    paletteOpen.value = false;
    select([added.id]);
  }

  const setNode = (id: string, change: (node: Node) => Partial<Node>, same?: string) =>
    history.change(changeNode(workflow.value, id, change), same && `${id} ${same}`);

  function select(ids: string[]) {
    selected.value = ids;
    if (ids.length !== 1) return;
    if (side.value === "test") tab.value = "result";
    side.value = "";
  }

  function removeSelected() {
    if (selected.value.length === 0) return;
    history.change(remove(workflow.value, new Set(selected.value)));
    selected.value = [];
  }

  function chooseFor(outlet: Outlet | null) {
    target.value = outlet;
    paletteOpen.value = true;
  }

  const editor = {
    readOnly,
    history,
    workflow,
    run,
    selected,
    side,
    target,
    paletteOpen,
    workflowId,
    variables,
    loadVariables,
    enabled,
    visited,
    tab,
    marks,
    heat,
    problems,
    node,
    outputs,
    add,
    setNode,
    select,
    removeSelected,
    chooseFor,
    before: (id: string) => nodesBefore(workflow.value, id),
  };
  provide(key, editor);
  return editor;
}

export type Editor = ReturnType<typeof provideEditor>;
export const useEditor = (): Editor => inject(key)!;
