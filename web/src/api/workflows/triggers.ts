import { read } from "../call";
import type { Page, Query } from "../page";

// What starts a workflow from outside: an address that programs call, a server for agents, or the clock.
export interface Trigger {
  workflowId: number;
  enabled: boolean;
  name: string;
}

export interface ApiRow extends Trigger {
  module: string;
  function: string;
  method: string;
  url: string; // as callers have to write it
  whitelistIps: string;
}

export interface CronRow extends Trigger {
  cron: string;
  // It is on, but nobody is left who could switch it off.
  paused: boolean;
}

export interface SocketRow extends Trigger {
  type: string; // "TCP" or "UDP"
  host: string;
  port: string;
  events: string; // joined by "/"
}

export interface McpServer {
  workflowId: number;
  name: string;
  url: string;
  mcpTools: { id: number; name: string; desc: string }[];
}

// A workflow that keeps a script running.
export interface DaemonRow extends Trigger {
  project: string;
  processes: number;
  wanted: number;
  // All its scripts have ended by themselves.
  hasEnded: boolean;
  // Of a script that has failed and will start again.
  error: string;
  // What one of its scripts has printed last.
  output: string;
}

// "status" is "true" for those that are on, "false" for the others, "" for all.
export const listApis = ({ keyword, ...page }: Query, filters: { module: string; status: string }) =>
  read<Page<ApiRow>>("workflow/api_list", { body: { name: keyword, ...page, ...filters } });
export const listApiModules = async () =>
  (await read<{ list: string[] | null }>("workflow/api_module_list")).list ?? [];
export const listCrons = ({ keyword, ...page }: Query, filters: { status: string }) =>
  read<Page<CronRow>>("workflow/cron_list", { body: { name: keyword, ...page, ...filters } });
export const listSockets = ({ keyword, ...page }: Query) =>
  read<Page<SocketRow>>("workflow/socket_list", { body: { name: keyword, ...page } });
export const listMcpServers = async () => (await read<Page<McpServer>>("workflow/mcps")).list ?? [];

type Daemon = Omit<DaemonRow, "enabled" | "processes" | "wanted"> & {
  enable: boolean;
  runningProNum: number;
  wantedProNum: number;
};

// Those that this person has made, in any project. In a cluster their scripts don't run.
export async function listDaemons(): Promise<{ cluster: boolean; list: DaemonRow[] }> {
  const { cluster, list } = await read<{ cluster: boolean; list: Daemon[] }>("workflow/daemon_list");
  return {
    cluster,
    list: list.map(({ enable, runningProNum, wantedProNum, ...row }) => ({
      ...row,
      enabled: enable,
      processes: runningProNum,
      wanted: wantedProNum,
    })),
  };
}
