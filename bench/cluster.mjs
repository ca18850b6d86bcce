// What a cluster costs and gains, as ratios beside their targets. Each installation has a MariaDB of its own that
// flushes every commit to disk. The two sides of a row take turns, so what else the machine does weighs on both alike.
//     scripts/build quenrift && node bench/cluster.mjs [seconds] [rounds] [row ...]        needs the package wrk
import { setTimeout as pause } from "node:timers/promises";
import { administrator, colleague } from "../tests/api/people.mjs";
import { startCluster } from "../tests/support/cluster.mjs";
import { call, post, processorSeconds, publish } from "./published_workflow.mjs";

// A side is the options of startCluster, and `called`: the role that gets the calls, if not all do.
const standalone = { name: "standalone", roles: ["both"], settings: { Mode: "standalone" } };
const one = { name: "one process", roles: ["both"] };
const three = { name: "three processes", roles: ["both", "both", "both"] };
const onWorker = { name: "on the worker", roles: ["crontab", "worker"], called: "worker" };
const onCrontab = { ...onWorker, name: "on crontab", called: "crontab" };
const split = { ...one, name: "weeks and shards", weekly: true, shards: 2 };

// The rate of the first side is to be at least `target` times that of the second.
const rows = {
  fast: { sides: [one, standalone], target: 0.9, engine: "fast" },
  standard: { sides: [one, standalone], target: 0.9 },
  three: { sides: [three, one], target: 0.9 },
  async: { sides: [onCrontab, onWorker], target: 0.5, trigger: "async-api" },
  shards: { sides: [split, one], target: 0.8, projects: 2 },
};

const seconds = Number(process.argv[2] ?? 5);
const rounds = Number(process.argv[3] ?? 3);
const chosen = process.argv.length > 4 ? process.argv.slice(4) : Object.keys(rows);
if (!(seconds >= 1 && rounds >= 1) || chosen.some((name) => !rows[name])) {
  console.error(`node bench/cluster.mjs [seconds] [rounds] [${Object.keys(rows).join(" ")}]`);
  process.exit(2);
}

const sum = (numbers) => numbers.reduce((total, number) => total + number, 0);
const median = (numbers) => {
  const sorted = [...numbers].sort((a, b) => a - b);
  return (sorted[(sorted.length - 1) >> 1] + sorted[sorted.length >> 1]) / 2;
};

// Publishes the row's workflow in each project, and resolves to its addresses at the processes that are called.
async function publishOn(cluster, side, { engine = "standard", projects = 1, trigger }) {
  const called = cluster.processes.filter(({ role }) => !side.called || role === side.called);
  const admin = await administrator(called[0]);
  const urls = [];
  for (let place = 0; place < projects; ++place) {
    const owner = await colleague(called[0], admin, `owner${place}`);
    // The hash could put both projects on one shard.
    if (side.shards) await cluster.redis.command("set", `owner_sharding_${owner.project}`, `shard${place}`);
    const { pathname } = new URL(await publish(called[0], owner, engine, { name: `call${place}`, trigger }));
    urls.push(...called.map(({ url }) => url + pathname));
  }
  return urls;
}

const count = async (cluster, from) => sum((await cluster.rows(`select count(*) n from ${from}`)).map(({ n }) => +n));
const countDone = (cluster) => count(cluster, "{execution} e where status='done'");
const processorTime = (cluster) => sum(cluster.processes.map((server) => processorSeconds(server.process.pid)));

async function waitForOpenRuns(cluster) {
  const deadline = Date.now() + 120_000;
  while (await count(cluster, "open_run")) {
    if (Date.now() > deadline) throw new Error("runs are still open after two minutes");
    await pause(25);
  }
}

// Runs that end per second. Asynchronous calls leave a backlog, whose time counts too.
async function measure(cluster, urls, row, duration) {
  const isStored = row.engine !== "fast";
  const doneBefore = await countDone(cluster);
  const [statementsBefore, processorBefore] = [await cluster.mariadb.status("Questions"), processorTime(cluster)];
  const began = performance.now();
  // A failed call has status 200 too. Stored runs are counted below; of the others, one is looked at under load.
  const takeSample = async () => (await fetch(urls[0], { method: "POST", body: call })).text();
  const [reports, sample] = await Promise.all([
    post(cluster.folder, urls, call, duration),
    isStored ? call : pause(duration * 500).then(takeSample),
  ]);
  await waitForOpenRuns(cluster);
  const elapsed = (performance.now() - began) / 1000;
  const statements = (await cluster.mariadb.status("Questions")) - statementsBefore;
  const processor = processorTime(cluster) - processorBefore;

  const answered = sum(reports.map(({ requests }) => requests));
  const runs = isStored ? (await countDone(cluster)) - doneBefore : answered;
  const errors = reports.flatMap((report) => report.errors);
  if (sample !== call) errors.push(`wrong answer: ${sample}`);
  if (runs < answered) errors.push(`${answered - runs} answered calls have no finished run`);
  const rate = row.trigger === "async-api" ? runs / elapsed : sum(reports.map((report) => report.rate));
  const costs = `${((processor * 1e6) / runs).toFixed(0).padStart(6)} µs  ${(statements / runs).toFixed(2)} statements each`;
  return { rate, errors, text: `${rate.toFixed(0).padStart(7)}/s  ${costs}  ${errors.join(", ")}` };
}

// Resolves to the row's line of the summary.
async function compare(name, row) {
  const starts = await Promise.allSettled(
    row.sides.map((side) => startCluster({ ...side, relays: false, flushes: true })),
  );
  try {
    const sides = await Promise.all(
      starts.map(async ({ value: cluster, reason }, place) => {
        if (reason) throw reason;
        const urls = await publishOn(cluster, row.sides[place], row);
        await measure(cluster, urls, row, 1); // opens the connections
        return { name: row.sides[place].name, cluster, urls, results: [] };
      }),
    );
    for (let round = 0; round < rounds; ++round)
      for (const side of round % 2 ? [...sides].reverse() : sides) {
        side.results.push(await measure(side.cluster, side.urls, row, seconds));
        console.log(name.padEnd(9) + side.name.padEnd(17) + side.results.at(-1).text);
      }
    const [first, second] = sides;
    const ratio = median(first.results.map(({ rate }, round) => rate / second.results[round].rate));
    const hasErrors = sides.some(({ results }) => results.some(({ errors }) => errors.length));
    const verdict = hasErrors ? "ERRORS" : ratio >= row.target ? "met" : "MISSED";
    return `${name.padEnd(9)}${`${first.name} / ${second.name}`.padEnd(32)}${ratio.toFixed(2)}  at least ${row.target}  ${verdict}`;
  } finally {
    await Promise.all(starts.map(({ value: cluster }) => cluster?.stop()));
  }
}

const summary = [];
for (const name of chosen) summary.push(await compare(name, rows[name]));
console.log(`\n${summary.join("\n")}`);
