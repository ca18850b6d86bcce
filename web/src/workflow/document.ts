import { samples, wayOf } from "../snippets/languages";
import { findType, isApi, typeTitle } from "./nodeTypes";

export type Parameters = Record<string, unknown>;

// What a node got and gave in a run.
export interface Runtime {
  parameters: Parameters | null;
  // One element for each pass.
  output: unknown[] | null;
  startAt: string;
  endAt: string;
  error: string;
  status: string;
  cost: number;
}

// A comparison, as "IF" nodes and repetitions have them.
export interface Condition {
  type: string;
  value1: string;
  operation: string;
  value2: string;
}

export interface Node {
  instId: string;
  name: string;
  desc: string;
  template: string;
  positions: number[];
  connections: string[];
  parameters: Parameters;
  errorHandler: { operation: string; retryCount: number; retryInterval: number };
  loopHandler: {
    loopType: string;
    maxIteration: number;
    enableStopCond: boolean;
    stopCond: Condition & { index: number };
  };
  isIgnore: boolean;
  runtime?: Runtime | null;
}

export interface Note {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  content: string;
  color: string;
}

// The workflow as the server stores it. It is never changed in place: each change gives a new document that shares what
// stayed the same, so that undoing is taking an older one, and "changed?" is one comparison.
export interface Workflow {
  uid: string;
  workflowId: number;
  name: string;
  desc: string;
  engine: string;
  enabled: boolean;
  agentEnabled: boolean;
  storeInDb: boolean;
  status: string;
  mode: string;
  project: string;
  apps: Node[];
  stickyNotes?: Note[];
}

// A way out of a node: "" for its ordinary one, else the setting that holds the id of the node that follows.
export interface Outlet {
  from: string;
  outlet: string;
}

export interface Connection extends Outlet {
  to: string;
}

// Where a failure leads when the node is set to catch it.
export const failureOutlet = "exception_branch";

export const newWorkflow = (name: string): Workflow => ({
  uid: "",
  workflowId: 0,
  name,
  desc: "",
  engine: "standard",
  enabled: false,
  agentEnabled: false,
  storeInDb: true,
  status: "",
  mode: "",
  project: "",
  apps: [],
});

export const catchesFailure = (node: Node): boolean => node.errorHandler?.operation === "catch";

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

export const findNode = (workflow: Workflow, id: string): Node | undefined =>
  workflow.apps.find((node) => node.instId === id);

export const startNode = (workflow: Workflow): Node | undefined =>
  workflow.apps.find((node) => findType(node.template)?.starts);

export const mayBranch = (node: Node): boolean => Boolean(findType(node.template)?.branches);

// The nodes from which this one can be reached, nearest first.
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
  return [...found].filter((node) => node.instId !== id);
}

export function changeNode(workflow: Workflow, id: string, change: (node: Node) => Partial<Node>): Workflow {
  return {
    ...workflow,
    apps: workflow.apps.map((node) => (node.instId === id ? { ...node, ...change(node) } : node)),
  };
}

function withFollowers(node: Node, outlet: string, ids: string[]): Partial<Node> {
  if (outlet === "") return { connections: ids };
  const parameters = { ...node.parameters, [outlet]: ids[0] ?? "" };
  if (outlet === failureOutlet) return { parameters };
  // The server reads the graph from the connections, and the way that a run takes from the settings.
  const all = findType(node.template)!.outlets!.map((key) => parameters[key] as string);
  return { parameters, connections: [...new Set(all.filter(Boolean))] };
}

