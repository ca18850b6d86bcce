import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, person, query } from "./people.mjs";
import { endOfRun, node } from "./trials.mjs";

const call = {
  method: "POST",
  module: "m",
  function: "f",
  login_verification: "Token",
  header_token: "known to all",
};
const open = { method: "POST", module: "open", function: "f" };
const tools = [
  node("call", "mcp-trigger", { name: "Tools", token: "known to all" }, "tell"),
  node("tell", "mcp-tool", {
    name: "greet",
    desc: "says hello",
    input_schema: '{"type":"object","properties":{"who":{"type":"string"}}}',
  }),
];
const queries = [
  node("call", "start-trigger", {}, "ask"),
  node("ask", "database", { db_type: "mysql", cred: 1, sql: "delete from customers" }, "own"),
  node("own", "database", { db_type: "mysql", cred: -1, sql: "select 1" }, "agent"),
  node("agent", "quenrift-agent", { knowledges: [1], mcp_tools: [["1", 1]], workflow_tools: [] }),
];
const documentOf = (number) => ({
  name: `Document ${number}`,
  enabled: true,
  apps: [
    node("call", "sync-api", number === 1 ? open : call, "tell"),
    node("tell", "workflow-output", { workflow_output: `from ${number}` }),
  ],
});
const entry = (number) => ({
  id: number + 100,
  templateId: number,
  clone: 7,
  name: `Greeting ${number}`,
  lang: "en",
  user: "ada",
  md5: `digest ${number}`,
  desc: "says hello",
  triggerApp: number === 3 ? "crontab" : "sync-api",
  appTemplates: ["sync-api", "workflow-output"],
  engine: "fast",
  createAt: "2026-01-02T03:04:05Z",
  updateAt: "2026-01-02T03:04:05Z",
});

let service;
let broken = false;
let away = false;
let server;
let admin;

before(async () => {
  service = await startService(({ path, body }) => {
    if (away) return { status: 503 };
    if (broken) return { response: { error: { code: "internalError" } } };
    if (path.endsWith("/list")) return { response: { total: 3, list: [entry(3), entry(2), entry(1)] } };
    const { templateId } = JSON.parse(body);
    const document = {
      ...documentOf(templateId),
      ...(templateId === 3 && { apps: tools }),
      ...(templateId === 4 && { apps: queries }),
    };
    const detail = {
      ...entry(templateId),
      enabled: true,
      apps: JSON.stringify(document),
    };
    return {
      response: { ...detail, appTemplates: detail.appTemplates.join() },
    };
  });
  server = await startServer({
    settings: `TemplateServiceUrl = ${service.url}/`,
  });
  admin = await administrator(server);
});
after(() => Promise.all([server?.stop(), service?.stop()]));

const list = (body) => person(server).post("/v1/workflow_template/list", body);
const names = ({ list }) => list.map(({ name }) => name);

test("anybody sees the service's templates, and its last answers when it fails", async () => {
  const first = await list({ limit: 10 });
  assert.equal(first.total, 3);
  assert.deepEqual(first.list[0].appTemplates, ["sync-api", "workflow-output"]);
  for (let tries = 0; query(server, "select count(*) from workflow_template") !== "3" && tries < 100; ++tries)
    await pause(50);
  const asked = service.requests.length;
  assert.equal(asked, 4, "one list, and each template once");
  await list({ limit: 10 });
  assert.equal(service.requests.length, asked, "a repeated question reaches the service");

  broken = true;
  const kept = await list({ limit: 2 });
  assert.deepEqual(names(kept), ["Greeting 3", "Greeting 2"]);
  assert.deepEqual([first.isServiceAway, kept.isServiceAway], [undefined, true]);
  assert.deepEqual(names(await list({ keyword: "GREETING 1" })), ["Greeting 1"]);
  assert.deepEqual(names(await list({ triggerApps: ["crontab"] })), ["Greeting 3"]);
  assert.equal((await admin.post("/v1/workflow_template/detail", { templateId: 9 })).error.code, "internalError");
  broken = false;
  away = true;
  const { error } = await admin.post("/v1/workflow_template/clone", { templateId: 9 });
  assert.equal(error.text.key, "templates.away");
  away = false;
});

