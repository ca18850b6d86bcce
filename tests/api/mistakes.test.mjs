// Sends what no client should send: valid requests with random mistakes in every member, and documents that make little
// sense but run. The same ones every time; with QUENRIFT_TORTURE=long new ones, for MISTAKES_MINUTES or ten minutes.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, person } from "./people.mjs";
import { endOfRun } from "./trials.mjs";

const long = process.env.QUENRIFT_TORTURE === "long";
const minutes = long ? Number(process.env.MISTAKES_MINUTES ?? 10) : 0;
const quickRequests = 2500;
const callers = 6;
const seed = long ? (Math.random() * 2 ** 32) >>> 0 : 1;

let server;
let owner;
let stranger;
let project;

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  stranger = person(server);
  project = (await owner.post("/v1/user/info")).defaultProjectUuid;
});

after(async () => {
  await server?.stop();
});

function dice(state) {
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
  const below = (end) => Math.floor(next() * end);
  return { below, often: (share) => next() < share, one: (list) => list[below(list.length)] };
}

const node = (instId, template, parameters = {}, ...connections) => ({
  instId,
  name: `Node ${instId}`,
  template,
  positions: [0, 0],
  parameters,
  connections,
  errorHandler: { operation: "retry", retryCount: 1, retryInterval: 0 },
  loopHandler: {
    loopType: "for",
    maxIteration: 2,
    enableStopCond: true,
    stopCond: { type: "string", value1: "{{a.output.0}}", operation: "=", value2: "x" },
  },
});
const conditions = [{ type: "number", value1: "{{api.output.0.Body.n}}", operation: ">", value2: "5" }];

// One workflow of each kind of start, with most kinds of nodes behind it.
const documents = [
  [
    node("api", "sync-api", { method: "POST", module: "m", function: "f", login_verification: "None" }, "if"),
    node("if", "IF", { condition_list: conditions, relation: "and", true: "yes", false: "no" }, "yes", "no"),
    node("yes", "workflow-output", { workflow_output: "{{api.output.0.Body.n}}" }),
    node("no", "throw-exception", { name: "{{if.name}}", content: "{{now()}}" }),
  ],
  [
    node("clock", "crontab", { expr: "*/5 1-3 1,2 * *", allow_repeated: false }, "fork"),
    node("fork", "parallel", {}, "a", "b"),
    node("a", "de-duplicate", { data: "{{var.env.A1}}" }, "join"),
    node("b", "local-variable", { operation: "set", key: "count", value: "1" }, "join"),
    node("join", "aggregation-condition", { relation: "selected", prev_instid_list: ["a"] }, "call"),
    node("call", "workflow-execute", { child_workflow_id: "1", operation: "async", data: "{}" }),
  ],
  [
    node("agent", "mcp-trigger", { name: "Shop", type: "streamable_http", token: "t" }, "tool"),
    node(
      "tool",
      "mcp-tool",
      { name: "buy", desc: "Buys", input_schema: '{"properties":{"a":{"type":"string"}}}' },
      "out",
    ),
    node("out", "workflow-output", { workflow_output: "{{tool.output.0.params}}" }),
  ],
  [
    node("start", "start-trigger", { debug_data: "{}" }, "race"),
    node("race", "event-gateway", {}, "ask", "nap"),
    node("ask", "callback", {}, "loop"),
    node("nap", "interval", { interval: 0 }, "loop"),
    node("loop", "for-loop", { loop: 3 }, "break"),
    node("break", "break", { condition_list: conditions, relation: "or" }, "end"),
    node("end", "end-for-loop", {}, "stop"),
    node("stop", "stop"),
    node("alarm", "error-trigger", {}, "nothing"),
    node("nothing", "do-nothing"),
  ],
].map((apps, at) => ({
  workflowId: at,
  name: `Odd ${at}`,
  desc: "",
  engine: at % 2 ? "standard" : "fast",
  enabled: at < 3,
  inputSchema: "{}",
  stickyNotes: [{ id: "n", x: 1, y: 2, width: 3, height: 4, content: "", color: "", fontSize: 5 }],
  apps,
}));

const saving = ["workflow/create", "workflow/modify", "workflow/test"];

