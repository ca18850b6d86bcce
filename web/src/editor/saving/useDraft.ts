import { ref, watch, type Ref } from "vue";
import type { Origin } from "../../api/workflows/workflows";
import { asked } from "../../forms/confirm";
import { chooseProject, ownProject, session } from "../../session/session";
import { t } from "../../state/language";
import { forgetUnsaved, leftUnder, recallUnsaved, rememberUnsaved } from "../../state/unsaved";
import { useKept } from "../../state/useKept";
import { isSame } from "../../workflow/changes/difference";
import { findNode, type Workflow } from "../../workflow/document";
import { isSecret } from "../../workflow/nodeTypes";
import { asText, expressionPattern } from "../../workflow/values/expression";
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

interface Kept extends Origin {
  workflow: Workflow;
  lacksSecrets?: boolean;
}

// The workflow with what "change" makes of each secret.
const withSecrets = (workflow: Workflow, change: (value: unknown, node: string, key: string) => unknown): Workflow => ({
  ...workflow,
  apps: workflow.apps.map((node) => {
    const entries = Object.entries(node.parameters).map(([key, value]) => [
      key,
      isSecret(node.template, key) ? change(value, node.instId, key) : value,
    ]);
    return { ...node, parameters: Object.fromEntries(entries) };
  }),
});

// Whether there is nothing but variables and other expressions.
const onlyRefers = (value: unknown) => !asText(value).replace(expressionPattern(), "").trim();

// Unsaved changes to a workflow, which come back when it is opened again. Secrets never get into the browser's storage:
// those that are stored on the server come back from there.
export function useDraft(
  { workflow, workflowId, history, readOnly }: Editor,
  saved: Ref<Workflow>,
  origin: Ref<Origin>,
  comeFrom: (origin: Origin) => void,
) {
  const keyOf = draftNames();
  // Some were typed that this page doesn't show any more.
  const lacksSecrets = ref(false);
  // Those of them for which there was nothing else.
  const emptied = new Set<string>();
  const isEmptied = (value: unknown, node: string, key: string) => !value && emptied.has(`${node} ${key}`);
  const savedSecret = (node: string, key: string) => findNode(saved.value, node)?.parameters[key];

  const { keepSoon, drop, restore } = useKept<Kept>(
    () => keyOf(workflowId.value),
    () => {
      const { version, digest } = origin.value;
      let lacks = lacksSecrets.value;
      const kept = withSecrets(workflow.value, (value, node, key) => {
        if (onlyRefers(value) && !isEmptied(value, node, key)) return value;
        lacks ||= value !== savedSecret(node, key);
        return null;
      });
      return { version, digest, workflow: kept, lacksSecrets: lacks };
    },
  );

  function complete(kept: Kept): Workflow {
    lacksSecrets.value = kept.lacksSecrets ?? false;
    return withSecrets(kept.workflow, (value, node, key) => {
      if (value !== null) return value;
      const stored = savedSecret(node, key);
      if (stored !== undefined) return stored;
      lacksSecrets.value = true;
      emptied.add(`${node} ${key}`);
      return "";
    });
  }

  function forget() {
    drop();
    restored.value = false;
    lacksSecrets.value = false;
  }

  // Without its password, a start may be open to everybody.
  async function mayLackSecrets(): Promise<boolean> {
    const lacking = workflow.value.apps.filter(({ instId, parameters }) =>
      Object.entries(parameters).some(([key, value]) => isEmptied(value, instId, key)),
    );
    const question = { title: t("workflows.secrets_not_kept"), text: "", action: t("workflows.unready_save") };
    if (lacking.length > 0 && !(await asked({ ...question, warnings: lacking.map(({ name }) => name) }))) return false;
    emptied.clear();
    return true;
  }

  // Undo brings them back.
  function discard() {
    history.change(saved.value);
    forget();
  }

  const restored = ref(
    !readOnly &&
      restore((kept) => {
        const work = complete(kept);
        if (isSame(workflow.value, work)) {
          drop();
          return lacksSecrets.value;
        }
        comeFrom({ version: kept.version, digest: kept.digest });
        history.change(work);
        // Former versions of the editor have kept the secrets, too.
        if (kept.lacksSecrets === undefined) keepSoon();
        return true;
      }),
  );

  watch([workflow, saved, origin], () => {
    keepSoon();
    if (workflow.value === saved.value) forget();
  });
  watch(workflowId, (_, before) => forgetUnsaved(keyOf(before)));

  return { restored, lacksSecrets, mayLackSecrets, discard, drop };
}
