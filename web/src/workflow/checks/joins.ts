import { connectionsOf, runsAllBranches, wasTaken, waysOf } from "../connections";
import { begins, type Node, type Workflow } from "../document";
import { Graph, inDepth, reach } from "../graph";
import { joinsBranches } from "../nodeTypes";
import { settingsOf } from "../settings";
import { asText, expressionsIn, sourceOf } from "../values/expression";

// Where branches meet, by the rules of src/engine/successors.cpp: a join starts when those for which it waits have
// finished, any other node with the first that arrives.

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

// By the id of each node where branches of `fork` first meet, the nodes of these branches.
function meetingsBehind(fork: string, graph: Graph): Map<string, Set<string>[]> {
  const first = graph.after(fork);
  const meetings = new Map<string, Set<string>[]>();
  // By the id of a node, the one with which its branch begins.
  const beginnings = new Map<string, string>();
  const before = (id: string) => graph.arrivals(id).filter((each) => beginnings.has(each));
  for (const id of inDepth(first, graph.after, new Set([fork])).reverse()) {
    const arriving = new Set([...before(id).map((each) => beginnings.get(each)!), ...first.filter((to) => to === id)]);
    if (arriving.size > 1) {
      const branchOf = (beginning: string) => before(id).filter((each) => beginnings.get(each) === beginning);
      meetings.set(
        id,
        [...arriving].map((beginning) => reach(branchOf(beginning), before)),
      );
    }
    beginnings.set(id, arriving.size > 1 ? id : [...arriving][0]);
  }
  return meetings;
}

export interface ClosedJoin {
  // It takes one of the ways that lead to the join.
  decision: Node;
  // Parallel branches meet there, too.
  isMixed: boolean;
}

// By its id, a join that waits for ways of which a run takes only one.
export function closedJoins(workflow: Workflow): Map<string, ClosedJoin> {
  const awaited = awaitedBy(workflow);
  const closed = new Map<string, ClosedJoin>();
  if (awaited.size === 0) return closed;
  const graph = allWays(workflow);
  const reachable = mayRun(workflow, graph.after);
  const parallel = workflow.apps.filter(runsAllBranches).map(({ instId }) => meetingsBehind(instId, graph));
  const note = (decision: Node, way: string[]) => {
    const behind = reach(way, graph.after);
    const running = mayRun(workflow, (id) => (id === decision.instId ? way : graph.after(id)));
    for (const [join, ids] of awaited)
      if (behind.has(join) && ids.some((id) => reachable.has(id) && !running.has(id)))
        closed.set(join, { decision, isMixed: parallel.some((meetings) => meetings.has(join)) });
  };
  const leadsToJoin = reach([...awaited.keys()], graph.arrivals);
  for (const node of workflow.apps.filter(({ instId }) => leadsToJoin.has(instId) && !graph.inLoops.has(instId))) {
    const ways = waysOf(node);
    if (ways.length > 1) for (const way of ways) note(node, way);
  }
  return closed;
}

const sourcesOf = (node: Node): string[] =>
  (node.isIgnore ? [] : settingsOf(node)).flatMap(({ key }) =>
    expressionsIn(asText(node.parameters[key])).map(sourceOf),
  );

// By the id of a node where parallel branches meet without a join, the one with which they begin. Only if values of more
// than one of them are read from there on.
export function earlyMeetings(workflow: Workflow): Map<string, Node> {
  const joined = new Graph(workflow);
  const graph = allWays(workflow);
  const early = new Map<string, Node>();
  for (const fork of workflow.apps.filter(runsAllBranches))
    for (const [id, branches] of meetingsBehind(fork.instId, graph)) {
      if (!joined.runsOnce(id) || joinsBranches(graph.nodes.get(id)!.template)) continue;
      const read = [...reach([id], graph.after)].flatMap((each) => sourcesOf(graph.nodes.get(each)!));
      const partial = read.filter((source) => new Set(branches.map((branch) => branch.has(source))).size > 1);
      if (!branches.some((branch) => partial.every((source) => branch.has(source)))) early.set(id, fork);
    }
  return early;
}

const hasFinished = ({ runtime, errorHandler }: Node): boolean =>
  ["done", "ignore"].includes(runtime?.status ?? "") ||
  (runtime?.status === "error" && errorHandler.operation === "ignore");

// The joins that a run has reached but never started, each with a node for which it waited.
export function joinsLeftWaiting(run: Workflow): { join: Node; missing: Node }[] {
  const graph = allWays(run);
  const reachable = mayRun(run, graph.after);
  const taken = run.apps.flatMap((node) =>
    connectionsOf(node).filter(({ outlet }) => wasTaken(node, outlet, node.runtime)),
  );
  return [...awaitedBy(run)].flatMap(([id, awaited]) => {
    const join = graph.nodes.get(id)!;
    const missing = awaited.find((each) => !hasFinished(graph.nodes.get(each)!));
    const isLeft = !join.runtime?.status && taken.some(({ to }) => to === id);
    // A node to which nothing leads was left out of a test.
    return isLeft && missing && reachable.has(missing) ? { join, missing: graph.nodes.get(missing)! } : [];
  });
}
