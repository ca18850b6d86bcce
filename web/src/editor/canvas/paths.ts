import type { Node } from "../../workflow/document";
import {
  around,
  heightOf,
  inletPoint,
  middleOf,
  nodeWidth,
  outletPoint,
  placeOf,
  plus,
  type Box,
  type Point,
} from "../../workflow/drawing/geometry";

export interface Route {
  // For an SVG path, with the head of the arrow.
  path: string;
  middle: Point;
}

const still = { x: 0, y: 0 };
const arrowHead = "m-6 -5l6 5l-6 5";
// How far a line that leads back stays from the nodes.
const clearance = 22;

// The tip of an arrow stops before the dot of the inlet.
const tipAt = ({ x, y }: Point): Point => ({ x: x - 5, y });

export function curve(from: Point, inlet: Point): Route {
  const to = tipAt(inlet);
  const bend = Math.max(18, Math.abs(to.x - from.x) / 2);
  const path = `M${from.x} ${from.y}C${from.x + bend} ${from.y} ${to.x - 6 - bend} ${to.y} ${to.x - 6} ${to.y}h6`;
  return { path: path + arrowHead, middle: middleOf(around([from, to])) };
}

// The line of a connection, while its nodes are offset by `ways`. A line that leads back runs between the two nodes or
// below both, and below whichever of `all` nodes would cover it there.
export function routeBetween(
  source: Node,
  outlet: string,
  target: Node,
  all: Node[],
  ways: (Point | undefined)[] = [],
): Route {
  const [first = still, second = still] = ways;
  const from = plus(outletPoint(source, outlet), first);
  const inlet = plus(inletPoint(target), second);
  const to = tipAt(inlet);
  if (to.x > from.x) return curve(from, inlet);
  const tops = [placeOf(source).y + first.y, placeOf(target).y + second.y];
  const bottoms = [tops[0] + heightOf(source), tops[1] + heightOf(target)];
  const [upper, lower] = [Math.min(...bottoms), Math.max(...tops)];
  let lane = lower - upper >= clearance ? (upper + lower) / 2 : Math.max(...bottoms) + clearance;
  const covers = (node: Node) => {
    const { x, y } = placeOf(node);
    return (
      y <= lane && x < from.x && x + nodeWidth > to.x && lane < y + heightOf(node) && node !== source && node !== target
    );
  };
  for (let cover = all.find(covers); cover; cover = all.find(covers))
    lane = placeOf(cover).y + heightOf(cover) + clearance;
  const there = `M${from.x} ${from.y}${turn(from.y, lane, from.x + clearance, -1)}`;
  const back = turn(lane, to.y, to.x - clearance, 1);
  return { path: `${there}${back}H${to.x}${arrowHead}`, middle: { x: (from.x + to.x) / 2, y: lane } };
}

// A turn with round corners at `x`, from one height to another, after which the line goes left (-1) or right (1).
function turn(top: number, end: number, x: number, onward: number): string {
  const radius = Math.min(12, Math.abs(end - top) / 2);
  const down = Math.sign(end - top) * radius;
  const side = x + onward * radius;
  return `H${side}Q${x} ${top} ${x} ${top + down}V${end - down}Q${x} ${end} ${side} ${end}`;
}

// All the boxes as one path.
export const outlineOf = (boxes: Box[]): string =>
  boxes.map(({ x, y, width, height }) => `M${x} ${y}h${width}v${height}h-${width}z`).join("");
