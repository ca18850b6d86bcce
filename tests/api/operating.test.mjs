// What an operator relies on: MySQL with HTTPS, the hosted service, a proxy in front, backups, memory that comes back.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  statSync,
  symlinkSync,
  utimesSync,
} from "node:fs";
import { get } from "node:https";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";
import { node, tryNode } from "./trials.mjs";

// A published workflow of a start node and `second`. Resolves to its address and a function that calls it.
async function publish(owner, name, second, engine = "standard") {
  const start = node(
    "start",
    "sync-api",
    { method: "POST", module: "m", function: name, login_verification: "None" },
    second.instId,
  );
  const workflow = { name, desc: "", engine, enabled: true, apps: [start, second] };
  const { triggerUrl: address } = await owner.post("/v1/workflow/create", workflow);
  return { address, call: async (body = {}) => (await owner.send("POST", new URL(address).pathname, body)).body };
}

async function startOnMysql(t, settings) {
  const database = await startDatabase("mariadb");
  let server;
  t.after(async () => {
    await server?.stop();
    await database.stop();
  });
  server = await startServer({ settings: [mysqlSettings(database.account), ...settings].join("\n") });
  return server;
}

async function freePort() {
  const listener = createServer().listen(0, "127.0.0.1");
  await once(listener, "listening");
  const { port } = listener.address();
  await once(listener.close(), "close");
  return port;
}

test("on MySQL the settings file names the HTTPS files", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "quenrift-tls-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const [key, certificate] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  const request = ["req", "-x509", "-newkey", "ed25519", "-nodes", "-subj", "/CN=localhost"];
  execFileSync("openssl", [...request, "-keyout", key, "-out", certificate], { stdio: "ignore" });

  const server = await startOnMysql(t, [
    "EnableHttps = true",
    `HTTPSKeyFile = ${key}`,
    `HTTPSCertFile = ${certificate}`,
  ]);
  const [answer] = await once(get(server.url, { ca: readFileSync(certificate) }), "response");
  answer.resume();
  assert.equal(answer.statusCode, 200);
});

