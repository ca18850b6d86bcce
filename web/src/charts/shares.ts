import { formatNumber } from "../state/language";

export interface Share {
  name: string;
  count: number;
  colour: string; // its name in the styles
}

// A ring with a piece for each share that is there.
export const ringOf = (shares: Share[]) => (colour: (name: string) => string) => ({
  tooltip: { trigger: "item", valueFormatter: (count: number) => formatNumber(count) },
  series: {
    type: "pie",
    radius: ["60%", "92%"],
    minAngle: 4,
    cursor: "default",
    label: { show: false },
    itemStyle: { borderColor: colour("surface"), borderWidth: 2 },
    data: shares
      .filter(({ count }) => count > 0)
      .map(({ name, count, colour: own }) => ({ name, value: count, itemStyle: { color: colour(own) } })),
  },
});
