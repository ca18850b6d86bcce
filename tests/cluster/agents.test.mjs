// What agents do by themselves in a cluster.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { clock, path, scheduler } from "../agents/schedules.mjs";
import { addKey, messagesOf, say } from "../agents/chats.mjs";
import { administrator } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { startCluster } from "../support/cluster.mjs";
import { startModels } from "../support/models/peer.mjs";

let models, cluster, owner;
before(async () => {
  models = await startModels();
  const settings = Object.fromEntries(models.settings.split("\n").map((line) => line.split(" = ")));
  cluster = await startCluster({ roles: ["both", "both", "worker"], leaseSeconds: 5, settings });
  // The worker makes the tasks.
  owner = await administrator(cluster.processes[2]);
  await addKey(owner, models);
});
after(async () => {
  await cluster?.stop();
  models?.stop();
});

const { make, change, get, runsOf, ended } = scheduler(() => owner);

test("two scheduling processes run each task once", async () => {
  await owner.get("/v1/agent/list"); // makes the agents, which takes a while the first time
  const runAt = clock(6);
  const tasks = await Promise.all(Array.from({ length: 12 }, () => make({ scheduleType: "once", runAt })));
  for (const task of tasks) {
    assert.equal((await ended(task)).status, "success");
    assert.equal((await runsOf(task)).length, 1);
    assert.equal((await get(task)).finished, true);
  }
  const prompts = models.questions.filter(({ messages }) => messages.at(-1).text.includes("Run #1"));
  assert.equal(prompts.length, tasks.length);
});

test("an agent is told the same folder in each process", async () => {
  models.answer = () => ({ text: "Done." });
  const { uid: sessionId } = await owner.post("/v1/agent/sessions", {});
  for (const process of cluster.processes) await say(await administrator(process), "Where are you?", { sessionId });
  const asked = models.questions.filter(({ messages }) => messages.at(-1).text === "Where are you?");
  const told = asked.map(({ messages }) => messages[0].text.match(/working directory:? .*/i)[0]);
  assert.deepEqual([told.length, new Set(told).size], [3, 1], told.join("\n"));
});

test("an answer of a process that froze never stands behind what was said meanwhile", async () => {
  const { uid: sessionId } = await owner.post("/v1/agent/sessions", {});
  const [, frozen] = cluster.processes;
  let answer;
  models.answer = () => new Promise((resolve) => (answer = resolve));
  const late = say(await administrator(frozen), "One", { sessionId });
  await until(() => answer);
  frozen.freeze();
  answer({ text: "To one." });
  models.answer = () => ({ text: "To two." });
  assert.equal((await say(owner, "Two", { sessionId })).text, "To two.");
  frozen.thaw();
  assert.match((await late).error, /isn't kept completely/);
  const said = (await messagesOf(owner, sessionId)).map(({ content }) => content);
  assert.deepEqual(said, ["One", "Two", "To two."]);
});

test("another process ends the run of a killed one, and takes the next due time", async () => {
  const [cut, next] = [await make(), await make()];
  let answer;
  models.answer = () => new Promise((resolve) => (answer = resolve));
  await (await administrator(cluster.processes[0])).post(`${path}/${cut.uid}/run`);
  await until(() => answer);
  await cluster.processes[0].kill();
  models.answer = () => ({ text: "Done." });
  await change(next, { scheduleType: "once", runAt: clock(2) });
  assert.equal((await ended(next)).status, "success");
  assert.deepEqual([(await ended(cut)).status, (await runsOf(cut)).length], ["failed", 1]);
});

test("a message to a conversation whose process has died says that it waits", async () => {
  const { uid: sessionId } = await owner.post("/v1/agent/sessions", {});
  let isAsked = false;
  models.answer = () => new Promise(() => (isAsked = true));
  const cut = say(await administrator(cluster.processes[1]), "One", { sessionId }).catch(() => {});
  await until(() => isAsked);
  await cluster.processes[1].kill();
  await cut;
  models.answer = () => ({ text: "Done." });
  const { events, text } = await say(owner, "Two", { sessionId });
  assert.ok(events.some(({ type }) => type === "waiting"));
  assert.equal(text, "Done.");
});

test("an agent and its helper wait while the database is away", async () => {
  const create = async (card) => (await owner.post("/v1/agent/create", card)).uid;
  const clerk = await create({ name: "Clerk", systemPrompt: "You sort.", builtinTools: ["bash"] });
  const lead = await create({ name: "Lead", subAgents: [clerk] });
  models.answer = async ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (!messages[0].text.startsWith("You sort."))
      return role === "tool" ? { text } : { calls: [{ name: `agent_${clerk}`, args: { task: "Sort." } }] };
    if (role === "tool") return { text: "All sorted." };
    // It is away when the helper's next turn begins.
    await cluster.mariadb.kill();
    setTimeout(() => cluster.mariadb.start(), 500);
    return { calls: [{ name: "bash", args: { command: "true" } }] };
  };
  const { text, error } = await say(owner, "Have my letters sorted.", { agentUid: lead });
  assert.deepEqual([text, error], ["All sorted.", ""]);
});
