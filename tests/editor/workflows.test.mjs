import assert from "node:assert/strict";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { choose, createAccount, expectGone, expectVisible, signIn, withEditor } from "./browser.mjs";
import { insertValue, setting } from "./panels.mjs";

const password = "Friendly#1";

let server;
let browser;
let admin;

// Somebody else's service, which takes what it gets.
const service = { received: [], port: 0 };
const listener = createServer(async (request, response) => {
  let body = "";
  for await (const piece of request) body += piece;
  service.received.push(body);
  response.end('{"stored": true}');
});

before(async () => {
  await new Promise((resolve) => listener.listen(0, "127.0.0.1", resolve));
  service.port = listener.address().port;
});
after(() => listener.close());

withEditor(async (editor) => {
  ({ server, browser } = editor);
  admin = await browser.person();
  await signIn(admin, "quenrift", server.password);
  await expectVisible(admin.getByRole("heading", { name: "Hello, quenrift" }));
});

const node = (page, name) => page.locator(".node-card", { hasText: name });
const save = (page) => page.getByRole("button", { name: "Save", exact: true }).click();
const isSaved = (page) => expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

// Presses "+" at the named way out of a node, and takes the first kind that the search finds.
async function addAfter(page, name, outlet, kind) {
  await node(page, name).getByTitle("Add the next node").nth(outlet).click();
  await page.getByRole("searchbox", { name: "Search" }).fill(kind);
  await page.keyboard.press("Enter");
  await expectVisible(page.getByRole("textbox", { name: "Name of the node" }));
}

const openTest = (page) => page.getByRole("button", { name: "Test", exact: true }).click();
const runTest = (page) => page.getByRole("button", { name: "Run the test" }).click();

// A small workflow with a start, made through the API, open in the editor.
async function openWorkflow(page, name) {
  const id = await page.evaluate(async (name) => {
    const start = { instId: "start", name: "Begin", template: "start-trigger", positions: [0, 0], parameters: {} };
    const body = JSON.stringify({ name, desc: "", engine: "standard", apps: [start] });
    const headers = {
      Project: (await (await fetch("v1/project/list", { method: "POST", body: "{}" })).json()).response.list[0].uuid,
    };
    return (await (await fetch("v1/workflow/create", { method: "POST", headers, body })).json()).response.id;
  }, name);
  await page.goto(`/#/workflow/${id}`);
  await expectVisible(node(page, "Begin"));
  return `/#/workflow/${id}`;
}

const rename = (page, name) => page.getByRole("textbox", { name: "Name", exact: true }).fill(name);

test("a newcomer draws a workflow, mends it, switches it on, calls it and finds the call", async () => {
  await admin.getByRole("link", { name: /Build a workflow/ }).click();
  await admin
    .getByRole("button", { name: /API with answer/ })
    .last()
    .click();

  await addAfter(admin, "API with answer", 0, "if");
  await insertValue(admin, setting(admin, "condition_list"), "name Ada");
  await admin.getByRole("textbox", { name: "Compared with" }).fill("Ada");
  await addAfter(admin, /^If/, 1, "raise an error");
  await admin.getByRole("textbox", { name: "Message" }).fill("Who is that?");

  // The sample code comes in the chosen language and reads a parameter.
  await addAfter(admin, /^If/, 0, "script");
  await choose(admin, admin.getByRole("combobox", { name: "Language" }), "JavaScript (built in)");
  await expectVisible(admin.getByRole("textbox", { name: "Code" }).getByText("function main_handler"));
  await insertValue(admin, setting(admin, "params"), "name Ada");
  await addAfter(admin, "Script", 0, "web service");
  // Nothing goes live unasked while something is missing.
  await admin.getByRole("switch", { name: "Workflow is on" }).press("Space");
  await admin
    .getByRole("dialog", { name: "Something is still missing" })
    .getByRole("button", { name: /“Address” is missing/ })
    .click();
  await admin.getByRole("textbox", { name: "Address" }).fill(`127.0.0.1:${service.port}/greetings`);

  // The test says what is wrong and leads there; earlier results can be picked by then.
  await openTest(admin);
  await runTest(admin);
  await expectVisible(admin.getByRole("alert").filter({ hasText: "It begins with https:// or http://" }));
  await admin.getByRole("button", { name: "Go to the setting" }).click();
  await admin.getByRole("textbox", { name: "Address" }).fill(`http://127.0.0.1:${service.port}/greetings`);
  await admin.getByRole("textbox", { name: "Body" }).fill('{"text": "');
  await admin.keyboard.press("End");
  await insertValue(admin, setting(admin, "body"), "greeting Hello Ada");
  await admin.keyboard.type('"}');
  await addAfter(admin, "Call a web service", 0, "output");
  await insertValue(admin, setting(admin, "workflow_output"), "greeting Hello Ada");
  await admin.keyboard.type("!");

  // From the second time on, one press is enough.
  await openTest(admin);
  await expectVisible(admin.locator(".answer", { hasText: "Hello Ada!" }));
  assert.deepEqual(service.received, ['{"text": "Hello Ada"}']);
  await admin.getByRole("textbox", { name: "Sample" }).fill('{"Body": {"name": "Bob"}}');
  await runTest(admin);
  await expectVisible(admin.getByRole("alert").filter({ hasText: "Who is that?" }));
  await admin.getByRole("textbox", { name: "Sample" }).fill('{"Body": {"name": "Ada"}}');
  await runTest(admin);
  await node(admin, "Script").click();
  await expectVisible(admin.getByRole("complementary").getByText("greeting Hello Ada"));

  await rename(admin, "Greeting");
  await admin.getByRole("switch", { name: "Workflow is on" }).press("Space");
  const live = admin.getByRole("dialog", { name: "Your workflow is live" });
  const [method, address] = (await live.locator("code").innerText()).split(/\s+/);
  const answer = await fetch(address, { method, body: '{"name": "Ada"}' });
  assert.equal(await answer.text(), "Hello Ada!");

  await live.getByRole("link", { name: "Show runs" }).click();
  await admin
    .getByRole("row", { name: /Greeting.*Done/ })
    .getByRole("link")
    .click();
  await expectVisible(admin.locator(".answer", { hasText: "Hello Ada!" }));
});

