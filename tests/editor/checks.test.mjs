// The editor's check knows which drawings can't do what they show, and deleting a node makes none.
import assert from "node:assert/strict";
import { createRequire } from "node:module";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { quickly } from "./modules.mjs";

const web = fileURLToPath(new URL("../../web/", import.meta.url));
let vite;

before(async () => {
  const { createServer } = createRequire(web)("vite");
  const server = { middlewareMode: true, watch: null };
  vite = await createServer({ root: web, server, appType: "custom", optimizeDeps: { noDiscovery: true } });
});
after(() => vite.close());

const kinds = {
  code: "script-task",
  begin: "start-trigger",
  fork: "parallel",
  race: "event-gateway",
  check: "IF",
  join: "aggregation-condition",
  known: "de-duplicate",
  end: "end-for-loop",
  api: "sync-api",
  mcp: "mcp-trigger",
  form: "form-trigger",
  customer: "weixin-kefu-trigger",
  agent: "quenrift-agent",
  card: "agent-app",
  reply: "send-weixin-kefu-message",
  telegram: "telegram-bot-trigger",
  clock: "crontab",
  feed: "rss-trigger",
  message: "send-telegram-bot-msg",
  approve: "approval",
  form: "form-trigger",
  pause: "interval",
  raise: "throw-exception",
  aibot: "send-wecom-aibot-msg",
  output: "workflow-output",
  call: "workflow-execute",
  request: "api-request",
};

// Of "fork > a b" each node is named after its kind, or does nothing. "check ? a : b" leads to one of two, "a ! b" to b on
// a failure. "-" stands for nowhere.
function draw(text, settings = {}) {
  const nodes = new Map();
  const find = (name) => {
    const template = kinds[name.replace(/\d+/, "")] ?? "do-nothing";
    const parameters = { ...(template === kinds.join && { relation: "all" }), ...settings[name] };
    const node = { instId: name, name, template, connections: [], parameters, errorHandler: { operation: "" } };
    return nodes.get(name) ?? nodes.set(name, node).get(name);
  };
  for (const line of text.split(", ")) {
    const [from, way, ...names] = line.split(" ");
    const to = names.filter((name) => name !== ":").map((name) => (name === "-" ? "" : find(name).instId));
    const node = find(from);
    if (way === "!") Object.assign(node, { errorHandler: { operation: "catch" } }).parameters.exception_branch = to[0];
    else node.connections.push(...to.filter(Boolean));
    if (way === "?") Object.assign(node.parameters, { true: to[0], false: to[1] });
  }
  return { apps: [...nodes.values()] };
}

test("a join that waits for selected nodes of which a run takes only one is found", async () => {
  const { closedJoins } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const cases = [
    ["begin > check, check ? a : b, a > join, b > join", { join: "check" }],
    ["begin > check, check ? a : join, a > join", { join: "check" }],
    ["begin > a, a > b, a ! c, b > join, c > join", { join: "a" }],
    ["begin > race, race > a b, a > join, b > join", { join: "race" }],
    ["begin > check, check ? a : check2, check2 ? b : -, a > join, b > join", { join: "check" }],
    ["begin > fork, fork > a check, check ? b : c, a > join, b > join, c > join", { join: "check" }],
    ["begin > fork, fork > a check, check ? b : c, b > join1, c > join1, a > join, join1 > join", { join1: "check" }],

    ["begin > check, check ? a : b, a > join, b > join", {}, { relation: "all" }],
    ["begin > check, check ? a : b, a > join, b > join", {}, { relation: "any" }],
    ["begin > fork, fork > a b, a > join, b > join", {}],
    // Both have to agree, or nothing more is to happen.
    ["begin > fork, fork > check1 check2, check1 ? join : -, check2 ? join : c", {}],
    ["begin > fork, fork > a check, check ? b : c, b > d, c > d, a > join, d > join", {}],
    ["begin > check, check ? fork1 : fork2, fork1 > a b, fork2 > a b, a > join, b > join", {}],
    ["begin > a, a > check, check ? b : a, b > fork, fork > c d, c > join, d > join", {}],
  ];
  for (const [drawing, expected, settings] of cases) {
    const { apps } = draw(drawing);
    const selected = { relation: "selected", prev_instid_list: apps.map(({ instId }) => instId) };
    for (const join of apps.filter(({ template }) => template === kinds.join))
      Object.assign(join.parameters, selected, settings);
    const found = [...closedJoins({ apps })].map(([join, decision]) => [join, decision.name]);
    assert.deepEqual(Object.fromEntries(found), expected, drawing);
  }
});

