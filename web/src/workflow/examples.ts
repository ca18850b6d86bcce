import { columnsFor } from "./dataTables";
import type { Node, Workflow } from "./document";
import { beginsWithForm } from "./forms/formNodes";
import { findType } from "./nodeTypes";
import type { Resources } from "./resources";
import { exampleParameters } from "./values/commandParameters";
import { absent, evaluate, type Outputs } from "./values/expression";

// As cells of each type come out of a data table.
const foundCells: Record<string, string> = { number: "12.5", boolean: "1", datetime: "2026-12-31T18:30:00Z" };

// A row that a node has found also has the columns of its table, and a command only the parameters that its start declares.
function exampleOf(node: Node, resources: Resources): unknown {
  const example = findType(node.template)?.example;
  if (example?.cmdParameters) return { ...example, cmdParameters: exampleParameters(node.parameters.cmd_parameters) };
  const columns = columnsFor(node, resources) ?? [];
  if (!Array.isArray(example?.rows)) return example;
  const cells = Object.fromEntries(columns.map(({ name, type }) => [name, foundCells[type] ?? name]));
  return { ...example, rows: example.rows.map((row) => ({ ...row, ...cells })) };
}

// Of a start's output, as far as every run has the same parts.
function knownParts({ template }: Node): unknown {
  const { example, output } = findType(template) ?? {};
  if (beginsWithForm(template)) return { name: "", members: "", createAt: "", submitList: [] };
  return typeof example === "object" && output ? undefined : example;
}

// Whether no run that begins with this start can have the value that an expression reads of it.
export function neverGives(start: Node, expression: string): boolean {
  const [, member, , ...path] = expression.split(".");
  if (member !== "output") return false;
  if (findType(start.template)?.givesOutput === false) return true;
  const known = knownParts(start);
  const isOfEntry = Array.isArray(known) && /^(-?\d+|#)$/.test(path[0]);
  const [part] = isOfEntry ? path.slice(1) : path;
  const outputs = new Map([[start.instId, [isOfEntry ? known[0] : known]]]);
  return part !== undefined && evaluate(`${start.instId}.output.0.${part}`, outputs) === absent;
}

// What nodes would give whose output always looks alike: others can use its parts before there was a run.
export function exampleOutputs({ apps }: Workflow, resources: Resources): Outputs {
  const outputs = apps.map((node) => [node.instId, exampleOf(node, resources)] as const);
  return new Map(outputs.flatMap(([id, output]) => (output ? [[id, [output]]] : [])));
}
