import { connect, connectionsOf, disconnect, followers, outletsOf, takesSeveral, type Outlet } from "../connections";
import { begins, findNode, type Node, type Note, type Workflow } from "../document";
import { namerFor, newNode } from "../newNode";
import { findType, nodeTypes } from "../nodeTypes";
import { boxOf, column, dropOf, minus, placeOf, type Point } from "./geometry";
import { freePlace, makeRoom } from "./placing";

// Where a new node goes: behind an outlet, into the connection that leads from there `to` a node, `at` a chosen place.
export interface Target extends Partial<Outlet> {
  to?: string;
  at?: Point;
}

// A node that followed at the target follows the new one. Without any target it stands near `otherwise`. A start takes the
// place of `former`, the one that was deleted, with its connections and its id, by which others read its output.
export function addNode(
  workflow: Workflow,
  template: string,
  target: Target,
  otherwise: Point,
  former?: Node,
): { workflow: Workflow; id: string } {
  const replaced = findType(template)?.starts ? former : undefined;
  const node = { ...newNode(workflow, template), ...(replaced && { instId: replaced.instId }) };
  const id = node.instId;
  const before = target.from && !begins(template) ? findNode(workflow, target.from) : undefined;
  const outlet = target.outlet ?? "";
  const pushed = before && (takesSeveral(before, outlet) ? target.to : followers(before, outlet)[0]);
  const left = (replaced ? connectionsOf(replaced) : []).map(({ to }) => to).filter((to) => findNode(workflow, to));
  // Any other new start is connected to the first node that nothing reaches.
  const first = findType(template)?.starts && left.length === 0 ? firstUnreached(workflow) : undefined;

  const behind = before && placeBehind(before, outlet);
  const near = behind ?? (replaced ? placeOf(replaced) : first && minus(placeOf(first), { x: column, y: 0 }));
  const wanted = target.at ?? near ?? otherwise;
  let changed = pushed ? makeRoom(workflow, pushed, wanted.x) : workflow;
  const { x, y } = freePlace(changed, { ...boxOf(node), ...wanted });
  changed = { ...changed, apps: [...changed.apps, { ...node, positions: [x, y] }] };
  if (before) changed = connect(changed, { from: before.instId, outlet, to: id });
  if (pushed) changed = disconnect(changed, { from: before.instId, outlet, to: pushed });
  const [own] = outletsOf(node);
  const next = [pushed ?? first?.instId ?? left].flat();
  for (const to of takesSeveral(node, own) ? next : next.slice(0, 1))
    changed = connect(changed, { from: id, outlet: own, to });
  return { workflow: changed, id };
}

// A workflow that somebody starts by hand, and that consists of one node of this kind.
export function begunWithKind(workflow: Workflow, template: string): Workflow {
  const plainest = nodeTypes.find(({ starts, settings = [] }) => starts && settings.length === 0)!;
  const begun = addNode(workflow, plainest.key, {}, { x: 0, y: 0 });
  return addNode(begun.workflow, template, { from: begun.id }, { x: 0, y: 0 }).workflow;
}

function firstUnreached({ apps }: Workflow): Node | undefined {
  const reached = new Set(apps.flatMap(connectionsOf).map(({ to }) => to));
  return apps.find((node) => !begins(node.template) && !reached.has(node.instId));
}

function placeBehind(node: Node, outlet: string): Point {
  const { x, y } = placeOf(node);
  const outlets = outletsOf(node);
  return { x: x + column, y: y + dropOf(node, outlets.indexOf(outlet), outlets.length) };
}

// The node that always follows on this one, unless it fails. One of several ways has a meaning that goes with its node.
function onlyFollower(node: Node): string | undefined {
  const [outlet] = outletsOf(node);
  const next = outlet === "" && !takesSeveral(node, outlet) ? followers(node, outlet) : [];
  return next.length === 1 && next[0] !== node.instId ? next[0] : undefined;
}

// Removes nodes and notes. When a single node is removed, its neighbours are reconnected if it led to one in any case.
export function remove(workflow: Workflow, ids: Set<string>): Workflow {
  const gone = workflow.apps.filter((node) => ids.has(node.instId));
  const heir = gone.length === 1 ? onlyFollower(gone[0]) : undefined;
  let changed: Workflow = {
    ...workflow,
    apps: workflow.apps.filter((node) => !ids.has(node.instId)).map((node) => withoutAwaited(node, ids)),
    stickyNotes: workflow.stickyNotes?.filter((note) => !ids.has(note.id)),
  };
  for (const connection of changed.apps.flatMap(connectionsOf).filter(({ to }) => ids.has(to))) {
    changed = disconnect(changed, connection);
    if (heir && heir !== connection.from) changed = connect(changed, { ...connection, to: heir });
  }
  return changed;
}

// A join would wait for ever for a node that is gone.
function withoutAwaited(node: Node, ids: Set<string>): Node {
  const awaited = node.parameters.prev_instid_list;
  if (!Array.isArray(awaited) || !awaited.some((id) => ids.has(id))) return node;
  return { ...node, parameters: { ...node.parameters, prev_instid_list: awaited.filter((id) => !ids.has(id)) } };
}

export function addNote(workflow: Workflow, middle: Point): { workflow: Workflow; id: string } {
  const size = { width: 240, height: 110 };
  const place = freePlace(workflow, { x: middle.x - size.width / 2, y: middle.y - size.height / 2, ...size });
  const note = { id: namerFor(workflow).id("note"), ...place, ...size, content: "", color: "" };
  return { workflow: { ...workflow, stickyNotes: [...(workflow.stickyNotes ?? []), note] }, id: note.id };
}

export const changeNote = (workflow: Workflow, id: string, change: Partial<Note>): Workflow => ({
  ...workflow,
  stickyNotes: workflow.stickyNotes?.map((note) => (note.id === id ? { ...note, ...change } : note)),
});