test("a branch that ends on its way to a join is found, unless all have to agree", async () => {
  const { endedBranches } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const cases = [
    ["begin > fork, fork > a check, check ? join : -, a > join", { check: "join" }],
    ["begin > fork, fork > a check, check ? b : c, c > d, a > join, b > join", { d: "join" }],
    ["begin > fork, fork > a b, b > join, b ! c, a > join", { c: "join" }],
    ["begin > fork, fork > a b, b > join, b ! -, a > join", { b: "join" }],
    [
      "begin > fork, fork > c fork2, fork2 > a check, check ? join2 : d, a > join2, join2 > join, c > join",
      { d: "join2" },
    ],
    [
      "begin > next, next > check1, check1 ? fork : end, fork > a check, check ? join : b, a > join, join > next",
      { b: "join" },
    ],

    ["begin > fork, fork > check1 check2, check1 ? join : -, check2 ? join : c", {}],
    [
      "begin > fork, fork > a1 fork2, fork2 > check1 check2, check1 ? join2 : b, check2 ? join2 : c, join2 > join, a1 > join",
      {},
    ],
    ["begin > fork, fork > a approve, approve ? join : b, a > join", {}],
    ["begin > fork, fork > a check, check ? join : -, a > join", {}, { join: { relation: "any" } }],
    // These are ends that somebody has drawn as such.
    ["begin > fork, fork > a check, check ? join : raise, a > join", {}],
    ["begin > fork, fork > a check, check ? join : output, a > join", {}],
    ["begin > check1, check1 ? fork : no, fork > a check2, check2 ? join : no, a > join", {}],
    [
      "begin > next, next > check1, check1 ? fork : end, fork > a check, check ? join : next, a > join, join > next",
      {},
    ],
    // What ends beside the branches closes nothing.
    ["begin > fork, fork > a b c, a > join, b > join", {}],
  ];
  for (const [drawing, expected, settings] of cases) {
    const found = [...endedBranches(draw(drawing, settings))].map(([id, join]) => [id, join.name]);
    assert.deepEqual(Object.fromEntries(found), expected, drawing);
  }
});

test("parallel branches that meet without a join are found where values of several are read", async () => {
  const { earlyMeetings } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const both = { code: { language: "shell", code: "echo {{a.output.0}} {{b.output.0.price}}" } };
  const cases = [
    ["begin > fork, fork > a b, a > code, b > code", { code: "fork" }],
    ["begin > fork, fork > a b, a > c, b > c, c > code", { c: "fork" }],
    ["begin > fork, fork > a check, check ? b : -, a > code, b > code", { code: "fork" }],
    ["begin > fork, fork > a fork2, fork2 > b c, b > join, c > join, join > code, a > code", { code: "fork" }],
    ["begin > fork, fork > a b, a > join, b > join, join > code", { join: "fork" }, "any"],

    ["begin > fork, fork > a b, a > join, b > join, join > code", {}],
    ["begin > check, check ? a : b, a > code, b > code", {}],
    ["begin > race, race > a b, a > code, b > code", {}],
    // All that is read comes from one branch, or from before them.
    ["begin > fork, fork > a c, a > b, b > code, c > code", {}],
    ["begin > a, a > fork, fork > b c, b > code, c > code", {}],
    ["begin > a, a > b, b > fork, fork > c d, c > code, d > code", {}],
  ];
  for (const [drawing, expected, relation = "all"] of cases) {
    const found = [...earlyMeetings(draw(drawing, { ...both, join: { relation } }))].map(([id, fork]) => [
      id,
      fork.name,
    ]);
    assert.deepEqual(Object.fromEntries(found), expected, drawing);
  }
});

test("parallel branches that meet in a loop are found, unless they are joined", async () => {
  const { meetingsInLoops } = await vite.ssrLoadModule("/src/workflow/checks/flow.ts");
  const cases = [
    ["begin > next, next > check, check ? fork : end, fork > a b, a > next, b > next", { fork: "next, multiplied" }],
    ["begin > next, next > check, check ? fork : end, fork > a b, a > c, b > c, c > next", { fork: "c, multiplied" }],
    ["begin > next, next > check, check ? fork : end, fork > a b, a > c, b > c, c > join, join > next", { fork: "c" }],
    ["begin > fork, fork > a b, a > next, b > next, next > check, check ? next : end", { fork: "next" }],
    ["begin > next, next > check, check ? fork : end, fork > a b, a > join, b > join, join > next", {}],
    [
      "begin > next, next > check, check ? fork : end, fork > a b, a > join, b > join, join > next",
      { fork: "join, multiplied" },
      "any",
    ],
    // They are one branch by then.
    ["begin > fork, fork > a b, a > join, b > join, join > next, next > check, check ? next : end", {}],
    ["begin > fork, fork > a b, a > c, b > c, c > next, next > check, check ? next : end", {}],
  ];
  for (const [drawing, expected, relation = "all"] of cases) {
    const meetings = [...meetingsInLoops(draw(drawing, { join: { relation } }))];
    const found = meetings.map(([id, { node, multiplies }]) => [id, node.name + (multiplies ? ", multiplied" : "")]);
    assert.deepEqual(Object.fromEntries(found), expected, drawing);
  }
});

