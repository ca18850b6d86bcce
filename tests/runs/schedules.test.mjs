import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, person, query } from "../api/people.mjs";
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

const scheduled = (expr, { enabled = true, ...settings } = {}, ...next) => ({
  name: `At ${expr}`,
  desc: "",
  engine: "standard",
  enabled,
  apps: [node("clock", "crontab", { expr, ...settings }, ...next.map((app) => app.instId)), ...next],
});

async function save(document) {
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return id;
}

// The seconds at which the workflow's runs were due, each with its run.
function dueTimes(id) {
  const rows = query(
    server,
    `select due, count(e.id) from crontab_log l left join execution e on e.uid=l.execution_uid
     where l.workflow_id=${id} group by l.id order by due`,
  );
  return rows
    .split("\n")
    .filter(Boolean)
    .map((row) => {
      const [due, runs] = row.split("|").map(Number);
      assert.equal(runs, 1, `runs for ${due}`);
      return due;
    });
}

const countRuns = (id) => Number(query(server, `select count(*) from execution where workflow_id=${id}`));

// Waits for that many further runs; resolves to the seconds at which they were due.
async function furtherRuns(id, count) {
  const known = dueTimes(id).length;
  for (const end = Date.now() + 10_000; ; await pause(50)) {
    const times = dueTimes(id).slice(known);
    if (times.length >= count) return times;
    assert.ok(Date.now() < end, `only ${times.length} of ${count} runs came`);
  }
}

async function assertQuiet(id) {
  await pause(300); // a run that had begun to start
  const runs = countRuns(id);
  await pause(2200);
  assert.equal(countRuns(id), runs);
}

const assertEachSecond = (times) => times.forEach((time, at) => assert.equal(time, times[0] + at, times.join()));

test("a run comes every second, across restarts, until the workflow is switched off or deleted", async () => {
  const id = await save(scheduled("* * * * * *"));
  assertEachSecond(await furtherRuns(id, 3));

  assert.equal(await server.end(), 0);
  await server.start();
  assertEachSecond(await furtherRuns(id, 2));
  for (let cut = 0; cut < 2; ++cut) {
    await pause(1000 * Math.random());
    await server.kill();
    await server.start();
    assertEachSecond(await furtherRuns(id, 2));
  }
  assert.equal(countRuns(id), dueTimes(id).length);

  await owner.post("/v1/workflow/enabled", { id });
  await assertQuiet(id);
  await owner.post("/v1/workflow/enabled", { id });
  assertEachSecond(await furtherRuns(id, 2));
  await owner.post("/v1/workflow/delete", { ids: [id] });
  await assertQuiet(id);
  assert.equal(query(server, `select distinct status from execution where workflow_id=${id}`), "done");
});

test("no second run begins beside an open one where the schedule forbids it, not even after a power cut", async () => {
  const wait = node("wait", "interval", { interval: 60 });
  const id = await save(scheduled("* * * * * *", { allow_repeated: false }, wait));
  while (countRuns(id) === 0) await pause(50);
  await server.kill();
  await server.start();
  await assertQuiet(id);
  assert.equal(countRuns(id), 1);
  await owner.post("/v1/workflow/delete", { ids: [id] });
});

test("on the engine for quick runs, too, none begins beside one that somebody has started by hand", async () => {
  const wait = node("wait", "shell-script", { code: "sleep 6", timeout: 20 });
  const id = await save({ ...scheduled("0 0 0 1 1 *", { allow_repeated: false }, wait), engine: "fast" });
  await owner.post("/v1/workflow/run", { id });
  await pause(200);
  const each_second = { ...scheduled("* * * * * *", { allow_repeated: false }, wait), engine: "fast", workflowId: id };
  assert.equal((await owner.post("/v1/workflow/modify", each_second)).error, undefined);
  await pause(2500);
  const { list } = await owner.post("/v1/execution/fast_list", { workflowId: id, limit: 9, offset: 0 });
  assert.equal(list?.length ?? 0, 0);
  assert.equal(query(server, `select count(*) from open_run where workflow_id=${id}`), "1");
  await owner.post("/v1/workflow/delete", { ids: [id] });
});

test("a project's schedules pause while nobody could switch them off, and make up for nothing", async () => {
  const [pia, reader] = [await colleague(server, owner, "pia"), await colleague(server, owner, "reader")];
  query(
    server,
    `insert into project_member (project_uuid, member, permission) values ('${pia.project}', 'reader', 'read')`,
  );
  const missed = new Date(Date.now() + 8000);
  const time = `${missed.getSeconds()} ${missed.getMinutes()} ${missed.getHours()} * * *`;
  const create = async (document) => (await pia.post("/v1/workflow/create", document)).id;
  const [each, daily] = [await create(scheduled("* * * * * *")), await create(scheduled(time))];
  const api = node("start", "async-api", { module: "m", function: "f", method: "POST" });
  await create({ ...scheduled(""), apps: [api] });
  const { id } = (await owner.post("/v1/user/list", { keyword: "pia" })).list[0];
  const enable = (enabled) => owner.post("/v1/user/enabled", { id, enabled });
  const asReader = (path, ...body) => reader[body.length ? "post" : "get"](path, ...body, { Project: pia.project });
  const seen = async () => {
    const lists = await Promise.all(["cron_list", "list"].map((path) => asReader(`/v1/workflow/${path}`, {})));
    const { nextStart } = await asReader(`/v1/workflow/start_problem/${daily}`);
    return [...lists.map(({ list }) => list.filter(({ paused }) => paused).length), nextStart !== ""];
  };
  await furtherRuns(each, 1);
  assert.deepEqual(await seen(), [0, 0, true]);

  await enable(false);
  await assertQuiet(each);
  assert.deepEqual(await seen(), [2, 2, false]);
  assert.ok((await person(server).post(`/v1/api/${pia.project}/m/f`)).uid, "its addresses go on");
  await server.end();
  await server.start();
  await assertQuiet(each);
  const notices = (await owner.post("/v1/message/list", {})).list.filter(({ title }) => title.includes("pia"));
  assert.deepEqual(
    notices.map(({ title }) => title),
    [`Schedules of pia have paused: At * * * * * *, At ${time}`],
  );
  for (const workflow of [each, daily])
    assert.equal(server.output.split(`workflow ${workflow} pauses`).length, 2, "the log names it once");
  while (Date.now() < missed.getTime() + 1000) await pause(100);

  const back = Date.now();
  await enable(true);
  assert.ok((await furtherRuns(each, 1))[0] * 1000 >= back - 1000);
  await server.end();
  await server.start();
  await furtherRuns(each, 1);
  assert.equal(countRuns(daily), 0);
});

test("a mistake in a schedule is named and nothing is saved", async () => {
  const mistakes = {
    "60 * * * *": "minute field(60) invalid",
    "0 0 * * 7": "weekday field(7) invalid",
    "30-10 * * * *": "Beginning of range (30) beyond end of range (10): 30-10",
  };
  const before = query(server, "select count(*) from workflow");
  for (const [expr, message] of Object.entries(mistakes)) {
    const { error } = await owner.post("/v1/workflow/create", scheduled(expr, { enabled: false }));
    assert.equal(error.message, message);
  }
  assert.equal(query(server, "select count(*) from workflow"), before);
});
