import { liveStart, type Node, type Workflow } from "../document";
import { findType } from "../nodeTypes";
import type { Resources } from "../resources";

type Agents = Resources["agents"];

// That it is, or that it calls.
const agentsOf = ({ parameters }: Node, agents: Agents) => {
  const chosen = [parameters.agent_uid, parameters.sub_agents].flat();
  return agents?.filter(({ uid }) => chosen.includes(uid)) ?? [];
};

// Whether people whom nobody knows can have this agent run commands, or one of `agents` that it is or calls.
function opensCommands(workflow: Workflow, node: Node, agents: Agents): boolean {
  const runsCommands =
    [node.parameters.builtin_tools].flat().includes("bash") ||
    agentsOf(node, agents).some((agent) => agent.runsCommands);
  const start = liveStart(workflow);
  if (!start || !runsCommands) return false;
  const isForSome = start.parameters.targets?.toString().trim();
  return Boolean(findType(start.template)?.byAnybody) && !isForSome;
}

// Whether others than members can begin a run, in which the default agent has no more than anybody may have.
function limitsDefaultAgent(workflow: Workflow, node: Node, agents: Agents): boolean {
  const start = liveStart(workflow);
  const type = start && findType(start.template);
  return Boolean(type && !type.byMembers) && agentsOf(node, agents).some((agent) => agent.isDefault);
}

// What the author of an agent should know of those who talk to it: keys of texts.
export const strangersNotes = (workflow: Workflow, node: Node, agents: Agents): string[] => [
  ...(opensCommands(workflow, node, agents) ? ["field.strangers_run_commands"] : []),
  ...(limitsDefaultAgent(workflow, node, agents) ? ["field.strangers_limit_agent"] : []),
];
