// What becomes of a start when something is in its way, and what it leaves for the next one.
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startRelay } from "../support/relay.mjs";
import { startOneServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";
import { node, tryNode, until } from "./trials.mjs";

const needsRoot = { skip: process.getuid() !== 0 && "only root can become another user" };
const nobody = 65534;

const settingsOf = ({ folder }) => readFileSync(join(folder, "conf/app.conf"), "utf8");

test("a database that goes away during the first start leaves it to the next one", needsRoot, async (t) => {
  const database = await startDatabase("mariadb");
  const line = await startRelay(database.account);
  let server;
  t.after(async () => {
    await server?.stop();
    line.stop();
    await database.stop();
  });

  const words = new RegExp(`ended with 2:[^]*see to MySQL at 127\\.0\\.0\\.1:${line.port}`);
  server = await startOneServer({
    settings: mysqlSettings({ ...database.account, port: line.port }),
    prepare: async ({ start }) => {
      // The trial that tells whether scripts can have system users of their own, and one of the last steps.
      for (const step of ["@trial", "store_in_db"]) {
        line.whenSent(step, line.down);
        await assert.rejects(start(), words);
        line.up();
      }
    },
  });
  assert.match(settingsOf(server), /^EnableScriptUser = true$/m);
});

// Starts the server in this folder as root, until it has written where the first password is.
async function startAsRoot({ folder }) {
  const child = spawn(join(folder, "quenrift"), ["-p", "0"], { cwd: folder, stdio: ["ignore", "pipe", "inherit"] });
  let output = "";
  child.stdout.on("data", (piece) => (output += piece));
  await until(() => output.includes("InitPassword"), "root's server isn't ready");
  child.kill();
  assert.deepEqual(await once(child, "exit"), [0, null]);
}

test("root may start a service's server once without shutting it out", needsRoot, async (t) => {
  const server = await startOneServer({
    uid: nobody,
    prepare: async (service) => {
      await startAsRoot(service);
      const { folder } = service;
      const own = readdirSync(folder, { recursive: true }).filter((name) => !/^(space|scratch)\b/.test(name));
      const foreign = own.filter((name) => statSync(join(folder, name)).uid !== nobody);
      assert.deepEqual(foreign, []);

      // Root's start has found that scripts can have system users of their own, which only root can give them.
      await assert.rejects(service.start(), /ended with 1:[^]*EnableScriptUser.*conf\/app\.conf/);
      const file = join(folder, "conf/app.conf");
      writeFileSync(file, readFileSync(file, "utf8").replace(/^EnableScriptUser = true$/m, ""));
    },
  });
  t.after(server.stop);
  const admin = await administrator(server);
  assert.match((await tryNode(admin, "shell-script", { code: "echo works", timeout: 10 })).output, /works/);
  const { error } = await admin.post("/v1/data_table/create", { name: "A", columns: [{ name: "a", type: "string" }] });
  assert.equal(error, undefined);
});

test("a start after a kill stores anew what was left, and says which build it is", async (t) => {
  const server = await startOneServer({});
  t.after(server.stop);
  const admin = await administrator(server);
  await admin.post("/v1/data_table/create", { name: "A", columns: [{ name: "a", type: "string" }] });
  await server.kill();
  // Nobody has used the data tables by then.
  const log = join(server.folder, "data_tables.db-wal");
  assert.ok(statSync(log).size > 0);
  server.output = "";
  await server.start();
  assert.equal(existsSync(log), false);
  assert.match(server.output, /^\[INFO\]: \S+ - Quenrift v[\d.]+, commit \w+/);
});

test("whoever changes to MySQL reads where the workflows are, until there are others", async (t) => {
  const database = await startDatabase("mariadb");
  const server = await startOneServer({});
  t.after(async () => {
    await server.stop();
    await database.stop();
  });
  const conf = join(server.folder, "conf/app.conf");
  const change = () => writeFileSync(conf, `${settingsOf(server)}\n${mysqlSettings(database.account)}\n`);
  for (const [before, place] of [
    [change, join(server.folder, "quenrift.db")],
    [() => {}, undefined],
  ]) {
    const workflow = { name: "Nightly", desc: "", engine: "standard", apps: [node("start", "start-trigger")] };
    const { error } = await (await administrator(server)).post("/v1/workflow/create", workflow);
    assert.equal(error, undefined);
    await server.end();
    before();
    server.output = "";
    await server.start();
    assert.equal(server.output.match(/the accounts and workflows in (\S+) there, see/)?.[1], place);
  }
});

test("the server works on when nobody reads its output any more", async (t) => {
  const server = await startOneServer({});
  t.after(server.stop);
  await server.end();
  const child = spawn(join(server.folder, "quenrift"), ["-p", "0"], {
    cwd: server.folder,
    stdio: ["ignore", "pipe", "ignore"],
  });
  const exited = once(child, "exit");
  t.after(() => child.kill());
  child.stdout.destroy();
  const addresses = () =>
    readFileSync(join(server.folder, "logs/prod.log"), "utf8").match(/(?<=visit address:)\S+/g) ?? [];
  await until(() => addresses().length === 2, "the server isn't ready");

  const admin = await administrator({ ...server, url: addresses()[1] });
  const script = { code: "sh -c 'kill -PIPE $$'; echo $?", timeout: 10 };
  assert.match((await tryNode(admin, "shell-script", script)).output, /141/, "what it starts ends with its reader");
  child.kill();
  assert.deepEqual(await exited, [0, null]);
});
