import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { test } from "node:test";
import { choose, expectGone, expectVisible, pick, withEditor } from "./browser.mjs";
import { builder, fillProject } from "./busy_project.mjs";
import { isSaved } from "./drawing.mjs";

const require = createRequire(new URL("../../web/package.json", import.meta.url));
const axe = readFileSync(require.resolve("axe-core/axe.min.js"), "utf8");

let browser;
let owner;
let save;
let password;

withEditor(async ({ server, browser: given }) => {
  browser = given;
  password = server.password;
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

test("a choice field says what is chosen, and a key empties it", async () => {
  const page = await browser.administrator({ reducedMotion: "reduce" });
  const client = await page.context().newCDPSession(page);
  const heard = async (accessibleName, text) => {
    const { root } = await client.send("DOM.getDocument");
    const { nodes } = await client.send("Accessibility.queryAXTree", {
      nodeId: root.nodeId,
      role: "combobox",
      accessibleName,
    });
    assert.match(nodes[0].description.value, text);
  };
  await page.goto("/#/setting");
  await page.getByRole("button", { name: "New account" }).press("Enter");
  await expectVisible(page.getByRole("dialog"));
  await heard("Project", /^Personal project$/);
  await choose(page, page.getByLabel("Role"), "viewer");
  await heard("Role", /^viewer.* only hides pages/);
  await page.getByLabel("Role").press("Delete");
  await heard("Role", /^No role.* only hides pages/);
  // Letters and Enter choose. Once no list is open, Escape is for the dialog.
  await page.getByLabel("Role").press("Enter");
  await page.keyboard.type("view");
  await page.keyboard.press("Enter");
  await heard("Role", /^viewer/);
  await page.keyboard.press("Escape");
  await expectGone(page.getByRole("dialog"));

  const choice = (key, count, tag) => ({
    __vModel__: key,
    __config__: { label: key, tag },
    __slot__: { options: Array.from({ length: count }, (_, at) => ({ label: `${key} ${at}`, value: at })) },
  });
  const fields = [
    choice("Few", 9, "el-select"),
    choice("Lots", 250, "el-select"),
    choice("Many", 9, "el-checkbox-group"),
  ];
  const { uid } = await owner.post("/v1/form/add", { name: "Choices", jsonStr: JSON.stringify({ fields }) });
  const { id } = await save("Choose", [
    { instId: "n", name: "Begin", template: "form-trigger", parameters: { form: uid, members: [] } },
  ]);
  await page.goto(`/#/form?uid=${uid}&workflowId=${id}&instId=n`);
  for (const key of ["Few", "Lots"]) {
    const field = page.getByRole("combobox", { name: key });
    await choose(page, field, new RegExp(`^${key} 3$`));
    await heard(key, new RegExp(`^${key} 3, press Delete`));
    await field.press("Backspace");
    await heard(key, /^Choose…?$/);
  }
  await choose(page, page.getByRole("combobox", { name: "Many" }), "Many 0");
  await pick(page.getByRole("option", { name: "Many 2" }));
  await heard("Many", /^Many 0, Many 2$/);
});

test("the keyboard goes on nearby when what it was on goes away", async () => {
  const columns = ["paid", "sent"].map((name) => ({ name, type: "boolean" }));
  const table = await owner.post("/v1/data_table/create", { name: "Parcels", columns });
  for (let row = 0; row < 2; ++row) await owner.post("/v1/data_table/add_row", { uid: table.uid, data: {} });
  const page = await browser.administrator({ reducedMotion: "reduce" });
  const press = (role, name) => page.getByRole(role, { name, exact: true }).last().press("Enter");
  const isOn = (locator) => expectVisible(locator.and(page.locator(":focus")));
  const confirm = () => page.getByRole("dialog").getByRole("button", { name: "Delete" }).press("Enter");

  await page.goto(`/#/data_table_list/${table.uid}`);
  await press("button", "Actions for sent");
  await press("menuitem", "Filter");
  await isOn(page.getByRole("combobox", { name: "Comparison" }));
  await press("button", "Filter");
  await press("button", "Remove this filter");
  // Whoever removes several presses again.
  await isOn(page.getByRole("button", { name: "Remove this filter" }));
  await page.keyboard.press("Enter");
  await isOn(page.getByRole("button", { name: "Filter", exact: true }));

  await page.getByRole("checkbox", { name: "Select row 2" }).press("Space");
  await press("button", "Delete");
  await confirm();
  await expectGone(page.getByRole("checkbox", { name: "Select row 2" }));
  // The next key comes at once.
  await page.keyboard.press("Space");
  await isOn(page.getByRole("gridcell", { name: "Yes" }));
  await press("button", "Actions for paid");
  await press("menuitem", "Delete column");
  await confirm();
  await isOn(page.getByRole("button", { name: "Actions for sent" }));

  // A button that its own work switches off: whoever presses twice doesn't turn the workflow on.
  const { id } = await save("Walk", [{ instId: "n", name: "Begin", template: "start-trigger", parameters: {} }]);
  await page.goto(`/#/workflow/${id}`);
  await page.getByRole("textbox", { name: "Name", exact: true }).fill("Walk on");
  await press("button", "Save");
  await isSaved(page);
  await page.keyboard.press("Enter");
  await isOn(page.getByRole("button", { name: "Save", disabled: true }));

  // Somebody else's page may follow.
  const guest = await browser.person();
  await guest.goto("/#/workflow_list");
  await guest.getByLabel("User name").fill("quenrift");
  await guest.getByLabel("Password", { exact: true }).fill(password);
  await guest.keyboard.press("Enter");
  await expectVisible(guest.getByRole("main").and(guest.locator(":focus")));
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
