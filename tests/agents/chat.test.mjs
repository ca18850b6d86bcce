// People talk with agents: what streams in, what is stored, and what the next turn still knows.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { colleague, query } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { callTools, messagesOf, say, startChats } from "./chats.mjs";

let models, server, owner, stop;
before(async () => ({ models, server, owner, stop } = await startChats()));
after(() => stop?.());

const types = ({ events }) => events.map(({ type }) => type).filter((type, at, all) => type !== all[at - 1]);

test("an answer streams in, is stored, and names the session", async () => {
  models.replies.push({ reasoning: "Let me see.", text: "It <b>is</b> noon." });
  let nameSession;
  models.title = new Promise((resolve) => (nameSession = resolve));
  const first = await say(owner, "What time is it, and how late will it be in an hour?");
  assert.deepEqual(types(first), ["session", "user_message", "thinking", "content", "usage", "done"]);
  assert.equal(first.text, "It <b>is</b> noon.");
  const rows = await messagesOf(owner, first.session);
  assert.deepEqual(
    rows.map(({ role, content }) => [role, content]),
    [
      ["user", "What time is it, and how late will it be in an hour?"],
      ["assistant", "It <b>is</b> noon."],
    ],
  );
  const { thinking, usage } = JSON.parse(rows[1].metadata);
  assert.deepEqual([thinking, usage.llmCalls], [["Let me see."], 1]);
  assert.ok(!("raw" in rows[1]));
  // Nobody waits for the name: the answer has ended already.
  nameSession('"Time of day".');
  const titleOf = async () => (await owner.get("/v1/agent/sessions")).list[0].title;
  for (let tries = 0; (await titleOf()) !== "Time of day" && tries < 50; ++tries) await pause(50);
  assert.equal(await titleOf(), "Time of day");

  const german = { send: (method, path, body) => owner.send(method, path, body, { Lang: "de" }) };
  const second = await say(german, "And now?", { sessionId: first.session });
  assert.equal(second.session, first.session);
  assert.deepEqual(
    models.questions.at(-1).messages.map(({ role, text }) => (role === "system" ? text.match(/in German/)?.[0] : text)),
    ["in German", "What time is it, and how late will it be in an hour?", "It <b>is</b> noon.", "And now?"],
  );
});

test("a session whose first answer has failed is named after the next, unless a person was faster", async () => {
  const begin = async () => {
    models.replies.push({ status: 400, error: "no" });
    const { session: sessionId } = await say(owner, "Will it rain tomorrow, or not?");
    return sessionId;
  };
  const [own, other] = [await begin(), await begin()];
  await owner.send("PUT", `/v1/agent/sessions/${own}`, { title: "My own" });
  models.title = "Weather";
  for (const sessionId of [own, other]) await say(owner, "Go on", { sessionId });
  const titleOf = async (session) =>
    (await owner.get("/v1/agent/sessions")).list.find(({ uid }) => uid === session).title;
  await until(async () => (await titleOf(other)) === "Weather", "it is named");
  assert.equal(await titleOf(own), "My own");
});

test("the server ends at once, also while a session is being named", async () => {
  await new Promise((resolve) => {
    models.title = { then: resolve }; // asked for, and never given
    void say(owner, "Name me");
  });
  const began = Date.now();
  await server.end();
  assert.ok(Date.now() - began < 7000, `it took ${Date.now() - began} ms`);
  models.title = "A conversation";
  await server.start();
});

test("a model that only reasons is asked again, and the page says so if that doesn't help", async () => {
  const silent = { reasoning: "They want a greeting." };
  models.replies.push(silent, { text: "Hello" });
  const first = await say(owner, "Hi");
  assert.deepEqual([first.text, first.error], ["Hello", ""]);
  models.replies.push(silent, silent, silent);
  const { text, events } = await say(owner, "Hello?", { sessionId: first.session });
  const told = events.find(({ type }) => type === "error").text.key;
  assert.deepEqual([text, told], ["", "agent.empty_answers"]);
  const { metadata } = (await messagesOf(owner, first.session)).at(-1);
  assert.equal(JSON.parse(metadata).failure.key, told, "the stored answer is empty");
  await say(owner, "Well?", { sessionId: first.session });
  assert.equal(models.refused.length, 0, `${models.refused}`);
});