const page = { keyword: "a", limit: 3, offset: 1 };
const days = { workflowId: 1, startAt: "2026-01-01", endAt: "2026-02-01", dateRange: "7" };
const run = { uid: "1", engine: "standard" };
const requests = {
  "workflow/create": documents,
  "workflow/modify": documents,
  "workflow/test": documents,
  "workflow/import_examples": documents,
  "workflow/get": [{ id: 1 }],
  "workflow/run": [{ id: 1 }, { id: 1, data: '{"n":7}' }],
  "workflow/enabled": [{ id: 1 }],
  "workflow/delete": [{ ids: [1, 2] }],
  "workflow/publish": [{ id: 1, lang: "en" }],
  "workflow/list": [
    {
      ...page,
      enabled: 1,
      beginTime: "2026-01-01 00:00:00",
      endTime: "2036-01-01",
      triggerApps: ["crontab"],
      engine: "fast",
    },
  ],
  "workflow/total_list": [{ triggerApps: ["crontab"], engine: "fast" }],
  "workflow/api_list": [{ ...page, name: "o", module: "m", function: "f", status: "true" }],
  "workflow/cron_list": [{ ...page, name: "o", status: "true" }],
  "workflow/socket_list": [{ ...page, name: "o", host: "1", port: "7" }],
  "workflow/version/list": [{ ...page, workflowId: 1 }],
  "workflow/version/get": [{ workflowId: 1, version: 1 }],
  "workflow/version/rollback": [{ workflowId: 1, version: 1 }],
  "workflow/variable_list": [{ workflowId: 1 }],
  "workflow/run_overview": [{ trendRange: "7d" }],
  "workflow/daily_exec_count": [days],
  "workflow/daily_total_exec_count": [days],
  "workflow/running_appinst_count": [{ workflowId: 1, nodeId: "a" }],
  "workflow/appinst_status_info": [{ workflowId: 1, nodeId: "a" }],
  "workflow/appinst_cost_info": [{ workflowId: 1 }],
  "env_variable/create": [{ key: "A1", value: "1", type: "number" }],
  "env_variable/modify": [{ key: "A1", value: "2" }],
  "env_variable/list": [page],
  "env_variable/delete": [{ keys: ["A1"] }],
  "local_variable/create": [{ workflowId: 1, key: "count", value: "1", type: "number" }],
  "local_variable/list": [{ workflowId: 1 }, { workflowId: 1, executionUid: "1" }],
  "local_variable/delete": [{ workflowId: 1, keys: ["count"] }],
  "execution/list": [
    { ...page, workflowId: 1, status: ["done"], startAt: "2026-01-01 00:00:00", endAt: "2036-01-01 00:00:00" },
  ],
  "execution/fast_list": [{ ...page, workflowId: 1, status: ["done"] }],
  "execution/get": [{ ...run, latest: true }],
  "execution/input": [{ ...run, instId: "a" }],
  "execution/output": [{ ...run, instId: "a", pass: 0 }],
  "execution/result": [run],
  "execution/stop": [run],
  "execution/retry": [{ ...run, key: "a" }],
  "execution/repetition": [run],
  "execution/pause": [run],
  "execution/resume": [run],
  "agent/scheduled-tasks/preview": [
    { scheduleType: "monthly", dayTime: "09:30", monthDays: [1, 31, -1], weekdays: [1], startAt: "2030-01-01 08:00" },
    { scheduleType: "interval", intervalSeconds: 90, endAt: "2036-01-01T00:00:00Z" },
    { scheduleType: "once", runAt: "2036-01-01 00:00:00" },
  ],
  "user/set_log_config": [{ days: "30", enabled: true }],
};

// What outside callers send, each with its own kind of answer.
const mcpCall = { jsonrpc: "2.0", id: 1, method: "tools/call", params: { name: "buy", arguments: { a: "x" } } };
const doors = {
  "api/$P/m/f": [{ n: 7 }],
  "workflow/mcp/$T": [mcpCall, { jsonrpc: "2.0", id: "1", method: "initialize", params: { protocolVersion: "1" } }],
  "webhook/callback/20260100000000000000000000000000": [{ a: 1 }],
};
const queries = [
  "workflow/statistic/$",
  "workflow/execution_relation?execution_uid=$",
  "webhook/callback/$",
  "agent/$",
];

