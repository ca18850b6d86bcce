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
  trendDates: string[];
  trendDone: number[];
  trendError: number[];
  recentErrors: { workflowName: string; execTime: string; duration: number }[];
}

export const fetchOverview = (trendRange: string) => call<Overview>("workflow/run_overview", { body: { trendRange } });

// How long each node takes on average, in milliseconds, by its id.
export const fetchCosts = async (workflowId: number) =>
  (await call<{ nodeIdToCost: Record<string, number> }>("workflow/running_appinst_count", { body: { workflowId } }))
    .nodeIdToCost;
