import { t } from "../state/language";
import { connectionsOf, type Node, type Workflow } from "./document";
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

function changesOf(before: Node, after: Node): string[] {
  const changes: string[] = [];
  if (before.name !== after.name) changes.push(t("difference.name", { name: after.name }));
  const outlets = new Set([...(findType(after.template)?.outlets ?? []), "exception_branch"]);
  const settings = findType(after.template)?.settings ?? [];
  for (const key of new Set([...Object.keys(before.parameters), ...Object.keys(after.parameters)]))
    if (!outlets.has(key) && differ(before.parameters[key], after.parameters[key]))
      changes.push(inWords(settings.find((setting) => setting.key === key)?.title) || key);
  if (differ(connectionsOf(before).sort(), connectionsOf(after).sort())) changes.push(t("difference.connections"));
  if (differ(before.errorHandler, after.errorHandler)) changes.push(t("failure.title"));
  if (differ(before.loopHandler, after.loopHandler)) changes.push(t("repeat.title"));
  if (before.isIgnore !== after.isIgnore) changes.push(t("canvas.skip"));
  return changes;
}

// What somebody would tell a colleague about the way from one document to the other. Where nodes stand doesn't count.
export function compare(before: Workflow, after: Workflow): Difference[] {
  const found: Difference[] = [];
  const old = new Map(before.apps.map((node) => [node.instId, node]));
  const now = new Set(after.apps.map((node) => node.instId));
  if (before.name !== after.name)
    found.push({ node: "", kind: "changed", text: t("difference.name", { name: after.name }) });
  if (before.desc !== after.desc) found.push({ node: "", kind: "changed", text: t("workflows.description") });
  if (before.engine !== after.engine) found.push({ node: "", kind: "changed", text: t("workflows.engine") });
  for (const node of after.apps) {
    const previous = old.get(node.instId);
    const { instId, name } = node;
    if (!previous) {
      found.push({ node: instId, kind: "added", text: t("difference.added", { name }) });
      continue;
    }
    const changes = changesOf(previous, node);
    if (changes.length > 0)
      found.push({
        node: instId,
        kind: "changed",
        text: t("difference.changed", { name: previous.name, what: changes.join(", ") }),
      });
  }
  for (const { instId, name } of before.apps)
    if (!now.has(instId)) found.push({ node: instId, kind: "removed", text: t("difference.removed", { name }) });
  return found;
}
