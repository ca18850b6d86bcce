// A cluster on this machine: MariaDB, Redis and real processes, each of which can be killed, frozen or cut off.
import { randomInt } from "node:crypto";
import { mkdir, mkdtemp, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startEmptyRedis, startMariadb } from "./cluster_stores.mjs";
import { clusterSettings } from "./databases.mjs";
import { makeLine, startRelay, startSharedRelay } from "./relay.mjs";
import { startOneServer } from "./server.mjs";

// `roles` has "crontab", "worker" or "both" for each process; they start together. `shards` is their number, `settings`
// are further keys of conf/app.conf. Without `relays` the processes speak to MariaDB and Redis directly, which is
// faster; then they have no `lines`. For `flushes` see startMariadb, for `args` and `env` startOneServer.
//
// Resolves to:
//   processes   servers as startOneServer gives them, with `role`, freeze(), thaw() and
//               `lines`: { main, redis, shards: [] }, see makeLine
//   add(role, settings)   starts one more
//   mariadb     kill(), start(), restart(), query(sql, database)
//   redis       kill(), start(), restart(), command(...words); it comes back with nothing but "sharding_dsn"
//   databases   their names: the main one, then the shards
//   rows(sql)   the rows from all databases together; {execution} and {app_inst} stand for all weeks of that table
//   stop()
export async function startCluster({
  roles = ["crontab", "worker", "both"],
  shards = 0,
  weekly = false,
  leaseSeconds = 15,
  settings = {},
  relays = true,
  flushes = false,
  args,
  env,
} = {}) {
  const folder = await mkdtemp(join(tmpdir(), "quenrift-cluster-"));
  const shardNames = Array.from({ length: shards }, (_, index) => `shard${index}`);
  const cluster = { folder, databases: ["quenrift", ...shardNames], processes: [] };
  const started = []; // also those that are not ready yet
  const listeners = [];

  const killAll = () => started.forEach((server) => server.process?.kill("SIGKILL"));
  process.on("exit", killAll);
  cluster.stop = async () => {
    killAll();
    process.off("exit", killAll);
    await Promise.all(started.map((server) => server.exited));
    for (const server of started) for (const line of server.lines?.shards ?? []) line.down();
    for (const listener of listeners) listener.stop();
    await Promise.all([cluster.mariadb?.kill(), cluster.redis?.kill()]);
    await rm(folder, { recursive: true, force: true });
  };

  const keep = (listener) => (listeners.push(listener), listener);

  // All processes read the same "sharding_dsn", so a shard has one address, behind which each has its own line.
  async function listShards() {
    const { account } = cluster.mariadb;
    const list = [];
    for (const [index, name] of shardNames.entries()) {
      const lineOf = (id) => started.find((server) => server.process?.pid === id)?.lines.shards[index];
      const { port } = relays ? keep(await startSharedRelay(account, lineOf)) : account;
      list.push({
        Index: index,
        Name: name,
        DSN: `${account.user}:${account.password}@tcp(127.0.0.1:${port})/${name}`,
      });
    }
    const { redis } = cluster;
    const startEmpty = redis.start;
    const set = () => redis.command("set", "sharding_dsn", JSON.stringify(list));
    redis.start = () => startEmpty().then(set);
    redis.restart = () => redis.kill().then(redis.start);
    await set();
  }

  async function startProcess(role, ownSettings) {
    const [mysql, redis] = [cluster.mariadb.account, cluster.redis.account];
    const lines = relays
      ? { main: keep(await startRelay(mysql)), redis: keep(await startRelay(redis)), shards: shardNames.map(makeLine) }
      : undefined;
    const keys = {
      NodeMode: role === "both" ? "" : role,
      LeaseSeconds: leaseSeconds,
      EnableSplitTable: weekly,
      EnableSharding: shards > 0,
      ...(settings.PublicHost && { httpport: randomInt(10100, 20000) }),
      ...settings,
      ...ownSettings,
    };
    const shared = clusterSettings(
      { ...mysql, port: (lines?.main ?? mysql).port },
      { ...redis, port: (lines?.redis ?? redis).port },
    );
    const prepare = (server) => {
      const freeze = () => server.process.kill("SIGSTOP");
      const thaw = () => server.process.kill("SIGCONT");
      started.push(Object.assign(server, { role, lines, freeze, thaw }));
      // What a link in its folder points to is closed to a process's scripts: here the other processes' folders.
      const links = { space: join(folder, "space"), neighbours: ".." };
      return Promise.all(Object.entries(links).map(([name, target]) => symlink(target, join(server.folder, name))));
    };
    const kept = shared.split("\n").filter((line) => !(line.split(" ")[0] in keys));
    const own = Object.entries(keys).map((pair) => pair.join(" = "));
    return startOneServer({
      settings: [...kept, ...own].join("\n"),
      parent: folder,
      prepare,
      port: keys.httpport,
      args,
      env,
    });
  }

  cluster.add = async (role, ownSettings = {}) => {
    const server = await startProcess(role, ownSettings);
    cluster.processes.push(server);
    return server;
  };

  cluster.rows = async (sql) => {
    const { query } = cluster.mariadb;
    const tables = sql.includes("{")
      ? await query("select table_schema db, table_name name from information_schema.tables")
      : [];
    const inDatabase = (database) =>
      sql.replace(/\{(execution|app_inst)\}/g, (_, table) => {
        const weeks = tables.filter(({ db, name }) => db === database && name.replace(/_\d{6}$/, "") === table);
        return `(${weeks.map(({ name }) => `select * from ${name}`).join(" union all ")})`;
      });
    return (await Promise.all(cluster.databases.map((database) => query(inDatabase(database), database)))).flat();
  };

  // Nothing may still be starting when a failure is cleaned up.
  async function all(promises) {
    await Promise.allSettled(promises);
    return Promise.all(promises);
  }

  try {
    await all([
      mkdir(join(folder, "space")),
      startMariadb(folder, cluster.databases, { flushes }).then((mariadb) => (cluster.mariadb = mariadb)),
      startEmptyRedis(folder).then((redis) => (cluster.redis = redis)),
    ]);
    if (shards) await listShards();
    cluster.processes.push(...(await all(roles.map((role) => startProcess(role)))));
  } catch (error) {
    await cluster.stop();
    throw error;
  }
  return cluster;
}
