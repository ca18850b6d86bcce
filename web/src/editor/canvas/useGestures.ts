import { ElMessage } from "element-plus";
import { shallowRef } from "vue";
import { t } from "../../state/language";
import { connect, followers, takesSeveral } from "../../workflow/connections";
import { begins, findNode, type Node } from "../../workflow/document";
import { changeNote } from "../../workflow/drawing/editing";
import {
  around,
  boxesOf,
  boxOf,
  headHeight,
  inletPoint,
  isAt,
  minus,
  outletPoint,
  overlap,
  plus,
  type Box,
  type Point,
} from "../../workflow/drawing/geometry";
import { move } from "../../workflow/drawing/placing";
import type { Editor } from "../state/useEditor";
import { outlineOf } from "./paths";
import { snap } from "./snap";
import { few } from "./useDetail";
import type { Line } from "./useLines";
import type { Gesture } from "./usePointer";

// Nodes and notes that are being dragged. The document changes only when they are dropped.
export interface Carried {
  ids: Set<string>;
  by: Point;
  // Alignment guides.
  guides: Box[];
  // When many are dragged, they stay in place and only this outline moves.
  outline?: string;
}

// What pressing and dragging does, by what it begins on.
export function useGestures(editor: Editor, lineAt: (point: Point) => Line | undefined) {
  const { workflow, history, selected, view } = editor;
  const carried = shallowRef<Carried>();
  const drawn = shallowRef<{ from: Point; to: Point }>();
  const framed = shallowRef<Box>();

  function carrying(id: string, from: Point, adds: boolean): Gesture {
    const click = () => {
      const isNoteAgain = String(selected.value) === id && !editor.node.value;
      if (isNoteAgain && !adds) return editor.write(id);
      if (adds) editor.toggle(id);
      else editor.select([id]);
      void editor.focus(id);
    };
    if (editor.readOnly) return { click };
    const ids = new Set(selected.value.includes(id) ? selected.value : [id]);
    const boxes = boxesOf(workflow.value);
    const others = [...boxes]
      .filter(([id, box]) => !ids.has(id) && overlap(box, view.seen.value))
      .map(([, box]) => box);
    const outline = ids.size > few ? outlineOf([...ids].map((id) => boxes.get(id)!)) : undefined;
    return {
      click,
      move: (to) =>
        (carried.value = { ids, outline, ...snap(boxes.get(id)!, minus(to, from), others, view.look.value.zoom) }),
      drop: () => history.change(move(workflow.value, ids, carried.value!.by)),
      end: () => (carried.value = undefined),
    };
  }

  function connecting(node: Node, outlet: string): Gesture {
    const from = node.instId;
    const takers = workflow.value.apps.filter((other) => other !== node && !begins(other.template));
    const takerAt = (point: Point) => {
      const within = (margin: number) => takers.find((other) => isAt(boxOf(other), point, margin));
      return within(0) ?? within(20);
    };
    return {
      click: () => editor.chooseFor({ from, outlet }),
      move(point) {
        const taker = takerAt(point);
        drawn.value = { from: outletPoint(node, outlet), to: taker ? inletPoint(taker) : point };
      },
      drop(point) {
        const to = takerAt(point)?.instId;
        if (to) {
          history.change(connect(workflow.value, { from, outlet, to }));
          if (outlet === "" && !takesSeveral(node, outlet) && followers(node, outlet).some((id) => id !== to))
            ElMessage.info({ message: t("canvas.one_follower", { name: node.name }), duration: 6000, showClose: true });
        } else if (isAt(view.seen.value, point) && !workflow.value.apps.some((any) => isAt(boxOf(any), point, 20))) {
          // A line that is dropped on the empty canvas asks which node to add there.
          editor.chooseFor({ from, outlet, at: plus(point, { x: 0, y: -headHeight / 2 }) });
        }
      },
      end: () => (drawn.value = undefined),
    };
  }

  function resizing(id: string, from: Point): Gesture {
    const box = boxesOf(workflow.value).get(id)!;
    return {
      click: () => editor.select([id]),
      move(to) {
        const width = Math.max(120, Math.round(box.width + to.x - from.x));
        const height = Math.max(48, Math.round(box.height + to.y - from.y));
        history.change(changeNote(workflow.value, id, { width, height }), `${id} size`);
      },
    };
  }

  const framing = (from: Point): Gesture => ({
    click() {},
    move: (to) => (framed.value = around([from, to])),
    drop: () =>
      editor.select([...boxesOf(workflow.value)].flatMap(([id, box]) => (overlap(box, framed.value!) ? id : []))),
    end: () => (framed.value = undefined),
  });

  function gestureFor(event: PointerEvent, from: Point): Gesture {
    const marked = (name: string) => (event.target as Element).closest(`[data-${name}]`)?.getAttribute(`data-${name}`);
    const [id, outlet] = ["id", "outlet"].map(marked);
    const adds = event.shiftKey || event.ctrlKey || event.metaKey;
    if (id && typeof outlet === "string" && !editor.readOnly) return connecting(findNode(workflow.value, id)!, outlet);
    if (id && marked("corner") === "") return resizing(id, from);
    if (id) return carrying(id, from, adds);
    if (adds) return framing(from);
    return {
      click(again) {
        // What the first click has selected may have moved away, or has only come by it.
        if (again) return;
        editor.select([]);
        if (!editor.readOnly) editor.line.value = lineAt(from)?.id ?? "";
      },
    };
  }

  return { carried, drawn, framed, gestureFor };
}
