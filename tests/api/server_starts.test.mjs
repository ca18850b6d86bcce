// What becomes of a start when something is in its way, and what it leaves for the next one.
import assert from "node:assert/strict";
import { test } from "node:test";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startRelay } from "../support/relay.mjs";
import { startOneServer } from "../support/server.mjs";

test("a database that goes away during the start ends it with the reason", async (t) => {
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
      line.whenSent("store_in_db", () => {
        line.down();
        setTimeout(line.up, 30);
      });
      await assert.rejects(start(), words);
    },
  });
});
