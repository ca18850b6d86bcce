import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, password, person } from "./people.mjs";
import { endOfRun, node } from "./trials.mjs";

let server;
let owner;
let project;
let stranger;

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  project = (await owner.post("/v1/user/info")).defaultProjectUuid;
  stranger = await colleague(server, owner, "stranger");
});

after(async () => {
  await server?.stop();
});

const tell = (workflow_output) => node("tell", "workflow-output", { workflow_output });
const byHand = (name, output = name) => ({
  name,
  desc: "",
  engine: "standard",
  apps: [node("start", "start-trigger", {}, "tell"), tell(output)],
});
const published = (name, settings = {}, output = "{{api.output.0.Body}}") => ({
  name,
  desc: "",
  engine: "fast",
  enabled: true,
  apps: [
    node("api", "sync-api", { method: "POST", module: "shop", function: name, ...settings }, "tell"),
    tell(output),
  ],
});

const post = (path, body) => owner.post(`/v1/workflow/${path}`, body);
const get = (path) => owner.get(`/v1/workflow/${path}`);
const errorOf = ({ error }) => error && `${error.code}: ${error.message}`;

async function create(document) {
  const answer = await post("create", document);
  assert.equal(errorOf(answer), undefined);
  return answer.id;
}

const ended = (uid) => endOfRun(owner, uid);

test("a workflow is created, read, changed, switched and deleted", async () => {
  const wanted = { ...published("life"), user: "somebody", project: "elsewhere" };
  const { currentDigest, ...created } = await post("create", wanted);
  const { id } = created;
  assert.deepEqual(created, { id, enabled: true, triggerUrl: `${server.url}/v1/api/${project}/shop/life` });

  const document = await post("get", { id });
  assert.equal(document.currentDigest, currentDigest);
  assert.deepEqual([document.workflowId, document.user, document.project], [id, "quenrift", project]);
  assert.deepEqual(document.apps[1].exprNodeList, ["api"]);
  assert.deepEqual([document.apps[1].runtime.parameters, document.apps[1].runtime.output], [{}, []]);

  // What a colleague saves goes on running as its creator.
  assert.deepEqual(await post("modify", { ...document, name: "after", user: "stranger" }), {});
  const changed = await post("get", { id });
  assert.deepEqual([changed.name, changed.user, changed.enabled], ["after", "quenrift", true]);

  for (const enabled of [false, true]) {
    assert.deepEqual(await post("enabled", { id }), {});
    assert.equal((await post("get", { id })).enabled, enabled);
  }
  assert.deepEqual(await post("delete", { ids: [id, 4711] }), {});
  assert.equal(errorOf(await post("get", { id })), "requestError.notExist: requestError.notExist");
});

test("what is refused leaves everything as it was", async () => {
  const { list } = await post("list", {});
  const id = await create(published("taken"));
  const { name, ...nameless } = published("x");
  const refusals = [
    ["create", nameless, "requestError.invalidParams: name field is required"],
    ["create", { ...byHand("x"), apps: [] }, "requestError.invalidParams: Invalid workflow (trigger app is required)"],
    [
      "create",
      { ...byHand("x"), apps: "none" },
      "requestError.invalidParams: Invalid parameters: apps: expected a list, found a text",
    ],
    ["create", published("y", { login_verification: "Token" }), "internalError: Token is required"],
    ["create", published("taken"), `internalError: POST /v1/api/${project}/shop/taken is existed, use another`],
    ["modify", { ...byHand("x"), workflowId: 4711 }, "requestError.notExist: requestError.notExist"],
  ];
  for (const [path, document, refusal] of refusals) assert.equal(errorOf(await post(path, document)), refusal);
  const before = await post("get", { id });
  assert.match(
    errorOf(await post("modify", { ...published("taken", { login_verification: "Password" }), workflowId: id })),
    /required/,
  );
  assert.deepEqual(await post("get", { id }), before);
  assert.equal((await post("list", {})).total, list.length + 1);
});

