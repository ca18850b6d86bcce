// Four processes on two shards with weekly tables are killed, frozen and cut off under load, and so are their
// databases. What they had accepted ends all the same: once, and as planned. The short form has each fault once;
// QUENRIFT_TORTURE=long goes on for five minutes, with new workflows each time. QUENRIFT_TORTURE_SEED repeats the
// draws, though not the timing; QUENRIFT_TORTURE_LOGS names a folder for the processes' output.
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, colleague, person } from "../api/people.mjs";
import { randomOf } from "../runs/random_workflow.mjs";
import { prepareCallers } from "../runs/torture_callers.mjs";
import {
  checkAnswers,
  checkClock,
  checkNothingIsLeft,
  checkOutside,
  checkRuns,
  missedTimes,
} from "../runs/torture_checks.mjs";
import { until } from "../api/trials.mjs";
import { startCluster } from "../support/cluster.mjs";
import { kTakenOver, processFaults, sharedFaults } from "./faults.mjs";
import { startPeer } from "./peer.mjs";

const long = process.env.QUENRIFT_TORTURE === "long";
const seconds = long ? 300 : 0;
const seed = Number(process.env.QUENRIFT_TORTURE_SEED ?? (long ? Date.now() % 1e6 : 1));
const timeout = (seconds * 2 + 300) * 1000;
const kLease = 2000;

const random = randomOf(seed);
let cluster, peer;

before(async () => {
  peer = await startPeer();
  const roles = ["crontab", "worker", "worker", "both"];
  // Few slots, so that workers hand runs over too.
  const settings = { MaxAppInstParallel: 4 };
  cluster = await startCluster({ roles, shards: 2, weekly: true, leaseSeconds: kLease / 1000, settings });
});

after(async () => {
  const logs = process.env.QUENRIFT_TORTURE_LOGS;
  for (const [place, server] of (logs && cluster?.processes.entries()) || [])
    await writeFile(join(logs, `${place}-${server.role}.log`), server.output);
  await cluster?.stop();
  peer?.stop();
});

const anyProcess = {
  get url() {
    return cluster.processes[random(cluster.processes.length)].url;
  },
};

// Somebody whose project lies in that shard. An empty Redis has signed him out: then he signs in again.
async function ownerIn(shard, admin) {
  let owner = await colleague(anyProcess, admin, `owner${shard}`);
  const { name, project } = owner;
  await cluster.redis.command("set", `owner_sharding_${project}`, `shard${shard}`);
  let signingIn;
  const signInAgain = async () => {
    const again = person(anyProcess, { Project: "0" });
    const answer = await Promise.race([again.signIn(name).catch(() => undefined), pause(2000)]);
    if (answer && !answer.error) owner = again;
    signingIn = undefined;
  };
  const send = async (...request) => {
    const sender = owner;
    const answer = await sender.send(...request);
    if (!answer.body.includes("loginVerificationError")) return answer;
    if (sender === owner) await (signingIn ??= signInAgain());
    throw new Error("signed out");
  };
  return { send };
}

// They wait while MariaDB is down.
async function rows(sql) {
  for (const end = Date.now() + 60_000; ; await pause(100))
    try {
      return await cluster.rows(sql);
    } catch (error) {
      if (!error.isOutage || Date.now() > end) throw error;
    }
}

// As a supervisor does: a start fails while a database is away, and is tried again.
function supervise(server) {
  server.upSince = Date.now();
  server.revive = async () => {
    for (const end = Date.now() + 60_000; ; await pause(200)) {
      const failure = await server.start().catch((error) => error);
      if (!failure) return (server.upSince = Date.now());
      if (!/ended with 2:/.test(failure.message) && !/unavailable/.test(failure.message)) throw failure;
      assert.ok(Date.now() < end, failure);
    }
  };
}

const shuffled = (list) =>
  list
    .map((item) => [random(1e6), item])
    .sort(([one], [other]) => one - other)
    .map(([, item]) => item);