test("the hosted service serves plain HTTP, links to HTTPS and refuses what reaches into its network", async (t) => {
  const port = await freePort();
  const hosted = ["HostedDomains = flow.example", "Domain = flow.example", "EnableHttps = true"];
  const server = await startOnMysql(t, [...hosted, `httpport = ${port}`]);
  assert.equal(server.url, "https://flow.example");
  const admin = await administrator({ ...server, url: `http://127.0.0.1:${port}` });

  const greeting = await publish(admin, "greet", node("out", "workflow-output", { workflow_output: "hello" }));
  assert.match(greeting.address, /^https:\/\/flow\.example\/v1\/api\//);
  assert.equal(await greeting.call(), "hello");

  const extract = await publish(admin, "read", node("page", "html-extract", { url: `http://127.0.0.1:${port}/` }));
  const [, uid] = (await extract.call()).match(/execution (\S+) failed/);
  assert.match(JSON.stringify(await admin.post("/v1/execution/get", { uid })), /Invalid template:html-extract/);
});

test("behind a proxy, links and the cookie follow PublicHost", async (t) => {
  const port = await freePort();
  const server = await startServer({ settings: "PublicHost = https://flow.example", args: ["-p", String(port)] });
  t.after(server.stop);
  const admin = await administrator({ ...server, url: `http://127.0.0.1:${port}` });
  // People may also open the server's own port by plain HTTP, and keep no Secure cookie from there.
  for (const [secure, given] of [
    [true, { Host: "flow.example" }],
    [true, { Host: "flow.example:443", Origin: "https://flow.example" }],
    [true, { Host: "backend", Origin: "https://flow.example" }],
    [false, {}],
    [false, { Host: `10.0.0.5:${port}`, Origin: `http://10.0.0.5:${port}` }],
    [false, { Host: `localhost:${port}`, Origin: `http://localhost:${port}`, "Sec-Fetch-Site": "same-origin" }],
  ]) {
    const account = { name: "quenrift", password: server.password };
    const { headers } = await admin.send("POST", "/v1/user/login", account, given);
    assert.equal(headers["set-cookie"][0].endsWith("; Secure"), secure, JSON.stringify(given));
  }
  const { headers } = await admin.send("GET", "/v1/workflow/engines", "", {
    Host: "x",
    "Sec-Fetch-Site": "same-origin",
  });
  assert.match(headers["set-cookie"][0], /; Secure$/, "a page's GET has no origin");
  const { address } = await publish(admin, "greet", node("out", "workflow-output", { workflow_output: "hello" }));
  assert.match(address, /^https:\/\/flow\.example\/v1\/api\//);
});

// The commands of docs/operating.md for backup and restore. The last one is for MySQL.
const guide = readFileSync(new URL("../../docs/operating.md", import.meta.url), "utf8");
const [, section] = guide.split("\n## Backup and restore\n");
const [backUp, restore, load] = section
  .split("```sh\n")
  .slice(1, 4)
  .map((text) => text.split("```")[0]);

// The second one lies as on a cluster's machine, and its service has a system user.
for (const [driver, unitUser] of [
  ["sqlite3", ""],
  ["mysql", "nobody"],
])
  test(`a backup by the guide brings everything back, with ${driver}`, async (t) => {
    const parent = mkdtempSync(join(tmpdir(), "quenrift-backup-"));
    const database = driver === "mysql" ? await startDatabase("mariadb") : undefined;
    let server;
    t.after(async () => {
      await server?.stop();
      await database?.stop();
      rmSync(parent, { recursive: true });
    });

    // Runs commands of the guide on this server, which is no service, and its database. Returns the backup's folder.
    function follow(commands, backup = "") {
      const unit = `systemctl() { [ "$1" != show ] || echo "${unitUser}"; }`;
      const here = `${unit}\n${commands}`
        .replaceAll("/srv/quenrift", server?.folder)
        .replaceAll("/var/backups", parent)
        .replace(/^BACKUP=.*-031500$/m, "");
      const env = { ...process.env, HOME: parent, BACKUP: backup };
      const done = execFileSync("bash", ["-c", `${here}\n[ $? = 0 ] && echo "$BACKUP"`], { env, encoding: "utf8" });
      return done.trim().split("\n").at(-1);
    }

    let settings = "";
    if (database) {
      const { host, port, user, password } = database.account;
      const lines = Object.entries({ host, port, user, password }).map((pair) => pair.join(" = "));
      writeFileSync(join(parent, ".my.cnf"), ["[client]", ...lines].join("\n"));
      follow("mariadb -e 'create database quenrift'");
      settings = mysqlSettings({ ...database.account, database: "quenrift" });
    }
    const shared = join(parent, "shared");
    const prepare = ({ folder }) => database && symlinkSync(shared, join(folder, "space"));
    mkdirSync(shared);
    server = await startServer({ parent, settings, prepare });
    // As in installations from before this setting.
    const conf = join(server.folder, "conf/app.conf");
    writeFileSync(conf, readFileSync(conf, "utf8").replace(/^EnableScriptUser.*$/m, ""));
    const admin = await administrator(server);
    const { call } = await publish(admin, "greet", node("out", "workflow-output", { workflow_output: "hello" }));
    // With MySQL, a server without data tables has no database of its own.
    const tables = database ? [] : ["Customers"];
    for (const name of tables)
      await admin.post("/v1/data_table/create", { name, columns: [{ name: "name", type: "string" }] });
    for (const [dir, name] of [
      ["", "customers.db"],
      ["quenrift.db-notes", "logs"],
    ])
      await admin.upload("/v1/file/upload", { dir, create: "true" }, name, "Ada");

    const kept = join(parent, "quenrift");
    for (const [name, days] of Object.entries({ old: 16, recent: 13 })) {
      mkdirSync(join(kept, name), { recursive: true });
      utimesSync(join(kept, name), new Date(), new Date(Date.now() - days * 86_400_000));
    }
    // One that fails leaves the others, and no part of its own.
    for (const [failing, words] of [
      [backUp.replace("mv ", "false; mv "), /^$/],
      [`df() { echo 1000000; }\n${backUp}`, /There is no room/],
    ]) {
      assert.throws(
        () => follow(failing),
        ({ stderr }) => words.test(stderr),
      );
      assert.deepEqual(readdirSync(kept), ["old", "recent"]);
    }
    const backup = follow(backUp);
    assert.deepEqual(readdirSync(kept).slice(-1), ["recent"]);
    const { list } = await admin.post("/v1/workflow/list", { limit: 10 });
    await admin.post("/v1/workflow/delete", { ids: list.map(({ id }) => id) });
    assert.notEqual(await call(), "hello");
    await server.end();
    rmSync(shared, { recursive: true });
    mkdirSync(shared);

    follow(restore, backup);
    if (database) {
      writeFileSync(join(parent, "quenrift.sql"), "");
      assert.throws(() => follow(load, parent));
      follow("mariadb quenrift -e 'select * from user'");
      follow(load, backup);
    }
    await server.start();
    assert.equal(await call(), "hello");
    await admin.signIn("quenrift", server.password);
    const { output } = await tryNode(admin, "shell-script", { code: "cat customers.db; id -u", timeout: 10 });
    assert.match(output, /^Ada\d+/);
    assert.equal(/^Ada0\b/.test(output), process.getuid() === 0 && unitUser !== "");
    const stored = (await admin.post("/v1/data_table/list")).list ?? [];
    assert.deepEqual(
      stored.map(({ name }) => name),
      tables,
    );
    for (const key of ["customers.db", "quenrift.db-notes/logs"])
      assert.equal((await admin.send("GET", `/v1/file/download?key=${key}`)).body, "Ada");
  });

test("a port that the system user may not open is named as such", async (t) => {
  const server = await startServer({ uid: 12345, args: ["-p", "1"] });
  t.after(server.stop);
  assert.match(server.output, /Port 1 is closed to this system user .*CAP_NET_BIND_SERVICE.*, switching to port \d+/);
});

test("an idle server is small, also after large runs", async (t) => {
  const server = await startServer();
  t.after(server.stop);
  // What it has taken for itself: how much of the program's file lies in memory depends on the machine.
  const megabytes = () => readFileSync(`/proc/${server.process.pid}/status`, "utf8").match(/RssAnon:\s*(\d+)/)[1] >> 10;
  const admin = await administrator(server);
  const echo = node("out", "workflow-output", { workflow_output: "{{start.output.0.Body.text}}" });
  const workflows = [await publish(admin, "a", echo, "fast"), await publish(admin, "b", echo, "standard")];
  const idle = megabytes();
  assert.ok(idle < 23, `${idle} MB at first`);

  const text = "x".repeat(10_000_000);
  for (let round = 0; round < 3; ++round)
    for (const answer of await Promise.all(workflows.map(({ call }) => call({ text })))) assert.ok(answer === text);
  for (let tries = 0; tries < 150 && megabytes() >= idle + 30; ++tries) await sleep(100);
  assert.ok(megabytes() < idle + 30, `${idle} MB at first, ${megabytes()} MB at last`);
});

// On machines without mounts, a script of the server's own system user can do this.
test("a server whose files were closed to itself starts again", async (t) => {
  // Root would open them anyway.
  const server = await startServer({ uid: process.getuid() === 0 ? 65534 : undefined });
  t.after(() => server.stop());
  await server.end();
  for (const name of ["quenrift.db", "conf/app.conf", "conf"]) chmodSync(join(server.folder, name), 0);
  await server.start();
  assert.match(server.output, /quenrift\.db was closed to its own owner/);
  assert.equal(statSync(join(server.folder, "quenrift.db")).mode & 0o777, 0o600);
});
