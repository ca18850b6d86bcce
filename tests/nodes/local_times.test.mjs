// Some nodes give times as the server's local time, without an offset. Here the server is ahead of UTC.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { endOfRun, node } from "../api/trials.mjs";

let server;
let owner;
before(async () => {
  server = await startServer({ env: { TZ: "Europe/Berlin" } });
  owner = await colleague(server, await administrator(server), "owner");
});
after(() => server?.stop());

const inMinutes = (minutes) => new Date(Date.now() + minutes * 60_000);
const inBerlin = (time) => time.toLocaleString("sv-SE", { timeZone: "Europe/Berlin" });

// Resolves to the outputs of each node.
async function run(...apps) {
  const started = await owner.post("/v1/workflow/test", {
    name: "Times",
    desc: "",
    engine: "standard",
    apps,
  });
  assert.equal(started.error, undefined);
  await endOfRun(owner, started.uid);
  const { apps: ended } = await owner.post("/v1/execution/get", started);
  return Object.fromEntries(ended.map(({ instId, runtime }) => [instId, runtime.error || runtime.output]));
}

const isBefore = (value1, value2) => ({
  type: "Date&Time",
  value1,
  operation: "2006-01-02 15:04:05#before",
  value2,
});
// Goes on with the next node either way.
const compare = (instId, condition, next) =>
  node(instId, "IF", { condition_list: [condition], relation: "and", true: next, false: next }, next);

const clock = ["crontab", { expr: "0 0 1 1 *" }];
const form = ["form-trigger", { form: "any", debug_data: "{}" }];
const sources = [
  ["{{start.output.0}}", clock],
  ["{{start.output.0.createAt}}", form],
  ["{{start.output.0.submitList.0.submitAt}}", form],
  ["{{start.startAt}}", clock],
];

for (const [now, start] of sources)
  test(`${now} of a ${start[0]} is the same moment everywhere`, async () => {
    const columns = [
      { name: "due", unique: false, type: "datetime" },
      { name: "text", unique: false, type: "string" },
    ];
    const { uid } = await owner.post("/v1/data_table/create", { name: "Tasks", columns });
    for (const minutes of [-30, 30])
      await owner.post("/v1/data_table/add_row", { uid, data: { due: inMinutes(minutes).toISOString() } });
    const find = (operator) => ({ table_uid: uid, filters: [{ column: "due", operator, value: now }] });
    const late = "{{late.output.0.rows.0.due}}";
    const soon = "{{soon.output.0.rows.0.due}}";
    const rows = [{ due: now, text: now }];
    const repeated = node("repeated", "for-loop", { loop: 1 }, "cells");
    repeated.loopHandler = { loopType: "for", maxIteration: 3, enableStopCond: true, stopCond: isBefore(now, soon) };

    const outputs = await run(
      node("start", ...start, "late"),
      node("late", "data-table-query", find("lt"), "soon"),
      node("soon", "data-table-query", find("gt"), "isLate"),
      compare("isLate", isBefore(late, now), "isSoon"),
      compare("isSoon", isBefore(now, soon), "isTyped"),
      // What people type beside a local time is local, too.
      compare("isTyped", isBefore(inBerlin(inMinutes(-30)), now), "repeated"),
      repeated,
      node("cells", "data-table-insert", { table_uid: uid, rows }, "json"),
      node("json", "data-table-insert", { table_uid: uid, rows: JSON.stringify(rows) }),
    );
    assert.deepEqual([outputs.late[0].total, outputs.soon[0].total], [1, 1]);
    const { isLate, isSoon, isTyped } = outputs;
    assert.deepEqual({ isLate, isSoon, isTyped }, { isLate: [true], isSoon: [true], isTyped: [true] });
    assert.equal(outputs.repeated.length, 1);

    const added = (await owner.post("/v1/data_table/rows", { uid, limit: 10 })).rows.filter(({ text }) => text);
    assert.equal(added.length, 2);
    for (const { due, text } of added) {
      assert.ok(Math.abs(Date.now() - new Date(due)) < 60_000, due);
      assert.match(text, /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(\.\d{3})?$/);
    }
  });
