// A person enters a key, sees whether it works, and chooses models.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { expectVisible, openBrowser } from "./browser.mjs";
import { addNext, field, panel, press, runTest, setting } from "./panels.mjs";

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

  await expectVisible(dialog.getByText("This is saved, but the provider refuses this key"));
  await dialog.getByRole("button", { name: "Cancel" }).click();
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

  // The project's provider is also the one of nodes that name no credential.
  const parameters = { product: "glm", api_key: models.keys.glm };
  await owner.post("/v1/credential/create", {
    name: "Spare",
    template: "llm-apikey",
    parameters,
  });
  await page.reload();
  await page.getByRole("region", { name: "GLM" }).getByText("The project’s provider").click();
  await page.getByRole("button", { name: "Save" }).click();
  await expectVisible(page.locator(".el-message--success"));
  const after = (await owner.post("/v1/credential/list")).list;
  assert.deepEqual(
    after.filter((each) => each.default).map(({ name }) => name),
    ["Spare"],
  );
});

test("a newcomer finds the node that asks a model, and reads later what was said", async () => {
  const page = await browser.administrator();
  await page.goto("/#/workflow/0");
  await page
    .getByRole("button", { name: /API with answer/ })
    .last()
    .click();
  // The project's key for Kimi does for its node, too.
  await addNext(page, "Ask Kimi");
  await expectVisible(setting(page, "cred").getByText("Project default (Ours)"));
  await press(page, "Undo");
  await page.locator(".node-card").first().click();
  await press(panel(page), "Next: new node");
  await page.getByRole("searchbox").fill("language model");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByRole("complementary", { name: "Ask a language model" }));
  await field(page, "Question").fill("Is <b>this</b> bold?");
  await press(page, "Save");
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));
  await runTest(page);

  await page.locator(".node-card", { hasText: "Ask a language" }).click();
  await panel(page).getByRole("tab", { name: "Settings" }).click();
  await press(panel(page), "What people have asked here");
  const dialog = page.getByRole("dialog", {
    name: "What people have asked here",
  });
  await expectVisible(dialog.getByText("Is <b>this</b> bold?", { exact: true }));
  await expectVisible(dialog.getByText("You said: Is <b>this</b> bold?", { exact: true }));
});