test("an answer that the model had no room for says so, and can go on", async () => {
  models.replies.push({ text: "Tea is", stop: "length" });
  const first = await say(owner, "What is tea?");
  assert.deepEqual([first.text, first.error], ["Tea is", ""]);
  assert.equal(first.events.find(({ type }) => type === "stopped")?.status, "cut_off");
  assert.equal(JSON.parse((await messagesOf(owner, first.session)).at(-1).metadata).status, "cut_off");
  await say(owner, "Go on", { sessionId: first.session });
  assert.equal(models.questions.at(-1).messages.at(-2).text, "Tea is");
});

test("an answer keeps its picture, and only for its person, when later ones write to the same file", async () => {
  const draw = (word) => ({
    calls: [{ name: "bash", args: { command: `printf '\\211PNG\\r\\n\\032\\n${word}' > chart.png; echo chart.png` } }],
  });
  const asked = [];
  let session;
  for (const words of [["draft", "regions"], ["months"]]) {
    models.replies.push(...words.map(draw), { text: "Here you are." });
    const told = await say(owner, "Sales, please", { sessionId: session });
    session = told.session;
    asked.push(told.events.find(({ type }) => type === "image"));
  }
  const see = async ({ path, copy }, somebody = owner) => {
    const { src } = await somebody.post("/v1/agent/image", { path, copy });
    return Buffer.from(src.split(",")[1], "base64").toString("latin1").slice(8);
  };
  assert.deepEqual(await Promise.all(asked.map((picture) => see(picture))), ["regions", "months"]);
  const stored = (await messagesOf(owner, session)).flatMap(({ role, metadata }) =>
    role === "assistant" ? (JSON.parse(metadata || "{}").images ?? []) : [],
  );
  assert.deepEqual(
    stored.map(({ copy }) => copy),
    asked.map(({ copy }) => copy),
  );
  const friend = await colleague(server, owner, "friend");
  const { path, copy } = asked[0];
  assert.equal((await friend.post("/v1/agent/image", { path, copy })).src, undefined);

  const kept = () => query(server, "select count(*) from agent_picture");
  assert.equal(kept(), "2");
  await owner.send("DELETE", `/v1/agent/sessions/${session}`);
  assert.equal(kept(), "0");
});

test("an answer that the model gives by a tool is one like any other", async () => {
  const { uid: agentUid } = await owner.post("/v1/agent/create", { name: "x", builtinTools: ["attempt_completion"] });
  models.replies.push({ calls: [{ name: "attempt_completion", args: { result: "It is noon." } }] });
  const first = await say(owner, "What time is it?", { agentUid });
  assert.deepEqual(types(first), ["session", "user_message", "content", "usage", "done"]);
  assert.equal(first.text, "It is noon.");
  await say(owner, "And now?", { sessionId: first.session });
  const { messages } = models.questions.findLast(({ messages: [{ text }] }) => text.includes("# Rules"));
  assert.deepEqual(
    messages.slice(1).map(({ role, text }) => [role, text]),
    [
      ["user", "What time is it?"],
      ["assistant", "It is noon."],
      ["user", "And now?"],
    ],
  );
});

