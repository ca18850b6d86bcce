import { computed, onScopeDispose, shallowRef } from "vue";
import { isMotionReduced } from "../../state/motion";
import { middleOf, minus, type Box, type Point } from "../../workflow/drawing/geometry";

// A point of the graph is at `point * zoom + {x, y}` in the frame.
export interface Look extends Point {
  zoom: number;
}

const zoomRange = { min: 0.05, max: 1.6 };
// Below this zoom the labels of the nodes are illegible.
export const readable = 0.45;
// What the tools at the edges of the frame cover.
const margin = { x: 32, y: 64 };

// The part of the graph that is seen.
export function useView() {
  const look = shallowRef<Look>({ x: 0, y: 0, zoom: 1 });
  const size = shallowRef({ width: 0, height: 0 });
  let gliding = 0;

  const toGraph = (point: Point): Point => {
    const { x, y } = minus(point, look.value);
    return { x: x / look.value.zoom, y: y / look.value.zoom };
  };
  const toFrame = ({ x, y }: Point): Point => ({
    x: x * look.value.zoom + look.value.x,
    y: y * look.value.zoom + look.value.y,
  });
  const seen = computed<Box>(() => ({
    ...toGraph({ x: 0, y: 0 }),
    width: size.value.width / look.value.zoom,
    height: size.value.height / look.value.zoom,
  }));
  const frameMiddle = () => middleOf({ x: 0, y: 0, ...size.value });

  function jump(to: Look) {
    cancelAnimationFrame(gliding);
    look.value = to;
  }

  function glide(to: Look) {
    if (isMotionReduced()) return jump(to);
    const from = look.value;
    const begun = performance.now();
    const step = () => {
      const rest = Math.max(0, 1 - (performance.now() - begun) / 200) ** 3;
      const now = (key: keyof Look) => to[key] + (from[key] - to[key]) * rest;
      jump({ x: now("x"), y: now("y"), zoom: now("zoom") });
      if (rest > 0) gliding = requestAnimationFrame(step);
    };
    step();
  }

  // The view in which a point of the graph is at a point of the frame.
  function pinned(point: Point, at: Point, wanted: number): Look {
    const zoom = Math.min(zoomRange.max, Math.max(zoomRange.min, wanted));
    return { x: at.x - point.x * zoom, y: at.y - point.y * zoom, zoom };
  }

  const pan = (by: Point) => jump({ ...look.value, x: look.value.x + by.x, y: look.value.y + by.y });
  const zoomBy = (factor: number, at = frameMiddle()) => jump(pinned(toGraph(at), at, look.value.zoom * factor));
  const centre = (point: Point) => jump(pinned(point, frameMiddle(), look.value.zoom));

  function fitting(box: Box): Look {
    const { width, height } = size.value;
    const zoom = Math.min(1, (width - 2 * margin.x) / box.width, Math.max(40, height - 2 * margin.y) / box.height);
    return pinned(middleOf(box), frameMiddle(), zoom);
  }

  const fit = (box: Box) => glide(fitting(box));
  const isReadable = (box: Box) => fitting(box).zoom >= readable;

  const hasRoomFor = (box: Box) => fitting(box).zoom >= look.value.zoom;

  // Shows the whole graph or, where that would be too small to read, its beginning.
  function open(all: Box, first: Box) {
    const beginning = (zoom: number) =>
      pinned({ x: first.x, y: middleOf(first).y }, { x: margin.x, y: frameMiddle().y }, zoom);
    if (all.width <= first.width && all.height <= first.height) jump(beginning(1));
    else jump(isReadable(all) ? fitting(all) : beginning(0.7));
  }

  // Where a part of the frame's width or height begins that is at `place` now.
  type Way = (place: number, length: number, room: number, edge: number) => number;

  function moveTo(box: Box, way: Way) {
    const { zoom } = look.value;
    const corner = toFrame(box);
    const x = way(corner.x, box.width * zoom, size.value.width, margin.x) - corner.x;
    const y = way(corner.y, box.height * zoom, size.value.height, margin.y) - corner.y;
    if (x || y) glide({ x: look.value.x + x, y: look.value.y + y, zoom });
  }

  // What is larger than the room fills it.
  const into: Way = (place, length, room, edge) => {
    const ends = [edge, room - edge - length];
    return Math.min(Math.max(place, Math.min(...ends)), Math.max(...ends));
  };

  // Moves no further than needed to see the box, or the middle of a larger one.
  const reveal = (box: Box) =>
    moveTo(box, (place, length, room, edge) =>
      length > room - 2 * edge ? (room - length) / 2 : into(place, length, room, edge),
    );

  // Leaves no room empty beside a box of which a part is out of view.
  const fill = (box: Box) => moveTo(box, into);

  onScopeDispose(() => cancelAnimationFrame(gliding));
  const middle = () => middleOf(seen.value);
  return {
    look,
    size,
    seen,
    middle,
    toGraph,
    toFrame,
    pan,
    zoomBy,
    centre,
    fit,
    isReadable,
    hasRoomFor,
    open,
    reveal,
    fill,
  };
}

export type View = ReturnType<typeof useView>;
