import { outletsOf } from "../connections";
import type { Node, Workflow } from "../document";

// Positions and sizes on the canvas. A node's size follows from the document, so nothing is ever measured on the page.
export interface Point {
  x: number;
  y: number;
}

export interface Box extends Point {
  width: number;
  height: number;
}

export const nodeWidth = 240;
export const headHeight = 64;
// A node with several outlets has a row for each.
const rowHeight = 28;
export const gap = { x: 84, y: 44 };
export const column = nodeWidth + gap.x;

export function heightOf(node: Node): number {
  const outlets = outletsOf(node).length;
  return outlets > 1 ? headHeight + outlets * rowHeight + 6 : headHeight;
}

export const placeOf = ({ positions: [x = 0, y = 0] }: Node): Point => ({ x, y });

export function boxOf(node: Node): Box {
  const { x, y } = placeOf(node);
  return { x, y, width: nodeWidth, height: heightOf(node) };
}

// Of all nodes and notes, by id.
export const boxesOf = ({ apps, stickyNotes = [] }: Pick<Workflow, "apps" | "stickyNotes">): Map<string, Box> =>
  new Map([
    ...apps.map((node) => [node.instId, boxOf(node)] as const),
    ...stickyNotes.map(({ id, x, y, width, height }) => [id, { x, y, width, height }] as const),
  ]);

export const inletPoint = (node: Node): Point => plus(placeOf(node), { x: 0, y: headHeight / 2 });

export function outletPoint(node: Node, outlet: string): Point {
  const outlets = outletsOf(node);
  const y = outlets.length > 1 ? headHeight + (outlets.indexOf(outlet) + 0.5) * rowHeight : headHeight / 2;
  return plus(placeOf(node), { x: nodeWidth, y });
}

// The vertical offset from a node to one of its `count` successors. They fan out around its outlets, which are lower
// when they have rows.
export function dropOf(node: Node, index: number, count: number): number {
  const middle = heightOf(node) > headHeight ? 0.5 : 0;
  return (middle + index - (count - 1) / 2) * (headHeight + gap.y);
}

export const plus = (one: Point, other: Point): Point => ({ x: one.x + other.x, y: one.y + other.y });
export const minus = (one: Point, other: Point): Point => ({ x: one.x - other.x, y: one.y - other.y });
export const distance = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);
export const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });

// The smallest box that holds them all.
export function around(parts: (Point | Box)[]): Box {
  if (parts.length === 0) return { x: 0, y: 0, width: 0, height: 0 };
  const x = Math.min(...parts.map((part) => part.x));
  const y = Math.min(...parts.map((part) => part.y));
  const right = Math.max(...parts.map((part) => part.x + ("width" in part ? part.width : 0)));
  const bottom = Math.max(...parts.map((part) => part.y + ("height" in part ? part.height : 0)));
  return { x, y, width: right - x, height: bottom - y };
}

export const overlap = (one: Box, other: Box, margin = 0): boolean =>
  one.x < other.x + other.width + margin &&
  other.x < one.x + one.width + margin &&
  one.y < other.y + other.height + margin &&
  other.y < one.y + one.height + margin;

export const isAt = (box: Box, point: Point, margin = 0): boolean => overlap(box, around([point]), margin);
