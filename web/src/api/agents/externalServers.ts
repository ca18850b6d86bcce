import { t } from "../../state/language";
import { ApiError, call, type PageText, read } from "../call";
import { explain, InputError } from "../explain";
import { isRecord, parseJson, prettyJson } from "../json";

// An MCP server whose tools agents may call: a program that this server starts, or one with an address.
export interface ExternalServer {
  id: string;
  name: string;
  type: "stdio" | "streamable_http";
  url: string;
  command: string;
  args: string[] | null;
  enabled: boolean;
  status: "unknown" | "connected" | "disconnected";
  toolCount: number;
  enabledToolCount: number;
  tools: { name: string; description: string }[];
  enabledToolNames: string[] | null;
  allToolsEnabled: boolean;
}

// As the project's file "mcp.json" describes it.
export interface ServerEntry {
  type: ExternalServer["type"];
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  url?: string;
  token?: string;
}

const put = (path: string, body: object) => call(`external_mcp/${path}`, { method: "PUT", body });

export const listExternalServers = async () => (await read<{ list: ExternalServer[] }>("external_mcp/list")).list;
export const deleteExternalServer = (id: string) => call(`external_mcp/${id}`, { method: "DELETE" });
export const switchExternalServer = (id: string, enabled: boolean) => put(`${id}/toggle`, { enabled });
// "all" also stands for the tools that the server gets later.
export const chooseServerTools = (id: string, all: boolean, names: string[]) => put(`${id}/tools`, { all, names });

interface Probe {
  connected: boolean;
  error?: string;
  text?: PageText;
}

// Asks the server for its tools. Resolves to the reason why it can't be used, or "".
export async function probeServer(id: string): Promise<string> {
  const { connected, error, text } = await call<Probe>(`external_mcp/${id}/refresh`, { patient: true });
  return connected ? "" : explain(new ApiError("mcp", error ?? "", text));
}

export const fetchServerFile = async () =>
  (await call<{ content: string }>("external_mcp/config", { method: "GET" })).content;
export const saveServerFile = (content: string) => put("config", { content });

async function readEntries() {
  const file = parseJson(await fetchServerFile());
  const entries = isRecord(file) && isRecord(file.mcpServers) ? file.mcpServers : {};
  return { file, entries: entries as Record<string, ServerEntry | undefined> };
}

export const fetchServerEntry = async (name: string) => (await readEntries()).entries[name];

// "before" is the name that the server has had so far; a new one has none.
export async function saveServerEntry(name: string, entry: ServerEntry, before = "") {
  const { file, entries } = await readEntries();
  if (name !== before && name in entries) throw new InputError(t("external_servers.taken"), "name");
  const { [before]: old, ...others } = entries;
  await saveServerFile(prettyJson({ ...(file as object), mcpServers: { ...others, [name]: { ...old, ...entry } } }));
}
