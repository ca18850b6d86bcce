import { call } from "./call";
import type { Page, Query } from "./page";

// Code that several workflows share. Nodes name it by the path of its file.
export interface SnippetRow {
  id: number;
  filename: string;
  filepath: string;
  language: string;
  user: string;
  updateAt: string;
}

export interface Snippet {
  id: number;
  filename: string;
  language: string;
  code: string;
}

export interface Trial {
  value: unknown;
  error: string;
}

// In one language, or in all for "".
export const listSnippets =
  (language: string) =>
  ({ keyword, limit, offset }: Query) =>
    call<Page<SnippetRow>>("snippet/list", { body: { filename: keyword, language, limit, offset } });
export const fetchSnippet = (id: number) => call<Snippet>("snippet/code", { body: { id } });
export const saveSnippet = async (snippet: Snippet) =>
  (await call<{ id: number }>("snippet/edit", { body: snippet })).id;
export const deleteSnippet = (id: number) => call("snippet/delete", { body: { ids: [id] } });
export const fetchUses = async (id: number) =>
  (await call<{ list: { id: number; name: string }[] | null }>("snippet/related_workflows", { body: { id } })).list ??
  [];

// The error of a trial begins with the time in brackets, which nobody needs right after pressing the button.
const withoutTime = (line: string) => line.replace(/^\[[^\]]*\] /, "");

export async function tryCode(language: string, code: string, params: string[]): Promise<Trial> {
  const { value, error } = await call<Trial>("snippet/debug", { body: { language, code, params }, patient: true });
  return { value, error: withoutTime(error) };
}