test("a stored workflow is run by hand, with and without data", async () => {
  const off = await create(byHand("off"));
  assert.deepEqual(await post("run", { id: off }), {});
  assert.equal(
    errorOf(await post("run", { id: off, data: "" })),
    "requestError.workflowNotEnabled: workflow is disabled",
  );

  const clock = { ...byHand("clock", "{{node_id()}}"), enabled: true };
  const { uid } = await post("run", { id: await create(clock), data: "" });
  assert.equal((await ended(uid)).status, "done");

  const echo = await create(published("echo"));
  assert.deepEqual(await post("run", { id: echo, data: '{"b":9007199254740993}' }), {
    sync: true,
    body: '{"b":9007199254740993}',
  });
  const wrong = JSON.parse((await post("run", { id: echo, data: "{" })).body);
  assert.equal(wrong.response.error.code, "internalError");
  const asked = await create(published("asked", { method: "GET" }, "{{api.output.0.URL.Path}}"));
  assert.equal((await post("run", { id: asked, data: "ignored" })).body, `/v1/api/${project}/shop/asked`);
});

test("workflows, addresses and schedules are listed and searched", async () => {
  const address = await create(published("Listed"));
  const off = await create({ ...published("Listed off", { module: "office", function: "off" }), enabled: false });
  const clock = { ...byHand("Listed clock"), enabled: true, apps: [node("clock", "crontab", { expr: "0 0 1 1 *" })] };
  const timed = await create(clock);
  const ids = async (path, filter) => (await post(path, filter)).list.map((row) => row.workflowId ?? row.id);
  const keyword = "listed";

  const all = await post("list", { keyword, limit: 0, offset: -5 });
  assert.deepEqual([all.total, all.defaultProjectUuid, all.defaultProjectName], [3, project, "Personal Project"]);
  assert.deepEqual(
    all.list.map((row) => row.id),
    [timed, off, address],
  );
  const url = `${server.url}/v1/api/${project}/shop/Listed`;
  assert.deepEqual([all.list[0].triggerUrl, all.list[2].triggerUrl, all.list[2].triggerToken], ["", url, url]);
  assert.deepEqual(await ids("list", { keyword, enabled: 0 }), [off]);
  assert.deepEqual(await ids("list", { keyword, enabled: -1, limit: 1, offset: 1 }), [off]);
  assert.deepEqual(await ids("list", { keyword, triggerApps: ["crontab"], engine: "standard" }), [timed]);
  assert.deepEqual(await ids("list", { keyword, endTime: "2001-01-01" }), []);
  assert.equal((await post("list", { beginTime: "2999-01" })).total, 0);

  const fromMac = await create(byHand("Café au lait".normalize("NFD")));
  assert.deepEqual(await ids("list", { keyword: "CAFÉ A" }), [fromMac]);
  assert.equal((await post("list", { keyword: "lait" })).list[0].name, "Café au lait");

  const addresses = await post("api_list", { name: keyword, module: "all" });
  assert.deepEqual(
    addresses.list.map((row) => [row.workflowId, row.enabled, row.url]),
    [
      [off, false, `${server.url}/v1/api/${project}/office/off`],
      [address, true, url],
    ],
  );
  assert.deepEqual(await ids("api_list", { name: keyword, status: "false" }), [off]);
  assert.deepEqual((await post("api_module_list")).list, ["office", "shop"]);

  assert.deepEqual(await ids("cron_list", { name: keyword, status: "true" }), [timed]);
  await post("enabled", { id: timed });
  assert.deepEqual(await ids("cron_list", { name: keyword, status: "true" }), []);
  assert.equal((await post("cron_list", { name: keyword })).list[0].enabled, false);
});

