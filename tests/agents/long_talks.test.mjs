// People talk for hours, with pictures: nothing that was said is lost, cut or paid for twice.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { tryNode, until } from "../api/trials.mjs";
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

const isSummary = ({ messages: [{ text }] }) => /summari[sz]ation assistant|memory compression/.test(text);
// Has the model read so many bytes, one piece in each turn.
function readPieces(count, bytes) {
  models.answer = (question) => {
    if (isSummary(question)) return { text: "They have read." };
    const { role, text } = question.messages.at(-1);
    const read = role === "tool" ? question.messages.filter((each) => each.role === "tool").length : 0;
    const piece = role === "tool" ? (Number(/^\d+/.exec(text)) || read) + 1 : 1;
    if (piece > count || !question.messages.findLast((each) => each.text?.startsWith("Read"))) return { text: "Done." };
    return { calls: [{ name: "bash", args: { command: `echo ${piece}; head -c ${bytes} /dev/zero | tr '\\0' x` } }] };
  };
}

test("an agent with a small window reads texts whole, and seldom sums up", async () => {
  models.window = 32_000;
  const card = { name: "Local", compactionEnabled: true, compactionMaxTokens: 32_000, skills: ["workflow"] };
  const { uid: agentUid } = await owner.post("/v1/agent/create", { ...card, builtinTools: ["bash"] });
  readPieces(6, 12_000);
  const asked = models.questions.length;
  const { text, error, session } = await say(owner, "Read", { agentUid });
  assert.deepEqual([text, error], ["Done.", ""]);
  const questions = models.questions.slice(asked);
  const results = questions.flatMap(({ messages }) => messages.filter(({ role }) => role === "tool"));
  assert.ok(results.every(({ text }) => text.length > 12_000));
  const summaries = questions.filter(isSummary).length;
  assert.ok(summaries > 0 && summaries <= 3, `${summaries} summaries`);

  // What a run has summed up, the next one reads.
  models.answer = () => ({ text: "Yes." });
  await say(owner, "All?", { sessionId: session });
  assert.equal(models.questions.slice(asked).filter(isSummary).length, summaries);
  assert.match(models.questions.at(-1).messages[1].text, /They have read/);
  models.window = models.answer = undefined;
});

test("a text that no model can read is named, and doesn't stand in the way of the next", async () => {
  models.window = 128_000;
  models.answer = () => ({ text: "Yes." });
  const { session } = await say(owner, "I am Ann.");
  await say(owner, "This is my story.", { sessionId: session });
  const asked = models.questions.length;
  const { events } = await say(owner, "a".repeat(500_000), { sessionId: session });
  assert.equal(events.find(({ type }) => type === "error").text.key, "agent.window_full");
  const { error } = await say(owner, "Then read this.", { sessionId: session });
  assert.equal(error, "");
  assert.equal(models.questions.length, asked + 1, "no summary would have helped");
  const { messages } = models.questions.at(-1);
  assert.equal(messages[1].text, "I am Ann.");
  assert.match(messages[5].text, /left out/);
  models.window = undefined;
});

test("the agent of a workflow stays within its model's window, whatever it remembers", async () => {
  models.window = 128_000;
  const work = async (input, more) => {
    const asked = models.questions.length;
    const { output, error } = await tryNode(owner, "quenrift-agent", { input, builtin_tools: ["bash"], ...more });
    assert.deepEqual([output.content, error], ["Done.", ""]);
    const questions = models.questions.slice(asked);
    const runs = async () => (await owner.get(`/v1/agent_trace/execution/${output.runId}`)).list;
    await until(async () => (await runs())[0]?.status === "done");
    const [{ llmCalls }] = await runs();
    assert.equal(llmCalls, questions.length, "the trace has every call");
    assert.equal(output.token, 17 * questions.length, "and so has the bill");
    return questions.filter(isSummary).length;
  };
  readPieces(9, 60_000);
  assert.ok((await work("Read")) > 0);

  const memory = { enable_conversion_history: true };
  readPieces(2, 139_000);
  await work("Read", memory);
  readPieces(0);
  assert.equal(await work("Small", memory), 0);
  const summed = { ...memory, enable_memory_compression: true };
  assert.deepEqual([await work("More", summed), await work("Still more", summed)], [1, 0]);

  // What a tool has done for a question without an answer isn't taken for the person's words.
  const order = { name: "bash", args: { command: "echo ordered; head -c 139000 /dev/zero | tr '\\0' x" } };
  models.answer = ({ messages }) =>
    messages.filter(({ role }) => role === "tool").length > 1
      ? { status: 400, error: "out of order" }
      : { calls: [order] };
  await tryNode(owner, "quenrift-agent", { input: "Order", builtin_tools: ["bash"], ...summed });
  readPieces(0);
  await work("Order", summed);
  assert.match(models.questions.findLast(isSummary).messages[1].text, /You called the tool bash.*echo ordered/);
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
  // What the summary has cost is on record.
  const traces = async () => (await owner.get(`/v1/agent_trace/session/${session}`)).list;
  await until(async () =>
    (await traces()).some(({ prompt, status, llmCalls }) => `${prompt} ${status} ${llmCalls}` === "/compact done 1"),
  );
});

test("a long first message is summed up as all else, and the person sees when that fails", async () => {
  models.window = 32_000;
  const card = { compactionEnabled: true, compactionMaxTokens: 32_000, builtinTools: ["bash"] };
  for (const fails of [false, true]) {
    models.answer = (question) => {
      if (!isSummary(question)) return { text: "y".repeat(9000) };
      return fails ? { status: 400 } : { text: "The lease ends in May." };
    };
    const { uid: agentUid } = await owner.post("/v1/agent/create", { name: `Lawyer ${fails}`, ...card });
    const { session } = await say(owner, `My lease: ${"word ".repeat(7200)}`, { agentUid });
    const isGone = () => !JSON.stringify(models.questions.at(-1).messages).includes("My lease: ");
    let said;
    do said = await say(owner, "And then?", { sessionId: session });
    while (!isGone());
    const note = said.events.find(({ type }) => type === "stopped")?.status;
    const knows = JSON.stringify(models.questions.at(-1).messages).includes("ends in May");
    assert.deepEqual([note, knows], fails ? ["left_out", false] : [undefined, true]);
  }
  models.window = models.answer = undefined;
});
