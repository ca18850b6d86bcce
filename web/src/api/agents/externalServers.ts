import { t } from "../../state/language";
import { ApiError, call, type PageText, read } from "../call";
import { explain, InputError } from "../explain";
import { isOutdated, outdated, type Versioned } from "../versions";
import { parseJson, prettyJson } from "../json";

// An MCP server whose tools agents may call: a program that this server starts, or one with an address.
// Its version is that of the tools that are chosen.
export interface ExternalServer extends Versioned {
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
  // What is wrong with its entry in the file.
  error?: string;
  text?: PageText;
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

const put = <Answer = object>(path: string, body: object) =>
  call<Answer>(`external_mcp/${path}`, { method: "PUT", body });

export const listExternalServers = async () => (await read<{ list: ExternalServer[] }>("external_mcp/list")).list;
export const deleteExternalServer = (id: string) => call(`external_mcp/${id}`, { method: "DELETE" });
export const switchExternalServer = (id: string, enabled: boolean) => put(`${id}/toggle`, { enabled });

// The tools that agents may use. "all" also stands for those that the server gets later.
export interface ChosenTools {
  all: boolean;
  names: string[];
}
export const toolsOf = (server: ExternalServer): ChosenTools & Versioned => ({
  all: server.allToolsEnabled,
  names: server.allToolsEnabled ? server.tools.map(({ name }) => name) : (server.enabledToolNames ?? []),
  currentVersion: server.currentVersion,
});
export const chooseServerTools = (id: string, tools: ChosenTools & { version: string }) =>
  put<Versioned>(`${id}/tools`, tools);

interface Probe {
  connected: boolean;
  error?: string;
  text?: PageText;
}

// Why a server can't be used as it is, or "".
export const problemIn = ({ error, text }: Pick<ExternalServer, "error" | "text">): string =>
  error || text ? explain(new ApiError("mcp", error ?? "", text)) : "";

// Asks the server for its tools. Resolves to the reason why it can't be used, or "".
export async function probeServer(id: string): Promise<string> {
  return problemIn(await call<Probe>(`external_mcp/${id}/refresh`, { patient: true }));
}

// "mcp.json", which describes all of them.
export interface ServerFile extends Versioned {
  content: string;
  servers: Record<string, ServerEntry | undefined>; // by name, each as far as its entry can be read
}
export const fetchServerFile = () => read<ServerFile>("external_mcp/config", { method: "GET" });
export const saveServerFile = (file: { content: string; version: string }) => put<Versioned>("config", file);

// The rest of an entry isn't edited here.
const versionOf = ({ type, command, args, env, url, token }: Partial<ServerEntry> = {}) =>
  prettyJson([type, command, args, env, url, token]);

export async function fetchServerEntry(name: string): Promise<{ entry?: ServerEntry } & Versioned> {
  const entry = (await fetchServerFile()).servers[name];
  return { entry, currentVersion: versionOf(entry) };
}

// "before" is the name that the server has had so far, and "version" how it was then; a new one has neither.
export async function saveServerEntry(name: string, entry: ServerEntry, before = "", version = ""): Promise<Versioned> {
  const { content: text, servers, currentVersion: ofFile } = await fetchServerFile();
  if (name !== before && name in servers) throw new InputError(t("external_servers.taken"), "name");
  const old = servers[before];
  if (old && versionOf(old) !== version) throw outdated();
  const file = parseJson(text) as { mcpServers: Record<string, unknown> };
  delete file.mcpServers[before];
  // What isn't supported goes, and other servers stay as they are.
  file.mcpServers[name] = { ...old, ...entry };
  const content = prettyJson(file);
  try {
    await saveServerFile({ content, version: ofFile });
  } catch (error) {
    if (!isOutdated(error)) throw error;
    // Perhaps only another server has changed.
    return saveServerEntry(name, entry, before, version);
  }
  return { currentVersion: versionOf(entry) };
}
