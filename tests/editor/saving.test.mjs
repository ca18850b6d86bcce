// No work is lost, and nobody's is overwritten unasked.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator, colleague, query } from "../api/people.mjs";
import { expectGone, expectVisible, rowAction, signIn, withEditor } from "./browser.mjs";
import { card, isSaved, openMenu, start, step, workflowsOf } from "./drawing.mjs";
import { runTest, setting } from "./panels.mjs";

let server;
let browser;
let admin;
let bob;
let page;
let workflows;
// The same project, as a colleague changes it.
let theirs;

withEditor(async (given) => {
  ({ server, browser } = given);
  admin = await administrator(server);
  workflows = workflowsOf(admin);
  bob = await colleague(server, admin, "bob");
  const [{ uuid }] = (await admin.post("/v1/project/list")).list;
  query(server, `insert into project_member (project_uuid, member, permission) values ('${uuid}', 'bob', 'write')`);
  bob.headers.Project = uuid;
  theirs = workflowsOf(bob);
  page = await browser.administrator();
  page.on("dialog", (question) => question.accept());
});

const button = (name) => page.getByRole("button", { name, exact: true });
const nameField = (window = page) => window.getByRole("textbox", { name: "Name", exact: true });
const conflict = () => page.getByRole("dialog", { name: /changed this workflow/ });
const waiting = (interval) => [start("Pause"), step("Pause", [1, 0], [], "interval", { interval })];

// The server does what it is asked, and its answer never arrives.
async function saveUnanswered(path) {
  await page.route(`**/v1/workflow/${path}`, async (route) => {
    await route.fetch();
    await route.abort();
  });
  await button("Save").click();
  await expectVisible(page.getByText("Not saved yet"));
  await expectVisible(page.getByText("The server can’t be reached"));
  await page.unrouteAll({ behavior: "wait" });
}

test("a save whose answer was lost makes neither a second workflow nor a conflict with oneself", async () => {
  await page.goto("/#/workflow/new");
  await page.getByRole("button", { name: /^API with answer/ }).click();
  await nameField().fill("Unanswered");
  await saveUnanswered("create");
  await nameField().fill("Unanswered again");
  await workflows.saved(page);
  await nameField().fill("Unanswered once more");
  await saveUnanswered("modify");
  await nameField().fill("Unanswered no longer");
  await workflows.saved(page);
  const { list } = await workflows.post("list", { keyword: "Unanswered", limit: 10, offset: 0 });
  assert.deepEqual(
    list.map(({ name }) => name),
    ["Unanswered no longer"],
  );
});

test("a colleague's change is shown before it is overwritten, and their switch stays as they set it", async () => {
  const id = await workflows.open(page, waiting(1));
  for (const enabled of [true, false]) {
    await workflows.post("enabled", { id, enabled });
    await nameField().fill(`Mine while ${enabled}`);
    await button("Save").click();
    const question = page.getByRole("dialog", { name: `This workflow is ${enabled ? "on" : "off"} by now` });
    await expectVisible(question);
    assert.notEqual((await workflows.stored(id)).name, `Mine while ${enabled}`);
    await question.getByRole("button", { name: "Save anyway" }).click();
    await isSaved(page);
    const { name, enabled: isOn } = await workflows.stored(id);
    assert.deepEqual([name, isOn], [`Mine while ${enabled}`, enabled]);
    // Nobody has saved anything else, so Undo leads to no question.
    await button("Undo").click();
    assert.equal((await workflows.saved(page)).name, "Sketch");
  }

  const note = { id: "note", x: 0, y: 200, width: 200, height: 100, content: "Theirs", color: "" };
  await workflows.change(id, (stored) => ({ ...stored, stickyNotes: [note] }));
  await nameField().fill("Mine again");
  await button("Save").click();
  await expectVisible(conflict().getByText("Notes were changed"));
  // They go on while the question stands.
  await workflows.change(id, (stored) => ({ ...stored, apps: waiting(5) }));
  await button("Save mine instead").click();
  await expectVisible(conflict().getByText("“Pause” was changed: Seconds (1 → 5)"));
  await button("Save mine instead").click();
  await isSaved(page);
  const { name, apps } = await workflows.stored(id);
  assert.deepEqual([name, apps[1].parameters.interval], ["Mine again", 1]);
});

