import { columnsFor, exampleCells } from "./dataTables";
import type { Node, Workflow } from "./document";
import { findType } from "./nodeTypes";
import type { Resources } from "./resources";
import type { Outputs } from "./values/expression";

// A row that a node has found also has the columns of its table.
function exampleOf(node: Node, resources: Resources): unknown {
  const example = findType(node.template)?.example;
  const columns = columnsFor(node, resources) ?? [];
  if (!Array.isArray(example?.rows)) return example;
  const cells = Object.fromEntries(columns.map(({ name, type }) => [name, exampleCells[type] ?? name]));
  return { ...example, rows: example.rows.map((row) => ({ ...row, ...cells })) };
}

// What nodes would give whose output always looks alike: others can use its parts before there was a run.
export function exampleOutputs({ apps }: Workflow, resources: Resources): Outputs {
  const outputs = apps.map((node) => [node.instId, exampleOf(node, resources)] as const);
  return new Map(outputs.flatMap(([id, output]) => (output ? [[id, [output]]] : [])));
}
