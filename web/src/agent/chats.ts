import { reactive } from "vue";
import { chat, fetchMessages, stopSession } from "../api/agents";
import { ApiError, isRefusal } from "../api/call";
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

// Reads what is stored. A run that this page doesn't follow itself is looked at again until it ends, also when the
// server starts again meanwhile.
async function load(chat: Chat): Promise<void> {
  try {
    const { list, hasMore, isRunning } = await fetchMessages(chat.uid);
    const latest = entriesOf(list);
    // What the person has looked up of earlier times stays.
    const earlier = chat.entries.findIndex(({ key }) => key === latest[0]?.key);
    if (earlier > 0) latest.unshift(...chat.entries.slice(0, earlier));
    else chat.hasMore = hasMore;
    Object.assign(chat, { entries: latest, isRunning, isLoaded: true, problem: "" });
    if (isRunning) setTimeout(() => void load(chat), pollingPause);
    else chat.isStopping = false;
  } catch (error) {
    chat.problem = explain(error);
    if (chat.isRunning && isRefusal(error, "unreachable", "requestError.tooManyRequest")) {
      await new Promise((resolve) => setTimeout(resolve, pollingPause));
      return load(chat);
    }
    chat.isRunning = chat.isStopping = false;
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

const lastSaid = (entries: Entry[]) => entries.reduce((id, entry) => (entry.kind === "user" ? entry.id : id), 0);

// Takes away what stands between an earlier message and the one that has taken its place.
function cut(entries: Entry[], fromId: number, key: string) {
  const from = entries.findIndex((entry) => entry.kind === "user" && entry.id === fromId);
  const end = entries.findIndex((entry) => entry.key === key);
  if (from >= 0) entries.splice(from, end - from);
}

// Says something, in the place of the message `fromId` unless that is 0. "begun" learns the session's uid as soon as
// there is one. Resolves to false when the server hasn't taken it.
export async function say(open: Chat, message: string, images: string[], fromId: number, begun: (uid: string) => void) {
  const before = lastSaid(open.entries);
  open.problem = "";
  open.isRunning = true;
  const said = saidBy(message, images);
  open.entries.push(said);
  let hasEnded = false;
  let isRefused = false;
  let isStored = false;
  try {
    const saying = { sessionId: open.uid, message, images, agentUid: open.agentUid, fromId };
    await chat(
      saying,
      (event) => {
        if (event.type === "session" && !open.uid) {
          open.uid = event.sessionId;
          chats.set(open.uid, open);
          begun(open.uid);
        }
        if (event.type === "done" || event.type === "error") hasEnded = true;
        if (event.type === "user_message") {
          isStored = true;
          // It has waited for a run of another window, which was the one to stop.
          open.isStopping = false;
          cut(open.entries, fromId, said.key);
        }
        if (event.type === "error" && !isStored) throw new ApiError("error", event.content, event.text);
        continueWith(open.entries, event);
      },
      new AbortController().signal,
    );
  } catch (error) {
    open.problem = explain(error);
    isRefused = !isRefusal(error, "unreachable");
  }
  const { problem } = open;
  const isKnown = isRefused || (hasEnded && !open.isStopping);
  // The connection broke off, but the agent works on. Or it was stopped, and the server tells what is left.
  if (!isKnown && open.uid) await load(open);
  else open.isRunning = open.isStopping = false;
  if (isStored || (hasEnded && !isRefused) || lastSaid(open.entries) > before) return true;
  open.entries = open.entries.filter(({ key }) => key !== said.key);
  open.problem = problem;
  return false;
}

export async function stop(chat: Chat) {
  chat.isStopping = true;
  await stopSession(chat.uid);
}
