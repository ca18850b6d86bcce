// A person plans what an agent shall do, and reads what it did.
import { after, before, test } from "node:test";
import { startChats } from "../agents/chats.mjs";
import { choose, expectGone, expectVisible, openBrowser, rowAction } from "./browser.mjs";

let models, server, browser, stop;
before(async () => {
  ({ models, server, stop } = await startChats());
  browser = await openBrowser(server);
});
after(async () => {
  await browser?.close();
  await stop?.();
});

test("a task is planned, run, changed, paused and read", async () => {
  models.answer = () => ({ text: "There were 42 orders." });
  const page = await browser.administrator();
  await page.goto("/#/agent_scheduled_tasks");
  await page.getByRole("button", { name: "New task" }).first().click();
  await page.getByLabel("Name").fill("Morning report");
  await page.getByLabel("What should the agent do?").fill("Count yesterday's orders.");
  await page.getByRole("link", { name: "Traces" }).click();
  await page.getByRole("button", { name: "Keep editing" }).click();
  await choose(page, page.getByLabel("When"), "Every week");
  await expectVisible(page.getByText("Select at least one weekday"));
  await page.getByText("Monday").click();
  await page.getByLabel("Time of day").fill("07:30");
  await expectVisible(page.getByText("Every Monday at 07:30"));
  await page.getByRole("button", { name: "Save" }).click();

  await rowAction(page, "Morning report", "Run now");
  await expectVisible(page.getByText("Started by hand"));
  await page.locator("tbody a").click();
  await expectVisible(page.getByText("There were 42 orders."));
  await page.getByRole("button", { name: "Scheduled Tasks" }).click();
  await expectVisible(page.getByRole("link", { name: /^Morning report · / }));

  await page.goto("/#/agent_scheduled_tasks");
  await page.getByRole("link", { name: "Morning report" }).click();
  await choose(page, page.getByLabel("When"), "At intervals");
  await page.getByLabel("Minutes in between").fill("90");
  await page.keyboard.press("Tab");
  await expectVisible(page.getByText("Every 90 minute(s)"));
  await page.getByRole("button", { name: "Save" }).click();
  await expectVisible(page.getByText("Every 90 minute(s) · Default Agent"));
  await expectVisible(page.getByRole("link", { name: "Done" }));

  // What ended its repetitions doesn't end a task that runs once.
  await page.getByRole("link", { name: "Morning report" }).click();
  await page.locator("summary").click();
  await page.getByLabel("Until").fill("2036-01-01T08:00");
  await choose(page, page.getByLabel("When"), "Once");
  await page.getByLabel("Date and time").fill("2036-02-01T08:00");
  await expectVisible(page.getByText("2036-02-01 08:00").first());
  await page.getByRole("button", { name: "Save" }).click();
  await expectVisible(page.getByRole("cell", { name: /2036-02-01/ }));
  await page.locator("td.switch .el-switch").click();
  await expectVisible(page.getByRole("cell", { name: "Paused" }));
  await rowAction(page, "Morning report", "Delete");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expectGone(page.getByRole("link", { name: "Morning report" }));
});
