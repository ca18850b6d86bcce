import type { Column, ColumnType, Row } from "../api/workspace/dataTables";

const letter = 8.2;
const padding = 26;
// Its icon, the mark of a unique one, and its menu.
const headingParts = 86;

const range: Record<ColumnType, [least: number, most: number]> = {
  string: [130, 340],
  number: [120, 200],
  boolean: [120, 160],
  datetime: [216, 240],
};

// How wide the columns are, in pixels: wide enough for their names and most of what stands in them.
export function widthsOf(columns: Column[], rows: Row[]): number[] {
  return columns.map(({ name, type, unique }) => {
    const lengths = rows.map(({ cells }) => cells[name]?.length ?? 0).sort((one, other) => one - other);
    const usual = (lengths[Math.floor(lengths.length * 0.9)] ?? 0) * letter + padding;
    const heading = name.length * letter + headingParts + (unique ? 66 : 0);
    const [least, most] = range[type];
    return Math.round(Math.max(least, Math.min(most, Math.max(usual, heading))));
  });
}
