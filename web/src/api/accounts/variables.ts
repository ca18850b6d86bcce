import { ApiError, call, read } from "../call";
import { fetchAll, type Page, type Query } from "../page";
import type { Versioned } from "../versions";

// A variable that one workflow declares. Each run has a value of its own.
export interface WorkflowVariable {
  variableKey: string;
  variableType: string;
  variableValue: string;
}

// A variable that all workflows of a project read.
export interface ProjectVariable extends Versioned {
  key: string;
  type: string;
  value: string;
  updateAt: string;
}

export const variableTypes = ["string", "number", "boolean"];

export const listWorkflowVariables = async (workflowId: number) =>
  (
    await read<{ list: WorkflowVariable[] | null }>("local_variable/list", {
      body: { workflowId, executionUid: "" },
    })
  ).list ?? [];
// What a run holds in the variables that its nodes have set.
export const listRunVariables = async (executionUid: string) =>
  (
    await read<{ list: (WorkflowVariable & { runtimeValue: string })[] | null }>("local_variable/list", {
      body: { workflowId: 0, executionUid },
    })
  ).list ?? [];
export const createWorkflowVariable = (workflowId: number, key: string, type: string, value: string) =>
  call("local_variable/create", { body: { workflowId, key, type, value } });
export const deleteWorkflowVariable = (workflowId: number, key: string) =>
  call("local_variable/delete", { body: { workflowId, keys: [key] } });

export const listProjectVariables = (query: Query) => read<Page<ProjectVariable>>("env_variable/list", { body: query });
export const createProjectVariable = (key: string, type: string, value: string) =>
  call("env_variable/create", { body: { key, type, value } });
async function fetchProjectVariable(wanted: string): Promise<ProjectVariable> {
  const found = (await fetchAll(listProjectVariables)).find(({ key }) => key === wanted);
  if (!found) throw new ApiError("requestError.notExist", "");
  return found;
}
type Value = Pick<ProjectVariable, "key" | "type" | "value">;
export const variableThings = {
  fetch: fetchProjectVariable,
  change: (_: string, { key, value, version }: Value & { version: string }) =>
    call<Versioned>("env_variable/modify", { body: { key, value, version } }),
  create: async ({ key, type, value }: Value) => {
    await createProjectVariable(key, type, value);
    return key;
  },
};
export const deleteProjectVariable = (key: string) => call("env_variable/delete", { body: { keys: [key] } });
