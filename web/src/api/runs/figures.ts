import { read } from "../call";
import { countExecutions } from "./executions";

// How many runs have this status.
export interface StatusCount {
  status: string;
  count: number;
}

// The stored runs of the project, or of one workflow. What each figure counts is decided in src/runs/history/run_counts.h.
export interface Overview {
  total: number;
  today: number;
  byStatus: StatusCount[];
  // Missing while there is nothing to tell them from.
  successRate?: number; // 1 when none has failed
  averageTime?: number; // in milliseconds, 0 for less than a tenth of a second
}

export async function fetchOverview(workflowId: number): Promise<Overview> {
  interface Answer {
    completed: number;
    error: number;
    pending: number;
    totalExecutions: number;
    todayExecutions: number;
    successRate: number;
    avgDuration: number;
  }
  const [answer, stopped, running] = await Promise.all([
    read<Answer>("workflow/run_overview", { body: { workflowId } }),
    // The answer doesn't have these two, so they are as long as their lists.
    countExecutions("stop", workflowId),
    countExecutions("doing", workflowId),
  ]);
  const { completed, error } = answer;
  return {
    total: answer.totalExecutions,
    today: answer.todayExecutions,
    byStatus: [
      { status: "done", count: completed },
      { status: "error", count: error },
      { status: "stop", count: stopped },
      { status: "doing", count: running },
      { status: "todo", count: answer.pending },
    ],
    successRate: completed + error > 0 ? answer.successRate / 100 : undefined,
    averageTime: completed > 0 ? Math.round(1000 * answer.avgDuration) : undefined,
  };
}

// The last so many days of the server's calendar, seven for "". Asked for a number of days, the server adds today to
// them, so everything that pages show of the last days asks for their dates.
export async function lastDays(count: string) {
  const { dates } = await read<{ dates: string[] }>("workflow/daily_total_exec_count", { body: { dateRange: count } });
  return { startAt: dates[1], endAt: dates.at(-1), dateRange: "dates" };
}

// The runs that ended on each of some days.
export interface Days {
  dates: string[];
  total: number;
  byStatus: (StatusCount & { byDay: number[] })[];
}

// Of one workflow, or of all for 0.
export async function fetchDays(workflowId: number, count: string): Promise<Days> {
  interface Answer {
    dates: string[];
    doneCounts: number[];
    errorCounts: number[];
    totalDone: number;
    totalError: number;
  }
  const { dates, doneCounts, errorCounts, totalDone, totalError } = await read<Answer>(
    workflowId ? "workflow/daily_exec_count" : "workflow/daily_total_exec_count",
    { body: { workflowId, ...(await lastDays(count)) } },
  );
  return {
    dates,
    total: totalDone + totalError,
    byStatus: [
      { status: "done", count: totalDone, byDay: doneCounts },
      { status: "error", count: totalError, byDay: errorCounts },
    ],
  };
}

// From which countries a workflow was called, the most frequent first.
export interface Callers {
  countries: { name: string; count: number; code: string; number: string }[];
  notice: string;
  workflowId: number;
  updateAt: string;
}

// On the last days: of one workflow, or of the newest that can be called for 0.
export async function fetchCallers(workflowId: number, count: string): Promise<Callers> {
  type Answer = Omit<Callers, "countries"> & { list: { name: string; value: number; code: string; number: string }[] };
  const { list, ...callers } = await read<Answer>("workflow/geo_country_count", {
    body: { workflowId, ...(await lastDays(count)) },
  });
  const countries = list
    .filter(({ value }) => value > 0)
    .map(({ value, ...country }) => ({ ...country, count: value }))
    .sort((a, b) => b.count - a.count);
  return { ...callers, countries };
}

// How long a node takes on average, in milliseconds, and as a share of what the slowest takes.
export interface Heat {
  cost: number;
  share: number;
  running: number; // how many runs are at it now
}

// Of the nodes that have taken any time or run now, by their id.
export async function fetchHeat(workflowId: number): Promise<Map<string, Heat>> {
  interface Answer {
    nodeIdToCost: Record<string, number>;
    nodeIdToDoingCnt: Record<string, number>;
  }
  const answer = await read<Answer>("workflow/running_appinst_count", { body: { workflowId } });
  const highest = Math.max(1, ...Object.values(answer.nodeIdToCost));
  return new Map(
    Object.entries(answer.nodeIdToCost)
      .map(([id, cost]) => ({ id, cost, share: cost / highest, running: answer.nodeIdToDoingCnt[id] ?? 0 }))
      .filter(({ cost, running }) => cost > 0 || running > 0)
      .map(({ id, ...heat }) => [id, heat]),
  );
}

// What a node has done in the stored runs; its times in milliseconds.
export interface NodeFigures {
  byStatus: StatusCount[];
  shortest: number;
  longest: number;
}

export async function fetchNodeFigures(workflowId: number, nodeId: string): Promise<NodeFigures> {
  const body = { workflowId, nodeId };
  const [counts, times] = await Promise.all([
    read<{ finished: number; running: number; error: number }>("workflow/appinst_status_info", { body }),
    read<{ min: number; max: number }>("workflow/appinst_cost_info", { body }),
  ]);
  return {
    byStatus: [
      { status: "done", count: counts.finished },
      { status: "error", count: counts.error },
      { status: "doing", count: counts.running },
    ],
    shortest: times.min,
    longest: times.max,
  };
}
