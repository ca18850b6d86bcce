// The server's own database goes away for a while, or loses an answer. Runs wait for it, and none is stranded.
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startRelay } from "../support/relay.mjs";
import { startServer } from "../support/server.mjs";
import { addKey, messagesOf, say } from "../agents/chats.mjs";
import { administrator, person, voteLink } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";

let database, models, relay, server, owner, peer;
const calls = []; // the paths that the peer was asked for
let workflows = 0;
let beforeAnswer = async () => {};

before(async () => {
  database = await startDatabase("mariadb");
  relay = await startRelay(database.account);
  models = await startModels();
  const settings = [mysqlSettings({ ...database.account, port: relay.port }), models.settings].join("\n");
  server = await startServer({ settings });
  owner = await administrator(server);
  owner.project = (await owner.post("/v1/user/info")).defaultProjectUuid;
  peer = createServer(async (request, answer) => {
    calls.push(request.url);
    await beforeAnswer();
    answer.end("{}");
  }).listen(0, "127.0.0.1");
  await once(peer, "listening");
});

after(async () => {
  await server?.stop();
  relay?.stop();
  models?.stop();
  peer?.close();
  await database?.stop();
});

// A workflow of these nodes in a row, each [kind, settings].
async function chain(name, ...nodes) {
  const start = ["async-api", { method: "POST", module: "m", function: `f${++workflows}` }];
  const apps = [start, ...nodes].map(([template, parameters], place, all) => ({
    instId: `n${place}`,
    name: template,
    template,
    positions: [0, 0],
    parameters,
    connections: place + 1 < all.length ? [`n${place + 1}`] : [],
  }));
  const { id, error } = await owner.post("/v1/workflow/create", {
    name,
    desc: "",
    engine: "standard",
    enabled: true,
    apps,
  });
  assert.equal(error, undefined);
  return id;
}

const request = (name) => [
  "api-request",
  { method: "GET", url: `http://127.0.0.1:${peer.address().port}/${name}/{{n0.output.0}}`, timeout: 10 },
];

const endOf = (uid) => endOfRun(owner, uid);

test("runs outlast an outage wherever it meets them", async () => {
  const output = ["workflow-output", { workflow_output: "{{n0.output.0}}" }];
  const id = await chain(
    "outage",
    request("first"),
    ["de-duplicate", { data: "{{n0.output.0}}" }],
    request("last"),
    output,
  );
  let release;
  const released = new Promise((resolve) => (release = resolve));
  beforeAnswer = () => released;
  const uids = [];
  for (let number = 0; number < 30; ++number)
    uids.push((await owner.post("/v1/workflow/run", { id, data: `r${number}` })).uid);
  await until(() => calls.length >= 10, "no node begins");

  relay.down();
  release();
  await pause(2500);
  relay.up();

  for (const [number, uid] of uids.entries()) {
    const { status, output } = await endOf(uid);
    assert.deepEqual([status, output], ["done", `r${number}`]);
  }
  assert.equal(calls.length, 60);
  assert.equal(new Set(calls).size, 60);
});

test("a run whose caller got an error for a lost commit ends without having begun", async () => {
  const id = await chain("lost answer", request("lost"));
  const lost = relay.loseCommitAnswer("unheard-of");
  const { error } = await owner.post("/v1/workflow/run", { id, data: "unheard-of" });
  await lost;
  assert.equal(error.code, "internalError");

  const { list } = await owner.post("/v1/execution/list", { workflowId: id, offset: 0, limit: 10 });
  assert.equal(list.length, 1);
  assert.equal((await endOf(list[0].uid)).status, "error");
  assert.ok(!calls.includes("/lost/unheard-of"));
});

test("whoever sends an event that can't be stored hears so by the status, and may repeat it", async () => {
  const id = await chain("events", request("event"));
  const path = `/v1/api/${owner.project}/m/f${workflows}`;
  const sender = person(server);
  const send = (word) => sender.send("POST", path, JSON.stringify(word));
  assert.equal((await send("early")).status, 200);
  relay.down();
  const refused = await send("refused");
  relay.up();
  assert.deepEqual([refused.status, JSON.parse(refused.body).response.error.code], [503, "internalError"]);
  const lost = relay.loseCommitAnswer("unclear");
  const unclear = await send("unclear");
  await lost;
  assert.equal(unclear.status, 503);
  await until(async () => (await send("late")).status === 200, "the database is back");
  const { list } = await owner.post("/v1/execution/list", { workflowId: id, offset: 0, limit: 10 });
  for (const run of list) await endOf(run.uid);
  assert.ok(!calls.some((call) => /refused|unclear/.test(call)));
});

