import { reactive, ref } from "vue";
import { chat, fetchMessages, stopSession, type AgentMessage } from "../api/agents/agents";
import { ApiError, isRefusal } from "../api/call";
import { explain } from "../api/explain";
import { attempt } from "../forms/attempt";
import { session } from "../session/session";
import { onSignOut } from "../state/people";
import { closeEntries, continueWith, entriesOf, saidBy, type Entry } from "./conversation";
import { giveBack, keepWriting, recallWriting, type Change, type Writing } from "./drafts";

// A session that this page has open or has seen working. It goes on while the person looks at another one.
export interface Chat extends Writing {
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
}

const chats = reactive(new Map<string, Chat>());

export const isWorking = (uid: string) => chats.get(uid)?.isRunning ?? false;

function makeChat(uid: string, agentUid: string): Chat {
  const chat: Chat = reactive({
    ...recallWriting(uid),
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
  });
  keepWriting(chat);
  return chat;
}

// Somebody else may have signed in since.
const isOwn = ({ user }: Chat) => user === session.me?.user;

// Those that no session belongs to yet, one for each person and project. They wait while the person looks at others, also
// with a message that is still on its way.
const unsent = new Map<string, Chat>();
export function newChat(agentUid: string): Chat {
  const place = `${session.me?.user} ${session.project}`;
  let chat = unsent.get(place);
  if (!chat || chat.uid) {
    chat = makeChat("", agentUid);
    unsent.set(place, chat);
  }
  if (!chat.isRunning) chat.agentUid = agentUid;
  return chat;
}

onSignOut((person) => {
  for (const kept of [chats, unsent]) for (const [key, { user }] of kept) if (user === person) kept.delete(key);
});

const pollingPause = 1000;

// Reads what is stored. A run that this page doesn't follow itself is looked at again until it ends, also when the
// server starts again meanwhile.
async function load(chat: Chat): Promise<void> {
  try {
    const { list, hasMore, isRunning, agentUid, isAgentGone = false, draft } = await fetchMessages(chat.uid);
    const latest = entriesOf(list, 0, draft);
    if (!isRunning) closeEntries(latest, list);
    if (!chat.isLoaded) findPictures(chat.change, latest);
    replaceFrom(chat, list[0]?.id ?? 0, latest, hasMore);
    Object.assign(chat, { isRunning, isLoaded: true, isAgentGone, problem: "" });
    if (agentUid !== undefined) chat.agentUid = agentUid;
    if (isRunning) void follow(chat, list).catch(() => load(chat));
    else chat.isStopping = false;
  } catch (error) {
    chat.problem = explain(error);
    if (chat.isRunning && isRefusal(error, "unreachable", "requestError.tooManyRequest")) {
      await pause();
      return load(chat);
    }
    // The person may have been shut out, and what was at work then has ended.
    closeEntries(chat.entries, []);
    chat.isRunning = chat.isStopping = false;
  }
}

// Shows these in the place of all from the row "first" on. What the person has looked up of earlier times stays, if the
// two have a row in common: else another window has deleted some of it, or said so much that there is a gap.
function replaceFrom(chat: Chat, first: number, latest: Entry[], hasMore: boolean) {
  const rows = new Set(latest.map(({ row }) => row));
  const isJoined = chat.entries.some(({ row }) => row && rows.has(row));
  const earlier = isJoined ? chat.entries.filter(({ row = 0 }) => row > 0 && row < first) : [];
  if (earlier.length === 0) chat.hasMore = hasMore;
  chat.entries = [...earlier, ...latest];
}

