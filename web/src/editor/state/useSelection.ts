import { computed, nextTick, ref, shallowRef, watch, type Ref } from "vue";
import { findNode, type Workflow } from "../../workflow/document";

// What is selected on the canvas: nodes and notes, or one connection.
export function useSelection(workflow: Ref<Workflow>) {
  const selected = shallowRef<string[]>([]);
  // The id of a connection.
  const line = ref("");
  const node = computed(() => (selected.value.length === 1 ? findNode(workflow.value, selected.value[0]) : undefined));

  watch(selected, () => (line.value = ""), { flush: "sync" });
  // Undoing may take away what is selected.
  watch(workflow, ({ apps, stickyNotes = [] }) => {
    const there = new Set([...apps.map((node) => node.instId), ...stickyNotes.map((note) => note.id)]);
    if (!selected.value.every((id) => there.has(id))) selected.value = selected.value.filter((id) => there.has(id));
  });

  function toggle(id: string) {
    const others = selected.value.filter((other) => other !== id);
    selected.value = others.length < selected.value.length ? others : [...others, id];
  }

  async function focus(id: string) {
    await nextTick();
    document.querySelector<HTMLElement>(`.canvas [data-id="${CSS.escape(id)}"]`)?.focus({ preventScroll: true });
  }

  // What a key acts on: the selection, unless the focus has gone on to something outside of it.
  function inHand(): string[] {
    const focused = document.activeElement?.getAttribute("data-id");
    const shows = focused && document.activeElement!.matches(":focus-visible");
    return shows && !selected.value.includes(focused) ? [focused] : selected.value;
  }

  return { selected, node, line, toggle, focus, inHand };
}

export type Selection = ReturnType<typeof useSelection>;
