import { connectionsOf } from "../connections";
import { liveStart, type Node, type Workflow } from "../document";
import { inDepth } from "../graph";
import { column, dropOf, gap, heightOf, placeOf, type Point } from "./geometry";

// Each node before those that it leads to, as far as cycles allow. Parts that aren't connected come one by one.
function partsInOrder(workflow: Workflow): Node[][] {
  const nodes = new Map(workflow.apps.map((node) => [node.instId, node]));
  const reached = new Set(workflow.apps.flatMap(connectionsOf).map(({ to }) => to));
  const after = (id: string) =>
    connectionsOf(nodes.get(id)!)
      .map(({ to }) => to)
      .filter((to) => nodes.has(to));
  const seen = new Set<string>();
  const walk = ({ instId }: Node) => inDepth([instId], after, seen).map((id) => nodes.get(id)!);

  const firsts = [...workflow.apps.filter(({ instId }) => !reached.has(instId)), ...workflow.apps];
  const start = liveStart(workflow);
  return [...(start ? [start] : []), ...firsts].map((first) => walk(first).reverse()).filter((part) => part.length > 0);
}

// Columns in the order of the run; within one, a node wants the height of those that lead to it.
function arrange(part: Node[]): Map<Node, Point> {
  const columns: Node[][] = [];
  const depths = new Map<string, number>();
  for (const node of part) {
    const depth = depths.get(node.instId) ?? 0;
    (columns[depth] ??= []).push(node);
    for (const { to } of connectionsOf(node)) depths.set(to, Math.max(depths.get(to) ?? 0, depth + 1));
  }

  const places = new Map<Node, Point>();
  const wishes = new Map<string, number[]>();
  const wish = ({ instId }: Node) => (wishes.get(instId) ?? [0]).reduce((sum, y, _, all) => sum + y / all.length, 0);
  columns.forEach((stack, depth) => {
    let free = -Infinity;
    for (const node of stack.sort((one, other) => wish(one) - wish(other))) {
      const y = Math.round(Math.max(wish(node), free));
      places.set(node, { x: depth * column, y });
      free = y + heightOf(node) + gap.y;
    }
    for (const node of stack)
      connectionsOf(node).forEach(({ to }, index, all) => {
        const y = places.get(node)!.y + dropOf(node, index, all.length);
        wishes.set(to, [...(wishes.get(to) ?? []), y]);
      });
  });
  return places;
}

// Puts all nodes in order from left to right. The first one stays where it is.
export function tidy(workflow: Workflow): Workflow {
  const parts = partsInOrder(workflow);
  if (parts.length === 0) return workflow;
  const origin = placeOf(parts[0][0]);
  const positions = new Map<Node, number[]>();
  let free: number | undefined;
  for (const part of parts) {
    const places = [...arrange(part)];
    const top = free === undefined ? origin.y : free - Math.min(...places.map(([, { y }]) => y));
    for (const [node, { x, y }] of places) positions.set(node, [origin.x + x, top + y]);
    free = top + Math.max(...places.map(([node, { y }]) => y + heightOf(node))) + 2 * gap.y;
  }
  if (workflow.apps.every((node) => String(node.positions) === String(positions.get(node)))) return workflow;
  return { ...workflow, apps: workflow.apps.map((node) => ({ ...node, positions: positions.get(node)! })) };
}

// A document that a program wrote may have several nodes in one place.
export function spread(workflow: Workflow): Workflow {
  const places = new Set(workflow.apps.map((node) => JSON.stringify(placeOf(node))));
  return places.size < workflow.apps.length ? tidy(workflow) : workflow;
}