test("what is undone comes back, and copies keep what they say about each other", async () => {
  await openWorkflow(admin, "Copies");
  await addAfter(admin, "Begin", 0, "do nothing");
  await admin.getByRole("button", { name: "Close" }).last().click();
  await admin.getByRole("button", { name: "Undo" }).click();
  await expectGone(node(admin, "Do nothing"));
  await admin.getByRole("button", { name: "Redo" }).click();
  await node(admin, "Do nothing").click();
  await admin.getByRole("button", { name: "Duplicate" }).click();
  await expectVisible(node(admin, "Do nothing 2"));
  await save(admin);
  await isSaved(admin);
});

test("nodes are copied into another workflow, and an old version comes back", async () => {
  await openWorkflow(admin, "Source");
  await addAfter(admin, "Begin", 0, "wait");
  await save(admin);
  await isSaved(admin);
  await node(admin, "Wait").click();
  await admin.keyboard.press("Control+C");

  await openWorkflow(admin, "Target");
  await admin.locator(".canvas .pane").click({ position: { x: 20, y: 200 } });
  await admin.keyboard.press("Control+V");
  await expectVisible(node(admin, "Wait"));
  await save(admin);
  await isSaved(admin);

  await admin.getByRole("button", { name: "Actions", exact: true }).click();
  await admin.getByRole("menuitem", { name: "Versions" }).click();
  await admin.getByRole("button", { name: /^Version 1/ }).click();
  await expectVisible(admin.getByText("“Wait” was added"));
  await admin.getByRole("button", { name: "Go back to this version" }).click();
  await admin.getByRole("dialog").getByRole("button", { name: "Go back to this version" }).click();
  await expectGone(node(admin, "Wait"));
  await expectVisible(admin.getByRole("button", { name: /^Version 3.*Current/ }));
});

test("a save without connection loses nothing", async () => {
  await openWorkflow(admin, "Far away");
  await rename(admin, "Far away, saved late");
  await admin.context().setOffline(true);
  await save(admin);
  await expectVisible(admin.getByText("The server can't be reached"));
  await admin.context().setOffline(false);
  await save(admin);
  await isSaved(admin);
  await admin.reload();
  assert.equal(await admin.getByRole("textbox", { name: "Name", exact: true }).inputValue(), "Far away, saved late");
});

test("two people who change one workflow are told of each other", async () => {
  const address = await openWorkflow(admin, "Shared");
  const other = await admin.context().newPage();
  await other.goto(address);
  await expectVisible(node(other, "Begin"));
  await addAfter(other, "Begin", 0, "wait");
  await save(other);
  await isSaved(other);
  await other.close();

  await rename(admin, "Shared by two");
  await save(admin);
  const dialog = admin.getByRole("dialog", { name: "Somebody else has changed this workflow" });
  await expectVisible(dialog.getByText("“Wait” was added"));
  await dialog.getByRole("button", { name: "Take their version" }).click();
  await expectVisible(node(admin, "Wait"));
});

test("work goes on after the session has ended", async () => {
  const address = await openWorkflow(admin, "Interrupted");
  await rename(admin, "Interrupted, and continued");
  const cookies = await admin.context().cookies();
  await admin.context().clearCookies();
  await save(admin);
  await expectVisible(admin.getByRole("button", { name: "Sign in" }));
  await admin.context().addCookies(cookies);
  await admin.goto(address);
  await expectVisible(admin.getByText("Here are your changes from last time."));
  await save(admin);
  await isSaved(admin);
});

test("a member who may only look finds nothing to change", async () => {
  await createAccount(admin, "rita", password);
  const address = await openWorkflow(admin, "For all to see");
  const { link, uid } = await admin.evaluate(async () => {
    const post = async (path, body) =>
      (
        await (
          await fetch(`v1/${path}`, { method: "POST", headers: { Project: "0" }, body: JSON.stringify(body) })
        ).json()
      ).response;
    const { list } = await post("project/list", {});
    const node = (instId, template, parameters, connections) => ({
      instId,
      name: instId,
      template,
      parameters,
      connections,
      positions: [connections.length ? 0 : 300, 0],
    });
    const apps = [
      node("start", "start-trigger", {}, ["tell"]),
      node("tell", "workflow-output", { workflow_output: "{{var.env.KEY}}" }, []),
    ];
    await post("env_variable/create", { key: "KEY", type: "string", value: "open-sesame" });
    const { uid } = await post("workflow/test", { name: "Secret", desc: "", engine: "standard", apps });
    return { link: (await post("project/createInviteUrl", { uuid: list[0].uuid })).url, uid };
  });
  const rita = await browser.person();
  await signIn(rita, "rita", password, `/#/invite/${link.split("/").slice(-3).join("/")}`);
  await expectVisible(rita.getByRole("heading", { name: /Welcome/ }));
  await rita.goto(address);
  await expectVisible(rita.getByText("You can look, not change"));
  assert.equal(await rita.getByRole("button", { name: /Save|Add a node/ }).count(), 0);

  await rita.goto(`/#/execution/${uid}`);
  await expectVisible(rita.getByText("These values may hold secrets"));
  await rita.getByRole("button", { name: /^tell/ }).last().click();
  assert.equal(await rita.getByText(/open-sesame|\*\*\*\*/).count(), 0);
});
