import { ElMessage } from "element-plus";
import { computed, onScopeDispose, ref, shallowRef, triggerRef, watch } from "vue";
import { isMissing, isRefusal } from "../../api/call";
import { isOutdated } from "../../api/versions";
import {
  createWorkflow,
  fetchOrigin,
  fetchWorkflow,
  listVersions,
  listWorkflows,
  modifyWorkflow,
  rollBack,
  turnWorkflow,
  type LostTools,
  type Origin,
  type Seen,
} from "../../api/workflows/workflows";
import { asked } from "../../forms/confirm";
import { mayCreateAnew } from "../../forms/storing";
import { session } from "../../session/session";
import { t } from "../../state/language";
import { compare, isSame, type Difference } from "../../workflow/changes/difference";
import type { Workflow } from "../../workflow/document";
import { spread } from "../../workflow/drawing/layout";
import { placeLike } from "../../workflow/drawing/placing";
import { isCompiled } from "../../workflow/nodeTypes";
import { findNewOpenings } from "../check";
import type { Editor } from "../state/useEditor";
import { mayOpen } from "./openings";
import { useDraft } from "./useDraft";

export interface Stored extends Origin {
  workflow: Workflow;
  // Why there is only this browser's draft of it, as the key of a text.
  lost?: "form.deleted_kept" | "workflows.shut_out";
}

export interface Conflict extends Stored {
  differences: Difference[];
  // The names of those who have saved it. Nobody's when it was only the person at this page.
  authors: string[];
  isOwn: boolean;
}

export async function fetchStored(id: number, project?: string): Promise<Stored> {
  const { currentVersion: version, currentDigest: digest, ...workflow } = await fetchWorkflow(id, project);
  return { version, digest, workflow: spread(workflow) };
}

function tellOfLostTools(lost: LostTools = []) {
  for (const { name, agents } of lost) {
    const message = t("canvas.tool_lost", { name, agents: agents.join(", ") });
    ElMessage.warning({ message, duration: 0, showClose: true });
  }
}