test("whoever answers a run during an outage hears that it wasn't taken, and may do so again", async () => {
  const id = await chain(
    "answered",
    ["callback", {}],
    ["workflow-output", { workflow_output: "{{n1.output.0.triggerData}}" }],
  );
  const { uid } = await owner.post("/v1/workflow/run", { id, data: "" });
  let address;
  await until(async () => {
    const { apps } = await owner.post("/v1/execution/get", { uid });
    return (address = apps[1].runtime?.output?.[0]?.callbackUrl);
  }, "it doesn't wait");
  const sender = person(server);
  const callBack = () => sender.send("POST", new URL(address).pathname, "paid");
  relay.down();
  const refused = await callBack();
  const vote = await sender.send("POST", `/v1/webhook/email_approval/${voteLink(server, "7#true")}`);
  relay.up();
  assert.deepEqual([refused.status, JSON.parse(refused.body).response.error.code], [503, "internalError"]);
  assert.deepEqual([vote.status, vote.headers["content-type"]], [503, "text/plain; charset=UTF-8"]);
  assert.match(vote.body, /^Answers can’t be taken .* try again/);
  await until(async () => (await callBack()).status === 200, "the database is back");
  assert.deepEqual(await endOf(uid), { uid, status: "done", output: "paid" });
});

test("an MCP client reads of an outage in the protocol's own form", async () => {
  const { triggerUrl, error } = await owner.post("/v1/workflow/create", {
    name: "tools",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("start", "mcp-trigger", { name: "tools", type: "streamable_http", token: "" }, "look"),
      node("look", "mcp-tool", { name: "look", desc: "Looks", input_schema: "" }),
    ],
  });
  assert.equal(error, undefined);
  const call = { jsonrpc: "2.0", id: 7, method: "tools/call", params: { name: "look", arguments: {} } };
  relay.down();
  const { body } = await person(server).send("POST", new URL(triggerUrl).pathname, JSON.stringify(call));
  relay.up();
  assert.deepEqual(JSON.parse(body), {
    jsonrpc: "2.0",
    id: 7,
    error: { code: -32603, message: "database unavailable" },
  });
});

test("a child whose commit was lost runs once, and its parent goes on", async () => {
  const child = await chain("unheard-of child", request("child"));
  const id = await chain("parent", ["workflow-execute", { child_workflow_id: child, operation: "sync", data: "x" }]);
  const lost = relay.loseCommitAnswer("unheard-of child");
  const { uid } = await owner.post("/v1/workflow/run", { id, data: "" });
  await lost;
  assert.equal((await endOf(uid)).status, "done");
  assert.equal(calls.filter((path) => path === "/child/x").length, 1);
});

test("a second server in the same folder doesn't start on MySQL either", () => {
  const second = spawnSync(join(server.folder, "quenrift"), { cwd: server.folder, encoding: "utf8", timeout: 10_000 });
  assert.equal(second.status, 1);
  assert.match(second.stdout + second.stderr, /another server already runs in this folder/);
});

test("what an agent does and says during an outage is kept, and once", async () => {
  await addKey(owner, models);
  let lost;
  models.answer = ({ messages }) => {
    if (messages.at(-1).role === "tool") {
      lost = relay.loseCommitAnswer("There are two.");
      return { text: "There are two." };
    }
    relay.down();
    setTimeout(relay.up, 3000);
    return { text: "I count.", calls: [{ name: "bash", args: { command: "echo two" } }] };
  };
  const { session, text, error } = await say(owner, "How many?");
  await lost;
  assert.deepEqual([text, error], ["I count.There are two.", ""]);
  const kept = (await messagesOf(owner, session)).map(({ role, content }) => `${role} ${content.trim()}`);
  assert.deepEqual(kept, ["user How many?", "assistant I count.", "tool two", "assistant There are two."]);
});
