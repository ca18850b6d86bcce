// Credentials and snippets: made where a node needs them, looked after on pages of their own.
import assert from "node:assert/strict";
import { test } from "node:test";
import { choose, expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";
import { insertValue, panel, press, runTest, setting } from "./panels.mjs";

let page;

withEditor(async ({ browser }) => (page = await browser.administrator()));

const dialog = () => page.getByRole("dialog");

async function beginWith(kind) {
  await page.goto("/#/workflow_list");
  await page.getByRole("button", { name: "New workflow" }).click();
  await page
    .getByRole("button", { name: /Start by hand/ })
    .last()
    .click();
  await page.getByTitle("Add the next node").click();
  await page.getByRole("searchbox", { name: "Search" }).fill(kind);
  await page.keyboard.press("Enter");
}

test("a node that needs a credential gets a new one without leaving the canvas", async () => {
  await beginWith("database");
  // A new node doesn't complain before anybody has been there.
  await page.getByRole("combobox", { name: "Credential" }).focus();
  assert.equal(await page.getByText("This is needed.").count(), 0);
  await panel(page).getByText("On failure, repeat, skip").focus();
  await expectVisible(page.getByText("This is needed."));
  await page.getByRole("button", { name: "New", exact: true }).click();
  await dialog().getByRole("button", { name: "Create" }).click();
  const name = dialog().getByLabel("Name", { exact: true });
  await expectVisible(name.and(page.locator("[aria-invalid=true]:focus")));
  await expectVisible(dialog().locator("form").getByText("Enter a name"));
  // All that is missing is marked at once, and each mark goes when its field is filled in.
  assert.equal(await dialog().getByRole("alert").count(), 4);
  await name.fill("Shop");
  await dialog().getByLabel("Server").fill("db.example.com");
  await dialog().getByLabel("User name").fill("reader");
  assert.deepEqual(await dialog().getByRole("alert").allInnerTexts(), ["“Database” is missing."]);
  await dialog().getByLabel("Database", { exact: true }).fill("shop");
  await dialog().getByRole("button", { name: "Create" }).click();
  await expectGone(dialog());
  await expectVisible(page.getByRole("complementary").getByText("Shop", { exact: true }));
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

  await page.goto("/#/credential_list");
  await rowAction(page, "Shop", "Make default");
  await expectVisible(page.getByRole("row", { name: /Shop Default Database/ }));
  await rowAction(page, "Shop", "Edit");
  assert.equal(await dialog().getByLabel("Server").inputValue(), "db.example.com");
  await page.keyboard.press("Escape");
  await expectGone(dialog());
  // Who works by keyboard goes on from the same row.
  await expectVisible(page.locator("button:focus", { has: page.locator("svg") }).and(page.getByLabel(/for Shop/)));
});

test("a snippet is tried out, runs in a workflow, and stays as long as it is used", async () => {
  await beginWith("script");
  await choose(page, page.getByRole("combobox", { name: "Source" }), /A stored snippet/);
  await page.getByRole("button", { name: "New", exact: true }).click();
  await dialog().getByLabel("File name").fill("greeting");
  await dialog().getByLabel("Parameters to try it with").fill("Ada");
  await dialog().getByRole("button", { name: "Try it" }).click();
  await expectVisible(dialog().getByRole("status").getByText('"greeting": "Hello Ada"'));
  await dialog().getByRole("button", { name: "Create" }).click();
  await expectGone(dialog());
  await expectVisible(page.getByText("greeting.py"));
  await page.getByRole("button", { name: "Test", exact: true }).click();
  await page.getByRole("button", { name: /^Script .*Done/ }).click();
  await expectVisible(page.getByText("greeting Hello you"));
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

  await page.goto("/#/snippet_list");
  await rowAction(page, "greeting.py", "Delete");
  await dialog().getByRole("button", { name: "Delete" }).click();
  await expectVisible(page.getByText("Workflows still use it."));
  await rowAction(page, "greeting.py", "Where it is used");
  await expectVisible(dialog().getByRole("link", { name: "My workflow" }));
});

test("a node runs several snippets, and later ones pick from what each gave", async () => {
  await beginWith("several scripts");
  await choose(page, page.getByRole("combobox", { name: "Snippets" }), "greeting.py");
  await page.keyboard.press("Escape");
  await press(panel(page), "Run the test");
  await expectVisible(page.getByText("Done").first());
  await page.getByTitle("Add the next node").click();
  await page.getByRole("searchbox", { name: "Search" }).fill("Output");
  await page.keyboard.press("Enter");
  await insertValue(page, setting(page, "workflow_output"), "greeting Hello you");
  await runTest(page);
  await expectVisible(panel(page).getByText("Hello you", { exact: true }));
});
