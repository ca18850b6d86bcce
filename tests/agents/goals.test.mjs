// Work towards a goal: the agents for it, the scripts of their skills, and one goal from its beginning to its end.
import assert from "node:assert/strict";
import { execFile, execFileSync, spawnSync } from "node:child_process";
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { promisify } from "node:util";
import { say, startChats } from "./chats.mjs";
import { playTeam, step } from "./goal_team.mjs";

let models, owner, stop, cards, space, folder;
before(async () => {
  ({ models, owner, stop } = await startChats());
  space = (await owner.get("/v1/agent/env")).fileStoragePath;
  // A page lists the agents several times while it opens.
  const lists = await Promise.all([1, 2, 3].map(() => owner.get("/v1/agent/list?includeSubAgents=1")));
  cards = Object.fromEntries(lists[0].list.map((card) => [card.name, card]));
  assert.equal((await owner.get("/v1/agent/list?includeSubAgents=1")).total, 4);
  folder = mkdtempSync(join(tmpdir(), "goal-"));
});
after(async () => {
  await stop?.();
  if (folder) rmSync(folder, { recursive: true });
});

const script = (card, name) => join(space, "agents", cards[card].uid, "skills", cards[card].skills[0], "scripts", name);
const scripts = {
  begin: () => [script("Goal", "begin.py")],
  status: () => [script("Goal", "status.py")],
  relation: () => [script("Goal", "relation.py")],
  decide: () => [script("goal-decide", "apply.py"), "decide"],
  execute: () => [script("goal-execute", "apply.py"), "execute"],
};
const argumentsOf = (options) =>
  Object.entries(options).flatMap(([key, value]) => [
    `--${key}`,
    ...(value === true ? [] : [typeof value === "string" ? value : JSON.stringify(value)]),
  ]);

// Runs a script of the skills. Resolves to its receipt, of which there is exactly one line.
function run(role, options) {
  const { stdout, stderr, status } = spawnSync("python3", [...scripts[role](), ...argumentsOf(options)], {
    encoding: "utf8",
  });
  assert.match(stdout, /^\{.*\}\n$/, stderr);
  const receipt = JSON.parse(stdout);
  // Neither a step that was given back nor the news that there is no task is a failure.
  const isNews = receipt.error.endsWith("未定稿") || (role === "status" && receipt.error.startsWith("没有进行中"));
  assert.equal(status, receipt.error && !isNews ? 1 : 0, receipt.error);
  return receipt;
}
function plan(role, dir, ops) {
  const file = join(dir, "ops.json");
  writeFileSync(file, typeof ops === "string" ? ops : JSON.stringify(ops));
  return run(role, { dir, ops: file });
}
const begin = (more) => run("begin", { "work-dir": folder, title: "T", origin: "O", "final-goal": "F", ...more });

