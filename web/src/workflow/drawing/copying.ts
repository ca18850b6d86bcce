import { failureOutlet, outletsOf } from "../connections";
import { isStart, liveStart, type Node, type Note, type Workflow } from "../document";
import { namerFor } from "../newNode";
import { around, boxesOf, minus, type Point } from "./geometry";
import { freePlace, move } from "./placing";

export interface Clip {
  apps: Node[];
  stickyNotes: Note[];
}

export const clip = (workflow: Workflow, ids: Set<string>): Clip => ({
  apps: workflow.apps.filter((node) => ids.has(node.instId)).map((node) => ({ ...node, runtime: undefined })),
  stickyNotes: workflow.stickyNotes?.filter((note) => ids.has(note.id)) ?? [],
});

// Copies get new ids, and their references to each other are updated. They are placed where there is room: around
// `middle`, or without it below their originals. The live start stays the last one, so that no copy takes its place.
export function paste(workflow: Workflow, copied: Clip, middle?: Point): { workflow: Workflow; ids: string[] } {
  const namer = namerFor(workflow);
  const ids = new Map(copied.apps.map((node) => [node.instId, namer.id(node.template)]));
  const nodes = copied.apps.map((node) => ({ ...withIds(node, ids), name: namer.name(node.name) }));
  const notes = copied.stickyNotes.map((note) => ({ ...note, id: namer.id("note") }));
  const added = [...ids.values(), ...notes.map((note) => note.id)];

  const box = around([...boxesOf(copied).values()]);
  const wanted = middle ? { ...box, x: middle.x - box.width / 2, y: middle.y - box.height / 2 } : box;
  const all = {
    ...workflow,
    apps: liveStart(workflow)
      ? [...nodes.filter(isStart), ...workflow.apps, ...nodes.filter((node) => !isStart(node))]
      : [...workflow.apps, ...nodes],
    stickyNotes: [...(workflow.stickyNotes ?? []), ...notes],
  };
  return { workflow: move(all, new Set(added), minus(freePlace(workflow, wanted), box)), ids: added };
}

// Connections to nodes that weren't copied end; expressions go on reading them.
function withIds(node: Node, ids: Map<string, string>): Node {
  const renamed = <Value>(value: Value): Value =>
    JSON.parse(
      JSON.stringify(value).replace(/\{\{ *([\w-]+)(?=[ .}])/g, (whole, id) =>
        ids.has(id) ? `{{${ids.get(id)}` : whole,
      ),
    );
  const copiesOf = (originals: string[]) => originals.flatMap((id) => ids.get(id) ?? []);
  const parameters = renamed(node.parameters);
  for (const outlet of new Set([...outletsOf(node), failureOutlet]))
    if (outlet in parameters) parameters[outlet] = ids.get(String(parameters[outlet])) ?? "";
  if (Array.isArray(parameters.prev_instid_list)) parameters.prev_instid_list = copiesOf(parameters.prev_instid_list);
  return {
    ...node,
    instId: ids.get(node.instId)!,
    connections: copiesOf(node.connections),
    parameters,
    loopHandler: renamed(node.loopHandler),
  };
}
