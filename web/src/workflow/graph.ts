import type { Node, Workflow } from "./document";

export type Step = (id: string) => string[];

// These and all that they lead to, the nearest first. Nothing is looked for behind nodes that aren't `open`.
export function reach(ids: string[], next: Step, open: (id: string) => boolean = () => true): Set<string> {
  const reached = new Set(ids);
  for (const id of reached) if (open(id)) for (const to of next(id)) reached.add(to);
  return reached;
}

// These and all that they lead to, each behind what it leads to. Those that are `seen` are left out.
export function inDepth(ids: string[], next: Step, seen: Set<string>): string[] {
  const left = new Set<string>();
  const path = ids.filter((id) => !seen.has(id));
  while (path.length > 0) {
    const id = path.at(-1)!;
    if (!seen.has(id)) {
      seen.add(id);
      for (const to of next(id)) if (!seen.has(to)) path.push(to);
    } else {
      path.pop();
      left.add(id);
    }
  }
  return [...left];
}

// Thrown when a graph has so many connections that looking along them again and again would stall the page.
export class TooIntricate extends Error {}

// How many connections can be looked at in about a tenth of a second.
const maxLooks = 3_000_000;

// The nodes and what follows each: by its connections, from which the server tells loops and joins, unless others are
// asked for.
export class Graph {
  readonly nodes: Map<string, Node>;
  // Each node that can reach itself, with those that it can reach and that can reach it.
  readonly inLoops = new Map<string, string[]>();
  private readonly next: Map<string, string[]>;
  private readonly before = new Map<string, string[]>();
  private looks = -Infinity;

  constructor({ apps }: Workflow, follow = (node: Node): string[] => node.connections ?? []) {
    this.nodes = new Map(apps.map((node) => [node.instId, node]));
    this.next = new Map(apps.map((node) => [node.instId, follow(node).filter((to) => this.nodes.has(to))]));
    const ids = [...this.nodes.keys()];
    for (const id of ids) this.before.set(id, []);
    for (const id of ids) for (const to of this.after(id)) this.before.get(to)!.push(id);
    // Nodes that can reach each other.
    const seen = new Set<string>();
    for (const id of inDepth(ids, this.after, new Set()).reverse()) {
      if (seen.has(id)) continue;
      const group = inDepth([id], this.arrivals, seen);
      if (group.length > 1 || this.after(id).includes(id)) for (const one of group) this.inLoops.set(one, group);
    }
    // Building it costs little.
    this.looks = 0;
  }

  private look(found: string[] = []): string[] {
    this.looks += 1 + found.length;
    if (this.looks > maxLooks) throw new TooIntricate();
    return found;
  }

  after = (id: string): string[] => this.look(this.next.get(id));
  arrivals = (id: string): string[] => this.look(this.before.get(id));
  runsOnce = (id: string): boolean => this.arrivals(id).length > 1 && !this.inLoops.has(id);
}

const loops = new WeakMap<Workflow, Graph["inLoops"]>();

// Whether a node can reach itself, by way of the other one if that is given.
export function isInLoop(workflow: Workflow, id: string, other = id): boolean {
  if (!loops.has(workflow)) loops.set(workflow, new Graph(workflow).inLoops);
  return loops.get(workflow)!.get(id)?.includes(other) ?? false;
}
