import { call } from "./call";
import type { Page } from "./page";

// A notice for the signed-in person, whatever project it comes from.
export interface Notice {
  id: number;
  title: string;
  msgType: string;
  status: number;
  createAt: string;
}

export const isUnread = ({ status }: Notice): boolean => status === -1;

export const countUnread = async () => (await call<{ unRead: number }>("user/new_message", { method: "GET" })).unRead;

export const listNotices = (offset: number, limit: number) =>
  call<Page<Notice>>("message/list", { body: { offset, limit, status: 0 } });

// Opening a notice marks it as read.
export const fetchNotice = async (id: number) =>
  (await call<{ content: string }>(`message/detail/${id}`, { method: "GET" })).content;

export const readAllNotices = () => call("message/read", { body: { isAll: true } });

export const deleteNotice = (id: number) => call("message/delete", { body: { ids: [id] } });

export const deleteAllNotices = () => call("message/delete", { body: { isAll: true } });
