import { call, read } from "../call";
import { idsOf, type Page, type Query } from "../page";
import type { Versioned } from "../versions";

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

export interface StoredNode extends CustomNode, Versioned {
  id: number;
  project: string;
  user: string;
  // 0: switched off.
  status: number;
  update_at: string;
  // Whether the signed-in person may do so.
  may_change: boolean;
}

export type CustomTemplate = Pick<
  CustomNode,
  "uid" | "name" | "description" | "icon" | "category" | "parameters_schema" | "parameters_default"
> & {
  // "" for somebody who has left.
  maker: string;
  // Whether people of another project wrote it.
  is_foreign: boolean;
  // No new node can be of this kind.
  is_withdrawn: boolean;
  // Nor does one that is there work: the kind was switched off, deleted, or isn't shared any more.
  is_off: boolean;
};

export interface Trial {
  // Why it failed, if so.
  error?: string;
  output: unknown;
  logs: { level: string; message: string }[];
  duration: number;
}

export interface Imported {
  imported: number;
  skipped: number;
  refused: { uid: string; why: string; is_replaceable: boolean }[];
}

const ask = <Result>(route: string, body: object, project?: string) =>
  read<Result>(`custom_app/${route}`, { body, project });
const change = <Result>(route: string, body: object) => call<Result>(`custom_app/${route}`, { body });

export const listCustomNodes = ({ keyword, limit, offset }: Query) =>
  ask<Page<StoredNode>>("list", { keyword, page: offset / limit + 1, pageSize: limit });
export const fetchCustomNode = (id: number, project?: string) => ask<StoredNode>("detail", { id }, project);
export const customNodeThings = {
  fetch: (id: number) => fetchCustomNode(id),
  // An empty description would leave the stored one as it is.
  change: (id: number, { version, ...node }: CustomNode & { version: string }) =>
    change<StoredNode>("update", { ...node, description: node.description || " ", id, replaced_version: version }),
  create: async (node: CustomNode) => (await change<{ id: number }>("create", node)).id,
  search: async ({ name }: CustomNode) => idsOf(await listCustomNodes({ keyword: name, limit: 10, offset: 0 })),
  marks: ["name", "lang", "code"] satisfies (keyof CustomNode)[],
};
export const deleteCustomNode = (id: number) => change("delete", { id });
// Whether there are workflows with it, perhaps in other projects.
export const isCustomNodeUsed = async (id: number) => (await ask<{ used: boolean }>("used", { id })).used;
export const switchCustomNode = (id: number, on: boolean) => change("toggle", { id, status: Number(on) });

// What the project can choose, and these kinds, if they still work.
export const listCustomTemplates = (used: string[]) =>
  read<CustomTemplate[]>(`custom_app/templates?used=${used.map(encodeURIComponent).join()}`, { method: "GET" });

export const tryCustomNode = (node: Pick<CustomNode, "lang" | "code" | "parameters_schema">, parameters: object) =>
  call<Trial>("custom_app/debug", { body: { ...node, parameters, with_log: true }, patient: true });
export const findInterpreter = (lang: string) =>
  read<{ available: boolean; version: string }>(`custom_app/check_env?lang=${lang}`, { method: "GET" });

export const exportCustomNodes = (ids: number[]) => ask<{ apps: CustomNode[] }>("export", { ids });
// With `replace`, the project's own nodes with the same uids become what the file says.
export const importCustomNodes = (apps: unknown[], replace = false) => change<Imported>("import", { apps, replace });
