import { t } from "../state/language";
import { connectionsOf, failureOutlet, idOf, outletsOf } from "./connections";
import { findNode, type Node, type Workflow } from "./document";
import { asText } from "./expression";
import { boxesOf } from "./geometry";
import { findType, inWords } from "./nodeTypes";

export interface Difference {
  // The node that it is about; "" for the workflow itself.
  node: string;
  kind: "added" | "removed" | "changed";
  text: string;
}

// Equal for equal values, whatever the order of their members.
function textOf(value: unknown): string {
  return JSON.stringify(value, (_, part) =>
    part && typeof part === "object" && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1)))
      : part,
  );
}

const differ = (one: unknown, other: unknown) => textOf(one ?? "") !== textOf(other ?? "");

const plainKinds = ["text", "number", "path", "schedule", "variable"];

// A setting by its title; one that is short and no secret also says from what to what.
function settingChange(before: Node, after: Node, key: string): string {
  const setting = findType(after.template)?.settings?.find((setting) => setting.key === key);
  const title = inWords(setting?.title) || key;
  const values = [before, after].map(({ parameters }) => asText(parameters[key]));
  const isPlain = plainKinds.includes(setting?.kind ?? "") && values.every((value) => /^[^{]{1,40}$/.test(value));
  return isPlain ? `${title} (${values.join(" → ")})` : title;
}

function leadsTo(node: Node, workflow: Workflow): string {
  const names = connectionsOf(node).map(({ to }) => findNode(workflow, to)?.name ?? to);
  return names.length > 0 ? t("difference.leads_to", { names: names.join(" / ") }) : t("difference.leads_nowhere");
}

function changesOf(before: Node, after: Node, workflow: Workflow): string[] {
  const changes: string[] = [];
  const note = (member: (node: Node) => unknown, text: string) =>
    differ(member(before) || "", member(after) || "") && changes.push(text);
  if (before.name !== after.name) changes.push(t("difference.name", { name: after.name }));
  note((node) => node.desc, t("field.on_card"));
  const outlets = new Set([...outletsOf(after), failureOutlet]);
  for (const key of new Set([...Object.keys(before.parameters), ...Object.keys(after.parameters)]))
    if (!outlets.has(key) && differ(before.parameters[key], after.parameters[key]))
      changes.push(settingChange(before, after, key));
  const ways = (node: Node) => connectionsOf(node).map(idOf);
  if (differ(ways(before), ways(after))) changes.push(leadsTo(after, workflow));
  note((node) => node.errorHandler, t("failure.title"));
  note((node) => node.loopHandler, t("repeat.title"));
  note((node) => node.enableDistributedLock, t("field.one_at_a_time"));
  note((node) => node.isIgnore, t("canvas.skip"));
  return changes;
}

const wordsOfNotes = ({ stickyNotes = [] }: Workflow) => stickyNotes.map(({ id, content }) => [id, content]);

function hasMoved(before: Workflow, after: Workflow): boolean {
  const old = boxesOf(before);
  const notes = new Set(after.stickyNotes?.map(({ id }) => id));
  return [...boxesOf(after)].some(([id, box]) => {
    const was = old.get(id) ?? box;
    return was.x !== box.x || was.y !== box.y || (notes.has(id) && differ(was, box));
  });
}

// What somebody would tell a colleague about the way from one document to the other.
export function compare(before: Workflow, after: Workflow): Difference[] {
  const found: Difference[] = [];
  const tell = (text: string) => found.push({ node: "", kind: "changed", text });
  const old = new Map(before.apps.map((node) => [node.instId, node]));
  const now = new Set(after.apps.map((node) => node.instId));
  const ofWorkflow = [
    before.name !== after.name && t("difference.name", { name: after.name }),
    before.desc !== after.desc && t("workflows.description"),
    before.engine !== after.engine && t("workflows.engine"),
  ].filter(Boolean);
  if (ofWorkflow.length > 0) tell(t("difference.workflow", { what: ofWorkflow.join(", ") }));
  for (const node of after.apps) {
    const previous = old.get(node.instId);
    const { instId, name } = node;
    if (!previous) {
      found.push({ node: instId, kind: "added", text: t("difference.added", { name }) });
      continue;
    }
    const changes = changesOf(previous, node, after);
    if (changes.length > 0)
      found.push({
        node: instId,
        kind: "changed",
        text: t("difference.changed", { name: previous.name, what: changes.join(", ") }),
      });
  }
  for (const { instId, name } of before.apps)
    if (!now.has(instId)) found.push({ node: instId, kind: "removed", text: t("difference.removed", { name }) });
  if (differ(wordsOfNotes(before), wordsOfNotes(after))) tell(t("difference.notes"));
  if (hasMoved(before, after)) tell(t("difference.moved"));
  return found;
}

export const isSame = (one: Workflow, other: Workflow): boolean => compare(one, other).length === 0;
