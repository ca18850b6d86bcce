import { ownTimeZone } from "../../state/formats";
import { uploadDocument } from "../ai/knowledge";
import { call, type PageText, read, stream } from "../call";
import type { Versioned } from "../versions";
import { shownName } from "./agentNames";

// A conversation with an agent.
export interface AgentSession {
  uid: string;
  title: string;
  agentUid: string;
  source: string;
  folderUid: string;
  archived: boolean;
  updateAt: string;
}

export interface SessionFolder {
  uid: string;
  name: string;
  source: "manual" | "scheduled_task"; // by whom it was made
}

// One row of it, as it is stored.
export interface AgentMessage {
  id: number;
  role: "user" | "assistant" | "tool" | "summary";
  content: string;
  toolName?: string;
  toolArgs?: string;
  toolResult?: string;
  metadata?: string;
  createAt: string;
}

// What the agent is writing behind the row `after`.
export interface AgentDraft {
  after: number;
  thinking: string;
  text: string;
}

export interface AgentUsage {
  totalTokens: number;
  duration: number;
  llmCalls: number;
  traceUid?: string;
}

// What a run has cost with its helpers, if it had any.
export type TotalUsage = Pick<AgentUsage, "llmCalls" | "totalTokens">;

export interface SubAgentStep {
  toolName: string;
  toolArgs: string;
  result?: string;
  hasFailed?: boolean;
  cost?: number;
}

// What the server tells of a tool's call beside its texts.
interface CallMarks {
  hasFailed?: boolean;
  hasSummary?: boolean; // a preview or a remark stands in the place of the arguments
  goal?: string; // the folder of the goal for which it works
}

// What happens while an agent works, as far as the page shows it.
export type AgentEvent =
  | { type: "session"; sessionId: string }
  | { type: "waiting" } // for the end of the session's last run
  | { type: "busy"; seconds: number } // the provider wants to be left alone for so long
  | { type: "user_message"; id: number }
  | { type: "thinking" | "summary"; content: string }
  | { type: "content"; content: string; text?: PageText }
  | { type: "error"; content: string; text?: PageText }
  | ({ type: "tool_start"; id: string; label: string; toolName: string; toolArgs: string; path?: string } & CallMarks)
  | ({ type: "tool_call"; id: string; toolName: string; toolArgs: string; result: string; cost: number } & CallMarks)
  | { type: "tool_output"; id: string; content: string } // of a command, while it runs
  // What a sub-agent does as the tool `parentCallId`.
  | ({ type: "subagent_tool_start" | "subagent_tool_call"; parentCallId: string; id: string } & SubAgentStep)
  | { type: "followup_question"; question: string; selectType: string; options?: string[] }
  | { type: "image"; path: string; name: string; copy: string }
  | { type: "stopped"; status: "stopped" | "interrupted" | "lost_right" | "unfinished" | "cut_off" | "left_out" }
  | ({ type: "usage"; total?: TotalUsage } & AgentUsage)
  | { type: "done"; isNaming?: boolean }; // whether the session will soon have another title

// What a person says; without "sessionId" it begins a session.
export interface Saying {
  sessionId?: string;
  message: string;
  images?: string[];
  agentUid?: string;
  fromId?: number; // of an earlier message, whose place it takes with all that came after that
  lastId?: number; // then the last message that the person sees
  timeZone?: string; // of the person, such as "Europe/Berlin"
}

export const chat = (saying: Saying, take: (event: AgentEvent) => void, signal: AbortSignal) =>
  stream("agent/chat", { timeZone: ownTimeZone(), ...saying }, take, signal);

const put = <Answer = object>(path: string, body: object) => call<Answer>(`agent/${path}`, { method: "PUT", body });
const remove = (path: string) => call(`agent/${path}`, { method: "DELETE" });

// People's own conversations, those of scheduled tasks, or what of both was archived.
export type SessionScope = "chat" | "scheduled" | "archived";
// The newest of each folder, and of those in none. `total` counts all.
export const listSessions = (scope: SessionScope, ofEach: number) =>
  read<{ list: AgentSession[]; total: number }>(
    `agent/sessions?eachFolder=1&pageSize=${ofEach}&scope=${scope}&archived=${scope === "archived" ? 1 : 0}`,
    { method: "GET" },
  );
export const renameSession = (uid: string, title: string) => put(`sessions/${uid}`, { title });
export const fileSession = (uid: string, folderUid: string) => put(`sessions/${uid}/folder`, { folderUid });
export const archiveSession = (uid: string, archived: boolean) => put(`sessions/${uid}/archive`, { archived });
export const deleteSession = (uid: string) => remove(`sessions/${uid}`);
export const stopSession = (uid: string) => call(`agent/sessions/${uid}/stop`);

// The newest ones, the newest before one of them, or all from one on.
export const fetchMessages = (uid: string, { beforeId = 0, sinceId = 0 } = {}) =>
  read<{
    list: AgentMessage[];
    hasMore: boolean;
    isRunning: boolean;
    agentUid?: string;
    isAgentGone?: boolean;
    draft?: AgentDraft;
  }>(`agent/sessions/${uid}/messages?limit=200&beforeId=${beforeId}&sinceId=${sinceId}`, { method: "GET" });
