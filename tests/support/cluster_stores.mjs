// The MariaDB and the Redis of a local cluster. Both can be killed and started again.
import { execFile, spawn } from "node:child_process";
import { randomBytes, randomInt } from "node:crypto";
import { existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { queryMariadb } from "./mariadb_client.mjs";

const run = promisify(execFile);
const env = { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` };

// A server that makes the file `socket` once it listens on `account.port`. It ends with this process at the latest.
function restartable(account, socket, command) {
  let child, exited;
  const start = async () => {
    let output = "";
    // Another program may hold the port: then the server ends, and another port is tried.
    for (let tries = 0; tries < 8; ++tries, account.port = 0) {
      account.port ||= randomInt(20000, 32000);
      await rm(socket, { force: true });
      child = spawn("setpriv", ["--pdeathsig", "KILL", ...command()], { env, detached: true, stdio: "pipe" });
      for (const stream of [child.stdout, child.stderr])
        stream.on("data", (piece) => (output = (output + piece).slice(-2000)));
      let hasEnded = false;
      exited = new Promise((resolve) => child.once("exit", resolve)).then(() => (hasEnded = true));
      while (!hasEnded && !existsSync(socket)) await pause(20);
      if (!hasEnded) return;
    }
    throw new Error(`${command()[0]} doesn't start:\n${output}`);
  };
  const kill = async () => {
    child?.kill("SIGKILL");
    await exited;
  };
  return { account, start, kill, restart: () => kill().then(start) };
}

// What it has committed outlives a kill. With `flushes` it would outlive a power cut, at the disk's speed.
export async function startMariadb(folder, databases, { flushes = false } = {}) {
  const password = randomBytes(12).toString("hex");
  const account = { host: "127.0.0.1", port: 0, database: databases[0], user: "quenrift", password };
  const [socket, setup] = [join(folder, "mariadb.socket"), join(folder, "setup.sql")];
  const options = [
    "--no-defaults",
    `--datadir=${join(folder, "mariadb")}`,
    `--tmpdir=${folder}`,
    `--user=${userInfo().username}`,
    "--skip-name-resolve",
    "--innodb-log-file-size=32M",
    `--innodb-flush-log-at-trx-commit=${flushes ? 1 : 2}`,
  ];
  await run("mariadb-install-db", [...options, "--auth-root-authentication-method=normal", "--skip-test-db"], { env });
  const statements = [
    ...databases.map((name) => `create database if not exists ${name};`),
    `create user if not exists quenrift identified by '${password}';`,
    "grant all on *.* to quenrift;",
    // Root has no password.
    "drop user if exists root@'127.0.0.1';",
  ];
  await writeFile(setup, statements.join("\n") + "\n");
  const mariadb = restartable(account, socket, () => [
    "mariadbd",
    ...options,
    `--socket=${socket}`,
    "--bind-address=127.0.0.1",
    `--port=${account.port}`,
    `--init-file=${setup}`,
    "--max-connections=1000",
    "--log-warnings=1",
  ]);

  mariadb.query = (sql, database = account.database) => queryMariadb(socket, database, sql);
  // The sum of the server's counters whose names are like `pattern`.
  mariadb.status = async (pattern) =>
    (await mariadb.query(`show global status like '${pattern}'`)).reduce((sum, row) => sum + Number(row.Value), 0);
  await mariadb.start();
  // The first answer comes when the setup is through. The socket is there a moment before it takes connections.
  await mariadb.query("select 1").catch(() => pause(1000).then(() => mariadb.query("select 1")));
  return mariadb;
}

// It keeps nothing: every start is empty.
export async function startEmptyRedis(folder) {
  const account = { host: "127.0.0.1", port: 0, password: randomBytes(12).toString("hex") };
  const [socket, settings] = [join(folder, "redis.socket"), join(folder, "redis.conf")];
  await writeFile(settings, `requirepass ${account.password}\nbind 127.0.0.1\nsave ""\nunixsocket ${socket}\n`);
  const redis = restartable(account, socket, () => ["redis-server", settings, "--dir", folder, "--port", account.port]);
  redis.command = async (...words) => {
    const options = { env: { ...env, REDISCLI_AUTH: account.password } };
    return (await run("redis-cli", ["-s", socket, ...words], options)).stdout.trim();
  };
  await redis.start();
  return redis;
}
