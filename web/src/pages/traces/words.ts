import type { Span, Trace } from "../../api/agents/traces";
import type { Question } from "../../forms/confirm";
import type { Tab } from "../../layout/PageHeader.vue";
import { isAdministrator, session } from "../../session/session";
import { t, wordFor } from "../../state/language";
import { statusName } from "../../workflow/words";

// A trace has the states of a run, by other names.
const states: Record<Trace["status"], string> = { running: "doing", done: "done", stopped: "stop", error: "error" };
export const stateOf = (status: Trace["status"]): string => states[status] ?? status;
export const traceStatus = (status: Trace["status"]): string => statusName(stateOf(status));
export const traceStates = Object.keys(states) as Trace["status"][];

export const sources = ["chat", "workflow", "scheduled_task"];
export const sourceName = (source: string): string => wordFor("traces.source", source);
export const reasonName = (reason: string): string => wordFor("traces.reason", reason);

// An agent calls another one by a tool that is named after its uid. Figures name the agent, unless it is gone.
export const toolName = (key: string): string => (/^agent_\d+$/.test(key) ? t("traces.handover") : key);

export function stepName({ type, name, turn }: Span): string {
  if (type === "subagent") return name;
  return type === "tool" ? toolName(name) : t(`traces.step_${type}`, { turn });
}

export const tabs = (): Tab[] => [
  ["/agent_trace", t("traces.runs")],
  ["/agent_trace/conversations", t("traces.conversations")],
  ["/agent_trace/figures", t("traces.figures")],
];

// Where people's own words are found once a trace is deleted.
export const whatStays = ({ executionUid, workflowName, nodeName }: Trace): Pick<Question, "text" | "link"> => {
  if (!executionUid) return { text: t("traces.delete_text") };
  const label = [workflowName || t("traces.open_run"), nodeName].filter(Boolean).join(" · ");
  return { text: t("traces.delete_text_run"), link: { label, path: `/execution/${executionUid}` } };
};

export const mayDelete = (trace: Trace): boolean => isAdministrator.value || trace.user === session.me?.user;