test("what goes live, or gives way to an older version, is what the page shows", async () => {
  const id = await workflows.open(page, waiting(1));
  const live = page.getByRole("switch", { name: "Workflow is on" });
  const isOn = async () => (await workflows.stored(id)).enabled;
  await theirs.change(id, (stored) => ({ ...stored, apps: waiting(60) }));
  await live.press("Space");
  await expectVisible(conflict().getByText("Saved by bob"));
  await expectVisible(conflict().getByText("Seconds (1 → 60)"));
  assert.deepEqual([await isOn(), await button("Save mine instead").count()], [false, 0]);
  await button("Take the newer version").click();
  await expectGone(conflict());
  await live.press("Space");
  await expectVisible(page.getByText("The workflow is on."));
  assert.equal(await isOn(), true);

  await openMenu(page, "Versions");
  await page.getByRole("button", { name: /^Version 1/ }).click();
  await theirs.change(id, (stored) => ({ ...stored, apps: waiting(99) }));
  await button("Go back to this version").click();
  await page.getByRole("dialog").getByRole("button", { name: "Go back to this version" }).click();
  await expectVisible(conflict().getByText("Seconds (60 → 99)"));
  assert.equal((await workflows.stored(id)).apps[1].parameters.interval, 99);
  await button("Take the newer version").click();
});

test("another version with the same number, as after a restore, is neither replaced nor switched on unasked", async () => {
  const id = await workflows.open(page, waiting(1));
  await theirs.change(id, (stored) => ({ ...stored, apps: waiting(60) }));
  const history = `workflow_history set version=version-1 where workflow_id=${id}`;
  query(server, `update ${history}; update workflow set current_version=1 where id=${id}`);
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  await expectVisible(conflict().getByText("Seconds (1 → 60)"));
  await page.keyboard.press("Escape");
  await expectGone(conflict());

  await nameField().fill("From the lost hour");
  await button("Save").click();
  await expectVisible(conflict().getByText("Seconds (1 → 60)"));
  const { name, enabled } = await workflows.stored(id);
  assert.deepEqual([name, enabled], ["Sketch", false]);
  await button("Take the newer version").click();
});

test("a test begun by keyboard on the switch turns nothing on", async () => {
  const id = await workflows.open(page, waiting(0));
  const live = page.getByRole("switch", { name: "Workflow is on" });
  await live.press("Enter");
  await expectVisible(page.getByText("The workflow is on."));
  await live.press("Enter");
  await expectVisible(page.getByText("The workflow is off."));
  await runTest(page);
  assert.equal((await workflows.stored(id)).enabled, false);
});

test("a newer version that replaces what somebody was typing counts as saved", async () => {
  const code = (word) => [start("Tell"), step("Tell", [1, 0], [], "workflow-output", { workflow_output: word })];
  const id = await workflows.open(page, code("one"));
  await card(page, "Tell").press("Enter");
  await page.getByRole("group", { name: "Answer" }).getByRole("textbox").click();
  await page.keyboard.type("mine");
  await workflows.change(id, (stored) => ({ ...stored, apps: code("two") }));
  await page.keyboard.press("Control+S");
  await button("Take the newer version").click();
  await expectGone(conflict());
  await expectVisible(page.getByRole("group", { name: "Answer" }).getByText("two", { exact: true }));
  await isSaved(page);
});

test("nodes that a colleague has moved are there at once, and nobody is asked about them", async () => {
  const id = await workflows.open(page, waiting(1));
  const move = (name, positions) =>
    theirs.change(id, ({ apps, ...stored }) => ({
      ...stored,
      apps: apps.map((node) => (node.name === name ? { ...node, positions } : node)),
    }));
  await card(page, "Pause").press("ArrowDown");
  await move("Begin", [-400, 80]);
  const { named } = await workflows.saved(page);
  assert.deepEqual(
    [named.Begin.positions, named.Pause.positions],
    [
      [-400, 80],
      [324, 10],
    ],
  );
  await move("Pause", [500, 0]);
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  await expectVisible(page.getByText("The workflow is on."));
  await isSaved(page);
});

