// Runs that concern several processes, case by case. A worker with a free slot keeps what it accepts, so a test chooses
// a run's owner by where it starts it. QUENRIFT_TORTURE=long uses the real lease of 15 s.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { person } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { startCluster } from "../support/cluster.mjs";
import { startPeer } from "./peer.mjs";
import { api, documentOf, toolsFor } from "./workflows.mjs";

const leaseSeconds = process.env.QUENRIFT_TORTURE === "long" ? 15 : 4;
const kMaxClaims = 2;
const ignored = { errorHandler: { operation: "ignore" } };
const retried = { errorHandler: { operation: "retry", retryCount: 1, retryInterval: 0 } };

let cluster, peer, crontab, worker, other;
let through, calling, held, hits, reached, save, ended, callbackPath;

before(async () => {
  peer = await startPeer();
  const settings = { MaxExecutionParallel: kMaxClaims };
  cluster = await startCluster({
    roles: ["crontab", "worker", "worker"],
    shards: 1,
    weekly: true,
    leaseSeconds,
    settings,
  });
  [crontab, worker, other] = cluster.processes;
  ({ through, calling, held, hits, reached, save, ended, callbackPath } = await toolsFor(cluster, peer));
});

after(async () => {
  await cluster?.stop();
  peer?.stop();
});

const query = (sql) => cluster.mariadb.query(sql, "shard0");
const statusOf = async (uid) => (await ended(uid)).status;

async function withLinesDown(lines, work) {
  for (const line of lines) line.down();
  try {
    return await work();
  } finally {
    for (const line of lines) line.up();
  }
}
const withoutWorkers = (work) => withLinesDown([worker.lines.shards[0], other.lines.shards[0]], work);

test("processes that start together on empty databases make the weekly tables and one administrator", async () => {
  for (const { output } of cluster.processes) assert.doesNotMatch(output, /\[ERROR\]/);
  assert.equal((await cluster.mariadb.query("select id from user")).length, 1);
  assert.equal((await query("show tables like 'execution\\_2%'")).length, 2);
});

test("a process that is ready outlives an outage of its database", async () => {
  await worker.end();
  const starting = worker.start();
  worker.process.stdout.on("data", (text) => String(text).includes("is ready") && worker.lines.main.down());
  await starting;
  await pause(500);
  worker.lines.main.up();
  await until(async () => !(await person(worker).post("/v1/user/info")).error?.code.includes("internal"), "no answer");
  assert.equal(worker.process.exitCode, null);
});

test("a callback and a stop through other processes reach a run whose other branch is at work", async () => {
  const { start } = await save([
    api("async-api"),
    ["parallel", {}, { connections: ["n2", "n3"] }],
    held("work", { connections: [] }),
    ["callback"],
    calling("{{n3.output.0.triggerData}}"),
  ]);
  const uid = await start(worker);
  await reached(uid, "work");
  const path = await callbackPath(uid);
  assert.equal((await person(other).post(path, "marmalade")).error, undefined);
  assert.equal((await person(crontab).post(path, "jam")).error.code, "requestError.repeatedOperation");
  await reached(uid, "marmalade");

  assert.deepEqual(await through(crontab).post("/v1/execution/stop", { uid }), {});
  assert.equal(await statusOf(uid), "stop");
  assert.deepEqual([hits(uid, "work"), hits(uid, "marmalade"), hits(uid, "jam")], [1, 1, 0]);
});

test('a "fast" test run on "crontab" is read and stopped through other processes', async () => {
  const document = documentOf([["start-trigger"], held("work"), calling("after")], "fast");
  const { uid } = await through(crontab).post("/v1/workflow/test", document);
  await reached(uid, "work");
  const { apps } = await through(worker).post("/v1/execution/get", { uid });
  assert.deepEqual(
    apps.slice(0, 2).map((app) => app.runtime.status),
    ["done", "doing"],
  );
  const [{ instId, runtime }] = apps;
  assert.deepEqual(await through(worker).post("/v1/execution/output", { uid, instId, pass: 0 }), {
    output: runtime.output[0],
  });
  assert.deepEqual(await through(other).post("/v1/execution/stop", { uid }), {});
  await until(async () => (await through(worker).post("/v1/execution/result", { uid })).status === "stop", "no stop");
  assert.equal(hits(uid, "after"), 0);
});

test("who reads such a run while its process is frozen hears so soon, but for one of all readers", async () => {
  const document = documentOf([["start-trigger"], held("work")], "fast");
  const { uid } = await through(crontab).post("/v1/workflow/test", document);
  await reached(uid, "work");
  crontab.freeze();
  try {
    const read = async () => {
      const began = Date.now();
      await person(worker).post("/v1/execution/result", { uid });
      return Date.now() - began;
    };
    const waits = (await Promise.all(Array.from({ length: 10 }, read))).sort((one, other) => one - other);
    assert.ok(waits[8] < 4000, `the readers waited ${waits} ms`);
  } finally {
    crontab.thaw();
  }
  peer.release(`/${uid}/work`);
  assert.equal(await statusOf(uid), "done");
});

