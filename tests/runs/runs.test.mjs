import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { endOfRun, node } from "../api/trials.mjs";

let server;
let owner;

before(async () => {
  server = await startServer();
  owner = await administrator(server);
});

after(async () => {
  await server?.stop();
});

const workflow = (engine, ...apps) => ({ name: "Trial", desc: "", engine, apps });

const asking = workflow(
  "standard",
  node("start", "start-trigger", {}, "ask"),
  node("ask", "callback", {}, "tell"),
  node("tell", "workflow-output", { workflow_output: "{{ask.output.0.triggerData}}" }),
);

async function start(document) {
  const { uid, error } = await owner.post("/v1/workflow/test", document);
  assert.equal(error, undefined);
  return uid;
}

// Asks until `see` gives something.
async function until(see, seconds = 10) {
  for (const end = Date.now() + seconds * 1000; ; await pause(20)) {
    const seen = await see();
    if (seen) return seen;
    assert.ok(Date.now() < end, "it didn't happen in time");
  }
}

const ended = (uid) => endOfRun(owner, uid);

const stateOf = async (uid, instId) =>
  (await owner.post("/v1/execution/get", { uid })).apps.find((app) => app.instId === instId).runtime;

const addressOf = (uid) => until(async () => (await stateOf(uid, "ask")).output[0]?.callbackUrl);

const call = async (address, options) => (await (await fetch(address, options)).json()).response;

for (const engine of ["fast", "standard"])
  test(`a test run on "${engine}" shows its output and what each node gave`, async () => {
    const document = workflow(
      engine,
      node("start", "start-trigger", {}, "tell"),
      node("tell", "workflow-output", { workflow_output: "hello" }),
      node("never", "do-nothing"),
    );
    // The editor sends back what an earlier run has shown.
    document.apps[2].runtime = { status: "done", output: ["stale"] };
    const uid = await start(document);
    assert.deepEqual(await ended(uid), { uid, status: "done", output: "hello" });

    const shown = await owner.post("/v1/job/get", { uid });
    assert.deepEqual([shown.uid, shown.status, shown.mode, shown.executor], [uid, "done", "test", "quenrift"]);
    assert.deepEqual(
      shown.apps.slice(1).map((app) => [app.runtime.status, app.runtime.output]),
      [
        ["done", ["hello"]],
        ["", []],
      ],
    );
  });

for (const engine of ["fast", "standard"])
  test(`of large results on "${engine}" the latest come first, and the others on request`, async () => {
    const filling = "x".repeat(40_000);
    const isNotDone = [{ type: "Number", value1: "{{tell.output.#}}", operation: "lt", value2: "4" }];
    const uid = await start(
      workflow(
        engine,
        node("start", "start-trigger", {}, "tell"),
        node("tell", "workflow-output", { workflow_output: `${filling}{{tell.output.#}}` }, "again"),
        node("again", "IF", { condition_list: isNotDone, relation: "and", true: "tell", false: "large" }),
        node("large", "workflow-output", { workflow_output: "{{tell.output}}" }),
      ),
    );
    await ended(uid);
    const all = [1, 2, 3, 4].map((pass) => filling + pass);
    const read = async (more) => {
      const { apps } = await owner.post("/v1/execution/get", { uid, ...more });
      return apps.map(({ runtime: { status, output, earlier } }) => ({ status, output, earlier }));
    };
    const [start_, tell, again, large] = await read({ latest: true });
    assert.deepEqual(tell, { status: "done", output: all.slice(2), earlier: 2 });
    assert.deepEqual(large, { status: "done", output: [], earlier: 1 });
    assert.deepEqual(await read(), [
      start_,
      { status: "done", output: all, earlier: undefined },
      again,
      { status: "done", output: [all], earlier: undefined },
    ]);
    const one = (instId, pass) => owner.post("/v1/execution/output", { uid, instId, pass });
    assert.deepEqual(await one("tell", 1), { output: all[1] });
    assert.deepEqual(await one("large", 0), { output: all });
    // What was long in its settings is fetched by itself, too.
    const { apps } = await owner.post("/v1/execution/get", { uid, latest: true });
    assert.deepEqual(apps.map(({ shortened, runtime }) => [shortened, Object.keys(runtime.parameters)]).at(-1), [
      true,
      [],
    ]);
    const { settings, input } = await owner.post("/v1/execution/input", { uid, instId: "large" });
    assert.deepEqual(settings, { workflow_output: "{{tell.output}}" });
    assert.deepEqual(JSON.parse(input.workflow_output), all);
    for (const missing of [one("tell", 4), one("tell", -1), one("nobody", 0)])
      assert.equal((await missing).error.code, "requestError.notExist");
  });

