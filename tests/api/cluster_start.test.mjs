// Real processes on one MariaDB and one Redis: how they start, what they share, and what ends a start.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { after, before, test } from "node:test";
import { clusterSettings, mysqlSettings, startDatabase, startRedis } from "../support/databases.mjs";
import { startRelay } from "../support/relay.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, person } from "./people.mjs";
import { until } from "./trials.mjs";

let database, redis, relay, settings;
const redisTarget = {};
const servers = [];

function query(sql) {
  const { host, port, user, password } = database.account;
  const options = ["--no-defaults", "-NB", "-h", host, "-P", port, "-u", user, database.account.database];
  return execFileSync("mariadb", [...options, "-e", sql], { env: { ...process.env, MYSQL_PWD: password } })
    .toString()
    .trim();
}

// The cluster's settings with these keys changed; an empty value leaves one out.
function changed(keys) {
  const kept = settings.split("\n").filter((line) => !(line.split(" ")[0] in keys));
  return [...kept, ...Object.entries(keys).map((pair) => pair.join(" = "))].join("\n");
}

before(async () => {
  [database, redis] = await Promise.all([startDatabase("mariadb"), startRedis()]);
  relay = await startRelay(Object.assign(redisTarget, redis.account));
  settings = clusterSettings(database.account, { ...redis.account, port: relay.port });
  const starts = ["", "crontab", "", "worker"].map((NodeMode) => startServer({ settings: changed({ NodeMode }) }));
  const results = await Promise.allSettled(starts);
  servers.push(...results.flatMap((result) => result.value ?? []));
  for (const { reason } of results) assert.ifError(reason);
});

after(async () => {
  await Promise.all(servers.map((server) => server.stop()));
  relay?.stop();
  await Promise.all([redis?.stop(), database?.stop()]);
});

test("processes that start together on an empty database make one administrator", () => {
  assert.equal(query("select count(*) from user"), "1");
  assert.equal(query("select count(distinct node_number) from cluster_member"), "4");
  for (const server of servers) assert.doesNotMatch(server.output, /\[ERROR\]/);
});

test("no click upgrades just the process that happens to answer", async () => {
  // On a busy machine, the relay to Redis may have stood still for longer than a server waits.
  let admin;
  await until(async () => (admin = await administrator(servers[0])).cookie, "nobody can sign in");
  const { error } = await admin.get("/v1/system/upgrade");
  assert.match(error.message, /each process of a cluster/);
});

test('"/" answers OK, and there is no editor', async () => {
  const stranger = person(servers[0]);
  assert.equal((await stranger.send("GET", "/")).body, "OK");
  assert.equal((await stranger.send("GET", "/index.html")).status, 404);
});

test("a session holds in every process, and an outage of Redis signs nobody out", async () => {
  const { cookie } = await administrator(servers[0]);
  const elsewhere = Object.assign(person(servers[3]), { cookie });
  const errorCode = async () => (await elsewhere.get("/v1/system/node")).error?.code;
  const { list } = await elsewhere.get("/v1/system/node");
  assert.equal(list.length, 1);
  assert.ok(list[0].mem.total > list[0].mem.used && list[0].mem.used > 1 && list[0].mem.total < 1e8);

  relay.down();
  assert.match((await elsewhere.get("/v1/system/node")).error.message, /unavailable/);
  relay.up();
  await until(async () => !(await errorCode()), "the session doesn't come back");

  await redis.stop();
  redis = await startRedis(redis.account.password);
  Object.assign(redisTarget, redis.account);
  await until(async () => (await errorCode()) === "loginVerificationError", "an empty Redis has no session");
  assert.equal((await elsewhere.signIn("quenrift", servers[3].password)).error, undefined);
  assert.equal(await errorCode(), undefined);
});

test("the log says why Redis stays away", async () => {
  const { host, port, password } = redis.account;
  const require = (old, wanted) => {
    const env = { ...process.env, REDISCLI_AUTH: old };
    execFileSync("redis-cli", ["-h", host, "-p", port, "config", "set", "requirepass", wanted], { env });
  };
  require(password, "another-s3cret");
  relay.reset();
  try {
    await until(() => /Redis is away: .*WRONGPASS/.test(servers[0].output), "no line says it");
  } finally {
    require("another-s3cret", password);
  }
  assert.ok(!servers[0].output.includes(password));
});

for (const [keys, words, env] of [
  [{ Mode: "clustre" }, /Mode is "clustre"/],
  [{ NodeMode: "cron" }, /NodeMode is "cron"/],
  [{ Mode: "standalone", NodeMode: "cron" }, /NodeMode is "cron"/],
  [{ DbDriver: "" }, /needs the setting DbDriver/],
  [{ DbDriver: "mariadb" }, /DbDriver is "mariadb"/],
  [{ RedisIp: "" }, /needs the setting RedisIp/],
  [{ RedisPort: 1 }, /Redis at 127.0.0.1:1 .*RedisPort/],
  [{ RedisPassword: "wrong-s3cret" }, /RedisPassword.*WRONGPASS/],
  [{ MysqlPassword: "wrong-s3cret" }, /MysqlPassword.*Access denied/],
  [{ EmailApprovalLinkKey: "" }, /EmailApprovalLinkKey is missing/],
  [{ CredentialKey: "wrong-s3cret-key" }, /CredentialKey .* differs/],
  [{ LeaseSeconds: 5 }, /LeaseSeconds is "5" here and "15" there/],
  [{ Mode: "standalone" }, /Mode is "standalone" here and "cluster" there/],
  [{}, /time zone .* "UTC\+13.25 in January/, { TZ: "<+1315>-13:15" }],
])
  test(`the start ends with code 2 and says what to mend: ${JSON.stringify(env ?? keys)}`, async () => {
    const start = startServer({ settings: changed(keys), env }).then((server) => servers.push(server));
    await assert.rejects(start, ({ message }) => {
      assert.match(message, /ended with 2:/);
      assert.match(message, words);
      for (const secret of ["s3cret", database.account.password, redis.account.password])
        assert.ok(!message.includes(secret));
      return true;
    });
  });

test("a restart in the same folder replaces the killed process at once, and an orderly end leaves no row", async () => {
  await servers[3].kill();
  await servers[3].start();
  assert.equal(query("select count(*) from cluster_member"), "4");
  assert.deepEqual(await Promise.all(servers.map((server) => server.end())), [0, 0, 0, 0]);
  assert.equal(query("select (select count(*) from cluster_member) + (select count(*) from database_lock)"), "0");
});

test("an evicted process whose node number is taken ends with code 2, also without Redis", async () => {
  const secrets = "Salt = salt-of-all\nCredentialKey = 0123456789abcdef";
  const server = await startServer({ settings: `${mysqlSettings(database.account)}\n${secrets}\nLeaseSeconds = 2` });
  servers.push(server);
  query("update cluster_member set id = id + 100, folder = 'another'");
  assert.equal(await server.exited, 2);
  await until(() => /node number \d+ is taken/.test(server.output), "no line says why");
});
