import { ownTimeZone } from "../../state/formats";
import { call, read, type PageText } from "../call";
import type { Page, Query } from "../page";
import { starting } from "../unclearStart";
import type { Versioned } from "../versions";
import { withAgentNames } from "./agentNames";

// When a task is due. Times are those of the server's clock, "2030-01-02 08:00:00"; "" stands for none.
export interface Schedule {
  scheduleType: "once" | "interval" | "daily" | "weekly" | "monthly";
  runAt: string;
  intervalSeconds: number;
  dayTime: string;
  weekdays: number[]; // 1 is Monday
  monthDays: number[]; // -1 is the last day
  startAt: string;
  endAt: string;
}

// What an agent does for a person at certain times.
export interface ScheduledTask extends Schedule {
  uid: string;
  name: string;
  description: string;
  agentUid: string;
  agentName: string;
  taskPrompt: string;
  scheduleText: string;
  enabled: boolean;
  finished: boolean;
  nextStart: string; // the moment; "" when there is none to come
  lastStatus: RunStatus | "";
  lastError: string;
  lastText?: PageText; // the same for this page's reader
  lastSessionUid: string;
}

export type TaskRequest = Schedule & Pick<ScheduledTask, "name" | "description" | "agentUid" | "taskPrompt">;

export type RunStatus = "running" | "success" | "failed" | "skipped";
export interface TaskRun {
  uid: string;
  triggerType: "schedule" | "manual";
  status: RunStatus;
  sessionUid: string;
  startedAt: string;
  finishedAt: string | null;
  durationMs: number;
  error: string;
  text?: PageText; // the same for this page's reader
}

const path = "agent/scheduled-tasks";
const get = <Answer>(rest: string, project?: string) => read<Answer>(path + rest, { method: "GET", project });
const put = (rest: string, body: object) => call<ScheduledTask & Versioned>(path + rest, { method: "PUT", body });
// By this person's clock its runs know which day it is.
const withZone = (task: TaskRequest) => ({ ...task, timeZone: ownTimeZone() });
const pageQuery = ({ limit, offset }: Query) => `page=${offset / limit + 1}&pageSize=${limit}`;

export const listScheduledTasks = async (query: Query, status: string) => {
  const wanted = `?${pageQuery(query)}&status=${status}&keyword=${encodeURIComponent(query.keyword)}`;
  return withAgentNames(await get<Page<ScheduledTask>>(wanted));
};
// What its kind of schedule doesn't use has a sensible beginning for the others.
export const fetchScheduledTask = async (uid: string, project?: string) => {
  const task = await get<ScheduledTask & Versioned>(`/${uid}`, project);
  return { ...task, dayTime: task.dayTime || "08:00", intervalSeconds: task.intervalSeconds || 3600 };
};
export const taskThings = {
  fetch: (uid: string) => fetchScheduledTask(uid),
  change: (uid: string, task: TaskRequest & { version: string }) => put(`/${uid}`, withZone(task)),
  create: async (task: TaskRequest) => (await call<ScheduledTask>(path, { body: withZone(task) })).uid,
  search: async ({ name }: TaskRequest) =>
    ((await listScheduledTasks({ keyword: name, limit: 10, offset: 0 }, "")).list ?? []).map(({ uid }) => uid),
  together: [
    "scheduleType",
    "runAt",
    "intervalSeconds",
    "dayTime",
    "weekdays",
    "monthDays",
    "startAt",
    "endAt",
  ] satisfies (keyof Schedule)[],
  marks: ["name", "agentUid", "taskPrompt", "scheduleType"] satisfies (keyof TaskRequest)[],
};
export const enableScheduledTask = (uid: string, enabled: boolean) => put(`/${uid}/enable`, { enabled });
export const deleteScheduledTask = (uid: string) => call(`${path}/${uid}`, { method: "DELETE" });
export const runScheduledTask = (uid: string) => starting(call<{ sessionUid: string }>(`${path}/${uid}/run`));
export const listTaskRuns = (uid: string, query: Query) => get<Page<TaskRun>>(`/${uid}/runs?${pageQuery(query)}`);
// With the task that shall get this schedule, if there is one already.
export const previewSchedule = (schedule: Schedule, taskUid = "") =>
  read<{ scheduleText: string; nextStarts: string[] }>(`${path}/preview`, { body: { ...schedule, taskUid } });