test("a synchronous API is tested with its debug data, on the engine that takes all its nodes", async () => {
  const api = node("api", "sync-api", { module: "m", method: "POST", debug_data: '{"who":"Ida"}' }, "tell");
  const tell = node("tell", "workflow-output", { workflow_output: "{{api.output.0.who}}" });
  const quick = await start(workflow("standard", api, tell));
  assert.equal((await ended(quick)).output, "Ida");
  assert.equal((await owner.post("/v1/execution/get", { uid: quick })).status, "done");

  const slow = await start(
    workflow("standard", api, { ...tell, connections: ["pause"] }, node("pause", "interval", { interval: 0 })),
  );
  assert.deepEqual(await ended(slow), { uid: slow, status: "done", output: "Ida" });
});

test("a callback counts once", async () => {
  const uid = await start(asking);
  const address = await addressOf(uid);
  assert.ok(address.startsWith(`${server.url}/v1/webhook/callback/`), address);

  const answers = await Promise.all(["one", "two", "three"].map((body) => call(address, { method: "POST", body })));
  assert.deepEqual(answers.map((answer) => answer.error?.code ?? "taken").sort(), [
    "requestError.repeatedOperation",
    "requestError.repeatedOperation",
    "taken",
  ]);
  const taken = ["one", "two", "three"][answers.findIndex((answer) => !answer.error)];
  assert.deepEqual(await ended(uid), { uid, status: "done", output: taken });
  assert.equal((await call(address)).error.code, "requestError.repeatedOperation");
});

test("whoever calls back hears by the status whether it was taken", async () => {
  const race = workflow(
    "standard",
    node("start", "start-trigger", {}, "race"),
    node("race", "event-gateway", {}, "ask", "nap"),
    node("ask", "callback"),
    node("nap", "interval", { interval: 2 }),
  );
  const [taken, stopped, cancelled] = await Promise.all([asking, asking, race].map(start));
  const addresses = await Promise.all([taken, stopped, cancelled].map(addressOf));
  await call(addresses[0]);
  await owner.post("/v1/execution/stop", { uid: stopped });
  await Promise.all([taken, stopped, cancelled].map(ended));
  const strange = (id) => `${server.url}/v1/webhook/callback/${encodeURIComponent(id)}`;
  for (const [address, status, code] of [
    [addresses[0], 200, "requestError.repeatedOperation"],
    [addresses[1], 410, "requestError.notReady"],
    [addresses[2], 410, "requestError.repeatedOperation"],
    [strange("202501'; drop table app_inst; --1"), 400, "requestError.invalidParams"],
    [strange("short"), 400, "requestError.invalidParams"],
    [strange(`202501${"0".repeat(26)}`), 404, "requestError.notExist"],
  ]) {
    const answer = await fetch(address, { method: "POST", body: "paid" });
    assert.deepEqual([answer.status, (await answer.json()).response.error.code], [status, code], address);
  }
});

test("runs that wait go on after a power cut", async () => {
  const slow = workflow(
    "standard",
    node("start", "start-trigger", {}, "pause"),
    node("pause", "interval", { interval: 4 }, "tell"),
    node("tell", "workflow-output", { workflow_output: "awake" }),
  );
  const asked = await start(asking);
  const address = await addressOf(asked);
  const sleeping = await start(slow);
  await until(async () => (await stateOf(sleeping, "pause")).status === "doing");

  await server.kill();
  await server.start();
  assert.equal((await owner.post("/v1/execution/result", { uid: sleeping })).status, "doing");
  const answered = new URL(new URL(address).pathname, server.url);
  assert.deepEqual(await call(answered, { method: "POST", body: "late" }), {});
  assert.equal((await call(answered, { method: "POST", body: "later" })).error.code, "requestError.repeatedOperation");
  assert.equal((await ended(asked)).output, "late");
  assert.equal((await ended(sleeping)).output, "awake");
  const { startAt, endAt } = await stateOf(sleeping, "pause");
  assert.ok(new Date(endAt) - new Date(startAt) >= 4000, `${startAt} to ${endAt}`);
});