test("a copy is the person's own: off, with a new address and a new secret", async () => {
  const { workflowId, error } = await admin.post("/v1/workflow_template/clone", { templateId: 2 });
  assert.equal(error, undefined);
  const workflow = await admin.post("/v1/workflow/get", { id: workflowId });
  assert.equal(workflow.name, "[Template] Greeting 2");
  assert.equal(workflow.enabled, false);
  const { parameters } = workflow.apps.find(({ instId }) => instId === "call");
  assert.match(parameters.function, /^\d{14}$/);
  assert.match(parameters.header_token, /^[0-9a-f]{32}$/);
  assert.equal(query(server, "select clone from workflow_template where template_id=2"), "8");

  const other = await admin.post("/v1/workflow_template/clone", {
    templateId: 1,
  });
  assert.equal(other.error, undefined, "this one asks its callers for nothing");

  const more = [2, 2, 3].map((templateId) => admin.post("/v1/workflow_template/clone", { templateId }));
  const copies = await Promise.all(more);
  for (const copy of copies) assert.equal(copy.error, undefined, "several copies within a second");
  const { apps } = await admin.post("/v1/workflow/get", {
    id: copies[2].workflowId,
  });
  assert.match(apps[0].parameters.token, /^[0-9a-f]{32}$/);
});

test("a slow service holds up neither other requests nor the end of the server", async () => {
  const slow = await startService(async ({ path, body }) => {
    await pause(path.endsWith("/list") && JSON.parse(body).keyword === "quick" ? 0 : 3000);
    const list = Array.from({ length: 10 }, (_, at) => entry(at + 1));
    return {
      response: path.endsWith("/list") ? { total: 10, list } : { ...entry(1), appTemplates: "", apps: "{}" },
    };
  });
  const other = await startServer({
    settings: `TemplateServiceUrl = ${slow.url}`,
  });
  try {
    const stranger = person(other);
    const ask = (keyword) => stranger.post("/v1/workflow_template/list", { keyword });
    const questions = Promise.allSettled(Array.from({ length: 300 }, (_, at) => ask(`${at}`)));
    await pause(500);
    let begin = Date.now();
    await administrator(other);
    assert.ok(Date.now() - begin < 2000, "nobody can sign in meanwhile");
    await questions;

    assert.equal((await ask("quick")).total, 10);
    begin = Date.now();
    assert.equal(await other.end(), 0);
    assert.ok(Date.now() - begin < 7000, "the server waits for all copies");
  } finally {
    await other.stop();
    await slow.stop();
  }
});

test("a copy never takes what only has the same number here", async () => {
  const parameters = { db_type: "mysql", host: "127.0.0.1", port: 1, user: "u", password: "p", database: "d" };
  const accounting = { name: "Accounting", template: "database-config", default: true, parameters };
  assert.equal((await admin.post("/v1/credential/create", accounting)).error, undefined);
  const { workflowId: id } = await admin.post("/v1/workflow_template/clone", { templateId: 4 });
  const { apps } = await admin.post("/v1/workflow/get", { id });
  const [, ask, own, agent] = apps.map((app) => app.parameters);
  const nothing = Number.MAX_SAFE_INTEGER;
  assert.deepEqual([ask.cred, own.cred], [nothing, -1]);
  assert.deepEqual(
    [agent.knowledges, agent.mcp_tools, agent.workflow_tools],
    [[nothing], [[String(nothing), nothing]], []],
  );
  await admin.post("/v1/workflow/enabled", { id, enabled: true });
  const { uid } = await admin.post("/v1/workflow/run", { id, data: "{}" });
  await endOfRun(admin, uid);
  const run = await admin.post("/v1/execution/get", { uid });
  assert.equal(run.apps[1].runtime.reason.code, "no_credential");
});
