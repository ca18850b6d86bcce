import { connectionsOf, runsAllBranches, wasTaken, waysOf } from "../connections";
import { begins, type Node, type Workflow } from "../document";
import { Graph, inDepth, reach } from "../graph";
import { joinsBranches } from "../nodeTypes";
import { settingsOf } from "../settings";
import { asText, expressionsIn, sourceOf } from "../values/expression";

// Where branches meet, by the rules of src/engine/joins.h: a join starts when those for which it waits have come, any
// other node with the first that arrives.

// Also what follows on a failure.
const allWays = (workflow: Workflow) => new Graph(workflow, (node) => connectionsOf(node).map(({ to }) => to));

const mayRun = ({ apps }: Workflow, after: (id: string) => string[]): Set<string> =>
  reach(
    apps.filter(({ template }) => begins(template)).map(({ instId }) => instId),
    after,
  );

// By the id of each join, the nodes that must finish before it starts.
function awaitedBy(workflow: Workflow): Map<string, string[]> {
  const graph = new Graph(workflow);
  const joins = workflow.apps.filter(({ instId, template }) => joinsBranches(template) && graph.runsOnce(instId));
  return new Map(
    joins.map(({ instId, parameters: { relation, prev_instid_list: chosen } }) => [
      instId,
      graph
        .arrivals(instId)
        .filter((id) => relation === "all" || (relation !== "any" && Array.isArray(chosen) && chosen.includes(id))),
    ]),
  );
}

// Tells of each node where branches of `fork` first meet. `branches` gives the nodes of each of these.
export function findMeetings(fork: string, graph: Graph, tell: (id: string, branches: () => Set<string>[]) => void) {
  const next = graph.after(fork);
  const first = new Set(next);
  // By the id of a node, the one with which its branch begins.
  const beginnings = new Map<string, string>();
  const before = (id: string) => graph.arrivals(id).filter((each) => beginnings.has(each));
  for (const id of inDepth(next, graph.after, new Set([fork])).reverse()) {
    const arriving = new Set(before(id).map((each) => beginnings.get(each)!));
    if (first.has(id)) arriving.add(id);
    const branchOf = (beginning: string) => before(id).filter((each) => beginnings.get(each) === beginning);
    if (arriving.size > 1) tell(id, () => [...arriving].map((beginning) => reach(branchOf(beginning), before)));
    beginnings.set(id, arriving.size > 1 ? id : [...arriving][0]);
  }
}

export interface ClosedJoin {
  // It takes one of the ways that lead to the join.
  decision: Node;
  // Parallel branches meet there, too.
  isMixed: boolean;
}

// By its id, a join that waits for ways of which a run takes only one.
export function closedJoins(workflow: Workflow): Map<string, ClosedJoin> {
  const closed = new Map<string, ClosedJoin>();
  const joins = awaitedBy(workflow);
  if (joins.size === 0) return closed;
  const graph = allWays(workflow);
  const reachable = mayRun(workflow, graph.after);
  const awaited = [...joins].map(([join, ids]) => [join, ids.filter((id) => reachable.has(id))] as const);
  const meetings = new Set<string>();
  for (const { instId } of workflow.apps.filter(runsAllBranches)) findMeetings(instId, graph, (id) => meetings.add(id));
  const note = (decision: Node, way: string[]) => {
    const behind = reach(way, graph.after);
    const running = mayRun(workflow, (id) => (id === decision.instId ? way : graph.after(id)));
    for (const [join, ids] of awaited)
      if (behind.has(join) && ids.some((id) => !running.has(id)))
        closed.set(join, { decision, isMixed: meetings.has(join) });
  };
  const leadsToJoin = reach([...joins.keys()], graph.arrivals);
  for (const node of workflow.apps.filter(({ instId }) => leadsToJoin.has(instId) && !graph.inLoops.has(instId))) {
    const ways = waysOf(node);
    if (ways.length > 1) for (const way of ways) note(node, way);
  }
  return closed;
}

export const sourcesOf = (node: Node): string[] =>
  (node.isIgnore ? [] : settingsOf(node)).flatMap(({ key }) =>
    expressionsIn(asText(node.parameters[key])).map(sourceOf),
  );

// By the id of a node where parallel branches meet without a join, the one with which they begin. Only if values of more
// than one of them are read from there on.
export function earlyMeetings(workflow: Workflow): Map<string, Node> {
  const joined = new Graph(workflow);
  const graph = allWays(workflow);
  const sources = new Graph(workflow, sourcesOf);
  const readBehind = new Map<string, Set<string>>();
  const early = new Map<string, Node>();
  for (const fork of workflow.apps.filter(runsAllBranches))
    findMeetings(fork.instId, graph, (id, branches) => {
      if (!joined.runsOnce(id) || joinsBranches(graph.nodes.get(id)!.template)) return;
      if (!readBehind.has(id)) readBehind.set(id, new Set([...reach([id], graph.after)].flatMap(sources.after)));
      const read = readBehind.get(id)!;
      if (read.size < 2) return;
      const readIn = (branch: Set<string>) => [...branch].filter((each) => read.has(each)).length;
      const found = branches();
      const whole = readIn(new Set(found.flatMap((branch) => [...branch])));
      if (!found.some((branch) => readIn(branch) === whole)) early.set(id, fork);
    });
  return early;
}

// Whether a node has ended, and its run went on from there to this other one.
const hasLedTo = (node: Node, id: string): boolean =>
  ["done", "ignore", "error"].includes(node.runtime?.status ?? "") &&
  connectionsOf(node).some(({ outlet, to }) => to === id && wasTaken(node, outlet, node.runtime));

// The joins that a run has reached but never started, each with a node for which it waited.
export function joinsLeftWaiting(run: Workflow): { join: Node; missing: Node }[] {
  const graph = allWays(run);
  const reachable = mayRun(run, graph.after);
  const taken = run.apps.flatMap((node) =>
    connectionsOf(node).filter(({ outlet }) => wasTaken(node, outlet, node.runtime)),
  );
  return [...awaitedBy(run)].flatMap(([id, awaited]) => {
    const join = graph.nodes.get(id)!;
    const missing = awaited.find((each) => !hasLedTo(graph.nodes.get(each)!, id));
    const isLeft = !join.runtime?.status && taken.some(({ to }) => to === id);
    // A node to which nothing leads was left out of a test.
    return isLeft && missing && reachable.has(missing) ? { join, missing: graph.nodes.get(missing)! } : [];
  });
}
