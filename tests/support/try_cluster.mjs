// The body of scripts/cluster.
import { randomBytes } from "node:crypto";
import { parseArgs } from "node:util";
import { startCluster } from "./cluster.mjs";
import { startProxy } from "./proxy.mjs";

function fail(message) {
  console.error(`cluster: ${message}`);
  process.exit(2);
}

function readOptions() {
  const options = {
    port: { type: "string", default: "9981" },
    shards: { type: "string", default: "0" },
    weekly: { type: "boolean", default: false },
  };
  try {
    const { port, shards, weekly } = parseArgs({ options }).values;
    if (!/^\d+$/.test(port + shards)) throw new Error("--port and --shards take a number");
    return { port: Number(port), shards: Number(shards), weekly };
  } catch (error) {
    fail(`${error.message}\nscripts/cluster [--port 9981] [--shards N] [--weekly]`);
  }
}

const { port, shards, weekly } = readOptions();
const interrupted = new Promise((resolve) =>
  ["SIGINT", "SIGTERM", "SIGHUP"].forEach((name) => process.on(name, resolve)),
);
const proxy = await startProxy(port).catch((error) => fail(`${error.message}; choose another port with --port`));

console.log("Starting MariaDB, Redis and three processes ...");
const settings = { ...proxy.settings, InitPassword: randomBytes(9).toString("hex") };
const cluster = await startCluster({ shards, weekly, settings, relays: false }).catch((error) => fail(error.message));
proxy.servers = cluster.processes;

for (const server of cluster.processes) {
  const name = `${server.role.padEnd(7)}  process ${server.process.pid}`;
  console.log(`${name}  ${server.url}  log: ${server.folder}/logs`);
  server.exited.then((code) => proxy.servers.length && console.log(`${name}  has ended (${code})`));
}
console.log(`MariaDB: mariadb --no-defaults -uroot -S ${cluster.folder}/mariadb.socket quenrift`);
console.log(`The cluster is ready at ${proxy.url}; sign in as "quenrift" with the password ${settings.InitPassword}`);
console.log("Kill or freeze a process and watch the runs go on. Ctrl-C ends the cluster and deletes its data.");

await interrupted;
proxy.servers = [];
proxy.stop();
await cluster.stop();