test("a workflow that forbids repeats starts once, though all processes are asked at once", async () => {
  const { id } = await save([["crontab", { expr: "0 0 0 29 2 *", allow_repeated: false }], held("work")]);
  for (let round = 0; round < 3; ++round) {
    const ask = (server) => through(server).post("/v1/workflow/run", { id, data: "x" });
    const answers = await Promise.all([...cluster.processes, ...cluster.processes].map(ask));
    assert.deepEqual(
      answers.filter(({ error }) => error),
      [],
    );
    const uids = answers.map(({ uid }) => uid).filter(Boolean);
    assert.equal(uids.length, 1);
    await reached(uids[0], "work");
    peer.release(`/${uids[0]}/work`);
    assert.equal(await statusOf(uids[0]), "done");
  }
});

test('"crontab" answers a synchronous call with what a worker gives, and runs no "standard" step itself', async () => {
  const output = ["workflow-output", { workflow_output: "{{n0.output.0.Body.word}}" }];
  const sync = await save([api("sync-api"), calling("work"), output]);
  assert.equal((await person(crontab).send("POST", sync.path, { word: "marmalade" })).body, "marmalade");

  const { start } = await save([api("async-api"), calling("work")]);
  const [waiting, late] = await withoutWorkers(async () => {
    const uid = await start(crontab);
    const answer = await person(crontab).post(sync.path, { word: "jam" });
    assert.match(answer.msg, /execute timeout/);
    assert.deepEqual(await cluster.rows(`select status from {app_inst} i where execution_uid='${uid}'`), [
      { status: "todo" },
    ]);
    await until(async () => (await query(`select id from run_signal where uid='${answer.uid}'`)).length, "no stop");
    return [uid, answer.uid];
  });
  assert.deepEqual([await statusOf(waiting), hits(waiting, "work")], ["done", 1]);
  assert.deepEqual([await statusOf(late), hits(late, "work")], ["stop", 0]);
});

test("whoever waits for a run of another process hears of its end, though it came beside his timeout", async () => {
  const output = ["workflow-output", { workflow_output: "marmalade" }];
  const sync = await save([api("sync-api"), ["interval", { interval: 9 }], output]);
  const links = [worker, other].map(({ lines }) => lines.shards[0]);
  const answer = person(crontab).send("POST", sync.path, {});
  await pause(8500);
  for (const link of links) link.silence();
  await pause(2000);
  for (const link of links) link.up();
  assert.equal((await answer).body, "marmalade");
});

test("a worker takes up no more than MaxExecutionParallel runs at once", async () => {
  const { start } = await save([api("async-api"), ["do-nothing"]]);
  const claimed = async () => (await query("select id from open_run where owner<>0")).length;
  const uids = await withoutWorkers(async () => {
    const uids = await Promise.all(Array.from({ length: 8 }, () => start(crontab)));
    // Whoever has claimed a run now waits for its rows.
    const tables = (await query("show tables like 'app\\_inst%'")).map((row) => `${Object.values(row)} write`);
    const locking = query(`lock tables ${tables}; select sleep(60)`).catch(() => {});
    const lockers = () => query("select id from information_schema.processlist where info='select sleep(60)'");
    await until(async () => (await lockers()).length, "no lock");
    try {
      worker.lines.shards[0].up();
      await until(async () => (await claimed()) >= kMaxClaims, "nothing is claimed");
      await pause(1200);
      assert.equal(await claimed(), kMaxClaims);
    } finally {
      await query(`kill ${(await lockers())[0].id}`);
      await locking;
    }
    return uids;
  });
  for (const uid of uids) assert.equal(await statusOf(uid), "done");
});

test("a process frozen inside a save holds up no other run, and changes nothing when it wakes", async () => {
  const { start } = await save([api("async-api"), held("work", ignored), calling("after")]);
  const quick = await save([api("async-api"), calling("work")]);
  const uid = await start(worker);
  await reached(uid, "work");
  const frozen = worker.lines.shards[0].whenSent(uid, worker.freeze);
  peer.release(`/${uid}/work`);
  await frozen;

  const isLocked = async () =>
    !(await query(`select id from open_run where uid='${uid}' for update skip locked`)).length;
  const stored = () => cluster.rows(`select * from {app_inst} i where execution_uid='${uid}'`);
  let end, instances;
  try {
    await until(isLocked, "the save holds no lock");
    assert.equal(await statusOf(await quick.start(other)), "done");
    assert.ok(await isLocked(), "the newer run has waited for the frozen transaction");
    [end, instances] = [await ended(uid), await stored()];
  } finally {
    worker.thaw();
  }
  await until(() => new RegExp(`${uid}.*(taken the run over|taken for dead)`).test(worker.output), "it keeps the run");
  assert.equal(await statusOf(await quick.start(worker)), "done");
  assert.deepEqual([await ended(uid), await stored()], [end, instances]);
  assert.deepEqual([end.status, hits(uid, "work"), hits(uid, "after")], ["done", 1, 1]);
  const work = instances.find(({ node_id }) => node_id === "n1");
  assert.match(work.apps, /interrupted: the server was restarted or stopped responding/);
});

