// A test leaves nothing that decides about live runs, and a run that is started again does with its data what the first
// one would have done.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";

let server;
let owner;
let site;
let entries = ["a", "b"];

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  site = await startService(() => {
    const items = entries.map((name) => `<item><title>${name}</title><link>https://a.example/${name}</link></item>`);
    return {
      text: `<rss version="2.0"><channel>${items.join("")}</channel></rss>`,
    };
  });
});
after(async () => {
  await server?.stop();
  await site?.stop();
});

const api = (sample) => ({
  module: "m",
  function: `f${Math.random()}`.slice(0, 9),
  method: "POST",
  debug_data: sample,
});

async function save(...apps) {
  const document = {
    name: "Orders",
    desc: "",
    engine: "standard",
    enabled: true,
    apps,
  };
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return { ...document, workflowId: id };
}

async function ended({ uid, error }) {
  assert.equal(error, undefined);
  await endOfRun(owner, uid);
  return uid;
}

const tried = async (document) => ended(await owner.post("/v1/workflow/test", document));
const started = async ({ workflowId: id }, data) => ended(await owner.post("/v1/workflow/run", { id, data }));
const repeated = async (uid) => ended(await owner.post("/v1/execution/retry", { uid }));

const outputOf = async (uid, instId) =>
  (await owner.post("/v1/execution/get", { uid })).apps.find((app) => app.instId === instId).runtime.output?.[0];

test("an order is dealt with by each test, by one live run and by all that repeat it", async () => {
  const document = await save(
    node("start", "async-api", api('{"order":1}'), "new"),
    node("new", "de-duplicate", { data: "{{start.output.0.order}}" }, "deal"),
    node("deal", "throw-exception", { name: "Trouble", content: "no bread" }),
  );
  const order = '{"order":1}';
  const isDealtWith = async (uid) => (await outputOf(uid, "new")) === false;

  const tests = [await tried(document), await tried(document)];
  const first = await started(document, order);
  const again = await repeated(first);
  const cases = {
    "a test": [tests[0], true],
    "the next test": [tests[1], true],
    "the first live run": [first, true],
    "the same order once more": [await started(document, order), false],
    "a repetition of the first run": [again, true],
    "another one": [await repeated(first), true],
    "a repetition of a repetition": [await repeated(again), true],
    "the order after all this": [await started(document, order), false],
    "a test after all this": [await tried(document), true],
  };
  for (const [name, [uid, expected]] of Object.entries(cases)) assert.equal(await isDealtWith(uid), expected, name);
});

test("a called workflow skips duplicates as its caller would", async () => {
  const child = await save(
    node("start", "async-api", api(""), "new"),
    node("new", "de-duplicate", { data: "{{start.output.0.order}}" }, "deal"),
    node("deal", "workflow-output", { workflow_output: "dealt with" }),
  );
  const call = { child_workflow_id: child.workflowId, operation: "sync", data: '{"order":{{start.output.0.order}}}' };
  const document = await save(
    node("start", "async-api", api('{"order":7}'), "first"),
    node("first", "workflow-execute", call, "second"),
    node("second", "workflow-execute", call, "fail"),
    node("fail", "throw-exception", { name: "Trouble", content: "no bread" }),
  );
  const dealt = async (uid) =>
    Promise.all(["first", "second"].map(async (node) => (await outputOf(uid, node)).childOutput === "dealt with"));
  const first = await started(document, '{"order":8}');
  const cases = {
    "a test": await tried(document),
    "the tested order, live": await started(document, '{"order":7}'),
    "another order": first,
    "its repetition": await repeated(first),
  };
  for (const [name, uid] of Object.entries(cases)) assert.deepEqual(await dealt(uid), [true, false], name);
  assert.deepEqual(await dealt(await started(document, '{"order":8}')), [false, false]);
});

