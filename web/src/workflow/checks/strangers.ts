import { liveStart, type Node, type Workflow } from "../document";
import { botCredential } from "../nodeTypes";
import type { Resources } from "../resources";

// Bots to which anybody can write. Those of other platforms belong to a company.
const publicBots = ["telegram", "weixin-work", "weixin-official-account"];

// Whether people whom nobody knows can have this agent run commands, or one of `agents` that it is or calls.
export function opensCommands(workflow: Workflow, { parameters }: Node, agents: Resources["agents"]): boolean {
  const chosen = [parameters.agent_uid, parameters.sub_agents].flat();
  const runsCommands =
    [parameters.builtin_tools].flat().includes("bash") ||
    agents?.some((agent) => agent.runsCommands && chosen.includes(agent.uid));
  const start = liveStart(workflow);
  if (!start || !runsCommands) return false;
  const isForSome = start.parameters.targets?.toString().trim();
  return publicBots.includes(botCredential(start.template) ?? "") && !isForSome;
}
