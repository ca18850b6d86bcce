// How runs begin and end at the edges: many at once, out of time, without a node to blame, with the server.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:net";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { endOfRun, startNode, until } from "../api/trials.mjs";

let server, owner;

before(async () => {
  server = await startServer({ settings: "FastWorkflowMaxExecTime = 1" });
  owner = await administrator(server);
});

after(() => server?.stop());

const node = (instId, template, parameters = {}, connections = [], more = {}) => ({
  instId,
  name: instId,
  template,
  positions: [0, 0],
  parameters,
  connections,
  ...more,
});
const workflow = (apps, more = {}) => ({ name: "Edge", desc: "", engine: "standard", enabled: true, apps, ...more });

async function endOf(uid, who = owner) {
  await endOfRun(who, uid);
  return who.post("/v1/execution/get", { uid });
}

const tryOut = async (...document) => endOf((await owner.post("/v1/workflow/test", workflow(...document))).uid);
const logged = (pattern) => until(() => pattern.test(server.output), `the log lacks ${pattern}`);

test("of many starts at once only one counts where the schedule forbids repeats", async () => {
  const clock = node("clock", "crontab", { expr: "0 0 0 1 1 *", allow_repeated: false }, ["wait"]);
  for (let round = 0; round < 5; ++round) {
    const { id } = await owner.post("/v1/workflow/create", workflow([clock, node("wait", "callback")]));
    await Promise.all(Array.from({ length: 16 }, () => owner.post("/v1/workflow/run", { id, data: "x" })));
    const countRuns = async () =>
      (await owner.post("/v1/execution/list", { workflowId: id, offset: 0, limit: 20 })).total;
    assert.equal(await countRuns(), 1);
    // Somebody who starts it by hand means to, whatever is open.
    await owner.post("/v1/workflow/run", { id });
    assert.equal(await countRuns(), 2);
  }
});

test("a step that fails on each of many passes leaves few lines in the log", async () => {
  const bad = { type: "Number", value1: "many", operation: "gt", value2: "1" };
  const work = node("work", "IF", { condition_list: [bad], relation: "and" }, [], {
    errorHandler: { operation: "ignore" },
    loopHandler: { loopType: "for", maxIteration: 200, enableStopCond: true, stopCond: bad },
  });
  const { uid, status } = await tryOut([node("start", "start-trigger", {}, ["work"]), work]);
  assert.equal(status, "done");
  await logged(new RegExp(`\\[${uid}\\] \\[work `));
  const lines = server.output.split("\n").filter((line) => line.startsWith("[ERROR]") && line.includes(uid));
  assert.ok(lines.length < 30, `${lines.length} lines, such as ${lines[0]}`);
});

test("a failure that belongs to no node is told with the run and in the log", async () => {
  const start = node("start", "start-trigger", {}, ["if"]);
  const always = [{ type: "Number", value1: "1", operation: "lt", value2: "2" }];
  const cases = [
    [[[start, node("if", "IF", { condition_list: always, relation: "and", true: "gone" })]], /does not exist/],
    [[[node("start", "start-trigger")], { startAppInstId: "nowhere" }], /can not find start app/],
  ];
  for (const [document, reason] of cases) {
    const run = await tryOut(...document);
    assert.equal(run.status, "error");
    assert.match(run.failure, reason);
    assert.equal((await owner.post("/v1/execution/result", { uid: run.uid })).failure, run.failure);
    await logged(new RegExp(`\\[${run.uid}\\] \\[.*${reason.source}.*\\] ## `));
  }
});

test("a catch branch that leads back to the failed node is dropped, and the log says so", async () => {
  const run = await tryOut([
    node("start", "start-trigger", {}, ["bad"]),
    node("bad", "throw-exception", { name: "x", exception_branch: "mend" }, [], {
      errorHandler: { operation: "catch" },
    }),
    node("mend", "do-nothing", {}, ["bad"]),
  ]);
  assert.equal(run.status, "done");
  await logged(/the branch from mend back to bad is dropped/);
});

test("what follows on the error trigger runs only if it hasn't, and the log says so", async () => {
  const run = await tryOut([
    node("start", "start-trigger", {}, ["tell"]),
    node("tell", "do-nothing", {}, ["broken"]),
    node("broken", "throw-exception", { name: "x" }),
    node("alarm", "error-trigger", {}, ["tell"]),
  ]);
  assert.equal(run.status, "error");
  await logged(/the branch from alarm back to tell is dropped/);
});

test("a skipped MCP start leads to none of its tools", async () => {
  const tool = (name) => node(name, "mcp-tool", { name, description: name });
  const start = node("start", "mcp-trigger", { name: "server" }, ["a", "b"], { isIgnore: true });
  const run = await tryOut([start, tool("a"), tool("b")]);
  assert.deepEqual(
    run.apps.map((app) => app.runtime?.status),
    ["ignore", "", ""],
  );
});

test('a "fast" run ends at its time limit, wherever it is', async () => {
  const retry = { errorHandler: { operation: "retry", retryCount: 1, retryInterval: 3600 } };
  const start = node("start", "start-trigger", {}, ["slow"]);
  const watch = { type: "cmd", language: "python3", code: "import time\ntime.sleep(50)", process_count: 1 };
  for (const apps of [
    [start, node("slow", "throw-exception", { name: "x" }, [], retry)],
    [start, node("slow", "shell-script", { code: "sleep 50" })],
    [node("start", "daemon", watch)],
  ]) {
    const run = await tryOut(apps, { engine: "fast" });
    assert.equal(run.status, "error");
    assert.match(run.failure, /takes too long/);
  }
});

test('with the limit 0 a "fast" run has none', async (context) => {
  const other = await startServer({ settings: "FastWorkflowMaxExecTime = 0" });
  context.after(() => other.stop());
  const admin = await administrator(other);
  const apps = [
    node("start", "start-trigger", {}, ["slow"]),
    node("slow", "shell-script", { code: "sleep 0.1" }, ["last"]),
    node("last", "do-nothing"),
  ];
  const { uid } = await admin.post("/v1/workflow/test", workflow(apps, { engine: "fast" }));
  assert.equal((await endOf(uid, admin)).status, "done");
});

test("an address that is shown can be called, and of many calls at once one counts", async () => {
  for (let round = 0; round < 10; ++round) {
    const uid = await startNode(owner, "callback", {});
    let token;
    while (!token) token = (await owner.post("/v1/execution/get", { uid })).apps[1].runtime?.output?.[0]?.callbackId;
    const answers = await Promise.all(Array.from({ length: 20 }, () => owner.post(`/v1/webhook/callback/${token}`)));
    const codes = answers.map(({ error }) => error?.code ?? "counts").sort();
    assert.deepEqual(codes, ["counts", ...Array(19).fill("requestError.repeatedOperation")]);
  }
});

test("the server ends at once and with 0 while a node waits for a silent peer", async (context) => {
  const peer = createServer((socket) => socket.on("error", () => {}).resume()).listen(0, "127.0.0.1");
  await once(peer, "listening");
  context.after(() => peer.close());
  const connected = once(peer, "connection");
  const url = `http://127.0.0.1:${peer.address().port}/`;
  const uid = await startNode(owner, "api-request", { method: "GET", url, timeout: 60 });
  await connected;

  const begin = Date.now();
  assert.equal(await server.end(), 0);
  assert.ok(Date.now() - begin < 5000, `${Date.now() - begin} ms`);
  await server.start();
  assert.match((await endOf(uid)).failure, /interrupted: the server was restarted/);
});
