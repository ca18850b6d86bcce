import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "../api/people.mjs";
import { node } from "../api/trials.mjs";

let server;
let owner;

before(async () => {
  server = await startServer();
  owner = await administrator(server);
});

after(async () => {
  await server?.stop();
});

async function save(name, engine, ...apps) {
  const { id, error } = await owner.post("/v1/workflow/create", { name, desc: "", engine, enabled: true, apps });
  assert.equal(error, undefined);
  return id;
}

// Asks until `see` gives something.
async function until(see, seconds = 10) {
  for (const end = Date.now() + seconds * 1000; ; await pause(20)) {
    const seen = await see();
    if (seen) return seen;
    assert.ok(Date.now() < end, "it didn't happen in time");
  }
}

const list = (request) => owner.post("/v1/execution/list", request);
const names = async (request) => (await list(request)).list.map((run) => run.name);
const run = async (id) => (await owner.post("/v1/workflow/run", { id, data: "{}" })).uid;
const ended = (uid) =>
  until(async () => {
    const { status } = (await list({ limit: 100 })).list.find((one) => one.uid === uid);
    return ["done", "error", "stop"].includes(status) && status;
  });

const greets = (word) => [
  node("start", "start-trigger", {}, "tell"),
  node("tell", "workflow-output", { workflow_output: `"${word}"` }),
];
const fails = [
  node("start", "start-trigger", {}, "throw"),
  node("throw", "throw-exception", { name: "Trouble", content: "no bread" }),
];
const waits = [node("start", "start-trigger", {}, "ask"), node("ask", "callback")];

test("a person finds runs by status, workflow and word, and starts one again", async () => {
  const bakery = await save("Bakery", "standard", ...greets("croissants"));
  const broken = await save("Oven", "standard", ...fails);
  const first = await run(bakery);
  assert.equal(await ended(first), "done");
  assert.equal(await ended(await run(broken)), "error");

  assert.deepEqual(await names({}), ["Oven", "Bakery"]);
  assert.deepEqual(await names({ status: ["error", "done"] }), ["Oven"]);
  assert.deepEqual(await names({ workflowId: bakery }), ["Bakery"]);
  assert.deepEqual(await names({ startAt: "2001-02-03", endAt: "2999", limit: 1, offset: 1 }), ["Bakery"]);
  assert.deepEqual(await names({ endAt: "2001-02-03" }), []);
  await until(async () => (await list({ keyword: "croiss" })).total === 1);
  await until(async () => (await list({ keyword: "no bread" })).total === 1);
  const { apps } = await owner.post("/v1/execution/get", { uid: (await list({ keyword: "no bread" })).list[0].uid });
  assert.equal((await list({ keyword: `“${apps.at(-1).name}” failed` })).total, 1);

  const { uid } = await owner.post("/v1/job/retry", { uid: first });
  assert.equal(await ended(uid), "done");
  const page = await list({ workflowId: bakery, limit: 1 });
  assert.deepEqual([page.workflowId, page.total, page.list.length], [bakery, 2, 1]);
  const { startAt, endAt, cost, ...shown } = page.list[0];
  const labels = { workflowId: bakery, uid, name: "Bakery", status: "done", enabled: false, mode: "trigger" };
  const repeats = { repeats: first, repeatedBy: "" };
  assert.deepEqual(shown, { ...labels, executor: "quenrift", engine: "standard", agentTraceCount: 0, ...repeats });
  assert.equal(cost, `${new Date(endAt) - new Date(startAt)}(ms)`);
  const opened = await owner.post("/v1/execution/get", { uid });
  assert.deepEqual([opened.startAt, opened.endAt], [startAt, endAt]);

  const { error } = await owner.get("/v1/workflow/execution_relation?execution_uid=1");
  assert.deepEqual(error, { code: "internalError", message: "internalError" });
});

