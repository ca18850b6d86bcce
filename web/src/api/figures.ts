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

// The runs that ended today and on so many days before, seven for "": of one workflow, or of all for 0.
export const fetchDays = (workflowId: number, dateRange: string) =>
  call<Days>(workflowId ? "workflow/daily_exec_count" : "workflow/daily_total_exec_count", {
    body: { workflowId, dateRange },
  });

// How long each node takes on average, in milliseconds, by its id.
export const fetchCosts = async (workflowId: number) =>
  (await call<{ nodeIdToCost: Record<string, number> }>("workflow/running_appinst_count", { body: { workflowId } }))
    .nodeIdToCost;