// A change that has outlived the page has lost those of the message.
function findPictures(change: Change | undefined, entries: Entry[]) {
  const changed = entries.find((entry) => entry.kind === "user" && entry.id === change?.id);
  if (changed?.kind === "user") change!.images.push(...changed.images);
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
  if (!chat || !isOwn(chat)) {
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

const lastSaid = (entries: Entry[]) => Math.max(0, ...entries.map((entry) => (entry.kind === "user" ? entry.id : 0)));

// Whether somebody has said this after all that the entries show. Other windows may have said something else.
function isNewIn(entries: Entry[], message: string) {
  const newest = lastSaid(entries);
  return (entry: Entry) => entry.kind === "user" && entry.id > newest && entry.text.trim() === message.trim();
}

// Takes away what stands between an earlier message and the one that has taken its place.
function cut(entries: Entry[], fromId: number, key: string) {
  if (fromId === 0) return;
  const from = entries.findIndex((entry) => entry.kind === "user" && entry.id === fromId);
  const end = entries.findIndex((entry) => entry.key === key);
  if (from >= 0) entries.splice(from, end - from);
}

// Counts what may have changed in the list of sessions.
export const listChanges = ref(0);
const noteChange = () => void ++listChanges.value;

// The model that names a session may take up to 20 seconds.
function awaitName() {
  for (const seconds of [2, 6, 21]) setTimeout(noteChange, 1000 * seconds);
}

function begin(open: Chat, uid: string) {
  if (open.uid) return;
  open.uid = uid;
  chats.set(uid, open);
  noteChange();
}

// Shows what another window has said before this message, and what was answered there.
async function catchUp(open: Chat, said: Entry, beforeId: number) {
  const { list, hasMore } = await fetchMessages(open.uid, { beforeId });
  const latest = entriesOf(list);
  closeEntries(latest, list);
  const at = open.entries.findIndex(({ key }) => key === said.key);
  if (at >= 0) replaceFrom(open, list[0]?.id ?? 0, [...latest, ...open.entries.slice(at)], hasMore);
}

// The message is stored, and its run has begun.
function settle(open: Chat, said: Entry, id: number, fromId: number) {
  open.isAgentGone = false;
  cut(open.entries, fromId, said.key);
  // Until now there was no run to stop. While it waited for that of another window, that one was meant.
  if (open.isStopping && !open.isQueued) void attempt(() => stop(open));
  else open.isStopping = false;
  // If it fails, the person sees the rest on coming back to the window.
  if (open.isQueued) void catchUp(open, said, id).catch(() => {});
  open.isQueued = false;
}

// What couldn't be sent waits as a draft, wherever the person is by now.
function takeBack(open: Chat, text: string, images: string[], fromId: number) {
  // Another window may have taken away the message that was to be changed.
  const changed = open.entries.find((entry) => entry.kind === "user" && fromId > 0 && entry.id === fromId);
  // It was only asked again, and still stands there.
  if (changed?.kind === "user" && changed.text === text) return;
  if (changed && !open.change) open.change = { id: fromId, text, images };
  else giveBack(open, text, images);
}

// Says something, in the place of the message `fromId` unless that is 0.
export async function say(open: Chat, message: string, images: string[], fromId: number) {
  const before = lastSaid(open.entries);
  const isThisOne = isNewIn(open.entries, message);
  open.problem = "";
  open.isRunning = true;
  open.sending = message;
  const said = saidBy(message, images);
  open.entries.push(said);
  let hasEnded = false;
  let isRefused = false;
  let isStored = false;
  let problem = "";
  try {
    const saying = { sessionId: open.uid, message, images, agentUid: open.agentUid, fromId, lastId: before };
    await chat(
      saying,
      (event) => {
        open.sending = "";
        if (event.type === "session") begin(open, event.sessionId);
        if (event.type === "done" || event.type === "error") hasEnded = true;
        if (event.type === "done" && event.isNaming) awaitName();
        if (event.type === "waiting") open.isQueued = true;
        open.pause = event.type === "busy" ? event.seconds : 0;
        if (event.type === "error" && !isStored) throw new ApiError("error", event.content, event.text);
        continueWith(open.entries, event);
        if (event.type !== "user_message") return;
        isStored = true;
        settle(open, said, event.id, fromId);
      },
      new AbortController().signal,
    );
  } catch (error) {
    problem = explain(error);
    isRefused = !isRefusal(error, "unreachable");
    // Else it isn't known yet whether the message has arrived.
    if (isRefused) open.problem = problem;
  }
  open.isQueued = false;
  open.pause = 0;
  // The connection broke off, but the agent works on. Or it was a command, of which no event tells the row.
  if (!isRefused && !(hasEnded && isStored) && open.uid) await load(open);
  else open.isRunning = open.isStopping = false;
  // Another window may have changed the conversation.
  if (isRefused && !isStored && fromId > 0) await load(open);
  if (!isStored && (isRefused || (!hasEnded && !open.entries.some(isThisOne)))) {
    open.entries = open.entries.filter(({ key }) => key !== said.key);
    open.problem = problem;
    takeBack(open, message, images, fromId);
  }
  open.sending = "";
  noteChange();
}

export async function stop(open: Chat) {
  open.isStopping = true;
  // Its first message is still on its way: settle() stops it.
  if (!open.uid) return;
  try {
    await stopSession(open.uid);
  } catch (error) {
    open.isStopping = false;
    throw error;
  }
}