// One node follows an outlet; only a branching node has several behind its ordinary one.
export function connect(workflow: Workflow, { from, outlet, to }: Connection): Workflow {
  return changeNode(workflow, from, (node) => {
    const others = outlet === "" && mayBranch(node) ? followers(node, outlet).filter((id) => id !== to) : [];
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

function newId(workflow: Workflow, template: string): string {
  for (;;) {
    const id = `${template.toLowerCase()}-${Math.random().toString(36).slice(2, 6)}`;
    if (!findNode(workflow, id)) return id;
  }
}

function freeName(workflow: Workflow, name: string): string {
  const taken = new Set(workflow.apps.map((node) => node.name));
  if (!taken.has(name)) return name;
  const stem = name.replace(/ \d+$/, "");
  for (let number = 2; ; ++number) if (!taken.has(`${stem} ${number}`)) return `${stem} ${number}`;
}

// What a caller of an API sends, so that a first test has something to work with.
export const sampleCall = JSON.stringify({ Body: { name: "Ada" } }, null, 2);

export const blankCondition: Condition = { type: "String", value1: "", operation: "equal", value2: "" };

function initialParameters(template: string): Parameters {
  const settings = findType(template)?.settings ?? [];
  const parameters = Object.fromEntries(
    settings.map(({ key, kind, initial }) => [
      key,
      kind === "conditions" ? [{ ...blankCondition }] : structuredClone(initial),
    ]),
  );
  if ("code" in parameters) parameters.code = samples[wayOf(template, parameters)] ?? parameters.code;
  if (!isApi(template)) return parameters;
  // An address that nobody else has, so that the workflow can be called at once.
  return {
    ...parameters,
    module: "flow",
    function: `call-${Math.random().toString(36).slice(2, 7)}`,
    debug_data: sampleCall,
  };
}

export const nodeWidth = 240;
const nodeHeight = 64;
export const gap = { x: 84, y: 44 };
export const column = nodeWidth + gap.x;

export const heightOf = (node: Node): number => {
  const outlets = outletsOf(node).length;
  return outlets > 1 ? nodeHeight + outlets * 28 : nodeHeight;
};

function freePlace(workflow: Workflow, x: number, y: number, height = nodeHeight): number[] {
  const isTaken = () =>
    workflow.apps.some(
      (node) =>
        Math.abs(node.positions[0] - x) < nodeWidth + 20 &&
        y < node.positions[1] + heightOf(node) + 20 &&
        node.positions[1] < y + height + 20,
    );
  while (isTaken()) y += 20;
  return [x, y];
}

// Adds a node of that kind: where it is dropped, or behind an outlet. A node that followed there follows the new one.
export function addNode(
  workflow: Workflow,
  template: string,
  place: { at?: number[]; after?: Outlet },
): { workflow: Workflow; id: string } {
  const id = newId(workflow, template);
  const before = place.after && findNode(workflow, place.after.from);
  const fresh: Node = {
    instId: id,
    name: freeName(workflow, typeTitle(template)),
    desc: "",
    template,
    positions: place.at ?? [0, 0],
    connections: [],
    parameters: initialParameters(template),
    errorHandler: { operation: "", retryCount: 0, retryInterval: 0 },
    loopHandler: {
      loopType: "",
      maxIteration: 0,
      enableStopCond: false,
      stopCond: { index: 0, type: "", value1: "", operation: "", value2: "" },
    },
    isIgnore: false,
  };
  let changed = workflow;
  const pushed =
    before && !(place.after!.outlet === "" && mayBranch(before)) ? followers(before, place.after!.outlet) : [];
  if (!place.at) {
    const outlet = before ? outletsOf(before).indexOf(place.after!.outlet) : 0;
    const last = workflow.apps.at(-1);
    const [x, y] = before?.positions ?? last?.positions ?? [-column, 0];
    if (pushed.length > 0) changed = makeRoom(changed, pushed[0], x + column);
    fresh.positions = freePlace(changed, x + column, y + outlet * (nodeHeight + gap.y), heightOf(fresh));
  }
  changed = { ...changed, apps: [...changed.apps, fresh] };
  if (place.after) {
    changed = connect(changed, { ...place.after, to: id });
    for (const to of pushed) changed = connect(changed, { from: id, outlet: outletsOf(fresh)[0], to });
  }
  return { workflow: changed, id };
}

// Moves a node and what follows it to the right of `x`, when it stands there.
function makeRoom(workflow: Workflow, id: string, x: number): Workflow {
  const first = findNode(workflow, id);
  if (!first || first.positions[0] >= x + column) return workflow;
  const by = x + column - first.positions[0];
  const moved = new Set([id]);
  for (const reached of moved)
    for (const { to } of connectionsOf(findNode(workflow, reached) ?? first))
      if ((findNode(workflow, to)?.positions[0] ?? -Infinity) > first.positions[0]) moved.add(to);
  return {
    ...workflow,
    apps: workflow.apps.map((node) =>
      moved.has(node.instId) ? { ...node, positions: [node.positions[0] + by, node.positions[1]] } : node,
    ),
  };
}

// Takes nodes and notes out. Around a single node the connection closes again.
export function remove(workflow: Workflow, ids: Set<string>): Workflow {
  let changed = workflow;
  const [only] = workflow.apps.filter((node) => ids.has(node.instId));
  const next = only && ids.size === 1 ? connectionsOf(only) : [];
  if (next.length === 1 && next[0].to !== only.instId)
    for (const connection of workflow.apps.flatMap(connectionsOf))
      if (connection.to === only.instId)
        changed = connect(disconnect(changed, connection), { ...connection, to: next[0].to });
  for (const connection of changed.apps.flatMap(connectionsOf))
    if (ids.has(connection.to) && !ids.has(connection.from)) changed = disconnect(changed, connection);
  return {
    ...changed,
    apps: changed.apps.filter((node) => !ids.has(node.instId)),
    stickyNotes: changed.stickyNotes?.filter((note) => !ids.has(note.id)),
  };
}

export interface Clip {
  apps: Node[];
  stickyNotes: Note[];
}

export const clip = (workflow: Workflow, ids: Set<string>): Clip => ({
  apps: workflow.apps.filter((node) => ids.has(node.instId)).map((node) => ({ ...node, runtime: undefined })),
  stickyNotes: workflow.stickyNotes?.filter((note) => ids.has(note.id)) ?? [],
});

// Copies get ids of their own, and what they say about each other goes along.
export function paste(
  workflow: Workflow,
  { apps, stickyNotes }: Clip,
  by: number[],
): { workflow: Workflow; ids: string[] } {
  const ids = new Map<string, string>();
  for (const node of apps) ids.set(node.instId, newId(workflow, node.template));
  const renamed = (text: string) =>
    text.replace(/\{\{([\w-]+)(?=[.}])/g, (whole, id) => (ids.has(id) ? `{{${ids.get(id)}` : whole));
  let changed = workflow;
  for (const node of apps) {
    const outlets = new Set(outletsOf(node));
    const parameters = JSON.parse(renamed(JSON.stringify(node.parameters)), (key, value) =>
      outlets.has(key) && key !== "" ? (ids.get(value) ?? "") : value,
    );
    if (Array.isArray(parameters.prev_instid_list))
      parameters.prev_instid_list = parameters.prev_instid_list.flatMap((id: string) => ids.get(id) ?? []);
    const copy = {
      ...node,
      instId: ids.get(node.instId)!,
      name: freeName(changed, node.name),
      positions: [node.positions[0] + by[0], node.positions[1] + by[1]],
      connections: node.connections.flatMap((id) => ids.get(id) ?? []),
      parameters,
    };
    changed = { ...changed, apps: [...changed.apps, copy] };
  }
  const notes = stickyNotes.map((note) => ({ ...note, id: newNoteId(), x: note.x + by[0], y: note.y + by[1] }));
  return {
    workflow: notes.length > 0 ? { ...changed, stickyNotes: [...(changed.stickyNotes ?? []), ...notes] } : changed,
    ids: [...ids.values(), ...notes.map((note) => note.id)],
  };
}

const newNoteId = () => `note-${Math.random().toString(36).slice(2, 8)}`;

export const addNote = (workflow: Workflow, [x, y]: number[]): Workflow => ({
  ...workflow,
  stickyNotes: [
    ...(workflow.stickyNotes ?? []),
    { id: newNoteId(), x, y, width: 220, height: 110, content: "", color: "" },
  ],
});
