// Code that runs in cloud functions, and speech recognition, against a local peer.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { startTencentCloud } from "../support/tencent_cloud.mjs";
import { administrator, query } from "../api/people.mjs";
import { node, tryNode, until } from "../api/trials.mjs";

let peer, server, owner;
before(async () => {
  peer = await startTencentCloud();
  server = await startServer({ settings: peer.settings });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  peer?.stop();
});

const scf = (code, more) => ["python-scf-function", { code, snippet_operation: "copy", type: "cmd", ...more }];
const script = (language, code, more) => ["script-task", { language, code, type: "cmd", timeout: 30, ...more }];
const uploads = () => peer.calls.filter((action) => ["CreateFunction", "UpdateFunctionCode"].includes(action)).length;

// A stored workflow that is called at an address and answers with what its node gives. Its node has the name of a Python
// package.
async function store(template, parameters, id = 0) {
  const call = { method: "POST", module: "cloud", function: "f", login_verification: "None" };
  const apps = [
    node("call", "sync-api", call, "json"),
    node("json", template, parameters, "out"),
    node("out", "workflow-output", { workflow_output: "{{json.output.0}}" }),
  ];
  const document = { workflowId: id, name: "Cloud", desc: "", engine: "standard", enabled: true, apps };
  const saved = await owner.post(`/v1/workflow/${id ? "modify" : "create"}`, document);
  assert.equal(saved.error, undefined);
  return saved;
}

test("a script runs in a cloud function that its first run creates", async (t) => {
  const greeting = { output: { greeting: "Hello Ada" }, error: "" };
  const cases = {
    "Python3.9": `def main_handler(event, context):\n    return {"greeting": "Hello " + event["argv0"]}`,
    "Nodejs18.15": "exports.main_handler = async ({ argv0 }) => ({ greeting: `Hello ${argv0}` });",
    "Php8.0": `<?php function main_handler($event, $context) { return ["greeting" => "Hello " . $event->argv0]; }`,
  };
  for (const [runtime, code] of Object.entries(cases))
    await t.test(runtime, async () =>
      assert.deepEqual(await tryNode(owner, ...script(runtime, code, { params: ["Ada"] })), greeting),
    );

  const fresh = script("Python3.9", "def main_handler(event, context):\n    return 7");
  const first = await Promise.all([1, 2, 3].map(() => tryNode(owner, ...fresh)));
  assert.deepEqual(
    first.map(({ output, error }) => String(output) + error),
    ["7", "7", "7"],
    "first runs at the same time",
  );

  const before = uploads();
  const python = cases["Python3.9"];
  assert.equal(
    (await tryNode(owner, ...script("Python3.9", python, { params: ["Bob"] }))).output.greeting,
    "Hello Bob",
  );
  assert.equal(uploads(), before, "equal code has one function");
  await tryNode(owner, ...script("Python3.7", python, { params: ["Bob"] }));
  assert.equal(uploads(), before + 1, "another runtime is another function");
});

test("what code in the cloud returns arrives as it is, and its failures are told", async () => {
  const give = (value) => script("Python3.9", `def main_handler(event, context):\n    ${value}`);
  assert.equal((await tryNode(owner, ...give(String.raw`return "Zoë\n\"1\""`))).output, 'Zoë\n"1"');
  const raised = await tryNode(owner, ...give(`raise ValueError("no such order")`));
  assert.match(raised.error, /no such order/);
  assert.equal(raised.reason.code, "code");
  assert.equal((await tryNode(owner, ...script("Python3.9", "", { timeout: 0.5 }))).reason.code, "no_time");
  assert.match((await tryNode(owner, ...script("Ruby3", ""))).error, /invalid language$/);
});