test("where a loop ends with one of its things is found if it has another way out", async () => {
  const { unaskedEnds } = await vite.ssrLoadModule("/src/workflow/checks/loopExits.ts");
  const each = "begin > next, next > check, check ?";
  const cases = [
    [`${each} check2 : end, check2 ? ship : -, ship > next`, { check2: "next" }],
    [`${each} check2 : -, check2 ? ship : -, ship > next`, { check2: "next" }],
    [`${each} known : end, known > ship, ship > next`, { known: "next, duplicate" }],
    [`${each} fork : end, fork > a check2, check2 ? join : -, a > join, join > next`, { check2: "next" }],
    // A list in a list.
    [
      `${each} nextB : end, nextB > checkB, checkB ? check2 : next, check2 ? ship : -, ship > nextB`,
      { check2: "nextB" },
    ],

    [`${each} ship : -, ship > next`, {}],
    [`${each} check2 : end, check2 ? ship : next, ship > next`, {}],
    ["begin > ship, ship > check, check ? ship : -", {}],
    ["begin > check, check ? ship : -, ship > end", {}],
    // What is known already holds up no other branch.
    [`${each} fork : end, fork > a known, known > b, b > join, a > join, join > next`, {}],
  ];
  for (const [drawing, expected] of cases) {
    const found = [...unaskedEnds(draw(drawing))];
    const told = found.map(([id, { next, isDuplicate }]) => [id, next.name + (isDuplicate ? ", duplicate" : "")]);
    assert.deepEqual(Object.fromEntries(told), expected, drawing);
  }
});

test("a way that ends a list behind further nodes is found, but no search that ends with the first match", async () => {
  const { unaskedEnds } = await vite.ssrLoadModule("/src/workflow/checks/loopExits.ts");
  const asks = (value1) => ({ condition_list: [{ type: "String", value1, operation: "equal", value2: "x" }] });
  const settings = {
    code: { language: "shell", code: "echo {{code.output.-1.number}}" },
    check: asks("{{code.output.-1.found}}"),
    check1: asks("{{code.output.-1.item.stock}}"),
    check2: asks("{{ship.output.-1.code}}"),
    check3: asks("{{code.output.#}}"),
  };
  const list = "begin > code, code > check, check ?";
  const cases = [
    [`${list} check1 : end, check1 ? ship : tell, ship > code`, ["tell"]],
    [`${list} check1 : -, check1 ? ship : tell, tell > note, ship > code`, ["note"]],
    [`${list} check1 : end, check1 ? tell : ship, ship > code`, ["tell"]],
    [`${list} ship : end, ship > check2, check2 ? code : tell`, ["tell"]],
    [`${list} ship : end, ship > code, ship ! tell`, ["tell"]],
    // A list in a list.
    [
      "begin > next, next > more, more ? code : end, code > check, check ? check1 : next, check1 ? ship : tell, ship > code",
      ["tell"],
    ],

    [`${list} check1 : end, check1 ? show : code`, []],
    [`${list} ship : end, ship > check2, check2 ? show : code`, []],
    [`${list} ship : end, ship > check2, check2 ? show : note, note > code`, []],
    // It asks a service a few times.
    ["begin > code, code > check, check ? show : check3, check3 ? pause : tell, pause > code", []],
    // Somebody has drawn these ends as such, or goes on.
    [`${list} check1 : end, check1 ? ship : raise, ship > code`, []],
    [`${list} check1 : note, check1 ? ship : tell, tell > note, ship > code`, []],
    [`${list} ship : end, ship > code, ship ! tell, tell > code`, []],
    // No list.
    ["begin > next, next > check1, check1 ? show : check2, check2 ? ship : tell, ship > next", []],
  ];
  for (const [drawing, expected] of cases) {
    const found = [...unaskedEnds(draw(drawing, settings))];
    assert.deepEqual(
      found.map(([id]) => id),
      expected,
      drawing,
    );
    assert.ok(found.every(([, { next, isDuplicate }]) => next.name === "code" && !isDuplicate));
  }
});