test("a long task stays within what the model can read, and so does all that follows", async () => {
  models.window = 128_000;
  const content = "A line of text.\n".repeat(500);
  let turns = 0;
  models.answer = ({ messages, tools }) => {
    if (!tools.length) return { text: "It went on." };
    const { text } = messages.at(-1);
    // More in one turn than any model could read.
    if (text === "Count.") return { calls: Array(8).fill({ name: "bash", args: { command: "seq 100000" } }) };
    if (text === "Thanks." || ++turns > 300) return { text: "Done." };
    const path = `note${turns % 3}.txt`;
    return {
      calls: [turns % 2 ? { name: "write", args: { path, content } } : { name: "bash", args: { command: "seq 3000" } }],
    };
  };
  const long = await say(owner, "Write three hundred notes.");
  assert.deepEqual([long.text, long.error], ["Done.", ""]);
  for (const message of ["Thanks.", "Count.", "Thanks.", "x".repeat(600_000), "Thanks."]) {
    const next = await say(owner, message, { sessionId: long.session });
    // A text that is refused for its length doesn't stand in the way of the next one.
    if (message.length < 100) assert.deepEqual([next.text, next.error], ["Done.", ""]);
  }
  // What was summed up once isn't summed up again for each message.
  const summaries = () => models.questions.filter(({ messages }) => /summarisation/.test(messages[0].text)).length;
  await say(owner, "Thanks.", { sessionId: long.session });
  const paid = summaries();
  for (let times = 0; times < 3; ++times) await say(owner, "Thanks.", { sessionId: long.session });
  assert.equal(summaries(), paid);
  const summary = await say(owner, "/compact", { sessionId: long.session });
  assert.match(summary.text, /上下文已压缩/);
});

test("what was said of an answer outlives the server, and the conversation tells that it was cut off", async () => {
  const count = Array.from({ length: 3000 }, (_, at) => `n${at}`).join(" ");
  const cuts = [
    { how: "end", status: "interrupted", least: 320 },
    { how: "kill", status: "draft", least: 50 }, // the last seconds are lost
  ];
  for (const { how, status, least } of cuts) {
    models.replies.push({ text: count, gap: 20 });
    const said = owner.send("POST", "/v1/agent/chat", { message: "Count" }).catch(() => {});
    const newest = async () => (await owner.get("/v1/agent/sessions")).list[0];
    const follow = async () => owner.get(`/v1/agent/sessions/${(await newest()).uid}/messages?limit=200`);
    let page;
    do {
      await pause(200);
      page = await follow();
    } while (!page.draft?.text.includes("n320 "));
    assert.deepEqual([page.list.length, page.isRunning, page.draft.after], [1, true, page.list[0].id], how);
    await server[how]();
    await said;
    await server.start();
    const { list, isRunning } = await follow();
    const [, answer] = list;
    assert.ok(!isRunning && answer.content.includes(`n${least} `) && count.startsWith(answer.content.trim()), how);
    assert.ok(
      list.some(({ metadata }) => metadata && JSON.parse(metadata).status === status),
      how,
    );
  }
});

test("a model hears that a crash has cut off what it was doing", async () => {
  models.replies.push({ calls: [{ name: "bash", args: { command: "echo 9 sent; sleep 60" } }] });
  const said = owner.send("POST", "/v1/agent/chat", { message: "Send the newsletter" }).catch(() => {});
  const newest = async () => (await owner.get("/v1/agent/sessions")).list[0];
  const rows = async () => (await owner.get(`/v1/agent/sessions/${(await newest()).uid}/messages`)).list;
  while (!(await rows()).some(({ role }) => role === "tool")) await pause(100);
  await server.kill();
  await said;
  await server.start();
  models.replies.push({ text: "I'll look." });
  await say(owner, "All sent?", { sessionId: (await newest()).uid });
  const read = models.questions.findLast(({ tools }) => tools.length > 0).messages.find(({ role }) => role === "tool");
  assert.match(read.text, /was cut off.* a part of it/);
  const { metadata } = (await rows()).find(({ role }) => role === "tool");
  assert.equal(JSON.parse(metadata).hasFailed, true);
});

test("whoever watches a command sees what it prints while it runs, and that it has failed", async () => {
  const { events, session } = await callTools(models, owner, [["bash", { command: "echo one; sleep 0.3; exit 3" }]]);
  const shown = events.filter(({ type }) => /^tool_(output|call)$/.test(type));
  assert.deepEqual(
    shown.map(({ type, content, hasFailed }) => [type, content, hasFailed]),
    [
      ["tool_output", "one\n", undefined],
      ["tool_call", undefined, true],
    ],
  );
  const { metadata } = (await messagesOf(owner, session)).find(({ role }) => role === "tool");
  assert.ok(JSON.parse(metadata).hasFailed);
});
