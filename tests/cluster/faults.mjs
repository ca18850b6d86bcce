// What befalls a cluster in the torture. Each fault resolves when it has been put right again.
import { setTimeout as pause } from "node:timers/promises";

export const kTakenOver = "frozen for more than a lease";

const memberOf = ({ output }) => [...output.matchAll(/joined as member (\d+)/g)].at(-1)[1];

// Faults of one process, by name; each takes the process.
export function processFaults(cluster, lease, random) {
  const briefly = () => pause(100 + random(lease / 2));
  // Until the others have evicted it and have got on with its runs. Other faults may keep them from it.
  const beyondTheLease = async (server) => {
    const member = memberOf(server);
    const find = () => cluster.mariadb.query(`select id from cluster_member where id=${member}`).catch(() => [{}]);
    for (const end = Date.now() + 4 * lease; Date.now() < end && (await find()).length;) await pause(100);
    await pause(1200 + random(1000));
  };
  const linesOf = ({ lines }) => [lines.main, lines.redis, ...lines.shards];
  const anyOf = (list) => list[random(list.length)];

  const frozen = (wait, beforeThaw) => async (server) => {
    server.freeze();
    await wait(server);
    beforeThaw?.();
    server.thaw();
  };
  const broken = (how, choose, wait) => async (server) => {
    const lines = choose(server);
    for (const line of lines) line[how]();
    await wait(server);
    for (const line of lines) line.up();
  };
  // It wakes with runs that others have gone on with, and reaches their shards before it hears of its eviction.
  const frozenWithRuns = async (server) => {
    const owned = () => cluster.rows(`select uid from open_run where owner=${memberOf(server)}`).catch(() => []);
    for (const end = Date.now() + lease; Date.now() < end && (await owned()).length < 5;) await pause(20);
    await frozen(beyondTheLease, () => server.lines.main.silence())(server);
    await pause(1000);
    server.lines.main.up();
  };
  // "fence" is in the saves and claims, "app_inst" in the first save too, "run_signal" in callbacks and stops.
  const loseCommitAnswers = async ({ lines }) => {
    for (const after of ["fence", "app_inst", "run_signal"])
      await Promise.race([Promise.all(lines.shards.map((line) => line.loseCommitAnswer(after))), pause(700)]);
  };

  return {
    killed: (server) => server.kill().then(briefly).then(server.revive),
    "killed for more than a lease": (server) =>
      server
        .kill()
        .then(() => beyondTheLease(server))
        .then(server.revive),
    "ended in order": (server) => server.end().then(server.revive),
    "frozen briefly": frozen(briefly),
    [kTakenOver]: frozenWithRuns,
    "links reset": async (server) => linesOf(server).forEach((line) => line.reset()),
    "one link down": broken("down", (server) => [anyOf(linesOf(server))], briefly),
    "one link silent": broken("silence", (server) => [anyOf(linesOf(server))], briefly),
    "all links silent for more than a lease": broken("silence", linesOf, beyondTheLease),
    // It is evicted, while it goes on with its runs in the shards.
    "main database silent for more than a lease": broken("silence", ({ lines }) => [lines.main], beyondTheLease),
    "answers to commits lost": loseCommitAnswers,
  };
}

// Faults of what all processes share.
export function sharedFaults(cluster, lease, random) {
  const restarted = (store) => async () => {
    await store.kill();
    await pause(random(lease / 2));
    await store.start();
  };
  return {
    "Redis restarted empty": restarted(cluster.redis),
    "MariaDB restarted": restarted(cluster.mariadb),
    "one shard away": async () => {
      const shard = random(cluster.databases.length - 1);
      const lines = cluster.processes.map((server) => server.lines.shards[shard]);
      for (const line of lines) line.down();
      await pause(500 + random(lease / 2));
      for (const line of lines) line.up();
    },
  };
}