test("work that the next thing of a list overtakes is found", async () => {
  const { overtakenWork } = await vite.ssrLoadModule("/src/workflow/checks/loopExits.ts");
  const reads = { code: { language: "shell", code: "echo {{next.output.-1.item}}" } };
  const cases = [
    ["begin > next, next > check, check ? fork : end, fork > code next", ["fork"]],
    ["begin > next, next > check, check ? fork : end, fork > a next, a > code, code > next", ["fork"]],
    ["begin > next, next > check, check ? fork : end, fork > a next", []],
    ["begin > next, next > check, check ? fork : end, fork > a code, a > join, code > join, join > next", []],
  ];
  for (const [drawing, expected] of cases)
    assert.deepEqual([...overtakenWork(draw(drawing, reads))], expected, drawing);
});

test("a run names the join that it has reached but never started", async () => {
  const { joinsLeftWaiting } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const cases = [
    [
      "begin > fork, fork > a check, check ? b : -, a > join, b > join",
      ["begin", "fork", "a", "check"],
      ["join", "check"],
    ],
    [
      "begin > fork, fork > a check1, check1 ? b : check2, check2 ? c : d, a > join, b > join, c > join",
      ["begin", "fork", "a", "check1", "check2", "d"],
      ["join", "check2"],
    ],
    [
      "begin > fork, fork > a check, check ? join : b, a > join",
      ["begin", "fork", "a", "check", "b"],
      ["join", "check"],
    ],
    [
      "begin > fork, fork > bad check, bad > a, bad ! join, check ? join : b",
      ["begin", "fork", "check", "b"],
      ["join", "check"],
    ],
    // It has reached none.
    ["begin > check, check ? fork : a, fork > b c, b > join, c > join", ["begin", "check", "a"]],
    // The test ended before "b", so nothing leads there.
    ["begin > fork, fork > a, a > join, b > join", ["begin", "fork", "a"]],
  ];
  for (const [drawing, ran, ...expected] of cases) {
    const { apps } = draw(drawing);
    const ended = new Map(ran.map((name) => [name, { status: "done", error: "", output: [false] }]));
    ended.set("bad", { status: "error", error: "planned" });
    const run = { apps: apps.map((node) => ({ ...node, runtime: ended.get(node.name) })) };
    const found = joinsLeftWaiting(run).map(({ join, missing }) => [join.name, missing.name]);
    assert.deepEqual(found, expected, drawing);
  }
});

test("a branch that always wins its race is found, if it was meant to wait", async () => {
  const { decidedRaces } = await vite.ssrLoadModule("/src/workflow/checks/races.ts");
  const cases = [
    ["begin > race, race > message pause, message > approve, pause > a", { message: "approve" }],
    ["begin > race, race > a b, a > c, c > pause1, b > pause2", { a: "pause1", b: "pause2" }],

    ["begin > race, race > approve pause, pause > message", {}],
    ["begin > race, race > a b, a > c, b > c, c > pause", {}],
    ["begin > race, race > agent pause, agent > approve", {}],
    ["begin > race, race > request pause, request > approve", {}],
    ["begin > fork, fork > message pause, message > approve", {}],
  ];
  for (const [drawing, expected] of cases) {
    const found = [...decidedRaces(draw(drawing))].map(([id, { race, late }]) => [
      id,
      race.name === "race" && late.name,
    ]);
    assert.deepEqual(Object.fromEntries(found), expected, drawing);
  }
});

test("what the start never gives is a problem, and what it may give is none", async () => {
  const { scopeOf, sourceProblem } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const cases = [
    ["begin", "0", true],
    ["clock", "0", false],
    ["clock", "0.Body.name", true],
    ["telegram", "0.Body.name", true],
    ["telegram", "0.message.photo", false],
    ["feed", "-1.7.Title", false],
    ["feed", "-1.Body", true],
    ["customer", "0.voice.media_id", false],
    ["api", "0.message", false],
    ["form", "0.submitList.0.submitData.days", false],
    ["form", "0.Body.days", true],
  ];
  for (const [kind, part, isProblem] of cases) {
    const workflow = draw(`${kind} > output`, { output: { workflow_output: `{{${kind}.output.${part}}}` } });
    const [output] = workflow.apps;
    const problem = sourceProblem(output, { key: "workflow_output", kind: "data" }, scopeOf(workflow, {}));
    assert.equal(problem, isProblem ? "field.start_lacks" : "", `${kind}: ${part}`);
  }
});