// `copy` is what the server has kept of an answer's picture; without one, the file as it is now.
export const fetchImage = async (path: string, copy?: string) =>
  (await read<{ src: string }>("agent/image", { body: { path, copy } })).src;

export const listFolders = async () =>
  (await read<{ list: SessionFolder[] | null }>("agent/session-folders", { method: "GET" })).list ?? [];
export const createFolder = (name: string) => call<SessionFolder>("agent/session-folders", { body: { name } });
export const renameFolder = (uid: string, name: string) => put(`session-folders/${uid}`, { name });
export const deleteFolder = (uid: string) => remove(`session-folders/${uid}`);
// Deletes all of its sessions that this list shows, but for those at work: returns their uids.
export const emptyFolder = async (uid: string, scope: SessionScope) => {
  const wanted = `scope=${scope}&archived=${scope === "archived" ? 1 : 0}`;
  const path = `agent/session-folders/${uid}/sessions?${wanted}`;
  return (await call<{ skippedUids: string[] | null }>(path, { method: "DELETE" })).skippedUids ?? [];
};

// Whether the project has a key for a language model.
export interface Bootstrap {
  ready: boolean;
  provider: string;
  model: string;
}
export const fetchBootstrap = () => read<Bootstrap>("agent/bootstrap-status", { method: "GET" });
// Asks the provider first whether it takes the key.
export const setUpModel = (product: string, apiKey: string, model: string) =>
  call("agent/quick-setup", { body: { product, apiKey, model, check: true } });

// Where the project's agents work, and which programs run their scripts there.
export interface AgentPlace {
  homeDir: string;
  fileStoragePath: string;
  codeSnippetPath: string;
  runtimes: { language: string; available: boolean; version: string; path: string }[];
  os?: string;
  architecture?: string;
  shell?: string;
}
export const fetchPlace = () => read<AgentPlace>("agent/env", { method: "GET" });

// What a person has made of an agent.
export interface AgentCard {
  uid: string;
  name: string;
  description: string;
  systemPrompt: string;
  workDir: string;
  avatar: string; // "/v1/user/preview/" with the id of a file, or the name of a built-in one
  // Ids of workflows' tools, and "external#" with the id of an external server; each in a list of its own.
  mcpTools: (number | string)[][];
  knowledges: number[] | null;
  builtinTools: string[] | null;
  skills: string[] | null;
  subAgents: string[] | null;
  enableThinking: boolean;
  compactionEnabled: boolean;
  compactionMaxTokens: number;
  compactionReserveTokens: number;
  compactionKeepRecentTokens: number;
  isDefault: boolean;
  parentAgentUid: string;
  componentCount?: number;
}
interface ListedAgent extends AgentCard {
  allTools: string[]; // of its own and of the agents that it calls
}

async function listCards<Card extends { name: string }>(query: string) {
  const { list } = await read<{ list: Card[] }>(`agent/list${query}`, { method: "GET" });
  return list.map((card) => ({ ...card, name: shownName(card.name) }));
}
export const listAgents = (withParts = false) => listCards<ListedAgent>(withParts ? "?includeSubAgents=1" : "");
// Those that a stored workflow can use: its author's, whoever edits it.
export const listAgentsFor = (workflowId: number) =>
  listCards<Pick<ListedAgent, "uid" | "name" | "allTools" | "isDefault">>(`?workflowId=${workflowId}`);
export const listSkills = async () =>
  (await read<{ list: { name: string; dir: string }[] | null }>("system/skills", { method: "GET" })).list ?? [];
export async function fetchAgent(uid: string, project?: string) {
  const card = await read<AgentCard & Versioned>(`agent/${uid}`, { method: "GET", project });
  return { ...card, name: shownName(card.name) };
}
export const agentThings = {
  fetch: (uid: string) => fetchAgent(uid),
  change: (uid: string, card: Partial<AgentCard> & { version: string }) => put<Versioned>(uid, card),
  create: async (card: Partial<AgentCard>) => (await call<{ uid: string }>("agent/create", { body: card })).uid,
  search: async ({ name }: Partial<AgentCard>) =>
    (await listAgents(true)).filter((agent) => agent.name === name).map(({ uid }) => uid),
  marks: ["name", "description", "systemPrompt", "parentAgentUid"] satisfies (keyof AgentCard)[],
};

// An agent as a file, with its parts and its own skills.
export interface AgentDocument {
  version: number;
  agents: object[];
  warnings?: string[] | null;
}
interface ImportedAgent {
  name: string;
  error?: string;
  text?: PageText;
  warnings?: string[];
  warningTexts?: (PageText | null)[];
}
export const exportAgent = (uid: string) => read<AgentDocument>(`agent/export?agentUid=${uid}`, { method: "GET" });
export const importAgents = (document: unknown) =>
  call<{ imported: ImportedAgent[]; failed: ImportedAgent[] }>("agent/import", { body: document as AgentDocument });
export const deleteAgent = (uid: string) => remove(uid);

const previews = "/v1/user/preview/";
export const uploadPicture = async (file: File) => previews + (await uploadDocument(file));
// Only files of this server are shown: another one would learn who looks at them.
export const pictureAddress = (avatar: string) =>
  avatar.startsWith(previews) ? `v1/user/preview/${encodeURIComponent(avatar.slice(previews.length))}` : "";
