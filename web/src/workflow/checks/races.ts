import { connectionsOf } from "../connections";
import type { Node, Workflow } from "../document";
import { Graph, reach } from "../graph";
import { findType } from "../nodeTypes";
import { needsStandard } from "../settings";

// Of several branches, the one whose first node finishes first goes on. Where that one ends at once, there is no race.

// What the engine "fast" doesn't take waits for somebody or something, apart from these.
const waits = (node: Node) =>
  needsStandard(node) &&
  !findType(node.template)?.races &&
  !["local-variable", "workflow-execute"].includes(node.template);

// A language model or another service may take longer than others wait.
function endsAtOnce(node: Node): boolean {
  const type = findType(node.template);
  return !needsStandard(node) && !type?.modelText && type?.group !== "services";
}

export interface DecidedRace {
  race: Node;
  // It stands in the branch that wins, and was hardly meant to wait only then.
  late: Node;
}

// By the id of the node that wins.
export function decidedRaces(workflow: Workflow): Map<string, DecidedRace> {
  const decided = new Map<string, DecidedRace>();
  const races = workflow.apps.filter(({ template }) => findType(template)?.races);
  if (races.length === 0) return decided;
  const graph = new Graph(workflow, (node) => connectionsOf(node).map(({ to }) => to));
  for (const race of races) {
    const first = graph.after(race.instId);
    for (const id of first.filter((each) => first.length > 1 && endsAtOnce(graph.nodes.get(each)!))) {
      const others = reach(
        first.filter((each) => each !== id),
        graph.after,
      );
      const late = [...reach([id], graph.after, (each) => !others.has(each))].find(
        (each) => !others.has(each) && waits(graph.nodes.get(each)!),
      );
      if (late) decided.set(id, { race, late: graph.nodes.get(late)! });
    }
  }
  return decided;
}
