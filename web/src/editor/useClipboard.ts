import { onBeforeUnmount, onMounted } from "vue";
import { clip, paste, type Clip } from "../workflow/document";
import type { Editor } from "./useEditor";

const isWriting = () =>
  document.activeElement?.closest("input, textarea, [contenteditable='true'], [role='dialog']") ||
  getSelection()?.isCollapsed === false;

// Nodes travel as text through the system's clipboard, so that they can be pasted into another workflow or tab.
export function useClipboard(editor: Editor, centre: () => { x: number; y: number }) {
  function copy(event: ClipboardEvent) {
    if (isWriting() || editor.selected.value.length === 0) return;
    const copied = clip(editor.workflow.value, new Set(editor.selected.value));
    event.clipboardData?.setData("text/plain", JSON.stringify({ quenrift: copied }));
    event.preventDefault();
    if (event.type === "cut" && !editor.readOnly) editor.removeSelected();
  }

  function insert(event: ClipboardEvent) {
    if (isWriting() || editor.readOnly) return;
    const copied = read(event.clipboardData?.getData("text/plain") ?? "");
    if (!copied) return;
    event.preventDefault();
    const places = [...copied.apps.map(({ positions }) => positions), ...copied.stickyNotes.map(({ x, y }) => [x, y])];
    const left = Math.min(...places.map(([x]) => x));
    const top = Math.min(...places.map(([, y]) => y));
    // Beside the originals where they are in this workflow, else in the middle of what is seen.
    const isHere = copied.apps.some(({ instId }) => editor.workflow.value.apps.some((node) => node.instId === instId));
    const { x, y } = centre();
    const by = isHere ? [40, 90] : [Math.round(x - left - 120), Math.round(y - top - 32)];
    const pasted = paste(editor.workflow.value, copied, by);
    editor.history.change(pasted.workflow);
    editor.select(pasted.ids);
  }

  function read(text: string): Clip | undefined {
    try {
      const copied = JSON.parse(text).quenrift;
      return Array.isArray(copied.apps) && Array.isArray(copied.stickyNotes) ? copied : undefined;
    } catch {
      return undefined;
    }
  }

  onMounted(() => {
    document.addEventListener("copy", copy);
    document.addEventListener("cut", copy);
    document.addEventListener("paste", insert);
  });
  onBeforeUnmount(() => {
    document.removeEventListener("copy", copy);
    document.removeEventListener("cut", copy);
    document.removeEventListener("paste", insert);
  });
}
