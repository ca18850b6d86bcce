import type { AgentDraft, AgentEvent, AgentMessage, AgentUsage, SubAgentStep, TotalUsage } from "../api/agents/agents";
import { ApiError, type PageText } from "../api/call";
import { t } from "../state/language";

// A conversation as the page shows it: made of stored rows, and continued by the events of a run.

export interface Picture {
  path: string;
  name: string;
  copy?: string; // as it was when the answer ended
}

export interface Question {
  question: string;
  selectType: string;
  options: string[];
}

export interface ToolUse {
  kind: "tool";
  key: string;
  row?: number;
  id: string;
  label: string;
  args: string;
  result: string;
  goal: string; // the folder of the goal for which it works; "" without one
  began: number; // as Date.now() tells it
  seconds: number;
  isRunning: boolean;
  hasFailed: boolean;
  steps: ToolUse[]; // of the agent that works as this tool
}

export interface Answer {
  kind: "answer";
  key: string;
  row?: number;
  text: string;
  thinking: string;
  pictures: Picture[];
  question?: Question;
  usage?: AgentUsage;
  total?: TotalUsage;
}

// How a run has ended that gave no whole answer: by a person, by the server's restart, because its person was shut out of
// the project, because the model had no room for more, or nobody knows; or that its model hasn't read all that was said.
// `stops` are messages of their own.
const stops = ["stopped", "interrupted", "lost_right", "unfinished"] as const;
export type Ending = (typeof stops)[number] | "cut_off" | "left_out";

// `row` is the id of the row that it comes from, if it is known.
export type Entry =
  | { kind: "user"; key: string; row?: number; id: number; text: string; images: string[] }
  | { kind: "summary"; key: string; row?: number; text: string }
  | { kind: "ending"; key: string; row?: number; how: Ending }
  | { kind: "error"; key: string; row?: number; error: ApiError }
  | Answer
  | ToolUse;

interface Meta {
  thinking?: string[];
  images?: (string | Picture)[];
  usage?: AgentUsage;
  total?: TotalUsage;
  tool_call_id?: string;
  status?: string;
  hasFailed?: boolean;
  cost?: number;
  hasSummary?: boolean;
  goal?: string;
  tool_calls?: { id: string; arguments: object; goal?: string }[];
  followupQuestion?: Question;
  text?: PageText;
  failure?: PageText;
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
function noteUsage(entries: Entry[], usage: AgentUsage, total?: TotalUsage) {
  const last = entries.filter(({ kind }) => kind === "user" || kind === "answer").at(-1);
  if (last?.kind === "answer") Object.assign(last, { usage, total });
}

const findTool = (entries: Entry[], id: string) =>
  entries.filter((entry): entry is ToolUse => entry.kind === "tool" && entry.id === id).at(-1);

const toolUse = (id: string, label: string, args: string, began = Date.now()): ToolUse => ({
  kind: "tool",
  key: newKey(),
  id,
  label,
  args,
  result: "",
  goal: "",
  began,
  seconds: 0,
  isRunning: true,
  hasFailed: false,
  steps: [],
});

// Each step is told twice: when it begins, and when it ends.
function takeStep(steps: ToolUse[], id: string, isRunning: boolean, step: SubAgentStep) {
  let known = steps.find((one) => one.id === id && one.isRunning);
  if (!known) {
    steps.push(toolUse(id, step.toolName, step.toolArgs));
    known = steps.at(-1)!;
  }
  const { toolArgs: args, result = "", cost: seconds = 0, hasFailed = false } = step;
  Object.assign(known, { args, result, seconds, isRunning, hasFailed });
}

// The entries that stored rows make, behind the row `previous`, and what the agent is writing behind them.
export function entriesOf(rows: AgentMessage[], previous = 0, draft?: AgentDraft): Entry[] {
  const entries: Entry[] = [];
  // A tool's row keeps only a summary of its arguments; the answer that has called it has them all.
  const calls = new Map<string, { args: string; goal?: string }>();
  for (const row of rows) {
    // An answer has had its place before it was stored.
    const key = row.role === "assistant" && previous ? behind(previous) : String(row.id);
    previous = row.id;
    const meta = metaOf(row);
    const known = entries.length;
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
      const tool = toolUse(id, row.toolName ?? "", args, Date.parse(row.createAt));
      const { cost: seconds = 0, hasFailed = false } = meta;
      entries.push({ ...tool, key, result: row.toolResult ?? "", goal, seconds, isRunning, hasFailed, steps });
    } else {
      for (const { id, arguments: args, goal } of meta.tool_calls ?? [])
        calls.set(id, { args: JSON.stringify(args), goal });
      const how = stops.find((status) => status === meta.status);
      if (how) {
        entries.push({ kind: "ending", key, how });
      } else if (row.content || meta.thinking || meta.images || meta.followupQuestion) {
        const thinking = (meta.thinking ?? []).join("\n\n");
        const pictures = picturesOf(meta.images);
        const { usage, total, followupQuestion: question } = meta;
        const text = wordsOf(row.content, meta.text);
        entries.push({ kind: "answer", key, text, thinking, pictures, usage, total, question });
      } else if (meta.usage) {
        noteUsage(entries, meta.usage, meta.total);
      }
      if (meta.status === "cut_off" || meta.status === "left_out")
        entries.push({ kind: "ending", key: `${key}-ending`, how: meta.status });
      if (meta.failure)
        entries.push({ kind: "error", key: `${key}-failure`, error: new ApiError("error", "", meta.failure) });
    }
    for (const entry of entries.slice(known)) entry.row = row.id;
  }
  if (draft) {
    const { after, text, thinking } = draft;
    entries.push({ kind: "answer", key: behind(after), text, thinking, pictures: [] });
  }
  return entries;
}

// Whether the model could say more if it was asked to go on.
export const isCutOff = (entry: Entry) => entry.kind === "ending" && entry.how === "cut_off";

const behind = (row: number) => `behind-${row}`;

// Nobody works on these rows any more. One that has come to its end has left an answer or a note behind the others.
export function closeEntries(entries: Entry[], rows: AgentMessage[]) {
  for (const entry of entries)
    if (entry.kind === "tool" && entry.isRunning) Object.assign(entry, { isRunning: false, hasFailed: true });
  const last = rows.at(-1);
  if (last?.role === "user" || last?.role === "tool" || (last && metaOf(last).status === "draft"))
    entries.push({ kind: "ending", key: `end-${last.id}`, row: last.id, how: "unfinished" });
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
      // Those of a question follow it, and those of the last answer follow its costs.
      const last = entries.at(-1);
      const answer = last?.kind === "answer" ? last : lastAnswer(entries);
      answer.pictures.push({ path: event.path, name: event.name, copy: event.copy });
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
    case "tool_output": {
      const tool = findTool(entries, event.id);
      if (tool?.isRunning) tool.result += event.content;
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
        const { result, cost: seconds, hasFailed = false } = event;
        Object.assign(tool, { result, seconds, hasFailed, isRunning: false });
      } else {
        continueWith(entries, { ...event, type: "tool_start", label: event.toolName });
        continueWith(entries, event);
      }
      break;
    }
    case "followup_question":
      if (event.options) lastAnswer(entries).question = { ...event, options: event.options };
      break;
    case "stopped":
      entries.push({ kind: "ending", key: newKey(), how: event.status });
      for (const entry of entries) if (entry.kind === "tool") entry.isRunning = false;
      break;
    case "usage":
      noteUsage(entries, event, event.total);
      break;
  }
}

export const saidBy = (text: string, images: string[]): Entry => ({ kind: "user", key: newKey(), id: 0, text, images });
