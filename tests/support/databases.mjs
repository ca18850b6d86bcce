// Databases of their own for a test, gone when it stops them.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { connect, createServer } from "node:net";
import { fileURLToPath } from "node:url";

// Runs scripts/with-KIND until stop(). Resolves to the parts of the address that it hands on, and stop().
async function startThroughScript(kind, variables = {}) {
  const script = fileURLToPath(new URL(`../../scripts/with-${kind}`, import.meta.url));
  const shell = 'echo "$QUENRIFT_TEST_MYSQL$QUENRIFT_TEST_POSTGRES$QUENRIFT_TEST_REDIS"; cat';
  const env = {
    ...process.env,
    ...variables,
    QUENRIFT_TEST_MYSQL: "",
    QUENRIFT_TEST_POSTGRES: "",
    QUENRIFT_TEST_REDIS: "",
  };
  const child = spawn(script, ["sh", "-c", shell], { env, stdio: ["pipe", "pipe", "inherit"] });
  const exited = new Promise((resolve) => child.once("exit", resolve));
  const address = await new Promise((resolve, reject) => {
    child.stdout.once("data", (line) => resolve(String(line).trim()));
    exited.then((code) => reject(new Error(`${script} ended with ${code}`)));
  });
  const stop = () => {
    child.stdin.end();
    return exited;
  };
  return { parts: address.split(":"), stop };
}

// `kind` is "mariadb" or "postgres". Resolves to the address's parts as a credential takes them, and stop().
export async function startDatabase(kind) {
  const { parts, stop } = await startThroughScript(kind);
  const [host, port, database, user, password] = parts;
  return { account: { host, port: Number(port), database, user, password }, stop };
}

// It is empty. Without `wantedPassword` it draws one.
export async function startRedis(wantedPassword = "") {
  const { parts, stop } = await startThroughScript("redis", { QUENRIFT_TEST_REDIS_PASSWORD: wantedPassword });
  const [host, port, password] = parts;
  return { account: { host, port: Number(port), password }, stop };
}

// Stands between a client and a database. It passes everything on, until the client has sent `stallsAt` (a text; ""
// from the start): then the answers come a byte at a time, too slowly to ever end.
export async function startStallingRelay(account, stallsAt) {
  const sockets = [];
  const relay = { stalled: 0 };
  const server = createServer((client) => {
    const database = connect(account.port, account.host);
    let held;
    const stall = () => {
      ++relay.stalled;
      held = [];
      const drip = setInterval(() => held.length && client.write(Buffer.from([held.shift()])), 900);
      client.on("close", () => clearInterval(drip));
    };
    if (stallsAt === "") stall();
    client.on("data", (piece) => {
      if (!held && (piece.includes(stallsAt) || piece.includes(stallsAt, 0, "utf16le"))) stall();
      database.write(piece);
    });
    database.on("data", (piece) => (held ? held.push(...piece) : client.write(piece)));
    for (const socket of [client, database]) socket.on("error", () => {});
    client.on("close", () => database.destroy());
    sockets.push(client);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  relay.account = { ...account, port: server.address().port };
  relay.stop = () => {
    for (const socket of sockets) socket.destroy();
    server.close();
  };
  return relay;
}

// The lines of conf/app.conf for a server that keeps its own data in this MariaDB.
export function mysqlSettings({ host, port, database, user, password }) {
  const keys = { MysqlHost: host, MysqlPort: port, MysqlDb: database, MysqlUser: user, MysqlPassword: password };
  return ["DbDriver = mysql", "httpport = 0", ...Object.entries(keys).map((pair) => pair.join(" = "))].join("\n");
}

// The settings for a process of a cluster, with the secrets that all of them share.
export function clusterSettings(mysql, redis) {
  const keys = {
    Mode: "cluster",
    RedisIp: redis.host,
    RedisPort: redis.port,
    RedisPassword: redis.password,
    InitPassword: "First-password-1",
    Salt: "salt-of-all",
    CredentialKey: "0123456789abcdef",
    EmailApprovalLinkKey: "link-key",
  };
  return [mysqlSettings(mysql), ...Object.entries(keys).map((pair) => pair.join(" = "))].join("\n");
}
