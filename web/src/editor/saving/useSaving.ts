import { computed, ref, shallowRef } from "vue";
import { isRefusal } from "../../api/call";
import { isOutdated } from "../../api/versions";
import {
  createWorkflow,
  fetchVersion,
  fetchWorkflow,
  listWorkflows,
  modifyWorkflow,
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

export async function fetchStored(id: number, project?: string): Promise<Stored> {
  const { currentVersion: version, ...workflow } = await fetchWorkflow(id, project);
  return { version, workflow: spread(workflow) };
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
      for (const { id } of list ?? []) {
        const stored = await fetchStored(id);
        if (!isOurs(stored.workflow)) continue;
        version.value = stored.version;
        return id;
      }
    }
    return 0;
  }

  // Null when the newer version is our own, or differs in nothing.
  async function findConflict(): Promise<Conflict | null> {
    const stored = await fetchStored(workflowId.value);
    enabled.value = stored.workflow.enabled;
    const origin = await fetchOrigin();
    if (!isOurs(stored.workflow) && !isSame(origin, stored.workflow))
      return { ...stored, differences: compare(origin, stored.workflow) };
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

  // False when somebody else has saved a newer version: `conflict` says what has changed.
  async function store(sent: Workflow): Promise<boolean> {
    const document = { ...sent, workflowId: workflowId.value, enabled: enabled.value, project };
    const isSlow = sent.apps.some(({ template }) => isCompiled(template));
    try {
      if (workflowId.value)
        ({ currentVersion: version.value, enabled: enabled.value } = await modifyWorkflow(
          document,
          version.value,
          isSlow,
        ));
      else {
        ({ id: workflowId.value, enabled: enabled.value } = await createWorkflow(document));
        version.value = 1;
      }
    } catch (error) {
      if (isOutdated(error)) {
        conflict.value = await findConflict();
        return !conflict.value && store(sent);
      }
      if (isRefusal(error, "unreachable")) unconfirmed.push(sent);
      else if (workflowId.value && (await hasArrived(sent).catch(() => false))) saved.value = sent;
      throw error;
    }
    unconfirmed.length = 0;
    saved.value = sent;
    return true;
  }

  // True when the workflow has faults: then `held` asks about them.
  async function hold(action: "save" | "switch"): Promise<boolean> {
    await editor.resources.refresh();
    held.value = editor.problems.value.size > 0 ? action : undefined;
    return held.value !== undefined;
  }

  // Only for a faulty workflow it matters whether others have switched it on meanwhile.
  async function isLive(): Promise<boolean> {
    if (workflowId.value && editor.problems.value.size > 0)
      enabled.value = (await fetchWorkflow(workflowId.value)).enabled;
    return enabled.value;
  }

  // False when there is a question first: `conflict` or `held` says which.
  async function save({ despiteFaults = false } = {}): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      conflict.value = null;
      workflowId.value ||= await findUnconfirmed();
      if (!despiteFaults && (await isLive()) && (await hold("save"))) return false;
      return await store(workflow.value);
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
