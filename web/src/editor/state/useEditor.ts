import { computed, inject, provide, reactive, ref, shallowRef, type InjectionKey } from "vue";
import type { Heat } from "../../api/runs/figures";
import { session } from "../../session/session";
import { useHistory } from "../../state/useHistory";
import { endedBefore } from "../../workflow/checks/joins";
import { findProblems, scopeOf, sourceProblem } from "../../workflow/checks/problems";
import { findOpenings } from "../../workflow/checks/strangers";
import { callbacksBeside, nodesBefore } from "../../workflow/connections";
import { changeNode, findNode, liveStart, type Node, type Runtime, type Workflow } from "../../workflow/document";
import { around, boxesOf } from "../../workflow/drawing/geometry";
import { onlyMoved } from "../../workflow/drawing/placing";
import { explainFailure, type Failure } from "../../workflow/failures";
import { readyForTest, sampleKey } from "../../workflow/samples";
import { settingsOf } from "../../workflow/settings";
import { nameExpression } from "../../workflow/words";
import { useComparison } from "./useComparison";
import { useDrawing } from "./useDrawing";
import { useForms } from "./useForms";
import { useResources } from "./useResources";
import { useRun } from "./useRun";
import { useSelection } from "./useSelection";
import { useValues } from "./useValues";
import { useView } from "./useView";

// The side panels other than the settings of a selected node.
export type Side = "" | "test" | "versions" | "properties";

const key: InjectionKey<Editor> = Symbol("editor");

// What the server registers of a workflow's start.
function registered(workflow: Workflow): string {
  const start = liveStart(workflow);
  if (!start) return "";
  const sample = sampleKey(start) ?? "";
  return JSON.stringify([start.instId, start.template, { ...start.parameters, [sample]: undefined }]);
}

// One open workflow: the document, what is selected in it, and its latest run. The parts of the page share it.
export function provideEditor(first: Workflow, readOnly: boolean) {
  const history = useHistory(first);
  const workflow = history.value;
  // The document as it was before the latest moves: for code that doesn't depend on positions.
  const unmoved = computed<Workflow>((before) =>
    before && onlyMoved(before, workflow.value) ? before : workflow.value,
  );
  const run = useRun();
  const view = useView();
  const selection = useSelection(workflow);
  const { selected, node } = selection;
  const comparison = useComparison(workflow);
  const side = ref<Side>("");
  const workflowId = ref(first.workflowId);
  // Whether its trigger is live on the server.
  const enabled = ref(first.enabled);
  // The document as the server has it.
  const saved = shallowRef(first);
  // Whether the start is live as it stands here.
  const answers = computed(() => enabled.value && registered(saved.value) === registered(workflow.value));
  // The node and setting to which a failure or a list sends the user; that node's panel then focuses it.
  const led = shallowRef<{ node: string; setting?: string }>();
  // The settings that somebody has left, or was sent to. Only of these a new node says that they are needed.
  const visited = reactive(new Set<string>());
  const isDue = (id: string, setting: string) =>
    visited.has(`${id} ${setting}`) || findNode(saved.value, id) !== undefined;
  const visit = (id: string, setting: string) => visited.add(`${id} ${setting}`);
  // The tab of a node's panel. It is kept from node to node, so that a user can go through a test's results.
  const tab = ref<"settings" | "result">(readOnly ? "result" : "settings");

  // How long the nodes take on average, by id, while that is shown.
  const heat = shallowRef(new Map<string, Heat>());

  const resources = useResources(unmoved, workflowId, readOnly);
  const known = useForms(unmoved, () => resources.known.value.forms);
  const scope = computed(() => scopeOf(unmoved.value, resources.known.value, workflowId.value, known.forms.value));
  const problems = computed(() => (readOnly ? new Map<string, string[]>() : findProblems(unmoved.value, scope.value)));

  const openings = computed(() => (readOnly ? new Map<string, string[]>() : findOpenings(unmoved.value, scope.value)));
  // All that a node's card warns of.
  const warnings = (id: string) => [problems, openings].flatMap((found) => found.value.get(id) ?? []);

  // A value whose source is gone arrives empty, and the node then fails for what is only the consequence.
  function failureOf(node: Node, runtime: Runtime): Failure {
    const failure = explainFailure(node, runtime, (expression) =>
      nameExpression(workflow.value, expression, known.forms.value),
    );
    const setting = settingsOf(node).find(({ key }) => key === failure.setting);
    const ranWith = scopeOf(run.document.value ?? workflow.value, resources.known.value);
    return { ...failure, text: (setting && sourceProblem(node, setting, ranWith)) || failure.text };
  }

  const values = useValues(workflow, run, known, () => resources.known.value);

  // A new node may have the id of a deleted one, but not its results.
  function forget(id: string) {
    run.states.delete(id);
    values.forget(id);
  }

  const setNode = (id: string, change: (node: Node) => Partial<Node>, same?: string) =>
    history.change(changeNode(workflow.value, id, change), same && `${id} ${same}`);

  function select(ids: string[]) {
    selected.value = ids;
    if (!node.value) return;
    if (side.value === "test") tab.value = "result";
    side.value = "";
  }

  // With a setting, its form opens; "" for none in particular.
  function lead(id: string, setting?: string) {
    select([id]);
    led.value = { node: id, setting };
    if (setting) visit(id, setting);
  }

  function showSide(wanted: Side) {
    select([]);
    side.value = wanted;
  }

  const showTest = () => showSide("test");

  // With `before`, the run ends where that node would begin.
  async function test(before?: string) {
    void resources.refresh();
    const whole = readyForTest(workflow.value, known.forms.value);
    const tested = before ? endedBefore(whole, before) : whole;
    await run.test({ ...tested, workflowId: workflowId.value, project: session.project });
    if (run.problem.value) showTest();
  }

  // All that the canvas shows, by id.
  const boxes = () => boxesOf({ ...workflow.value, apps: [...workflow.value.apps, ...comparison.removed.value] });
  const whole = () => around([...boxes().values()]);

  function reveal(id: string) {
    const box = boxes().get(id);
    if (box) view.reveal(box);
  }

  const editor = {
    readOnly,
    history,
    workflow,
    unmoved,
    run,
    view,
    ...selection,
    ...useDrawing(history, { ...selection, select }, view, readOnly, forget),
    comparison,
    side,
    workflowId,
    resources,
    scope,
    enabled,
    saved,
    answers,
    led,
    isDue,
    visit,
    tab,
    heat,
    problems,
    openings,
    warnings,
    failureOf,
    forms: known.forms,
    values,
    setNode,
    select,
    showSide,
    lead,
    showTest,
    test,
    whole,
    reveal,
    showAll: () => view.fit(whole()),
    // Whose outputs a node can read.
    before: (id: string) => [...nodesBefore(workflow.value, id), ...callbacksBeside(workflow.value, id)],
  };
  provide(key, editor);
  return editor;
}

export type Editor = ReturnType<typeof provideEditor>;
export const useEditor = (): Editor => inject(key)!;
