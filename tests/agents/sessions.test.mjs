// A conversation can always go on: the server is killed, runs are stopped, and streams are cut at any moment of talks
// with tools, questions and summaries. Every provider accepts the next turn, and what people saw is stored.
// QUENRIFT_TORTURE=long goes on for five minutes, with new talks each time.
import assert from "node:assert/strict";
import { request } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { colleague, keyOf, person, query, signature } from "../api/people.mjs";
import { randomOf } from "../runs/random_workflow.mjs";
import { addKey, eventsIn, say, startChats } from "./chats.mjs";

const long = process.env.QUENRIFT_TORTURE === "long";
const seconds = long ? 300 : 6;
const seed = long ? Date.now() % 1e6 : 1;
const random = randomOf(seed);
const providers = ["glm", "anthropic", "gemini", "deepseek", "kimi", "openrouter"];

let models, server, admin, stop;
before(async () => ({ models, server, owner: admin, stop } = await startChats()));
after(() => stop?.());

const pick = (list) => list[random(list.length)];
const isCalm = new Set(); // providers whose model does as it should

// What a model may come up with.
function wildAnswer({ provider, tools, messages }) {
  if (isCalm.has(provider)) return { text: "All is well." };
  const text = pick(["", "I look.", "Ein Blick, ein Wort: größer & <b>kleiner</b>.", "word ".repeat(1 + random(300))]);
  const reply = { text, gap: pick([0, 0, 1, 5]), reasoning: pick(["", "", "Well, well."]) };
  const misfortune = pick([
    {},
    {},
    {},
    {},
    {},
    {},
    { breakAfter: 3 },
    { endAfter: 4 },
    { errorAfter: 4 },
    { stop: "length" },
  ]);
  if (!tools.length || messages.length > 40) return { ...reply, text: text || "So be it." };
  const calls = Array.from({ length: random(4) }, () =>
    pick([
      { name: "bash", args: { command: pick(["echo a word", "sleep 0.2; seq 2000", "exit 3", "true"]) } },
      { name: "write", args: { path: `note${random(3)}.txt`, content: "A line\n".repeat(1 + random(500)) } },
      { name: "read", args: { path: `note${random(3)}.txt` } },
      { name: pick(["no_such_tool", "functions.read", "a <b>?"]), args: {} },
      { name: "read", args: {} },
      { name: "ask_followup_question", args: { question: "Which one?", options: pick([undefined, ["This", "That"]]) } },
    ]),
  );
  return { ...reply, ...misfortune, calls, text: text || (calls.length ? "" : "Done.") };
}

// Says something, and after `patience` milliseconds does `then`, in the middle of whatever goes on. Resolves to the
// events that came.
function talk(somebody, question, patience, then) {
  return new Promise((resolve) => {
    let text = "";
    let interruption;
    const timer = then && setTimeout(() => (interruption = then(call)), patience);
    const end = async () => {
      clearTimeout(timer);
      await interruption; // it would else hit the next talk
      resolve(eventsIn(text.slice(0, text.lastIndexOf("\n\n") + 2)));
    };
    const headers = { Cookie: somebody.cookie, ...somebody.headers };
    const call = request(`${server.url}/v1/agent/chat`, { method: "POST", headers }, (answer) => {
      answer.setEncoding("utf8");
      answer.on("data", (piece) => (text += piece));
      answer.on("close", end);
      answer.on("error", end);
    });
    call.on("error", end);
    call.end(JSON.stringify(question));
  });
}

const squeezed = (text) => text.replace(/\s+/g, "");
const textIn = (events) => squeezed(events.map(({ type, content }) => (type === "content" ? content : "")).join(""));

