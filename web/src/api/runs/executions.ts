import { call, read } from "../call";
import type { Page, Query } from "../page";
import type { Parameters, Workflow } from "../workflows/document";

// A run of a list: the members of `ListedExecution` in src/runs/records/execution.h, and what the server adds for the
// page. The latest runs on "fast" have no executor.
export interface ExecutionRow {
  workflowId: number;
  uid: string;
  name: string;
  status: string;
  startAt: string;
  endAt: string;
  cost: string;
  executor?: string;
  engine: string;
  mode: string;
  // How many agents have worked in it.
  agentTraceCount: number;
  // The run that it does again, and the latest that does it again, if there are any.
  repeats?: string;
  repeatedBy?: string;
}

// The workflow as it ran, with each node's input and output.
export interface Execution extends Workflow {
  startAt: string;
  endAt: string;
  // Why it failed, where no node is to blame.
  failure?: string;
  // It was stopped, since the person whom it asked in a chat has begun something else.
  turnedAway?: boolean;
}

export interface ExecutionQuery extends Query {
  workflowId: number;
  status: string[];
  // The range of start times, by the server's clock: "2026-01-31 18:00:00".
  startAt?: string;
  endAt?: string;
  // The range of end times.
  endedFrom?: string;
  endedTo?: string;
}

export interface Result {
  status: string;
  output: string;
}

// A run that was told to stop goes on until the last of its nodes has ended, as after a "Stop" node. The other two are
// marks that programs set, and change nothing.
const alsoRunning = ["stopping", "pause", "resume"];

interface Executions extends Page<ExecutionRow> {
  // Whether older ones than those of this week and the last are left out.
  latestWeeksOnly?: boolean;
}

// Those that are "doing" are all that run.
export const listExecutions = (query: ExecutionQuery) =>
  read<Executions>("execution/list", {
    body: { ...query, moreStatus: query.status[0] === "doing" ? alsoRunning : [] },
  });
export const countOpenExecutions = async (workflowId: number) =>
  (
    await read<Executions>("execution/list", {
      body: { workflowId, limit: 1, status: ["todo"], moreStatus: ["doing", ...alsoRunning] },
    })
  ).total;
export const countExecutions = async (status: string, workflowId = 0) =>
  (await listExecutions({ keyword: "", limit: 1, offset: 0, workflowId, status: [status] })).total;
// The latest runs of the engine "fast", which keeps them in memory.
export const listFastExecutions = (query: ExecutionQuery) => read<Executions>("execution/fast_list", { body: query });

// Of what the nodes gave, only the latest comes along, and nothing that is very large. Places in their lists of outputs
// are empty where `fetchOutput` has to ask for the rest, and `fetchInput` gives what is long in the settings.
export async function fetchExecution(uid: string, project?: string): Promise<Execution> {
  const run = await read<Execution>("execution/get", { body: { uid, latest: true }, project });
  for (const { runtime, shortened } of run.apps) {
    if (!runtime) continue;
    if (runtime.earlier) runtime.output = Array<unknown>(runtime.earlier).concat(runtime.output);
    if (runtime.earlier || shortened) Object.assign(runtime, { uid, shortened });
  }
  return run;
}
export const fetchInput = (uid: string, instId: string) =>
  read<{ settings: Parameters; input?: Parameters }>("execution/input", { body: { uid, instId } });
export const fetchOutput = async (uid: string, instId: string, pass: number) =>
  (await read<{ output: unknown }>("execution/output", { body: { uid, instId, pass } })).output;

export const fetchResult = (uid: string) => read<Result>("execution/result", { body: { uid } });
// All that are open.
export const stopExecutionsOf = (workflowId: number) => call("execution/stop", { body: { workflowId } });
export const stopExecution = (uid: string) => call("execution/stop", { body: { uid } });

// A node that has done something besides computing.
export interface WorkedNode {
  instId: string;
  name: string;
  failed: boolean;
}

export const fetchRepetition = (uid: string) =>
  read<{ repeats: string; repeatedBy: string; worked: WorkedNode[] }>("execution/repetition", { body: { uid } });
// However often a request with the same key arrives, it starts one run. So it may be sent again.
export const retryExecution = async (uid: string, key: string) =>
  (await read<{ uid: string }>("execution/retry", { body: { uid, key } })).uid;

// The runs of a project that have ended are deleted after so many days, if "enabled".
export interface Retention {
  enabled: boolean;
  days: string;
}

export const fetchRetention = () => read<Retention>("user/get_log_config");
export const storeRetention = (retention: Retention) => call("user/set_log_config", { body: retention });
// Those that have ended, in all projects.
export const deleteAllExecutions = () => call("execution/delete_all");

export const isOpen = (status: string): boolean => !["done", "error", "stop"].includes(status);

export const isTest = ({ mode }: { mode: string }): boolean => mode === "test";

// The server writes a time that was never set as the year 1.
export const isSet = (time: string): boolean => Date.parse(time) > 0;

// In milliseconds. A run that was stopped before it began took none.
export const timeTaken = ({ startAt, endAt }: { startAt: string; endAt: string }): number =>
  isSet(startAt) ? Math.max(0, Date.parse(endAt) - Date.parse(startAt)) : 0;