test("whose author has left bears the heir's name in all lists, and the heir's first save is no change", async () => {
  const { uuid } = await owner.post("/v1/project/create", { name: "Passed on" });
  const here = (path, body) => owner.post(`/v1/workflow/${path}`, body, { Project: uuid });
  const secret = { newPassword: password, passwordAgain: password };
  await owner.post("/v1/user/create_account", { username: "leaver", ...secret, projectUuids: [uuid] });
  const leaver = person(server, { Project: uuid });
  await leaver.signIn("leaver");
  const clock = { ...byHand("clock"), enabled: true, apps: [node("clock", "crontab", { expr: "0 0 1 1 *" })] };
  const { id } = await leaver.post("/v1/workflow/create", clock);
  await leaver.post("/v1/workflow/create", published("address"));

  const { list } = await owner.post("/v1/user/list", { keyword: "leaver" });
  await owner.post("/v1/user/delete", { ids: [list[0].id] });
  const authors = async () =>
    (await Promise.all(["list", "cron_list", "api_list"].map((path) => here(path, {})))).flatMap((page) =>
      page.list.map(({ user }) => user),
    );
  for (const end = Date.now() + 10_000; (await authors()).includes("leaver"); await pause(50))
    assert.ok(Date.now() < end, "the lists still name who has left");
  assert.deepEqual(await authors(), Array(4).fill("quenrift"));
  await here("modify", await here("get", { id }));
  assert.equal((await here("get", { id })).currentVersion, 1);
});

test("the way back to an earlier version is a new version", async () => {
  const workflowId = await create(byHand("history", "one"));
  await post("modify", { ...byHand("history", "two"), workflowId, enabled: true });
  assert.deepEqual(await post("version/rollback", { workflowId, version: 1 }), { newVersion: 3 });

  const { total, list } = await post("version/list", { workflowId, limit: 2 });
  assert.equal(total, 3);
  assert.deepEqual(
    list.map((row) => [row.version, row.changeSummary, row.rolledBackTo, row.isCurrent, row.createdBy]),
    [
      [3, "Rollback to version 1", 1, true, "quenrift"],
      [2, "", undefined, false, "quenrift"],
    ],
  );
  const [oldest] = (await post("version/list", { workflowId, limit: 1, offset: 2 })).list;
  assert.deepEqual([oldest.changeSummary, oldest.isFirst], ["Initial version", true]);
  const first = await post("version/get", { workflowId, version: 1 });
  assert.equal(JSON.parse(first.apps).apps[1].parameters.workflow_output, "one");
  const current = await post("get", { id: workflowId });
  assert.deepEqual([current.apps[1].parameters.workflow_output, current.enabled], ["one", true]);

  const missing = "requestError.notExist: requestError.notExist";
  assert.equal(errorOf(await post("version/get", { workflowId, version: 9 })), missing);
  assert.equal(errorOf(await post("version/list", { workflowId: 4711 })), missing);
  assert.equal(
    errorOf(await post("version/rollback", { workflowId, version: 9 })),
    "internalError: version 9 not found: no row",
  );
});

test("people see which workflow calls which, and how often each ran", async () => {
  const child = await create({ ...byHand("child"), enabled: true });
  const call = node("call", "workflow-execute", { child_workflow_id: String(child), operation: "sync" });
  const parent = await create({
    ...byHand("parent"),
    enabled: true,
    apps: [node("start", "start-trigger", {}, "call"), call],
  });

  const graph = await get("relation_graph");
  const seen = Object.fromEntries(
    graph.nodes.map((one) => [one.workflowId, [one.inDegree, one.outDegree, one.isEntry]]),
  );
  assert.deepEqual(
    [seen[child], seen[parent]],
    [
      [1, 0, false],
      [0, 1, true],
    ],
  );
  assert.deepEqual(
    graph.edges.map((edge) => [edge.source, edge.target, edge.type, edge.nodeInstId]),
    [[parent, child, "sub_workflow", "call"]],
  );

  const { uid } = await post("run", { id: parent, data: "" });
  assert.equal((await ended(uid)).status, "done");
  const relation = await get(`execution_relation?execution_uid=${uid}`);
  assert.deepEqual(
    relation.nodes.map((one) => [one.workflowName, one.isCurrent]),
    [
      ["parent", true],
      ["child", false],
    ],
  );
  assert.equal(relation.edges[0].type, "sub_workflow");

  const { appInsts, ...counts } = await get(`statistic/${parent}`);
  assert.deepEqual(counts, { workflow: 1, workflowSuccess: 1, workflowError: 0 });
  assert.deepEqual(
    appInsts.map((one) => [one.instId, one.count]),
    [
      ["start", 1],
      ["call", 1],
    ],
  );
  for (const path of ["statistic/0", "statistic/x", "execution_relation"])
    assert.match(errorOf(await get(path)), /^requestError.invalidParams: Invalid parameters/);
});

