import { onScopeDispose } from "vue";
import { findNode } from "../../workflow/document";
import { clip, type Clip } from "../../workflow/drawing/copying";
import { isTaken } from "../keys";
import type { Editor } from "../state/useEditor";

const isWriting = () => isTaken(document.activeElement!) || getSelection()?.isCollapsed === false;

// Nodes travel as text through the system's clipboard, so that they can be pasted into another workflow or tab.
export function useClipboard(editor: Editor) {
  function copy(event: ClipboardEvent) {
    const ids = editor.inHand();
    if (isWriting() || ids.length === 0) return;
    event.clipboardData?.setData("text/plain", JSON.stringify({ quenrift: clip(editor.workflow.value, new Set(ids)) }));
    event.preventDefault();
    if (event.type === "cut" && !editor.readOnly) editor.removeSelected(ids);
  }

  function insert(event: ClipboardEvent) {
    if (isWriting() || editor.readOnly) return;
    const copied = read(event.clipboardData?.getData("text/plain") ?? "");
    if (!copied) return;
    event.preventDefault();
    // Below the originals where they are in this workflow, else in the middle of what is seen.
    const isHere = copied.apps.some(({ instId }) => findNode(editor.workflow.value, instId));
    editor.insert(copied, isHere ? undefined : editor.view.middle());
  }

  function read(text: string): Clip | undefined {
    try {
      const copied = JSON.parse(text).quenrift;
      return Array.isArray(copied.apps) && Array.isArray(copied.stickyNotes) ? copied : undefined;
    } catch {
      return undefined;
    }
  }

  const listening = new AbortController();
  const { signal } = listening;
  document.addEventListener("copy", copy, { signal });
  document.addEventListener("cut", copy, { signal });
  document.addEventListener("paste", insert, { signal });
  onScopeDispose(() => listening.abort());
}