test("a workflow's Python nodes follow each save, and a test has a function of its own", async () => {
  const saved = await store(
    ...scf(`def run(params):\n    return "one " + params["argv0"]`, { params: ["{{call.output.0.Body.name}}"] }),
  );
  const call = async () => (await owner.send("POST", new URL(saved.triggerUrl).pathname, { name: "Ada" })).body;
  // Called at once, before the function can be there.
  assert.deepEqual(JSON.parse(await call()), { error: "", code: 0, result: "one Ada" });

  await store(...scf(`def run(params):\n    return "two"`), saved.id);
  assert.equal(JSON.parse(await call()).result, "two");
  const before = uploads();
  await store(...scf(`def run(params):\n    return "two"`), saved.id);
  assert.equal(JSON.parse(await call()).result, "two");
  assert.equal(uploads(), before, "unchanged code stays where it is");

  const failed = await tryNode(owner, ...scf(`def run(params):\n    raise ValueError("broken")`));
  assert.deepEqual([failed.output.code, failed.reason.detail], [-10001, "broken"]);
  assert.equal(JSON.parse(await call()).result, "two");

  // Somebody has tidied up at the service.
  peer.functions.clear();
  peer.namespaces.clear();
  assert.equal(JSON.parse(await call()).result, "two");

  await owner.post("/v1/workflow/delete", { ids: [saved.id] });
  assert.equal(query(server, `select count(*) from app_serverless where workflow_id=${saved.id}`), "0");
});

test("a changed snippet reaches the functions that use it", async () => {
  const edit = (id, code) => owner.post("/v1/snippet/edit", { id, filename: "a.py", language: "python3", code });
  const { id } = await edit(0, "def run(params):\n    return 1");
  const { filepath: snippet } = await owner.get(`/v1/snippet/get/${id}`);
  await store(...scf("", { snippet, snippet_operation: "reference" }));
  const holds = (code) =>
    query(server, `select count(*) from app_serverless where func_name<>'' and code like '%${code}%'`) === "1";
  await until(() => holds("return 1"), "the save deploys nothing");
  await edit(id, "def run(params):\n    return 2");
  await until(() => holds("return 2"), "the change deploys nothing");
});

test("code that needs pymysql or requests gets the administrator's packages", async () => {
  const code = "def run(params):\n    import requests\n    return requests.name";
  const start = () =>
    owner.post("/v1/workflow/test", {
      name: "T",
      desc: "",
      engine: "standard",
      apps: [node("s", "start-trigger", {}, "w"), node("w", ...scf(code))],
    });
  const { error } = await start();
  assert.equal(error.code, "internalError");
  assert.match(error.message, /pkg_lib\/py39_pkg\/pymysql_and_requests\.tgz/);

  const folder = join(server.folder, "pkg_lib/py39_pkg");
  mkdirSync(join(folder, "requests"), { recursive: true });
  writeFileSync(join(folder, "requests/__init__.py"), `name = "packed"\n`);
  execFileSync("tar", ["-czf", join(folder, "pymysql_and_requests.tgz"), "-C", folder, "./requests"]);
  assert.equal((await tryNode(owner, ...scf(code))).output.result, "packed");
  rmSync(folder, { recursive: true });
});

test("speech recognition is asked with the project's own credential", async () => {
  const listen = (cred, more) => [
    "ars-create-async-recognition-task",
    { cred, engine_type: "16k_en", url: "rtmp://radio/live", callback_url: "http://127.0.0.1/heard", ...more },
  ];
  const credential = (name, parameters) =>
    owner.post("/v1/credential/create", { name, template: "tencent-cloud-api-key", parameters });
  const good = await credential("Good", peer.credential);
  const bad = await credential("Bad", { ...peer.credential, secret_key: "wrong" });
  const { output } = await tryNode(owner, ...listen(good));
  const { Data, RequestId } = JSON.parse(typeof output === "string" ? output : JSON.stringify(output)).Response;
  assert.deepEqual([Data, typeof RequestId], [{ TaskId: 4711 }, "string"]);
  assert.match((await tryNode(owner, ...listen(bad))).error, /^AuthFailure\.SignatureFailure/);
  assert.equal((await tryNode(owner, ...listen(good, { url: "" }))).reason.setting, "url");
  assert.match((await tryNode(owner, ...listen(good, { more: 1 }))).error, /invalid parameters, /);
  peer.withoutTask = true;
  assert.match((await tryNode(owner, ...listen(good))).error, /without a task/);
});

test("without cloud functions such code says so", async (t) => {
  const plain = await startServer();
  t.after(() => plain.stop());
  const somebody = await administrator(plain);
  const { error, reason } = await tryNode(somebody, ...script("Python3.9", ""));
  assert.deepEqual([error, reason.code], ["ScriptApp can not be nil", "no_cloud"]);
  assert.equal((await tryNode(somebody, ...scf(""))).reason.code, "no_cloud");
  assert.equal((await somebody.post("/v1/user/info")).cloudFunctions, false);
});
