import { call, read } from "../call";
import type { Page, Query } from "../page";
import { shownName, withAgentNames } from "./agentNames";

// One run of an agent: an answer in a conversation, a scheduled task, or a node of a workflow.
export interface Trace {
  uid: string;
  sessionId: string;
  sessionTitle?: string;
  source: string;
  agentName: string;
  prompt: string;
  workflowId: number;
  workflowName: string;
  executionUid: string;
  nodeName: string;
  user: string;
  product: string;
  model: string;
  status: "running" | "done" | "stopped" | "error";
  stopReason: string;
  error: string;
  turns: number;
  llmCalls: number;
  toolCalls: number;
  compactions: number;
  promptTokens: number;
  completionTokens: number;
  cachedTokens: number;
  startedAt: string;
  finishedAt: string | null;
  durationMs: number;
}

// A step of it. Steps hang below others.
export interface Span {
  uid: string;
  parentUid: string;
  turn: number;
  type: "turn" | "llm" | "tool" | "compaction" | "followup" | "stop" | "subagent";
  name: string;
  status: string;
  args: string;
  result: string;
  error: string;
  startedAt: string;
  finishedAt: string | null;
  durationMs: number;
  tokensIn: number;
  tokensOut: number;
}

export interface Steps {
  trace: Trace;
  list: Span[];
  // The uids of the calls of models whose texts are kept.
  hasPayloadMap: Record<string, true>;
}

// What a model was sent and has answered, as JSON.
export interface Payload {
  request: string;
  response: string;
  truncated: boolean;
  ttftMs: number;
  promptTokens: number;
  completionTokens: number;
  cachedTokens: number;
  finishReason: string;
}

// The traces of one conversation, or of one run of a workflow.
export interface TraceGroup {
  key: string;
  sessionId: string;
  executionUid: string;
  title: string;
  agentName: string;
  source: string;
  workflowName: string;
  runs: number;
  errors: number;
  tokens: number;
  lastStartedAt: string;
}

export interface TraceFigures {
  stats: {
    total: number;
    statusCounts: { status: Trace["status"]; count: number }[];
    p50DurationMs: number;
    p95DurationMs: number;
    totalPromptTokens: number;
    totalCompletionTokens: number;
    totalCachedTokens: number;
  };
  topTools: { toolKey: string; name: string; calls: number; fails: number }[];
  errorReasons: { reason: string; count: number }[];
  sourceStats: { source: string; count: number; avgDurationMs: number }[];
}

// "" doesn't narrow it. Times are by the server's clock: "2026-01-31 18:00:00".
export interface TraceFilter {
  status?: string;
  source?: string;
  sessionId?: string;
  executionUid?: string;
  toolKey?: string;
  startFrom?: string;
  startTo?: string;
}

const ask = <Result>(path: string, query: object = {}) =>
  read<Result>(`agent_trace/${path}?${new URLSearchParams(query as Record<string, string>)}`, { method: "GET" });

const paged = ({ keyword, limit, offset }: Query) => ({ keyword, size: limit, page: offset / limit + 1 });

export const listTraces = async (query: Query, filter: TraceFilter) =>
  withAgentNames(await ask<Page<Trace>>("list", { ...filter, ...paged(query) }));
export const listTraceGroups = async (query: Query, filter: TraceFilter) =>
  withAgentNames(await ask<Page<TraceGroup>>("sessions", { ...filter, ...paged(query) }));
export async function fetchTraceFigures(filter: TraceFilter): Promise<TraceFigures> {
  const figures = await ask<TraceFigures>("stats", filter);
  return { ...figures, topTools: figures.topTools.map((tool) => ({ ...tool, name: shownName(tool.name) })) };
}
export async function fetchTrace(uid: string, project?: string): Promise<Trace> {
  const trace = await read<Trace>(`agent_trace/${uid}`, { method: "GET", project });
  return { ...trace, agentName: shownName(trace.agentName) };
}
export const fetchSteps = (uid: string) => ask<Steps>(`${uid}/spans`);
export const fetchPayload = (span: string) => ask<Payload>(`span/${span}/payload`);
export const deleteTrace = (uid: string) => call(`agent_trace/${uid}`, { method: "DELETE" });
// Resolves to the path of the new file in the project.
export const exportTrace = async (traceUid: string) =>
  (await call<{ relPath: string }>("agent_trace/export", { body: { traceUid } })).relPath;
