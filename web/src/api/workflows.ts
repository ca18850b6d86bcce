import type { Workflow } from "../workflow/document";
import { call } from "./call";
import type { Page, Query } from "./page";

export interface WorkflowRow {
  id: number;
  name: string;
  user: string;
  desc: string;
  enabled: boolean;
  triggerApp: string;
  triggerUrl: string;
  engine: string;
  createAt: string;
  updateAt: string;
}

export interface Version {
  version: number;
  name: string;
  changeSummary: string;
  isCurrent: boolean;
  createdBy: string;
  createAt: string;
}

interface Created {
  id: number;
  enabled: boolean;
  triggerUrl: string;
}

export const listWorkflows = (query: Query) => call<Page<WorkflowRow>>("workflow/list", { body: query });
export const fetchWorkflow = (id: number, project?: string) =>
  call<Workflow>("workflow/get", { body: { id }, project });
export const createWorkflow = (workflow: Workflow) => call<Created>("workflow/create", { body: workflow });
export const modifyWorkflow = (workflow: Workflow) => call("workflow/modify", { body: workflow });
// The server turns the workflow off when it is on, and on when it is off.
export const toggleWorkflow = (id: number) => call("workflow/enabled", { body: { id } });
export const deleteWorkflows = (ids: number[]) => call("workflow/delete", { body: { ids } });
// Starts it by hand, whether it is on or off.
export const runWorkflow = (id: number) => call("workflow/run", { body: { id } });
export const testWorkflow = async (workflow: Workflow) =>
  (await call<{ uid: string }>("workflow/test", { body: workflow })).uid;

export const listVersions = (workflowId: number, { limit, offset }: Pick<Query, "limit" | "offset">) =>
  call<Page<Version>>("workflow/version/list", { body: { workflowId, limit, offset } });
export const newestVersion = async (workflowId: number) =>
  (await listVersions(workflowId, { limit: 1, offset: 0 })).list?.[0]?.version ?? 0;
export const fetchVersion = async (workflowId: number, version: number): Promise<Workflow> =>
  JSON.parse((await call<{ apps: string }>("workflow/version/get", { body: { workflowId, version } })).apps);
export const rollBack = (workflowId: number, version: number) =>
  call<{ newVersion: number }>("workflow/version/rollback", { body: { workflowId, version } });

// The addresses under which other programs call workflows.
export interface ApiRow {
  workflowId: number;
  enabled: boolean;
  name: string;
  module: string;
  function: string;
  method: string;
  path: string;
}

export interface CronRow {
  workflowId: number;
  enabled: boolean;
  name: string;
  cron: string;
  updateAt: string;
}

export const listApis = ({ keyword, limit, offset }: Query, module: string) =>
  call<Page<ApiRow>>("workflow/api_list", { body: { name: keyword, module, limit, offset } });
export const listApiModules = async () =>
  (await call<{ list: string[] | null }>("workflow/api_module_list")).list ?? [];
export const listCrons = ({ keyword, limit, offset }: Query) =>
  call<Page<CronRow>>("workflow/cron_list", { body: { name: keyword, limit, offset } });
