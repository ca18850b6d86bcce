// How people read times whose browser is in another zone than the server.
import assert from "node:assert/strict";
import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectVisible, withEditor } from "./browser.mjs";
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

test("a file and a task are shown by the reader's clock", async () => {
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
});

test("a time without a zone stays as it is, also in a night when the clock changes", async () => {
  const { formatDate, formatTime } = await load("state/formats");
  const zone = process.env.TZ;
  try {
    for (const place of ["Europe/Berlin", "America/Sao_Paulo", "Asia/Shanghai", "UTC"]) {
      process.env.TZ = place;
      // Berlin skips this hour.
      assert.equal(formatTime("2026-03-29 02:30:00", "short"), "Mar 29, 2026, 2:30 AM", place);
      assert.equal(formatDate("2026-03-29"), "Mar 29, 2026", place);
    }
  } finally {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});
