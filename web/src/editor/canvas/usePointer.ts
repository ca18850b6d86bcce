import { onScopeDispose, type Ref } from "vue";
import { around, distance, middleOf, minus, type Point } from "../../workflow/drawing/geometry";
import type { View } from "../state/useView";

// What a press of the mouse or a finger may become. Points are those of the graph.
export interface Gesture {
  // The pointer was released where it was pressed; `again` for the second click of two.
  click(again: boolean): void;
  // Without these, moving pans the view.
  move?(to: Point): void;
  drop?(at: Point): void;
  // Always called, also when the gesture was cancelled.
  end?(): void;
}

// Turns pointer events into gestures, and looks after the view: panning, the wheel, and two fingers.
export function usePointer(
  frame: Readonly<Ref<HTMLElement | null>>,
  view: View,
  gestureFor: (event: PointerEvent, from: Point) => Gesture,
) {
  const pointers = new Map<number, Point>();
  let gesture: Gesture | undefined;
  let moving = false;
  let scrolling = 0;

  const inFrame = ({ clientX, clientY }: MouseEvent) =>
    minus({ x: clientX, y: clientY }, frame.value!.getBoundingClientRect());

  function down(event: PointerEvent) {
    if (event.button > 1) return;
    // A release that never arrived must not count as a finger.
    if (event.isPrimary) pointers.clear();
    giveUp();
    pointers.set(event.pointerId, inFrame(event));
    moving = pointers.size > 1 || event.button === 1;
    if (!moving) gesture = gestureFor(event, view.toGraph(inFrame(event)));
  }

  // After a node was dropped from the palette, Safari sends the next press as a move.
  const isPress = ({ button, buttons, target }: PointerEvent) =>
    button === 0 && buttons === 1 && frame.value!.contains(target as Node);

  function move(event: PointerEvent) {
    const before = pointers.get(event.pointerId);
    if (!before) {
      if (isPress(event)) event.target!.dispatchEvent(new PointerEvent("pointerdown", event));
      return;
    }
    const now = inFrame(event);
    if (!moving && distance(before, now) < (event.pointerType === "touch" ? 10 : 4)) return;
    moving = true;
    frame.value!.setPointerCapture(event.pointerId);
    pointers.set(event.pointerId, now);
    const other = [...pointers].find(([id]) => id !== event.pointerId)?.[1];
    if (other) pinch(other, before, now);
    else if (gesture?.move) carry(now);
    else view.pan(minus(now, before));
  }

  function pinch(still: Point, before: Point, now: Point) {
    const [was, is] = [before, now].map((finger) => middleOf(around([still, finger])));
    view.pan(minus(is, was));
    view.zoomBy(distance(still, now) / Math.max(1, distance(still, before)), is);
  }

  // Dragging to an edge of the frame pans the view.
  function carry(at: Point) {
    cancelAnimationFrame(scrolling);
    gesture!.move!(view.toGraph(at));
    const push = (place: number, room: number) => (place < 20 ? 10 : place > room - 20 ? -10 : 0);
    const by = { x: push(at.x, view.size.value.width), y: push(at.y, view.size.value.height) };
    if (!by.x && !by.y) return;
    scrolling = requestAnimationFrame(() => {
      view.pan(by);
      carry(at);
    });
  }

  function up(event: PointerEvent) {
    if (!pointers.delete(event.pointerId)) return;
    if (!moving) return;
    gesture?.drop?.(view.toGraph(inFrame(event)));
    giveUp();
  }

  // Not yet when the finger lifts: the browser's click comes later, and would hit whatever has opened there.
  function click({ detail }: MouseEvent) {
    gesture?.click(detail > 1);
    giveUp();
  }

  function giveUp() {
    cancelAnimationFrame(scrolling);
    gesture?.end?.();
    gesture = undefined;
  }

  function cancel() {
    pointers.clear();
    giveUp();
  }

  function wheel(event: WheelEvent) {
    const pixels = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 1 : 25;
    // A pinch on a touchpad arrives as small wheel steps with the control key.
    const step = event.ctrlKey ? Math.max(-120, Math.min(120, event.deltaY * 5)) : event.deltaY;
    if (Math.abs(event.deltaX) > Math.abs(event.deltaY)) view.pan({ x: -event.deltaX * pixels, y: 0 });
    else view.zoomBy(2 ** (-step * pixels * 0.002), inFrame(event));
  }

  // A pinch on a touchpad in Safari, which tells the scale since it began. Fingers on a screen come as pointers as well.
  let scaled = 1;
  function scale(event: MouseEvent & { scale: number }) {
    if (event.type === "gesturechange" && pointers.size === 0) view.zoomBy(event.scale / scaled, inFrame(event));
    scaled = event.scale;
  }

  const listening = new AbortController();
  const { signal } = listening;
  addEventListener("pointermove", move, { signal });
  addEventListener("pointerup", up, { signal });
  addEventListener("pointercancel", cancel, { signal });
  addEventListener("keydown", ({ key }) => key === "Escape" && cancel(), { signal });
  onScopeDispose(() => {
    listening.abort();
    cancel();
  });
  return { down, click, wheel, scale, inFrame };
}
