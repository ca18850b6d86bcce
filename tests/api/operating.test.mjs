// What an operator relies on: MySQL with HTTPS, the hosted service, a proxy in front, memory that comes back.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { get } from "node:https";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";
import { node } from "./trials.mjs";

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
  const { headers } = await admin.send("POST", "/v1/user/login", { name: "quenrift", password: server.password });
  assert.match(headers["set-cookie"][0], /; Secure/);
  const { address } = await publish(admin, "greet", node("out", "workflow-output", { workflow_output: "hello" }));
  assert.match(address, /^https:\/\/flow\.example\/v1\/api\//);
});

test("an idle server is small, also after large runs", async (t) => {
  const server = await startServer();
  t.after(server.stop);
  const megabytes = () => readFileSync(`/proc/${server.process.pid}/status`, "utf8").match(/VmRSS:\s*(\d+)/)[1] >> 10;
  const admin = await administrator(server);
  const echo = node("out", "workflow-output", { workflow_output: "{{start.output.0.Body.text}}" });
  const workflows = [await publish(admin, "a", echo, "fast"), await publish(admin, "b", echo, "standard")];
  const idle = megabytes();
  assert.ok(idle < 50, `${idle} MB at first`);

  const text = "x".repeat(10_000_000);
  for (let round = 0; round < 3; ++round)
    for (const answer of await Promise.all(workflows.map(({ call }) => call({ text })))) assert.ok(answer === text);
  for (let tries = 0; tries < 150 && megabytes() >= idle + 30; ++tries) await sleep(100);
  assert.ok(megabytes() < idle + 30, `${idle} MB at first, ${megabytes()} MB at last`);
});
