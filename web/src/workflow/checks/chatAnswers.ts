import { liveStart, type Node, type Workflow } from "../document";
import { botCredential, findType, hasAddress, nodeTypes } from "../nodeTypes";
import { settingsOf } from "../settings";
import { asText, expressionsIn } from "../values/expression";

const remember = "enable_conversion_history";

const has = (template: string, setting: string) => findType(template)?.settings?.some(({ key }) => key === setting);

// An agent that can show its steps in the chat also answers there itself.
const talksInChats = ({ template }: Node) => has(template, "enable_per_round_output");

// A node with a chat of its own writes there, whoever has started the run.
export const hasOwnChat = (node: Node) => settingsOf(node).some(({ key }) => key === "chat_id");

// For each node that writes to the chat what an agent has already answered there: that agent.
export function repeatedAnswers(workflow: Workflow): Map<string, Node> {
  const start = liveStart(workflow);
  // Agents answer people who write to bots with commands.
  const bot = start && has(start.template, "command") && botCredential(start.template);
  if (!bot) return new Map();
  const agents = workflow.apps.filter((node) => talksInChats(node) && !node.isIgnore);
  const isAnswer = (node: Node) => {
    const settings = settingsOf(node);
    const credential = settings.find(({ kind }) => kind === "credential");
    // Another chat hears it for the first time.
    return findType(node.template)?.group === "chat" && credential?.choices?.[0] === bot && !hasOwnChat(node);
  };
  const repeats = (node: Node, { instId }: Node) =>
    settingsOf(node)
      .flatMap(({ key }) => expressionsIn(asText(node.parameters[key])))
      .some((expression) => expression.startsWith(`${instId}.`) && expression.endsWith(".content"));
  return new Map(
    workflow.apps
      .filter((node) => node !== start && !node.isIgnore && isAnswer(node))
      .flatMap((node) => agents.filter((agent) => repeats(node, agent)).map((agent) => [node.instId, agent] as const)),
  );
}

// The only answer that finds its message in what a call brings along, from an agent or another workflow.
const answersCalls = "send-wecom-aibot-msg";

// The nodes that answer a message where none begins the run.
export function repliesToNobody(workflow: Workflow): Node[] {
  const start = liveStart(workflow);
  if (!start) return [];
  const isCalled = start.template === "start-trigger" || workflow.agentEnabled;
  return workflow.apps.filter((node) => {
    const sender = findType(node.template)?.repliesTo;
    const mayFindOne = sender === start.template || (isCalled && node.template === answersCalls);
    return sender && !mayFindOne && !node.isIgnore && !hasOwnChat(node);
  });
}

const isBegunByMessage = ({ template }: Node) =>
  has(template, "command") || nodeTypes.some(({ repliesTo }) => repliesTo === template);

// The answers of a workflow that a message begins, where nothing ever writes back.
export function unseenAnswers(workflow: Workflow): Node[] {
  const start = liveStart(workflow);
  if (!start || !isBegunByMessage(start)) return [];
  const nodes = workflow.apps.filter((node) => node !== start && !node.isIgnore);
  // Calls of other workflows and services, and people's own nodes, may write as well.
  const mayWrite = (node: Node) => {
    const { group, custom, settings = [] } = findType(node.template) ?? { custom: true };
    const calls = settings.some(({ kind }) => kind === "workflow" || kind === "url");
    return group === "chat" || custom || calls || talksInChats(node) || has(node.template, "agent_uid");
  };
  return nodes.some(mayWrite) ? [] : nodes.filter(({ template }) => findType(template)?.answers);
}

// Customers of WeCom's customer service hear only what such a node says.
export const answersCustomers = "send-weixin-kefu-message";

// The agents of a workflow for these customers that lacks the node, so that people wait in vain.
export function unheardAgents(workflow: Workflow): Node[] {
  if (liveStart(workflow)?.template !== "weixin-kefu-trigger") return [];
  const nodes = workflow.apps.filter(({ isIgnore }) => !isIgnore);
  if (nodes.some(({ template }) => template === answersCustomers)) return [];
  return nodes.filter((node) => talksInChats(node) || has(node.template, "agent_uid"));
}

// The nodes that remember what callers say. Only chats tell who somebody is, so all callers share one conversation.
export function sharedMemories(workflow: Workflow): Node[] {
  const start = liveStart(workflow);
  if (!start || !hasAddress(start.template)) return [];
  const remembers = (node: Node) =>
    has(node.template, remember) && asText(node.parameters[remember]) === "true" && !node.isIgnore;
  return workflow.apps.filter(remembers);
}

// People write commands with a slash. A word without one starts its workflow, but only when somebody writes it so.
export const lacksSlash = ({ template, parameters }: Node, setting: string): boolean =>
  setting === "command" && Boolean(botCredential(template)) && /^[a-z]/i.test(asText(parameters[setting]).trim());