test("variables have names that expressions can hold, and values of their type", async () => {
  const id = await create({ ...byHand("variables", "{{var.env.PORT}}"), enabled: true });
  const port = { key: "PORT", type: "number", value: "8080" };
  const local = { workflowId: id, key: "count", type: "number", value: "10" };
  const ask = (path, body) => owner.post(`/v1/${path}`, body);

  for (const path of ["env_variable/create", "local_variable/create"]) {
    for (const key of ["a", "1abc", "my-key", "größe", "PORT "])
      assert.match(errorOf(await ask(path, { ...local, key })), /^requestError.invalidParams: invalid variable name/);
    assert.equal(
      errorOf(await ask(path, { ...local, value: "8%s" })),
      "requestError.invalidParams: 8%s is not number format",
    );
    for (const body of [{ ...local, value: "1.5e3" }, local]) assert.deepEqual(await ask(path, body), {});
  }

  await ask("env_variable/create", { ...port, type: "string", value: "http" });
  await ask("env_variable/create", port);
  assert.match(errorOf(await ask("env_variable/modify", { key: "PORT", value: "http" })), /http is not number format/);
  assert.deepEqual(await ask("env_variable/modify", { key: "PORT", value: "443" }), {});
  assert.equal(
    errorOf(await ask("env_variable/modify", { key: "PART", value: "1" })),
    "requestError.invalidParams: requestError.notExist",
  );
  const { total, list } = await ask("env_variable/list", { keyword: " port " });
  assert.deepEqual(
    [total, list[0].key, list[0].type, list[0].value, list[0].Project],
    [1, "PORT", "number", "443", project],
  );
  assert.equal((await ended((await post("run", { id, data: "" })).uid)).output, "443");
  assert.deepEqual(await ask("env_variable/delete", { keys: ["PORT", "absent"] }), {});
  assert.equal((await ask("env_variable/list", { keyword: "port" })).total, 0);

  assert.match(
    errorOf(await ask("local_variable/create", { ...local, workflowId: 0 })),
    /please save the workflow first/,
  );
  const declared = await ask("local_variable/list", { workflowId: id });
  assert.deepEqual(
    declared.list.map((one) => [one.variableKey, one.variableValue, one.runtimeValue]),
    [["count", "10", ""]],
  );
  assert.deepEqual(await post("variable_list", { workflowId: id }), {
    list: [{ variableName: "count", variableType: "number" }],
  });
  assert.deepEqual(await ask("local_variable/list", { workflowId: id, executionUid: "1" }), { total: 0, list: [] });
  assert.deepEqual(await ask("local_variable/delete", { workflowId: id, keys: ["count"] }), {});
  assert.equal((await ask("local_variable/list", { workflowId: id })).total, 0);
});

test("nobody reaches the workflows of another project", async () => {
  const id = await create({ ...byHand("private"), enabled: true });
  const denied = "permissionDenied: permissionDenied";
  const tries = [
    ["workflow/get", { id }],
    ["workflow/run", { id }],
    ["workflow/run", { id, data: "" }],
    ["workflow/enabled", { id }],
    ["workflow/enabled", { id: 4711 }],
    ["workflow/version/list", { workflowId: id }],
    ["workflow/version/get", { workflowId: id, version: 1 }],
    ["workflow/version/rollback", { workflowId: id, version: 1 }],
    ["workflow/variable_list", { workflowId: id }],
    ["local_variable/create", { workflowId: id, key: "key", value: "" }],
  ];
  for (const [path, body] of tries) assert.equal(errorOf(await stranger.post(`/v1/${path}`, body)), denied, path);
  assert.equal(errorOf(await stranger.get(`/v1/workflow/statistic/${id}`)), denied);
  assert.equal(
    errorOf(await stranger.post("/v1/workflow/modify", { ...byHand("mine"), workflowId: id })),
    "internalError: permissionDenied",
  );
  assert.deepEqual(await stranger.post("/v1/workflow/delete", { ids: [id] }), {});
  assert.deepEqual(
    [(await post("get", { id })).name, (await stranger.post("/v1/workflow/list", {})).total],
    ["private", 0],
  );
});

