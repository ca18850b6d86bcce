// The disk is full for a while. A script that can't be written to it has not begun, so its run waits for room.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { testMachine } from "../support/machine.mjs";
import { startService } from "../support/outside.mjs";
import { startOneServer, startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";

let machine, server, owner, service;

before(async () => {
  machine = testMachine();
  service = await startService(({ path }) => {
    if (path === "/fills") machine.fillDisk(true);
    return {};
  });
  server = await startServer({ env: machine.env });
  owner = await administrator(server);
});

after(async () => {
  machine?.fillDisk(false);
  await server?.stop();
  await service?.stop();
  machine?.remove();
});

async function start(template, parameters) {
  const apps = [node("start", "start-trigger", {}, "work"), node("work", template, parameters)];
  const { uid, error } = await owner.post("/v1/workflow/test", { name: "Disk", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  return uid;
}

const statusOf = async (uid) => (await owner.post("/v1/execution/result", { uid })).status;

const isDone = async (uid) => {
  const status = await statusOf(uid);
  assert.notEqual(status, "error");
  return status === "done";
};

const callsOf = (path) => service.requests.filter((request) => request.path === path).length;

test("runs whose scripts find no room go on when there is some, and each script runs once", async () => {
  const script = (path) => `import urllib.request as u; u.urlopen("${service.url}${path}").read()`;
  const python = (path) => start("python-script", { type: "cmd", code: script(path), snippet_operation: "copy" });
  const first = await python("/first");
  await until(() => isDone(first), "scripts don't work");

  machine.fillDisk(true);
  const uids = await Promise.all(Array.from({ length: 20 }, (_, number) => python(`/${number}`)));
  await pause(2000);
  for (const uid of uids) assert.equal(await statusOf(uid), "doing");
  assert.equal(service.requests.length, 1);

  machine.fillDisk(false);
  for (const [number, uid] of uids.entries()) {
    await until(() => isDone(uid), "it doesn't go on");
    assert.equal(callsOf(`/${number}`), 1);
  }
});

test("of several scripts in one node, only those wait that haven't begun", async () => {
  const paths = [];
  for (const name of ["fills", "follows"]) {
    const code = `fetch("${service.url}/${name}").then((answer) => answer.text())`;
    const { id } = await owner.post("/v1/snippet/edit", { filename: `${name}.js`, language: "javascript", code });
    paths.push((await owner.get(`/v1/snippet/get/${id}`)).filepath);
  }
  const uid = await start("multi-script-task", {
    language: "javascript",
    type: "cmd",
    run_mode: "sequence",
    params: ["these travel in a file"],
    snippet_list: paths,
  });
  await until(() => callsOf("/fills") === 1, "the first doesn't begin");
  await pause(2000);
  assert.deepEqual([await statusOf(uid), callsOf("/follows")], ["doing", 0]);
  machine.fillDisk(false);
  await until(() => isDone(uid), "it doesn't go on");
  assert.deepEqual([callsOf("/fills"), callsOf("/follows")], [1, 1]);
});

test("rows that find no room are added once there is some, but not by runs on fast", async (t) => {
  const shop = await startOneServer({ env: machine.env });
  t.after(() => shop.stop());
  const clerk = await administrator(shop);
  const columns = [{ name: "item", type: "string" }];
  const { uid } = await clerk.post("/v1/data_table/create", { name: "Orders", columns });
  // Then the file of the tables is closed.
  await shop.end();
  await shop.start();
  machine.fillDisk(true);
  t.after(() => machine.fillDisk(false));
  const order = async (engine) => {
    const add = node("add", "data-table-insert", { table_uid: uid, rows: [{ item: engine }] });
    const find = node("find", "data-table-query", { table_uid: uid }, "add");
    const apps = [node("start", "start-trigger", {}, "find"), find, add];
    return (await clerk.post("/v1/workflow/test", { name: "Order", desc: "", engine, apps })).uid;
  };
  const result = (uid) => clerk.post("/v1/execution/result", { uid });
  const [waiting, failing] = [await order("standard"), await order("fast")];
  await until(async () => (await result(failing)).status === "error", "a run on fast waits");
  await pause(1500);
  assert.equal((await result(waiting)).status, "doing");
  machine.fillDisk(false);
  await until(async () => (await result(waiting)).status === "done", "it doesn't go on");
  const { rows } = await clerk.post("/v1/data_table/rows", { uid, limit: 9 });
  assert.deepEqual(
    rows.map(({ item }) => item),
    ["standard"],
  );
});

test("a server that was ended before the disk was full says so, and starts once there is room", async (t) => {
  const ended = await startOneServer({ env: machine.env });
  t.after(() => ended.stop());
  await ended.end();
  machine.fillDisk(true);
  t.after(() => machine.fillDisk(false));
  await assert.rejects(ended.start(), /ended with 2:[^]*the disk is full: make room for the file \S+quenrift\.db/);
  machine.fillDisk(false);
  await ended.start();
});
