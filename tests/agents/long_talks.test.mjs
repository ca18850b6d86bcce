// People talk for hours, with pictures: nothing that was said is lost, cut or paid for twice.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { callTools, messagesOf, say, startChats } from "./chats.mjs";

let models, owner, stop, mariadb;
before(async () => {
  mariadb = await startDatabase("mariadb");
  ({ models, owner, stop } = await startChats({ settings: mysqlSettings(mariadb.account) }));
});
after(async () => {
  await stop?.();
  await mariadb?.stop();
});

const picture = (megabytes) => `data:image/png;base64,${"iVBO".repeat((megabytes * (1 << 20)) / 3)}`;
const contents = async (session) => (await messagesOf(owner, session)).map(({ content }) => content);

test("a changed message takes the place of what was said from there on, once it is stored", async () => {
  const { session } = await say(owner, "one");
  await say(owner, "two", { sessionId: session });
  await say(owner, "three", { sessionId: session });
  const [, , two] = await messagesOf(owner, session);
  const before = await contents(session);
  const change = (message, more) => say(owner, message, { sessionId: session, fromId: two.id, ...more });

  // What can't be stored changes nothing, and no model is paid for it.
  const asked = models.questions.length;
  const refused = await change("2", { images: [picture(7), picture(7)] });
  const { text } = refused.events.find(({ type }) => type === "error");
  assert.equal(text.key, "error.too_large");
  assert.equal(models.questions.length, asked);
  assert.deepEqual(await contents(session), before);

  await change("2");
  assert.deepEqual(await contents(session), ["one", "You said: one", "2", "You said: 2"]);
  const { messages } = models.questions.findLast(({ messages: [{ text }] }) => text.includes("# Rules"));
  assert.deepEqual(
    messages.slice(1).map(({ text }) => text),
    ["one", "You said: one", "2"],
  );
  assert.equal((await change("3")).error.message, "message not found");
});

test("pictures neither push out what was said before nor fill the traces", async () => {
  const { session } = await say(owner, "Plan A is green.");
  const images = [picture(1), picture(1)];
  await say(owner, "Plan B looks so.", { sessionId: session, images });
  const { events } = await say(owner, "What differs from plan A?", { sessionId: session });
  const { messages } = models.questions.findLast(({ messages: [{ text }] }) => text.includes("# Rules"));
  assert.deepEqual(
    messages.filter(({ role }) => role === "user").map(({ text }) => text),
    ["Plan A is green.", "Plan B looks so.", "What differs from plan A?"],
  );
  const { traceUid } = events.find(({ type }) => type === "usage");
  let payload;
  for (let tries = 0; !payload?.request && tries < 100; ++tries) {
    const { list } = await owner.get(`/v1/agent_trace/${traceUid}/spans`);
    const call = list?.find(({ type }) => type === "llm");
    if (call) payload = await owner.get(`/v1/agent_trace/span/${call.uid}/payload`);
    await pause(50);
  }
  const shown = JSON.parse(payload.request).messages.filter(({ images }) => images);
  assert.deepEqual(
    shown.map(({ images }) => images),
    [["[image]", "[image]"]],
  );
});

test("one result fits into the window of its agent, also one that is no text", async () => {
  models.window = 60_000;
  const card = { name: "Small", compactionEnabled: true, compactionMaxTokens: 60_000, compactionReserveTokens: 8000 };
  const { uid: agentUid } = await owner.post("/v1/agent/create", { ...card, builtinTools: ["bash"] });
  const command = "head -c 190000 /dev/zero | tr '\\0' '\\377'";
  const { text, error, read } = await callTools(models, owner, [["bash", { command }]], { agentUid });
  assert.deepEqual([text, error], ["Done.", ""]);
  assert.match(read[0], /bytes left out/);
  models.window = models.answer = undefined;
});

test("a change takes away nothing that was said in another window", async () => {
  models.answer = ({ messages }) => ({ text: `You said: ${messages.at(-1).text}` });
  const { session } = await say(owner, "one");
  await say(owner, "two", { sessionId: session });
  const [one, , two] = await messagesOf(owner, session);
  await say(owner, "three", { sessionId: session });
  const change = (lastId) => say(owner, "1", { sessionId: session, fromId: one.id, lastId });
  assert.equal((await change(two.id)).error.text.key, "agent.said_meanwhile");
  assert.equal((await messagesOf(owner, session)).length, 6);
  await change((await messagesOf(owner, session)).at(-2).id);
  assert.deepEqual(await contents(session), ["1", "You said: 1"]);
});

test("a folder is emptied of what its list shows", async () => {
  const { uid: folderUid } = await owner.post("/v1/agent/session-folders", { name: "Attic" });
  const titles = async (archived) =>
    (await owner.get(`/v1/agent/sessions?scope=&archived=${archived}`)).list
      .filter((session) => session.folderUid === folderUid)
      .map(({ title }) => title);
  for (const title of ["Current", "Archived"]) {
    const { uid } = await owner.post("/v1/agent/sessions", { title });
    await owner.send("PUT", `/v1/agent/sessions/${uid}/folder`, { folderUid });
    if (title === "Archived") await owner.send("PUT", `/v1/agent/sessions/${uid}/archive`, { archived: true });
  }
  const empty = (query) => owner.send("DELETE", `/v1/agent/session-folders/${folderUid}/sessions${query}`);
  await empty("?scope=archived&archived=1");
  assert.deepEqual([await titles(0), await titles(1)], [["Current"], []]);
  await empty("");
  assert.deepEqual(await titles(0), []);
});

test("a conversation whose agent was deleted says so, until somebody else has answered", async () => {
  const { uid: agentUid } = await owner.post("/v1/agent/create", { name: "Gone" });
  const { session } = await say(owner, "Hello", { agentUid });
  const isGone = async () => (await owner.get(`/v1/agent/sessions/${session}/messages`)).isAgentGone;
  assert.equal(await isGone(), undefined);
  await owner.send("DELETE", `/v1/agent/${agentUid}`);
  assert.equal(await isGone(), true);
  await say(owner, "Still there?", { sessionId: session });
  assert.equal(await isGone(), undefined);
});

test("every folder shows its conversations, however many there are", async () => {
  models.answer = () => ({ text: "Yes." });
  const create = async (title) => (await owner.post("/v1/agent/sessions", { title })).uid;
  const old = await create("Old");
  const { uid: folderUid } = await owner.post("/v1/agent/session-folders", { name: "Garden" });
  await owner.send("PUT", `/v1/agent/sessions/${old}/folder`, { folderUid });
  for (let count = 0; count < 4; ++count) await create(`New ${count}`);
  const titles = async (more) =>
    (await owner.get(`/v1/agent/sessions?pageSize=3&scope=chat${more}`)).list.map(({ title }) => title).sort();
  assert.deepEqual(await titles("&eachFolder=1"), ["New 1", "New 2", "New 3", "Old"]);
  assert.deepEqual(await titles(""), ["New 1", "New 2", "New 3"]);
});

test("the chat's own words come with the key of their text", async () => {
  const { session } = await say(owner, "Hello");
  const { events } = await say(owner, "/compact", { sessionId: session });
  const { content, text } = events.find(({ type }) => type === "content");
  assert.match(content, /上下文已压缩/);
  assert.deepEqual([text.key, text.values.messages], ["agent.compacted", "2"]);
  const { metadata } = (await messagesOf(owner, session)).at(-1);
  assert.deepEqual(JSON.parse(metadata).text, text);
});
