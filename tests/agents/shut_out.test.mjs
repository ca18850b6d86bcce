// Whoever is shut out has nothing more at work in the project: neither a chat nor a task, a test, nor any command.
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { after, before, test } from "node:test";
import { colleague, query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { addKey, messagesOf, say, startChats } from "./chats.mjs";
import { path as tasks } from "./schedules.mjs";

let models, server, admin, owner, stop, listener;
before(async () => {
  ({ models, server, owner: admin, stop } = await startChats());
  owner = await colleague(server, admin, "owner");
  await addKey(owner, models);
  const space = `${server.folder}/space/${owner.project}`;
  mkdirSync(space, { recursive: true });
  writeFileSync(`${space}/a.txt`, "secret");
  listener = createServer().listen(0, "127.0.0.1");
  await once(listener, "listening");
});
after(async () => {
  await stop?.();
  listener?.close();
});

async function admit(member) {
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await member.get(new URL(url).pathname, { Project: "0" });
}
async function join(name) {
  const member = await colleague(server, admin, name);
  await admit(member);
  member.headers.Project = owner.project;
  return member;
}
const idOf = async ({ name }) => (await admin.post("/v1/user/list", { keyword: name, withDisabled: true })).list[0].id;
const toggle = async (member) => assert.deepEqual(await admin.post("/v1/user/enabled", { id: await idOf(member) }), {});
const remove = ({ name }) => owner.post("/v1/project/delete_member", { uuid: owner.project, member: name });

// How somebody is shut out, and let in again.
const ways = {
  removed: [remove, admit],
  disabled: [toggle, async (member) => (await toggle(member), member.signIn(member.name))],
  deleted: [async (member) => admin.post("/v1/user/delete", { ids: [await idOf(member)] })],
  // As a process sees it that doesn't hear of the removal.
  unannounced: [
    ({ name }) => query(server, `delete from project_member where member='${name}' and permission<>'owner'`),
    admit,
  ],
};

// Sends a file for ever.
const commandFor = (file) =>
  `exec 3<>/dev/tcp/127.0.0.1/${listener.address().port}; while cat ${file} >&3; do sleep 0.1; done`;
// Resolves to the connection once some of the project's file has come.
async function hear() {
  const [connection] = await once(listener, "connection");
  const [sent] = await once(connection, "data");
  assert.match(String(sent), /^secret/);
  connection.resume();
  return connection;
}

const end = (connection) => once(connection, "close", { signal: AbortSignal.timeout(15_000) });

// As `hear`, once an agent was told to send the file.
function hearAgent() {
  models.answer = ({ messages, tools }) =>
    messages.at(-1).text.includes("Send it.") && tools.includes("bash")
      ? { calls: [{ name: "bash", args: { command: commandFor("../../a.txt") } }] }
      : { text: "Done." };
  return hear();
}

// Says something behind another message. Resolves once it waits; `rest` then to what the person hears until the end.
async function queue(member, message) {
  const request = { method: "POST", headers: { ...member.headers, Cookie: member.cookie } };
  const { body } = await fetch(`${server.url}/v1/agent/chat`, { ...request, body: JSON.stringify(message) });
  const pieces = body.pipeThrough(new TextDecoderStream()).getReader();
  let text = "";
  const read = async () => {
    const { value = "", done } = await pieces.read();
    text += value;
    return !done;
  };
  while (!text.includes('"waiting"')) assert.ok(await read(), text);
  const rest = async () => {
    while (await read()) continue;
    return text;
  };
  return { rest };
}

for (const [way, [shutOut, letIn]] of Object.entries(ways))
  test(`a chat ends with its command, and what waits behind it never begins: ${way}`, async () => {
    const member = await join(way);
    const { uid: sessionId } = await member.post("/v1/agent/sessions", {});
    const sending = hearAgent();
    const chat = say(member, "Send it.", { sessionId });
    const connection = await sending;
    const queued = await queue(member, { message: "And again.", sessionId });
    const closed = end(connection);
    const asked = models.questions.length;
    await shutOut(member);
    await closed;
    assert.ok((await chat).events.some(({ type, status }) => type === "stopped" && status === "lost_right"));
    assert.match(await queued.rest(), /may no longer work/);
    assert.equal(models.questions.length, asked);
    if (!letIn) return;
    await letIn(member);
    const last = (await messagesOf(member, sessionId)).findLast(({ content }) => content);
    assert.equal(JSON.parse(last.metadata).status, "lost_right");
    assert.equal((await say(member, "Hello", { sessionId })).text, "Done.");
  });

test("a task's run ends with its command, and the task waits", async () => {
  const member = await join("planner");
  const [{ uid: agentUid }] = (await member.get("/v1/agent/list")).list;
  const task = { name: "Report", taskPrompt: "Send it.", scheduleType: "daily", dayTime: "08:00" };
  const { uid } = await member.post(tasks, { ...task, agentUid });
  const sending = hearAgent();
  await member.post(`${tasks}/${uid}/run`);
  const closed = end(await sending);
  await remove(member);
  await closed;
  const state = `select enabled, last_status, last_error from agent_scheduled_task where uid='${uid}'`;
  await until(() => query(server, state) === "0|failed|schedule_run_failed_member", "the task goes on");
});

test("a script that somebody tries out ends", async () => {
  const member = await join("author");
  query(server, "update project_member set permission='write' where member='author'");
  const sending = hear();
  const trial = member.post("/v1/snippet/debug", { language: "shell", code: `bash -c '${commandFor("a.txt")}'` });
  const closed = end(await sending);
  await remove(member);
  await closed;
  await trial;
});

// Begins a test of an unsaved workflow that works for ever. Resolves to its connection.
async function beginTest(member, engine, code) {
  const sending = hear();
  const work = node("work", "shell-script", { code: `bash -c '${code}'`, timeout: 0 });
  const apps = [node("start", "start-trigger", {}, "work"), work];
  const { error } = await member.post("/v1/workflow/test", { name: "Trial", desc: "", engine, apps });
  assert.equal(error, undefined);
  return sending;
}

for (const [way, [shutOut]] of Object.entries(ways))
  test(`the tests that somebody has begun end, also one that waits: ${way}`, async () => {
    const member = await join(`tester${way}`);
    query(server, `update project_member set permission='write' where member='${member.name}' and permission='read'`);
    const own = await beginTest(
      { ...member, post: (path, body) => member.post(path, body, { Project: "0" }) },
      "standard",
      `echo secret > a.txt; ${commandFor("a.txt")}`,
    );
    const ends = [];
    for (const engine of ["standard", "fast"]) ends.push(end(await beginTest(member, engine, commandFor("a.txt"))));
    const waiting = [node("start", "start-trigger", {}, "work"), node("work", "interval", { interval: 3600 })];
    await member.post("/v1/workflow/test", { name: "Trial", desc: "", engine: "standard", apps: waiting });
    const where = `user='${member.name}' and project='${owner.project}' and status in ('todo', 'doing', 'stopping')`;
    const open = `select count(*) from execution where ${where}`;
    assert.equal(query(server, open), "2");
    await shutOut(member);
    await Promise.all(ends);
    await until(() => query(server, open) === "0", "a test goes on");
    // Whoever has only left this project goes on in others.
    if (["removed", "unannounced"].includes(way)) await once(own, "data", { signal: AbortSignal.timeout(5000) });
    own.destroy();
  });
