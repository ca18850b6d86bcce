import { failureOutlet, followers } from "../connections";
import type { Node, Workflow } from "../document";
import { findType } from "../nodeTypes";

// Where a run takes another way than the drawing suggests, by the rules of src/engine/successors.cpp: a node with several
// connections to it runs once, but within a loop it runs once for each branch that arrives.

const runsAllBranches = ({ template }: Node) => {
  const type = findType(template);
  return type?.branches && !type.outlets?.length && !type.races && !type.starts;
};

const stopsRun = (node: Node) => !["catch", "ignore"].includes(node.errorHandler?.operation);

type Step = (id: string) => string[];

// These and all that they lead to, the nearest first. Nothing is looked for behind nodes that aren't `open`.
function reach(ids: string[], next: Step, open: (id: string) => boolean = () => true): Set<string> {
  const reached = new Set(ids);
  for (const id of reached) if (open(id)) for (const to of next(id)) reached.add(to);
  return reached;
}

// The same without those that are `seen`, each behind all that it leads to.
function inDepth(ids: string[], next: Step, seen: Set<string>): string[] {
  const left = new Set<string>();
  const path = [...ids];
  while (path.length > 0) {
    const id = path.at(-1)!;
    if (!seen.has(id)) {
      seen.add(id);
      path.push(...next(id).filter((to) => !seen.has(to)));
    } else {
      path.pop();
      left.add(id);
    }
  }
  return [...left];
}

class Graph {
  readonly nodes: Map<string, Node>;
  readonly inLoops = new Set<string>();
  private readonly before = new Map<string, string[]>();

  constructor({ apps }: Workflow) {
    this.nodes = new Map(apps.map((node) => [node.instId, node]));
    const ids = [...this.nodes.keys()];
    for (const id of ids) this.before.set(id, []);
    for (const id of ids) for (const to of this.after(id)) this.before.get(to)!.push(id);
    // Nodes that can reach each other.
    const seen = new Set<string>();
    for (const id of inDepth(ids, this.after, new Set()).reverse()) {
      if (seen.has(id)) continue;
      const group = inDepth([id], this.arrivals, seen);
      if (group.length > 1 || this.after(id).includes(id)) for (const one of group) this.inLoops.add(one);
    }
  }

  after = (id: string): string[] => (this.nodes.get(id)?.connections ?? []).filter((to) => this.nodes.has(to));
  arrivals = (id: string): string[] => this.before.get(id)!;
  runsOnce = (id: string): boolean => this.arrivals(id).length > 1 && !this.inLoops.has(id);
}

// By the id of a node with parallel branches, the node in a loop where these meet.
export function meetingsInLoops(workflow: Workflow): Map<string, Node> {
  const graph = new Graph(workflow);
  const meetings = new Map<string, Node>();
  const leadsToLoop = reach([...graph.inLoops], graph.arrivals);
  for (const node of workflow.apps.filter(({ instId }) => leadsToLoop.has(instId)).filter(runsAllBranches)) {
    const seen = new Set<string>();
    const meeting = graph
      .after(node.instId)
      .flatMap((to) => [...reach([to], graph.after, (id) => id !== node.instId && leadsToLoop.has(id))])
      .find((id) => (seen.has(id) ? graph.inLoops.has(id) : !seen.add(id)));
    if (meeting) meetings.set(node.instId, graph.nodes.get(meeting)!);
  }
  return meetings;
}

// By the id of a node that only a failure leads to, the node behind it that has run by then and doesn't run again.
export function deadEndsAfterFailures(workflow: Workflow): Map<string, Node> {
  const graph = new Graph(workflow);
  const ends = new Map<string, Node>();
  const starts = workflow.apps.filter((node) => findType(node.template)?.starts).map((node) => node.instId);
  const usual = reach(starts, graph.after);
  const note = (branch: string[], hasRun: (id: string) => boolean) => {
    const only = branch.filter((id) => graph.nodes.has(id) && !usual.has(id));
    const reached = reach(only, graph.after, (id) => !usual.has(id));
    for (const to of reached)
      if (usual.has(to) && graph.runsOnce(to) && hasRun(to))
        for (const id of graph.arrivals(to)) if (reached.has(id) && !usual.has(id)) ends.set(id, graph.nodes.get(to)!);
  };
  for (const node of workflow.apps) {
    const leadsHere = (id: string) => reach([id], graph.after).has(node.instId);
    const canFailBehind = (id: string) =>
      [...reach(graph.after(id), graph.after)].some((later) => stopsRun(graph.nodes.get(later)!));
    if (node.errorHandler?.operation === "catch") note(followers(node, failureOutlet), leadsHere);
    if (findType(node.template)?.catchesErrors) note([node.instId], canFailBehind);
  }
  return ends;
}
