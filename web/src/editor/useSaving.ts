import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";
import { createWorkflow, fetchWorkflow, modifyWorkflow, newestVersion, toggleWorkflow } from "../api/workflows";
import { session } from "../state/session";
import { forget, recall, remember } from "../state/stored";
import type { Workflow } from "../workflow/document";
import { compare, type Difference } from "../workflow/difference";
import type { Editor } from "./useEditor";

export interface Conflict {
  theirs: Workflow;
  version: number;
  differences: Difference[];
}

// Keeps the document on the server, and until then in this browser: a closed tab, a lost connection or an ended session
// takes nothing away.
export function useSaving(editor: Editor, version: number) {
  const { workflow, history, enabled, workflowId } = editor;
  const saved = shallowRef(workflow.value);
  const changed = computed(() => workflow.value !== saved.value);
  const busy = ref(false);
  const conflict = shallowRef<Conflict | null>(null);
  // The newest version that this page knows. A newer one is somebody else's.
  let known = version;
  let writing = 0;
  let abandoned = false;
  // Still known when the session has ended.
  const { project } = session;

  const draftKey = () => `draft.${project}.${workflowId.value || "new"}`;
  const keepDraft = () => remember(draftKey(), JSON.stringify({ version: known, workflow: workflow.value }));
  const dropDraft = () => forget(draftKey());

  watch(workflow, () => {
    clearTimeout(writing);
    if (changed.value) writing = window.setTimeout(keepDraft, 400);
    else dropDraft();
  });
  // Also when the page is taken away because the session has ended.
  onScopeDispose(() => {
    clearTimeout(writing);
    if (changed.value && !abandoned) keepDraft();
  });

  function abandon() {
    abandoned = true;
    dropDraft();
  }

  // Work that this browser kept from an earlier visit comes back as unsaved changes.
  function restoreDraft(): boolean {
    const draft = recall(draftKey());
    if (!draft) return false;
    try {
      const kept = JSON.parse(draft);
      if (compare(workflow.value, kept.workflow).length === 0) return false;
      if (kept.version) known = kept.version;
      history.change(kept.workflow);
      return true;
    } catch {
      dropDraft();
      return false;
    }
  }

  async function store(sent: Workflow) {
    const document = { ...sent, workflowId: workflowId.value, enabled: enabled.value, project };
    if (workflowId.value) {
      await modifyWorkflow(document);
    } else {
      const created = await createWorkflow(document);
      dropDraft();
      workflowId.value = created.id;
      enabled.value = created.enabled;
    }
    saved.value = sent;
    clearTimeout(writing);
    if (!changed.value) dropDraft();
    known = await newestVersion(workflowId.value);
  }

  // False when somebody else has saved in the meantime: then "conflict" says what.
  async function save({ anyway = false } = {}): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      if (workflowId.value && !anyway) {
        const newest = await newestVersion(workflowId.value);
        if (newest !== known) {
          const theirs = await fetchWorkflow(workflowId.value);
          const differences = compare(saved.value, theirs);
          if (differences.length > 0) {
            conflict.value = { theirs, version: newest, differences };
            return false;
          }
        }
      }
      await store(workflow.value);
      conflict.value = null;
      return true;
    } finally {
      busy.value = false;
    }
  }

  // What the server has replaces what is here; one step back brings it again.
  function take(theirs: Workflow, version: number) {
    known = version;
    saved.value = theirs;
    enabled.value = theirs.enabled;
    history.change(theirs);
    conflict.value = null;
    dropDraft();
  }

  async function reload() {
    take(await fetchWorkflow(workflowId.value), await newestVersion(workflowId.value));
  }

  // The server can only turn the switch over, so we look first at where it stands.
  async function turn(on: boolean) {
    const stored = await fetchWorkflow(workflowId.value);
    if (stored.enabled !== on) await toggleWorkflow(workflowId.value);
    enabled.value = on;
  }

  return { changed, busy, conflict, save, turn, take, reload, restoreDraft, dropDraft, abandon };
}

export type Saving = ReturnType<typeof useSaving>;