test("a press starts one run however often it arrives, and both runs lead to each other", async () => {
  const document = await save(
    node("start", "async-api", api(""), "seen"),
    node("seen", "de-duplicate", { data: "{{start.output.0.order}}" }, "compute"),
    node("compute", "workflow-output", { workflow_output: "1" }, "charge"),
    node("charge", "api-request", { method: "POST", url: `${site.url}/charge`, timeout: 5 }, "mail"),
    node("mail", "api-request", { method: "POST", url: "http://127.0.0.1:1/", timeout: 5 }, "never"),
    node("never", "api-request", { method: "POST", url: `${site.url}/never`, timeout: 5 }),
  );
  const charges = () => site.requests.filter(({ path }) => path === "/charge").length;
  const first = await started(document, '{"order":1}');
  const press = () => owner.post("/v1/execution/retry", { uid: first, key: "press 1" });
  const uids = (await Promise.all([press(), press(), press()])).map(({ uid }) => uid);
  uids.push((await press()).uid);
  const again = await ended({ uid: uids[0] });
  assert.deepEqual(new Set(uids), new Set([again]));
  assert.equal(charges(), 2);
  const next = await repeated(again);

  const { repeats, repeatedBy, worked } = await owner.post("/v1/execution/repetition", { uid: again });
  assert.deepEqual([repeats, repeatedBy], [first, next]);
  const nodes = worked.map(({ instId, failed }) => [instId, failed]);
  assert.deepEqual(nodes, [
    ["seen", false],
    ["charge", false],
    ["mail", true],
  ]);
  const { list } = await owner.post("/v1/execution/list", { workflowId: document.workflowId, limit: 10 });
  assert.deepEqual(
    list.map((run) => [run.uid, run.repeats, run.repeatedBy]),
    [
      [next, again, ""],
      [again, first, next],
      [first, "", again],
    ],
  );
});

test("who runs a loop again hears that the nodes in it have done their work, also if the last pass failed", async () => {
  const code = `function main_handler() { return "{{mail.output.#}}" ? "http://127.0.0.1:1/" : "${site.url}/mail"; }`;
  const document = await save(
    node("start", "async-api", api(""), "next"),
    node("next", "script-task", { language: "javascript_vm", code, type: "cmd", timeout: 5 }, "report"),
    // What it prints is no work done.
    {
      ...node("report", "shell-script", { code: "echo none; exit 1", type: "cmd", timeout: 5 }, "mail"),
      errorHandler: { operation: "ignore" },
    },
    node("mail", "api-request", { method: "POST", url: "{{next.output.-1}}", timeout: 5 }, "next"),
  );
  const { worked } = await owner.post("/v1/execution/repetition", { uid: await started(document, "{}") });
  const nodes = worked.map(({ instId, failed }) => [instId, failed]);
  assert.deepEqual(nodes, [
    ["next", false],
    ["report", true],
    ["mail", false],
  ]);
});

test("a duplicate names the run that had the data, also after that one was finished by its repetition", async () => {
  const document = await save(
    node("start", "async-api", api(""), "new"),
    node("new", "de-duplicate", { data: "{{start.output.0.order}}" }, "pay"),
    node("pay", "throw-exception", { name: "no money" }),
  );
  const seenBy = async (uid) => {
    const { apps } = await owner.post("/v1/execution/get", { uid });
    return apps.find(({ instId }) => instId === "new").runtime.parameters.seen_by;
  };
  const first = await started(document, '{"order":7}');
  assert.equal(await seenBy(first), undefined);
  assert.equal(await seenBy(await started(document, '{"order":7}')), first);
  const again = await repeated(first);
  assert.equal(await seenBy(again), undefined);
  assert.equal(await seenBy(await started(document, '{"order":7}')), again);
});

test("within a test the second of two equal orders is left out, as in any run", async () => {
  const document = await save(
    node("start", "start-trigger", {}, "new"),
    node("new", "de-duplicate", { data: "same" }, "second"),
    node("second", "de-duplicate", { data: "same" }, "never"),
    node("never", "do-nothing"),
  );
  const uid = await tried(document);
  assert.deepEqual([await outputOf(uid, "new"), await outputOf(uid, "second")], [false, true]);
});

