import assert from "node:assert/strict";
import { test } from "node:test";
import { createAccount, expectGone, expectVisible, inputMethod, pick, signIn, withEditor } from "./browser.mjs";
import { addAfter, drawTestPublishAndCall, node, rename } from "./story.mjs";

const password = "Friendly#1";

let server;
let browser;
let admin;

withEditor(async (editor) => {
  ({ server, browser } = editor);
  admin = await browser.person();
  await signIn(admin, "quenrift", server.password);
  await expectVisible(admin.getByRole("heading", { name: "Hello, quenrift" }));
});

const save = (page) => page.getByRole("button", { name: "Save", exact: true }).click();
const isSaved = (page) => expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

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

test("a newcomer draws a workflow, mends it, switches it on, calls it and finds the call", (t) =>
  drawTestPublishAndCall(t, admin));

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
  await pick(admin.getByRole("menuitem", { name: "Versions" }));
  await admin.getByRole("button", { name: /^Version 1/ }).click();
  await expectVisible(admin.getByText("“Wait” was added"));
  await admin.getByRole("button", { name: "Go back to this version" }).click();
  await admin.getByRole("dialog").getByRole("button", { name: "Go back to this version" }).click();
  await expectGone(node(admin, "Wait"));
  await expectVisible(admin.getByRole("button", { name: /^Version 3.*Current/ }));
});

test("the keys of an input method neither add a node nor close a dialog", async () => {
  const { compose, finish } = await inputMethod(admin);
  await openWorkflow(admin, "Translations");
  await admin.getByRole("button", { name: "Add a node" }).click();
  const search = admin.getByRole("searchbox", { name: "Search" });
  await expectVisible(search.and(admin.locator(":focus")));
  await compose("m", "ma");
  await admin.keyboard.press("Enter");
  await finish("mail");
  assert.equal(await search.inputValue(), "mail");
  assert.equal(await admin.locator(".item").count(), 1);

  await admin.goto("/#/env_list");
  await admin.getByRole("button", { name: "New variable" }).click();
  const name = admin.getByRole("dialog").getByLabel("Name");
  await name.focus();
  await compose("k");
  await admin.keyboard.press("Escape");
  await finish("KEY");
  assert.equal(await name.inputValue(), "KEY");
  await admin.keyboard.press("Escape");
  await expectGone(admin.getByRole("dialog"));
});

test("a save without connection loses nothing", async () => {
  await openWorkflow(admin, "Far away");
  await rename(admin, "Far away, saved late");
  await admin.context().setOffline(true);
  await save(admin);
  await expectVisible(admin.getByText("The server can’t be reached"));
  await admin.context().setOffline(false);
  await save(admin);
  await isSaved(admin);
  await admin.reload();
  assert.equal(await admin.getByRole("textbox", { name: "Name", exact: true }).inputValue(), "Far away, saved late");
});

test("a run is followed further after the server couldn't tell how it stands", async () => {
  await openWorkflow(admin, "Followed");
  const body = JSON.stringify({ response: { error: { code: "internalError", message: "internalError" } } });
  await admin.route("**/v1/execution/get", (route) => route.fulfill({ body }), { times: 1 });
  await admin.getByRole("button", { name: "Test", exact: true }).click();
  await expectVisible(node(admin, "Begin").getByRole("img", { name: "Done" }));
});

test("whoever changes one workflow in two windows is told so", async () => {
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
  const dialog = admin.getByRole("dialog", { name: "You have changed this workflow elsewhere" });
  await expectVisible(dialog.getByText("“Wait” was added"));
  await dialog.getByRole("button", { name: "Take the newer version" }).click();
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
  await signIn(rita, "rita", password, link);
  await rita.getByRole("button", { name: "Join" }).click();
  await expectVisible(rita.getByRole("heading", { name: /Welcome/ }));
  await rita.goto(address);
  await expectVisible(rita.getByText("You can look, not change"));
  assert.equal(await rita.getByRole("button", { name: /Save|Add a node/ }).count(), 0);

  await rita.goto(`/#/execution/${uid}`);
  await expectVisible(rita.getByText("These values may hold secrets"));
  await rita.getByRole("button", { name: /^tell/ }).last().click();
  assert.equal(await rita.getByText(/open-sesame|\*\*\*\*/).count(), 0);
});