test("the examples can be imported and do what they show", async () => {
  const folder = new URL("../../web/public/examples/", import.meta.url);
  const examples = readdirSync(folder).map((file) => JSON.parse(readFileSync(new URL(file, folder), "utf8")));
  assert.equal(examples.length, 22);
  const outputs = {
    "Async API": "2 x tea",
    Delay: "two seconds later",
    "Error Handler": "invoice",
    "Event gateway": "reminded",
    "For Each Item": "Items taken: 3",
    "IF-ELSE": "large",
    "MCP Server": "The shop in Berlin is open from 9 a.m. to 6 p.m.",
    "Parallel And Aggregation": "offer",
    "Program Language": "55",
    "Stop execution": "",
    "Sync API": "Hello, Ida!",
    "Variable Expression": "The first item is tea.",
    "rsyslog monitor": /"message":"disk sda: read error"/,
  };
  // Whose start needs a bot or a form can't be saved without.
  const needy = ["Bot Order", "Form To Table"];
  await Promise.all(
    examples.map(async (example) => {
      const imported = await post("import_examples", example);
      if (needy.includes(example.name)) return assert.match(errorOf(imported), /no default telegram|form is required/);
      assert.equal(errorOf(imported), undefined, example.name);
      assert.equal((await post("get", { id: imported.id })).name, example.name);
      if (!(example.name in outputs)) return;
      const result = await ended((await post("test", { ...example, workflowId: imported.id })).uid);
      const expected = outputs[example.name];
      if (expected instanceof RegExp) assert.match(result.output, expected);
      else assert.equal(result.output.trim(), expected, example.name);
    }),
  );
});

test("the loop of the example takes each item once, also drawn for lists in a list that are left early", async () => {
  const booked = [];
  const shop = createServer((call, answer) => {
    booked.push(call.url);
    answer.end();
  });
  await new Promise((done) => shop.listen(0, "127.0.0.1", done));
  const file = new URL("../../web/public/examples/For Each Item.json", import.meta.url);
  const example = JSON.parse(readFileSync(file, "utf8"));
  const [api, next, more, work, answer] = example.apps;
  const orders = [["tea", "milk", "rice"], ["bread", "milk", "jam"], ["tea", "tea"], [], ["tea", "tea"], ["milk"]];
  api.parameters.debug_data = JSON.stringify({ Body: { items: orders.map((lines) => ({ lines })) } });
  // The same nodes again for the lines of the current order, in place of the work on it. Milk is sold out, and the order is
  // left there.
  const text = JSON.stringify([next, more])
    .replaceAll("{{next.", "{{line.")
    .replace("api.output.-1.Body.items", "next.output.-1.item.lines")
    .replace("api.output.#", "next.output.#");
  const [line, moreLines] = JSON.parse(text);
  const decide = (node, instId, ifSo, otherwise, parameters) => ({
    ...node,
    instId,
    connections: [ifSo, otherwise],
    parameters: { ...node.parameters, ...parameters, true: ifSo, false: otherwise },
  });
  const isMilk = [{ type: "String", value1: "{{line.output.-1.item}}", operation: "equal", value2: "milk" }];
  const url = `http://127.0.0.1:${shop.address().port}/{{line.output.-1.item}}`;
  const apps = [
    api,
    next,
    decide(more, "more", "line", "answer"),
    { ...line, instId: "line", connections: ["moreLines"] },
    decide(moreLines, "moreLines", "soldOut", "next"),
    decide(moreLines, "soldOut", "next", "book", { condition_list: isMilk }),
    { ...work, instId: "book", connections: ["line"], template: "api-request", parameters: { method: "GET", url } },
    answer,
  ];
  const { output } = await ended((await post("test", { ...example, apps })).uid);
  shop.close();
  assert.equal(output, "Items taken: 6");
  assert.deepEqual(booked, ["/tea", "/bread", "/tea", "/tea", "/tea", "/tea"]);
});