test("a number that a form needn't have is no problem behind an “If” that asks whether it is there", async () => {
  const { scopeOf, settingFault } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const { settingsOf } = await vite.ssrLoadModule("/src/workflow/settings.ts");
  const value1 = "{{form.output.-1.submitList.0.submitData.price}}";
  const asks = (type, operation, value2) => ({
    condition_list: [{ type, value1, operation, value2 }],
    relation: "and",
  });
  const price = { __vModel__: "price", __config__: { label: "Price", tag: "el-input-number" } };
  for (const [earlier, isProblem] of [
    [asks("String", "not_equal", ""), false],
    [asks("String", "equal", "7"), true],
  ]) {
    const settings = { form: { form: "f" }, check1: earlier, check2: asks("Number", "gt", "5") };
    const workflow = draw("form > check1, check1 ? check2 : a", settings);
    const node = workflow.apps.find(({ name }) => name === "check2");
    const scope = scopeOf(workflow, {}, 0, new Map([["f", { fields: [price] }]]));
    const faults = settingsOf(node).flatMap((setting) => settingFault(node, setting, scope)?.text ?? []);
    assert.deepEqual(faults, isProblem ? ["field.may_lack_answer"] : []);
  }
});

test("data in which a called workflow finds no Body is a problem, if it looks for one", async () => {
  const { calledWithoutBody, readsBody } = await vite.ssrLoadModule("/src/workflow/checks/calls.ts");
  const cases = [
    ['{"name": "{{next.output.-1.item.name}}"}', true],
    ["{{next.output.-1.item}}", true],
    ['{"Body": {{next.output.-1.item}}}', false],
    ["{{api.output.0}}", false],
    ["{}", false],
    ["", false],
  ];
  for (const [data, isProblem] of cases) {
    const node = { instId: "a", template: "workflow-execute", parameters: { child_workflow_id: 7, data } };
    assert.equal(calledWithoutBody(node), isProblem ? 7 : undefined, data);
  }
  for (const [value, looks] of [
    ["Hello, {{api.output.0.Body.name}}!", true],
    ["Hello, {{api.output.0.name}}!", false],
  ])
    assert.equal(readsBody(draw("api > output", { output: { workflow_output: value } })), looks);
});

test("a test that ends before a node starts no join without it", async () => {
  const { endedBefore } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const cases = [
    ["begin > a, a > b", ["begin > a"]],
    ["begin > fork, fork > a b, a > join, b > join, join > c", ["begin > fork", "fork > a", "join > c"]],
    [
      "begin > next, next > check, check ? fork : end, fork > a c, a > join, c > join, join > b, b > next",
      [
        "a > join",
        "b > next",
        "begin > next",
        "c > join",
        "check > end",
        "check > fork",
        "fork > a",
        "fork > c",
        "next > check",
      ],
    ],
  ];
  for (const [drawing, expected] of cases) {
    const { apps } = endedBefore(draw(drawing), "b");
    const ways = apps.flatMap(({ name, connections }) => connections.map((to) => `${name} > ${to}`));
    assert.deepEqual(ways.sort(), expected, drawing);
  }
});

test("deleting a node leads no way on that meant something else", async () => {
  const { remove } = await vite.ssrLoadModule("/src/workflow/drawing/editing.ts");
  const cases = [
    ["begin > a, a > b", "a", ["b"]],
    ["begin > a, a > b, a ! c", "a", ["b"]],
    ["begin > a, a ! c", "a", []],
    ["begin > approve, approve ? pay : -", "approve", []],
    ["begin > check, check ? - : b", "check", []],
    ["begin > fork, fork > b", "fork", []],
  ];
  for (const [drawing, gone, expected] of cases) {
    const { apps } = remove(draw(drawing), new Set([gone]));
    assert.deepEqual(apps[0].connections, expected, drawing);
  }
});

test("an agent whose words reach no customer is found", async () => {
  const { placeProblems } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const cases = [
    ["customer > a, a > agent", ["agent"]],
    ["customer > agent, agent > reply", []],
    ["begin > agent", []],
  ];
  for (const [drawing, expected] of cases) {
    const { apps } = draw(drawing);
    const problemsOf = placeProblems({ apps });
    const unheard = apps.filter((node) => problemsOf(node).includes("canvas.answers_nobody"));
    assert.deepEqual(
      unheard.map(({ name }) => name),
      expected,
      drawing,
    );
  }
});