test("whoever comes back to a window sees what was saved elsewhere, unless there is unsaved work", async () => {
  const id = await workflows.open(page, waiting(1));
  const rename = (name) => workflows.change(id, (stored) => ({ ...stored, name }));
  const comeBack = async () => {
    const answer = page.waitForResponse("**/v1/workflow/get", { timeout: 2000 }).catch(() => {});
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await answer;
  };
  await rename("From another window");
  await comeBack();
  await page.waitForFunction(() => document.querySelector("input.name").value === "From another window");
  await isSaved(page);
  // Undo would take theirs back without a question.
  assert.equal(await button("Undo").isDisabled(), true);
  await nameField().fill("Typed here");
  await rename("Once more");
  await comeBack();
  assert.equal(await nameField().inputValue(), "Typed here");
  await button("Save").click();
  await expectVisible(conflict().getByText("This was saved in another window"));
  await button("Take the newer version").click();
});

test("work from before the session ended comes back, and doesn't overwrite what was saved meanwhile", async () => {
  const id = await workflows.open(page, waiting(1));
  await card(page, "Pause").press("ArrowDown");
  await page.context().clearCookies();
  await button("Save").click();
  await expectVisible(button("Sign in"));
  assert.equal(await page.getByText("You have been signed out").count(), 1);
  await workflows.change(id, (stored) => ({ ...stored, apps: waiting(7) }));

  await signIn(page, "quenrift", server.password, page.url());
  await expectVisible(page.getByText("Here are your changes from last time."));
  await button("Save").click();
  await expectVisible(conflict().getByText("Seconds (1 → 7)"));
  await button("Take the newer version").click();
  await isSaved(page);
  // Undo leads back to what would replace the newer version.
  await button("Undo").click();
  await button("Save").click();
  await expectVisible(conflict().getByText("Seconds (1 → 7)"));
  await button("Save mine instead").click();
  assert.deepEqual((await workflows.saved(page)).named.Pause.positions, [324, 10]);

  await nameField().fill("Given up");
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("Given up"));
  await workflows.change(id, (stored) => ({ ...stored, name: "Theirs" }));
  await page.reload();
  await button("Discard them").click();
  await isSaved(page);
  await button("Undo").click();
  assert.equal(await nameField().inputValue(), "Given up");
  await button("Save").click();
  await conflict().getByRole("button", { name: "Take the newer version" }).click();
  await isSaved(page);
  assert.equal(await nameField().inputValue(), "Theirs");
});

test("Undo during a save doesn't make it replace what a colleague has saved, and asks about nobody else's work", async () => {
  const id = await workflows.open(page, waiting(1));
  await nameField().fill("Kept");
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("Kept"));
  await page.reload();
  await expectVisible(page.getByText("Here are your changes from last time."));
  await workflows.saved(page);
  await button("Undo").click();
  assert.equal((await workflows.saved(page)).name, "Sketch");

  await nameField().fill("Mine");
  await theirs.change(id, (stored) => ({ ...stored, apps: waiting(7) }));
  await button("Save").click();
  await button("Take the newer version").click();
  await expectGone(conflict());
  await nameField().fill("Theirs and mine");
  await page.route("**/v1/workflow/modify", async (route) => {
    await button("Undo").click();
    await button("Undo").click();
    await route.continue();
  });
  const answer = page.waitForResponse("**/v1/workflow/modify");
  await button("Save").click();
  await answer;
  await page.unrouteAll({ behavior: "wait" });
  assert.equal(await nameField().inputValue(), "Mine");
  await button("Save").click();
  await expectVisible(conflict().getByText("Seconds (1 → 7)"));
  assert.equal((await workflows.stored(id)).apps[1].parameters.interval, 7);
  await button("Take the newer version").click();
});

