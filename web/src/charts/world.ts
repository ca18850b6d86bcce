import { loadPart } from "../state/parts";
import type { Topology } from "./topology";

// The outline of a country as the path of an SVG, by its number in ISO 3166. A step is a degree.
export type World = Map<string, string>;

export const width = 360;
const west = -168.3; // between Asia and America, so that no country is cut in two
export const height = 145; // without the Antarctic, which nobody calls from

// Neighbours share their borders: an outline is a list of those, each counted from 0, and ~n for one taken backwards.
function outlines({ arcs, transform, objects }: Topology): World {
  const [[stepX, stepY], [fromX, fromY]] = [transform.scale, transform.translate];
  const borders = arcs.map((arc) => {
    let [x, y] = [0, 0];
    return arc.map(([dx, dy]) => {
      x += dx;
      y += dy;
      const east = (fromX + stepX * x - west + 360) % 360;
      return `${east.toFixed(1)},${(84 - fromY - stepY * y).toFixed(1)}`;
    });
  });
  const ring = (list: number[]) =>
    `M${list.flatMap((at) => (at < 0 ? [...borders[~at]].reverse() : borders[at])).join("L")}Z`;
  const world: World = new Map();
  for (const { id, type, arcs } of objects.countries.geometries) {
    const polygons = type === "Polygon" ? [arcs as number[][]] : (arcs as number[][][]);
    const path = polygons.flat().map(ring).join("");
    if (id && id !== "010") world.set(id, (world.get(id) ?? "") + path);
  }
  return world;
}

export const loadWorld = async (): Promise<World> =>
  outlines((await loadPart(() => import("world-atlas/countries-110m.json"))).default as unknown as Topology);
