import { call } from "./call";
import type { Page } from "./page";

// What a person, a node or a summary has said.
export interface ChatMessage {
  id: number;
  userId: string;
  sessionId: string;
  role: string; // "user", "assistant" or "system"
  content: string;
  createAt: string;
  isSummary: number;
}

// The latest of one node, oldest first.
export const listMessages = async (workflowId: number, appInstId: string): Promise<ChatMessage[]> =>
  (await call<Page<ChatMessage>>("workflow/chat_history", { body: { workflowId, appInstId } })).list ?? [];
