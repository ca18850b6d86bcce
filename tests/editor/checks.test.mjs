// The editor's check knows which drawings can't do what they show.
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
  api: "sync-api",
  customer: "weixin-kefu-trigger",
  agent: "quenrift-agent",
  reply: "send-weixin-kefu-message",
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

test("a join that waits for ways of which a run takes only one is found", async () => {
  const { closedJoins } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const cases = [
    ["begin > check, check ? a : b, a > join, b > join", { join: "check" }],
    ["begin > check, check ? a : join, a > join", { join: "check" }],
    ["begin > a, a > b, a ! c, b > join, c > join", { join: "a" }],
    ["begin > race, race > a b, a > join, b > join", { join: "race" }],
    ["begin > check, check ? a : check2, check2 ? b : -, a > join, b > join", { join: "check" }],
    // Its other branches have to be waited for.
    ["begin > fork, fork > a check, check ? b : c, a > join, b > join, c > join", { join: "check, mixed" }],
    ["begin > fork, fork > a check, check ? b : c, b > join1, c > join1, a > join, join1 > join", { join1: "check" }],

    ["begin > check, check ? a : b, a > join, b > join", {}, { join: { relation: "any" } }],
    ["begin > fork, fork > a b, a > join, b > join", {}],
    // Both have to agree, or nothing more is to happen.
    ["begin > fork, fork > check1 check2, check1 ? join : -, check2 ? join : c", {}],
    ["begin > fork, fork > a check, check ? b : c, b > d, c > d, a > join, d > join", {}],
    ["begin > check, check ? fork1 : fork2, fork1 > a b, fork2 > a b, a > join, b > join", {}],
    ["begin > a, a > check, check ? b : a, b > fork, fork > c d, c > join, d > join", {}],
  ];
  for (const [drawing, expected, settings] of cases) {
    const found = [...closedJoins(draw(drawing, settings))];
    const told = found.map(([join, { decision, isMixed }]) => [join, decision.name + (isMixed ? ", mixed" : "")]);
    assert.deepEqual(Object.fromEntries(told), expected, drawing);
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

    ["begin > fork, fork > a b, a > join, b > join, join > code", {}],
    ["begin > check, check ? a : b, a > code, b > code", {}],
    ["begin > race, race > a b, a > code, b > code", {}],
    // All that is read comes from one branch, or from before them.
    ["begin > fork, fork > a c, a > b, b > code, c > code", {}],
    ["begin > a, a > fork, fork > b c, b > code, c > code", {}],
    ["begin > a, a > b, b > fork, fork > c d, c > code, d > code", {}],
  ];
  for (const [drawing, expected] of cases) {
    const found = [...earlyMeetings(draw(drawing, both))].map(([id, fork]) => [id, fork.name]);
    assert.deepEqual(Object.fromEntries(found), expected, drawing);
  }
});

test("a run names the join that it has reached but never started", async () => {
  const { joinsLeftWaiting } = await vite.ssrLoadModule("/src/workflow/checks/joins.ts");
  const cases = [
    ["begin > fork, fork > a check, check ? b : -, a > join, b > join", ["begin", "fork", "a", "check"], ["join", "b"]],
    // It has reached none.
    ["begin > check, check ? fork : a, fork > b c, b > join, c > join", ["begin", "check", "a"]],
    // The test ended before "b", so nothing leads there.
    ["begin > fork, fork > a, a > join, b > join", ["begin", "fork", "a"]],
  ];
  for (const [drawing, ran, ...expected] of cases) {
    const { apps } = draw(drawing);
    const runtime = { status: "done", error: "", output: [false] };
    const run = { apps: apps.map((node) => (ran.includes(node.name) ? { ...node, runtime } : node)) };
    const found = joinsLeftWaiting(run).map(({ join, missing }) => [join.name, missing.name]);
    assert.deepEqual(found, expected, drawing);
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

test("a memory that all callers of an API share is found", async () => {
  const { placeProblems } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const remembers = { agent: { enable_conversion_history: true } };
  const cases = [
    ["api > agent", remembers, true],
    ["api > agent", {}, false],
    ["customer > agent", remembers, false],
    ["begin > agent", remembers, false],
  ];
  for (const [drawing, settings, expected] of cases) {
    const { apps } = draw(drawing, settings);
    const problems = placeProblems({ apps })(apps.find(({ name }) => name === "agent"));
    assert.equal(problems.includes("canvas.shares_memory"), expected, drawing);
  }
});

test("the check keeps up with nodes that all lead to each other, and says where it gives up", async () => {
  const { placeProblems } = await vite.ssrLoadModule("/src/workflow/checks/problems.ts");
  const check = (count) => {
    const ids = Array.from({ length: count }, (_, at) => `fork${at}`);
    const { apps } = draw(ids.map((id) => `${id} > ${ids.join(" ")}`).join(", "));
    return apps.map(quickly(`${count} nodes`, () => placeProblems({ apps })));
  };
  assert.ok(check(60).every((problems) => problems.includes("canvas.meets_in_loop")));
  assert.deepEqual(
    check(300).map((problems) => problems.includes("canvas.too_intricate")),
    [true, ...Array(299).fill(false)],
  );
});
