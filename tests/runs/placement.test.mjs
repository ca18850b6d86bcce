// Where runs are stored: weekly tables, shards, and the operator's own SQL files.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { clusterSettings, mysqlSettings, startDatabase, startRedis } from "../support/databases.mjs";
import { startRelay } from "../support/relay.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { endOfRun, until } from "../api/trials.mjs";
import { expectVisible, openBrowser } from "../editor/browser.mjs";

let mariadb;

before(async () => {
  mariadb = await startDatabase("mariadb");
});

after(async () => {
  await mariadb?.stop();
});

function query(database, sql) {
  const { host, port, user, password } = mariadb.account;
  return execFileSync("mariadb", ["--no-defaults", "-N", `-h${host}`, `-P${port}`, `-u${user}`, "-e", sql, database], {
    encoding: "utf8",
    env: { ...process.env, MYSQL_PWD: password },
  }).trim();
}

const week = execFileSync("date", ["+%G%V"], { encoding: "utf8" }).trim();

// A workflow of these nodes in a row, each [kind, settings].
async function chain(owner, name, ...nodes) {
  const apps = nodes.map(([template, parameters = {}], place) => ({
    instId: `n${place}`,
    name: template,
    template,
    positions: [0, 0],
    parameters,
    connections: place + 1 < nodes.length ? [`n${place + 1}`] : [],
  }));
  const document = { name, desc: "", engine: "standard", enabled: true, apps };
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return id;
}

const output = (text) => ["workflow-output", { workflow_output: text }];

// A run that waits for a callback, and then for a child.
async function startWaiting(owner) {
  const child = await chain(owner, "child", ["start-trigger"], output("from the child"));
  const call = ["workflow-execute", { child_workflow_id: child, operation: "sync", data: "x" }];
  const answer = output("{{n1.output.0.triggerData}}");
  const id = await chain(owner, "parent", ["start-trigger"], ["callback"], call, answer);
  const { uid } = await owner.post("/v1/workflow/run", { id, data: "" });
  let address;
  await until(async () => {
    address = (await owner.post("/v1/execution/get", { uid })).apps[1].runtime?.output?.[0]?.callbackUrl;
    return address;
  }, "no callback address");
  return { uid, callBack: (body) => owner.post(new URL(address).pathname, body) };
}

async function expectToEnd(owner, { uid, callBack }) {
  assert.equal((await callBack("marmalade")).error, undefined);
  assert.equal((await endOfRun(owner, uid)).status, "done");
  const { list } = await owner.post("/v1/execution/list", { keyword: "marmalade" });
  assert.deepEqual(
    list.map((run) => run.uid),
    [uid],
  );
  const { edges } = await owner.get(`/v1/workflow/execution_relation?execution_uid=${uid}`);
  assert.deepEqual(
    edges.map((edge) => [edge.source, edge.type]),
    [[uid, "sub_workflow"]],
  );
}

test("with weekly tables a run outlasts a power cut, is found, and can be deleted", async (t) => {
  const database = "quenrift_test_0";
  const settings = `${mysqlSettings({ ...mariadb.account, database })}\nEnableSplitTable = true\nPartitionCount = 4`;
  const server = await startServer({ settings });
  t.after(() => server.stop());
  const run = await startWaiting(await administrator(server));
  await server.kill();
  await server.start();

  const owner = await administrator(server);
  await expectToEnd(owner, run);
  const browser = await openBrowser(server);
  t.after(() => browser.close());
  const page = await browser.administrator();
  await page.goto("/#/execution_list?day=2026-01-01");
  await expectVisible(page.getByText("An older run still opens by its ID"));

  const counts = `select (select count(*) from execution), (select count(*) from execution_${week})`;
  assert.equal(query(database, counts), "0\t2");
  assert.equal((await owner.post("/v1/execution/delete_all")).error, undefined);
  assert.equal(query(database, counts), "0\t0");
});

