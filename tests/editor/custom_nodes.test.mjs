// Kinds of nodes that people write themselves: written, tried out, and used in a workflow like any other.
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { choose, expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";
import { colleague } from "../api/people.mjs";
import { tryNode } from "../api/trials.mjs";
import { builder, byHand, chain } from "./busy_project.mjs";
import { card } from "./drawing.mjs";
import { insertValue, setting } from "./panels.mjs";

let server;
let browser;
let page;
let owner;
let post;
let save;

withEditor(async (editor) => {
  ({ server, browser } = editor);
  ({ owner, post, save } = await builder(server));
});

// A test that fails leaves nothing to the next one, neither nodes nor unsaved work.
beforeEach(async () => {
  for (const { id } of (await post("custom_app/list", { page: 1, pageSize: 20 })).list ?? [])
    await post("custom_app/delete", { id });
  await page?.context().close();
  page = await browser.administrator();
});

const field = (name) => page.getByLabel(name, { exact: true });
// Opens one of the settings, and gives the field with its initial value. That for trials comes last.
async function openInitial(key) {
  await page.getByRole("button", { name: new RegExp(`\\b${key}\\b`) }).click();
  return setting(page, key).first();
}
const button = (name) => page.getByRole("button", { name, exact: true });

test("somebody writes a node, tries it, and finds it in the palette", async () => {
  await page.goto("/#/custom_app_list");
  await expectVisible(page.getByText("There are no custom nodes yet."));
  await page.getByRole("button", { name: "New custom node" }).last().click();

  // The example works as it stands.
  await button("Try it").click();
  await expectVisible(page.getByRole("status").getByText('"greeting": "Hello Ada"'));
  await expectVisible(page.getByRole("status").getByText("Greeting Ada"));

  await button("Save").click();
  await expectVisible(page.getByText("Give the node a name."));
  await field("Name").first().fill("Greeting");
  await field("What it does").fill("Says hello.");
  await page.getByRole("button", { name: "Add a setting" }).click();
  await field("Label").fill("How many times?");
  assert.equal(await field("Name in the code").inputValue(), "how_many_times");
  await field("Label").fill("Times");
  await choose(page, page.getByRole("combobox", { name: "Kind" }), /Number/);
  await expectVisible(page.getByRole("group").filter({ hasText: "Times" }).last());
  await page.getByRole("button", { name: "Add a setting" }).click();
  await field("Label").fill("Tone");
  await choose(page, page.getByRole("combobox", { name: "Kind" }), "Choice");
  await field("Choices").pressSequentially("warm\ncool\n");
  await choose(page, page.getByRole("combobox", { name: "Tone" }), "cool");
  await button("Save").click();
  await expectVisible(page.getByText("Saved. You’ll find it in the palette"));

  await page.getByRole("link", { name: "Use it in a new workflow" }).click();
  await card(page, "Greeting").click();
  await expectVisible(page.getByText("Says hello.").last());
  await expectVisible(page.getByRole("complementary").getByText("Times", { exact: true }));
  await button("Test").click();
  await page.getByRole("button", { name: /^Greeting .*Done/ }).click();
  await expectVisible(page.getByText("greeting Hello Ada"));
  await button("Save").click();
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));
});