// Two processes at a time have a fault, and one of the shared ones comes on top. Resolves to their number.
async function torment(callers, isOver) {
  const end = Date.now() + seconds * 1000;
  const healthy = [...cluster.processes];
  let count = 0;
  const inflict = async (name, fault) => {
    await callers.noteEndings();
    if (process.env.QUENRIFT_TORTURE_LOGS) console.log(new Date().toISOString(), name);
    ++count;
    await fault();
  };
  const onProcesses = async (faults) => {
    while (faults.length && !isOver()) {
      const [name, fault] = faults.pop();
      // "crontab" has no runs that another could take over.
      const server = shuffled(healthy).find(({ role }) => role !== "crontab" || !name.includes("lease"));
      healthy.splice(healthy.indexOf(server), 1);
      await inflict(`${cluster.processes.indexOf(server)}: ${name}`, () => fault(server));
      await pause(random(300));
      healthy.push(server);
    }
  };
  // Far enough apart for evictions, which wait for a lease without an outage.
  const onShared = async (faults) => {
    for (const [name, fault] of faults) if (!isOver()) await inflict(name, fault).then(() => pause(2 * kLease));
  };
  await pause(1000);
  do {
    const faults = Object.entries(processFaults(cluster, kLease, random));
    const shared = shuffled(Object.entries(sharedFaults(cluster, kLease, random)));
    // This one comes before any outage of a database, which could keep the others from taking its runs over.
    const first = onProcesses(faults.filter(([name]) => name === kTakenOver));
    const rest = shuffled(faults.filter(([name]) => name !== kTakenOver));
    await Promise.all([first.then(() => Promise.all([onProcesses(rest), onShared(shared)])), onProcesses(rest)]);
  } while (Date.now() < end && !isOver());
  return count;
}

// A caller isn't told why the database failed him, so the log must show that it was always an outage. Votes that come
// too late have the same code.
function checkInternalErrors() {
  const lines = cluster.processes.flatMap(({ output }) => output.match(/code:internalError.*/g) ?? []);
  assert.deepEqual(
    lines.filter((line) => !/unavailable|submit error/.test(line)),
    [],
  );
}

test("runs end once and as planned, whatever befalls the processes and their databases", { timeout }, async () => {
  cluster.processes.forEach(supervise);
  const admin = await administrator(cluster.processes[0]);
  const owners = await Promise.all([ownerIn(0, admin), ownerIn(1, admin)]);
  const isOutage = (body) => /"message":"(internalError|\w+ unavailable|execution \w+ can't be stored .*)"/.test(body);
  // Some callbacks come just when their run is given up for resting, after two leases.
  const answerDelay = () => (random(8) ? 0 : 2 * kLease + random(1500));
  const callers = await prepareCallers({
    random,
    owners,
    rows,
    workflowsOfAKind: 6,
    isOutage,
    answerDelay,
    peer: peer.url,
  });
  const { told } = callers;

  let faults;
  await callers.workDuring(async (isOver) => (faults = await torment(callers, isOver)), {
    count: 6,
    rest: 100,
    maxOpen: 60,
  });

  // A scheduling process starts a run for each second, or says that it was frozen or cut off until the next one had come.
  const schedulers = cluster.processes.filter(({ role }) => role !== "worker");
  const upTimes = schedulers.map(({ upSince }) => [Math.max(upSince, told.clockSince), Date.now()]);
  const isWhole = async () => (await missedTimes(rows, told, upTimes, cluster.processes)).length === 0;
  await until(isWhole, "due times are left out");
  await callers.switchClockOff();
  await callers.waitForTheRest();
  await until(async () => (await rows("select uid from open_run")).length === 0, "open_run keeps rows");
  const codes = await Promise.all(cluster.processes.map((server) => server.end()));

  const logged = (words) => cluster.processes.reduce((sum, { output }) => sum + output.split(words).length - 1, 0);
  console.log(
    `seed ${seed}: ${faults} faults, ${callers.summary()}, ${peer.hits.size} outside nodes, ` +
      `${logged("was evicted")} evictions of the living, ${logged("has taken the run over")} saves fenced off`,
  );
  assert.deepEqual(codes, [0, 0, 0, 0]);
  await checkRuns(rows, told);
  await checkOutside(rows, peer.hits, { template: "api-request", answer: "served" });
  checkInternalErrors();
  await checkAnswers(rows, told);
  await checkClock(rows, told, upTimes, cluster.processes);
  await checkNothingIsLeft(rows);
  for (const shard of cluster.databases.slice(1))
    assert.ok(
      (await cluster.mariadb.query("select id from sub_execution limit 1", shard)).length,
      `${shard} is unused`,
    );
});
