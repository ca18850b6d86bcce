import { t } from "../../state/language";
import { connectionsOf, failureOutlet, idOf, outletsOf } from "../connections";
import { findNode, type Node, type Workflow } from "../document";
import { boxesOf } from "../drawing/geometry";
import { findType, inWords } from "../nodeTypes";
import { excerpts, mayShow, valueInWords, type Excerpt } from "./valueChange";

export interface Change {
  title: string;
  // The old and the new one.
  values?: Excerpt[];
}

export interface Difference {
  // The node that it is about; "" for the workflow itself.
  node: string;
  kind: "added" | "removed" | "changed";
  text: string;
  changes?: Change[];
}

// A node with the document in which its references have their meaning.
interface Placed {
  node: Node;
  workflow: Workflow;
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

// Short values are shown within the sentence, longer ones below it.
function valueChange(title: string, before: string, after: string): Change {
  if (before === after) return { title };
  if ([before, after].every((value) => /^.{0,20}$/.test(value)))
    return { title: `${title} (${before || t("value.empty")} → ${after || t("value.empty")})` };
  return { title, values: excerpts(before, after) };
}

function settingChange(key: string, before: Placed, after: Placed): Change {
  const setting = findType(after.node.template)?.settings?.find((setting) => setting.key === key);
  const title = inWords(setting?.title) || key;
  if (!mayShow(setting)) return { title };
  const valueOf = ({ node, workflow }: Placed) => valueInWords(node.parameters[key], setting, workflow);
  return valueChange(title, valueOf(before), valueOf(after));
}

function leadsTo(node: Node, workflow: Workflow): string {
  const names = connectionsOf(node).map(({ to }) => findNode(workflow, to)?.name ?? to);
  return names.length > 0 ? t("difference.leads_to", { names: names.join(" / ") }) : t("difference.leads_nowhere");
}

function changesOf(old: Placed, now: Placed): Change[] {
  const [before, after] = [old.node, now.node];
  const changes: Change[] = [];
  const note = (member: (node: Node) => unknown, title: string) =>
    differ(member(before) || "", member(after) || "") && changes.push({ title });
  if (before.name !== after.name) changes.push({ title: t("difference.name", { name: after.name }) });
  if (differ(before.desc, after.desc)) changes.push(valueChange(t("field.on_card"), before.desc, after.desc));
  const outlets = new Set([...outletsOf(after), failureOutlet]);
  for (const key of new Set([...Object.keys(before.parameters), ...Object.keys(after.parameters)]))
    if (!outlets.has(key) && differ(before.parameters[key], after.parameters[key]))
      changes.push(settingChange(key, old, now));
  const ways = (node: Node) => connectionsOf(node).map(idOf);
  if (differ(ways(before), ways(after))) changes.push({ title: leadsTo(after, now.workflow) });
  note((node) => node.errorHandler, t("failure.title"));
  note((node) => node.loopHandler, t("repeat.title"));
  note((node) => node.enableDistributedLock, t("field.one_at_a_time"));
  note((node) => node.isIgnore, t("canvas.skip"));
  return changes;
}

function changesOfWorkflow(before: Workflow, after: Workflow): Change[] {
  const engineOf = ({ engine }: Workflow) => t(`workflows.${engine || "fast"}`);
  const changes: Change[] = [];
  if (before.name !== after.name) changes.push({ title: t("difference.name", { name: after.name }) });
  if (before.desc !== after.desc) changes.push(valueChange(t("workflows.description"), before.desc, after.desc));
  if (before.engine !== after.engine)
    changes.push(valueChange(t("workflows.engine"), engineOf(before), engineOf(after)));
  else if (after.engine !== "standard" && before.storeInDb !== after.storeInDb)
    changes.push({ title: t("workflows.store_runs") });
  for (const [key, title] of [
    ["inputSchema", "workflows.input_schema"],
    ["outputSchema", "workflows.output_schema"],
  ] as const)
    if (differ(before[key], after[key])) changes.push(valueChange(t(title), before[key] ?? "", after[key] ?? ""));
  if (before.agentEnabled !== after.agentEnabled) changes.push({ title: t("difference.for_agents") });
  return changes;
}

const titlesOf = (changes: Change[]) => changes.map(({ title }) => title).join(", ");

const looksOfNotes = ({ stickyNotes = [] }: Workflow) =>
  stickyNotes.map(({ id, content, color, fontSize = 0 }) => [id, content, color, fontSize]);

function hasMoved(before: Workflow, after: Workflow): boolean {
  const old = boxesOf(before);
  const notes = new Set(after.stickyNotes?.map(({ id }) => id));
  return [...boxesOf(after)].some(([id, box]) => {
    const was = old.get(id) ?? box;
    return was.x !== box.x || was.y !== box.y || (notes.has(id) && differ(was, box));
  });
}

// The differences between two documents, described for people.
export function compare(before: Workflow, after: Workflow): Difference[] {
  const found: Difference[] = [];
  const tell = (text: string, changes?: Change[]) => found.push({ node: "", kind: "changed", text, changes });
  const old = new Map(before.apps.map((node) => [node.instId, node]));
  const now = new Set(after.apps.map((node) => node.instId));
  const own = changesOfWorkflow(before, after);
  if (own.length > 0) tell(t("difference.workflow", { what: titlesOf(own) }), own);
  for (const node of after.apps) {
    const previous = old.get(node.instId);
    const { instId, name } = node;
    if (!previous) {
      found.push({ node: instId, kind: "added", text: t("difference.added", { name }) });
      continue;
    }
    const changes = changesOf({ node: previous, workflow: before }, { node, workflow: after });
    if (changes.length > 0)
      found.push({
        node: instId,
        kind: "changed",
        text: t("difference.changed", { name: previous.name, what: titlesOf(changes) }),
        changes,
      });
  }
  for (const { instId, name } of before.apps)
    if (!now.has(instId)) found.push({ node: instId, kind: "removed", text: t("difference.removed", { name }) });
  if (differ(looksOfNotes(before), looksOfNotes(after))) tell(t("difference.notes"));
  if (hasMoved(before, after)) tell(t("difference.moved"));
  return found;
}

// What the server works out anew with each save, or keeps beside the document.
const kept = ["uid", "workflowId", "enabled", "status", "user", "project", "mode", "apps", "stickyNotes"];
const workedOut = ["runtime", "isInLoop", "exprNodeList", "parameters"];

// A missing member means the same as an empty one, but among the settings of a node.
function filledIn(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(filledIn);
  if (!value || typeof value !== "object") return value;
  const members = Object.entries(value).map(([key, member]) => [key, filledIn(member)] as const);
  return Object.fromEntries(
    members.filter(([, member]) => member && textOf(member) !== "{}" && textOf(member) !== "[]"),
  );
}

const without = (whole: object, keys: string[]) =>
  Object.fromEntries(Object.entries(whole).filter(([key]) => !keys.includes(key)));

// All that a save of the document stores.
const contentOf = (workflow: Workflow) =>
  textOf([
    filledIn([without(workflow, kept), workflow.stickyNotes ?? []]),
    workflow.apps.map((node) => [filledIn(without(node, workedOut)), node.parameters]),
  ]);

export const isSame = (one: Workflow, other: Workflow): boolean => contentOf(one) === contentOf(other);
