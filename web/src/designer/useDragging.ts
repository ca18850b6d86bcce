import { onScopeDispose, shallowRef, type Ref } from "vue";
import type { Kind } from "../workflow/forms/formData";

// A new field of some kind, or a field on its way to another place.
export type Dragged = { kind: Kind } | { id: string };

interface Drag {
  what: Dragged;
  x: number;
  y: number;
  // Before which field it would land; -1 where it can't.
  at: number;
}

// A press becomes a drag once it has moved this far.
const threshold = 6;
// Near its ends, the form scrolls by itself.
const edge = 40;

// Drags by mouse, pen and finger alike, which the browser's own dragging doesn't. "area" scrolls and holds the fields.
export function useDragging(area: Ref<HTMLElement | null>, drop: (what: Dragged, at: number) => void) {
  const drag = shallowRef<Drag | null>(null);
  let end = () => {};

  function placeFor(x: number, y: number): number {
    const { left, right, top, bottom } = area.value!.getBoundingClientRect();
    if (x < left || x > right || y < top || y > bottom) return -1;
    const rows = [...area.value!.querySelectorAll("[data-field]")].map((row) => row.getBoundingClientRect());
    return rows.filter((row) => row.top + row.height / 2 < y).length;
  }

  function scroll() {
    if (!drag.value) return;
    const { what, x, y } = drag.value;
    const { top, bottom } = area.value!.getBoundingClientRect();
    const by = y < top + edge ? -8 : y > bottom - edge ? 8 : 0;
    const before = area.value!.scrollTop;
    if (by && placeFor(x, y) >= 0) area.value!.scrollTop += by;
    if (area.value!.scrollTop !== before) drag.value = { what, x, y, at: placeFor(x, y) };
    requestAnimationFrame(scroll);
  }

  function begin(press: PointerEvent, what: Dragged) {
    if (press.button !== 0) return;
    end();
    const listening = new AbortController();
    end = () => {
      listening.abort();
      drag.value = null;
    };
    const on = <Name extends keyof WindowEventMap>(name: Name, act: (event: WindowEventMap[Name]) => void) =>
      addEventListener(name, act, { signal: listening.signal, capture: true });

    on("pointermove", ({ pointerId, clientX: x, clientY: y }) => {
      if (pointerId !== press.pointerId) return;
      if (!drag.value && Math.hypot(x - press.clientX, y - press.clientY) < threshold) return;
      const starts = !drag.value;
      drag.value = { what, x, y, at: placeFor(x, y) };
      if (starts) scroll();
    });
    on("pointerup", () => {
      const at = drag.value?.at ?? -1;
      end();
      if (at >= 0) drop(what, at);
    });
    on("pointercancel", () => end());
    on("keydown", (event) => {
      if (event.key !== "Escape" || !drag.value) return;
      event.stopPropagation();
      end();
    });
  }

  onScopeDispose(() => end());
  return { drag, begin };
}