test("a repeated look into feeds gives what the first one got, and what is new", async () => {
  const feeds = {
    feeds: `${site.url}/news`,
    expr: "0 0 0 1 1 *",
    opml: "",
    only_today: false,
  };
  const document = await save(node("news", "rss-trigger", feeds, "deal"), node("deal", "do-nothing"));
  const titles = async (uid) => (await outputOf(uid, "news")).map(({ Title }) => Title).join("");
  assert.equal(await titles(await tried(document)), "ab");
  const first = await started(document, "");
  assert.equal(await titles(first), "ab");
  entries = ["b", "c"];
  assert.equal(await titles(await repeated(first)), "bc");
  assert.equal(await titles(await started(document, "")), "");
});

test("a test that is run again takes its sample along", async () => {
  await owner.post("/v1/env_variable/create", { key: "FOLDER", type: "string", value: "old" });
  const mcp = {
    name: "tools",
    type: "streamable_http",
    debug: '{"params":{"name":"say","arguments":{"folder":"old"}}}',
  };
  for (const [start, value] of [
    [node("start", "async-api", api('{"folder":"{{var.env.FOLDER}}"}'), "tell"), "{{start.output.0.folder}}"],
    [node("start", "mcp-trigger", mcp, "tool"), "{{tool.output.0.params.arguments.folder}}"],
  ]) {
    const tool = node(
      "tool",
      "mcp-tool",
      {
        name: "say",
        desc: "Says it",
        input_schema: '{"properties":{"folder":{}}}',
        debug: mcp.debug,
      },
      "tell",
    );
    const tell = node("tell", "workflow-output", {
      workflow_output: `deleting [${value}]/*`,
    });
    const document = await save(start, ...(start.template === "mcp-trigger" ? [tool] : []), tell);
    const uid = await tried(document);
    const told = [await outputOf(uid, "tell"), await outputOf(await repeated(uid), "tell")];
    assert.deepEqual(told, Array(2).fill("deleting [old]/*"), start.template);
  }
});

test("the run of a sub-workflow stands alone when it is run again", async () => {
  const child = await save(
    node("start", "start-trigger", {}, "tell"),
    node("tell", "workflow-output", { workflow_output: "{{start.output.0}}" }),
  );
  const call = {
    child_workflow_id: child.workflowId,
    operation: "sync",
    data: "hello",
  };
  const parent = await started(
    await save(node("start", "start-trigger", {}, "call"), node("call", "workflow-execute", call)),
    "",
  );
  const uid = query(server, `select uid from execution where p_uid='${parent}'`);
  const again = await repeated(uid);
  const related = async (run) =>
    (await owner.get(`/v1/workflow/execution_relation?execution_uid=${run}`)).nodes
      .map((one) => one.executionUid)
      .sort();
  assert.deepEqual(await related(parent), [parent, uid].sort());
  assert.deepEqual(await related(again), [again]);
});

test("a schedule that allows one run at a time doesn't wait for an open test", async () => {
  const clock = { expr: "* * * * * *", allow_repeated: false };
  const apps = [node("clock", "crontab", clock, "ask"), node("ask", "callback")];
  const document = { name: "Clock", desc: "", engine: "standard", enabled: false, apps };
  const { id } = await owner.post("/v1/workflow/create", document);
  const { uid } = await owner.post("/v1/workflow/test", { ...document, workflowId: id });
  const others = () => query(server, `select count(*) from execution where workflow_id=${id} and uid<>'${uid}'`);
  assert.equal(query(server, `select count(*) from open_run where uid='${uid}'`), "1");
  await owner.post("/v1/workflow/enabled", { id });
  await until(() => others() !== "0", "the schedule waits for the test");
});
