// A person enters a key, sees whether it works, and chooses models.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { expectVisible, openBrowser } from "./browser.mjs";

let models, server, browser;
before(async () => {
  models = await startModels();
  server = await startServer({ settings: models.settings });
  browser = await openBrowser(server);
});
after(async () => {
  await browser?.close();
  await server?.stop();
  models?.stop();
});

test("a key is entered, tried and replaced, and models are chosen", async () => {
  const page = await browser.administrator();
  await page.goto("/#/project_list/models");
  await page.getByRole("button", { name: "Add a provider" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Name", { exact: true }).fill("Ours");
  await dialog.getByLabel("Provider").press("Enter");
  await page.getByRole("option", { name: "Kimi" }).click();
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog.getByText("“API key” is missing"));
  await dialog.getByLabel("API key").fill("wrong");
  await dialog.getByRole("button", { name: "Create" }).click();

  const kimi = page.getByRole("region", { name: "Kimi" });
  await expectVisible(kimi.getByText("Incorrect API key provided"));
  await kimi.getByRole("button", { name: "Change the key" }).click();
  await dialog.getByLabel("API key").fill(models.keys.kimi);
  await dialog.getByRole("button", { name: "Save" }).click();
  await expectVisible(kimi.getByText("Models on offer: 2"));

  await kimi.getByLabel("Model", { exact: true }).fill("kimi-k2.6");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Save" }).click();
  await expectVisible(page.locator(".el-message--success"));
  const owner = await administrator(server);
  const { providers } = await owner.post("/v1/user/get_llm_setting");
  assert.equal(providers.kimi.defaultModel, "kimi-k2.6");
  const { list } = await owner.post("/v1/credential/list");
  assert.deepEqual(
    list.map(({ name, others, default: isDefault }) => [name, others, isDefault]),
    [["Ours", "kimi", true]],
  );
});
