import { t, wordFor } from "../../state/language";
import { connectionsOf } from "../connections";
import { liveStart, type Condition, type Node, type Workflow } from "../document";
import { reach } from "../graph";
import { findType } from "../nodeTypes";
import type { Resources } from "../resources";
import { conditionsOf, settingsOf } from "../settings";
import { asText, expressionsIn } from "../values/expression";
import { calledBy } from "./calls";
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

// Whether only those pass this "If" who know a secret: it compares what came with a variable.
function asksSecret(node: Node, start: Node): boolean {
  const conditions = conditionsOf(node);
  const isSecret = ({ type, operation, value1, value2 }: Condition) => {
    const sources = [value1, value2].map((side) => expressionsIn(asText(side)).map((each) => each.split(".")[0]));
    const isCompared = [start.instId, "var"].every((id) => sources.some((side) => side.includes(id)));
    return type === "String" && operation === "equal" && isCompared;
  };
  if (node.parameters.relation === "or") return conditions.length > 0 && conditions.every(isSecret);
  return conditions.some(isSecret);
}

// The nodes to which runs come that anybody can begin.
function openTo({ apps }: Workflow, start: Node): Set<string> {
  if (!isOpen(start)) return new Set();
  const nodes = new Map(apps.map((node) => [node.instId, node]));
  return reach([start.instId], (id) => {
    const node = nodes.get(id);
    const ways = node ? connectionsOf(node) : [];
    return ways.flatMap(({ outlet, to }) => (outlet === "true" && asksSecret(node!, start) ? [] : to));
  });
}

// These reach beyond what the author has given to an agent. "platform" stands for all that manage this server.
const farReaching = ["bash", "platform"];
const managingSkills = ["platform", "workflow", "form"];

// The node with those of the workflows that it calls.
function withCalled(node: Node, called: Resources["called"]): Node[] {
  const nodes = new Set([node]);
  // Grows while it is read.
  for (const each of nodes)
    for (const id of calledBy([each])) called?.get(id)?.apps.forEach((inner) => inner.isIgnore || nodes.add(inner));
  return [...nodes];
}

// In words: all that an agent can use, itself, by another one or in a workflow that is called. Nothing while none of it
// reaches far.
function toolsFor(node: Node, { agents, called }: Resources): string {
  const tools = new Set(
    withCalled(node, called).flatMap((each) => [
      ...[each.parameters.builtin_tools ?? []].flat().map(asText),
      ...([each.parameters.skills].flat().some((skill) => managingSkills.includes(asText(skill))) ? ["platform"] : []),
      ...agentsOf(each, agents).flatMap(({ allTools }) => allTools),
    ]),
  );
  if (!farReaching.some((tool) => tools.has(tool))) return "";
  tools.delete("ask_followup_question");
  return [...tools].map((tool) => wordFor("agent_cards.tool", tool)).join(", ");
}

// What its agents can use that reaches far, in words, whoever begins its runs.
export const farToolsOf = ({ apps }: Workflow, resources: Resources): string[] =>
  apps.map((node) => (node.isIgnore ? "" : toolsFor(node, resources))).filter(Boolean);

// What people whom nobody knows get of a workflow once it is on, by node and in words. Its author may want just that.
export function findOpenings(workflow: Workflow, resources: Resources): Map<string, string[]> {
  const start = liveStart(workflow);
  if (!start) return new Map();
  const shared = sharedMemories(workflow);
  const open = openTo(workflow, start);
  const openings = workflow.apps.map((node): [string, string[]] => {
    const tools = open.has(node.instId) && !node.isIgnore ? toolsFor(node, resources) : "";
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
