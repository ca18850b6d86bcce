import type { ProjectTitle } from "../accounts/projects";
import { call, read } from "../call";
import type { Page, Query } from "../page";
import type { Versioned } from "../versions";
import type { Asking } from "../accounts/asking";

// A form that people have designed. Its document travels as text: workflow/forms/formData.ts.
export interface Form extends Versioned {
  uid: string;
  name: string;
  jsonStr: string;
  updateAt: string;
  project: ProjectTitle;
}

export interface FormRow {
  uid: string;
  name: string;
  updateAt: string;
}

// What a workflow waits for from one of its people.
export interface TaskRow extends Asking {
  id: number;
  name: string; // of the node
  formName?: string;
  url: string;
  createAt: string;
  UpdateAt: string;
}

export interface Task extends Asking {
  submitter: string;
  name: string;
  formName?: string;
  // "todo", "done", or "stop" when its run was stopped.
  status: string;
  jsonStr: string;
  submitData: Record<string, unknown> | null;
  createAt: string;
  updateAt: string;
}

export interface TaskAddress {
  executionUid: string;
  instId: string;
  opId: number;
}

// The node that a form begins a workflow with.
export interface StartAddress {
  uid: string;
  workflowId: number;
  instId: string;
}

export const listForms = (query: Query) => read<Page<FormRow>>("form/list", { body: query });
export const fetchForm = (form: { uid: string } & Partial<StartAddress>, project?: string) =>
  read<Form>("form/get", { body: form, project });
type Design = Pick<Form, "name" | "jsonStr">;
export const formThings = {
  fetch: (uid: string) => fetchForm({ uid }),
  change: (uid: string, form: Design & { version: string }) =>
    call<Versioned>("form/update", { body: { ...form, uid } }),
  create: async (form: Design) => (await call<{ uid: string }>("form/add", { body: form })).uid,
  search: async ({ name }: Design) =>
    ((await listForms({ keyword: name, limit: 10, offset: 0 })).list ?? []).map(({ uid }) => uid),
};
export const deleteForm = (uid: string) => call("form/delete", { body: { uid } });
// The workflows of the project that use the form.
export const fetchFormUses = async (uid: string) =>
  (await read<{ list: { id: number; name: string }[] | null }>("form/related_workflows", { body: { uid } })).list ?? [];

// Starts the workflow, and returns the uid of the run.
export const startByForm = async (start: StartAddress, submitData: object) =>
  (await call<{ executionUid: string }>("form/submit", { body: { ...start, submitData } })).executionUid;

// Those of the signed-in person, in all projects: "todo", "done", or all for "".
export const listTasks = (query: Query, status: string) =>
  read<Page<TaskRow>>("form/list_inst", { body: { ...query, status } });
export const fetchTask = (task: TaskAddress) => read<Task>("form/inst", { body: task });
export const answerTask = (task: TaskAddress, submitData: object) =>
  call("form/submit", { body: { ...task, submitData } });
