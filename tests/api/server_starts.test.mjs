// What becomes of a start when something is in its way, and what it leaves for the next one.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startRelay } from "../support/relay.mjs";
import { startOneServer } from "../support/server.mjs";

const needsRoot = { skip: process.getuid() !== 0 && "only root can become another user" };

const settingsOf = ({ folder }) => readFileSync(join(folder, "conf/app.conf"), "utf8");

test("a database that goes away during the first start leaves it to the next one", needsRoot, async (t) => {
  const database = await startDatabase("mariadb");
  const line = await startRelay(database.account);
  let server;
  t.after(async () => {
    await server?.stop();
    line.stop();
    await database.stop();
  });

  const words = new RegExp(`ended with 2:[^]*see to MySQL at 127\\.0\\.0\\.1:${line.port}`);
  server = await startOneServer({
    settings: mysqlSettings({ ...database.account, port: line.port }),
    prepare: async ({ start }) => {
      // The trial that tells whether scripts can have system users of their own, and one of the last steps.
      for (const step of ["@trial", "store_in_db"]) {
        line.whenSent(step, () => {
          line.down();
          setTimeout(line.up, 30);
        });
        await assert.rejects(start(), words);
      }
    },
  });
  assert.match(settingsOf(server), /^EnableScriptUser = true$/m);
});
