import { column, connectionsOf, gap, heightOf, startNode, type Workflow } from "./document";

// Puts the nodes into columns in the order of the run, each beside those that lead to it.
export function tidy(workflow: Workflow): Workflow {
  const nodes = new Map(workflow.apps.map((node) => [node.instId, node]));
  const columns = new Map<string, number>();
  const open = new Set<string>();

  // A connection back to an earlier node moves nothing.
  function place(id: string, at: number) {
    if (!nodes.has(id) || open.has(id) || (columns.get(id) ?? -1) >= at) return;
    columns.set(id, at);
    open.add(id);
    for (const { to } of connectionsOf(nodes.get(id)!)) place(to, at + 1);
    open.delete(id);
  }

  const first = startNode(workflow);
  const reached = new Set(workflow.apps.flatMap(connectionsOf).map(({ to }) => to));
  if (first) place(first.instId, 0);
  for (const { instId } of workflow.apps) if (!reached.has(instId)) place(instId, 0);
  for (const { instId } of workflow.apps) if (!columns.has(instId)) place(instId, 0);

  // From left to right, a node wants the height of those before it.
  const wanted = new Map<string, number[]>();
  const heights = new Map<string, number>();
  const [left, top] = first?.positions ?? [0, 0];
  for (let at = 0; ; ++at) {
    const stack = workflow.apps.filter(({ instId }) => columns.get(instId) === at);
    if (stack.length === 0) break;
    const wish = (id: string) => {
      const list = wanted.get(id) ?? [];
      return list.length === 0 ? (at === 0 ? 0 : Infinity) : list.reduce((sum, y) => sum + y, 0) / list.length;
    };
    const wishes = new Map(stack.map(({ instId }) => [instId, wish(instId)]));
    stack.sort((one, other) => wishes.get(one.instId)! - wishes.get(other.instId)! || 0);
    let free = -Infinity;
    for (const node of stack) {
      const y = Math.max(Number.isFinite(wishes.get(node.instId)!) ? wishes.get(node.instId)! : 0, free);
      heights.set(node.instId, y);
      free = y + heightOf(node) + gap.y;
      const next = connectionsOf(node);
      next.forEach(({ to }, index) => {
        const offset = (index - (next.length - 1) / 2) * (gap.y + 64);
        wanted.set(to, [...(wanted.get(to) ?? []), y + offset]);
      });
    }
  }
  return {
    ...workflow,
    apps: workflow.apps.map((node) => ({
      ...node,
      positions: [left + columns.get(node.instId)! * column, Math.round(top + heights.get(node.instId)!)],
    })),
  };
}

// A document that a program wrote may have several nodes in one place.
export function spread(workflow: Workflow): Workflow {
  const places = new Set(workflow.apps.map(({ positions }) => String(positions)));
  return places.size < workflow.apps.length ? tidy(workflow) : workflow;
}
