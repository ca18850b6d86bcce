import { repeats } from "../connections";
import type { Workflow } from "../document";
import { Graph, reach } from "../graph";
import { findType } from "../nodeTypes";

// The ids of nodes that mark the end of a loop to which nothing that repeats leads.
export function endsWithoutLoop(workflow: Workflow): Set<string> {
  const ends = workflow.apps.filter(({ template }) => findType(template)?.endsLoop);
  if (ends.length === 0) return new Set();
  const graph = new Graph(workflow);
  const isRepeated = (id: string) => graph.inLoops.has(id) || repeats(graph.nodes.get(id)!);
  return new Set(ends.flatMap(({ instId }) => ([...reach([instId], graph.arrivals)].some(isRepeated) ? [] : [instId])));
}
