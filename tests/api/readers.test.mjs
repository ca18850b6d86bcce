// A member who may only read learns nothing with which to start or steer a run, and no variable's value.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "./people.mjs";
import { endOfRun, node, until } from "./trials.mjs";

let server;
let owner;
let reader;

const workflow = (...apps) => ({ name: "Orders", desc: "", engine: "standard", enabled: true, apps });
const create = (...apps) => owner.post("/v1/workflow/create", workflow(...apps));
const tell = (workflow_output) => node("next", "workflow-output", { workflow_output });
const api = { module: "m", function: "f", method: "POST", debug_data: '{"city": "Bonn"}' };
const guarded = { ...api, login_verification: "Token", header_token: "api-secret" };

async function assertKept(secret, path, body) {
  const shown = async (somebody) => JSON.stringify(await somebody.post(path, body));
  await until(async () => (await shown(owner)).includes(secret), `${path} never shows ${secret} to the owner`);
  assert.ok(!(await shown(reader)).includes(secret), `${path} shows ${secret}`);
  assert.equal((await reader.post(path, body)).error?.code, undefined);
}

async function run(...apps) {
  const { uid } = await owner.post("/v1/workflow/test", workflow(...apps));
  await endOfRun(owner, uid);
  return uid;
}

before(async () => {
  server = await startServer();
  const admin = await administrator(server);
  owner = await colleague(server, admin, "owner");
  reader = await colleague(server, admin, "reader");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(url).pathname);
  reader.headers.Project = owner.project;
  await owner.post("/v1/env_variable/create", { key: "KEY", type: "string", value: "envsecret" });
});
after(() => server?.stop());

test("stored secrets are masked", async () => {
  const { id } = await create(node("start", "async-api", guarded));
  const byPassword = { login_verification: "Password", header_user: "u", header_password: "password-secret" };
  const second = await create(node("start", "sync-api", { ...api, function: "g", ...byPassword }));
  const mcp = await create(
    node("start", "mcp-trigger", { name: "Shop", token: "mcp-secret" }, "tool"),
    node("tool", "mcp-tool", { name: "find", desc: "Finds it", input_schema: '{"properties":{"what":{}}}' }),
  );
  const own = { name: "Greet", code: "function main_handler() { return 1 }", parameters_schema: "{}" };
  const { uid } = await owner.post("/v1/custom_app/create", { ...own, parameters_default: "{}" });
  const custom = await create(
    node("start", "async-api", { ...api, function: "h" }, "own"),
    node("own", uid, { token: "custom-secret" }),
  );
  const address = mcp.triggerUrl.split("/").at(-1);
  const { md5 } = await owner.post("/v1/workflow/version/get", { workflowId: second.id, version: 1 });
  for (const [secret, path, body] of [
    ["envsecret", "/v1/env_variable/list", {}],
    ["api-secret", "/v1/workflow/get", { id }],
    ["api-secret", "/v1/workflow/version/get", { workflowId: id, version: 1 }],
    ["password-secret", "/v1/workflow/get", { id: second.id }],
    [md5, "/v1/workflow/version/get", { workflowId: second.id, version: 1 }],
    [md5, "/v1/workflow/version/list", { workflowId: second.id }],
    ["mcp-secret", "/v1/workflow/get", { id: mcp.id }],
    ["custom-secret", "/v1/workflow/get", { id: custom.id }],
    [address, "/v1/workflow/list", {}],
    [address, "/v1/workflow/mcps", {}],
  ])
    await assertKept(secret, path, body);
  assert.equal((await reader.post("/v1/workflow/get", { id })).apps[0].parameters.module, "m");
});

test("secrets that a run has copied are masked, in any spelling", async () => {
  const script = { code: 'echo "{{var.env.KEY}}" | tr a-z A-Z' };
  const failing = node("next", "throw-exception", { name: "E", content: "{{var.env.KEY}}" });
  for (const [secret, routes, ...apps] of [
    ["api-secret", ["get"], tell("plain")],
    ["api-secret", ["get", "result"], tell("{{start.parameters.header_token}}")],
    ["envsecret", ["get", "result"], tell("{{var.env.KEY}}")],
    ["envsecret", ["get"], failing],
    ["ENVSECRET", ["get"], node("next", "shell-script", script)],
  ]) {
    const uid = await run(node("start", "async-api", guarded, "next"), ...apps);
    for (const route of routes)
      for (const family of ["execution", "job"]) await assertKept(secret, `/v1/${family}/${route}`, { uid });
  }
  const uid = await run(node("start", "async-api", guarded, "next"), tell(`${"x".repeat(200_000)} {{var.env.KEY}}`));
  await assertKept("envsecret", "/v1/execution/get", { uid });
  await assertKept("envsecret", "/v1/execution/output", { uid, instId: "next", pass: 0 });
  assert.equal((await reader.post("/v1/execution/list", { keyword: "envs" })).error?.code, "permissionDenied");
});