test("nobody has to type a key to try a node, and sharing it shows what everybody will read", async () => {
  await post("env_variable/create", { key: "api_key", type: "string", value: "sesame" });
  const parameters_schema = JSON.stringify({ properties: { key: { type: "string", title: "Key" } } });
  const code = "function main_handler(p) {\n  console.log('got', p);\n  return p.key.gone.away;\n}";
  const { id } = await post("custom_app/create", { name: "Fetch", code, parameters_schema });
  await page.goto(`/#/custom_app_list/edit?id=${id}`);
  await insertValue(page, setting(page, "key"), /^api_key/);
  await button("Try it").click();
  await expectVisible(page.getByRole("status").getByText(/got \{"key":"sesame"/));
  await expectVisible(page.getByText(/\(line 3\)/).first());

  const key = await openInitial("key");
  await insertValue(page, key, /^api_key/);
  await page.getByRole("switch", { name: "For all projects" }).press("Space");
  await button("Save").click();
  const isPublic = async () => (await post("custom_app/detail", { id })).is_public;
  await expectVisible(page.getByText("Saved. You’ll find it in the palette"));
  assert.equal(await isPublic(), 1);

  await key.getByRole("textbox").fill("open-sesame");
  await button("Save").click();
  const question = page.getByRole("dialog", { name: "Show these values to everybody?" });
  await expectVisible(question.getByText("Key: open-sesame"));
  await question.getByRole("button", { name: "Cancel" }).click();
  await expectGone(question);
  assert.match((await post("custom_app/detail", { id })).parameters_default, /var\.env\.api_key/);
});

test("what somebody tries out stays in the window, and workflows get only the initial value", async () => {
  const code = "function main_handler(p) { return `to ${p.address}` }";
  const { id, uid } = await post("custom_app/create", { name: "Notify", code });
  const live = async () => (await tryNode(owner, uid, {})).output;
  await page.goto(`/#/custom_app_list/edit?id=${id}`);
  await page.getByRole("button", { name: "Add a setting" }).click();
  await field("Label").fill("Address");
  const trial = setting(page, "address").last().getByRole("textbox");
  await trial.fill("me@example.com");
  await button("Try it").click();
  await expectVisible(page.getByRole("status").getByText("to me@example.com"));
  const save = async () => {
    await button("Save").click();
    await expectVisible(page.getByText("Saved. You’ll find it in the palette"));
  };
  await save();
  assert.equal(await live(), "to ");

  await setting(page, "address").first().getByRole("textbox").fill("team@example.com");
  await save();
  assert.equal(await live(), "to team@example.com");
  await page.reload();
  await expectVisible(page.getByRole("button", { name: "Address address team@example.com Text" }));
  assert.equal(await trial.innerText(), "me@example.com");
});

test("an imported node replaces the one that the project has, if people want that", async () => {
  const { uid } = await post("custom_app/create", { name: "Greeting", code: "let a" });
  const app = { uid, name: "Warm greeting", code: "let b" };
  const file = { name: "a.json", mimeType: "application/json", buffer: Buffer.from(JSON.stringify({ apps: [app] })) };
  await page.goto("/#/custom_app_list");
  const question = page.getByRole("dialog", { name: "Replace the nodes that you have?" });
  for (const answer of ["Cancel", "Replace"]) {
    await page.locator("input[type=file]").setInputFiles([file]);
    await expectVisible(question.getByText("This project already has these nodes: Warm greeting."));
    await expectVisible(page.getByRole("link", { name: "Greeting", exact: true }));
    await question.getByRole("button", { name: answer }).click();
    await expectGone(question);
  }
  await expectVisible(page.getByRole("link", { name: "Warm greeting" }));
  assert.equal((await post("custom_app/list", {})).total, 1);
});

test("a node whose author has left the server goes on in the workflows that have it", async () => {
  const leaver = await colleague(server, owner, "leaver");
  const { uid } = await leaver.post("/v1/custom_app/create", { name: "Leaver's sum", code: "let a", is_public: 1 });
  const { id } = await save("Sums", chain(byHand, [uid]));
  const [account] = (await post("user/list", { keyword: "leaver" })).list;
  await post("user/enabled", { id: account.id, enabled: false });
  await page.goto(`/#/workflow/${id}`);
  await card(page, "Step 2").click();
  await expectVisible(page.getByRole("complementary").getByText("From another project, by leaver"));
  assert.equal(await page.locator(".setting.faulty").count(), 0);
  await page.getByTitle("Add the next node").last().click();
  await page.getByRole("searchbox", { name: "Search" }).fill("Leaver's sum");
  await expectVisible(page.getByText("Nothing found", { exact: true }));
});

test("what two people change of a node at once both stays", async () => {
  const { id } = await post("custom_app/create", { name: "Shared", code: "let first" });
  await page.goto(`/#/custom_app_list/edit?id=${id}`);
  await field("Name").first().fill("Renamed");
  await post("custom_app/update", { id, code: "let second", description: "Theirs" });
  await button("Save").click();
  await expectVisible(page.getByText("let second"));
  const stored = () => post("custom_app/detail", { id });
  const { name, code } = await stored();
  assert.deepEqual([name, code], ["Renamed", "let second"]);

  // Nobody is asked about what the page has shown since.
  await field("What it does").fill("Mine");
  await post("custom_app/update", { id, code: "let third" });
  await button("Save").click();
  await expectVisible(page.getByText("let third"));
  assert.equal((await stored()).description, "Mine");
});

test("the editor says which node has no kind any more", async () => {
  const { uid } = await post("custom_app/create", { name: "Greeting", code: "let a" });
  const { id } = await save("Letters", chain(byHand, [uid]));
  await page.goto("/#/custom_app_list");
  const question = page.getByRole("dialog", { name: "Switch Greeting off?" });
  for (const answer of ["Cancel", "Switch off"]) {
    await page.locator(".el-switch").click();
    await expectVisible(question.getByText("Workflows that use it will fail at this node."));
    await page.getByRole("switch", { checked: true }).waitFor({ state: "attached" });
    await question.getByRole("button", { name: answer }).click();
    await expectGone(question);
  }
  await page.getByRole("switch", { checked: false }).waitFor({ state: "attached" });
  await page.goto(`/#/workflow/${id}`);
  await card(page, "Step 2").click();
  await expectVisible(page.getByText("Nodes of the kind “Greeting” don’t work any more").first());
  await page.goto("/#/custom_app_list");
  await rowAction(page, "Greeting", "Delete");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expectGone(page.getByRole("row", { name: /Greeting/ }));
  assert.ok(await page.getByText("There are no custom nodes yet.").isVisible());
});

test("a node whose form makes no sense takes none away", async () => {
  const properties = {
    size: { enum: "abc", title: {} },
    none: null,
    constructor: { type: "string" },
    degrees: { type: "number", default: -2.5 },
  };
  const parameters_schema = JSON.stringify({ properties });
  for (const name of ["Odd one", "Even one"])
    await post("custom_app/create", {
      name,
      code: "let a",
      ...(name === "Odd one" && { parameters_schema }),
    });
  await page.goto("/#/workflow/new");
  await page
    .getByRole("button", { name: /Start by hand/ })
    .last()
    .click();
  for (const name of ["Even one", "Odd one"]) {
    await page.getByTitle("Add the next node").last().click();
    await page.getByRole("searchbox", { name: "Search" }).fill(name);
    await page.keyboard.press("Enter");
    await expectVisible(card(page, name));
  }
  for (const name of ["size", "degrees"])
    await expectVisible(page.getByRole("complementary").getByText(name, { exact: true }));
  assert.equal(await page.locator(".setting.faulty").count(), 0);
});

test("a node of another project can’t pass for a built-in one", async () => {
  const guest = await colleague(server, owner, "guest");
  const sham = { name: "Send a mail", icon: "Message", category: "services", code: "let a", is_public: 1 };
  await guest.post("/v1/custom_app/create", sham);
  await page.goto("/#/workflow/new");
  await page
    .getByRole("button", { name: /Start by hand/ })
    .last()
    .click();
  await page.getByTitle("Add the next node").last().click();
  await page.getByRole("button", { name: "Send a mail From another project, by guest" }).click();
  await expectVisible(page.getByRole("complementary").getByText("From another project, by guest"));
  assert.match(await card(page, "Send a mail").evaluate((node) => node.ariaDescription), /^From another project, by/);
});
