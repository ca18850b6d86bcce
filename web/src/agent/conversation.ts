import type { AgentEvent, AgentMessage, AgentUsage, SubAgentStep } from "../api/agents";
import { ApiError, type PageText } from "../api/call";
import { t } from "../state/language";

// A conversation as the page shows it: made of stored rows, and continued by the events of a run.

export interface Picture {
  path: string;
  name: string;
}

export interface Question {
  question: string;
  selectType: string;
  options: string[];
}

export interface ToolUse {
  kind: "tool";
  key: string;
  id: string;
  label: string;
  args: string;
  result: string;
  goal: string; // the folder of the goal for which it works; "" without one
  seconds: number;
  isRunning: boolean;
  steps: ToolUse[]; // of the agent that works as this tool
}

export interface Answer {
  kind: "answer";
  key: string;
  text: string;
  thinking: string;
  pictures: Picture[];
  question?: Question;
  usage?: AgentUsage;
}

export type Entry =
  | { kind: "user"; key: string; id: number; text: string; images: string[] }
  | { kind: "summary" | "stopped"; key: string; text: string }
  | { kind: "error"; key: string; error: ApiError }
  | Answer
  | ToolUse;

interface Meta {
  thinking?: string[];
  images?: (string | Picture)[];
  usage?: AgentUsage;
  tool_call_id?: string;
  status?: string;
  cost?: number;
  hasSummary?: boolean;
  goal?: string;
  tool_calls?: { id: string; arguments: object; goal?: string }[];
  followupQuestion?: Question;
  text?: PageText;
  children?: ({ type: "start" | "done"; callId: string } & SubAgentStep)[];
}

let lastKey = 0;
const newKey = () => `new-${++lastKey}`;

function metaOf({ metadata }: AgentMessage): Meta {
  try {
    return JSON.parse(metadata || "{}");
  } catch {
    return {};
  }
}

const picturesOf = (images: Meta["images"] = []) =>
  images.filter((image): image is Picture => typeof image === "object");

// The server's own words come with their text in the reader's language.
const wordsOf = (content: string, text?: PageText) => (text ? t(text.key, text.values) : content);

function lastAnswer(entries: Entry[]): Answer {
  const last = entries.at(-1);
  if (last?.kind === "answer" && !last.usage && !last.question) return last;
  entries.push({ kind: "answer", key: newKey(), text: "", thinking: "", pictures: [] });
  return entries.at(-1) as Answer;
}

// What a question has cost stands below its answer. One that has failed has none.
function noteUsage(entries: Entry[], usage: AgentUsage) {
  const last = entries.filter(({ kind }) => kind === "user" || kind === "answer").at(-1);
  if (last?.kind === "answer") last.usage = usage;
}

const findTool = (entries: Entry[], id: string) =>
  entries.filter((entry): entry is ToolUse => entry.kind === "tool" && entry.id === id).at(-1);

const toolUse = (id: string, label: string, args: string): ToolUse => ({
  kind: "tool",
  key: newKey(),
  id,
  label,
  args,
  result: "",
  goal: "",
  seconds: 0,
  isRunning: true,
  steps: [],
});

// Each step is told twice: when it begins, and when it ends.
function takeStep(steps: ToolUse[], id: string, isRunning: boolean, step: SubAgentStep) {
  let known = steps.find((one) => one.id === id && one.isRunning);
  if (!known) {
    steps.push(toolUse(id, step.toolName, step.toolArgs));
    known = steps.at(-1)!;
  }
  Object.assign(known, { args: step.toolArgs, result: step.result ?? "", seconds: step.cost ?? 0, isRunning });
}

