import { failureOutlet, followers, outletsOf, runsAllBranches } from "../connections";
import type { Node, Workflow } from "../document";
import { Graph, reach } from "../graph";
import { findType, joinsBranches } from "../nodeTypes";
import { settingsOf } from "../settings";
import { asText, expressionsIn, sourceOf } from "../values/expression";
import { allWays, endsOnPurpose, findMeetings, lastOf, sideWays, sourcesOf } from "./joins";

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
      const loop = { entry: graph.nodes.get(entry)!, nodes };
      for (const id of group) loops.set(id, loop);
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

// Whether a way leads out of the loop, or nowhere.
const leaves = ({ nodes }: Loop, node: Node, outlet: string) => followers(node, outlet).every((id) => !nodes.has(id));

// The decision that ends a list behind its last thing. Only the entry of a list goes on from what it gave last.
const endOfList = (loop: Loop, inOrder: Node[]): Node | undefined =>
  sourcesOf(loop.entry).includes(loop.entry.instId)
    ? inOrder.find(
        (node) =>
          sourcesOf(node).includes(loop.entry.instId) &&
          outletsOf(node).includes("true") &&
          ["true", "false"].some((outlet) => leaves(loop, node, outlet)),
      )
    : undefined;

// What a node asks of others, other than how often they have run.
const questionsOf = (node: Node): string[] =>
  settingsOf(node)
    .flatMap(({ key }) => expressionsIn(asText(node.parameters[key])))
    .filter((expression) => !expression.endsWith(".output.#"))
    .map(sourceOf);

// Decides where to go on, or passes the time until then.
const onlyLeadsOn = ({ template }: Node) =>
  findType(template)?.branches || joinsBranches(template) || template === "interval";

// Whether a way out of a list was hardly meant to end it: "Otherwise" beside the work on a thing or after it, and "If so"
// where only the other things are worked on. Whoever looks for the first match leads "If so" out, and passes by the others.
function forgetsRest({ entry, nodes }: Loop, node: Node, outlet: string, graph: Graph): boolean {
  if (outlet === failureOutlet) return node !== entry;
  const isWork = (id: string) => id !== entry.instId && nodes.has(id);
  const other = followers(node, outlet === "true" ? "false" : "true");
  const worksOnOthers = [...reach(other, graph.after, isWork)].some(
    (id) => isWork(id) && !onlyLeadsOn(graph.nodes.get(id)!),
  );
  const questions = questionsOf(node).filter((id) => nodes.has(id));
  const asksWork = questions.some(isWork);
  if (outlet === "false") return asksWork || (worksOnOthers && questions.length > 0);
  return worksOnOthers && questions.length > 0 && !asksWork;
}

export interface UnaskedEnd {
  // The node that begins with the next thing.
  next: Node;
  isDuplicate: boolean;
}

// By the id of a node with which a whole loop ends at one of its things, though it has another way out.
export function unaskedEnds(workflow: Workflow): Map<string, UnaskedEnd> {
  const graph = new Graph(workflow);
  const ends = new Map<string, UnaskedEnd>();
  if (graph.inLoops.size === 0) return ends;
  const all = allWays(workflow);
  // A join goes on when one of its branches was ended as a duplicate.
  const joined = new Set<string>();
  for (const { instId } of workflow.apps.filter(runsAllBranches))
    findMeetings(instId, graph, (id, branches) => {
      if (joinsBranches(graph.nodes.get(id)!.template))
        for (const branch of branches()) branch.forEach((each) => joined.add(each));
    });
  const loops = loopsOf(workflow, graph);
  for (const loop of new Set(loops.values())) {
    const { entry, nodes } = loop;
    const inOrder = [...reach([entry.instId], graph.after, (id) => nodes.has(id))]
      .filter((id) => nodes.has(id))
      .map((id) => graph.nodes.get(id)!);
    const leadsOut = (id: string) => graph.after(id).some((to) => !nodes.has(to));
    const exits = [...nodes].filter((id) => !runsAllBranches(graph.nodes.get(id)!) && leadsOut(id));
    const end = endOfList(loop, inOrder);
    const isOutside = (id: string) => !nodes.has(id);
    const afterList = reach(end ? graph.after(end.instId).filter(isOutside) : [], all.after, isOutside);
    // Where all ways out lead nowhere, the first is the end of the list.
    const first = end ?? inOrder.find((node) => openWays(node).length > 0);
    for (const node of inOrder.filter((each) => each !== end && loops.get(each.instId) === loop)) {
      const isDuplicate = endsDuplicates(node);
      const goesOn = isDuplicate && joined.has(node.instId);
      const hasOther = exits.some((id) => id !== node.instId) || (first ?? node) !== node;
      if ((isDuplicate || openWays(node).length > 0) && hasOther && !goesOn)
        ends.set(node.instId, { next: entry, isDuplicate });
      for (const outlet of end ? sideWays(node) : []) {
        if (!leaves(loop, node, outlet) || !forgetsRest(loop, node, outlet, graph)) continue;
        const behind = reach(followers(node, outlet), all.after);
        if ([...behind].some((id) => nodes.has(id) || afterList.has(id))) continue;
        for (const last of lastOf(node, behind, all))
          if (!endsOnPurpose(last)) ends.set(last.instId, { next: entry, isDuplicate: false });
      }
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
