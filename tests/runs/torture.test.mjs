// The server is killed under load and started again, many times. What it had accepted ends all the same: once, and as
// planned. QUENRIFT_TORTURE=long goes on for five minutes, with new workflows each time.
import { execFile } from "node:child_process";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { randomOf } from "./random_workflow.mjs";
import { prepareCallers } from "./torture_callers.mjs";
import { checkAnswers, checkClock, checkNothingIsLeft, checkRuns } from "./torture_checks.mjs";

const long = process.env.QUENRIFT_TORTURE === "long";
const seconds = long ? 300 : 7;
const seed = long ? Date.now() % 1e6 : 1;
const timeout = (seconds * 2 + 120) * 1000;

let server;

before(async () => {
  server = await startServer();
});

after(async () => {
  await server?.stop();
});

// Beside the others: they go on while the database is read.
async function rows(sql) {
  const words = ["-json", "-cmd", ".timeout 10000", join(server.folder, "quenrift.db"), sql.replace(/[{}]/g, "")];
  const { stdout } = await promisify(execFile)("sqlite3", words, { maxBuffer: 2 ** 30 });
  return stdout ? JSON.parse(stdout) : [];
}

test("runs end once and as planned, however often the server is killed", { timeout }, async () => {
  const random = randomOf(seed);
  const callers = await prepareCallers({ random, owners: [await administrator(server)], rows, workflowsOfAKind: 12 });

  const upTimes = []; // between a start and the next kill
  const killAgainAndAgain = async (isOver) => {
    for (const end = Date.now() + seconds * 1000; Date.now() < end && !isOver();) {
      const up = Date.now();
      await pause(random(5) ? 200 + random(1500) : 4000);
      await callers.noteEndings();
      upTimes.push([up, Date.now()]);
      await server.kill();
      await server.start();
    }
  };
  // Runs are started faster than their callbacks are answered: without a limit, minutes of backlog would pile up.
  await callers.workDuring(killAgainAndAgain, { count: 12, maxOpen: 400 });
  await callers.switchClockOff();
  await callers.waitForTheRest();
  await server.end(); // what is still on its way to the database arrives
  console.log(`seed ${seed}: ${upTimes.length} kills, ${callers.summary()}`);

  await checkRuns(rows, callers.told);
  await checkNothingIsLeft(rows);
  await checkAnswers(rows, callers.told);
  await checkClock(rows, callers.told, upTimes, [server]);
});