test("a message to nobody is found, and an answer that whoever wrote to a bot never sees", async () => {
  const { repliesToNobody, unseenAnswers } = await vite.ssrLoadModule("/src/workflow/checks/chatAnswers.ts");
  const cases = [
    ["clock > message", [["message"], []]],
    ["clock > reply", [["reply"], []]],
    ["telegram > reply", [["reply"], []]],
    ["telegram > output", [[], ["output"]]],
    ["telegram > code, code > output", [[], ["output"]]],
    ["customer > output", [[], ["output"]]],

    ["clock > message", [[], []], { message: { chatid_type: "ChatId", chat_id: "42" } }],
    // Another workflow may call it, but only WeCom's AI bot answers the message that such a call passes on.
    ["begin > message", [["message"], []]],
    ["begin > aibot", [[], []]],
    ["clock > aibot", [["aibot"], []]],
    ["telegram > message, message > output", [[], []]],
    ["telegram > agent, agent > output", [[], []]],
    ["clock > output", [[], []]],
    ["api > output", [[], []]],
  ];
  for (const [drawing, expected, settings] of cases) {
    const found = [repliesToNobody, unseenAnswers].map((find) => find(draw(drawing, settings)));
    assert.deepEqual(
      found.map((nodes) => nodes.map(({ name }) => name)),
      expected,
      drawing,
    );
  }
});

test("what people whom nobody knows get of a workflow is found", async () => {
  const { findOpenings } = await vite.ssrLoadModule("/src/workflow/checks/strangers.ts");
  const [tools, memory] = ["field.strangers_get_tools", "canvas.shares_memory"];
  const agents = [
    { uid: "1", name: "Desk", allTools: ["bash", "read"] },
    { uid: "2", name: "Prices", allTools: ["search_knowledge"] },
  ];
  const runs = { agent: { builtin_tools: ["bash"] } };
  const remembers = { agent: { enable_conversion_history: true } };
  const called = new Map([
    [7, draw("begin > call", { call: { child_workflow_id: 9 } })],
    [8, draw("begin > agent", { agent: { builtin_tools: ["read"] } })],
    [9, draw("begin > card, card > call", { card: { agent_uid: "1" }, call: { child_workflow_id: 7 } })],
  ]);
  const asks = (...secrets) => ({
    check: {
      relation: "or",
      condition_list: secrets.map((value2) => ({
        type: "String",
        value1: "{{api.output.0.URL.RawQuery}}",
        operation: "equal",
        value2,
      })),
    },
  });
  const secret = "secret={{var.env.SECRET}}";
  const cases = [
    ["api > agent", runs, [tools]],
    ["api > check, check ? agent : raise", { ...runs, ...asks(secret) }, []],
    ["api > check, check ? raise : agent", { ...runs, ...asks(secret) }, [tools]],
    ["api > check, check ? agent : raise", { ...runs, ...asks(secret, "secret=no") }, [tools]],
    ["api > agent", { ...runs, api: { login_verification: "None", whitelist_ips: "" } }, [tools]],
    ["api > agent", { ...runs, api: { login_verification: "Token", header_token: "t" } }, []],
    ["api > agent", { ...runs, api: { whitelist_ips: "10.0.0.5" } }, []],
    ["mcp > agent", runs, [tools]],
    ["mcp > agent", { ...runs, mcp: { token: "t" } }, []],
    ["telegram > agent", { ...runs, telegram: { targets: [] } }, [tools]],
    ["telegram > agent", { ...runs, telegram: { targets: ["ada"] } }, []],
    ["customer > agent", runs, [tools]],
    ["form > agent", runs, []],
    ["clock > agent", runs, []],
    ["api > agent", { agent: { builtin_tools: ["read", "search_knowledge"] } }, []],
    ["api > agent", { agent: { skills: ["platform"] } }, [tools]],
    ["api > card", { card: { agent_uid: "1" } }, [tools]],
    ["api > card", { card: { agent_uid: "2" } }, []],
    // A workflow that is called may call others, or itself.
    ["api > call", { call: { child_workflow_id: 7 } }, [tools]],
    ["api > call", { call: { child_workflow_id: 8 } }, []],
    ["clock > call", { call: { child_workflow_id: 7 } }, []],

    // All callers share one conversation, also when they have a token.
    ["api > agent", { ...remembers, api: { login_verification: "Token" } }, [memory]],
    ["customer > agent", remembers, []],
    ["begin > agent", remembers, []],
  ];
  for (const [drawing, settings, expected] of cases) {
    const found = findOpenings(draw(drawing, settings), { agents, called });
    assert.deepEqual([...found.values()].flat(), expected, `${drawing} ${JSON.stringify(settings)}`);
  }
});

