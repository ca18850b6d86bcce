import { call, read } from "../call";
import { idsOf, type Page, type Query } from "../page";
import type { Versioned } from "../versions";

// Code that several workflows share. Nodes name it by the path of its file.
export interface SnippetRow {
  id: number;
  filename: string;
  filepath: string;
  language: string;
  user: string;
  updateAt: string;
}

interface SnippetCode {
  filename: string;
  language: string;
  code: string;
}
export type Snippet = { id: number } & SnippetCode & Versioned;

export interface Trial {
  value: unknown;
  problem: string;
}

// In one language, or in all for "".
export const listSnippets =
  (language: string) =>
  ({ keyword, limit, offset }: Query) =>
    read<Page<SnippetRow>>("snippet/list", { body: { filename: keyword, language, limit, offset } });
export const fetchSnippet = (id: number) => read<Snippet>("snippet/code", { body: { id } });
// One without an id is a new one.
const saveSnippet = (id: number, snippet: SnippetCode & { version?: string }) =>
  call<{ id: number } & Versioned>("snippet/edit", { body: { ...snippet, id } });
export const snippetThings = {
  fetch: fetchSnippet,
  change: saveSnippet,
  create: async (snippet: SnippetCode) => (await saveSnippet(0, snippet)).id,
  search: async ({ filename, language }: SnippetCode) =>
    idsOf(await listSnippets(language)({ keyword: filename, limit: 10, offset: 0 })),
};
export const deleteSnippet = (id: number) => call("snippet/delete", { body: { ids: [id] } });
export const fetchUses = async (id: number) =>
  (await read<{ list: { id: number; name: string }[] | null }>("snippet/related_workflows", { body: { id } })).list ??
  [];

export const tryCode = (language: string, code: string, params: string[]) =>
  call<Trial>("snippet/debug", { body: { language, code, params }, patient: true });
