import { computed } from "vue";
import { connectionsOf, idOf, wasTaken, type Connection } from "../../workflow/connections";
import type { Node, Workflow } from "../../workflow/document";
import { around, boxOf, isAt, nodeWidth, placeOf, type Point } from "../../workflow/drawing/geometry";
import type { Editor } from "../state/useEditor";
import { routeBetween, type Route } from "./paths";

export interface Line extends Route {
  id: string;
  connection: Connection;
  from: Node;
  to: Node;
  look: "" | "taken" | "added" | "removed";
}

// How near a click must be to a line, in screen pixels.
const reach = 10;

// The connections as they are drawn: the present ones, and in a comparison those that are gone.
export function useLines({ workflow, unmoved, comparison, run, view, line }: Editor) {
  const nodes = computed(
    () => new Map([...workflow.value.apps, ...comparison.removed.value].map((node) => [node.instId, node])),
  );

  // Whether the run followed this connection. Both ends may have been reached by other paths.
  const followed = ({ from, outlet, to }: Connection) =>
    run.states.has(to) && wasTaken(nodes.value.get(from)!, outlet, run.states.get(from));

  const byId = ({ apps }: Workflow) => new Map(apps.flatMap(connectionsOf).map((one) => [idOf(one), one]));
  const looks = computed(() => {
    const now = byId(unmoved.value);
    const then = comparison.older.value ? byId(comparison.older.value) : now;
    return [...new Map([...then, ...now])].map(([id, connection]) => {
      const look: Line["look"] = !now.has(id)
        ? "removed"
        : !then.has(id)
          ? "added"
          : followed(connection)
            ? "taken"
            : "";
      return { id, connection, look };
    });
  });

  // Most changes leave most lines as they are.
  const lines = computed<Line[]>((before = []) =>
    looks.value.flatMap(({ id, connection, look }, at) => {
      const [from, to] = [nodes.value.get(connection.from), nodes.value.get(connection.to)];
      if (!from || !to) return [];
      const old = before[at];
      // The route of a line that leads back depends on the nodes in between.
      const stays = old?.id === id && old.from === from && old.to === to && placeOf(to).x > placeOf(from).x + nodeWidth;
      const { path, middle } = stays ? old : routeBetween(from, connection.outlet, to, workflow.value.apps);
      return { id, connection, from, to, look, path, middle };
    }),
  );

  // Used for hit testing. A wide invisible copy of each line would do the same, but double the drawing work.
  const pen = document.createElement("canvas").getContext("2d")!;
  function lineAt(point: Point): Line | undefined {
    pen.lineWidth = (2 * reach) / view.look.value.zoom;
    return lines.value.find(
      ({ from, to, look, path, middle }) =>
        look !== "removed" &&
        isAt(around([boxOf(from), boxOf(to), middle]), point, 60) &&
        pen.isPointInStroke(new Path2D(path), point.x, point.y),
    );
  }

  const selectedLine = computed(() => lines.value.find(({ id, look }) => id === line.value && look !== "removed"));
  return { lines, selectedLine, lineAt };
}