test("one task after the other is begun in a folder, unless another one is wanted", () => {
  mkdirSync(join(folder, "goal/other/path.yaml"), { recursive: true }); // which is no task
  const none = run("status", { "work-dir": folder });
  assert.equal(none.error, "没有进行中的任务：确认 --work-dir，或用 begin.py 新建任务");
  const { dir, committed, graph } = begin({
    title: "First: 'it' #1",
    "sub-goals": ["a", " "],
    "enable-relation-graph": true,
  });
  assert.match(dir, /\/goal\/[0-9a-f]{16}$/);
  assert.deepEqual([committed, graph.title, graph.factOrder], [true, "First: 'it' #1", ["fact_origin"]]);
  assert.deepEqual(graph.targetOrder, ["goal_final", "goal_001"]);
  assert.equal(JSON.parse(readFileSync(join(dir, "task.json"))).enableWorldGraph, true);

  const again = begin();
  assert.deepEqual([again.dir, again.committed], [dir, false]);
  assert.match(again.error, /First: 'it' #1.*0 open step.*--new/);
  const second = begin({ new: true });
  const found = run("status", { "work-dir": folder });
  assert.equal(found.dir, second.dir);
  assert.match(found.note, /"T".*1 more/);
  assert.match(begin({ "final-goal": " " }).error, /final_goal is required/);
});

test("plans are applied whole or not at all", () => {
  const { dir } = begin({ new: true, "sub-goals": ["a"] });
  const satisfied = { type: "goal_satisfied", goalId: "goal_001", satisfiedBy: ["fact_origin"], reason: "r" };
  const cases = [
    [[step("x"), step("y", { from: ["fact_009"] })], /from refers to a missing fact: fact_009/],
    [[step("x", { actor: "human" })], /^human steps are not accepted$/],
    [[{ type: "fact_added", title: "x" }], /^decide cannot add facts$/],
    [[{ type: "goal_added", kind: "final", criterion: "x" }], /^decide cannot add another final goal$/],
    [[{ type: "goal_criterion_changed", goalId: "goal_final", criterion: "x" }], /only the user/],
    [[{ type: "goal_removed", goalId: "goal_final" }], /can't be removed/],
    [[{ type: "entity_upserted" }], /decide cannot apply entity_upserted/],
    [[{ ...satisfied, satisfiedBy: ["fact_001"] }], /satisfiedBy refers to a missing fact: fact_001/],
    [[satisfied, satisfied], /satisfied already/],
    [[{ type: "step_dropped", stepId: "step_001", reason: "x" }], /missing step: step_001/],
    ['{"ops": {}}', /^ops must be a JSON array$/],
    ["[", /no valid JSON/],
    ["[".repeat(5000), /no valid JSON/],
    ['[{"size": 1e999}]', /1e999 is no number/],
  ];
  const stored = readFileSync(join(dir, "path.yaml"), "utf8");
  for (const [ops, refusal] of cases) assert.match(plan("decide", dir, ops).error, refusal);
  assert.equal(readFileSync(join(dir, "path.yaml"), "utf8"), stored);
  assert.deepEqual([plan("decide", dir, []).note, plan("decide", dir, { ops: [step("x")] }).note], ["没有新方向", ""]);
  assert.equal(plan("relation", dir, []).error, "relationship graph is off");
});

test(
  "a goal goes on under another system user, to whom its folder has passed",
  { skip: process.getuid() !== 0 },
  () => {
    const { dir } = begin({ new: true });
    assert.equal(plan("decide", dir, [step("x")]).committed, true);
    const own = join(folder, "scripts");
    cpSync(dirname(scripts.decide()[0]), own, { recursive: true });
    execFileSync("chown", ["-R", "65534:65534", folder]);
    const command = [join(own, "apply.py"), "decide", ...argumentsOf({ dir, ops: join(dir, "ops.json") })];
    const { stdout, stderr } = spawnSync("python3", command, { encoding: "utf8", uid: 65534, gid: 65534 });
    assert.equal(JSON.parse(stdout || "{}").committed, true, stdout + stderr);
  },
);

test("three executors at once lose nothing", async () => {
  const { dir } = begin({ new: true });
  const actions = Array.from({ length: 12 }, (_, at) => step(`${at}`));
  const { stepOrder } = plan("decide", dir, actions).graph;
  const execute = async (id) => {
    const options = { dir, step: id, title: `From ${id}`, content: "é\n  - 'x': \"y\"\r\n" };
    await promisify(execFile)("python3", [...scripts.execute(), ...argumentsOf(options)]);
  };
  const waiting = [...stepOrder];
  await Promise.all(
    [1, 2, 3].map(async () => {
      while (waiting.length) await execute(waiting.shift());
    }),
  );
  const { graph } = run("status", { dir });
  assert.equal(graph.factOrder.length, 13);
  for (const id of stepOrder) {
    const fact = graph.facts[graph.steps[id].to];
    assert.deepEqual([fact.title, fact.producedBy, fact.content], [`From ${id}`, id, "é\n  - 'x': \"y\""]);
  }
  // Begun at the same moment, there is one task, too.
  const other = mkdtempSync(join(folder, "other-"));
  const options = argumentsOf({ "work-dir": other, title: "T", origin: "O", "final-goal": "F" });
  await Promise.allSettled([1, 2, 3].map(() => promisify(execFile)("python3", [...scripts.begin(), ...options])));
  assert.equal(readdirSync(join(other, "goal")).filter((name) => name !== ".lock").length, 1);
});

test("a step that fails twice is left to the planner", () => {
  const properties = { price: { type: "number" }, note: { type: "string" } };
  const offer = { description: "An offer", data: { properties, required: ["price"] } };
  const odd = { description: "Odd", data: { properties, required: [["price"]] } };
  assert.match(begin({ new: true, "finding-types": { odd } }).error, /required must be a list of names/);
  const { dir } = begin({ new: true, "finding-types": { offer } });
  plan("decide", dir, [step("a", { priority: "low" }), step("b"), step("c", { priority: "high" })]);
  const finding = (kind, data) => ({ dir, title: "t", findings: [{ kind, title: "f", data }] });

  assert.match(run("execute", finding("none", {})).error, /undeclared kind: none/);
  assert.equal(run("execute", { dir, uncommitted: true }).error, "step step_003 未定稿");
  assert.match(run("execute", { dir, step: "step_003", title: "t" }).error, /step_003 has failed twice/);
  const { graph, directives } = run("execute", finding("offer", { price: 3, note: "half \ud800" }));
  assert.equal(graph.steps.step_002.to, "fact_001");
  assert.deepEqual(graph.findings.find_001.data, { price: 3, note: "half ?" });
  assert.match(directives.join(), /^Step step_003 has failed/);
  assert.match(run("execute", finding("offer", { price: "3" })).error, /price .* must be of the type number/);
  assert.match(run("execute", finding("offer", { price: 3, size: 1 })).error, /declares no size/);
  assert.equal(run("execute", { dir, title: "t" }).note, "没有可做的 step");
  assert.match(run("execute", { dir, step: "step_002", title: "t" }).error, /already ended/);
  assert.equal(plan("execute", dir, [step("x")]).error, "execute cannot apply step_opened");

  const dropped = ["step_001", "step_003"].map((stepId) => ({ type: "step_dropped", stepId, reason: "r" }));
  const proof = { type: "goal_satisfied", goalId: "goal_final", satisfiedBy: ["fact_001"], reason: "It is there" };
  assert.equal(plan("decide", dir, [...dropped, proof]).note, "最终标准已被证明");
  assert.deepEqual(run("status", { dir }).directives, []);
});

test("relations are added to what is known of them", () => {
  const { dir } = begin({ new: true, "enable-relation-graph": true });
  const entity = (entityId, more) => ({
    type: "entity_upserted",
    entityId,
    entityKind: "k",
    entityName: entityId,
    ...more,
  });
  const relation = { type: "relation_added", relFrom: "a", relType: "owns", relTo: "b" };
  plan("relation", dir, [
    entity("a", { entityProps: { x: 1 }, entitySources: ["fact_origin"] }),
    entity("b"),
    relation,
    { type: "world_cursor", worldCursor: "fact_origin" },
  ]);
  const { graph } = plan("relation", dir, [
    entity("a", { entityProps: { y: true } }),
    { ...relation, relProps: { z: "60%" } },
  ]);
  assert.deepEqual(graph.worldEntities.a.props, { x: 1, y: true });
  assert.deepEqual(graph.worldRelations, [{ from: "a", type: "owns", to: "b", source: "", props: { z: "60%" } }]);
  assert.equal(JSON.parse(readFileSync(join(dir, "failures.json"))).worldCursor, "fact_origin");
  assert.match(plan("relation", dir, [{ ...relation, relTo: "c" }]).error, /missing entity: c/);
  assert.equal(plan("relation", dir, [step("x")]).error, "relation cannot change the path graph");
});

test("a graph that was changed by hand follows the same rules", () => {
  const { dir } = begin({ new: true });
  const file = join(dir, "path.yaml");
  const stored = readFileSync(file, "utf8");
  writeFileSync(file, stored.replace("steps:", "- {id: fact_007, title: x, producedBy: step_009}\nsteps:"));
  assert.match(run("status", { dir }).error, /path\.yaml, facts\[1\] \(fact_added\).*step_009/);
  writeFileSync(file, stored.replace("steps: []", "steps: [{id: step_001, from: 5, action: a}]"));
  assert.match(run("status", { dir }).error, /from must be a list of texts/);
  writeFileSync(
    file,
    stored.replace(
      "steps: []",
      "- {id: fact_007, title: x, producedBy: step_009}\nsteps:\n- {id: step_009, from: [fact_origin], action: a, createdAt: 2030-01-01T00:00:00Z}",
    ),
  );
  const { graph } = plan("decide", dir, [step("b")]);
  assert.deepEqual(
    [graph.factOrder, graph.stepOrder],
    [
      ["fact_origin", "fact_007"],
      ["step_009", "step_010"],
    ],
  );
});

test("the examples in the skills work", () => {
  const dirs = {};
  // The commands and lists of a page, in their order.
  const examplesIn = (card, page, kind) => {
    const skill = join(script(card, ""), "..");
    const blocks = readFileSync(join(skill, page), "utf8").matchAll(new RegExp(`\`\`\`${kind}\n(.*?)\`\`\``, "gs"));
    return [...blocks].map(([, text]) => text.replaceAll("SKILL/", `${skill}/`).replaceAll("DIR", dirs.task));
  };
  const shell = (command) => {
    const cwd = join(folder, "examples");
    mkdirSync(cwd, { recursive: true });
    return JSON.parse(execFileSync("sh", ["-c", command], { cwd, encoding: "utf8" }));
  };
  dirs.task = shell(examplesIn("Goal", "SKILL.md", "sh")[1]).dir;
  const { dir } = shell(examplesIn("Goal", "SKILL.md", "sh")[0]);
  assert.equal(dir, dirs.task);
  const subGoal = { type: "goal_added", kind: "sub", criterion: "c" };
  plan("decide", dir, [step("a"), step("b"), step("c"), subGoal]);
  run("execute", { dir, step: "step_001", title: "t" });

  const [, apply] = examplesIn("goal-decide", "SKILL.md", "sh");
  writeFileSync(join(dir, "ops.json"), examplesIn("goal-decide", "SKILL.md", "json")[0]);
  assert.deepEqual(Object.keys(shell(apply).graph.steps), ["step_002", "step_004"]);
  assert.deepEqual(Object.keys(shell(examplesIn("goal-execute", "SKILL.md", "sh")[1]).graph.steps), ["step_004"]);
  const { graph } = run("status", { dir });
  assert.match(graph.facts.fact_002.content, /200 paired runs pass \(runs2\.csv\)\.\nWithout/);
  run("execute", { dir, step: "step_004", title: "t" });
  writeFileSync(join(dir, "relation.yaml"), "entities: []\n");
  const relations = plan("relation", dir, examplesIn("Goal", "references/relation.md", "json")[0]).graph.worldRelations;
  assert.deepEqual(relations[0].props, { share: "60%" });
  writeFileSync(join(dir, "path.yaml"), examplesIn("Goal", "references/schema.md", "yaml")[0]);
  assert.equal(run("status", { dir }).graph.findings.find_001.data.run, 17);
});

test("three agents reach a goal together", async () => {
  const read = playTeam(models, space, cards);
  const asked = await say(owner, "How long is letters.txt, and how does it end?", { agentUid: cards.Goal.uid });
  assert.equal(asked.text, "Shall I begin?");
  const said = await say(owner, "Yes", { sessionId: asked.session });
  assert.equal(said.text, "It has 3 lines and ends in c.", said.error || JSON.stringify(read));
  const { note, dir: task } = JSON.parse(read.at(-1));
  assert.equal(note, "最终标准已被证明");

  const dir = task.slice(realpathSync(space).length + 1);
  const { title, path, relation } = await owner.post("/v1/file/goal", { dir: `/${dir}/` });
  assert.deepEqual([title, relation], ["Letters", null]);
  assert.deepEqual(path.facts.map((fact) => fact.title).sort(), ["3 lines", "The last line is c", "起点"]);
  assert.deepEqual(
    path.steps.map(({ state }) => state),
    ["done", "done"],
  );
  assert.deepEqual(path.goals[0].satisfiedBy, ["fact_001", "fact_002"]);
  assert.equal((await owner.post("/v1/file/goal", { dir: "goal" })).error.code, "requestError.illegalParams");
});
