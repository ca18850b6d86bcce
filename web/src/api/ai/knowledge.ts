import { call, read } from "../call";
import type { Page, Query } from "../page";

// A document that workflows and agents can look things up in.
export interface KnowledgeBase {
  id: number;
  name: string;
  desc: string;
  filename: string;
  fileId: string;
  sep: string;
  chunkSize: number;
  chunkOverlap: number;
  topK: number;
  scoreThreshold: number;
  db: string;
  llmModel: string; // the provider that has read it
  llmCredId: number;
  updateAt: string;
}

export type NewKnowledge = Omit<KnowledgeBase, "id" | "filename" | "llmModel" | "updateAt">;

export interface Passage {
  id: number;
  content: string;
}

export const builtInStore = "builtin-vec-db";

export const listKnowledge = ({ keyword, limit, offset }: Query) =>
  read<Page<KnowledgeBase>>("rag/knowledge_list", { body: { keyword, limit, offset } });
export const listOutdated = () => read<KnowledgeBase[]>("rag/outdated_knowledge");
// The names of the agents and nodes that look things up in it.
export const fetchUsers = (id: number) => read<string[]>(`rag/knowledge_users/${id}`, { method: "GET" });
export const addKnowledge = async (base: NewKnowledge, left: AbortSignal) =>
  (await call<{ id: number }>("rag/add_knowledge", { body: base, patient: true, left })).id;
export const updateKnowledge = (id: number, base: Omit<NewKnowledge, "name" | "desc">, left: AbortSignal) =>
  call("rag/update_knowledge", { body: { ...base, id }, patient: true, left });
// With the settings that it has.
export const readAgain = (base: KnowledgeBase) =>
  call("rag/update_knowledge", { body: { ...base, name: undefined, desc: undefined }, patient: true });
export const renameKnowledge = (id: number, name: string, desc: string) =>
  call("rag/rename_knowledge", { body: { id, name, desc } });
export const deleteKnowledge = (id: number) => call("rag/delete_knowledge", { body: { ids: [id] } });
export const fetchPassages = async (id: number) =>
  (await read<{ chunks: Passage[] }>(`rag/knowledge_chunks/${id}`, { method: "GET" })).chunks;

export async function uploadDocument(file: File, left?: AbortSignal): Promise<string> {
  const form = new FormData();
  form.append("file", file);
  return (await call<{ fileId: string }>("user/upload", { body: form, left })).fileId;
}
