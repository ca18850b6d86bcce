import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "../api/people.mjs";
import { until } from "../api/trials.mjs";

let server;
let other; // a second server on the same machine
let owner;

before(async () => {
  [server, other] = await Promise.all([startServer(), startServer()]);
  owner = await administrator(server);
});

after(async () => {
  await Promise.all([server?.stop(), other?.stop()]);
});

// Starts a process that leaves its group and session, and stays.
const lasting = (word) => `import subprocess, time
subprocess.Popen(["sleep", "${word}"], start_new_session=True)
time.sleep(${word})`;

const workflow = (code, parameters = {}, more = {}) => ({
  name: "Watch",
  desc: "",
  engine: "standard",
  enabled: true,
  apps: [
    {
      instId: "keep",
      name: "Keep",
      template: "daemon",
      positions: [0, 0],
      connections: [],
      parameters: {
        language: "python3",
        code,
        process_count: 1,
        type: "cmd",
        fail_try_count: 0,
        ...parameters,
      },
    },
  ],
  ...more,
});

async function save(somebody, ...args) {
  const { id, error } = await somebody.post("/v1/workflow/create", workflow(...args));
  assert.equal(error, undefined);
  return id;
}

// The processes of those programs that were started with this number of seconds.
const sleeping = (word) =>
  readdirSync("/proc").filter((name) => {
    try {
      return readFileSync(`/proc/${name}/cmdline`, "utf8") === `sleep\0${word}\0`;
    } catch {
      return false;
    }
  });
const daemonOf = async (somebody, id) =>
  (await somebody.post("/v1/workflow/daemon_list")).list.find(({ workflowId }) => workflowId === id);
const pids = async (id) => (await daemonOf(owner, id)).runningProList.map(({ pid }) => pid);
const running = (id, count) =>
  until(async () => (await pids(id)).length === count, `${count} processes of workflow ${id} don't run`);

test("the processes follow the workflow, and none outlives it, its switch or a killed server", async () => {
  const id = await save(owner, lasting(70001), { process_count: 3 });
  const neighbour = await save(await administrator(other), lasting(70002));
  assert.equal(neighbour, id);
  await running(id, 3);
  await until(() => sleeping(70001).length === 3 && sleeping(70002).length === 1, "a script hasn't begun");
  const untouched = sleeping(70002);

  const [first] = await pids(id);
  await owner.post("/v1/workflow/modify", {
    ...workflow(lasting(70001)),
    workflowId: id,
  });
  await until(() => sleeping(70001).length === 1, "lowering the number ends no process");
  assert.deepEqual(await pids(id), [first]);

  await owner.post("/v1/workflow/modify", {
    ...workflow(lasting(70003)),
    workflowId: id,
  });
  await until(() => sleeping(70001).length === 0 && sleeping(70003).length === 1, "the old code runs on");

  await server.kill();
  await until(() => sleeping(70003).length === 0, "a process outlives the killed server");
  await server.start();
  await until(() => sleeping(70003).length === 1, "nothing runs after the restart");

  process.kill(Number((await pids(id))[0]), "SIGKILL");
  await until(() => sleeping(70003).length === 0, "what a killed script has started runs on");
  await until(() => sleeping(70003).length === 1, "a killed script doesn't start again");

  assert.deepEqual(await owner.post("/v1/daemon/stop", { workflowId: id }), {});
  await until(() => sleeping(70003).length === 0, "switching off ends no process");
  assert.equal((await daemonOf(owner, id)).enable, false);
  for (let times = 0; times < 2; ++times)
    assert.deepEqual(await owner.post("/v1/daemon/start", { workflowId: id }), {});
  await running(id, 1);
  await until(() => sleeping(70003).length === 1, "switching on starts nothing");

  await owner.post("/v1/workflow/delete", { ids: [id] });
  await until(() => sleeping(70003).length === 0, "the processes outlive their workflow");
  assert.equal(query(server, "select count(*) from daemon"), "0");
  assert.deepEqual(sleeping(70002), untouched);
});

test("the page shows what a script has printed last, to those who may write", async () => {
  const code = "import time\nfor at in range(2000): print('line', at)\nprint('ready'); time.sleep(70009)";
  const id = await save(owner, code);
  const shown = async () => (await daemonOf(owner, id)).output;
  await until(async () => /line 1999\nready\n$/.test(await shown()), "the page doesn't show it");
  assert.match(await shown(), /^line 1\d+\n/);
  await owner.post("/v1/workflow/delete", { ids: [id] });
});

