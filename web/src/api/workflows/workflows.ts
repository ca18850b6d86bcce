import { call, read } from "../call";
import type { Page, Query } from "../page";
import type { Workflow } from "./document";

export interface WorkflowRow {
  id: number;
  name: string;
  user: string;
  desc: string;
  enabled: boolean;
  triggerApp: string;
  triggerToken: string;
  triggerUrl: string;
  engine: string;
  // Why its start fails at the moment, though it is on.
  problem: string;
  createAt: string;
  updateAt: string;
}

export interface Version {
  version: number;
  name: string;
  changeSummary: string;
  // What the summary says when the server has written it.
  isFirst?: boolean;
  rolledBackTo?: number;
  isCurrent: boolean;
  createdBy: string;
  createAt: string;
}

interface Created {
  id: number;
  enabled: boolean;
  triggerUrl: string;
}

interface WorkflowQuery extends Query {
  triggerApps?: string[];
  // 1: only those that are on, 0: off.
  enabled?: number;
}

export const listWorkflows = (query: WorkflowQuery) => read<Page<WorkflowRow>>("workflow/list", { body: query });
// Those that start in one of these ways, or all when none is named.
export const listWorkflowNames = async (triggerApps: string[] = []) =>
  (await read<{ list: { value: number; label: string }[] }>("workflow/total_list", { body: { triggerApps } })).list;
// As the server's clock shows it, with its distance from UTC; "" for a workflow that has no schedule or is off.
export const fetchNextStart = async (id: number) =>
  (await read<{ nextStart: string }>(`workflow/start_problem/${id}`, { method: "GET" })).nextStart;
export const fetchStartProblem = async (id: number) =>
  (await call<{ problem: string }>(`workflow/start_problem/${id}`, { method: "GET" })).problem;
export const fetchWorkflow = (id: number, project?: string) =>
  call<Workflow>("workflow/get", { body: { id }, project });
export const createWorkflow = (workflow: Workflow) => call<Created>("workflow/create", { body: workflow });
// "patient": it has code that the server compiles before it answers.
export const modifyWorkflow = (workflow: Workflow, patient: boolean) =>
  call("workflow/modify", { body: workflow, patient });
// The server can only toggle the state, and somebody else may have done so since we last read it.
export async function turnWorkflow(id: number, on: boolean) {
  if ((await fetchWorkflow(id)).enabled !== on) await call("workflow/enabled", { body: { id } });
}
export const deleteWorkflows = (ids: number[]) => call("workflow/delete", { body: { ids } });
// Starts it by hand, whether it is on or off.
export const runWorkflow = (id: number) => call("workflow/run", { body: { id } });
export const testWorkflow = async (workflow: Workflow) =>
  (await call<{ uid: string }>("workflow/test", { body: workflow })).uid;

// What a Go function has returned, and what it has printed.
export interface GoPluginTrial {
  output: string;
  log: string;
}
// The server also wants to know where the code stands.
export const tryGoPlugin = (workflowId: number, nodeId: string, code: string) =>
  call<GoPluginTrial>("workflow/debug_go_plugin", { body: { workflowId, nodeId, code }, patient: true });

export const listVersions = (
  workflowId: number,
  { limit, offset }: Pick<Query, "limit" | "offset">,
  project?: string,
) => call<Page<Version>>("workflow/version/list", { body: { workflowId, limit, offset }, project });
export const newestVersion = async (workflowId: number, project?: string) =>
  (await listVersions(workflowId, { limit: 1, offset: 0 }, project)).list?.[0]?.version ?? 0;
export const fetchVersion = async (workflowId: number, version: number): Promise<Workflow> =>
  JSON.parse((await call<{ apps: string }>("workflow/version/get", { body: { workflowId, version } })).apps);
export const rollBack = (workflowId: number, version: number) =>
  call<{ newVersion: number }>("workflow/version/rollback", { body: { workflowId, version } });
