// The server is killed under load and started again, many times. What it had accepted ends all the same: once, and as
// planned. QUENRIFT_TORTURE=long goes on for five minutes, with new workflows each time.
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";
import { randomOf, randomWorkflow } from "./random_workflow.mjs";

const long = process.env.QUENRIFT_TORTURE === "long";
const seconds = long ? 300 : 7;
const seed = long ? Date.now() % 1e6 : 1;
const timeout = (seconds * 2 + 120) * 1000;
const kClients = 12;
const kOpen = "('todo','doing','stopping','pause')";

let server;
let owner;
const random = randomOf(seed);
const pick = (list) => list[random(list.length)];

before(async () => {
  server = await startServer();
  owner = await administrator(server);
});

after(async () => {
  await server?.stop();
});

// Beside the others: they go on while the database is read.
async function rows(sql) {
  const database = join(server.folder, "quenrift.db");
  const options = { maxBuffer: 2 ** 30 };
  const { stdout } = await promisify(execFile)("sqlite3", ["-json", "-cmd", ".timeout 10000", database, sql], options);
  return stdout ? JSON.parse(stdout) : [];
}

async function save(document) {
  const { id, triggerUrl, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return { id, path: triggerUrl && new URL(triggerUrl).pathname };
}

// A workflow of one node.
const single = (name, engine, template, parameters = {}) => ({
  name,
  desc: "",
  engine,
  enabled: true,
  apps: [{ instId: "a", name: "a", template, positions: [0, 0], parameters, connections: [] }],
});

const children = [];
const plans = new Map(); // by the name of their workflow
function plan(kind) {
  const name = `${kind} ${plans.size}`;
  const isApi = kind.endsWith("api");
  const address = { method: "POST", module: "m", function: `f${plans.size}`, login_verification: "None" };
  const planned = randomWorkflow(random, {
    name,
    start: { template: kind, parameters: isApi ? address : {} },
    output: isApi ? "{{n0.output.0.Body.call}}" : "reached",
    callbacks: kind !== "sync-api", // its callers wait for ten seconds only
    children,
  });
  plans.set(name, planned);
  return planned.document;
}

const stored = { "start-trigger": [], "async-api": [], "sync-api": [] };
let clock;

const accepted = new Set(); // runs whose uid was answered
const stopped = new Set(); // runs that somebody wanted to stop, or whose caller timed out
const outputs = new Map(); // what callers of synchronous APIs got, by the number of the call
const answers = new Map(); // to callbacks, by token
let calls = 0;
let cutOff = 0;
let isOver = false;

// Undefined when the connection broke: then nobody knows what the server has taken in.
async function ask(method, ...request) {
  const silence = pause(30_000, "silence", { ref: false });
  const answer = await Promise.race([owner[method](...request).catch(() => undefined), silence]);
  assert.notEqual(answer, "silence", `neither an answer nor a closed connection: ${request}`);
  if (answer) return answer;
  ++cutOff;
  await pause(20);
}

async function start(path, body) {
  const answer = await ask("post", path, body);
  if (!answer) return;
  assert.equal(answer.error, undefined);
  accepted.add(answer.uid);
}

async function callAndWait() {
  const call = ++calls;
  const answer = await ask("send", "POST", pick(stored["sync-api"]).path, { call });
  if (!answer) return;
  if (answer.body.includes("execute timeout")) stopped.add(JSON.parse(answer.body).response.uid);
  else outputs.set(call, answer.body);
}

async function stopOne() {
  if (accepted.size === 0 || random(4)) return;
  const uid = [...accepted].at(-1 - random(Math.min(accepted.size, 20)));
  stopped.add(uid);
  const answer = await ask("post", "/v1/execution/stop", { uid });
  if (answer) assert.deepEqual(answer, {});
}

const acts = [
  () => start("/v1/workflow/test", plan("start-trigger")),
  () => start("/v1/workflow/run", { id: pick(stored["start-trigger"]).id, data: "x" }),
  () => start(pick(stored["async-api"]).path, { call: ++calls }),
  callAndWait,
  stopOne,
];

async function answer(token, data) {
  const said = await ask("post", `/v1/webhook/callback/${token}`, data);
  if (said) answers.get(token).push({ data, counts: !said.error });
}

// Two answer each callback at once, and somebody answers one whose run has long gone on.
async function answerCallbacks() {
  const waiting = await rows(
    "select trigger_token token from app_inst where trigger_token<>'' and name='answered' and status='doing' limit 200",
  );
  for (const { token } of waiting) if (!answers.has(token)) answers.set(token, []);
  await Promise.all(waiting.flatMap(({ token }) => [answer(token, `${++calls}`), answer(token, `${++calls}`)]));
  if (answers.size) await answer(pick([...answers.keys()]), "late");
}

// Resolves to the times between a start and the next kill, and to what had ended by then.
async function killAgainAndAgain() {
  const upTimes = [];
  const endings = new Map();
  for (const end = Date.now() + seconds * 1000; Date.now() < end && !isOver;) {
    const up = Date.now();
    await pause(random(5) ? 200 + random(1500) : 4000);
    const final = `select uid, end_at from execution where status not in ${kOpen} order by id desc limit 2000`;
    for (const { uid, end_at } of await rows(final)) if (!endings.has(uid)) endings.set(uid, end_at);
    upTimes.push([up, Date.now()]);
    await server.kill();
    await server.start();
  }
  return { upTimes, endings };
}

async function waitForTheRest() {
  const open = () => rows(`select uid, name from execution where status in ${kOpen} limit 5`);
  for (const end = Date.now() + 60_000; ; await pause(50)) {
    const left = await open();
    if (left.length === 0) return;
    assert.ok(Date.now() < end, `these runs never end: ${JSON.stringify(left)}`);
    await answerCallbacks();
  }
}

async function checkRuns(endings) {
  const runs = await rows("select uid, name, status, end_at, workflow_output, trigger_data, error from execution");
  const byUid = new Map(runs.map((run) => [run.uid, { ...run, starts: {} }]));
  assert.equal(byUid.size, runs.length);
  for (const uid of accepted) assert.ok(byUid.has(uid), `the accepted run ${uid} is lost`);
  for (const [uid, end] of endings) assert.equal(byUid.get(uid).end_at, end, `${uid} ended twice`);

  const starts = "select execution_uid uid, node_id node, count(*) times from app_inst group by 1, 2";
  for (const { uid, node, times } of await rows(starts)) byUid.get(uid).starts[node] = times;
  const seen = new Set();
  for (const run of byUid.values()) {
    const planned = plans.get(run.name);
    if (!planned) {
      assert.equal(run.status, "done", run.name);
      continue;
    }
    const call = run.name.includes("api") ? JSON.parse(run.trigger_data).Body.call : undefined;
    assert.ok(!call || !seen.has(call), `call ${call} ran twice`);
    seen.add(call);
    const story = () => `${run.uid} ${run.error}\n${JSON.stringify(planned.document)}`;
    if (stopped.has(run.uid) && run.status === "stop") {
      for (const [node, times] of Object.entries(run.starts)) assert.ok(times <= (planned.starts[node] ?? 0), story());
      continue;
    }
    const output = planned.reaches ? String(call ?? "reached") : "";
    assert.deepEqual([run.status, run.workflow_output], [planned.status, output], story());
    assert.deepEqual(run.starts, planned.starts, story());
    // A "stop" node answers the caller at once, while other branches go on.
    if (!outputs.has(call) || planned.status === "stop") continue;
    if (planned.status === "error" && !output)
      assert.match(outputs.get(call), new RegExp(`${run.uid} failed`), story());
    else assert.equal(outputs.get(call), output, story());
  }
  for (const call of outputs.keys()) assert.ok(seen.has(call), `call ${call} was answered, but has no run`);
}

async function checkNothingIsLeft() {
  const leftovers = {
    app_inst: `status in ${kOpen}`,
    delay_appinst_queue: "true",
    sub_execution: "c_status<>'done'",
    open_run: "true",
    run_signal: "true",
  };
  for (const [table, condition] of Object.entries(leftovers))
    assert.deepEqual(await rows(`select * from ${table} where ${condition} limit 3`), [], table);
}

async function checkAnswers() {
  const given = new Map();
  for (const { token, trigger_data } of await rows(
    "select trigger_token token, trigger_data from app_inst where trigger_token<>''",
  ))
    given.set(token, trigger_data);
  for (const [token, all] of answers) {
    const counting = all.filter(({ counts }) => counts);
    assert.ok(counting.length <= 1, `two were told that their answer counts: ${token}`);
    if (counting.length) assert.equal(given.get(token), counting[0].data, token);
  }
}

// Each second has one run, except for those at which there was no server.
async function checkClock(upTimes) {
  const due = await rows(
    `select due, count(e.id) runs from crontab_log l left join execution e on e.uid=l.execution_uid
     where l.workflow_id=${clock} group by l.id`,
  );
  const [{ runs }] = await rows(`select count(*) runs from execution where workflow_id=${clock}`);
  assert.equal(runs, due.length);
  const times = new Set();
  for (const { due: time, runs } of due) {
    assert.equal(runs, 1, `runs for ${time}`);
    assert.ok(!times.has(time), `${time} came twice`);
    times.add(time);
  }
  for (const [from, to] of upTimes)
    for (let time = Math.ceil(from / 1000) + 1; time < to / 1000 - 2; ++time)
      assert.ok(times.has(time), `nothing ran at ${time}`);
}

test("runs end once and as planned, however often the server is killed", { timeout }, async () => {
  for (const engine of ["standard", "fast"]) children.push((await save(single("child", engine, "start-trigger"))).id);
  for (const [kind, workflows] of Object.entries(stored))
    for (let number = 0; number < 12; ++number) workflows.push(await save(plan(kind)));
  clock = (await save(single("clock", "standard", "crontab", { expr: "* * * * * *" }))).id;

  const busy = async (act) => {
    while (!isOver) await act();
  };
  const clients = Array.from({ length: kClients }, () => busy(() => pick(acts)()));
  clients.push(busy(() => answerCallbacks().then(() => pause(50))));
  const everybody = Promise.all(clients);
  everybody.catch(() => (isOver = true)); // the first mistake ends it

  const { upTimes, endings } = await killAgainAndAgain();
  isOver = true;
  await everybody;
  await owner.post("/v1/workflow/enabled", { id: clock });
  await waitForTheRest();
  await server.end(); // what is still on its way to the database arrives
  console.log(
    `seed ${seed}: ${upTimes.length} kills, ${accepted.size} accepted runs, ${stopped.size} of them stopped, ` +
      `${outputs.size} calls, ${answers.size} callbacks, ${cutOff} requests cut off`,
  );

  await checkRuns(endings);
  await checkNothingIsLeft();
  await checkAnswers();
  await checkClock(upTimes);
});
