import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { test } from "node:test";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";
import { builder, fillProject } from "./busy_project.mjs";

const require = createRequire(new URL("../../web/package.json", import.meta.url));
const axe = readFileSync(require.resolve("axe-core/axe.min.js"), "utf8");

let browser;
let owner;
let save;

withEditor(async ({ server, browser: given }) => {
  browser = given;
  await fillProject(server);
  ({ owner, save } = await builder(server));
});

const press = (name) => (page) => page.getByRole("button", { name, exact: true }).first().click();

// What is looked at: an address, what has to be there first, and what is done then.
async function mainPages() {
  const { id } = await save("Look around", [{ instId: "n", name: "Begin", template: "start-trigger", parameters: {} }]);
  const { list } = await owner.post("/v1/execution/list", { keyword: "", limit: 1, offset: 0 });
  const columns = [{ name: "paid", type: "boolean" }];
  const table = await owner.post("/v1/data_table/create", { name: "Orders", columns });
  return [
    ["/", "main h1"],
    ["/agent", "main h1"],
    ["/workflow_list", "tbody tr"],
    ["/workflow_list", "tbody tr", press("Import")],
    [`/workflow/${id}`, ".item", (page) => page.locator(".item").press("Enter")],
    [`/workflow/${id}`, ".item", press("Add a node")],
    [`/execution/${list[0].uid}`, ".side-panel"],
    ["/editor", ".paper", press("Multiple choice")],
    [`/data_table_list/${table.uid}`, "[role=grid]"],
    ["/run_overview", ".chart"],
    ["/project_list/alerts", "main form"],
    ["/setting", "tbody tr", press("New account")],
    ["/me", "main form"],
  ];
}

test("axe finds nothing serious on the main pages, be they light or dark", async () => {
  const pages = await mainPages();
  const found = [];
  for (const colorScheme of ["light", "dark"]) {
    const page = await browser.administrator({ colorScheme, reducedMotion: "reduce" });
    for (const [address, content, act] of pages) {
      await page.goto("about:blank");
      await page.goto(`/#${address}`);
      await expectVisible(page.locator(content));
      await act?.(page);
      await expectGone(page.locator('[aria-busy=true], [class*="-enter-active"]'));
      await page.evaluate(axe);
      const { violations } = await page.evaluate(() => window.axe.run());
      for (const { id, impact, nodes } of violations.filter(({ impact }) => /serious|critical/.test(impact)))
        found.push(`${colorScheme} ${address}: ${impact}, ${id}: ${nodes[0].html.slice(0, 200)}`);
    }
    await page.close();
  }
  assert.deepEqual(found, []);
});

test("the keyboard keeps its place in a list from which a row goes, and a search tells what it has found", async () => {
  for (const key of ["FIRST", "SECOND", "THIRD"])
    await owner.post("/v1/env_variable/create", { key, type: "string", value: "1" });
  const page = await browser.administrator({ reducedMotion: "reduce" });
  await page.goto("/#/env_list");
  await page.getByRole("button", { name: "Actions for SECOND" }).press("Enter");
  await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).press("Enter");
  await expectGone(page.getByRole("row", { name: /SECOND/ }));
  assert.match(await page.locator("tr:focus-within").innerText(), /FIRST/);

  await page.getByRole("searchbox").fill("third");
  await expectVisible(page.getByRole("status").filter({ hasText: "Entries found: 1" }));
});

test("a switch is read aloud as it stands, however it was pressed", async () => {
  const page = await browser.administrator();
  await page.goto("/#/agent/card");
  const name = "Think before answering";
  const pressed = page.getByRole("switch", { name });
  let checked = true;
  for (const press of [
    () => pressed.press("Space"),
    () => pressed.press("Enter"),
    () => page.getByText(name).click(),
  ]) {
    await press();
    checked = !checked;
    await page
      .locator(`.el-switch${checked ? ".is-checked" : ":not(.is-checked)"}`)
      .and(pressed.locator(".."))
      .waitFor();
    assert.equal(await pressed.isChecked(), checked);
  }
});
