import { computed, ref, shallowRef } from "vue";
import { isRefusal } from "../../api/call";
import {
  createWorkflow,
  fetchVersion,
  fetchWorkflow,
  listWorkflows,
  modifyWorkflow,
  newestVersion,
  turnWorkflow,
} from "../../api/workflows/workflows";
import { session } from "../../session/session";
import { compare, isSame, type Difference } from "../../workflow/changes/difference";
import type { Workflow } from "../../workflow/document";
import { spread } from "../../workflow/drawing/layout";
import { isCompiled } from "../../workflow/nodeTypes";
import type { Editor } from "../state/useEditor";
import { useDraft } from "./useDraft";

export interface Stored {
  workflow: Workflow;
  version: number;
}

export interface Conflict extends Stored {
  differences: Difference[];
}

// The number comes first: a save between the two requests then counts as one that we haven't seen.
export async function fetchStored(id: number, project?: string): Promise<Stored> {
  const version = await newestVersion(id, project);
  return { version, workflow: spread(await fetchWorkflow(id, project)) };
}

// Keeps the document on the server, without writing over what somebody else has saved.
export function useSaving(editor: Editor, openedVersion: number) {
  const { workflow, saved, history, enabled, workflowId } = editor;
  const changed = computed(() => workflow.value !== saved.value);
  const busy = ref(false);
  const conflict = shallowRef<Conflict | null>(null);
  // The action that waits for confirmation, since it would make a workflow with known faults go live.
  const held = ref<"save" | "switch">();
  // The version that the document here comes from. A newer one is somebody else's.
  const version = ref(openedVersion);
  // What was sent and not confirmed. It may have arrived all the same.
  const unconfirmed: Workflow[] = [];
  const isOurs = (stored: Workflow) => unconfirmed.some((sent) => isSame(spread(sent), stored));
  const draft = useDraft(editor, saved, version);
  const { project } = session;

  async function findUnconfirmed(): Promise<number> {
    for (const name of new Set(unconfirmed.map((sent) => sent.name))) {
      const { list } = await listWorkflows({ keyword: name, limit: 10, offset: 0 });
      for (const { id } of list ?? []) if (isOurs(spread(await fetchWorkflow(id)))) return id;
    }
    return 0;
  }

  async function findConflict(): Promise<Conflict | null> {
    const stored = await fetchStored(workflowId.value);
    // Switching makes no version, and a save must not switch back.
    enabled.value = stored.workflow.enabled;
    if (stored.version !== version.value && !isOurs(stored.workflow)) {
      const differences = compare(await fetchOrigin(), stored.workflow);
      if (differences.length > 0) return { ...stored, differences };
    }
    version.value = stored.version;
    return null;
  }

  async function fetchOrigin(): Promise<Workflow> {
    try {
      return spread(await fetchVersion(workflowId.value, version.value));
    } catch (error) {
      if (!isRefusal(error, "requestError.notExist")) throw error;
      return workflow.value;
    }
  }

  // The server also reports what has failed once the workflow was stored, such as code that doesn't compile.
  async function hasArrived(sent: Workflow): Promise<boolean> {
    const stored = await fetchStored(workflowId.value);
    if (!isSame(spread(sent), stored.workflow)) return false;
    version.value = stored.version;
    return true;
  }

  async function store(sent: Workflow) {
    const document = { ...sent, workflowId: workflowId.value, enabled: enabled.value, project };
    const isSlow = sent.apps.some(({ template }) => isCompiled(template));
    try {
      if (workflowId.value) await modifyWorkflow(document, isSlow);
      else ({ id: workflowId.value, enabled: enabled.value } = await createWorkflow(document));
    } catch (error) {
      if (isRefusal(error, "unreachable")) unconfirmed.push(sent);
      else if (workflowId.value && (await hasArrived(sent).catch(() => false))) saved.value = sent;
      throw error;
    }
    saved.value = sent;
    try {
      // A save adds one version at most.
      version.value = Math.min(version.value + 1, await newestVersion(workflowId.value));
      unconfirmed.length = 0;
    } catch {
      // It is saved; the next save finds out under which number.
      unconfirmed.push(sent);
    }
  }

  // True when the workflow has faults: then `held` asks about them.
  async function hold(action: "save" | "switch"): Promise<boolean> {
    await editor.resources.refresh();
    held.value = editor.problems.value.size > 0 ? action : undefined;
    return held.value !== undefined;
  }

  // False when there is a question first: `conflict` or `held` says which.
  async function save({ despiteFaults = false } = {}): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      workflowId.value ||= await findUnconfirmed();
      conflict.value = workflowId.value ? await findConflict() : null;
      if (conflict.value) return false;
      if (enabled.value && !despiteFaults && (await hold("save"))) return false;
      await store(workflow.value);
      return true;
    } finally {
      busy.value = false;
    }
  }

  // The next save replaces that version.
  const overrule = (stored: Stored) => (version.value = stored.version);

  // The server's version replaces the local one; undo brings the local one back.
  function take(stored: Stored) {
    version.value = stored.version;
    saved.value = stored.workflow;
    enabled.value = stored.workflow.enabled;
    history.change(stored.workflow);
    conflict.value = null;
  }

  const reload = async () => take(await fetchStored(workflowId.value));

  async function turn(on: boolean) {
    await turnWorkflow(workflowId.value, on);
    enabled.value = on;
  }

  return { changed, busy, version, conflict, held, draft, hold, save, overrule, take, reload, turn };
}

export type Saving = ReturnType<typeof useSaving>;