test("secrets stay out of the browser: stored ones come back from the server, and typed ones are asked for again", async () => {
  const parameters = { method: "POST", module: "shop", function: "door", login_verification: "Token" };
  const id = await workflows.open(page, [
    step("Door", [0, 0], [], "sync-api", { ...parameters, header_token: "stored-secret", header_password: null }),
  ]);
  const again = page.getByText("Passwords and keys weren’t kept: please type them again.");
  const comeBack = async (words) => {
    await page.waitForFunction((words) => JSON.stringify(localStorage).includes(words), words);
    assert.doesNotMatch(await page.evaluate(() => JSON.stringify(localStorage)), /secret/);
    await page.reload();
    await expectVisible(page.getByText("Here are your changes from last time."));
  };
  await nameField().fill("Renamed");
  await comeBack("Renamed");
  assert.equal(await again.count(), 0);

  const token = setting(page, "header_token").locator("input");
  await card(page, "Door").click();
  await token.fill("{{var.door}}");
  await comeBack("{{var.door}}");
  assert.equal(await again.count(), 0);
  await card(page, "Door").click();
  assert.equal(await token.inputValue(), "{{var.door}}");
  await token.fill("typed-secret");
  await nameField().fill("Renamed again");
  await comeBack("Renamed again");
  await expectVisible(again);
  const { name, named } = await workflows.saved(page);
  assert.deepEqual([name, named.Door.parameters.header_token], ["Renamed again", "stored-secret"]);
  await expectGone(again);

  await nameField().fill("Left over");
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("Left over"));
  await workflows.post("delete", { ids: [id] });
  await page.reload();
  await expectVisible(again);
  await button("Save").click();
  const question = page.getByRole("dialog");
  await expectVisible(question.getByText("Door"));
  await question.getByRole("button", { name: "Cancel" }).click();
  await button("Discard them").click();
});

test("leaving asks first; what a reload kept can be given up", async () => {
  const other = await workflows.open(page, [start()], { name: "Other" });
  const id = await workflows.open(page, waiting(1));
  await nameField().fill("Unsaved");
  await page.reload();
  await expectVisible(page.getByText("Here are your changes from last time."));
  await card(page, "Pause").press("Delete");
  await button("Discard them").click();
  await isSaved(page);
  assert.equal(await nameField().inputValue(), "Sketch");

  await nameField().fill("Unsaved");
  await button("All workflows").click();
  await button("Keep editing").click();
  await expectGone(button("Keep editing"));
  assert.equal(await nameField().inputValue(), "Unsaved");
  // Also when the address is changed in the browser.
  await page.goto(`/#/workflow/${other}`);
  await button("Leave").click();
  await expectGone(card(page, "Pause"));
  await page.goto(`/#/workflow/${id}`);
  await expectVisible(card(page, "Pause"));
  assert.equal(await nameField().inputValue(), "Sketch");

  // One question counts for an unsaved form and the unsaved workflow below it.
  await page.goto("/#/workflow/new");
  await page.getByRole("button", { name: /^Form/ }).click();
  await button("New").click();
  await page.getByLabel("Title of the form").fill("Visit");
  await page.goto("/#/workflow_list");
  await button("Leave").click();
  await expectVisible(page.getByRole("heading", { name: "Workflow List" }));
});

test("a second window begins with what is stored, and what is given up there stays in the first one", async () => {
  const id = await workflows.open(page, waiting(1));
  const keep = async (name, window) => {
    await nameField(window).fill(name);
    await window.waitForFunction((name) => JSON.stringify(localStorage).includes(name), name);
  };
  await keep("Unsaved", page);
  const second = await page.context().newPage();
  await second.goto(`/#/workflow/${id}`);
  await isSaved(second);
  await keep("Given up", second);
  await second.reload();
  await second.getByRole("button", { name: "Discard them" }).click();
  await isSaved(second);
  await second.close();
  await page.reload();
  await expectVisible(page.getByText("Here are your changes from last time."));
  assert.equal(await nameField().inputValue(), "Unsaved");
  await button("Discard them").click();
});