test("a run without end holds up neither the end of the server nor its own", async () => {
  const uid = await start(
    workflow(
      "standard",
      node("start", "start-trigger", {}, "here"),
      node("here", "do-nothing", {}, "there"),
      node("there", "do-nothing", {}, "here"),
    ),
  );
  const turns = async () => (await stateOf(uid, "here")).output.length;
  const before = await until(turns);
  assert.equal(await server.end(), 0);
  await server.start();
  await until(async () => (await turns()) > before);
  assert.deepEqual(await owner.post("/v1/execution/stop", { uid }), {});
  assert.equal((await ended(uid)).status, "stop");
});

test("a stopped run stays stopped", async () => {
  const uid = await start(asking);
  const address = await addressOf(uid);
  assert.deepEqual(await owner.post("/v1/execution/stop", { uid }), {});
  assert.equal((await ended(uid)).status, "stop");
  assert.equal((await stateOf(uid, "ask")).status, "stop");
  assert.equal((await call(address)).error.code, "requestError.notReady");

  const done = await start(workflow("standard", node("start", "start-trigger")));
  await ended(done);
  assert.deepEqual(await owner.post("/v1/job/stop", { uid: done }), {});
  assert.equal((await ended(done)).status, "done");
});

test("a stop reaches the workflow for which the run waits, but none that it has only started", async () => {
  const child = await owner.post("/v1/workflow/create", { ...asking, name: "Child", enabled: true });
  const run = (instId, operation) => node(instId, "workflow-execute", { child_workflow_id: child.id, operation });
  const uid = await start(
    workflow(
      "standard",
      node("start", "start-trigger", {}, "fork"),
      node("fork", "parallel", {}, "sync", "async"),
      run("sync", "sync"),
      run("async", "async"),
    ),
  );
  const childOf = (instId) => until(async () => (await stateOf(uid, instId)).output[0]?.childExecutionUid);
  const [awaited, started] = [await childOf("sync"), await childOf("async")];
  await addressOf(awaited);
  await owner.post("/v1/execution/stop", { uid });
  assert.equal((await ended(awaited)).status, "stop");
  await call(await addressOf(started));
  assert.equal((await ended(started)).status, "done");
});

test("only members see a run, and readers only look at it", async () => {
  const uid = await start(asking);
  const ida = await colleague(server, owner, "ida");
  const asks = [
    ["/v1/execution/get", { uid }],
    ["/v1/execution/result", { uid }],
    ["/v1/execution/stop", { uid }],
  ];
  for (const [path, body] of asks) assert.equal((await ida.post(path, body)).error.code, "requestError.notExist", path);

  const { defaultProjectUuid: uuid } = await owner.post("/v1/user/info");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid });
  await ida.get(new URL(url).pathname);
  ida.headers.Project = uuid;
  assert.equal((await ida.post("/v1/execution/result", { uid })).status, "doing");
  assert.equal((await ida.post("/v1/execution/stop", { uid })).error.code, "permissionDenied");
  assert.equal((await ida.post("/v1/workflow/test", asking)).error.code, "permissionDenied");
  assert.equal((await owner.post("/v1/execution/get", { uid: "1" })).error.code, "requestError.notExist");
  await owner.post("/v1/execution/stop", { uid });
});

test("a document that can't run is refused in the caller's words", async () => {
  const { error } = await owner.post(
    "/v1/workflow/test",
    workflow("fast", node("start", "start-trigger"), node("x", "nonsense")),
  );
  assert.deepEqual(error, { code: "requestError.invalidParams", message: "[APP]:x[nonsense] is invalid" });
  assert.equal((await owner.post("/v1/workflow/test", "null")).error.message, "name field is required");
  assert.match((await owner.post("/v1/workflow/test", "{")).error.message, /^Invalid parameters: ./);
});
