import { computed, onScopeDispose, shallowRef, watch } from "vue";
import { boxOf, distance, middleOf, overlap } from "../../workflow/drawing/geometry";
import type { Editor } from "../state/useEditor";
import { readable } from "../state/useView";

// Up to this many nodes, drawing all as full cards is cheap.
export const few = 80;
const perFrame = 10;

// Which nodes are drawn as whole cards. Painting hundreds of them would block the page, so in a large graph those out
// of view, or too small to read, are plain boxes. They change over a few at a time.
export function useDetail({ workflow, view }: Editor) {
  const boxes = computed(() => workflow.value.apps.map((node) => ({ id: node.instId, box: boxOf(node) })));
  const isLarge = computed(() => boxes.value.length > few);
  const whole = shallowRef(new Set<string>());
  let next = 0;

  // From the middle outwards.
  function wanted(): Set<string> {
    const { zoom } = view.look.value;
    const near = boxes.value.filter(({ box }) => !isLarge.value || overlap(box, view.seen.value, 40 / zoom));
    if (near.length > few && zoom < readable) return new Set();
    const away = ({ box }: (typeof near)[0]) => distance(middleOf(box), view.middle());
    return new Set(near.sort((one, other) => away(one) - away(other)).map(({ id }) => id));
  }

  function step() {
    next = 0;
    const goal = wanted();
    const coming = [...goal].filter((id) => !whole.value.has(id));
    const going = [...whole.value].filter((id) => !goal.has(id));
    if (coming.length + going.length === 0) return;
    const now = new Set([...whole.value, ...coming.slice(0, perFrame)]);
    for (const id of going.slice(0, 3 * perFrame)) now.delete(id);
    whole.value = now;
    schedule();
  }

  const schedule = () => (next ||= requestAnimationFrame(step));
  watch([boxes, view.seen], schedule, { immediate: true });
  onScopeDispose(() => cancelAnimationFrame(next));

  return (id: string): boolean => !isLarge.value || whole.value.has(id);
}
