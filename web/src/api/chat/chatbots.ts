import { call, read } from "../call";
import { fetchAll, type Page, type Query } from "../page";
import { lastDays } from "../runs/figures";

// What starts a workflow in a chat: a command, or a message to an account of WeCom's customer service.
export interface BotCommand {
  id: number;
  workflowId: number; // 0 or less for an account without one
  name: string;
  bot: string; // the platform
  enabled: boolean;
  problem?: string; // why its bot hears nothing
  keyword?: string; // "/" for any text
  // Only of an account.
  workflowName?: string;
  openKfId?: string;
  link?: string;
}

export const listCommands = (platform: string) =>
  fetchAll((query: Query) => read<Page<BotCommand>>(`chatbot/${platform}`, { body: query }));

// With its workflow; an account also at WeCom.
export const deleteCommand = ({ workflowId, openKfId, bot }: BotCommand) =>
  call("chatbot/delete", { body: { workflowId, botId: openKfId ?? "", bot } });

export const listCommandNames = async () =>
  (await read<{ list: { value: number; label: string }[] | null }>("chatbot/list", { method: "GET" })).list ?? [];

export interface BotDays {
  dates: string[];
  counts: number[];
}

export interface BotFigures {
  chatbotId: number; // 0 when the project has none
  totalUser: number;
  activeUser: number;
  newUser: number;
  totalReceived: number;
  newUsers: BotDays;
  activeUsers: BotDays;
  messages: BotDays;
}

// Of a command's bot on the last days, seven for "". 0 is the newest command.
export async function fetchBotFigures(chatbotId: number, count: string): Promise<BotFigures> {
  const days = await lastDays(count);
  const ask = <Answer>(what: string) => read<Answer>(`chatbot/${what}`, { body: { chatbotId, ...days } });
  const [overview, newUsers, activeUsers, messages] = await Promise.all([
    ask<Pick<BotFigures, "totalUser" | "activeUser" | "newUser">>("bot_user_overview"),
    ask<BotDays>("daily_new_users"),
    ask<BotDays>("daily_active_users"),
    ask<BotDays & { chatbotId: number; totalReceived: number }>("daily_received_msg"),
  ]);
  const { chatbotId: id, totalReceived } = messages;
  return { ...overview, chatbotId: id, totalReceived, newUsers, activeUsers, messages };
}
