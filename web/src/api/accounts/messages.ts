import { call, read } from "../call";
import type { Page } from "../page";
import type { Asking } from "./asking";
import type { ProjectTitle } from "./projects";

// A notice for the signed-in person, whatever project it comes from.
export interface Notice {
  id: number;
  title: string;
  msgType: string;
  status: number;
  createAt: string;
  // What it asks the reader to do, if anything.
  task?: { kind: "approval" | "form"; id: number; name: string; page?: string };
  // Whose workflow asks for that, and its project. Notices of earlier versions don't say so.
  sender?: string;
  asking?: ProjectTitle;
  workflowName?: string;
  run?: Asking["run"];
}

export const isUnread = ({ status }: Notice): boolean => status === -1;

export const countUnread = async () => (await read<{ unRead: number }>("user/new_message", { method: "GET" })).unRead;

// The newest ones. The server gives up to 100 at a time.
export async function listNotices(count: number): Promise<{ total: number; list: Notice[] }> {
  const list: Notice[] = [];
  for (;;) {
    const body = { offset: list.length, limit: Math.min(100, count - list.length), status: 0 };
    const page = await read<Page<Notice>>("message/list", { body });
    list.push(...(page.list ?? []));
    if (!page.list?.length || list.length >= Math.min(count, page.total)) return { total: page.total, list };
  }
}

// Opening a notice marks it as read.
export const fetchNotice = async (id: number) =>
  (await read<{ content: string }>(`message/detail/${id}`, { method: "GET" })).content;

export const readAllNotices = () => call("message/read", { body: { isAll: true } });

export const deleteNotice = (id: number) => call("message/delete", { body: { ids: [id] } });

export const deleteAllNotices = () => call("message/delete", { body: { isAll: true } });