test("a node that takes one of several new entries is found", async () => {
  const { singleEntries } = await vite.ssrLoadModule("/src/workflow/checks/singleEntries.ts");
  const cases = [
    ["{{feed.output.-1.0.Title}}", true],
    ["Latest: {{feed.output.0.-1.Link}}", true],
    ["{{feed.output.-1.#}} new ones", false],
    ["{{feed.output.-1}}", false],
    ["{{code.output.-1.0.Title}}", false],
  ];
  for (const [text, expected] of cases) {
    const { apps } = draw("feed > code, code > message", { message: { msg_type: "text", text } });
    const names = singleEntries({ apps }).map(({ name }) => name);
    assert.deepEqual(names, expected ? ["message"] : [], text);
  }
});

test("the check keeps up with nodes that all lead to each other, and says where it gives up", async () => {
  const { placeProblems } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const check = (count) => {
    const ids = Array.from({ length: count }, (_, at) => `fork${at}`);
    const { apps } = draw(ids.map((id) => `${id} > ${ids.join(" ")}`).join(", "));
    return apps.map(quickly(`${count} nodes`, () => placeProblems({ apps })));
  };
  assert.ok(check(60).every((problems) => problems.includes("canvas.multiplies_loop")));
  assert.deepEqual(
    check(300).map((problems) => problems.includes("canvas.too_intricate")),
    [true, ...Array(299).fill(false)],
  );
});

test("the end of a loop is marked where nothing before it repeats", async () => {
  const { endsWithoutLoop } = await vite.ssrLoadModule("/src/workflow/checks/loopEnds.ts");
  const cases = [
    ["begin > a, a > end", ["end"]],
    ["begin > end, end > a, a > b, b > a", ["end"]],
    ["begin > a, a > check, check ? a : end", []],
    ["begin > a, a > end, end > a", []],
  ];
  for (const [drawing, expected] of cases) assert.deepEqual([...endsWithoutLoop(draw(drawing))], expected, drawing);
  const { apps } = draw("begin > a, a > end");
  apps[1].loopHandler = { loopType: "for" };
  assert.equal(endsWithoutLoop({ apps }).size, 0);
});

test("a bot's start offers the parameters that it declares, and no others", async () => {
  const { exampleOutputs } = await vite.ssrLoadModule("/src/workflow/examples.ts");
  const declared = [{ short: "n", type: "Integer" }, { short: "what", type: "String" }, { short: "" }];
  for (const [cmd_parameters, expected] of [
    [declared, { n: 2, what: "hello" }],
    [undefined, {}],
  ]) {
    const start = { instId: "start", template: "telegram-bot-trigger", parameters: { cmd_parameters } };
    const [{ cmdParameters }] = exampleOutputs({ apps: [start] }, {}).get("start");
    assert.deepEqual(cmdParameters, expected);
  }
});

test("the cells of a data table look as they come, and are compared by the type of their column", async () => {
  const { columnTypeOf } = await vite.ssrLoadModule("/src/workflow/dataTables.ts");
  const { exampleOutputs } = await vite.ssrLoadModule("/src/workflow/examples.ts");
  const { comparisonFor } = await vite.ssrLoadModule("/src/workflow/values/comparisons.ts");
  const columns = [
    { name: "paid", type: "boolean" },
    { name: "total", type: "number" },
    { name: "due", type: "datetime" },
    { name: "name", type: "string" },
  ];
  const resources = { dataTables: [{ uid: "t", columns }] };
  const find = { instId: "find", template: "data-table-query", parameters: { table_uid: "t" } };
  const workflow = { apps: [find, { ...find, instId: "call", template: "api-request" }] };
  const [found] = exampleOutputs({ apps: [find] }, resources).get("find");
  const { paid, total, due } = found.rows[0];
  assert.deepEqual([paid, total, due], ["1", "12.5", "2026-12-31T18:30:00Z"]);

  const typeOf = (path) => columnTypeOf(path, workflow, resources);
  const suiting = (path) => {
    const condition = { type: "String", operation: "equal", value1: `{{${path}}}`, value2: "" };
    return comparisonFor(typeOf(path) ?? "string", condition);
  };
  assert.deepEqual(suiting("find.output.-1.rows.0.paid"), { type: "Boolean", operation: "true" });
  assert.deepEqual(suiting("find.output.-1.rows.0.total"), { type: "Number", operation: "number_equal" });
  assert.equal(suiting("find.output.-1.rows.0.due").type, "Date&Time");
  assert.deepEqual(suiting("find.output.-1.rows.0.name"), {});
  for (const path of ["find.output.-1.total", "call.output.-1.rows.0.paid", "gone.output.-1.rows.0.paid"])
    assert.equal(typeOf(path), undefined, path);
});

