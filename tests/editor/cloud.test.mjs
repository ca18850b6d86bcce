// The editor offers cloud functions only where the server has them.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { startServer } from "../support/server.mjs";
import { expectVisible, openBrowser } from "./browser.mjs";
import { card, start, step, workflowsOf } from "./drawing.mjs";
import { panel } from "./panels.mjs";

const keys = "EnableServerless = true\nQcloudSecretId = a\nQcloudSecretKey = b\nScfApiUrl = http://127.0.0.1:1";

for (const [settings, isOffered] of [
  ["", false],
  [keys, true],
])
  test(isOffered ? "a server with cloud functions offers them" : "any other server hides them", async (t) => {
    const server = await startServer({ settings });
    t.after(() => server.stop());
    const browser = await openBrowser(server);
    t.after(() => browser.close());
    const page = await browser.administrator({ viewport: { width: 1600, height: 900 } });
    const code = { code: "", type: "cmd", timeout: 60 };
    await workflowsOf(await administrator(server)).open(page, [
      start("Here"),
      step("Here", [1, 0], ["There"], "script-task", { language: "python3", ...code }),
      step("There", [2, 0], [], "script-task", { language: "Python3.7", ...code }),
    ]);
    await card(page, "Here").press("Enter");
    await panel(page).getByRole("combobox", { name: "Language" }).press("Enter");
    await expectVisible(page.getByRole("option", { name: "Python", exact: true }));
    assert.equal(await page.getByRole("option", { name: "PHP 8.0 (cloud function)" }).count(), Number(isOffered));

    await page.keyboard.press("Escape");
    await page.getByRole("searchbox").fill("serverless");
    const kinds = page.getByRole("region", { name: "Add a node" }).getByRole("button", { name: /^Cloud function/ });
    await expectVisible(isOffered ? kinds : page.getByText("Nothing found", { exact: false }));
    assert.equal(await kinds.count(), Number(isOffered));

    // A node from another server says what it lacks.
    await card(page, "There").press("Enter");
    await expectVisible(panel(page).getByText("Python 3.7 (cloud function)"));
    assert.equal(await panel(page).getByText("This server has no cloud functions.").count(), Number(!isOffered));
  });
