// An hour with one server on SQLite: see soak.mjs.
import { execFile } from "node:child_process";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { promisify } from "node:util";
import { startEmptyRedis } from "../support/cluster_stores.mjs";
import { startServer } from "../support/server.mjs";
import { startOutside } from "./outside.mjs";
import { soak, timeout } from "./soak.mjs";

let outside, server, redis;
before(async () => {
  outside = await startOutside();
  server = await startServer({ settings: outside.settings });
  redis = await startEmptyRedis(server.folder);
});
after(async () => {
  await redis?.kill();
  await server?.stop();
  outside?.stop();
});

async function rows(sql) {
  const words = ["-json", "-cmd", ".timeout 10000", join(server.folder, "quenrift.db"), sql.replace(/[{}]/g, "")];
  const { stdout } = await promisify(execFile)("sqlite3", words, { maxBuffer: 2 ** 30 });
  return stdout ? JSON.parse(stdout) : [];
}

test("one server serves everybody, however often it is killed", { timeout }, () =>
  soak({ processes: [server], server, rows, redis, outside, recovery: 10_000 }),
);