test("a worker that was evicted and doesn't know it yet leaves the runs that it accepts to others", async () => {
  const { start } = await save([api("async-api"), calling("work")]);
  const members = async () => (await cluster.mariadb.query("select id from cluster_member")).length;
  await until(async () => (await members()) === 3, "the woken worker doesn't join");
  worker.lines.main.refuse("set lease_end");
  try {
    await until(async () => (await members()) === 2, "nobody is evicted");
    const uid = await withLinesDown(other.lines.shards, async () => {
      const uid = await start(worker);
      assert.deepEqual(await query(`select owner, frees from open_run where uid='${uid}'`), [
        { owner: "0", frees: "0" },
      ]);
      return uid;
    });
    assert.deepEqual([await statusOf(uid), hits(uid, "work")], ["done", 1]);
  } finally {
    worker.lines.main.up();
  }
  await until(async () => (await members()) === 3, "it doesn't join anew");
});

// The bounds below hold on a loaded machine. What was measured is reported.

test("a hand-over and a signal come at once, and without Redis with the next tick", async (t) => {
  const { start } = await save([api("async-api"), calling("begun"), ["callback"], calling("answered")]);
  async function measure() {
    const times = { "hand-over": [], signal: [] };
    for (let round = 0; round < 7; ++round) {
      let begin = performance.now();
      const uid = await start(crontab);
      times["hand-over"].push((await reached(uid, "begun")) - begin);
      const path = await callbackPath(uid);
      begin = performance.now();
      assert.equal((await person(crontab).post(path)).error, undefined);
      times.signal.push((await reached(uid, "answered")) - begin);
    }
    return times;
  }
  const withRedis = await measure();
  const without = await withLinesDown(
    cluster.processes.map(({ lines }) => lines.redis),
    measure,
  );
  for (const server of cluster.processes)
    await until(async () => !(await through(server).get("/v1/system/node")).error, "Redis isn't back");
  for (const what in without) {
    const [quick, slow] = [withRedis, without].map((times) => times[what].map(Math.round).sort((a, b) => a - b));
    t.diagnostic(
      `${what}, median and maximum: ${quick[3]} and ${quick[6]} ms; without Redis ${slow[3]} and ${slow[6]} ms`,
    );
    assert.ok(slow[6] < 10_000);
  }
  // Without Redis each round lasts a tick at least, however the wait is divided.
  const round = (times) => times.signal.map((time, place) => time + times["hand-over"][place]).sort((a, b) => a - b)[3];
  assert.ok(round(withRedis) < round(without) - 200, "Redis brings nothing forward");
});

test('the runs of a killed process go on after its lease, and the parent of its lost "fast" child too', async (t) => {
  const child = await save(
    [["start-trigger"], ["api-request", { method: "GET", url: `${peer.url}/child/work?hold`, timeout: 120 }]],
    "fast",
  );
  const call = ["workflow-execute", { child_workflow_id: child.id, operation: "sync", data: "x" }];
  const parent = await (await save([api("async-api"), call, calling("after")])).start(worker);
  const uid = await (await save([api("async-api"), held("work", retried)])).start(worker);
  await Promise.all([reached("child", "work"), reached(uid, "work")]);

  await worker.kill();
  const killed = performance.now();
  const time = (await reached(uid, "work", 2)) - killed;
  t.diagnostic(`a dead process's run goes on after ${Math.round(time)} ms, with a lease of ${leaseSeconds} s`);
  assert.ok(time < leaseSeconds * 1000 + 10_000);
  peer.release(`/${uid}/work`);
  assert.deepEqual([await statusOf(uid), await statusOf(parent)], ["done", "done"]);
  assert.deepEqual([hits("child", "work"), hits(parent, "after")], [1, 1]);
  assert.deepEqual(await query("select uid from open_run where fast"), []);
  await worker.start();
});

test("a process that ends in order frees its runs at once", async (t) => {
  const uid = await (await save([api("async-api"), held("work", retried)])).start(other);
  await reached(uid, "work");
  assert.equal(await other.end(), 0);
  const gone = performance.now();
  const time = (await reached(uid, "work", 2)) - gone;
  t.diagnostic(`after SIGTERM a run goes on ${Math.round(time)} ms after the process's end`);
  assert.ok(time < 10_000);
  assert.ok(!worker.output.slice(worker.output.lastIndexOf("is ready at")).includes("has ended suddenly"));
  peer.release(`/${uid}/work`);
  assert.equal(await statusOf(uid), "done");
});
