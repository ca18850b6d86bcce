import { connectionsOf } from "../connections";
import { findNode, type Workflow } from "../document";
import { around, boxesOf, column, overlap, placeOf, type Box, type Point } from "./geometry";

// Moves nodes and notes, each as far as `wayOf` says. Where nothing moves, the document stays the same one.
function shift(workflow: Workflow, wayOf: (id: string) => Point | undefined): Workflow {
  let moved = false;
  const reached = (id: string, { x, y }: Point) => {
    const way = wayOf(id);
    if (!way || (way.x === 0 && way.y === 0)) return undefined;
    moved = true;
    return { x: Math.round(x + way.x), y: Math.round(y + way.y) };
  };
  const apps = workflow.apps.map((node) => {
    const place = reached(node.instId, placeOf(node));
    return place ? { ...node, positions: [place.x, place.y] } : node;
  });
  const stickyNotes = workflow.stickyNotes?.map((note) => ({ ...note, ...reached(note.id, note) }));
  return moved ? { ...workflow, apps, stickyNotes } : workflow;
}

export const move = (workflow: Workflow, ids: Set<string>, by: Point): Workflow =>
  shift(workflow, (id) => (ids.has(id) ? by : undefined));

// Puts nodes and notes where they stand in another document, but for those that were moved since `before`.
export function placeLike(workflow: Workflow, other: Workflow, before = workflow): Workflow {
  const [here, there, old] = [workflow, other, before].map((each) => boxesOf(each));
  return shift(workflow, (id) => {
    const [box, wanted, was] = [here, there, old].map((boxes) => boxes.get(id));
    if (!box || !wanted || box.x !== was?.x || box.y !== was.y) return undefined;
    return { x: wanted.x - box.x, y: wanted.y - box.y };
  });
}

// Lines them up at the left ("x") or at the top ("y"). Those that would cover each other are moved along the line.
export function align(workflow: Workflow, ids: Set<string>, axis: "x" | "y"): Workflow {
  const [along, size] = axis === "x" ? (["y", "height"] as const) : (["x", "width"] as const);
  const boxes = [...boxesOf(workflow)].filter(([id]) => ids.has(id));
  boxes.sort(([, one], [, other]) => one[along] - other[along]);
  const line = around(boxes.map(([, box]) => box))[axis];
  const ways = new Map<string, Point>();
  let free = -Infinity;
  for (const [id, box] of boxes) {
    const begin = box[along] < free ? free + 40 : box[along];
    ways.set(id, { x: 0, y: 0, [axis]: line - box[axis], [along]: begin - box[along] });
    free = begin + box[size];
  }
  return shift(workflow, (id) => ways.get(id));
}

// The first place from there downwards where the box covers nothing.
export function freePlace(workflow: Workflow, wanted: Box): Point {
  const margin = 24;
  const box = { ...wanted };
  for (const taken of [...boxesOf(workflow).values()].sort((one, other) => one.y - other.y))
    if (overlap(box, taken, margin)) box.y = taken.y + taken.height + margin;
  return { x: Math.round(box.x), y: Math.round(box.y) };
}

// Moves a node and what follows it a column to the right of `x`, unless it stands there.
export function makeRoom(workflow: Workflow, id: string, x: number): Workflow {
  const first = findNode(workflow, id);
  const left = first ? placeOf(first).x : Infinity;
  // A connection back to an earlier node moves nothing.
  if (left >= x + column || left <= x - column) return workflow;
  const moved = new Set([first!]);
  for (const reached of moved)
    for (const { to } of connectionsOf(reached)) {
      const next = findNode(workflow, to);
      if (next && placeOf(next).x > left) moved.add(next);
    }
  return move(workflow, new Set([...moved].map((node) => node.instId)), { x: x + column - left, y: 0 });
}

// Whether only the notes and the positions of the nodes have changed.
export function onlyMoved(before: Workflow, after: Workflow): boolean {
  const isSameBut = <Item extends object>(one: Item, other: Item, ...places: (keyof Item)[]) =>
    one === other ||
    (Object.keys(other) as (keyof Item)[]).every((key) => one[key] === other[key] || places.includes(key));
  return (
    isSameBut(before, after, "apps", "stickyNotes") &&
    before.apps.length === after.apps.length &&
    before.apps.every((node, at) => isSameBut(node, after.apps[at], "positions"))
  );
}