// One person's talk, over the provider of that person's project.
async function converse(somebody, isOver) {
  const known = new Map(); // rows that were stored once, by their ids
  let sessionId = "";
  for (let round = 0; !isOver(); ++round) {
    const message = pick(["Go on.", "Go on.", "Go on.", "/compact", "/compact and go on"]);
    const kills = server.kills;
    const cut = pick([
      undefined,
      (call) => call.destroy(),
      () => sessionId && somebody.post(`/v1/agent/sessions/${sessionId}/stop`).catch(() => {}),
    ]);
    const events = await talk(somebody, { sessionId, message }, random(400), cut);
    sessionId ||= events[0]?.sessionId ?? "";
    if (!sessionId) continue;
    await server.ready;

    let page;
    const deadline = Date.now() + 60_000;
    do {
      await pause(20);
      await server.ready;
      page = await somebody.get(`/v1/agent/sessions/${sessionId}/messages`).catch(() => ({ isRunning: true }));
      assert.ok(Date.now() < deadline, `a run of ${somebody.name} never ends`);
    } while (page.isRunning);
    const wasKilled = server.kills !== kills;
    const stored = new Map(page.list.map((row) => [row.id, row]));
    for (const [id, row] of known) {
      assert.ok(stored.has(id), `a message is gone: ${row.content}`);
      // An interrupted tool may have been ended since.
      if (row.role !== "tool") assert.equal(stored.get(id).content, row.content);
    }
    const fresh = page.list.filter(({ id }) => !known.has(id));
    // What came before the last event was stored before it was sent.
    const callIds = fresh
      .filter(({ role }) => role === "tool")
      .map(({ metadata }) => JSON.parse(metadata).tool_call_id);
    for (const { type, id } of events.slice(0, -1)) {
      if (type === "user_message") assert.ok(stored.has(id), "the question is gone");
      if (type === "tool_start" || type === "tool_call") assert.ok(callIds.includes(id), `the tool row ${id} is gone`);
    }
    const shown = squeezed(fresh.map(({ role, content }) => (role === "assistant" ? content : "")).join(""));
    if (!wasKilled) assert.ok(shown.includes(textIn(events)), `shown: ${textIn(events)}\nstored: ${shown}`);
    for (const row of page.list) known.set(row.id, row);
  }

  // Whatever has happened: the next turn is like any other.
  isCalm.add(somebody.name);
  const events = await talk(somebody, { sessionId, message: "Is all well?" });
  assert.equal(events.map(({ type, content }) => (/content|error/.test(type) ? content : "")).join(""), "All is well.");
  assert.equal(events.at(-1).type, "done");
  const { list, isRunning } = await somebody.get(`/v1/agent/sessions/${sessionId}/messages`);
  assert.equal(isRunning, false);
  assert.ok(!list.some(({ metadata }) => metadata?.includes('"status":"running"')), "a tool runs for ever");
  return list.length;
}

test("a conversation goes on, whatever ends its runs", { timeout: (seconds * 2 + 120) * 1000 }, async () => {
  models.answer = wildAnswer;
  const people = [];
  for (const provider of providers) {
    people.push(await colleague(server, admin, provider));
    await addKey(people.at(-1), models, provider);
  }
  server.kills = 0;
  const end = Date.now() + seconds * 1000;
  const killAgainAndAgain = async () => {
    for (;;) {
      await pause(500 + random(2500));
      if (Date.now() >= end) return;
      const isKill = random(4) > 0;
      if (isKill) ++server.kills;
      server.ready = (isKill ? server.kill() : server.end()).then(server.start);
      await server.ready;
    }
  };
  const talks = people.map((somebody) => converse(somebody, () => Date.now() >= end));
  const [, ...ends] = await Promise.allSettled([killAgainAndAgain(), ...talks]);
  const lengths = ends.map(({ value }) => value);
  console.log(`seed ${seed}: ${server.kills} kills, ${models.questions.length} model calls, ${lengths} messages`);
  for (const { reason } of ends) if (reason) console.log(reason.message.slice(0, 1500));
  assert.ok(ends.every(({ status }) => status === "fulfilled"));
  // A provider may refuse to think on in the middle of a task, and is then asked to go on without.
  assert.deepEqual(
    models.refused.filter((reason) => !reason.includes("Expected `thinking`")),
    [],
  );
});

