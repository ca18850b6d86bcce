import { t } from "../../state/language";
import type { Page } from "../page";

// The server names the agent that everybody has in the language in which it was first needed. These are all such names,
// also those of earlier versions.
const givenNames = [
  "Default Agent",
  "Standard-Agent",
  "Agente padrão",
  "Агент по умолчанию",
  "默认智能体",
  "預設智慧體",
  "預設 AI 代理",
];

// Until somebody renames that agent, each reader sees its name in their own language.
export const shownName = (name: string): string => (givenNames.includes(name) ? t("default_agent_name") : name);

export const withAgentNames = <Item extends { agentName: string }>({ total, list }: Page<Item>): Page<Item> => ({
  total,
  list: list?.map((item) => ({ ...item, agentName: shownName(item.agentName) })) ?? [],
});
