import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey } from "../agents/chats.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, person, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";

let models;
let server;
let owner;
let project;
const stranger = () => person(server);

before(async () => {
  models = await startModels();
  server = await startServer({ settings: models.settings });
  owner = await administrator(server);
  project = (await owner.post("/v1/user/info")).defaultProjectUuid;
});

after(async () => {
  await server?.stop();
  models?.stop();
});

// A workflow behind the address /v1/api/PROJECT/shop/FUNCTION whose answer is `output`.
const api = (settings, output = "{{api.output.0.Body}}", more = {}) => ({
  name: "Shop",
  desc: "",
  engine: "fast",
  enabled: true,
  ...more,
  apps: [
    {
      instId: "api",
      name: "Receive",
      template: "sync-api",
      positions: [0, 0],
      connections: ["tell"],
      ...more.start,
      parameters: { method: "POST", module: "shop", login_verification: "None", ...settings },
    },
    ...(more.between ?? []),
    {
      instId: "tell",
      name: "Answer",
      template: "workflow-output",
      positions: [0, 0],
      connections: [],
      parameters: { workflow_output: output },
    },
  ],
});

async function publish(document) {
  const { id, triggerUrl, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return { id, path: new URL(triggerUrl).pathname };
}

const refusal = ({ body }) => {
  const { code, message } = JSON.parse(body).response.error;
  return `${code}: ${message}`;
};

test("a body whose values no node could read is refused", async () => {
  const { path } = await publish(api({ function: "deep" }, "{{api.output.0.Body.a}}"));
  const nested = (levels) => `{"a": 1, "b": ${"[".repeat(levels)}${"]".repeat(levels)}}`;
  assert.equal((await stranger().send("POST", path, nested(440))).body, "1");
  for (const [body, told] of [
    [nested(460), /nested too deeply/],
    ['{"a": 1, "b": 1e400}', /too large/],
  ])
    assert.match(refusal(await stranger().send("POST", path, body)), told);
});

test("pages of other origins call what is published, those on HTTPS without a cookie, and nothing else", async () => {
  const { path } = await publish(api({ function: "from_pages" }));
  const ask = async (origin, path) => {
    const headers = {
      Origin: origin,
      "Access-Control-Request-Method": "POST",
      "Access-Control-Request-Headers": "token",
    };
    const preflight = (await stranger().send("OPTIONS", path, "", headers)).headers;
    const call = (await stranger().send("POST", path, "{}", { Origin: origin })).headers;
    assert.equal(preflight["access-control-allow-origin"], call["access-control-allow-origin"]);
    const named = preflight["access-control-allow-headers"]?.includes(",Token,") ?? false;
    return [preflight["access-control-allow-origin"], preflight["access-control-allow-credentials"], named];
  };
  assert.deepEqual(await ask("https://shop.example", path), ["https://shop.example", undefined, true]);
  assert.deepEqual(await ask("http://shop.example", path), ["http://shop.example", "true", true]);
  assert.deepEqual(await ask("https://shop.example", "/v1/workflow/list"), [undefined, undefined, false]);
  assert.deepEqual(await ask("http://shop.example", "/v1/workflow/list"), ["http://shop.example", "true", false]);
});

for (const engine of ["fast", "standard"])
  test(`a stranger calls a workflow on "${engine}" and gets its output as it is`, async () => {
    const { path } = await publish(api({ function: engine }, undefined, { engine }));
    assert.equal(path, `/v1/api/${project}/shop/${engine}`);
    const answer = await stranger().send("POST", path, '{"b":9007199254740993,"a":"<1>","b":9007199254740995}');
    assert.equal(answer.status, 200);
    assert.equal(answer.headers["content-type"], "application/json; charset=utf-8");
    assert.equal(answer.body, '{"a":"<1>","b":9007199254740995}');
  });

for (const engine of ["fast", "standard"])
  test(`a run on "${engine}" that fails without an output tells its caller so, but not why`, async () => {
    const parameters = { name: "SoldOut", content: "no tea left" };
    const between = [
      { instId: "fail", name: "Fail", template: "throw-exception", positions: [0, 0], connections: [], parameters },
    ];
    const early = api({ function: `early-${engine}` }, "", {
      name: "Sold out",
      engine,
      between,
      start: { connections: ["fail"] },
    });
    const answer = await stranger().send("POST", (await publish(early)).path, "1");
    assert.match(refusal(answer), /^internalError: execution \w+ failed$/);
    assert.equal(answer.status, 422);

    const late = api({ function: `late-${engine}` }, "tea", { engine, between });
    late.apps.at(-1).connections = ["fail"];
    const { status, body } = await stranger().send("POST", (await publish(late)).path, "1");
    assert.deepEqual([status, body], [200, "tea"]);
  });

test("a caller hears when somebody has stopped the run", async () => {
  const work = { instId: "work", name: "Work", template: "shell-script", positions: [0, 0], connections: [] };
  const between = [{ ...work, parameters: { code: "sleep 9", type: "cmd", timeout: 20 } }];
  const { id, path } = await publish(
    api({ function: "halted" }, "", { engine: "standard", between, start: { connections: ["work"] } }),
  );
  const answer = stranger().send("POST", path, "1");
  let run;
  for (let tries = 0; run?.status !== "doing"; ++tries) {
    assert.ok(tries < 500);
    await pause(10);
    [run] = (await owner.post("/v1/execution/list", { workflowId: id })).list;
  }
  await owner.post("/v1/execution/stop", { uid: run.uid });
  assert.match(refusal(await answer), /^internalError: execution \w+ failed$/);
});

test("the workflow learns how it was called", async () => {
  const { path } = await publish(api({ function: "läden", method: "get" }, "{{api.output.0}}"));
  const { body } = await stranger().send("GET", `${path}?city=K%C3%B6ln`);
  const { URL: url, Body, RemoteAddr } = JSON.parse(body);
  assert.deepEqual([url.Path, url.RawQuery, Body], [decodeURI(path), "city=K%C3%B6ln", null]);
  assert.match(RemoteAddr, /^127\.0\.0\.\d+:\d+$/);
});

test("only those get through whom the workflow admits", async () => {
  const token = { login_verification: "Token", header_token: "t-1" };
  const password = { login_verification: "Password", header_user: "ann", header_password: "p-1" };
  const { path: byToken } = await publish(api({ function: "token", ...token }));
  const { path: byPassword } = await publish(api({ function: "password", ...password }));
  const { path: byAddress } = await publish(api({ function: "address", whitelist_ips: "127.0.0.250;10.0.0.1" }));
  const { path: off } = await publish(api({ function: "off" }, undefined, { enabled: false }));
  const somebody = stranger();
  const cases = [
    [byToken, {}, "requestError.invalidParams: Token is required"],
    [byToken, { Token: "t-2" }, "requestError.invalidParams: Invalid Token"],
    [byToken, { Token: "t-2", Lang: "de" }, "requestError.invalidParams: Ungültiges Token"],
    [byToken, { Token: "t-1" }],
    [byPassword, { User: "ann" }, "requestError.invalidParams: User/Password is required"],
    [byPassword, { User: "ann", Password: "p-2" }, "requestError.invalidParams: Invalid User/Password"],
    [byPassword, { User: "bob", Password: "p-1" }, "requestError.invalidParams: Invalid User/Password"],
    [byPassword, { User: "ann", Password: "p-1" }],
    [byAddress, { "X-Real-Ip": "10.0.0.1" }, `permissionDenied: ${somebody.address} not in whitelist`],
    [off, {}, "requestError.workflowNotEnabled: requestError.workflowNotEnabled"],
    [`${byToken}s`, {}, "requestError.notExist: requestError.notExist"],
  ];
  for (const [path, headers, refused] of cases) {
    const answer = await somebody.send("POST", path, "1", headers);
    if (refused) assert.equal(refusal(answer), refused);
    else assert.equal(answer.body, "1");
  }
  assert.match(refusal(await somebody.send("POST", byToken, "", { Token: "t-1" })), /^internalError: /);
  assert.match(refusal(await somebody.send("POST", byToken, "")), /Token is required/);
  assert.equal(
    refusal(await somebody.send("GET", byToken)),
    "requestError.notExist: This address takes POST requests only.",
  );

  const guest = stranger();
  guest.address = "127.0.0.250";
  assert.equal((await guest.send("POST", byAddress, "1")).body, "1");
});

test("what a workflow hasn't taken isn't answered as if it had", async () => {
  const token = { login_verification: "Token", header_token: "t" };
  for (const [name, settings, more, code, status] of [
    ["off", {}, { enabled: false }, "requestError.workflowNotEnabled", 503],
    ["gone", {}, {}, "requestError.notExist", 404],
    ["closed", token, {}, "requestError.invalidParams", 400],
    ["unread", {}, {}, "internalError", 400],
  ])
    for (const template of ["async-api", "sync-api"]) {
      const document = api({ function: `${name}-${template}`, ...settings }, undefined, {
        start: { template },
        ...more,
      });
      const { id, path } = await publish(document);
      if (name === "gone") await owner.post("/v1/workflow/delete", { ids: [id] });
      const answer = await stranger().send("POST", path, name === "unread" ? "{" : "1");
      assert.deepEqual([refusal(answer).split(":")[0], answer.status], [code, status], `${name} ${template}`);
    }
});

test("a stored verification that saving would refuse admits nobody", async () => {
  for (const word of ["token", "Bearer", ""]) {
    const { id, path } = await publish(api({ function: `old${word}`, login_verification: "Token", header_token: "t" }));
    query(server, `update api set login_verification='${word}' where workflow_id=${id}`);
    assert.match(refusal(await stranger().send("POST", path, "1")), /^permissionDenied: login_verification must be/);
  }
});

test("the address that saving and the list give out answers, whatever the function's name holds", async () => {
  for (const name of ["a?b", "a#b", "a%2Fb", "100%", "a b"]) {
    const { id, triggerUrl } = await owner.post("/v1/workflow/create", api({ function: name }));
    assert.equal((await stranger().send("POST", new URL(triggerUrl).pathname, "1")).body, "1", name);
    assert.doesNotMatch(triggerUrl, / /);
    const { list } = await owner.post("/v1/workflow/api_list", { limit: 100 });
    assert.equal(list.find((one) => one.workflowId === id).url, triggerUrl);
  }
});

test("whoever calls without waiting gets the run's number", async () => {
  const { path } = await publish(
    api({ function: "later" }, "done", { engine: "standard", start: { template: "async-api" } }),
  );
  const { uid } = await stranger().post(path, {}, { "X-Source-Execution-Uid": "7", "X-Source-Node-Id": "n" });
  assert.equal((await endOfRun(owner, uid)).status, "done");
  assert.equal(query(server, `select p_uid, p_node_id, workflow_output from execution where uid='${uid}'`), "7|n|done");
});

test("workflows that call each other by their addresses don't wait for each other's places", async () => {
  const script = {
    instId: "work",
    name: "Work",
    template: "shell-script",
    positions: [0, 0],
    connections: ["tell"],
    parameters: { code: "printf worked" },
  };
  const more = { engine: "standard", start: { connections: ["work"] } };
  const inner = await publish(api({ function: "inner" }, "{{work.output.0}}", { ...more, between: [script] }));
  const request = { url: server.url + inner.path, method: "POST", body: "{}", timeout: 9 };
  const call = { ...script, template: "api-request", parameters: request };
  const outer = await publish(api({ function: "outer" }, "{{work.output.0.code}}", { ...more, between: [call] }));
  const crowd = stranger();
  const answers = await Promise.all(Array.from({ length: 60 }, () => crowd.send("POST", outer.path, "{}")));
  assert.deepEqual([...new Set(answers.map(({ body }) => body))], ["200"]);
});

test("nobody waits longer than ten seconds, and the run is stopped", async () => {
  const between = [
    {
      instId: "wait",
      name: "Wait",
      template: "interval",
      positions: [0, 0],
      connections: ["tell"],
      parameters: { interval: 60 },
    },
  ];
  const more = { engine: "standard", between, start: { connections: ["wait"] } };
  const { path } = await publish(api({ function: "slow" }, "late", more));
  const begin = Date.now();
  const crowd = stranger();
  const callers = Array.from({ length: 300 }, () => crowd.send("POST", path, "{}"));
  await pause(1000);
  const quick = Date.now();
  await owner.post("/v1/user/info");
  assert.ok(Date.now() - quick < 1000, "others are served meanwhile");

  const answers = await Promise.all(callers);
  const seconds = (Date.now() - begin) / 1000;
  assert.ok(seconds > 9.9 && seconds < 14, `${seconds} s`);
  for (const { status, body } of answers) {
    assert.equal(status, 422);
    const { uid, ...rest } = JSON.parse(body).response;
    assert.deepEqual(rest, { data: {}, code: -1, msg: "execute timeout(more than 10s)" });
    assert.ok(uid);
  }
  const open =
    "select count(*) from execution where status<>'stop' and name='Shop' and workflow_output='' and p_uid=''";
  for (let tries = 0; query(server, open) !== "0"; ++tries) {
    assert.ok(tries < 100, "they were stopped");
    await pause(50);
  }
});

test("after ten seconds a caller gets the answer that is there, a model has more time, and all work is done", async () => {
  const cred = await addKey(owner, models);
  models.answer = async () => {
    await pause(12_000);
    return { text: "Blue." };
  };
  const ask = node("ask", "llm", { cred, model: "auto", input: "Which colour has the sky?" }, "tell");
  const tell = node("tell", "workflow-output", { workflow_output: "{{ask.output.0.content}}" });
  const child = await owner.post("/v1/workflow/create", {
    name: "Child",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [node("start", "start-trigger", {}, "ask"), ask, tell],
  });
  const call = node("call", "workflow-execute", { child_workflow_id: child.id, operation: "sync", data: "" }, "tell");
  const work = node("work", "shell-script", { code: "sleep 11; echo worked", type: "cmd", timeout: 20 });
  const answering = (engine) => {
    const document = api({ function: `answering-${engine}` }, "tea", { engine, storeInDb: true, between: [work] });
    document.apps.at(-1).connections = ["work"];
    return document;
  };
  const slow = (name, between, output) =>
    api({ function: name }, output, {
      engine: "standard",
      between: [between],
      start: { connections: [between.instId] },
    });
  const begin = Date.now();
  const told = [
    [answering("fast"), "tea", 10],
    [answering("standard"), "tea", 10],
    [slow("asking", ask, "{{ask.output.0.content}}"), "Blue.", 12],
    [slow("calling", call, "{{call.output.0.childOutput}}"), "Blue.", 12],
  ].map(async ([document, answer, seconds]) => {
    const { id, path } = await publish(document);
    const byHand = owner.post("/v1/workflow/run", { id, data: "1" });
    const { status, body } = await stranger().send("POST", path, "1");
    const waited = (Date.now() - begin) / 1000;
    assert.deepEqual([status, body, (await byHand).body], [200, answer, answer], path);
    assert.ok(waited > seconds - 0.1 && waited < seconds + 4, `${path}: ${waited} s`);
    const statuses = async () =>
      (await owner.post("/v1/execution/list", { workflowId: id })).list.map((run) => run.status).join();
    await until(async () => (await statuses()) === "done,done", `${path} doesn't do all of its work`);
  });
  await Promise.all(told);
});

test("old token addresses start nothing", async () => {
  const somebody = stranger();
  assert.equal(
    refusal(await somebody.send("POST", "/v1/webhook/async-api/x", "{}")),
    "requestError.invalidParams: Invalid parameters",
  );
  assert.equal((await somebody.send("POST", "/v1/webhook/sync-api/x", "{}")).body, "");
});

test("whoever waits for a run that outlasts the server hears what becomes of it", async () => {
  const wait = (template, parameters) => ({
    between: [{ instId: "wait", name: "Wait", template, positions: [0, 0], connections: ["tell"], parameters }],
    start: { connections: ["wait"] },
  });
  const longer = { engine: "standard", ...wait("interval", { interval: 6 }) };
  const standard = await publish(api({ function: "outlasting" }, "sold", longer));
  const fast = await publish(api({ function: "cut" }, "sold", wait("shell-script", { code: "sleep 9" })));
  const answers = [
    stranger().send("POST", standard.path, "1"),
    owner.send("POST", "/v1/workflow/run", { id: standard.id, data: "{}" }),
    stranger().send("POST", fast.path, "1"),
  ];
  await pause(1000);
  await server.end();
  const heard = await Promise.all(answers);
  assert.deepEqual(
    heard.map(({ status }) => status),
    [422, 200, 422],
  );
  const told = heard.map(({ body }) => body.match(/[^"]*execution \d+[^"\\]*/)?.[0] ?? body);
  assert.match(told.pop(), /^execution \d+ has ended with its server, before it was done$/);
  await server.start();
  for (const text of told) {
    const uid = text.match(/^the server is ending: execution (\d+) will go on, so look later how it has ended$/)?.[1];
    assert.equal((await endOfRun(owner, uid)).output, "sold", text);
  }
});