const oddNumbers = [0, -1, 1, 2, 3, 1.5, 1e308, -1e-320, 2 ** 31, 2 ** 53 + 2, -(2 ** 63)];
const oddTexts = [
  ..."/ . \0 ' % _ 0 \\".split(" "),
  "",
  "../../etc/passwd",
  "%s%n%d",
  "' or 1=1 --",
  "{{",
  "}}{{a.output.0}}",
  "{{api.output.99999999999999999999.x}}",
  "{{a.output.-1}}{{clock}}",
  "{{now()}}{{node_id()}}{{nothing()}}",
  "{{var.local.count}}{{var.env.A1}}",
  '{"properties":{"a":1},"required":[2]}',
  "\ud800",
  "\u202e😀ß",
  "9223372036854775808",
  "* * * * *",
  "0-59/99999999999 * * * *",
  "9999-12-31 23:59:59",
  "0000-00-00",
  "sync-api",
  "interval",
  "workflow-execute",
  "a",
  "start",
  "long ".repeat(5000),
];
const deep = (depth) => "[".repeat(depth) + "]".repeat(depth);

// A value with another one somewhere inside it, mostly from the same request.
function withMistake(value, random) {
  const places = [];
  const collect = (inside) => {
    if (typeof inside !== "object" || inside === null) return;
    for (const key of Object.keys(inside)) {
      places.push([inside, key]);
      collect(inside[key]);
    }
  };
  const copy = structuredClone(value);
  collect(copy);
  for (let count = random.one([0, 1, 1, 1, 2, 5]); count > 0 && places.length > 0; --count) {
    const [parent, key] = random.one(places);
    const kind = random.below(8);
    if (kind === 0) delete parent[key];
    else if (kind === 1) parent[key] = random.one([null, true, false, [], {}, [[]], [null], { a: null }]);
    else if (kind === 2) parent[key] = random.one(oddNumbers);
    else if (kind <= 4) parent[key] = random.one(oddTexts);
    else if (kind === 5) parent[key] = structuredClone(random.one(places)).reduce((inside, at) => inside?.[at] ?? null);
    else if (kind === 6 && Array.isArray(parent)) parent.push(structuredClone(parent[key] ?? null));
    else if (typeof parent[key] === "string") parent[key] = parent[key].slice(random.below(3)) + random.one(oddTexts);
    else parent[key] = [parent[key], parent[key]];
  }
  return copy;
}