test("a run that waits shows the marks that people set, also after a crash, until it is stopped", async () => {
  const uid = await run(await save("Patience", "standard", ...waits));
  const row = async () => (await list({})).list.find((one) => one.uid === uid);
  await until(async () => (await row()).status === "doing");
  assert.deepEqual([(await row()).cost, (await row()).endAt], ["-", "0001-01-01T00:00:00Z"]);

  const mark = (word, engine) => owner.post(`/v1/execution/${word}`, { uid, engine });
  assert.equal((await mark("pause", "")).error.code, "internalError");
  assert.deepEqual(await mark("pause", "standard"), {});
  assert.equal((await row()).status, "pause");
  await server.kill();
  await server.start();
  owner = await administrator(server);
  assert.deepEqual(await mark("resume", "standard"), {});
  assert.equal((await row()).status, "resume");

  assert.deepEqual(await owner.post("/v1/execution/stop", { uid }), {});
  assert.equal(await ended(uid), "stop");
  assert.deepEqual(await mark("pause", "standard"), {});
  assert.equal((await row()).status, "stop");
});

test('runs on "fast" are listed although they leave no row', async () => {
  const id = await save("Quick", "fast", ...greets("soon"));
  const uid = await run(id);
  const page = await until(async () => {
    const found = await owner.post("/v1/execution/fast_list", { workflowId: id });
    return found.total === 1 && found;
  });
  assert.deepEqual([page.list[0].uid, page.list[0].status, page.list[0].engine], [uid, "done", "fast"]);
  assert.equal((await owner.post("/v1/execution/fast_list", { status: ["error"] })).total, 0);
});

test("the dashboard counts runs by day", async () => {
  const id = await save("Counted", "standard", ...greets("one"));
  await ended(await run(id));
  await ended(await run(await save("Toaster", "standard", ...fails)));
  const days = await until(async () => {
    const found = await owner.post("/v1/workflow/daily_exec_count", { workflowId: id });
    return found.totalDone === 1 && found;
  });
  assert.deepEqual([days.name, days.dates.length, days.doneCounts.at(-1)], ["Counted", 8, 1]);
  const total = await until(async () => {
    const found = await owner.post("/v1/workflow/daily_total_exec_count", { dateRange: "30" });
    return found.totalError > 0 && found;
  });
  assert.equal(total.dates.length, 31);

  const overview = await owner.post("/v1/workflow/run_overview", {});
  const info = await owner.post("/v1/execution/info");
  assert.deepEqual([overview.completed, overview.error], [info.doneCnt, info.errCnt]);
  assert.equal(overview.totalExecutions, overview.todayExecutions);
  assert.equal(overview.recentErrors[0].workflowName, "Toaster");
  assert.equal(overview.trendDates.length, 2);

  const heat = await owner.post("/v1/workflow/running_appinst_count", { workflowId: id });
  assert.deepEqual(heat.nodeIdToDoingCnt, { start: 0, tell: 0 });
});

test("a project says how long it keeps its runs; an administrator deletes them all", async () => {
  const days = (value) => owner.post("/v1/user/set_log_config", { days: value, enabled: true });
  assert.deepEqual(await owner.post("/v1/user/get_log_config"), { days: "30", enabled: false });
  for (const wrong of ["", "0", "-1", "7 days"])
    assert.equal((await days(wrong)).error.message, "Invalid Days", `for "${wrong}"`);
  assert.deepEqual(await days("7"), {});
  assert.deepEqual(await owner.post("/v1/user/get_log_config"), { days: "7", enabled: true });

  const ida = await colleague(server, owner, "ida");
  assert.deepEqual(await ida.post("/v1/user/get_log_config"), { days: "30", enabled: false });
  assert.equal((await ida.post("/v1/execution/delete_all")).error.code, "permissionDenied");

  const open = await run(await save("Still open", "standard", ...waits));
  await until(async () => (await list({ status: ["doing"] })).total === 1);
  assert.deepEqual(await owner.post("/v1/execution/delete_all"), {});
  assert.deepEqual(
    (await list({})).list.map((one) => one.uid),
    [open],
  );
  assert.equal(query(server, "select count(distinct execution_uid) from app_inst"), "1");
});
