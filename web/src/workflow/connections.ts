import { isRecord } from "../api/json";
import { changeNode, type Node, type Workflow } from "./document";
import { findType } from "./nodeTypes";

// An outlet of a node: "" for its ordinary one, else the setting that holds the id of the node that follows.
export interface Outlet {
  from: string;
  outlet: string;
}

export interface Connection extends Outlet {
  to: string;
}

// Where a failure leads when the node is set to catch it.
export const failureOutlet = "exception_branch";

const catchesFailure = (node: Node): boolean => node.errorHandler?.operation === "catch";

export function outletsOf(node: Node): string[] {
  const own = findType(node.template)?.outlets;
  return [...(own?.length ? own : [""]), ...(catchesFailure(node) ? [failureOutlet] : [])];
}

export function followers(node: Node, outlet: string): string[] {
  if (outlet === "") return node.connections ?? [];
  const follower = node.parameters[outlet];
  return typeof follower === "string" && follower ? [follower] : [];
}

export const connectionsOf = (node: Node): Connection[] =>
  outletsOf(node).flatMap((outlet) => followers(node, outlet).map((to) => ({ from: node.instId, outlet, to })));

// Which of its own outlets a step has taken, as far as its output says: a condition's answer, or the status of what
// people were asked.
export function outletTaken({ template }: Node, output: unknown): string | undefined {
  const outlets = findType(template)?.outlets ?? [];
  if (outlets.length === 0) return undefined;
  if (!isRecord(output)) return typeof output === "boolean" ? String(output) : undefined;
  const asked = isRecord(output.approval) ? output.approval : output;
  const status = asked.status ?? asked.Status;
  return status === 1 ? "true" : status === -1 ? "false" : outlets.at(-1);
}

// Whether a node went on through this outlet in a run.
export function wasTaken(node: Node, outlet: string, runtime: Node["runtime"]): boolean {
  if (!runtime?.status) return false;
  if (outlet === failureOutlet) return runtime.error !== "";
  if (runtime.status === "error" && node.errorHandler.operation !== "ignore") return false;
  const decisions = (runtime.output ?? []).flatMap((output) => outletTaken(node, output) ?? []);
  return outlet === "" || decisions.length === 0 || decisions.includes(outlet);
}

export const idOf = ({ from, outlet, to }: Connection): string => `${from} ${outlet} ${to}`;

export const repeats = ({ loopHandler }: Node): boolean => loopHandler?.loopType === "for";

const mayBranch = (node: Node): boolean => Boolean(findType(node.template)?.branches);

// Whether a run takes all of its connections at once.
export function runsAllBranches({ template }: Node): boolean {
  const type = findType(template);
  return Boolean(type?.branches && !type.outlets?.length && !type.races && !type.starts);
}

// The ways of which a run takes one, each with the nodes to which it leads.
export const waysOf = (node: Node): string[][] =>
  outletsOf(node).flatMap((outlet) => {
    const next = followers(node, outlet);
    return takesSeveral(node, outlet) && !runsAllBranches(node) ? next.map((id) => [id]) : [next];
  });

// The nodes that may have run before this one does, nearest first. On a circle, and if it repeats itself, so may itself.
export function nodesBefore(workflow: Workflow, id: string): Node[] {
  const before = new Map<string, Node[]>();
  for (const node of workflow.apps)
    for (const { to } of connectionsOf(node)) before.set(to, [...(before.get(to) ?? []), node]);
  const found = new Set<Node>();
  let nearest = [id];
  while (nearest.length > 0) {
    const next = nearest.flatMap((reached) => before.get(reached) ?? []).filter((node) => !found.has(node));
    next.forEach((node) => found.add(node));
    nearest = [...new Set(next)].map((node) => node.instId);
  }
  return [...found, ...workflow.apps.filter((node) => node.instId === id && repeats(node) && !found.has(node))];
}

// The nodes that wait for a call in a branch that runs beside this node, which can hand on their addresses.
export function callbacksBeside(workflow: Workflow, id: string): Node[] {
  const waiting = workflow.apps.filter(({ template }) => findType(template)?.remark === "callback-address");
  if (waiting.length === 0) return [];
  const before = nodesBefore(workflow, id);
  const forks = before.filter(runsAllBranches);
  return waiting.filter((node) => {
    if (node.instId === id || before.includes(node)) return false;
    const first = nodesBefore(workflow, node.instId);
    return !first.some(({ instId }) => instId === id) && forks.some((fork) => first.includes(fork));
  });
}

// One node follows an outlet; only a branching node has several behind its ordinary one.
export const takesSeveral = (node: Node, outlet: string): boolean => outlet === "" && mayBranch(node);

// Whether a further node can follow there without taking the place of another.
export const isFree = (node: Node, outlet: string): boolean =>
  takesSeveral(node, outlet) || followers(node, outlet).length === 0;

function withFollowers(node: Node, outlet: string, ids: string[]): Partial<Node> {
  if (outlet === "") return { connections: ids };
  const parameters = { ...node.parameters, [outlet]: ids[0] ?? "" };
  if (outlet === failureOutlet) return { parameters };
  // The server reads the graph from the connections, and the way that a run takes from the settings.
  const all = findType(node.template)!.outlets!.map((key) => parameters[key] as string);
  return { parameters, connections: [...new Set(all.filter(Boolean))] };
}

export function connect(workflow: Workflow, { from, outlet, to }: Connection): Workflow {
  return changeNode(workflow, from, (node) => {
    const others = takesSeveral(node, outlet) ? followers(node, outlet).filter((id) => id !== to) : [];
    return withFollowers(node, outlet, [...others, to]);
  });
}

export function disconnect(workflow: Workflow, { from, outlet, to }: Connection): Workflow {
  return changeNode(workflow, from, (node) =>
    withFollowers(
      node,
      outlet,
      followers(node, outlet).filter((id) => id !== to),
    ),
  );
}