test("an older version is compared in words and on the canvas, and comes back", async () => {
  const id = await workflows.open(page, [start("Old"), step("Old", [1, 0])]);
  await workflows.change(id, (stored) => ({ ...stored, apps: waiting(1) }));
  await page.reload();
  await openMenu(page, "Versions");
  await page.getByRole("button", { name: /^Version 1/ }).click();
  const told = page.getByRole("complementary").locator("ul > li");
  await expectVisible(told);
  assert.deepEqual(await told.allInnerTexts(), [
    "“Begin” was changed: now leads to Pause",
    "“Pause” was added",
    "“Old” was removed",
  ]);
  const shown = await page.locator(".node-card").allInnerTexts();
  assert.deepEqual(shown.map((text) => text.replace(/\n.*\n/s, " ")).sort(), [
    "Begin Changed",
    "Old Removed",
    "Pause Added",
  ]);

  await button("Go back to this version").click();
  await page.getByRole("dialog").getByRole("button", { name: "Go back to this version" }).click();
  await expectVisible(page.getByRole("button", { name: /^Version 3.*Went back to version 1/ }));
  await expectVisible(card(page, "Old"));
  await nameField().fill("Goes on from there");
  assert.deepEqual((await workflows.saved(page)).ways, ["Begin > Old"]);
  // From before they went back.
  await button("Undo").click();
  await button("Undo").click();
  assert.deepEqual((await workflows.saved(page)).ways, ["Begin > Pause"]);
});

test("the list of versions has each once, however many colleagues add while it is read", async () => {
  const id = await workflows.open(page, waiting(0));
  for (let interval = 1; interval < 25; ++interval)
    await workflows.change(id, (stored) => ({ ...stored, apps: waiting(interval) }));
  await openMenu(page, "Versions");
  const versions = page.getByRole("complementary").locator("li b");
  await expectVisible(versions.getByText("Version 6", { exact: true }));
  await workflows.change(id, (stored) => ({ ...stored, apps: waiting(99) }));
  await button("Show more").click();
  await expectVisible(versions.getByText("Version 1", { exact: true }));
  const expected = Array.from({ length: 26 }, (_, at) => `Version ${26 - at}`);
  assert.deepEqual(await versions.allInnerTexts(), expected);
});

test("a difference shows the old and the new value, of long code the changed lines, and no secret", async () => {
  const document = (header_token, host, rate) => [
    step("Door", [0, 0], ["Ask"], "sync-api", {
      method: "POST",
      module: "shop",
      function: "tax",
      login_verification: "Token",
      header_token,
    }),
    step("Ask", [1, 0], ["Tax"], "api-request", { url: `https://${host}/rates/{{Door.output.-1.Body.land}}` }),
    step("Tax", [2, 0], [], "python-script", { code: `${"pass\n".repeat(50)}rate = ${rate}\nprint(rate)` }),
  ];
  const id = await workflows.open(page, document("first-secret", "old.example.com", 16));
  await workflows.change(id, (stored) => ({ ...stored, apps: document("second-secret", "new.example.com", 19) }));
  await nameField().fill("Mine");
  await button("Save").click();
  await expectVisible(conflict().getByText("“Door” was changed: Token", { exact: true }));
  assert.deepEqual(await conflict().getByRole("definition").allTextContents(), [
    "https://old.example.com/rates/{{Door › Body › land}}",
    "https://new.example.com/rates/{{Door › Body › land}}",
    "rate = 16",
    "rate = 19",
  ]);
  assert.deepEqual(await conflict().locator("del, ins").allTextContents(), ["old", "new", "16", "19"]);
  await button("Take the newer version").click();
});

test("a cron expression that the server refuses is explained in the editor's words", async () => {
  const clock = (expr) => [step("Clock", [0, 0], [], "crontab", { expr })];
  await workflows.open(page, clock("1 2 3 4 5"));
  await card(page, "Clock").press("Enter");
  for (const expr of ["every day", "61 * * * *", "30-10 * * * *"]) {
    await page.getByLabel("Cron expression").fill(expr);
    await button("Save").click();
    const refusal = page.getByRole("alert").filter({ hasText: "The cron expression can’t be read." });
    await refusal.locator(".el-message__closeBtn").click();
    await expectGone(refusal);
  }
});

