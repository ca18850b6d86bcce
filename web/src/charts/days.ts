import { formatDay, formatNumber } from "../state/formats";

// What bars for single days have in common.
export const daysChart = (dates: string[], colour: (name: string) => string) => ({
  grid: { top: 12, right: 14, bottom: 24, left: 0 },
  tooltip: { trigger: "axis", axisPointer: { type: "shadow" }, valueFormatter: (n: number) => formatNumber(n) },
  xAxis: {
    data: dates.map(formatDay),
    axisTick: { show: false },
    axisLabel: { color: colour("ink-soft") },
    axisLine: { lineStyle: { color: colour("line-strong") } },
  },
  yAxis: {
    type: "value",
    minInterval: 1,
    axisLabel: { color: colour("ink-soft"), formatter: (n: number) => formatNumber(n, { notation: "compact" }) },
    splitLine: { lineStyle: { color: colour("line") } },
  },
});