// The entries that stored rows make.
export function entriesOf(rows: AgentMessage[]): Entry[] {
  const entries: Entry[] = [];
  // A tool's row keeps only a summary of its arguments; the answer that has called it has them all.
  const calls = new Map<string, { args: string; goal?: string }>();
  for (const row of rows) {
    const key = String(row.id);
    const meta = metaOf(row);
    if (row.role === "user") {
      const images = (meta.images ?? []).filter((image) => typeof image === "string");
      entries.push({ kind: "user", key, id: row.id, text: row.content, images });
    } else if (row.role === "summary") {
      entries.push({ kind: "summary", key, text: row.content });
    } else if (row.role === "tool") {
      const id = meta.tool_call_id ?? key;
      const isRunning = meta.status === "running";
      const steps: ToolUse[] = [];
      for (const { callId, type, ...step } of meta.children ?? []) takeStep(steps, callId, type === "start", step);
      // A crash may have cut off the last ones.
      if (!isRunning) for (const step of steps) step.isRunning = false;
      const call = calls.get(id);
      const args = (!meta.hasSummary && call?.args) || (row.toolArgs ?? "");
      const goal = meta.goal ?? call?.goal ?? "";
      const tool = toolUse(id, row.toolName ?? "", args);
      entries.push({ ...tool, key, result: row.toolResult ?? "", goal, seconds: meta.cost ?? 0, isRunning, steps });
    } else {
      for (const { id, arguments: args, goal } of meta.tool_calls ?? [])
        calls.set(id, { args: JSON.stringify(args), goal });
      if (meta.status === "stopped") {
        entries.push({ kind: "stopped", key, text: "" });
      } else if (row.content || meta.thinking || meta.images || meta.followupQuestion) {
        const thinking = (meta.thinking ?? []).join("\n\n");
        const pictures = picturesOf(meta.images);
        const { usage, followupQuestion: question } = meta;
        const text = wordsOf(row.content, meta.text);
        entries.push({ kind: "answer", key, text, thinking, pictures, usage, question });
      } else if (meta.usage) {
        noteUsage(entries, meta.usage);
      }
    }
  }
  return entries;
}

// Continues the entries with what has just happened.
export function continueWith(entries: Entry[], event: AgentEvent) {
  switch (event.type) {
    case "user_message": {
      const said = entries.filter((entry) => entry.kind === "user").at(-1);
      if (said?.kind === "user") said.id = event.id;
      break;
    }
    case "thinking":
      lastAnswer(entries).thinking += event.content;
      break;
    case "content":
      lastAnswer(entries).text += wordsOf(event.content, event.text);
      break;
    case "image": {
      // Those of a question follow it.
      const last = entries.at(-1);
      const answer = last?.kind === "answer" && last.question ? last : lastAnswer(entries);
      answer.pictures.push({ path: event.path, name: event.name });
      break;
    }
    case "summary":
      entries.push({ kind: "summary", key: newKey(), text: event.content });
      break;
    case "error":
      entries.push({ kind: "error", key: newKey(), error: new ApiError("error", event.content, event.text) });
      break;
    case "tool_start": {
      entries.push({ ...toolUse(event.id, event.label, event.toolArgs), goal: event.goal ?? "" });
      break;
    }
    case "subagent_tool_start":
    case "subagent_tool_call": {
      const tool = findTool(entries, event.parentCallId);
      if (tool) takeStep(tool.steps, event.id, event.type === "subagent_tool_start", event);
      break;
    }
    case "tool_call": {
      const tool = findTool(entries, event.id);
      if (tool) {
        if (event.hasSummary || !tool.args) tool.args = event.toolArgs;
        tool.goal = event.goal ?? tool.goal;
        Object.assign(tool, { result: event.result, seconds: event.cost, isRunning: false });
      } else {
        continueWith(entries, { ...event, type: "tool_start", label: event.toolName });
        continueWith(entries, event);
      }
      break;
    }
    case "followup_question":
      if (event.options) lastAnswer(entries).question = { ...event, options: event.options };
      break;
    case "usage":
      noteUsage(entries, event);
      break;
  }
}

export const saidBy = (text: string, images: string[]): Entry => ({ kind: "user", key: newKey(), id: 0, text, images });
