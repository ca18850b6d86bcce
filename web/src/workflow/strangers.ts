import { liveStart, type Node, type Workflow } from "./document";
import { botCredential } from "./nodeTypes";

// Bots to which anybody can write. Those of other platforms belong to a company.
const publicBots = ["telegram", "weixin-work", "weixin-official-account"];

// Whether people whom nobody knows can have this agent run commands.
export function opensCommands(workflow: Workflow, { parameters }: Node): boolean {
  const tools = parameters.builtin_tools;
  const start = liveStart(workflow);
  if (!start || !Array.isArray(tools) || !tools.includes("bash")) return false;
  const isForSome = start.parameters.targets?.toString().trim();
  return publicBots.includes(botCredential(start.template) ?? "") && !isForSome;
}
