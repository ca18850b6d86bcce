// Data tables that all processes of a cluster share. tests/nodes/data_tables.test.mjs, too, runs on a cluster.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../api/people.mjs";
import { startNode, until, untilRunsEnd } from "../api/trials.mjs";
import { startCluster } from "../support/cluster.mjs";
import { startOneServer } from "../support/server.mjs";

let cluster, processes, owners;
const signIn = async () => (owners = await Promise.all(processes.map(administrator)));
before(async () => {
  cluster = await startCluster({ roles: ["both", "both", "worker"], shards: 1, leaseSeconds: 4, relays: false });
  ({ processes } = cluster);
  await signIn();
});
after(() => cluster?.stop());

const call = async (owner, route, body) => {
  const answer = await owner.post(`/v1/data_table/${route}`, body);
  assert.equal(answer.error, undefined, `${route}: ${answer.error?.message}`);
  return answer;
};
const text = (name, unique = false) => ({ name, type: "string", unique });
const rowsOf = async (uid, owner = owners[0]) => (await call(owner, "rows", { uid, limit: 100_000 })).rows;

test("twenty writers and two imports at once lose nothing", async () => {
  const { uid } = await call(owners[0], "create", { name: "Busy", columns: [text("name", true)] });
  const writers = Array.from({ length: 20 }, async (_, writer) => {
    for (let round = 0; round < 10; ++round)
      await call(owners[(writer + round) % 3], "add_row", { uid, data: { name: `${writer}-${round}` } });
  });
  const imports = ["left", "right"].map(async (column, place) => {
    const lines = Array.from({ length: 300 }, (_, line) => `${column}${line},${line}`);
    const file = ["name," + column, ...lines].join("\n");
    assert.deepEqual(await owners[place].upload("/v1/data_table/import", { uid }, "a.csv", file), {});
  });
  await Promise.all([...writers, ...imports]);
  const rows = await rowsOf(uid, owners[2]);
  assert.equal(rows.length, 800);
  assert.equal(new Set(rows.map(({ name }) => name)).size, 800);
  for (const column of ["left", "right"]) assert.equal(rows.filter((row) => row[column] !== null).length, 300);
});

test("a run adds its row once, also when MySQL and a process end meanwhile", async () => {
  const { uid } = await call(owners[0], "create", { name: "Runs", columns: [text("run")] });
  const accepted = [];
  let goesOn = true;
  const callers = Array.from({ length: 6 }, async (_, caller) => {
    for (let round = 0; goesOn; ++round) {
      const run = `${caller}-${round}`;
      // What isn't accepted may still have been.
      const started = startNode(owners[caller % 2], "data-table-insert", { table_uid: uid, rows: [{ run }] });
      await started.then(() => accepted.push(run)).catch(() => {});
    }
  });
  await until(() => accepted.length > 20, "no run begins");
  await cluster.mariadb.restart();
  const before = accepted.length;
  await until(() => accepted.length > before + 20, "no run begins after the restart");
  await processes[2].kill();
  await processes[2].start();
  goesOn = false;
  await Promise.all(callers);
  await untilRunsEnd(owners[0], () => cluster.rows("select uid, owner, fence, due, frees from open_run limit 3"));
  const runs = (await rowsOf(uid)).map(({ run }) => run);
  assert.equal(new Set(runs).size, runs.length, "a row is there twice");
  assert.deepEqual(
    accepted.filter((run) => !runs.includes(run)),
    [],
  );
});

test("a process that is killed while it changes columns leaves whole tables", async () => {
  const file = (column) => ["name," + column, ...Array.from({ length: 40 }, () => "x,1")].join("\n");
  let goesOn = true;
  const workers = processes.map(async (_, number) => {
    for (let round = 0; goesOn; ++round) {
      // Whatever fails with its process isn't done, or wholly.
      const post = (route, body) => owners[number].post(`/v1/data_table/${route}`, body).catch(() => ({}));
      const { uid } = await post("create", { name: "Torn", columns: [text("name"), text("code", true)] });
      if (!uid) continue;
      await owners[number].upload("/v1/data_table/import", { uid }, "a.csv", file("first")).catch(() => {});
      await post("delete_column", { uid, colName: "first" });
      await post("add_column", { uid, ...text("code2", true) });
      await owners[number].upload("/v1/data_table/import", { uid }, "a.csv", file("second")).catch(() => {});
      if (round % 2) await post("delete", { uid });
    }
  });
  for (const server of [...processes, ...processes]) {
    await pause(300 + Math.random() * 300);
    await server.kill();
    await server.start();
  }
  goesOn = false;
  await Promise.all(workers);
  const { list } = await call(owners[0], "list", { keyword: "Torn", limit: 10_000 });
  assert.ok(list.length > 5);
  for (const { uid, columns } of list) {
    const rows = await rowsOf(uid);
    const wanted = columns.some(({ name }) => name === "second") ? [40, 80] : [0, 40];
    assert.ok(wanted.includes(rows.length), `${rows.length} rows`);
    for (const { name } of columns) assert.ok(rows.every((row) => name in row));
    await call(owners[1], "add_row", { uid, data: Object.fromEntries(columns.map(({ name }) => [name, "1"])) });
    await call(owners[2], "delete", { uid });
  }
  // What the kills have left goes with a start, once the killed processes' leases have ended.
  const ofThese = "table_schema=database() and table_name like 'dt!_%' escape '!'";
  const countOf = async (what) => (await cluster.rows(`select ${what}`)).length;
  await until(async () => {
    await processes[0].kill();
    await processes[0].start();
    return (
      (await countOf(`1 from information_schema.tables where ${ofThese}`)) === (await countOf("1 from data_table_meta"))
    );
  }, "tables without a description stay");
});

test("tables from a time when a process was alone are there for all", async () => {
  const alone = await startOneServer({});
  const owner = await administrator(alone);
  const { uid } = await call(owner, "create", { name: "Old", columns: [text("name", true)] });
  for (const name of ["Ada", "Bob", "Eve"]) await call(owner, "add_row", { uid, data: { name } });
  await call(owner, "delete_row", { uid, rowId: 2 });
  await alone.end();
  const file = join(alone.folder, "data_tables.db");
  const [{ project }] = await cluster.rows("select project from data_table_meta limit 1");
  execFileSync("sqlite3", [file, `update data_table_meta set project='${project}'`]);
  // Two have the same, as copies of one folder.
  for (const server of processes.slice(1)) {
    await server.kill();
    await copyFile(file, join(server.folder, "data_tables.db"));
  }
  await alone.stop();
  await Promise.all(processes.slice(1).map((server) => server.start()));
  await signIn();
  for (const somebody of owners)
    assert.deepEqual(
      (await rowsOf(uid, somebody)).map(({ id, name }) => [id, name]),
      [
        [3, "Eve"],
        [1, "Ada"],
      ],
    );
  assert.equal(
    (await owners[0].post("/v1/data_table/add_row", { uid, data: { name: "Ada" } })).error?.code,
    "internalError",
  );
});
