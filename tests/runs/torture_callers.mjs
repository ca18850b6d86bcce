// The callers of a torture: they start, call, stop and answer runs of random workflows, and remember what they were
// told.
import assert from "node:assert/strict";
import { setTimeout as pause } from "node:timers/promises";
import { randomWorkflow } from "./random_workflow.mjs";
import { waitingNodes } from "./waiting_nodes.mjs";

export const kOpen = "('todo','doing','stopping','pause')";
const kCallTimeout = 10_000;
// A caller waits so long before he turns to something else, so that one frozen process doesn't take up all of them.
const kPatience = 500;
const kMaxPending = 3;
const kMaxAnswering = 20;

// A workflow of one node.
const single = (name, engine, template, parameters = {}) => ({
  name,
  desc: "",
  engine,
  enabled: true,
  apps: [{ instId: "a", name: "a", template, positions: [0, 0], parameters, connections: [] }],
});

// A server that ends tells its callers no more about a run than a broken connection would.
const isFarewell = (body) => /"message":"(the server is ending|execution \w+ has ended with its server)/.test(body);

// `owners` have a project each, and send() as a person has it. `rows(sql)` reads the database; {execution} and
// {app_inst} stand for all tables of that kind. `isOutage(body)` tells the answers that say as little as a broken
// connection. `answerDelay()` draws how long a node is left waiting. For `peer` see randomWorkflow.
export async function prepareCallers({
  random,
  owners,
  rows,
  workflowsOfAKind,
  isOutage = () => false,
  answerDelay = () => 0,
  peer,
}) {
  const pick = (list) => list[random(list.length)];
  const told = {
    plans: new Map(), // by the name of their workflow
    accepted: new Map(), // runs whose uid was answered, with their project
    stopped: new Set(), // runs that somebody wanted to stop, or whose caller timed out
    unanswered: new Set(), // calls that may have timed out without their caller hearing of it
    outputs: new Map(), // what callers of synchronous APIs got, by the number of the call
    answers: new Map(), // to nodes that waited, by the kind of node and the id of the task
    endings: new Map(), // the times at which runs were first seen to have ended
    cutOff: 0,
  };
  let calls = 0;

  function plan(project, kind) {
    const name = `${kind} ${told.plans.size}`;
    const isApi = kind.endsWith("api");
    const address = { method: "POST", module: "m", function: `f${told.plans.size}`, login_verification: "None" };
    const planned = randomWorkflow(random, {
      name,
      start: { template: kind, parameters: isApi ? address : {} },
      output: isApi ? "{{n0.output.0.Body.call}}" : "reached",
      user: kind !== "sync-api" && project.user, // its callers wait for ten seconds only
      form: project.form,
      children: project.children,
      peer,
    });
    told.plans.set(name, planned);
    return planned.document;
  }

  async function save({ owner }, document) {
    const { id, triggerUrl, error } = JSON.parse(
      (await owner.send("POST", "/v1/workflow/create", document)).body,
    ).response;
    assert.equal(error, undefined);
    return { id, path: triggerUrl && new URL(triggerUrl).pathname };
  }

  const projects = owners.map((owner) => ({
    owner,
    children: [],
    "start-trigger": [],
    "async-api": [],
    "sync-api": [],
  }));
  for (const project of projects) {
    const ask = async (path, body) => JSON.parse((await project.owner.send("POST", path, body)).body).response;
    project.user = (await ask("/v1/user/info")).user;
    project.form = (await ask("/v1/form/add", { name: "form", jsonStr: "{}" })).uid;
    for (const engine of ["standard", "fast"])
      project.children.push((await save(project, single("child", engine, "start-trigger"))).id);
    for (const kind of ["start-trigger", "async-api", "sync-api"])
      while (project[kind].length < workflowsOfAKind) project[kind].push(await save(project, plan(project, kind)));
  }
  told.clock = (await save(projects[0], single("clock", "standard", "crontab", { expr: "* * * * * *" }))).id;
  told.clockSince = Date.now();

  // The answer's body. Undefined when the connection broke: then nobody knows what the server has taken in.
  async function send({ owner }, path, body) {
    const silence = pause(60_000, "silence", { ref: false });
    const answer = await Promise.race([owner.send("POST", path, body).catch(() => undefined), silence]);
    assert.notEqual(answer, "silence", `neither an answer nor a closed connection: ${path}`);
    if (answer && !isFarewell(answer.body) && !isOutage(answer.body)) return answer.body;
    ++told.cutOff;
    await pause(20);
  }
  const post = (...request) => send(...request).then((body) => body && JSON.parse(body).response);

  async function start(project, path, body) {
    const answer = await post(project, path, body);
    if (!answer) return;
    assert.equal(answer.error, undefined);
    told.accepted.set(answer.uid, project);
  }

  async function callAndWait(project) {
    const [call, begin] = [++calls, Date.now()];
    const body = await send(project, pick(project["sync-api"]).path, { call });
    if (body === undefined) Date.now() - begin >= kCallTimeout && told.unanswered.add(call);
    else if (body.includes("execute timeout")) told.stopped.add(JSON.parse(body).response.uid);
    else told.outputs.set(call, body);
  }

  async function stopOne() {
    if (told.accepted.size === 0 || random(4)) return;
    const [uid, project] = [...told.accepted].at(-1 - random(Math.min(told.accepted.size, 20)));
    told.stopped.add(uid);
    const answer = await post(project, "/v1/execution/stop", { uid });
    if (answer) assert.deepEqual(answer, {});
  }

  const acts = [
    (project) => start(project, "/v1/workflow/test", plan(project, "start-trigger")),
    (project) => start(project, "/v1/workflow/run", { id: pick(project["start-trigger"]).id, data: "x" }),
    (project) => start(project, pick(project["async-api"]).path, { call: ++calls }),
    callAndWait,
    stopOne,
  ];

  async function answer(task, words) {
    const [kind, id, user, ...place] = task.split(" ");
    const person = projects.find((project) => project.user === user) ?? projects[0];
    const said = await post(person, ...waitingNodes[kind].answer(id, words, ...place));
    if (said) told.answers.get(task).push({ words, counts: !said.error });
  }

  async function findTasks() {
    const found = Object.entries(waitingNodes).map(async ([kind, { tasks }]) =>
      (await rows(`${tasks} limit 200`)).map(
        ({ id, user = "", run = "", node = "" }) => `${kind} ${id} ${user} ${run} ${node}`,
      ),
    );
    return (await Promise.all(found)).flat();
  }

  const answering = new Set();
  const answerAt = new Map();
  // Two answer each task at once, and somebody answers one whose run has long gone on.
  async function answerTasks(now = Date.now()) {
    const waiting = await findTasks();
    for (const task of waiting) if (!answerAt.has(task)) answerAt.set(task, now + answerDelay());
    // The first to wait comes first, of whatever kind it is: in a backlog, one kind would keep the others waiting.
    const due = waiting
      .filter((task) => !answering.has(task) && answerAt.get(task) <= now)
      .sort((one, other) => answerAt.get(one) - answerAt.get(other));
    const answerTwice = async (task) => {
      answering.add(task);
      if (!told.answers.has(task)) told.answers.set(task, []);
      await Promise.all([answer(task, `${++calls}`), answer(task, `${++calls}`)]);
      answering.delete(task);
    };
    await Promise.all(due.slice(0, kMaxAnswering - answering.size).map(answerTwice));
    if (told.answers.size) await answer(pick([...told.answers.keys()]), "late");
  }

  const callers = { told };

  // `count` callers work, each with a `rest` between two acts, while `torment(isOver)` runs. The first mistake ends it.
  // They hold back while more than `maxOpen` runs are open: a slow machine must get less work, and not a backlog.
  callers.workDuring = async (torment, { count, rest = 0, maxOpen = Infinity }) => {
    let isOver = false;
    let open = 0;
    const mistakes = [];
    const busy = async (act, milliseconds, mayAct = () => true) => {
      const pending = new Set();
      while (!isOver) {
        if (pending.size >= kMaxPending || !mayAct()) {
          await pause(50);
          continue;
        }
        const doing = act().catch((mistake) => (mistakes.push(mistake), (isOver = true)));
        pending.add(doing);
        await Promise.race([doing.then(() => pending.delete(doing)), pause(kPatience)]);
        if (milliseconds) await pause(milliseconds);
      }
      await Promise.all(pending);
    };
    const act = () => pick(acts)(pick(projects));
    const countOpen = async () => (open = (await rows("select id from open_run")).length);
    const everybody = Array.from({ length: count }, () => busy(act, rest, () => open <= maxOpen));
    everybody.push(busy(answerTasks, 50 + rest));
    if (maxOpen < Infinity) everybody.push(busy(countOpen, 200));
    try {
      await torment(() => isOver);
    } finally {
      isOver = true;
      await Promise.all(everybody);
    }
    if (mistakes.length) throw mistakes[0];
  };

  callers.noteEndings = async () => {
    const final = `select uid, end_at from {execution} e where status not in ${kOpen} order by uid desc limit 2000`;
    for (const { uid, end_at } of await rows(final)) if (!told.endings.has(uid)) told.endings.set(uid, end_at);
  };

  callers.switchClockOff = async () => {
    let answer;
    for (let tries = 0; !answer && tries < 100; ++tries)
      answer = await post(projects[0], "/v1/workflow/enabled", { id: told.clock });
    assert.ok(answer && !answer.error, JSON.stringify(answer));
  };

  callers.waitForTheRest = async () => {
    for (const end = Date.now() + 60_000; ; await pause(50)) {
      const left = await rows(`select uid, name from {execution} e where status in ${kOpen} limit 5`);
      if (left.length === 0) return;
      assert.ok(Date.now() < end, `these runs never end: ${JSON.stringify(left)}`);
      await answerTasks(Infinity);
    }
  };

  callers.summary = () =>
    `${told.accepted.size} accepted runs, ${told.stopped.size} of them stopped, ${told.outputs.size} calls, ` +
    `${told.answers.size} answers, ${told.cutOff} requests cut off`;
  return callers;
}