test("the part of an output that holds the records of a table is named", async () => {
  const { partWithRecords } = await vite.ssrLoadModule("/src/workflow/values/records.ts");
  const rows = [{ amount: 5 }];
  const cases = [
    [{ rows, total: 1 }, "rows"],
    [{ code: 200, header: { Date: ["today"] }, body: { orders: rows } }, "body.orders"],
    [rows, ""],
    [{ name: "Ada", tags: ["new"] }, ""],
    [undefined, ""],
  ];
  for (const [output, part] of cases)
    assert.equal(
      partWithRecords(" {{a.output.-1}}", () => output),
      part,
    );
  assert.equal(
    partWithRecords('{"all": {{a.output.-1}}}', () => ({ rows })),
    "",
  );
});

test("settings are as free as the server takes them", async () => {
  const { settingFault } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const { findType } = await vite.ssrLoadModule("/src/workflow/nodeTypes.ts");
  const cases = [
    ["rss-trigger", "expr", "@daily", true],
    ["rss-trigger", "expr", "30 8 * jan-mar Mon,fri", true],
    ["rss-trigger", "expr", "@never", false],
    ["rss-trigger", "expr", "0 8 * * 9", false],
    ["crontab", "expr", "@daily", false],
    ["crontab", "expr", "0 8 * * 1-5", true],
    ["mcp-tool", "input_schema", "", true],
    ["mcp-tool", "desc", "", false],
  ];
  for (const [template, key, value, suits] of cases) {
    const node = { instId: "a", template, parameters: { [key]: value } };
    const setting = findType(template).settings.find((each) => each.key === key);
    assert.equal(settingFault(node, setting, { nodeIds: new Set() }) === undefined, suits, `${template}: ${value}`);
  }
});

test("a message to a chat of its own needs a bot, and an answer has the one that was written to", async () => {
  const { settingFault } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const { findType } = await vite.ssrLoadModule("/src/workflow/nodeTypes.ts");
  const template = kinds.message;
  const setting = findType(template).settings.find(({ key }) => key === "cred");
  const bot = { id: 1, template: "telegram", default: true };
  const cases = [
    ["ChatId", [], true],
    ["ChatId", [{ ...bot, default: false }], true],
    ["ChatId", [bot], false],
    ["Message", [], false],
  ];
  for (const [chatid_type, credentials, lacksBot] of cases) {
    const node = { instId: "a", template, parameters: { cred: "", chatid_type, chat_id: "42" } };
    const fault = settingFault(node, setting, { nodeIds: new Set(), credentials });
    assert.equal(fault?.missing ?? false, lacksBot, `${chatid_type}, ${credentials.length}`);
  }
});

test("the check marks a comparison that fails for an answer which may be missing", async () => {
  const { emptyAnswerProblem } = await vite.ssrLoadModule("/src/workflow/checks/emptyAnswers.ts");
  const number = (key) => ({ type: "Number", value1: `{{${key}}}`, operation: "gt", value2: "5" });
  const text = (operation, value2) => ({ type: "String", value1: "{{price}}", operation, value2 });
  const question = (label, required) => ({ __config__: { label, required, tag: "el-input-number" } });
  const questions = new Map([
    ["price", question("Price", false)],
    ["days", question("Days", true)],
  ]);
  for (const [conditions, relation, isMarked] of [
    [[number("price")], "and", true],
    [[{ ...number("price"), type: "Date&Time" }], "and", true],
    [[number("days"), number("other")], "and", false],
    [[text("not_equal", ""), number("price")], "and", false],
    [[text("equal", ""), number("price")], "or", false],
    [[text("not_equal", ""), number("price")], "or", true],
    [[number("price"), text("not_equal", "")], "and", true],
    [[text("not_equal", "7"), number("price")], "and", true],
  ]) {
    const problem = emptyAnswerProblem({ parameters: { relation } }, { kind: "conditions" }, conditions, (expression) =>
      questions.get(expression),
    );
    assert.equal(problem !== "", isMarked, JSON.stringify([relation, conditions]));
  }
});
