// What must hold after a torture. `told` is what its callers remember; for `rows` see prepareCallers.
import assert from "node:assert/strict";
import { kOpen } from "./torture_callers.mjs";
import { waitingNodes } from "./waiting_nodes.mjs";

export async function checkRuns(rows, told) {
  const columns = "uid, p_uid parent, name, status, end_at, workflow_output, trigger_data, error";
  const runs = await rows(`select ${columns} from {execution} e`);
  const byUid = new Map(runs.map((run) => [run.uid, { ...run, starts: {} }]));
  assert.equal(byUid.size, runs.length, "a uid repeats");
  for (const uid of told.accepted.keys()) assert.ok(byUid.has(uid), `the accepted run ${uid} is lost`);
  for (const [uid, end] of told.endings) assert.equal(byUid.get(uid).end_at, end, `${uid} ended twice`);

  const instances = await rows("select uid, execution_uid run, node_id node from {app_inst} i");
  assert.equal(new Set(instances.map(({ uid }) => uid)).size, instances.length, "an instance's uid repeats");
  for (const { run, node } of instances) byUid.get(run).starts[node] = (byUid.get(run).starts[node] ?? 0) + 1;

  const seen = new Set();
  for (const run of byUid.values()) {
    const planned = told.plans.get(run.name);
    if (!planned) {
      // Whatever ends a run that waits for a child stops the child, too.
      const wasLeft = run.status === "stop" && ["stop", "error"].includes(byUid.get(run.parent)?.status);
      assert.ok(run.status === "done" || wasLeft, `${run.name} ${run.uid} ${run.status} ${run.error}`);
      continue;
    }
    const call = run.name.includes("api") ? JSON.parse(run.trigger_data).Body.call : undefined;
    assert.ok(!call || !seen.has(call), `call ${call} ran twice`);
    seen.add(call);
    const story = `${run.uid} ${run.status} ${run.error} ${JSON.stringify(run.starts)}\n${JSON.stringify(planned)}`;
    const wasStopped = run.status === "stop" && (told.stopped.has(run.uid) || told.unanswered.has(call));
    const wasRefused = run.error.includes("its caller got an error");
    if (wasRefused) assert.ok(!told.accepted.has(run.uid) && !told.outputs.has(call), story);
    if (wasStopped || wasRefused) {
      for (const [node, times] of Object.entries(run.starts)) assert.ok(times <= (planned.starts[node] ?? 0), story);
      continue;
    }
    const output = planned.reaches ? String(call ?? "reached") : "";
    assert.deepEqual([run.status, run.workflow_output], [planned.status, output], story);
    assert.deepEqual(run.starts, planned.starts, story);
    // A "stop" node answers the caller at once, while other branches go on.
    if (!told.outputs.has(call) || planned.status === "stop") continue;
    if (planned.status === "error" && !output)
      assert.match(told.outputs.get(call), new RegExp(`${run.uid} failed`), story);
    else assert.equal(told.outputs.get(call), output, story);
  }
  for (const [call, body] of told.outputs) assert.ok(seen.has(call), `call ${call} has no run, but the answer ${body}`);
}

export async function checkNothingIsLeft(rows) {
  const leftovers = {
    "{app_inst}": `status in ${kOpen}`,
    delay_appinst_queue: "true",
    form_inst: "status='todo'",
    form_inst_operation: "status=0",
    sub_execution: "c_status<>'done'",
    open_run: "true",
    run_signal: "true",
    approval: "status=0",
    approval_operation: "status=0",
  };
  for (const [table, condition] of Object.entries(leftovers))
    assert.deepEqual(await rows(`select * from ${table} t where ${condition} limit 3`), []);
}

// Each try of these nodes reaches the outside once at most, and none without a row that tells of it. `hits` has their
// number by "/RUN/NODE"; a node that got through holds the `answer`. After a crash, some kinds try `again` without counting.
export async function checkOutside(rows, hits, { template, answer, again = 0 }) {
  const nodes = await rows(
    `select execution_uid run, node_id node, tries, apps like '%${answer}%' served from {app_inst} i
     where template='${template}'`,
  );
  const byPath = new Map(nodes.map((node) => [`/${node.run}/${node.node}`, node]));
  for (const [path, count] of hits) {
    assert.ok(byPath.has(path), `${path} was called, and no row says so`);
    assert.ok(
      count <= Number(byPath.get(path).tries) + 1 + again,
      `${path}: ${count} calls, ${byPath.get(path).tries} retries`,
    );
  }
  const served = [...byPath].filter(([, node]) => Number(node.served));
  for (const [path] of served) assert.ok(hits.has(path), `${path} was never called`);
  assert.ok(served.length > 0);
}

export async function checkAnswers(rows, told) {
  const given = new Map();
  for (const [kind, { stored, read = String }] of Object.entries(waitingNodes))
    for (const { id, words } of await rows(stored)) given.set(`${kind} ${id}`, read(words));
  for (const [task, all] of told.answers) {
    const id = task.split(" ", 2).join(" ");
    assert.ok(given.has(id), `the task is gone: ${task}`);
    const counting = all.filter(({ counts }) => counts);
    assert.ok(counting.length <= 1, `two were told that their answer counts: ${task}`);
    if (counting.length) assert.equal(given.get(id), counting[0].words, task);
  }
}

// The seconds of the spans, each [from, to] in milliseconds, for which the clock has started no run, though none of these
// servers has said that this one is left out because the next has come.
export async function missedTimes(rows, told, spans, servers) {
  const logged = await rows(`select due from crontab_log where workflow_id=${told.clock}`);
  const leftOut = new RegExp(`workflow ${told.clock} can't start its run of (\\S+ \\S+):`, "g");
  const said = servers.flatMap(({ output }) =>
    [...output.matchAll(leftOut)].map(([, time]) => Date.parse(time) / 1000),
  );
  const times = new Set([...logged.map(({ due }) => Number(due)), ...said]);
  const missed = [];
  for (const [from, to] of spans)
    for (let time = Math.ceil(from / 1000) + 1; time < to / 1000 - 2; ++time) if (!times.has(time)) missed.push(time);
  return missed;
}

// No second has two runs, and each within `upTimes` has one, unless one of the servers has said that it is left out.
export async function checkClock(rows, told, upTimes, servers) {
  const logged = await rows(`select due, execution_uid uid from crontab_log where workflow_id=${told.clock}`);
  const runs = await rows(`select uid from {execution} e where workflow_id=${told.clock}`);
  const uids = (list) => list.map(({ uid }) => uid).sort();
  assert.deepEqual(uids(runs), uids(logged));
  assert.equal(new Set(logged.map(({ due }) => due)).size, logged.length, "a due time came twice");
  assert.deepEqual(await missedTimes(rows, told, upTimes, servers), [], "nothing ran at these times");
}
