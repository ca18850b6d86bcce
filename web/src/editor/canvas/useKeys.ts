import type { Ref } from "vue";
import { disconnect } from "../../workflow/connections";
import { boxesOf, type Point } from "../../workflow/drawing/geometry";
import { move } from "../../workflow/drawing/placing";
import { isTaken, onKeys } from "../keys";
import type { Editor } from "../state/useEditor";
import type { Line } from "./useLines";

export const zoomStep = 1.25;

const directions: Record<string, Point> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

// The canvas's keyboard shortcuts. They apply while the focus is on it.
export function useKeys(editor: Editor, selectedLine: Ref<Line | undefined>) {
  const { workflow, history, view } = editor;

  // Moves the selection, or the view when there is none.
  function push({ x, y }: Point, far: boolean) {
    const ids = editor.readOnly ? [] : editor.inHand();
    const step = far ? 50 : 10;
    if (ids.length === 0) return view.pan({ x: -6 * step * x, y: -6 * step * y });
    history.change(move(workflow.value, new Set(ids), { x: step * x, y: step * y }), `move ${ids}`);
    if (ids.length === 1) editor.reveal(ids[0]);
  }

  function remove() {
    if (selectedLine.value) history.change(disconnect(workflow.value, selectedLine.value.connection));
    else editor.removeSelected(editor.inHand());
  }

  const looking = {
    "Ctrl+A": () => editor.select([...boxesOf(workflow.value).keys()]),
    Escape: () => (editor.selected.value.length > 0 || selectedLine.value ? editor.select([]) : editor.showSide("")),
    "0": editor.showAll,
    PageUp: () => view.zoomBy(zoomStep),
    PageDown: () => view.zoomBy(1 / zoomStep),
    ...Object.fromEntries(
      Object.entries(directions).map(([key, way]) => [key, ({ shiftKey }: KeyboardEvent) => push(way, shiftKey)]),
    ),
  };
  const changing = {
    Delete: remove,
    Backspace: remove,
    "Ctrl+D": () => editor.duplicateSelected(editor.inHand()),
    "+": () => editor.chooseFor(null),
    N: editor.addNote,
    R: () => editor.lineUp("y"),
    C: () => editor.lineUp("x"),
    T: editor.tidyUp,
  };
  onKeys(
    editor.readOnly ? looking : { ...looking, ...changing },
    (target) => target.closest(".canvas") !== null && !isTaken(target),
  );
}
