import { reactive } from "vue";
import { chat, fetchMessages, stopSession, type AgentMessage } from "../api/agents/agents";
import { ApiError, isRefusal } from "../api/call";
import { explain } from "../api/explain";
import { closeEntries, continueWith, entriesOf, saidBy, type Entry } from "./conversation";
import { keepDraft, keptDraft } from "./drafts";

// A session that this page has open or has seen working. It goes on while the person looks at another one.
export interface Chat {
  uid: string; // "" until the first message is sent
  agentUid: string;
  isAgentGone: boolean; // the usual one will answer, which the person hasn't been told yet
  entries: Entry[];
  hasMore: boolean;
  isRunning: boolean;
  isQueued: boolean; // what was said last waits for the end of an earlier run
  pause: number; // so many seconds pass until the provider is asked again
  isStopping: boolean;
  isLoaded: boolean;
  problem: string;
  draft: string; // what the person is writing
  draftImages: string[];
}

const chats = reactive(new Map<string, Chat>());

export const isWorking = (uid: string) => chats.get(uid)?.isRunning ?? false;

const makeChat = (uid: string, agentUid: string): Chat =>
  reactive({
    uid,
    agentUid,
    isAgentGone: false,
    entries: [],
    hasMore: false,
    isRunning: false,
    isQueued: false,
    pause: 0,
    isStopping: false,
    isLoaded: !uid,
    problem: "",
    draft: keptDraft(uid),
    draftImages: [],
  });

// The one that no session belongs to yet. Its draft waits while the person looks at others.
let unsent: Chat | undefined;
export function newChat(agentUid: string): Chat {
  if (!unsent || unsent.uid || unsent.entries.length > 0) unsent = makeChat("", agentUid);
  unsent.agentUid = agentUid;
  return unsent;
}

const pollingPause = 1000;

// Reads what is stored. A run that this page doesn't follow itself is looked at again until it ends, also when the
// server starts again meanwhile.
async function load(chat: Chat): Promise<void> {
  try {
    const { list, hasMore, isRunning, agentUid, isAgentGone = false, draft } = await fetchMessages(chat.uid);
    const latest = entriesOf(list, 0, draft);
    if (!isRunning) closeEntries(latest, list);
    // What the person has looked up of earlier times stays.
    const first = list[0]?.id ?? 0;
    const earlier = chat.entries.filter(({ row = 0 }) => row > 0 && row < first);
    if (earlier.length === 0) chat.hasMore = hasMore;
    Object.assign(chat, { entries: [...earlier, ...latest], isRunning, isLoaded: true, isAgentGone, problem: "" });
    if (agentUid !== undefined) chat.agentUid = agentUid;
    if (isRunning) void follow(chat, list).catch(() => load(chat));
    else chat.isStopping = false;
  } catch (error) {
    chat.problem = explain(error);
    if (chat.isRunning && isRefusal(error, "unreachable", "requestError.tooManyRequest")) {
      await pause();
      return load(chat);
    }
    chat.isRunning = chat.isStopping = false;
  }
}

const pause = () => new Promise((resolve) => setTimeout(resolve, pollingPause));

// Adds what comes behind the last question, and reads again only what can still change.
async function follow(chat: Chat, stored: AgentMessage[]) {
  const question = stored.map(({ role }) => role).lastIndexOf("user");
  const before = stored[question]?.id ?? (stored[0]?.id ?? 1) - 1;
  let rows = stored.slice(question + 1);
  for (;;) {
    await pause();
    const changing = rows.find(({ metadata }) => /"status":"(running|draft)"/.test(metadata ?? ""));
    const sinceId = changing?.id ?? (rows.at(-1)?.id ?? before) + 1;
    const { list, isRunning, draft } = await fetchMessages(chat.uid, { sinceId });
    // The whole conversation tells how it has ended.
    if (!isRunning) return load(chat);
    rows = [...rows.filter(({ id }) => id < sinceId), ...list];
    const earlier = chat.entries.filter(({ row = 0 }) => row > 0 && row <= before);
    chat.entries = [...earlier, ...entriesOf(rows, before, draft)];
  }
}

export function openChat(uid: string, agentUid: string): Chat {
  let chat = chats.get(uid);
  if (!chat) {
    chat = makeChat(uid, agentUid);
    chats.set(uid, chat);
  }
  chat.problem = "";
  if (!chat.isRunning) void load(chat);
  return chat;
}

// Another window may have gone on with it.
export function renewChat(chat: Chat) {
  if (chat.uid && !chat.isRunning && !chat.problem) void load(chat);
}

export async function loadEarlier(chat: Chat) {
  const beforeId = chat.entries.find(({ row = 0 }) => row > 0)?.row;
  if (!beforeId) return;
  const { list, hasMore } = await fetchMessages(chat.uid, { beforeId });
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
    const saying = { sessionId: open.uid, message, images, agentUid: open.agentUid, fromId, lastId: before };
    await chat(
      saying,
      (event) => {
        if (event.type === "session" && !open.uid) {
          keepDraft("", "");
          open.uid = event.sessionId;
          keepDraft(open.uid, open.draft);
          chats.set(open.uid, open);
          begun(open.uid);
        }
        if (event.type === "done" || event.type === "error") hasEnded = true;
        if (event.type === "waiting") open.isQueued = true;
        open.pause = event.type === "busy" ? event.seconds : 0;
        if (event.type === "user_message") {
          open.isQueued = false;
          isStored = true;
          open.isAgentGone = false;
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
  open.isQueued = false;
  open.pause = 0;
  const { problem } = open;
  // The connection broke off, but the agent works on.
  if (!isRefused && !hasEnded && open.uid) await load(open);
  else open.isRunning = open.isStopping = false;
  // Another window may have changed the conversation.
  if (isRefused && !isStored && fromId > 0) await load(open);
  if (isStored || (!isRefused && (hasEnded || lastSaid(open.entries) > before))) return true;
  open.entries = open.entries.filter(({ key }) => key !== said.key);
  open.problem = problem;
  return false;
}

export async function stop(chat: Chat) {
  chat.isStopping = true;
  await stopSession(chat.uid);
}
