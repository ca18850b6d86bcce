import { call, read } from "../call";
import type { Page, Query } from "../page";

// Kinds of nodes that people write themselves. The server calls them custom apps, and so do files with them.

export interface CustomNode {
  uid: string;
  name: string;
  description: string;
  icon: string;
  // The palette's group.
  category: string;
  lang: string;
  code: string;
  // Both hold JSON: a schema of the settings, and what a new node has in them.
  parameters_schema: string;
  parameters_default: string;
  output_schema: string;
  // 1: all projects may use it.
  is_public: number;
  doc_url: string;
}

export interface StoredNode extends CustomNode {
  id: number;
  project: string;
  user: string;
  // 0: switched off.
  status: number;
  update_at: string;
}

export type CustomTemplate = Pick<
  CustomNode,
  "uid" | "name" | "description" | "icon" | "category" | "parameters_schema" | "parameters_default"
> & {
  // "" for somebody who has left.
  maker: string;
  // Whether people of another project wrote it.
  is_foreign: boolean;
};

export interface Trial {
  output: unknown;
  logs: { level: string; message: string }[];
  duration: number;
}

const ask = <Result>(route: string, body: object, project?: string) =>
  read<Result>(`custom_app/${route}`, { body, project });
const change = <Result>(route: string, body: object) => call<Result>(`custom_app/${route}`, { body });

export const listCustomNodes = ({ keyword, limit, offset }: Query) =>
  ask<Page<StoredNode>>("list", { keyword, page: offset / limit + 1, pageSize: limit });
export const fetchCustomNode = (id: number, project?: string) => ask<StoredNode>("detail", { id }, project);
export const createCustomNode = async (node: CustomNode) => (await change<{ id: number }>("create", node)).id;
// An empty description would leave the stored one as it is.
export const updateCustomNode = (id: number, node: CustomNode) =>
  change<StoredNode>("update", { ...node, description: node.description || " ", id });
export const deleteCustomNode = (id: number) => change("delete", { id });
export const switchCustomNode = (id: number, on: boolean) => change("toggle", { id, status: Number(on) });

export const listCustomTemplates = () => read<CustomTemplate[]>("custom_app/templates", { method: "GET" });

export const tryCustomNode = (lang: string, code: string, parameters: object) =>
  call<Trial>("custom_app/debug", { body: { lang, code, parameters }, patient: true });
export const findInterpreter = (lang: string) =>
  read<{ available: boolean; version: string }>(`custom_app/check_env?lang=${lang}`, { method: "GET" });

export const exportCustomNodes = (ids: number[]) => ask<{ apps: CustomNode[] }>("export", { ids });
export const importCustomNodes = (apps: unknown[]) =>
  change<{ imported: number; skipped: number; errors: string }>("import", { apps });