function brokenText(text, random) {
  const at = random.below(text.length + 1);
  const kind = random.below(5);
  if (kind === 0) return text.slice(0, at);
  if (kind === 1)
    return text.slice(0, at) + random.one(["\0", "{", "]", ",", '"', "\\u12", "1e999", "-"]) + text.slice(at);
  if (kind === 2)
    return random.one(["", "null", "0", '"text"', "[]", "[{}]", "{}{}", "\ufeff{}", deep(30), deep(100_000)]);
  if (kind === 3) return text.replace(/:("[^"]*"|\d+)/, `:${deep(random.one([2, 31, 33, 5000]))}`);
  return text.replace(/\d+/, "9".repeat(random.one([19, 20, 400])));
}

const knownCodes =
  /^(requestError\.(invalidParams|illegalParams|notExist|workflowNotEnabled|notReady|repeatedOperation)|permissionDenied|internalError)$/;

async function send(who, method, path, body) {
  const begin = Date.now();
  const request = `${method} ${path} ${String(body).slice(0, 3000)}`;
  const answer = await who.send(method, path, body).catch((error) => {
    const { exitCode, signalCode } = server.process;
    throw new Error(`${request}\n=> ${error}, server: ${exitCode ?? signalCode}\n${server.output.slice(-10_000)}`);
  });
  const told = `${request}\n=> ${answer.status} ${answer.body.slice(0, 500)}`;
  assert.ok(Date.now() - begin < 15_000, `too slow: ${told}`);
  assert.ok([200, 400, 404, 410, 422, 503].includes(answer.status), told);
  return { text: answer.body, told };
}

// The only routes that don't say what was wrong with a request.
const silent = ["workflow/running_appinst_count", "execution/pause", "execution/resume"];

async function ask(path, body) {
  const { text, told } = await send(owner, "POST", `/v1/${path}`, body);
  const { response } = JSON.parse(text);
  assert.equal(typeof response, "object", told);
  if (!response.error?.code) return response; // one list has a number of this name
  assert.match(response.error.code, knownCodes, told);
  if (!silent.includes(path)) assert.notEqual(response.error.message, "internalError", told);
  return {};
}

async function tryOnce(random, known) {
  const kind = random.below(20);
  if (kind === 0) {
    const part = encodeURIComponent(
      random
        .one([...oddTexts, ...oddNumbers])
        .toString()
        .toWellFormed()
        .slice(0, 500),
    );
    const path = random.one(queries).replace("$", part);
    return send(owner, "GET", `/v1/${path}`, "");
  }
  const family = kind <= 3 ? doors : requests;
  const path = kind > 11 ? random.one(saving) : random.one(Object.keys(family));
  let body = withMistake(random.one(family[path]), random);
  // Ids that exist lead deeper.
  for (const key of ["id", "workflowId"]) if (key in body && random.often(0.7)) body[key] = random.one(known.ids);
  if ("uid" in body && random.often(0.7)) body.uid = random.one(known.uids);
  if ("executionUid" in body && random.often(0.7)) body.executionUid = random.one(known.uids);
  let text = JSON.stringify(body);
  if (random.often(0.1)) text = brokenText(text, random);
  if (family === doors) {
    const place = path.replace("$P", project).replace("$T", random.one(known.tokens));
    return send(stranger, "POST", `/v1/${place}`, text);
  }

  const { id, uid, triggerUrl } = await ask(path, text);
  if (id) known.ids.push(id);
  if (uid) known.uids.push(uid);
  if (triggerUrl?.includes("/mcp/")) known.tokens.push(triggerUrl.split("/").pop());
  // Some of these runs never end by themselves.
  if (uid && random.often(0.8)) await ask("execution/stop", JSON.stringify({ uid }));
  if (known.ids.length > 30) await ask("workflow/delete", JSON.stringify({ ids: known.ids.splice(0, 25) }));
}

test(
  "no mistake in a request harms the server, and each gets its answer",
  { timeout: (minutes + 3) * 60_000 },
  async () => {
    if (long) console.error(`seed ${seed}`);
    const end = Date.now() + minutes * 60_000;
    let left = quickRequests;
    await Promise.all(
      Array.from({ length: callers }, async (_, caller) => {
        const random = dice(seed + caller);
        const known = { ids: [1], uids: ["1"], tokens: ["x"] };
        while (long ? Date.now() < end : left-- > 0) await tryOnce(random, known);
      }),
    );
    assert.equal((await owner.post("/v1/user/info")).defaultProjectUuid, project);
    assert.equal(await server.end(), 0, server.output.slice(-10_000));
    assert.doesNotMatch(server.output, /unknown exception|runtime error|Sanitizer/);
    await server.start();
  },
);

// Documents that once took all memory.
const cycle = (...apps) => ({ ...documents[3], apps: [node("start", "start-trigger", {}, "a"), ...apps] });
const found = {
  "a million steps": { ...cycle(node("a", "do-nothing", {}, "b"), node("b", "do-nothing", {}, "a")), engine: "fast" },
  "longer than 32 MB": cycle(
    node("a", "local-variable", { operation: "set", key: "text", value: "x{{var.local.text}}{{var.local.text}}" }, "b"),
    node("b", "do-nothing", {}, "a"),
  ),
};

for (const [reason, document] of Object.entries(found))
  test(`a run that would never end ends by itself after ${reason}`, async () => {
    for (const app of document.apps) app.errorHandler = app.loopHandler = undefined;
    const { id } = await owner.post("/v1/workflow/create", { ...document, workflowId: 0, enabled: true });
    await owner.post("/v1/local_variable/create", { workflowId: id, key: "text", type: "string", value: "" });
    const { uid } = await owner.post("/v1/workflow/run", { id, data: "" });
    assert.equal((await endOfRun(owner, uid)).status, "error");
    const { apps } = await owner.post("/v1/execution/get", { uid });
    assert.ok(apps.some((app) => app.runtime.error.includes(reason)));
  });
