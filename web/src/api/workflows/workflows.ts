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
  // It is on, but its schedule is paused.
  paused: boolean;
  // It is on, but a cluster doesn't run its script.
  notInCluster: boolean;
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

// The stored version from which a document comes. A restored server gives the same numbers again, but not the same digests.
export interface Origin {
  version: number;
  digest?: string;
}

// What a page shows of a workflow: its version, and whether it is on. A change is refused if either is another one by now.
export interface Seen extends Origin {
  enabled: boolean;
}

interface Created {
  id: number;
  currentDigest: string;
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
export const fetchStartProblem = (id: number) =>
  read<{ problem: string; notInCluster: boolean }>(`workflow/start_problem/${id}`, { method: "GET" });
// The version counts how often it was saved.
export const fetchWorkflow = (id: number, project?: string) =>
  read<Workflow & { currentVersion: number; currentDigest?: string }>("workflow/get", { body: { id }, project });
export const createWorkflow = (workflow: Workflow) => call<Created>("workflow/create", { body: workflow });
// Tools that a workflow offers no longer, or under another name, with the agents that had chosen them.
export type LostTools = { name: string; agents: string[] }[];
interface Saved {
  currentVersion: number;
  currentDigest: string;
  enabled: boolean;
  lostTools?: LostTools;
}
// Replaces only what the person has seen, and leaves the workflow on or off as it is. "patient": it has code that the
// server compiles before it answers.
export const modifyWorkflow = (workflow: Workflow, { version, digest, enabled: wasEnabled }: Seen, patient: boolean) =>
  call<Saved>("workflow/modify", {
    body: { ...workflow, version, digest, wasEnabled },
    patient,
  });
// With a version, it is refused if a newer one is stored.
export const turnWorkflow = (id: number, on: boolean, version?: number, digest?: string) =>
  call("workflow/enabled", { body: { id, enabled: on, version, digest } });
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

export const listVersions = (workflowId: number, { limit, offset }: Pick<Query, "limit" | "offset">) =>
  read<Page<Version>>("workflow/version/list", { body: { workflowId, limit, offset } });
const getVersion = (workflowId: number, version: number) =>
  read<{ apps: string; md5: string }>("workflow/version/get", { body: { workflowId, version } });
export const fetchVersion = async (workflowId: number, version: number): Promise<Workflow> =>
  JSON.parse((await getVersion(workflowId, version)).apps);
// Undefined when another version has its number by now.
export async function fetchOrigin(workflowId: number, { version, digest }: Origin): Promise<Workflow | undefined> {
  const { apps, md5 } = await getVersion(workflowId, version);
  return !digest || md5 === digest ? JSON.parse(apps) : undefined;
}
export const rollBack = (workflowId: number, version: number, seen: Seen) =>
  call<{ newVersion: number; lostTools?: LostTools }>("workflow/version/rollback", {
    body: {
      workflowId,
      version,
      currentVersion: seen.version,
      currentDigest: seen.digest,
      wasEnabled: seen.enabled,
    },
  });
