import { read } from "../call";

// A node of "source" calls "target".
export interface Call<Id> {
  source: Id;
  target: Id;
  nodeName: string;
}

export interface WorkflowCalls {
  nodes: { workflowId: number; name: string; enabled: boolean; inCycle: boolean }[];
  edges: Call<number>[];
}

export interface RunCalls {
  nodes: { executionUid: string; workflowName: string; status: string; isCurrent: boolean }[];
  edges: Call<string>[];
}

export const fetchWorkflowCalls = () => read<WorkflowCalls>("workflow/relation_graph", { method: "GET" });
// The run, those that led to it and those that it started.
export const fetchRunCalls = (uid: string) =>
  read<RunCalls>(`workflow/execution_relation?execution_uid=${encodeURIComponent(uid)}`, { method: "GET" });
