import { followers, outletsOf, runsAllBranches } from "../connections";
import type { Node, Workflow } from "../document";
import { Graph, reach } from "../graph";
import { findType, joinsBranches } from "../nodeTypes";
import { findMeetings, sourcesOf } from "./joins";

// Where a loop over the things of a list doesn't do with each what its drawing suggests.

interface Loop {
  // Where it begins with the next thing.
  entry: Node;
  nodes: Set<string>;
}

// Nobody draws more lists within each other.
const maxDepth = 10;

// By the id of a node, the innermost loop around it that is entered at one place.
function loopsOf(workflow: Workflow, graph: Graph): Map<string, Loop> {
  const loops = new Map<string, Loop>();
  let apps = workflow.apps;
  for (let depth = 0; depth < maxDepth && apps.length > 0; ++depth) {
    const groups = new Set(new Graph({ ...workflow, apps }).inLoops.values());
    apps = [];
    for (const group of groups) {
      const nodes = new Set(group);
      const entry = group.find((id) => graph.arrivals(id).some((from) => !nodes.has(from)));
      if (!entry) continue;
      for (const id of group) loops.set(id, { entry: graph.nodes.get(entry)!, nodes });
      apps.push(...group.filter((id) => id !== entry).map((id) => graph.nodes.get(id)!));
    }
  }
  return loops;
}

// The ways of a decision that lead nowhere. An approval may never run into its time limit.
const openWays = (node: Node): string[] =>
  node.isIgnore
    ? []
    : outletsOf(node).filter((outlet) => ["true", "false"].includes(outlet) && followers(node, outlet).length === 0);

const endsDuplicates = ({ template, isIgnore }: Node) => !isIgnore && findType(template)?.remark === "earlier-run";

export interface UnaskedEnd {
  // The node that begins with the next thing.
  next: Node;
  isDuplicate: boolean;
}

// By the id of a node in a loop with another way out, where the whole loop ends with one of its things.
export function unaskedEnds(workflow: Workflow): Map<string, UnaskedEnd> {
  const graph = new Graph(workflow);
  const ends = new Map<string, UnaskedEnd>();
  const suspects = workflow.apps.filter(
    (node) => graph.inLoops.has(node.instId) && (endsDuplicates(node) || openWays(node).length > 0),
  );
  if (suspects.length === 0) return ends;
  // A join goes on when one of its branches was ended as a duplicate.
  const joined = new Set<string>();
  for (const { instId } of workflow.apps.filter(runsAllBranches))
    findMeetings(instId, graph, (id, branches) => {
      if (joinsBranches(graph.nodes.get(id)!.template))
        for (const branch of branches()) branch.forEach((each) => joined.add(each));
    });
  const loops = loopsOf(workflow, graph);
  for (const loop of new Set(suspects.flatMap(({ instId }) => loops.get(instId) ?? []))) {
    const leadsOut = (id: string) => graph.after(id).some((to) => !loop.nodes.has(to));
    const exits = [...loop.nodes].filter((id) => !runsAllBranches(graph.nodes.get(id)!) && leadsOut(id));
    // Where all ways out lead nowhere, the first is the end of the list.
    const inOrder = [...reach([loop.entry.instId], graph.after, (id) => loop.nodes.has(id))];
    const first = inOrder.find((id) => openWays(graph.nodes.get(id)!).length > 0);
    for (const node of suspects.filter(({ instId }) => loops.get(instId) === loop)) {
      const isDuplicate = endsDuplicates(node);
      const goesOn = isDuplicate && joined.has(node.instId);
      const hasOther = exits.some((id) => id !== node.instId) || (first ?? node.instId) !== node.instId;
      if (hasOther && !goesOn) ends.set(node.instId, { next: loop.entry, isDuplicate });
    }
  }
  return ends;
}

// The ids of nodes with parallel branches that lead to the work on a thing and to the next one, which the work may then
// read instead.
export function overtakenWork(workflow: Workflow): Set<string> {
  const graph = new Graph(workflow);
  const forks = workflow.apps.filter((node) => graph.inLoops.has(node.instId) && runsAllBranches(node));
  const loops = forks.length > 0 ? loopsOf(workflow, graph) : undefined;
  const isOvertaken = ({ instId }: Node) => {
    const loop = loops?.get(instId);
    if (!loop || !graph.after(instId).includes(loop.entry.instId)) return false;
    const work = graph.after(instId).filter((id) => id !== loop.entry.instId);
    const behind = reach(work, graph.after, (id) => id !== loop.entry.instId);
    behind.delete(loop.entry.instId);
    return [...behind].some((id) => sourcesOf(graph.nodes.get(id)!).some((source) => loop.nodes.has(source)));
  };
  return new Set(forks.filter(isOvertaken).map(({ instId }) => instId));
}
