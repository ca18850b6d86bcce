// What somebody without an account, or a foreign page in a user's browser, can get from the server.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { connect } from "node:net";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, person } from "./people.mjs";

let server;
let owner;
let port;
before(async () => {
  server = await startServer({ settings: "TrustedProxies = 127.0.0.200" });
  owner = await administrator(server);
  port = new URL(server.url).port;
});
after(() => server?.stop());

async function publish(template, parameters) {
  const apps = [
    { instId: "in", name: "In", template, positions: [0, 0], connections: ["out"], parameters },
    {
      instId: "out",
      name: "Out",
      template: "workflow-output",
      positions: [0, 0],
      connections: [],
      parameters: { workflow_output: "hello" },
    },
  ];
  const document = { name: "Open", desc: "", engine: "fast", enabled: true, apps };
  const { triggerUrl, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return new URL(triggerUrl).pathname;
}
const publishApi = (name, more) =>
  publish("sync-api", { method: "POST", module: "m", function: name, login_verification: "None", ...more });

const megabyte = 1 << 20;
const zeros = (size) => `[${"0,".repeat(size / 2)}0]`;
const text = (size) => JSON.stringify("0,".repeat(size / 2));
const peakMegabytes = () => readFileSync(`/proc/${server.process.pid}/status`, "utf8").match(/VmHWM:\s*(\d+)/)[1] >> 10;

// Begins an upload and never finishes it. `status` is set when the server answers.
async function unfinishedUpload(path, body) {
  const socket = connect(port, "127.0.0.1");
  const upload = { socket, status: 0 };
  socket.on("data", (bytes) => (upload.status ||= Number(String(bytes).split(" ")[1])));
  socket.write(`POST ${path} HTTP/1.1\r\nHost: x\r\nContent-Length: ${body.length + 1}\r\n\r\n`);
  await new Promise((resolve) => socket.on("error", resolve).write(body, resolve));
  return upload;
}

async function eventually(condition) {
  for (let tries = 0; !(await condition()); ++tries) {
    assert.ok(tries < 200, String(condition));
    await pause(50);
  }
}

test("only these routes are open without signing in", () => {
  assert.deepEqual(
    server.output
      .match(/public routes: (.*)/)[1]
      .split(", ")
      .sort(),
    [
      "GET /v1/api/:user/:module/:function",
      "GET /v1/auth/github/callback",
      "GET /v1/auth/github/login",
      "GET /v1/webhook/callback/:callback_id",
      "GET /v1/webhook/email_approval/:data",
      "GET /v1/webhook/email_approval_info/:approvalId",
      "GET /v1/weixin_work/callback/:corpId/:agentID",
      "GET /v1/workflow/mcp/:token",
      "GET /v1/wx_official_account/callback/:appId",
      "POST /v1/api/:user/:module/:function",
      "POST /v1/auth/github/callback",
      "POST /v1/user/login",
      "POST /v1/webhook/async-api/:token",
      "POST /v1/webhook/callback/:callback_id",
      "POST /v1/webhook/email_approval/:data",
      "POST /v1/webhook/sync-api/:token",
      "POST /v1/webhook/telegram/:token",
      "POST /v1/weixin_work/callback/:corpId/:agentID",
      "POST /v1/workflow/mcp/:token",
      "POST /v1/workflow_template/detail",
      "POST /v1/workflow_template/list",
      "POST /v1/wx_official_account/callback/:appId",
    ],
  );
});

test("a stranger's large body is refused without being parsed", async () => {
  const byToken = await publishApi("token", { login_verification: "Token", header_token: "t" });
  const form = { "Content-Type": "application/x-www-form-urlencoded" };
  const cases = [
    ["/v1/user/login", zeros(megabyte), 413],
    ["/v1/user/login", zeros(megabyte), 413, { "Transfer-Encoding": "chunked" }],
    ["/v1/nothing", zeros(megabyte), 413],
    ["/", zeros(megabyte), 413],
    ["/v1/webhook/sync-api/x", zeros(megabyte), 413],
    [byToken, zeros(12 * megabyte), /Token is required/],
    ["/v1/workflow/mcp/x", zeros(12 * megabyte), /resource not found/],
    ["/v1/workflow/create", zeros(12 * megabyte), /loginVerificationError/],
    ["/v1/workflow/create", "a&".repeat(6 * megabyte), /loginVerificationError/, form],
    [await publishApi("open"), zeros(30 * megabyte), 413],
  ];
  const peak = peakMegabytes();
  for (const [path, body, wanted, headers] of cases) {
    const answer = await person(server).send("POST", path, body, headers);
    if (wanted instanceof RegExp) assert.match(answer.body, wanted, path);
    else assert.equal(answer.status, wanted, path);
  }
  // Parsed, 12 MB of zeros take more than 300 MB.
  assert.ok(peakMegabytes() - peak < 200, `from ${peak} to ${peakMegabytes()} MB`);
});

test("unfinished uploads keep nobody out", async () => {
  const path = await publishApi("budget");
  const caller = person(server);
  const uploads = [];
  for (let count = 0; count < 10; ++count) uploads.push(await unfinishedUpload(path, zeros(4 * megabyte)));
  assert.equal((await caller.send("POST", path, text(30 * megabyte))).body, "hello");
  assert.deepEqual(new Set(uploads.map(({ status }) => status)), new Set([0]));
  for (const { socket } of uploads) socket.destroy();
  // Together these are more than the budget, so each answer must give its share back.
  for (let count = 0; count < 8; ++count)
    assert.equal((await caller.send("POST", path, zeros(4 * megabyte))).body, "hello");
});

test("an address that doesn't exist is refused before its body", async () => {
  const upload = await unfinishedUpload(`${await publishApi("near")}x`, zeros(megabyte));
  await eventually(() => upload.status === 404);
  upload.socket.destroy();
});

test("the cookie counts only for the server's own pages", async () => {
  const cases = [
    [true, {}],
    [true, { Origin: `http://127.0.0.1:${port}` }],
    [true, { Origin: "https://flows.test", Host: "flows.test:443" }],
    [true, { Origin: server.url, Host: "backend" }],
    // A proxy that rewrites Host, as the editor's development server does.
    [true, { Origin: "http://localhost:5173", "Sec-Fetch-Site": "same-origin" }],
    [true, { "Sec-Fetch-Site": "cross-site", "Sec-Fetch-Dest": "document" }],
    [false, { Origin: "http://127.0.0.1:1" }],
    [false, { Origin: "http://blog.flows.test", Host: "flows.test" }],
    [false, { Origin: "http://flows.test", Host: "flows.test", "Sec-Fetch-Site": "cross-site" }],
    [false, { Origin: "null" }],
    [false, { Origin: "http://127.0.0.1:1", "Sec-Fetch-Site": "same-site", "Sec-Fetch-Dest": "document" }],
    [false, { "Sec-Fetch-Site": "same-site", "Sec-Fetch-Dest": "image" }],
  ];
  for (const [counts, headers] of cases) {
    const { error } = await owner.get("/v1/workflow/engines", headers);
    assert.equal(error?.code, counts ? undefined : "loginVerificationError", JSON.stringify(headers));
  }
});

test("a foreign page signs nobody in, and uses up nobody's attempts", async () => {
  const ann = person(server);
  const from = (headers, password = server.password) =>
    ann.send("POST", "/v1/user/login", JSON.stringify({ name: "quenrift", password }), headers);
  const form = { "Content-Type": "text/plain", "Sec-Fetch-Site": "cross-site", "Sec-Fetch-Dest": "document" };
  for (const headers of [
    { ...form, Origin: "https://evil.test" },
    { ...form, Origin: "null" },
    { Origin: "http://127.0.0.1:1" },
  ]) {
    for (let i = 0; i < 10; ++i) await from(headers, "wrong");
    const answer = await from(headers);
    assert.match(answer.body, /permissionDenied/, JSON.stringify(headers));
    assert.equal(answer.headers["set-cookie"], undefined);
  }
  assert.match((await from({ Origin: server.url, Host: new URL(server.url).host })).body, /"user":"quenrift"/);
});

test("behind a proxy, a header that the caller wrote opens no whitelist", async () => {
  const path = await publishApi("listed", { whitelist_ips: "10.1.1.1;127.0.0.200" });
  const proxy = person(server);
  proxy.address = "127.0.0.200";
  const cases = [
    [true, { "X-Real-Ip": "10.1.1.1" }],
    [true, { "X-Forwarded-For": "10.1.1.1" }],
    [true, { "X-Real-Ip": "10.1.1.1", "X-Forwarded-For": "8.8.8.8, 10.1.1.1" }],
    [false, { "X-Real-Ip": "8.8.8.8", "X-Forwarded-For": "10.1.1.1" }],
    [false, { "X-Real-Ip": "8.8.8.8", "X-Forwarded-For": "nonsense" }],
    [false, { "X-Real-Ip": "10.1.1.1", "X-Forwarded-For": "8.8.8.8" }],
  ];
  for (const [admitted, headers] of cases)
    assert.match(
      (await proxy.send("POST", path, "1", headers)).body,
      admitted ? /^hello$/ : /not in whitelist/,
      JSON.stringify(headers),
    );
});
