import type { StatusCount } from "../../api/runs/figures";
import { statusName } from "../../workflow/words";

const colours: Record<string, string> = {
  done: "good",
  error: "danger",
  stop: "spark",
  doing: "brand",
  todo: "line-strong",
};

// The runs with one status as part of a chart, with the way to their list.
export const shareOf = ({ status, count }: StatusCount, filters: Record<string, string> = {}) => ({
  name: statusName(status),
  count,
  colour: colours[status] ?? "ink-faint",
  to: listOf({ status, ...filters }),
});

export const listOf = (filters: Record<string, string>) => `/execution_list?${new URLSearchParams(filters)}`;