test("a session that is deleted as somebody speaks in it stays empty", async () => {
  models.answer = () => ({ text: "Yes." });
  for (let round = 0; round < 8; ++round) {
    const { session: sessionId } = await say(admin, "Hello");
    const path = `/v1/agent/sessions/${sessionId}`;
    await Promise.all([say(admin, "Are you there?", { sessionId }), admin.send("DELETE", path)]);
    const rows = query(server, `select count(*) from agent_message where session_id='${sessionId}'`);
    const status = query(server, `select status from agent_session where uid='${sessionId}'`);
    assert.equal(status === "active", rows !== "0");
  }
});

test("an agent stops working when its user has left the project or is switched off", async () => {
  const owner = await colleague(server, admin, "owner");
  await addKey(owner, models);
  const leave = {
    removed: ({ name }) => owner.post("/v1/project/delete_member", { uuid: owner.project, member: name }),
    disabled: ({ id }) => admin.post("/v1/user/enabled", { id }),
  };
  for (const name of Object.keys(leave)) {
    const member = await colleague(server, admin, name);
    // The removal of the one before has ended older invitations.
    const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
    await member.get(new URL(url).pathname);
    member.headers.Project = owner.project;
    const [account] = (await admin.post("/v1/user/list", { keyword: name })).list;
    let turns = 0;
    models.answer = async () => {
      if (++turns === 2) await leave[name](account);
      return turns < 9 ? { calls: [{ name: "bash", args: { command: "true" } }] } : { text: "Done." };
    };
    await say(member, "Work for ever.");
    assert.equal(turns, 2, name);
  }
});

test("conversations and tasks go with their account: whoever gets the name next finds none", async () => {
  models.answer = () => ({ text: "Yes." });
  const owner = await colleague(server, admin, "host");
  await addKey(owner, models);
  const join = async () => {
    const guest = await colleague(server, admin, "guest");
    await guest.get(new URL((await owner.post("/v1/project/createInviteUrl", { uuid: owner.project })).url).pathname);
    guest.headers.Project = owner.project;
    return guest;
  };
  const found = async (guest) =>
    Promise.all(
      ["sessions", "session-folders", "scheduled-tasks"].map(
        async (what) => (await guest.get(`/v1/agent/${what}`)).list.length,
      ),
    );

  const guest = await join();
  const { session } = await say(guest, "My secret");
  await guest.post("/v1/agent/session-folders", { name: "Mine" });
  const [{ uid: agentUid }] = (await guest.get("/v1/agent/list")).list;
  const schedule = { scheduleType: "interval", intervalSeconds: 3600 };
  await guest.post("/v1/agent/scheduled-tasks", { name: "Mine", taskPrompt: "Work.", agentUid, ...schedule });
  assert.deepEqual(await found(guest), [1, 1, 1]);
  const [{ id }] = (await admin.post("/v1/user/list", { keyword: "guest" })).list;
  await admin.post("/v1/user/delete", { ids: [id] });
  assert.deepEqual(await found(await join()), [0, 0, 0]);
  assert.equal(query(server, `select count(*) from agent_message where session_id='${session}'`), "0");
});

test("a project's key reaches no conversation of its owner in another project", async () => {
  const owner = await colleague(server, admin, "keyholder");
  const { uuid } = await owner.post("/v1/project/create", { name: "Private" });
  owner.headers.Project = uuid;
  const folder = (await owner.post("/v1/agent/session-folders", { name: "Mine" })).uid;
  const session = (await owner.post("/v1/agent/sessions", { title: "Mine" })).uid;
  await owner.send("PUT", `/v1/agent/sessions/${session}/folder`, { folderUid: folder });
  const sweep = async (project) => {
    for (const thing of [`session-folders/${folder}/sessions`, `session-folders/${folder}`, `sessions/${session}`]) {
      const path = `/v1/agent/${thing}`;
      await person(server).send("DELETE", path, "", signature(keyOf(server, project), "DELETE", path));
    }
    const lists = ["session-folders", "sessions"].map((what) => owner.get(`/v1/agent/${what}`));
    return (await Promise.all(lists)).map(({ list }) => list.length);
  };
  assert.deepEqual(await sweep(owner.project), [1, 1]);
  assert.deepEqual(await sweep(uuid), [0, 0]);
});
