import { call } from "./call";

export interface Overview {
  running: number;
  completed: number;
  error: number;
  pending: number;
  totalExecutions: number;
  todayExecutions: number;
  successRate: number;
  avgDuration: number;
  maxDuration: number;
}

export interface Days {
  dates: string[];
  doneCounts: number[];
  errorCounts: number[];
  totalDone: number;
  totalError: number;
}

export const fetchOverview = () => call<Overview>("workflow/run_overview");

// The runs that ended on the last `dateRange` days, seven for "": of one workflow, or of all for 0.
export async function fetchDays(workflowId: number, dateRange: string): Promise<Days> {
  const route = workflowId ? "workflow/daily_exec_count" : "workflow/daily_total_exec_count";
  const { dates, doneCounts, errorCounts, totalDone, totalError } = await call<Days>(route, {
    body: { workflowId, dateRange },
  });
  // The server gives one day more, since it doesn't count today.
  return {
    dates: dates.slice(1),
    doneCounts: doneCounts.slice(1),
    errorCounts: errorCounts.slice(1),
    totalDone: totalDone - (doneCounts[0] ?? 0),
    totalError: totalError - (errorCounts[0] ?? 0),
  };
}

// How long each node takes on average, in milliseconds, by its id.
export const fetchCosts = async (workflowId: number) =>
  (await call<{ nodeIdToCost: Record<string, number> }>("workflow/running_appinst_count", { body: { workflowId } }))
    .nodeIdToCost;
