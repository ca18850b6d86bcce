import { failureOutlet, followers, runsAllBranches } from "../connections";
import type { Node, Workflow } from "../document";
import { Graph, reach } from "../graph";
import { findType, joinsBranches } from "../nodeTypes";
import { findMeetings } from "./joins";

// Where a run takes another way than the drawing suggests, by the rules of src/engine/successors.cpp: a node with several
// connections to it runs once, but within a loop it runs once for each branch that arrives, unless it waits for all.

const stopsRun = (node: Node) => !["catch", "ignore"].includes(node.errorHandler?.operation);

export interface MeetingInLoop {
  node: Node;
  // Each branch comes back to where they began, and there becomes several again.
  multiplies: boolean;
}

// By the id of a node with parallel branches, the node in a loop where these meet and which doesn't wait for all.
export function meetingsInLoops(workflow: Workflow): Map<string, MeetingInLoop> {
  const graph = new Graph(workflow);
  const meetings = new Map<string, MeetingInLoop>();
  if (graph.inLoops.size === 0) return meetings;
  const waits = ({ template, parameters }: Node) => joinsBranches(template) && parameters.relation === "all";
  for (const { instId } of workflow.apps.filter(runsAllBranches))
    findMeetings(instId, graph, (id) => {
      const node = graph.nodes.get(id)!;
      if (!graph.inLoops.has(id) || waits(node) || meetings.has(instId)) return;
      const behind = reach([id], graph.after, (each) => !waits(graph.nodes.get(each)!));
      meetings.set(instId, { node, multiplies: behind.has(instId) });
    });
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
