import { t, wordFor } from "../../state/language";
import { liveStart, type Node, type Workflow } from "../document";
import { findType } from "../nodeTypes";
import type { Resources } from "../resources";
import { settingsOf } from "../settings";
import { asText } from "../values/expression";
import { sharedMemories } from "./chatAnswers";

type Agents = Resources["agents"];

// That it is, or that it calls.
const agentsOf = ({ parameters }: Node, agents: Agents) => {
  const chosen = [parameters.agent_uid, parameters.sub_agents].flat();
  return agents?.filter(({ uid }) => chosen.includes(uid)) ?? [];
};

// Whether people whom nobody knows can begin runs with this start.
function isOpen(start: Node): boolean {
  const admitsSome = settingsOf(start).some(({ key, admitsSome, initial }) => {
    const value = start.parameters[key]?.toString().trim();
    return admitsSome && value && value !== initial;
  });
  return Boolean(findType(start.template)?.byAnybody) && !admitsSome;
}

// These reach beyond what the author has given to an agent. "platform" stands for all that manage this server.
const farReaching = ["bash", "platform"];
const managingSkills = ["platform", "workflow", "form"];

// In words: all that an agent can use, itself or by another one. Nothing while none of it reaches far.
function toolsFor(node: Node, agents: Agents): string {
  const { builtin_tools, skills } = node.parameters;
  const tools = new Set([
    ...[builtin_tools ?? []].flat().map(asText),
    ...([skills].flat().some((skill) => managingSkills.includes(asText(skill))) ? ["platform"] : []),
    ...agentsOf(node, agents).flatMap(({ allTools }) => allTools),
  ]);
  if (!farReaching.some((tool) => tools.has(tool))) return "";
  tools.delete("ask_followup_question");
  return [...tools].map((tool) => wordFor("agent_cards.tool", tool)).join(", ");
}

// What people whom nobody knows get of a workflow once it is on, by node and in words. Its author may want just that.
export function findOpenings(workflow: Workflow, { agents }: Resources): Map<string, string[]> {
  const start = liveStart(workflow);
  if (!start) return new Map();
  const shared = sharedMemories(workflow);
  const openings = workflow.apps.map((node): [string, string[]] => {
    const tools = isOpen(start) && !node.isIgnore ? toolsFor(node, agents) : "";
    const texts = [
      tools ? t("field.strangers_get_tools", { tools, start: start.name }) : "",
      shared.includes(node) ? t("canvas.shares_memory") : "",
    ];
    return [node.instId, texts.filter(Boolean)];
  });
  return new Map(openings.filter(([, texts]) => texts.length > 0));
}

// Whether others than members can begin a run, in which the default agent has no more than anybody may have.
export function limitsDefaultAgent(workflow: Workflow, node: Node, agents: Agents): boolean {
  const start = liveStart(workflow);
  const type = start && findType(start.template);
  return Boolean(type && !type.byMembers) && agentsOf(node, agents).some((agent) => agent.isDefault);
}
