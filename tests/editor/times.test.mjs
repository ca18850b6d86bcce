// How people read times whose browser is in another zone than the server.
import assert from "node:assert/strict";
import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";
import { load } from "./modules.mjs";

let server;
let owner;
let page;

withEditor(
  async ({ server: started, browser }) => {
    server = started;
    owner = await administrator(server);
    page = await browser.administrator({ timezoneId: "America/Sao_Paulo" });
  },
  { env: { TZ: "Asia/Kolkata" } },
);

test("a file, a task and a moment in a table are shown by the reader's clock, and changed by it", async () => {
  await owner.post("/v1/file/update", { filename: "notes.txt", key: "notes.txt", content: "", create: true });
  const { uuid } = (await owner.post("/v1/project/list")).list[0];
  const evening = new Date("2026-03-01T23:30:00-03:00");
  await utimes(join(server.folder, "space", uuid, "notes.txt"), evening, evening);
  await page.goto("/#/local_file");
  await expectVisible(page.getByRole("row", { name: /notes\.txt.*Mar 1, 2026/ }));

  const [{ uid: agentUid }] = (await owner.get("/v1/agent/list")).list;
  const task = { name: "Report", agentUid, taskPrompt: "Count.", scheduleType: "once", runAt: "2036-01-02 08:00" };
  const { uid } = await owner.post("/v1/agent/scheduled-tasks", task);
  await page.goto("/#/agent_scheduled_tasks");
  await expectVisible(page.getByRole("cell", { name: "Jan 1, 2036, 11:30 PM" }));
  await page.goto(`/#/agent_scheduled_tasks/runs?uid=${uid}`);
  await expectVisible(
    page.getByText("Once at 2036-01-02 08:00 · By the server’s clock · Next run: Jan 1, 2036, 11:30 PM"),
  );
  await page.goto(`/#/agent_scheduled_tasks/task?uid=${uid}`);
  await expectVisible(page.getByRole("listitem").filter({ hasText: "Jan 1, 2036, 11:30 PM" }));

  const columns = ["seen", "due"].map((name) => ({ name, type: "datetime" }));
  const table = await owner.post("/v1/data_table/create", { name: "Visits", columns });
  const data = { seen: "2026-03-02T08:00:00+05:30", due: "2026-03-02 08:00" };
  await owner.post("/v1/data_table/add_row", { uid: table.uid, data });
  await page.goto(`/#/data_table_list/${table.uid}`);
  await expectVisible(page.getByRole("gridcell", { name: "Mar 2, 2026, 8:00 AM" }));
  await page.getByRole("gridcell", { name: "Mar 1, 2026, 11:30 PM" }).dblclick();
  assert.equal(await page.getByLabel("seen").last().inputValue(), "2026-03-01T23:30");
  await page.getByLabel("seen").last().fill("2026-03-01T22:30");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByRole("gridcell", { name: "Mar 1, 2026, 10:30 PM" }));
  const [{ seen, due }] = (await owner.post("/v1/data_table/rows", { uid: table.uid, limit: 1 })).rows;
  assert.deepEqual([seen, due], ["2026-03-02T07:00:00+05:30", "2026-03-02T08:00:00Z"]);
});

test("a filter finds the times that people see on a day", async () => {
  const { uid } = await owner.post("/v1/data_table/create", {
    name: "Calls",
    columns: [{ name: "at", type: "datetime" }],
  });
  for (const at of ["2026-03-29T02:30:00+01:00", "2026-03-28 23:45", "2026-03-29 00:15"])
    await owner.post("/v1/data_table/add_row", { uid, data: { at } });
  const cells = page.getByRole("gridcell", { name: /^Mar/ });
  const filter = (operator, value) =>
    page.goto(
      `/#/data_table_list/${uid}?where=${encodeURIComponent(JSON.stringify([{ column: "at", operator, value }]))}`,
    );
  await filter("equals", "2026-03-28");
  await expectVisible(cells.filter({ hasText: "11:45 PM" }));
  assert.deepEqual(await cells.allInnerTexts(), ["Mar 28, 2026, 11:45 PM", "Mar 28, 2026, 10:30 PM"]);
  await filter("gt", "2026-03-28");
  await expectGone(cells.filter({ hasText: "11:45 PM" }));
  assert.deepEqual(await cells.allInnerTexts(), ["Mar 29, 2026, 12:15 AM"]);
});

test("a copied moment is the same one in its new cell", async () => {
  const columns = ["begin", "end"].map((name) => ({ name, type: "datetime" }));
  const { uid } = await owner.post("/v1/data_table/create", { name: "Shifts", columns });
  await owner.post("/v1/data_table/add_row", { uid, data: { begin: "2026-03-02T08:00:00+05:30" } });
  await page.goto(`/#/data_table_list/${uid}`);
  const cells = page.getByRole("gridcell", { name: "Mar 1, 2026, 11:30 PM" });
  await cells.click();
  await page.keyboard.press("Control+C");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Control+V");
  await expectVisible(cells.nth(1));
  const [{ begin, end }] = (await owner.post("/v1/data_table/rows", { uid, limit: 1 })).rows;
  assert.equal(end, begin);
});

test("a time without a zone stays as it is, also in a night when the clock changes", async () => {
  const { formatDate, formatTime } = await load("state/formats");
  const { showCell, typedCell, readCell } = await load("dataTables/cells");
  const zone = process.env.TZ;
  try {
    for (const place of ["Europe/Berlin", "America/Sao_Paulo", "Asia/Shanghai", "UTC"]) {
      process.env.TZ = place;
      // Berlin skips this hour.
      assert.equal(formatTime("2026-03-29 02:30:00", "short"), "Mar 29, 2026, 2:30 AM", place);
      assert.equal(formatDate("2026-03-29"), "Mar 29, 2026", place);
      const cells = [
        ["2026-03-29T02:30:00Z", "Mar 29, 2026, 2:30 AM"],
        ["2026-03-29T00:00:00Z", "Mar 29, 2026"],
        ["2026-03-29T02:30:07.5Z", "Mar 29, 2026, 2:30:07 AM (UTC)"],
      ];
      for (const [cell, shown] of cells) {
        assert.equal(showCell("datetime", cell), shown, place);
        const typed = typedCell("datetime", cell);
        assert.equal(readCell("datetime", typed, cell), cell.slice(0, 19).replace("T", " "), place);
      }
    }
  } finally {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});
