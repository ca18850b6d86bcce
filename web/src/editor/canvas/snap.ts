import { distance, plus, type Box, type Point } from "../../workflow/drawing/geometry";

// The snap distance, in screen pixels.
const reach = 6;

// The offset of a box that is being dragged, corrected so that its left and top edges align with boxes nearby, and the
// guide lines that show with which.
export function snap(box: Box, way: Point, others: Box[], zoom: number): { by: Point; guides: Box[] } {
  const by = { x: Math.round(way.x), y: Math.round(way.y) };
  const place = plus(box, by);
  const [left, top] = (["x", "y"] as const).map((axis) =>
    others
      .filter((other) => Math.abs(other[axis] - place[axis]) * zoom <= reach)
      .sort((one, other) => distance(one, place) - distance(other, place))
      .at(0),
  );
  if (left) by.x = left.x - box.x;
  if (top) by.y = top.y - box.y;
  const { x, y } = plus(box, by);
  const guides: Box[] = [];
  if (left) guides.push({ x, y: Math.min(y, left.y), width: 0, height: Math.abs(y - left.y) + box.height });
  if (top) guides.push({ x: Math.min(x, top.x), y, width: Math.abs(x - top.x) + box.width, height: 0 });
  return { by, guides };
}