test("whoever renames a tool hears which agents had it", async () => {
  const tool = (name) => step("Brew", [1, 0], [], "mcp-tool", { name, desc: "Makes tea" });
  const kitchen = (name) => [step("Kitchen", [0, 0], ["Brew"], "mcp-trigger", { name: "Kitchen" }), tool(name)];
  const id = await workflows.open(page, kitchen("brew"));
  await workflows.post("enabled", { id, enabled: true });
  const { list } = await workflows.post("mcps", {});
  const [{ id: brew }] = list.find(({ workflowId }) => workflowId === id).mcpTools;
  const { error } = await admin.post("/v1/agent/create", { name: "Butler", mcpTools: [[brew]] });
  assert.equal(error, undefined);
  await workflows.open(page, [
    start("Host"),
    step("Host", [1, 0], [], "quenrift-agent", { prompt: "Serve", mcp_tools: [[String(id), brew]] }),
  ]);

  await page.goto(`/#/workflow/${id}`);
  await card(page, "Brew").press("Enter");
  await page.getByRole("textbox", { name: "Description" }).first().fill("Makes green tea");
  await workflows.saved(page);
  assert.equal(await page.getByText("can’t use it any more").count(), 0);
  await page.getByRole("complementary").locator('[data-setting="name"]').getByRole("textbox").fill("brew_tea");
  await button("Save").click();
  await expectVisible(page.getByText(/^The tool “brew” is gone .*: Butler, .* › Host\. Choose/));

  // Going back to an earlier version takes the new one.
  const { mcpTools } = (await workflows.post("mcps", {})).list.find(({ workflowId }) => workflowId === id);
  await admin.post("/v1/agent/create", { name: "Maid", mcpTools: [[mcpTools[0].id]] });
  const { lostTools } = await workflows.post("version/rollback", { workflowId: id, version: 1 });
  assert.deepEqual(lostTools, [{ name: "brew_tea", agents: ["Maid"] }]);
});

test("whoever deletes a workflow from the list hears that a colleague has switched it on", async () => {
  const id = await workflows.open(page, waiting(1), { name: "Busy" });
  await page.goto("/#/workflow_list");
  await expectVisible(page.getByRole("row", { name: /Busy/ }));
  await theirs.post("enabled", { id, enabled: true });
  await rowAction(page, "Busy", "Delete");
  const question = page.getByRole("dialog", { name: /Busy/ });
  await expectVisible(question.getByText("This workflow is on"));
  await question.getByRole("button", { name: "Cancel" }).click();
  assert.equal((await workflows.stored(id)).name, "Busy");
});

test("whoever was removed from a project saves unsaved changes as a new workflow of the personal one", async () => {
  const { id } = await workflows.post("create", { name: "Shared", desc: "", engine: "standard", apps: waiting(1) });
  const [name, value] = bob.cookie.split("=");
  const his = await browser.person();
  await his.context().addCookies([{ name, value, url: server.url }]);
  await his.goto(`/#/workflow/${id}`);
  await nameField(his).fill("Bob's own");
  await his.waitForFunction(() => JSON.stringify(localStorage).includes("Bob's own"));
  await admin.post("/v1/project/delete_member", { uuid: bob.headers.Project, member: "bob" });
  await his.reload();
  await expectVisible(his.getByText("You can’t open this workflow any more. Here is what you had written"));
  const save = () => his.getByRole("button", { name: "Save", exact: true }).click();
  const loseAnswer = async (route) => {
    await route.fetch();
    await route.abort();
  };
  await his.route("**/v1/workflow/create", loseAnswer, { times: 1 });
  await save();
  await expectVisible(his.getByText("The server can’t be reached"));
  await save();
  await his.waitForURL(({ hash }) => hash !== `#/workflow/${id}`);
  await isSaved(his);
  bob.headers.Project = bob.project;
  const { list } = await workflowsOf(bob).post("list", { limit: 10, offset: 0 });
  assert.deepEqual(
    list.map((row) => row.name),
    ["Bob's own"],
  );
  assert.equal((await workflows.stored(id)).name, "Shared");
  await his.goto(`/#/workflow/${id}`);
  await expectVisible(his.getByText("You don’t have the right to do this."));
});