describe("with two shards", () => {
  const [main, ...shards] = ["quenrift_test_1", "quenrift_test_2", "quenrift_test_3"];
  const owners = []; // one in each shard
  let redis, relay, redisRelay, server, list, admin;

  function command(...words) {
    const { host, port, password } = redis.account;
    const options = { encoding: "utf8", env: { ...process.env, REDISCLI_AUTH: password } };
    return execFileSync("redis-cli", ["-h", host, "-p", port, ...words], options).trim();
  }

  before(async () => {
    [redis, relay] = await Promise.all([startRedis(), startRelay(mariadb.account)]);
    redisRelay = await startRelay(redis.account);
    const { host, port, user, password } = mariadb.account;
    const dsn = (at, database) => `${user}:${password}@tcp(${host}:${at})/${database}?charset=utf8mb4`;
    list = JSON.stringify([
      { Index: 0, Name: "s0", DSN: dsn(relay.port, shards[0]) },
      { Index: 1, Name: "s1", DSN: dsn(port, shards[1]) },
    ]);
    const cluster = clusterSettings(
      { ...mariadb.account, database: main },
      { ...redis.account, port: redisRelay.port },
    );
    const settings = `${cluster}\nEnableSplitTable = true\nEnableSharding = true`;
    await assert.rejects(startServer({ settings }), /ended with 2:[^]*"sharding_dsn" lists no shards/);
    command("set", "sharding_dsn", list);
    server = await startServer({ settings });
    admin = await administrator(server);
    for (const shard of ["s0", "s1"]) {
      const owner = await colleague(server, admin, `owner_${shard}`);
      command("set", `owner_sharding_${owner.project}`, shard);
      owners.push(owner);
    }
  });

  after(async () => {
    await server?.stop();
    relay?.stop();
    redisRelay?.stop();
    await redis?.stop();
  });

  test("a project gets no shard while the key that names it can't be read", async () => {
    for (const shard of ["s0", "s1"]) {
      const { project, post } = await colleague(server, admin, `newcomer_${shard}`);
      const key = `owner_sharding_${project}`;
      command("set", key, shard);
      redisRelay.whenSent(key, redisRelay.down);
      assert.equal((await post("/v1/execution/list")).error?.code, "internalError");
      redisRelay.up();
      await until(async () => !(await post("/v1/execution/list")).error, "the runs can't be listed");
      assert.equal(query(main, `select shard from project_shard where project='${project}'`), shard);
    }
  });

  test("one that is away stops only its own projects, whose runs go on afterwards", async () => {
    const runs = [await startWaiting(owners[0]), await startWaiting(owners[1])];
    relay.down();
    await expectToEnd(owners[1], runs[1]);
    assert.equal((await runs[0].callBack("too early")).error.code, "internalError");
    relay.up();
    await expectToEnd(owners[0], runs[0]);

    const counts = `select (select count(*) from execution_${week}), (select count(*) from sub_execution)`;
    assert.deepEqual(
      [main, ...shards].map((database) => query(database, counts)),
      ["0\t0", "2\t1", "2\t1"],
    );
  });

  test("a schedule's log lies beside its runs", async () => {
    const id = await chain(owners[1], "clock", ["crontab", { expr: "* * * * * *" }]);
    const fired = `select count(*) from crontab_log join execution_${week} on uid=execution_uid where status='done'`;
    await until(() => Number(query(shards[1], fired)) > 0, "the schedule doesn't fire");
    await owners[1].post("/v1/workflow/delete", { id });
    assert.equal(query(main, "select count(*) from crontab_log"), "0");
  });

  test("an empty Redis keeps a process from starting, not from going on", async () => {
    command("flushall");
    await owners[0].signIn(owners[0].name);
    assert.equal((await owners[0].post("/v1/execution/list")).total, 2);
    await server.end();
    await assert.rejects(server.start(), /ended with 2:[^]*shard "s\d".*"sharding_dsn"/);

    command("set", "sharding_dsn", list);
    relay.down();
    await assert.rejects(server.start(), /ended with 2:[^]*shard "s0"/);
    relay.up();
    assert.ok(!server.output.includes(mariadb.account.password));
    await server.start();
    assert.equal(command("get", `owner_sharding_${owners[1].project}`), "s1");
  });

  test("one whose entry leads to another database ends the start", async () => {
    await server.end();
    const [first, second] = JSON.parse(list);
    for (const wrong of [second.DSN, second.DSN.replace(shards[1], main)]) {
      command("set", "sharding_dsn", JSON.stringify([{ ...first, DSN: wrong }, second]));
      await assert.rejects(server.start(), /ended with 2:[^]*shard "s0".*another database/);
    }
    command("set", "sharding_dsn", list);
    await server.start();
  });

  test("the operator's SQL files reach every database, and one that fails ends the start", async () => {
    await server.end();
    await mkdir(join(server.folder, "sql"));
    await writeFile(join(server.folder, "sql/v1.sql"), "create index by_name on execution (executor);");
    await writeFile(join(server.folder, "sql/v2.sql"), "nonsense");
    await assert.rejects(server.start(), /ended with 2:[^]*\[Migrate\] default db =>exec v2.sql/);
    await writeFile(join(server.folder, "sql/v2.sql"), "select 1");
    await server.start();
    for (const database of [main, ...shards])
      assert.equal(query(database, "select group_concat(version order by id) from schema_version"), "v1.sql,v2.sql");
  });
});
