// Agents carry out people's tasks at their times, by themselves.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { colleague, query } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { addKey, callTools, messagesOf, say, startChats } from "./chats.mjs";
import { clock, path, scheduler } from "./schedules.mjs";

let models, server, admin, owner, stop;
before(async () => {
  ({ models, server, owner: admin, stop } = await startChats());
  owner = await colleague(server, admin, "owner");
  await addKey(owner, models);
});
after(() => stop?.());

const { make, change, get, runsOf, ended } = scheduler(() => owner);
const runNow = (task) => owner.post(`${path}/${task.uid}/run`);

test("a task runs at its time, in a conversation of its own", async () => {
  const task = await make({ scheduleType: "once", runAt: clock(2) });
  assert.match(task.scheduleText, /^Once at 20/);
  const run = await ended(task);
  assert.deepEqual([run.status, run.triggerType, run.error], ["success", "schedule", ""]);
  const { finished, lastStatus, lastSessionUid, nextRunAt } = await get(task);
  assert.deepEqual([finished, lastStatus, lastSessionUid, nextRunAt], [true, "success", run.sessionUid, ""]);

  const [asked, answer] = await messagesOf(owner, run.sessionUid);
  assert.match(asked.content, /^\[Scheduled task\] Report\nTriggered at: .*\nRun #1\n\nCount the orders\.$/);
  assert.match(answer.content, /Count the orders/);
  const { tools, messages } = models.questions.findLast(({ messages }) => messages.at(-1).text.includes("Run #1"));
  assert.ok(tools.includes("read") && !tools.includes("ask_followup_question"));
  assert.doesNotMatch(messages[0].text, /ask_followup_question/);

  await say(owner, "And yesterday?", { sessionId: run.sessionUid });
  const traces = () => query(server, `select source, source_uid from agent_trace where session_id='${run.sessionUid}'`);
  const origin = `scheduled_task|${task.uid}`;
  await until(() => traces() === `${origin}\n${origin}`, "the task lacks a trace");

  await owner.send("DELETE", `/v1/agent/sessions/${run.sessionUid}`);
  assert.equal((await runsOf(task))[0].sessionUid, "", "the run leads to a deleted conversation");
});

test("an answer that is cut off is no success", async () => {
  const task = await make();
  models.replies.push({ text: "There are", stop: "length" });
  await runNow(task);
  const { status, error } = await ended(task);
  assert.deepEqual([status, error], ["failed", "Run failed | its answer has reached the model's maximum length"]);
});

test("a task outlasts a busy provider, and tells a refusal in the words of its conversation", async () => {
  const task = await make();
  models.replies.push({ status: 503 }, { status: 429 }, { status: 503 });
  await runNow(task);
  assert.equal((await ended(task)).status, "success");
  assert.ok(!("lastText" in (await get(task))));

  const refused = await make();
  models.replies.push({ status: 401 });
  await runNow(refused);
  const { error, text, sessionUid } = await ended(refused);
  assert.match(error, /^Run failed \| /);
  assert.equal(text.key, "agent.wrong_key");
  assert.deepEqual((await get(refused)).lastText, text);
  assert.deepEqual(JSON.parse((await messagesOf(owner, sessionUid)).at(-1).metadata).failure, text);
});

test("a task that an agent makes speaks the language of its person, who hears by both clocks when it runs", async () => {
  const [{ uid: agentUid }] = (await owner.get("/v1/agent/list")).list;
  const task_json = { name: "Bericht", agentUid, taskPrompt: "Zähle.", scheduleType: "daily", dayTime: "08:00" };
  const german = { send: (method, path, body) => owner.send(method, path, body, { Lang: "de" }) };
  const timeZone = "Pacific/Kiritimati";
  // One after the other: an agent's calls of one turn run side by side.
  const ask = async (...call) => JSON.parse((await callTools(models, german, [call], { timeZone })).read[0]).response;
  const task = await ask("create_scheduled_task", { task_json });
  const { list } = await ask("list_scheduled_tasks", { keyword: "Bericht" });
  const there = new Date(task.nextRunAt).toLocaleString("sv", { timeZone });
  assert.equal(task.nextRunAtByUsersClock, there);
  assert.equal(list[0].nextRunAtByUsersClock, there);
  assert.equal(query(server, `select lang from agent_scheduled_task where uid='${task.uid}'`), "de");

  // Its runs have the day of that person, too.
  models.answer = () => ({ text: "Done." });
  await runNow(task);
  const { sessionUid } = await ended(task);
  const now = new Date().toLocaleString("sv", { timeZone });
  const [asked] = await messagesOf(owner, sessionUid);
  assert.match(asked.content, new RegExp(`Triggered at: ${now.slice(0, 15)}. \\(${timeZone}\\)\n`));
  const day = `user's clock: ${timeZone}, UTC+1400, ${new Date().toLocaleDateString("en", { weekday: "long", timeZone })}, ${now.slice(0, 10)}`;
  assert.ok(models.questions.at(-1).messages[0].text.includes(day), day);
});

test("one run goes on at a time, and stopping its conversation ends it", async () => {
  const task = await make();
  let reply;
  models.answer = () => new Promise((resolve) => (reply = resolve));
  const { sessionUid } = await runNow(task);
  assert.equal((await runNow(task)).error.message, "The task is running, please try again later");
  await until(() => reply);
  await owner.post(`/v1/agent/sessions/${sessionUid}/stop`);
  const run = await ended(task);
  reply({ text: "Too late." });
  assert.deepEqual([run.status, run.error], ["failed", "Run failed | it was stopped"]);
  assert.equal(run.text.key, "agent.stopped", "the list says something else than the conversation");
  assert.equal((await runsOf(task)).length, 1);
  models.answer = () => ({ text: "Done." });
});

test("the newest runs are kept, with their conversations", async () => {
  const task = await make();
  const sessions = [];
  for (let number = 1; number <= 21; ++number) {
    sessions.push((await runNow(task)).sessionUid);
    await until(async () => (await runsOf(task))[0].status === "success");
  }
  const oldest = () => owner.get(`/v1/agent/sessions/${sessions[0]}/messages`);
  await until(async () => (await oldest()).error?.message === "session not found", "the oldest conversation stays");
  assert.equal((await runsOf(task)).length, 20);
  assert.match((await messagesOf(owner, sessions.at(-1)))[0].content, /Run #21/);

  const folder = async () =>
    (await owner.get("/v1/agent/session-folders")).list.find((each) => each.sourceUid === task.uid);
  await change(task, { name: "Morning report" });
  assert.equal((await folder()).name, "Morning report");
});

test("what makes no schedule is refused in words", async () => {
  const refusals = [
    [{ scheduleType: "hourly" }, "Unsupported schedule type"],
    [{ scheduleType: "once", runAt: "" }, "A run time is required for a one-time task"],
    [{ scheduleType: "once", runAt: "2030-02-31 08:00" }, "Invalid run time"],
    [{ scheduleType: "once", runAt: "2020-01-01 08:00" }, "The run time must be later than now"],
    [{ scheduleType: "once", runAt: "2036-01-01 08:00", startAt: "2036-01-02 08:00" }, /^No runnable time/],
    [{ scheduleType: "interval", intervalSeconds: 59 }, "Interval must be at least 60 seconds"],
    [{ dayTime: "24:00" }, "Invalid time of day"],
    [{ dayTime: " " }, "Please select a time of day"],
    [{ scheduleType: "weekly" }, "Select at least one weekday"],
    [{ weekdays: [8] }, "Invalid weekday value"],
    [{ startAt: "2036-01-01 08:00", endAt: "2036-01-01 08:00" }, "End time must be later than start time"],
    [{ name: " " }, "Task name is required"],
    [{ taskPrompt: "" }, "Instruction is required"],
    [{ agentUid: "1" }, "Agent not found"],
  ];
  for (const [more, message] of refusals) {
    const { error } = await make(more);
    assert.match(error?.message ?? "", new RegExp(message), JSON.stringify(more));
  }
  const preview = await owner.post(`${path}/preview`, { scheduleType: "weekly", dayTime: "9:05", weekdays: [3, 1, 3] });
  assert.equal(preview.scheduleText, "Every Monday, Wednesday at 09:05");
  assert.equal(preview.nextRunTimes.length, 5);
  assert.ok(preview.nextRunTimes.every((time) => [1, 3].includes(new Date(time).getDay()) && / 09:05:00$/.test(time)));

  // Intervals count from when the task was made.
  const hourly = { scheduleType: "interval", intervalSeconds: 3600 };
  const task = await make(hourly);
  query(server, `update agent_scheduled_task set anchor_at=anchor_at-600 where uid='${task.uid}'`);
  await change(task, { name: "Hourly" });
  const { nextRunTimes } = await owner.post(`${path}/preview`, { ...hourly, taskUid: task.uid });
  assert.equal(nextRunTimes[0], (await get(task)).nextRunAt);
});

test("a task waits when its agent is deleted, alone or as a part of another one", async () => {
  const [clerk, part, team] = await Promise.all(
    ["Clerk", "Part", "Team"].map(async (name) => (await owner.post("/v1/agent/create", { name })).uid),
  );
  const tasks = await Promise.all([clerk, part].map((agentUid) => make({ agentUid })));
  await owner.send("PUT", `/v1/agent/${part}`, { name: "Part", parentAgentUid: team });
  for (const uid of [clerk, team]) await owner.send("DELETE", `/v1/agent/${uid}`);
  for (const task of tasks) {
    const { enabled, nextRunAt, lastError, agentName } = await get(task);
    assert.deepEqual([enabled, nextRunAt, agentName], [false, "", "Default Agent"]);
    assert.match(lastError, /agent was deleted/);
    await owner.send("PUT", `${path}/${task.uid}/enable`, { enabled: true });
    assert.equal((await get(task)).lastError, "");
  }
});

test("nobody's tasks run once that person is switched off or out of the project", async () => {
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  const leave = {
    disabled: ({ id }) => admin.post("/v1/user/enabled", { id }),
    removed: ({ name }) => owner.post("/v1/project/delete_member", { uuid: owner.project, member: name }),
  };
  const members = [];
  for (const name of Object.keys(leave)) {
    const member = await colleague(server, admin, name);
    await member.get(new URL(url).pathname);
    member.headers.Project = owner.project;
    members.push(scheduler(() => member));
  }
  const once = { scheduleType: "once", runAt: clock(4), taskPrompt: "Haunt." };
  const tasks = await Promise.all(members.map(({ make: makeOwn }) => makeOwn(once)));
  for (const user of (await admin.post("/v1/user/list")).list) await leave[user.name]?.(user);
  const states = () =>
    tasks.map(({ uid }) =>
      query(
        server,
        `select enabled, last_status, last_error from agent_scheduled_task where uid='${uid}' and last_status not in ('', 'running')`,
      ),
    );
  await until(() => states().every(Boolean));
  assert.deepEqual(states(), Array(2).fill("0|failed|schedule_run_failed_member"));
  assert.ok(!models.questions.some(({ messages }) => messages.at(-1).text.includes("Haunt")));
});

test("a killed server leaves no run going on, and catches up on nothing", async () => {
  const [cut, missed, later] = [await make(), await make({ scheduleType: "once", runAt: clock(3) }), await make()];
  await change(later, { scheduleType: "once", runAt: clock(16) });
  let reply;
  models.answer = () => new Promise((resolve) => (reply = resolve));
  await runNow(cut);
  await until(() => reply);
  await server.kill();
  models.answer = () => ({ text: "Done." });
  await pause(3500);
  await server.start();
  const run = await ended(cut);
  assert.deepEqual(
    [run.status, run.error],
    ["failed", "The run was interrupted when the server stopped or no longer responded"],
  );
  assert.equal((await ended(later)).status, "success");
  const [left] = await runsOf(missed);
  assert.deepEqual([left.status, left.startedAt], ["skipped", missed.nextStart]);
  const { finished, lastStatus, lastError } = await get(missed);
  assert.deepEqual([finished, lastStatus, lastError], [true, "skipped", left.error]);
  assert.match(lastError, /server wasn’t running/);
});
