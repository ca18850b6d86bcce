import { read } from "../call";
import type { Page } from "../page";

// What a person, a node or a summary has said.
export interface ChatMessage {
  id: number;
  userId: string;
  sessionId: string;
  role: string; // "user", "assistant" or "system"
  content: string;
  createAt: string;
  isSummary: number;
  log: string;
}

// The tool whose result an agent has got with this message; "" when a person has written it.
export const toolOf = ({ log }: ChatMessage): string => /^\{"tool":"(\w+)"/.exec(log)?.[1] ?? "";

// The latest of one node, oldest first.
export const listMessages = async (workflowId: number, appInstId: string): Promise<ChatMessage[]> =>
  (await read<Page<ChatMessage>>("workflow/chat_history", { body: { workflowId, appInstId } })).list ?? [];
