import { ref, watch, type Ref } from "vue";
import { session } from "../../session/session";
import { forgetUnsaved } from "../../state/unsaved";
import { useKept } from "../../state/useKept";
import { isSame } from "../../workflow/changes/difference";
import type { Workflow } from "../../workflow/document";
import type { Editor } from "../state/useEditor";

// Names of unsaved workflows. Whose they are is still known when the session has ended.
export function draftNames() {
  const owner = `${session.me?.user}.${session.project}`;
  return (id: number) => `draft.${owner}.${id || "new"}`;
}

// Unsaved changes to a workflow, which come back when it is opened again.
export function useDraft(
  { workflow, workflowId, history, readOnly }: Editor,
  saved: Ref<Workflow>,
  version: Ref<number>,
) {
  const keyOf = draftNames();
  const savedVersion = version.value;
  const { keepSoon, drop, restore } = useKept(
    () => keyOf(workflowId.value),
    () => ({ version: version.value, workflow: workflow.value }),
  );

  function discard() {
    history.change(saved.value);
    version.value = savedVersion;
  }

  const restored = ref(
    !readOnly &&
      restore((kept) => {
        if (isSame(workflow.value, kept.workflow)) return false;
        version.value = kept.version;
        history.change(kept.workflow);
        return true;
      }),
  );

  watch([workflow, saved, version], () => {
    keepSoon();
    if (workflow.value !== saved.value) return;
    drop();
    restored.value = false;
  });
  watch(workflowId, (_, before) => forgetUnsaved(keyOf(before)));

  return { restored, discard, drop };
}
