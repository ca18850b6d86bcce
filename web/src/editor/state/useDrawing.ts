import { computed, ref, shallowRef, watch } from "vue";
import type { History } from "../../state/useHistory";
import { isFree, outletsOf } from "../../workflow/connections";
import { liveStart, type Node, type Workflow } from "../../workflow/document";
import { clip, paste, type Clip } from "../../workflow/drawing/copying";
import { addNode, addNote, remove, type Target } from "../../workflow/drawing/editing";
import { around, boxesOf, headHeight, nodeWidth, type Point } from "../../workflow/drawing/geometry";
import { tidy } from "../../workflow/drawing/layout";
import { align } from "../../workflow/drawing/placing";
import type { Selection } from "./useSelection";
import type { View } from "./useView";

// Putting nodes and notes on the canvas, arranging them and taking them off. What is new is selected and in view.
export function useDrawing(
  history: History<Workflow>,
  selection: Selection & { select(ids: string[]): void },
  view: View,
  readOnly: boolean,
  forget: (id: string) => void,
) {
  const workflow = history.value;
  const { selected, node, select } = selection;
  // Where the palette was asked to put the next node.
  const asked = shallowRef<Target | null>(null);
  const paletteOpen = ref(false);
  // The note that is being written.
  const writing = ref("");
  // The start that was deleted, until there is another one.
  let formerStart: Node | undefined;
  watch(
    workflow,
    (now, before) => {
      const isGone = now.apps.length > 0 && !liveStart(now);
      formerStart = isGone ? (liveStart(before) ?? formerStart) : undefined;
    },
    { flush: "sync" },
  );

  // Where the next node goes: where that was asked, else behind the selected one, else wherever there is room.
  const target = computed<Target>(() => {
    if (asked.value || !node.value) return asked.value ?? {};
    const outlets = outletsOf(node.value);
    return { from: node.value.instId, outlet: outlets.find((outlet) => isFree(node.value!, outlet)) ?? outlets[0] };
  });

  function take(changed: Workflow, ids: string[]) {
    history.change(changed);
    select(ids);
  }

  function add(template: string, where = target.value) {
    // A workflow grows to the right of its first node.
    const x = workflow.value.apps.length > 0 ? view.middle().x - nodeWidth / 2 : view.seen.value.x + 32;
    const added = addNode(workflow.value, template, where, { x, y: view.middle().y - headHeight / 2 }, formerStart);
    forget(added.id);
    take(added.workflow, [added.id]);
    void selection.focus(added.id);
  }

  function newNote() {
    const added = addNote(workflow.value, view.middle());
    take(added.workflow, [added.id]);
    write(added.id);
  }

  const write = (id: string) => (writing.value = readOnly ? "" : id);

  function removeSelected(ids = selected.value) {
    if (ids.length > 0) take(remove(workflow.value, new Set(ids)), []);
  }

  function insert(copied: Clip, middle?: Point) {
    const pasted = paste(workflow.value, copied, middle);
    take(pasted.workflow, pasted.ids);
    view.reveal(around([...boxesOf(clip(pasted.workflow, new Set(pasted.ids))).values()]));
    void selection.focus(pasted.ids[0]);
  }

  function duplicateSelected(ids = selected.value) {
    if (ids.length > 0) insert(clip(workflow.value, new Set(ids)));
  }

  const lineUp = (axis: "x" | "y") => history.change(align(workflow.value, new Set(selected.value), axis));

  function tidyUp() {
    history.change(tidy(workflow.value));
    view.fit(around([...boxesOf(workflow.value).values()]));
  }

  function chooseFor(where: Target | null) {
    if (!where) select(selection.inHand());
    asked.value = where;
    paletteOpen.value = true;
  }

  function closePalette() {
    asked.value = null;
    paletteOpen.value = false;
  }

  // The palette was opened for the previous selection.
  watch(selected, closePalette, { flush: "sync" });

  return {
    target,
    paletteOpen,
    writing,
    add,
    addNote: newNote,
    write,
    removeSelected,
    insert,
    duplicateSelected,
    lineUp,
    tidyUp,
    chooseFor,
    closePalette,
  };
}
