// Workflows as MCP servers, used by the protocol's official client.
import assert from "node:assert/strict";
import { createRequire } from "node:module";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { node } from "../api/trials.mjs";

const load = createRequire(new URL("../../web/package.json", import.meta.url));
const { Client } = load("@modelcontextprotocol/sdk/client/index.js");
const { StreamableHTTPClientTransport } = load("@modelcontextprotocol/sdk/client/streamableHttp.js");

const secret = "open-sesame";
let server;
let owner;
let shop;
let agent;

const tool = (name, next) => {
  const schema = {
    type: "object",
    properties: { what: { type: "string", description: "The goods" } },
    required: ["what"],
  };
  return node(name, "mcp-tool", { name, desc: `Does ${name}`, input_schema: JSON.stringify(schema) }, next);
};

const tell = (instId, workflow_output) => node(instId, "workflow-output", { workflow_output });

const workflow = (...apps) => ({ name: "Shop", desc: "", engine: "standard", enabled: true, apps });

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  const tools = ["find", "quote", "buy", "brew", "wait", "now"];
  shop = await owner.post(
    "/v1/workflow/create",
    workflow(
      node("start", "mcp-trigger", { name: "Shop", type: "streamable_http", token: secret }, ...tools),
      tool("find", "found"),
      tell("found", '{"name": "{{find.output.0.params.arguments.what}}"}'),
      tool("quote", "quoted"),
      tell("quoted", '"say \\"tea\\""'),
      tool("buy", "fail"),
      node("fail", "throw-exception", { name: "SoldOut", content: "no tea left" }),
      tool("brew", "minute"),
      node("minute", "interval", { interval: 60 }),
      tool("wait", "second"),
      node("second", "interval", { interval: 1 }, "waited"),
      tell("waited", "here you are"),
      node("now", "mcp-tool", { name: "now", desc: "Tells the time", input_schema: "" }, "told"),
      tell("told", "tea time"),
    ),
  );
  assert.equal(shop.error, undefined);
  agent = await connect(`Bearer ${secret}`);
});

after(async () => {
  await agent?.close();
  await server?.stop();
});

const address = () => new URL(new URL(shop.triggerUrl, server.url).pathname, server.url);

async function connect(authorization) {
  const client = new Client({ name: "tester", version: "1" });
  const headers = authorization ? { Authorization: authorization } : {};
  await client.connect(new StreamableHTTPClientTransport(address(), { requestInit: { headers } }));
  return client;
}

const call = (name, what = "tea") => agent.callTool({ name, arguments: { what } });

test("an agent finds the server and its tools", async () => {
  assert.deepEqual(agent.getServerVersion(), { name: "quenrift-mcp-tools-server", version: "1.0.0" });
  assert.deepEqual(await agent.ping(), {});
  const { tools } = await agent.listTools();
  assert.deepEqual(
    tools.map(({ name }) => name),
    ["find", "quote", "buy", "brew", "wait", "now"],
  );
  assert.equal(tools[0].description, "Does find");
  assert.deepEqual(tools[0].inputSchema, {
    type: "object",
    properties: { what: { type: "string", description: "The goods" } },
    required: ["what"],
  });
});

test("a call runs the tool's branch and brings its output", async () => {
  const found = await call("find", "5 < 6");
  assert.deepEqual(found.content, [{ type: "text", text: '{"name": "5 < 6"}' }]);
  const run = await owner.post("/v1/execution/get", { uid: found._meta.executionUid });
  assert.deepEqual(
    run.apps.filter((app) => app.runtime.status).map((app) => app.instId),
    ["start", "find", "found"],
  );
  assert.equal((await call("quote")).content[0].text, 'say "tea"');
});

test("an agent from outside hears that a call failed, but not why", async () => {
  const { isError, content, _meta } = await call("buy");
  assert.ok(isError);
  assert.equal(content[0].text, `execution ${_meta.executionUid} failed`);
  await assert.rejects(call("steal"), { code: -32602, message: /Unknown tool: steal/ });
});

test("a tool runs only with the arguments that it needs, and may need none", async () => {
  const runs = async () => (await owner.post("/v1/execution/list", { workflowId: shop.id, limit: 1, offset: 0 })).total;
  const before = await runs();
  for (const given of [undefined, {}, { what: null }]) {
    const { isError, content } = await agent.callTool({ name: "find", arguments: given });
    assert.deepEqual([isError, content[0].text], [true, "missing arguments: what"]);
  }
  assert.equal(await runs(), before);
  assert.deepEqual((await call("find", "")).content[0].text, '{"name": ""}');
  assert.match((await agent.callTool({ name: "now" })).content[0].text, /tea time/);
});

test("slow tools answer late, and those that take too long are stopped", async () => {
  const begin = Date.now();
  const [waited, late] = await Promise.all([call("wait"), call("brew")]);
  assert.equal(waited.content[0].text, "here you are");
  assert.ok(late.isError);
  assert.match(late.content[0].text, /Execution timeout/);
  assert.ok(Date.now() - begin < 12_000);
  const { status } = await owner.post("/v1/execution/result", { uid: late._meta.executionUid });
  assert.equal(status, "stop");
});

test("only agents with the token come in", async () => {
  for (const [authorization, refusal] of [
    ["", /not detect Bearer Token/],
    [`Bearer  ${secret}`, /header invalid/],
    [`Basic ${secret}`, /header invalid/],
    ["Bearer wrong", /Bearer Token invalid/],
  ])
    await assert.rejects(connect(authorization), { code: -32605, message: refusal });
});

test("answers keep the id as it came, and say what is wrong with a request", async () => {
  const ask = async (body, method = "POST") => {
    const headers = { Authorization: `Bearer ${secret}` };
    const answer = await fetch(address(), { method, headers, body });
    if (answer.status !== 200) return [answer.status, await answer.text()];
    assert.equal(answer.headers.get("content-type"), "application/json");
    return answer.json();
  };
  const said = (id, method) => ask(JSON.stringify({ jsonrpc: "2.0", id, method }));
  for (const id of [7, "7", null]) assert.deepEqual(await said(id, "ping"), { jsonrpc: "2.0", id, result: {} });
  for (const method of ["notifications/initialized", "notifications/cancelled", "ping"])
    assert.deepEqual(await said(undefined, method), [202, ""]);
  assert.deepEqual((await said(1, "resources/list")).error, { code: -32601, message: "Method not found" });
  for (const body of ["{", "[]", '{"jsonrpc":"1.0"}']) assert.equal((await ask(body)).error.code, -32701);
  assert.deepEqual(await ask(undefined, "GET"), [405, ""]);
});

test("the project lists its servers, and a workflow that is switched off answers nobody", async () => {
  const { total, list } = await owner.post("/v1/workflow/mcps");
  assert.equal(total, 1);
  assert.equal(list[0].name, "Shop");
  assert.equal(new URL(list[0].url).pathname, address().pathname);
  assert.deepEqual(list[0].mcpTools.map(({ name, desc }) => [name, desc]).slice(0, 1), [["find", "Does find"]]);
  await owner.post("/v1/workflow/enabled", { id: shop.id });
  await assert.rejects(agent.listTools(), { code: -32604 });
  await owner.post("/v1/workflow/enabled", { id: shop.id });
  assert.equal((await agent.listTools()).tools.length, 6);
});

test("an agent whose tool outlasts the server gets the run's number", async () => {
  const answer = call("wait");
  await pause(200);
  await server.end();
  const { isError, content, _meta } = await answer;
  assert.ok(isError);
  assert.match(content[0].text, new RegExp(`the server is ending: execution ${_meta.executionUid} will go on`));
  await server.start();
});
