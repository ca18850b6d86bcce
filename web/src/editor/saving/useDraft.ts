import { onScopeDispose, ref, watch, type Ref } from "vue";
import { session } from "../../state/session";
import { forget, recall, remember } from "../../state/stored";
import { isSame } from "../../workflow/difference";
import type { Workflow } from "../../workflow/document";
import type { Editor } from "../state/useEditor";

// Keeps unsaved changes in this browser, so that a closed tab, a lost connection or an expired session loses nothing.
export function useDraft(
  { workflow, workflowId, history, readOnly }: Editor,
  saved: Ref<Workflow>,
  version: Ref<number>,
) {
  // Still known when the session has ended.
  const owner = `${session.me?.user}.${session.project}`;
  const keyOf = (id: number) => `draft.${owner}.${id || "new"}`;
  const savedVersion = version.value;
  let writing = 0;

  // Work from an earlier visit comes back as unsaved changes.
  function restore(): boolean {
    try {
      const kept = JSON.parse(recall(keyOf(workflowId.value)) ?? "null");
      if (!kept || isSame(workflow.value, kept.workflow)) return false;
      version.value = kept.version;
      history.change(kept.workflow);
      return true;
    } catch {
      return false;
    }
  }

  function keep() {
    clearTimeout(writing);
    writing = 0;
    remember(keyOf(workflowId.value), JSON.stringify({ version: version.value, workflow: workflow.value }));
  }

  function drop() {
    clearTimeout(writing);
    writing = 0;
    forget(keyOf(workflowId.value));
  }

  function discard() {
    history.change(saved.value);
    version.value = savedVersion;
  }

  const restored = ref(!readOnly && restore());

  watch([workflow, saved, version], () => {
    clearTimeout(writing);
    writing = window.setTimeout(keep, 400);
    if (workflow.value !== saved.value) return;
    drop();
    restored.value = false;
  });
  watch(workflowId, (_, before) => forget(keyOf(before)));

  const keepLatest = () => writing && keep();
  addEventListener("pagehide", keepLatest);
  onScopeDispose(() => {
    removeEventListener("pagehide", keepLatest);
    keepLatest();
  });

  return { restored, discard, drop };
}
