import { failureOutlet, followers, runsAllBranches } from "../connections";
import type { Node, Workflow } from "../document";
import { Graph, reach } from "../graph";
import { findType } from "../nodeTypes";

// Where a run takes another way than the drawing suggests, by the rules of src/engine/successors.cpp: a node with several
// connections to it runs once, but within a loop it runs once for each branch that arrives.

const stopsRun = (node: Node) => !["catch", "ignore"].includes(node.errorHandler?.operation);

// By the id of a node with parallel branches, the node in a loop where these meet.
export function meetingsInLoops(workflow: Workflow): Map<string, Node> {
  const graph = new Graph(workflow);
  const meetings = new Map<string, Node>();
  const leadsToLoop = reach([...graph.inLoops.keys()], graph.arrivals);
  for (const node of workflow.apps.filter(({ instId }) => leadsToLoop.has(instId)).filter(runsAllBranches)) {
    // How many branches lead to a node. All that lies behind one where two have met is known by then.
    const branches = new Map<string, number>();
    const isOpen = (id: string) => id !== node.instId && leadsToLoop.has(id) && (branches.get(id) ?? 0) < 2;
    const reached = graph.after(node.instId).flatMap((to) => {
      const branch = [...reach([to], graph.after, isOpen)];
      for (const id of branch) branches.set(id, (branches.get(id) ?? 0) + 1);
      return branch;
    });
    const seen = new Set<string>();
    const meeting = reached.find((id) => (seen.has(id) ? graph.inLoops.has(id) : !seen.add(id)));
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
  const failing = workflow.apps.filter(stopsRun).flatMap(({ instId }) => graph.arrivals(instId));
  const canFailBehind = reach(failing, graph.arrivals);
  for (const node of workflow.apps) {
    if (node.errorHandler?.operation === "catch") {
      const leadingHere = reach([node.instId], graph.arrivals);
      note(followers(node, failureOutlet), (id) => leadingHere.has(id));
    }
    if (findType(node.template)?.catchesErrors) note([node.instId], (id) => canFailBehind.has(id));
  }
  return ends;
}
