import { ref, watch, type Ref } from "vue";
import type { Origin } from "../../api/workflows/workflows";
import { chooseProject, ownProject, session } from "../../session/session";
import { forgetUnsaved, leftUnder, recallUnsaved, rememberUnsaved } from "../../state/unsaved";
import { useKept } from "../../state/useKept";
import { isSame } from "../../workflow/changes/difference";
import type { Workflow } from "../../workflow/document";
import type { Editor } from "../state/useEditor";

// Names of unsaved workflows. Whose they are is still known when the session has ended.
export function draftNames() {
  const owner = `${session.me?.user}.${session.project}`;
  return (id: number) => `draft.${owner}.${id || "new"}`;
}

// Whoever was removed from a project takes unsaved changes to its workflow along, into the personal one. False when there
// are none.
export function takeAlong(id: number): boolean {
  const beginning = `draft.${session.me?.user}.`;
  // People's names may hold dots, so somebody else's may begin with all of this one.
  const suits = (name: string) => {
    const [, its, ...more] = name.slice(beginning.length).split(".");
    return its === String(id) && more.length === 0;
  };
  const left = leftUnder(beginning, suits);
  const work = left && recallUnsaved(left);
  if (!work || !ownProject.value) return false;
  chooseProject(ownProject.value.uuid);
  const name = draftNames()(id);
  if (name === left) return true;
  rememberUnsaved(name, work);
  forgetUnsaved(left);
  return true;
}

// Unsaved changes to a workflow, which come back when it is opened again.
export function useDraft(
  { workflow, workflowId, history, readOnly }: Editor,
  saved: Ref<Workflow>,
  origin: Ref<Origin>,
) {
  const keyOf = draftNames();
  const savedOrigin = origin.value;
  const { keepSoon, drop, restore } = useKept(
    () => keyOf(workflowId.value),
    () => ({ version: origin.value.version, digest: origin.value.digest, workflow: workflow.value }),
  );

  function discard() {
    history.change(saved.value);
    origin.value = savedOrigin;
  }

  const restored = ref(
    !readOnly &&
      restore((kept) => {
        if (isSame(workflow.value, kept.workflow)) return false;
        origin.value = { version: kept.version, digest: kept.digest };
        history.change(kept.workflow);
        return true;
      }),
  );

  watch([workflow, saved, origin], () => {
    keepSoon();
    if (workflow.value !== saved.value) return;
    drop();
    restored.value = false;
  });
  watch(workflowId, (_, before) => forgetUnsaved(keyOf(before)));

  return { restored, discard, drop };
}