test("what a run adds while somebody reads it is masked, too", async () => {
  const again = { loopHandler: { loopType: "for", maxIteration: 20_000 } };
  const apps = [node("start", "async-api", guarded, "next"), { ...tell("{{var.env.KEY}}"), ...again }];
  const { uid } = await owner.post("/v1/workflow/test", workflow(...apps));
  const ahead = Array.from({ length: 40 }, (_, number) => 100 * number);
  const shown = new Set();
  await until(async () => {
    const { runtime } = (await reader.post("/v1/execution/get", { uid, latest: true })).apps[1];
    const known = runtime?.output?.length ?? 0;
    // Some of these passes end between the server's look at the run and the one at its rows.
    const read = (more) => reader.post("/v1/execution/output", { uid, instId: "next", pass: known + more });
    for (const { output, error } of await Promise.all(ahead.map(read))) shown.add(output ?? error.code);
    return known === 20_000;
  }, "the run doesn't end");
  assert.deepEqual([...shown].sort(), ["****", "requestError.notExist"]);
});

test("an approval's texts are for those who write workflows or decide", async () => {
  const question = { title: "Buy {{var.env.KEY}}?", content: "{{var.env.KEY}}", attr: "Any", timeout: 0 };
  const ask = (members) =>
    owner.post(
      "/v1/workflow/test",
      workflow(node("start", "start-trigger", {}, "ask"), node("ask", "approval", { ...question, members })),
    );
  const shown = async (somebody, id) => (await somebody.get(`/v1/approval/get/${id}`)).content;
  await ask(["owner"]);
  await until(async () => (await shown(owner, 1)) === "envsecret", "nobody is asked");
  assert.equal(await shown(reader, 1), "****");
  await ask(["reader"]);
  await until(async () => (await shown(reader, 2)) === "envsecret", "the reader can't see what to decide");
});

test("a callback's address is masked, also where it was handed on", async () => {
  const child = await create(node("start", "start-trigger", {}, "next"), tell("{{start.output.0}}"));
  const { uid } = await owner.post(
    "/v1/workflow/test",
    workflow(
      node("start", "async-api", api, "wait"),
      node("wait", "callback", {}, "call"),
      node("call", "workflow-execute", {
        child_workflow_id: child.id,
        operation: "sync",
        data: "{{wait.output.0.callbackId}}",
      }),
    ),
  );
  let id;
  await until(async () => {
    id = (await owner.post("/v1/execution/get", { uid })).apps[1].runtime?.output?.[0]?.callbackId;
    return id;
  }, "no address");
  await assertKept(id, "/v1/execution/get", { uid });
  await owner.post(`/v1/webhook/callback/${id}`);
  let list;
  await until(async () => {
    ({ list } = await reader.post("/v1/execution/list", { workflowId: child.id }));
    return list[0]?.status === "done";
  }, "no child");
  await assertKept(id, "/v1/execution/get", { uid });
  await assertKept(id, "/v1/execution/get", { uid: list[0].uid });
  const retried = await owner.post("/v1/execution/retry", { uid: list[0].uid });
  await assertKept(id, "/v1/execution/get", retried);
});

test("the sample of a test that is run again is masked as in the test", async () => {
  const sample = { ...api, function: "again", debug_data: '{"key":"{{var.env.KEY}}"}' };
  const apps = [node("start", "async-api", sample, "next"), tell("plain")];
  const { id: workflowId } = await create(...apps);
  const { uid } = await owner.post("/v1/workflow/test", { ...workflow(...apps), workflowId });
  await assertKept("envsecret", "/v1/execution/get", { uid });
  await assertKept("envsecret", "/v1/execution/get", await owner.post("/v1/execution/retry", { uid }));
});

test("a run without secrets shows its values", async () => {
  const uid = await run(node("start", "async-api", guarded, "next"), tell("to {{start.output.0.city}}"));
  assert.match((await reader.post("/v1/execution/result", { uid })).output, /to Bonn/);
  assert.match(JSON.stringify((await reader.post("/v1/execution/get", { uid })).apps[1].runtime), /to Bonn/);
});