// Keeps the document on the server, without writing over what somebody else has saved.
export function useSaving(editor: Editor, opened: Stored) {
  const { workflow, saved, history, enabled, workflowId } = editor;
  const changed = computed(() => workflow.value !== saved.value);
  const busy = ref(false);
  const conflict = shallowRef<Conflict | null>(null);
  // The action that waits for confirmation, since it would make a workflow with known faults go live.
  const held = ref<"save" | "switch">();
  // The version that the document here comes from. A newer one is somebody else's. One's own saves lead on all documents
  // that come from it. Undo may lead back to one that comes from another version, and the next save then asks.
  const source = shallowRef<{ origin: Origin }>({ origin: opened });
  const origin = computed(() => source.value.origin);
  const sources = new WeakMap<Workflow, { origin: Origin }>();
  // While a document is on its way to the server, Undo may lead to one that comes from another version.
  function leadOn(next: Origin, sent = workflow.value) {
    sources.get(sent)!.origin = next;
    triggerRef(source);
  }
  function comeFrom(next: Origin) {
    const { version, digest } = origin.value;
    if (next.version !== version || next.digest !== digest) source.value = { origin: next };
  }
  const findSource = (now: Workflow) => {
    source.value = sources.get(now) ?? source.value;
    sources.set(now, source.value);
  };
  watch(workflow, findSource, { immediate: true, flush: "sync" });
  const version = computed(() => origin.value.version);
  // What was sent and not confirmed. It may have arrived all the same.
  const unconfirmed: Workflow[] = [];
  const isOurs = (stored: Workflow) => unconfirmed.some((sent) => isSame(spread(sent), stored));
  const seen = (): Seen => ({ version: version.value, digest: origin.value.digest, enabled: enabled.value });
  const draft = useDraft(editor, saved, origin, comeFrom);
  const { project } = session;

  async function findUnconfirmed(): Promise<number> {
    for (const name of new Set(unconfirmed.map((sent) => sent.name))) {
      const { list } = await listWorkflows({ keyword: name, limit: 10, offset: 0 });
      for (const { id } of list ?? []) {
        const stored = await fetchStored(id);
        if (!isOurs(stored.workflow)) continue;
        leadOn(stored);
        return id;
      }
    }
    return 0;
  }

  // Null when the newer version is our own, or when others have only moved nodes: these then stand there here, too.
  async function findConflict(stored: Stored): Promise<Conflict | null> {
    const before = await findOrigin();
    if (!isOurs(stored.workflow)) {
      if (!isSame(placeLike(before, stored.workflow), stored.workflow))
        return { ...stored, differences: compare(before, stored.workflow), ...(await findAuthors()) };
      const placed = placeLike(workflow.value, stored.workflow, before);
      if (!changed.value) saved.value = placed;
      if (placed === workflow.value) leadOn(stored);
      else comeFrom(stored);
      history.change(placed);
    } else leadOn(stored);
    return null;
  }

  async function findAuthors(): Promise<Pick<Conflict, "authors" | "isOwn">> {
    const { list } = await listVersions(workflowId.value, { limit: 20, offset: 0 });
    const all = new Set(list?.filter((each) => each.version > version.value).map(({ createdBy }) => createdBy));
    const isOwn = all.delete(session.me?.user ?? "") && all.size === 0;
    return { authors: [...all].filter(Boolean), isOwn };
  }

  // Somebody may have switched it since this page was opened. False when the person wants to look at that first.
  async function acceptsSwitch(on: boolean): Promise<boolean> {
    if (on === enabled.value) return true;
    enabled.value = on;
    if (on && ((await hold("save")) || !(await mayOpenMore()))) return false;
    return asked({
      title: t(on ? "conflict.is_on" : "conflict.is_off"),
      text: t(on ? "conflict.is_on_text" : "conflict.is_off_text"),
      action: t("workflows.unready_save"),
      harmless: true,
    });
  }

  // After a refusal, because the server has something else than this page shows. True when it may be tried again.
  async function catchUp(): Promise<boolean> {
    const stored = await fetchStored(workflowId.value);
    conflict.value = await findConflict(stored);
    if (!conflict.value) return acceptsSwitch(stored.workflow.enabled);
    enabled.value = stored.workflow.enabled;
    return false;
  }

  // Changes the workflow that this page shows. False when it is another one by now: then there is a question first.
  async function changeShown(work: (seen: Seen) => Promise<unknown>): Promise<boolean> {
    try {
      await work(seen());
      return true;
    } catch (error) {
      if (!isOutdated(error)) throw error;
      return (await catchUp()) && changeShown(work);
    }
  }

  // Without it, what others have stored is compared with what is here.
  async function findOrigin(): Promise<Workflow> {
    try {
      const before = await fetchOrigin(workflowId.value, origin.value);
      return before ? spread(before) : workflow.value;
    } catch (error) {
      if (!isRefusal(error, "requestError.notExist")) throw error;
      return workflow.value;
    }
  }

  // The server also reports what has failed once the workflow was stored, such as code that doesn't compile.
  async function hasArrived(sent: Workflow): Promise<boolean> {
    const stored = await fetchStored(workflowId.value);
    if (!isSame(spread(sent), stored.workflow)) return false;
    leadOn(stored, sent);
    return true;
  }

  // False when somebody else has saved a newer version: `conflict` says what has changed.
  async function store(sent: Workflow): Promise<boolean> {
    const isForbidden = opened.lost === "workflows.shut_out" && workflowId.value === opened.workflow.workflowId;
    if (isForbidden) return storeAnew(sent);
    const document = { ...sent, workflowId: workflowId.value, enabled: enabled.value, project };
    const isSlow = sent.apps.some(({ template }) => isCompiled(template));
    try {
      if (workflowId.value) {
        const stored = await modifyWorkflow(document, seen(), isSlow);
        leadOn({ version: stored.currentVersion, digest: stored.currentDigest }, sent);
        enabled.value = stored.enabled;
        tellOfLostTools(stored.lostTools);
      } else {
        const created = await createWorkflow(document);
        ({ id: workflowId.value, enabled: enabled.value } = created);
        leadOn({ version: 1, digest: created.currentDigest }, sent);
      }
    } catch (error) {
      if (isOutdated(error)) return (await catchUp()) && store(workflow.value);
      if (workflowId.value && isMissing(error)) return (await mayCreateAnew()) && storeAnew(sent);
      if (isRefusal(error, "unreachable")) unconfirmed.push(sent);
      else if (workflowId.value && (await hasArrived(sent).catch(() => false))) saved.value = sent;
      throw error;
    }
    unconfirmed.length = 0;
    saved.value = sent;
    return true;
  }

  // Others have deleted it, or keep it to themselves. As a new one it is off, so that nothing starts that they wanted to end.
  async function storeAnew(sent: Workflow): Promise<boolean> {
    enabled.value = false;
    const made = await findUnconfirmed();
    if (made) {
      workflowId.value = made;
      return store(sent);
    }
    try {
      const created = await createWorkflow({ ...sent, workflowId: 0, uid: "", enabled: false, project });
      workflowId.value = created.id;
      leadOn({ version: 1, digest: created.currentDigest }, sent);
    } catch (error) {
      if (isRefusal(error, "unreachable")) unconfirmed.push(sent);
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

  // Whoever saves a live workflow is asked about what strangers get only from now on.
  async function mayOpenMore(): Promise<boolean> {
    const { known } = editor.resources;
    const openings = await findNewOpenings(workflow.value, workflowId.value, known.value, saved.value);
    return mayOpen(openings, t("workflows.unready_save"));
  }

  // False when there is a question first: `conflict` or `held` says which.
  async function save({ despiteFaults = false } = {}): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      conflict.value = null;
      workflowId.value ||= await findUnconfirmed();
      if (!despiteFaults && enabled.value && (await hold("save"))) return false;
      if (!(await draft.mayLackSecrets())) return false;
      if (enabled.value && !(await mayOpenMore())) return false;
      return await store(workflow.value);
    } finally {
      busy.value = false;
    }
  }

  // The next save replaces that version.
  function overrule(stored: Stored) {
    leadOn(stored);
    saved.value = stored.workflow;
  }

  // The server's version replaces the local one; undo brings the local one back.
  function take(stored: Stored) {
    comeFrom(stored);
    saved.value = stored.workflow;
    enabled.value = stored.workflow.enabled;
    history.change(stored.workflow);
    conflict.value = null;
  }

  // Whoever comes back to this window sees what was saved elsewhere meanwhile, unless there is unsaved work here.
  const isIdle = () => workflowId.value > 0 && !changed.value && !busy.value && !conflict.value && !held.value;
  async function refresh() {
    if (!isIdle()) return;
    const stored = await fetchStored(workflowId.value).catch(() => undefined);
    if (!stored || !isIdle()) return;
    enabled.value = stored.workflow.enabled;
    if (stored.version <= version.value) return;
    take(stored);
    // Undo is for one's own steps: it would take back what others have saved, too.
    history.restart(stored.workflow);
  }
  addEventListener("focus", refresh);
  onScopeDispose(() => removeEventListener("focus", refresh));

  // Switching off is never refused.
  async function turn(on: boolean): Promise<boolean> {
    try {
      const done = await changeShown((seen) =>
        on ? turnWorkflow(workflowId.value, on, seen.version, seen.digest) : turnWorkflow(workflowId.value, on),
      );
      if (done) enabled.value = on;
      return done;
    } catch (error) {
      if (!isMissing(error)) throw error;
      if (await mayCreateAnew()) await storeAnew(workflow.value);
      return false;
    }
  }

  async function goBack(to: number): Promise<boolean> {
    const done = await changeShown(async (seen) => {
      tellOfLostTools((await rollBack(workflowId.value, to, seen)).lostTools);
    });
    if (!done) return false;
    const stored = await fetchStored(workflowId.value);
    leadOn(stored);
    take(stored);
    return true;
  }

  return { changed, busy, version, conflict, held, draft, hold, save, overrule, take, turn, goBack };
}

export type Saving = ReturnType<typeof useSaving>;
