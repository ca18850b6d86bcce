import { reactive } from "vue";
import { chat, cutMessages, fetchMessages, stopSession } from "../api/agents";
import { explain } from "../api/explain";
import { continueWith, entriesOf, saidBy, type Entry } from "./conversation";

// A session that this page has open or has seen working. It goes on while the person looks at another one.
export interface Chat {
  uid: string; // "" until the first message is sent
  agentUid: string;
  entries: Entry[];
  hasMore: boolean;
  isRunning: boolean;
  isStopping: boolean;
  isLoaded: boolean;
  problem: string;
}

const chats = reactive(new Map<string, Chat>());

export const isWorking = (uid: string) => chats.get(uid)?.isRunning ?? false;

export const newChat = (agentUid: string): Chat =>
  reactive({
    uid: "",
    agentUid,
    entries: [],
    hasMore: false,
    isRunning: false,
    isStopping: false,
    isLoaded: true,
    problem: "",
  });

const pollingPause = 1500;

// Reads what is stored. A run that this page doesn't follow itself is looked at again until it ends.
async function load(chat: Chat) {
  try {
    const { list, hasMore, isRunning } = await fetchMessages(chat.uid);
    chat.entries = entriesOf(list);
    Object.assign(chat, { hasMore, isRunning, isLoaded: true, problem: "" });
    if (isRunning) setTimeout(() => void load(chat), pollingPause);
    else chat.isStopping = false;
  } catch (error) {
    chat.problem = explain(error);
  }
}

export function openChat(uid: string, agentUid: string): Chat {
  let chat = chats.get(uid);
  if (!chat) {
    chats.set(uid, Object.assign(newChat(agentUid), { uid, isLoaded: false }));
    chat = chats.get(uid)!;
  }
  if (!chat.isRunning) void load(chat);
  return chat;
}

export async function loadEarlier(chat: Chat) {
  const first = chat.entries.find(({ key }) => /^\d+$/.test(key));
  if (!first) return;
  const { list, hasMore } = await fetchMessages(chat.uid, Number(first.key));
  chat.entries.unshift(...entriesOf(list));
  chat.hasMore = hasMore;
}

// Says something. "begun" learns the session's uid as soon as there is one.
export async function say(open: Chat, message: string, images: string[], begun: (uid: string) => void) {
  open.problem = "";
  open.isRunning = true;
  open.entries.push(saidBy(message, images));
  let hasEnded = false;
  try {
    const saying = { sessionId: open.uid, message, images, agentUid: open.agentUid };
    await chat(
      saying,
      (event) => {
        if (event.type === "session" && !open.uid) {
          open.uid = event.sessionId;
          chats.set(open.uid, open);
          begun(open.uid);
        }
        if (event.type === "done" || event.type === "error") hasEnded = true;
        continueWith(open.entries, event);
      },
      new AbortController().signal,
    );
  } catch (error) {
    open.problem = explain(error);
  }
  const isKnown = hasEnded && !open.isStopping;
  open.isRunning = open.isStopping = false;
  // The connection broke off, but the agent works on. Or it was stopped, and the server tells what is left.
  if (!isKnown && open.uid) await load(open);
}

export async function stop(chat: Chat) {
  chat.isStopping = true;
  await stopSession(chat.uid);
}

// Takes back what was said from this message on.
export async function cut(chat: Chat, id: number) {
  await cutMessages(chat.uid, id);
  chat.entries.splice(chat.entries.findIndex((entry) => entry.kind === "user" && entry.id === id));
}
