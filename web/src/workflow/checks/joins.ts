import {
  connectionsOf,
  disconnect,
  failureOutlet,
  followers,
  outletsOf,
  runsAllBranches,
  wasTaken,
  waysOf,
} from "../connections";
import { begins, type Node, type Workflow } from "../document";
import { Graph, inDepth, reach } from "../graph";
import { findType, joinsBranches } from "../nodeTypes";
import { settingsOf } from "../settings";
import { asText, expressionsIn, sourceOf } from "../values/expression";

// Where branches meet, by the rules of src/engine/joins.h: a join starts when those for which it waits have come, any
// other node with the first that arrives. One that waits for all needs each that is on its way, but not the ways that no
// decision has taken.

// Also what follows on a failure.
export const allWays = (workflow: Workflow) => new Graph(workflow, (node) => connectionsOf(node).map(({ to }) => to));

const mayRun = ({ apps }: Workflow, after: (id: string) => string[]): Set<string> =>
  reach(
    apps.filter(({ template }) => begins(template)).map(({ instId }) => instId),
    after,
  );

// By the id of each join that waits for selected nodes, those that must finish before it starts.
function awaitedBy(workflow: Workflow): Map<string, string[]> {
  const graph = new Graph(workflow);
  const joins = workflow.apps.filter(
    ({ instId, template, parameters }) =>
      joinsBranches(template) && !["all", "any"].includes(String(parameters.relation)) && graph.runsOnce(instId),
  );
  return new Map(
    joins.map(({ instId, parameters: { prev_instid_list: chosen } }) => [
      instId,
      graph.arrivals(instId).filter((id) => Array.isArray(chosen) && chosen.includes(id)),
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

// By its id, a join that waits for ways of which a run takes only one, with the node that decides between them.
export function closedJoins(workflow: Workflow): Map<string, Node> {
  const closed = new Map<string, Node>();
  const joins = awaitedBy(workflow);
  if (joins.size === 0) return closed;
  const graph = allWays(workflow);
  const reachable = mayRun(workflow, graph.after);
  const awaited = [...joins].map(([join, ids]) => [join, ids.filter((id) => reachable.has(id))] as const);
  const note = (decision: Node, way: string[]) => {
    const behind = reach(way, graph.after);
    const running = mayRun(workflow, (id) => (id === decision.instId ? way : graph.after(id)));
    for (const [join, ids] of awaited)
      if (behind.has(join) && ids.some((id) => !running.has(id))) closed.set(join, decision);
  };
  const leadsToJoin = reach([...joins.keys()], graph.arrivals);
  for (const node of workflow.apps.filter(({ instId }) => leadsToJoin.has(instId) && !graph.inLoops.has(instId))) {
    const ways = waysOf(node);
    if (ways.length > 1) for (const way of ways) note(node, way);
  }
  return closed;
}

const asksPeople = ({ template }: Node) => findType(template)?.remark === "asks-people";

// Whether somebody who lets a way end here wants nothing more to happen: it stops the run, or gives its answer.
export function endsOnPurpose({ template }: Node): boolean {
  const type = findType(template);
  return Boolean(type?.answers || type?.endsLoop) || ["stop", "throw-exception"].includes(template);
}

// The ways that a node takes when something doesn't hold or fails, and that may end where the author forgot the rest.
export const sideWays = (node: Node): string[] =>
  node.isIgnore ? [] : outletsOf(node).filter((outlet) => ["true", "false", failureOutlet].includes(outlet));

// The last nodes of such a way, which may be the one at which it begins.
export const lastOf = (node: Node, behind: Set<string>, graph: Graph): Node[] =>
  behind.size === 0
    ? [node]
    : [...behind].filter((id) => graph.after(id).length === 0).map((id) => graph.nodes.get(id)!);

// By the id of the node with which a branch ends, the join that is then never started. Where each branch may end before a
// join, all have to agree.
export function endedBranches(workflow: Workflow): Map<string, Node> {
  const graph = allWays(workflow);
  const agreeing = new Set<string>();
  const ended = new Map<string, { join: Node; from: Node }>();
  for (const { instId: fork } of workflow.apps.filter(runsAllBranches))
    findMeetings(fork, graph, (id, branches) => {
      const join = graph.nodes.get(id)!;
      if (!joinsBranches(join.template) || join.parameters.relation === "any") return;
      const endsBeside = (from: Node) =>
        sideWays(from).flatMap((outlet) => {
          const behind = reach(followers(from, outlet), graph.after, (each) => each !== id && each !== fork);
          return behind.has(id) || behind.has(fork) ? [] : { from, outlet, last: lastOf(from, behind, graph) };
        });
      const found = branches().map((branch) => [...branch].flatMap((each) => endsBeside(graph.nodes.get(each)!)));
      const ends = found.flat();
      if (ends.length === 0) return;
      if (found.every((each) => each.length > 0)) ends.forEach(({ from }) => agreeing.add(from.instId));
      // What other ways lead to as well ends them on purpose.
      const shared = mayRun(workflow, (each) => (each === fork ? [] : graph.after(each)));
      const behind = reach([id], graph.after);
      for (const { from, outlet, last } of ends) {
        if (asksPeople(from) && outlet !== failureOutlet) continue;
        for (const node of last) {
          const farther = ended.get(node.instId)?.join.instId ?? id;
          if (!shared.has(node.instId) && !endsOnPurpose(node) && behind.has(farther))
            ended.set(node.instId, { join, from });
        }
      }
    });
  return new Map([...ended].flatMap(([id, { join, from }]) => (agreeing.has(from.instId) ? [] : [[id, join]])));
}

export const sourcesOf = (node: Node): string[] =>
  (node.isIgnore ? [] : settingsOf(node)).flatMap(({ key }) =>
    expressionsIn(asText(node.parameters[key])).map(sourceOf),
  );

// By the id of a node where parallel branches meet and that doesn't wait for all, the one with which they begin. Only if
// values of more than one of them are read from there on.
export function earlyMeetings(workflow: Workflow): Map<string, Node> {
  const joined = new Graph(workflow);
  const graph = allWays(workflow);
  const sources = new Graph(workflow, sourcesOf);
  const readBehind = new Map<string, Set<string>>();
  const early = new Map<string, Node>();
  for (const fork of workflow.apps.filter(runsAllBranches))
    findMeetings(fork.instId, graph, (id, branches) => {
      const { template, parameters } = graph.nodes.get(id)!;
      if (!joined.runsOnce(id) || (joinsBranches(template) && parameters.relation !== "any")) return;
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

// The workflow for a run that ends where this node would begin. Its branch then never comes to a join, which would start
// without it.
export function endedBefore(workflow: Workflow, id: string): Workflow {
  const graph = allWays(workflow);
  const waitsForIt = ({ instId: join, template, parameters }: Node) =>
    joinsBranches(template) &&
    parameters.relation === "all" &&
    mayRun(workflow, (each) => (each === join ? [] : graph.after(each))).has(id);
  const behind = [...reach([id], graph.after)].filter((each) => waitsForIt(graph.nodes.get(each)!));
  const ends = new Set([id, ...behind]);
  return workflow.apps
    .flatMap(connectionsOf)
    .filter(({ to }) => ends.has(to))
    .reduce(disconnect, workflow);
}

// The joins that a run has reached but never started, each with the node that kept it closed.
export function joinsLeftWaiting(run: Workflow): { join: Node; missing: Node }[] {
  const graph = allWays(run);
  const usual = new Graph(run);
  const reachable = mayRun(run, graph.after);
  const awaited = awaitedBy(run);
  // By its id, where the run went on from each node that has ended.
  const taken = new Map(
    run.apps
      .filter(({ runtime }) => ["done", "ignore", "error"].includes(runtime?.status ?? ""))
      .map((node) => [
        node.instId,
        connectionsOf(node).flatMap(({ outlet, to }) => (wasTaken(node, outlet, node.runtime) ? to : [])),
      ]),
  );
  function missingAt(join: string): string | undefined {
    // A node to which nothing leads was left out of a test.
    if (awaited.has(join)) return awaited.get(join)!.find((id) => reachable.has(id) && !taken.get(id)?.includes(join));
    // From there the run went elsewhere. What only a failure leads to the join needn't come.
    const before = reach([join], graph.arrivals);
    return [...reach([join], usual.arrivals)].find((id) => taken.get(id)?.every((to) => !before.has(to)));
  }
  const reached = new Set([...taken.values()].flat());
  return run.apps
    .filter((node) => joinsBranches(node.template) && !node.runtime?.status && reached.has(node.instId))
    .flatMap((join) => {
      const missing = usual.inLoops.has(join.instId) ? undefined : missingAt(join.instId);
      return missing ? { join, missing: graph.nodes.get(missing)! } : [];
    });
}
