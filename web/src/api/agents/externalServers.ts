import { t } from "../../state/language";
import { ApiError, call, type PageText, read } from "../call";
import { explain, InputError } from "../explain";
import { isOutdated, outdated, type Versioned } from "../versions";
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

const put = <Answer = object>(path: string, body: object) =>
  call<Answer>(`external_mcp/${path}`, { method: "PUT", body });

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

// "mcp.json", which describes all of them.
export interface ServerFile extends Versioned {
  content: string;
}
export const fetchServerFile = () => read<ServerFile>("external_mcp/config", { method: "GET" });
export const saveServerFile = (file: { content: string; version: string }) => put<Versioned>("config", file);

async function readEntries() {
  const { content, currentVersion: version } = await fetchServerFile();
  const file = parseJson(content);
  const entries = isRecord(file) && isRecord(file.mcpServers) ? file.mcpServers : {};
  return { file, version, entries: entries as Record<string, ServerEntry | undefined> };
}

// The rest of an entry has other forms.
const versionOf = ({ type, command, args, env, url, token }: Partial<ServerEntry> = {}) =>
  prettyJson([type, command, args, env, url, token]);

export async function fetchServerEntry(name: string): Promise<{ entry?: ServerEntry } & Versioned> {
  const entry = (await readEntries()).entries[name];
  return { entry, currentVersion: versionOf(entry) };
}

// "before" is the name that the server has had so far, and "version" how it was then; a new one has neither.
export async function saveServerEntry(name: string, entry: ServerEntry, before = "", version = ""): Promise<Versioned> {
  const { file, entries, version: ofFile } = await readEntries();
  if (name !== before && name in entries) throw new InputError(t("external_servers.taken"), "name");
  const { [before]: old, ...others } = entries;
  if (old && versionOf(old) !== version) throw outdated();
  const content = prettyJson({ ...(file as object), mcpServers: { ...others, [name]: { ...old, ...entry } } });
  try {
    await saveServerFile({ content, version: ofFile });
  } catch (error) {
    if (!isOutdated(error)) throw error;
    // Perhaps only another server has changed.
    return saveServerEntry(name, entry, before, version);
  }
  return { currentVersion: versionOf(entry) };
}