test("a script that fails at once starts ever more rarely, and one that ends well is done", async () => {
  const failing = await save(owner, 'open("failing", "a").write("x")\nraise SystemExit("no disk")');
  const done = await save(owner, 'open("done", "a").write("x")');
  await pause(6000);
  const count = (name) => {
    const file = readdirSync(join(server.folder, "space"), {
      recursive: true,
    }).find((path) => path.endsWith(name));
    return readFileSync(join(server.folder, "space", file), "utf8").length;
  };
  assert.ok(count("failing") >= 2 && count("failing") <= 3, `${count("failing")} starts in 6 s`);
  assert.equal(count("done"), 1);
  await until(async () => /no disk/.test((await daemonOf(owner, failing)).error), "the page doesn't tell the failure");
  assert.match((await owner.get(`/v1/workflow/start_problem/${failing}`)).problem, /no disk/);
  const { hasEnded, hasRunningPro, enable } = await daemonOf(owner, done);
  assert.deepEqual({ hasEnded, hasRunningPro, enable }, { hasEnded: true, hasRunningPro: false, enable: true });
  const none = await save(owner, "", { process_count: 0 });
  assert.equal((await daemonOf(owner, none)).wantedProNum, 0);
  await owner.post("/v1/workflow/delete", { ids: [failing, done, none] });
  for (const [more, reason] of [
    [{ process_count: 1e6 }, /at most 100/],
    [{ language: "bash" }, /"bash" can't run/],
  ])
    assert.match((await owner.post("/v1/workflow/create", workflow("", more))).error.message, reason);
});

test("its author and the owner of the project switch a script, also after the author's deletion", async () => {
  const maker = await colleague(server, owner, "maker");
  const { uuid: shared } = await owner.post("/v1/project/create", {
    name: "Shared",
  });
  const admit = (permission) =>
    query(
      server,
      `delete from project_member where project_uuid='${shared}' and member='maker';
       insert into project_member (project_uuid, member, permission) values ('${shared}', 'maker', '${permission}')`,
    );
  const own = await save(maker, lasting(70004));
  admit("write");
  maker.headers.Project = shared;
  const id = await save(maker, lasting(70005));
  maker.headers.Project = "0";
  await until(() => sleeping(70005).length === 1, "nothing runs");

  const refuses = async (somebody) => {
    for (const route of ["start", "stop"])
      assert.equal((await somebody.post(`/v1/daemon/${route}`, { workflowId: id })).error?.code, "permissionDenied");
    assert.equal(sleeping(70005).length, 1);
  };
  const other = await colleague(server, owner, "other");
  query(server, `insert into project_member (project_uuid, member, permission) values ('${shared}', 'other', 'write')`);
  await refuses(other);
  assert.equal(await daemonOf(other, id), undefined);
  admit("read");
  await refuses(maker);
  query(server, `delete from project_member where project_uuid='${shared}' and member='maker'`);
  await refuses(maker);
  assert.equal(await daemonOf(maker, id), undefined);
  admit("write");
  assert.deepEqual(await maker.post("/v1/daemon/stop", { workflowId: id }), {});
  await until(() => sleeping(70005).length === 0, "the maker can't stop it");
  assert.equal((await daemonOf(owner, id)).enable, false);
  assert.deepEqual(await owner.post("/v1/daemon/start", { workflowId: id }), {});
  await until(() => sleeping(70005).length === 1, "the project's owner can't start it");

  const { list } = await owner.post("/v1/user/list", { keyword: "maker" });
  assert.equal((await daemonOf(maker, own)).runningProNum, 1);
  await owner.post("/v1/user/delete", { ids: [list[0].id] });
  await until(() => sleeping(70004).length === 0, "the script outlives its owner's account");
  assert.equal((await daemonOf(owner, id)).runningProNum, 1);
  assert.deepEqual(await owner.post("/v1/daemon/stop", { workflowId: id }), {});
  await until(() => sleeping(70005).length === 0, "nobody can stop what a deleted account has left");
});

test("a run by hand keeps its script until it is stopped, also through restarts", async () => {
  const id = await save(owner, lasting(70006), {}, { enabled: false });
  const run = async () => {
    await owner.post("/v1/workflow/run", { id });
    return query(server, `select uid from execution where workflow_id=${id} order by id desc limit 1`);
  };
  const status = (uid) => query(server, `select status from execution where uid='${uid}'`);
  const uid = await run();
  await until(() => sleeping(70006).length === 1, "the run starts nothing");
  // A second run finds the workers taken.
  const second = await run();
  await until(() => status(second) === "done", "a second run doesn't end");

  for (const stop of [server.kill, server.end]) {
    await stop();
    await until(() => sleeping(70006).length === 0, "the script outlives the server");
    await server.start();
    await until(() => sleeping(70006).length === 1, "the run isn't taken up again");
  }
  await owner.post("/v1/execution/stop", { uid });
  await until(() => sleeping(70006).length === 0, "the script outlives its run");
  await until(() => status(uid) === "stop", "the run isn't stopped");
});

test("what scripts have printed goes with their runs, also when the workflow went before", async () => {
  const rows = (more = "") => Number(query(server, `select count(*) from daemon_run_log ${more}`));
  const begun = rows();
  const ids = [];
  for (const engine of ["standard", "fast"]) {
    ids.push(await save(owner, "print('planted')", {}, { enabled: false, engine }));
    await owner.post("/v1/workflow/run", { id: ids.at(-1) });
  }
  const { uid } = await owner.post("/v1/workflow/test", workflow("print('planted')"));
  await until(() => rows() >= begun + 3, "the runs write nothing down");
  await owner.post("/v1/workflow/delete", { ids });
  // The runs go on.
  for (const id of ids) await until(() => rows(`where workflow_id=${id}`), "the run ends with its workflow");

  for (const { uid } of (await owner.post("/v1/execution/list", { limit: 50, offset: 0 })).list)
    await owner.post("/v1/execution/stop", { uid });
  await until(() => query(server, "select count(*) from open_run") === "0", "a run goes on");
  assert.ok(rows(`where execution_uid='${uid}'`));
  await server.end(); // and with it the run on "fast"
  await server.start();
  await owner.post("/v1/execution/delete_all", {});
  await until(() => rows() === 0, "rows are left");
});
