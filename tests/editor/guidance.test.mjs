// The editor says what is wrong before it goes live, and leads a newcomer on.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:net";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { choose, expectGone, expectVisible, withEditor } from "./browser.mjs";
import { card, decision, isSaved, openMenu, pointOf, start, step, workflowsOf } from "./drawing.mjs";
import { field, insertValue, panel, press, runTest, setting } from "./panels.mjs";

let api;
let browser;
let page;
let workflows;

withEditor(async (given) => {
  browser = given.browser;
  api = await administrator(given.server);
  workflows = workflowsOf(api);
  page = await browser.administrator();
  page.on("dialog", (question) => question.accept());
});

const question = () => page.getByRole("dialog", { name: "Something is still missing" });
const focused = () => page.locator(":focus");

let addresses = 0;
function receive(next) {
  const debug_data = '{"Body": {"name": "Ada", "姓名": "李", "amount": 250, "paid": true}}';
  const parameters = { method: "POST", module: "shop", function: `order${++addresses}`, debug_data };
  return step("Receive", [0, 0], [next], "sync-api", parameters);
}
const python = (name, place, next, code) =>
  step(name, place, next, "script-task", { language: "python3", type: "cmd", timeout: 60, code });
const answer = (place, text) => step("Answer", place, [], "workflow-output", { workflow_output: text });

async function beginAnew() {
  // In a browser that keeps no draft of the test before.
  await page.context().close();
  page = await browser.administrator();
  await page.goto("/#/workflow/new");
  await expectVisible(page.getByRole("button", { name: /^API with answer/ }));
}

test("saving a workflow that is on asks about its faults, and one that is off doesn't", async () => {
  const apps = [receive("Tax"), python("Tax", [1, 0], ["Answer"], "print(1)"), answer([2, 0], "{{Tax.output.0}}")];
  const id = await workflows.open(page, apps);
  await workflows.post("enabled", { id });
  await page.reload();
  await card(page, "Tax").press("Delete");
  await page.keyboard.press("Control+S");
  await expectVisible(question().getByRole("button", { name: /^Answer .*a node that isn’t in this workflow/ }));
  await press(question(), "Keep editing");
  await expectGone(question());
  assert.equal((await workflows.stored(id)).apps.length, 3);

  await press(page, "Save");
  await press(question(), "Save anyway");
  await isSaved(page);
  const stored = await workflows.stored(id);
  assert.deepEqual([stored.apps.length, stored.enabled], [2, true]);

  await workflows.post("enabled", { id });
  await page.reload();
  await card(page, "Answer").press("ArrowDown");
  await workflows.saved(page);
});

test("a credential, a variable or a child that went away while the editor was open is listed and marked", async () => {
  const parameters = { host: "127.0.0.1", port: 3306, user: "reader", password: "x", database: "shop" };
  const cred = await api.post("/v1/credential/create", { name: "Shop", template: "database-config", parameters });
  await api.post("/v1/env_variable/create", { key: "SHOP", type: "string", value: "http://127.0.0.1:9" });
  const child = async (name) => {
    const { id } = await workflows.post("create", {
      name,
      desc: "",
      engine: "standard",
      apps: [receive("End"), step("End", [1, 0])],
    });
    await workflows.post("enabled", { id });
    return id;
  };
  const [gone, off] = [await child("Gone"), await child("Off")];
  const id = await workflows.open(page, [
    start("Fetch"),
    step("Fetch", [1, 0], ["Query"], "api-request", { url: "{{var.env.SHOP}}/orders", method: "GET", timeout: 5 }),
    step("Query", [2, 0], ["First"], "database", { cred, sql: "select 1 limit 1" }),
    step("First", [1, 1], ["Second"], "workflow-execute", { child_workflow_id: gone }),
    step("Second", [2, 1], [], "workflow-execute", { child_workflow_id: off }),
  ]);
  const turn = () => page.locator("header .el-switch").click();
  // As long as all is there, nothing is asked.
  await turn();
  await expectVisible(page.locator("header").getByText("On", { exact: true }));
  await turn();
  await expectVisible(page.locator("header").getByText("Off", { exact: true }));

  await api.post("/v1/credential/delete", { ids: [cred] });
  await api.post("/v1/env_variable/delete", { keys: ["SHOP"] });
  await workflows.post("enabled", { id: gone });
  await workflows.post("delete", { ids: [gone] });
  await workflows.post("enabled", { id: off });
  await turn();
  const faults = {
    Fetch: /The variable “SHOP” doesn’t exist/,
    Query: /“Credential”: What was chosen here doesn’t exist/,
    First: /“Workflow”: What was chosen here doesn’t exist/,
    Second: /That workflow is off/,
  };
  for (const [name, words] of Object.entries(faults))
    assert.match(
      await question()
        .getByRole("button", { name: new RegExp(`^${name}`) })
        .innerText(),
      words,
    );
  await question()
    .getByRole("button", { name: /^Fetch/ })
    .click();
  await expectVisible(setting(page, "url").getByText("SHOP (deleted)"));
  for (const [name, words] of Object.entries(faults)) await expectVisible(card(page, name).getByTitle(words));
  assert.equal((await workflows.stored(id)).enabled, false);

  await runTest(page, "Failed");
  await expectVisible(panel(page).getByRole("alert").getByText(faults.Fetch));
});

test("a later node's panel names the failure; made wide, it shows the code beside its result", async () => {
  const code = 'amount = "250"\nprint({"the tax in the currency of the customer": amount * 0.19})';
  await workflows.open(page, [receive("Tax"), python("Tax", [1, 0], ["Answer"], code), answer([2, 0], "ok")]);
  await card(page, "Answer").click();
  await press(panel(page), "Run the test");
  const failure = panel(page).getByRole("alert").filter({ hasText: "“Tax” failed" });
  assert.equal(await failure.locator("mark").innerText(), "amount * 0.19");
  assert.match(await failure.innerText(), /TypeError/);
  await press(failure, "Go to the setting");
  await expectVisible(field(page, "Code").and(focused()));
  const scroller = setting(page, "code").locator(".cm-scroller");
  assert.ok(await scroller.evaluate((box) => box.scrollWidth <= box.clientWidth), "the code scrolls sideways");

  await press(page, "Make the panel wide");
  // The choice outlasts the page.
  await page.reload();
  await card(page, "Tax").click();
  await press(panel(page), "Run the test");
  const result = panel(page).getByRole("region", { name: "Latest result" });
  await expectVisible(result.getByText("TypeError"));
  const [left, right] = [await scroller.boundingBox(), await result.boundingBox()];
  assert.ok(left.width > 500 && left.x + left.width < right.x, JSON.stringify({ left, right }));
  await press(page, "Make the panel narrow");
  await expectVisible(page.getByRole("tab", { name: "Settings" }));
});

test("after a test all five nodes are in view with legible names, and a slow one warns of the caller's limit", async () => {
  await workflows.open(page, [
    receive("One"),
    step("One", [1, 0], ["Two"]),
    step("Two", [2, 0], ["Wait"]),
    step("Wait", [3, 0], ["Answer"], "interval", { interval: 0 }),
    answer([4, 0], "ok"),
  ]);
  const warning = () => panel(page).getByText("a caller waits only 10 seconds");
  await runTest(page);
  assert.equal(await warning().count(), 0);
  const [[first], [last]] = [await pointOf(card(page, "Receive"), 0), await pointOf(card(page, "Answer"), 1)];
  assert.ok(first > 0 && last < (await panel(page).boundingBox()).x);
  const size = await card(page, "Two")
    .locator("b")
    .evaluate(
      (name) => (parseFloat(getComputedStyle(name).fontSize) * name.getBoundingClientRect().width) / name.offsetWidth,
    );
  assert.ok(size > 11.5, `${size} px`);

  await card(page, "Wait").click();
  await page.getByRole("tab", { name: "Settings" }).click();
  await field(page, "Seconds").fill("11");
  await runTest(page);
  await expectVisible(warning());
});

test("a picked value brings its kind of comparison, and typing searches the others", async () => {
  const comparison = () => setting(page, "condition_list").locator(".el-select");
  const cases = [
    ["name Ada", /^is · Text/],
    ["姓名 李", /^is · Text/],
    ["paid true", /true · /],
    ["amount 250", /^equals · Number/],
  ];
  for (const [value, expected] of cases) {
    const check = decision("Check", [1, 0], "", "", "");
    check.parameters.condition_list[0].value2 = "";
    await workflows.open(page, [receive("Check"), check]);
    await card(page, "Check").click();
    await insertValue(page, setting(page, "condition_list"), value);
    await expectVisible(setting(page, "condition_list").getByText("Now:"));
    assert.match((await comparison().innerText()).trim(), expected);
  }
  await comparison().click();
  await page.keyboard.type("greater");
  await expectGone(page.getByRole("option", { name: "is less than" }));
  await page.keyboard.press("Enter");
  await field(page, "Compared with").fill("100");
  const [{ type, operation }] = (await workflows.saved(page)).named.Check.parameters.condition_list;
  assert.deepEqual([type, operation], ["Number", "gt"]);

  await press(setting(page, "condition_list").locator(".value-field").first(), "Insert a value");
  await press(page.getByRole("dialog", { name: "Insert a value" }), "Change it under “Test”");
  await expectVisible(field(page, "Sample"));
});

test("the palette leaves its node in view, and finds nodes by the words that people know", async () => {
  await beginAnew();
  await page.getByRole("button", { name: /^Tools for agents/ }).click();
  await page.getByTitle("Add the next node").click();
  const palette = page.getByRole("region", { name: "Add a node" });
  const entries = palette.getByRole("listitem");
  assert.equal(await entries.first().innerText(), "MCP tool");
  const [nodeLeft] = await pointOf(card(page, "Tools for agents (MCP)"), 0);
  assert.ok(nodeLeft > (await pointOf(palette, 1))[0]);

  const cases = {
    branch: ["If"],
    switch: ["If"],
    merge: ["Join branches"],
    loop: ["If", "Loop count"],
    "for each": ["If"],
    response: ["Output"],
    delay: ["Wait"],
    sum: ["Script"],
    save: ["Add rows"],
    spreadsheet: ["Find rows", "Add rows"],
    check: ["If"],
    review: ["Ask for approval"],
    code: ["Script", "Go function", "JavaScript", "Lua", "Several scripts", "PHP", "Python", "Shell"],
  };
  for (const [word, expected] of Object.entries(cases)) {
    await palette.getByRole("searchbox").fill(word);
    const found = (await entries.allInnerTexts()).map((text) => text.split("\n")[0]);
    assert.deepEqual(found.slice(0, expected.length), expected, word);
    const example = palette.getByRole("link", { name: "The example “For each item of a list” shows how." });
    assert.equal(await example.count(), Number(["loop", "for each"].includes(word)), word);
  }
});

test("the keyboard begins at the first start, and comes back from the test to where it was", async () => {
  await beginAnew();
  await page.keyboard.press("Enter");
  await expectVisible(card(page, "API with answer"));
  const opener = page.getByRole("button", { name: "Test", exact: true });
  await opener.press("Enter");
  await expectVisible(field(page, "Sample"));
  await page.keyboard.press("Escape");
  await expectVisible(opener.and(focused()));
});

test("going back to a faulty version of a live workflow asks, and so does its switch in the list", async () => {
  const id = await workflows.open(page, [receive("Answer"), answer([1, 0], "{{Tax.output.0}}")], { name: "Mended" });
  await workflows.change(id, (stored) => ({ ...stored, enabled: true, apps: [stored.apps[0], answer([1, 0], "ok")] }));
  await page.reload();
  await openMenu(page, "Versions");
  await panel(page).getByText("Version 1", { exact: true }).click();
  await press(panel(page), "Go back to this version");
  const fault = /^Answer: .*a node that isn’t in this workflow/;
  await expectVisible(page.getByRole("dialog").getByText(fault));
  await press(page, "Go back anyway");
  await expectVisible(page.getByText("You are back at version 1."));

  await workflows.post("enabled", { id });
  await page.goto("/#/workflow_list");
  const turn = () =>
    page
      .getByRole("row", { name: /Mended/ })
      .locator(".el-switch")
      .click();
  await turn();
  await expectVisible(question().getByText(fault));
  await press(question(), "Cancel");
  await expectGone(question());
  assert.equal((await workflows.stored(id)).enabled, false);
  await turn();
  await press(question(), "Switch on anyway");
  await expectVisible(
    page
      .getByRole("row", { name: /Mended/ })
      .getByRole("switch", { checked: true, includeHidden: true })
      .locator(".."),
  );
});

test("what strangers get of a workflow is asked about before it goes live, in the editor and in the list", async () => {
  const { uid: agent_uid } = await api.post("/v1/agent/create", { name: "Desk", builtinTools: ["bash"] });
  const help = step("Help", [1, 0], [], "agent-app", { agent_uid, input: "{{Receive.output.0.Body.name}}" });
  const id = await workflows.open(page, [receive("Help"), help], { name: "Desk" });
  await expectVisible(card(page, "Help").getByTitle(/Run commands/));
  const open = page.getByRole("dialog", { name: "Is this meant for everybody?" });
  const inEditor = page.locator("header .el-switch");
  const inList = page.getByRole("row", { name: /Desk/ }).locator(".el-switch");
  for (const turn of [inEditor, inList]) {
    if (turn === inList) await page.goto("/#/workflow_list");
    await turn.click();
    await expectVisible(open.getByText(/^Help: Anybody .*Run commands.*“Receive”/));
    await press(open, "Cancel");
    await expectGone(open);
    assert.equal((await workflows.stored(id)).enabled, false);
  }
  await inList.click();
  await press(open, "Switch on for everybody");
  await expectVisible(
    page.getByRole("row", { name: /Desk/ }).getByRole("switch", { checked: true, includeHidden: true }).locator(".."),
  );
  const call = step("Call", [1, 0], [], "workflow-execute", { child_workflow_id: id });
  await workflows.open(page, [receive("Call"), call], { name: "Front" });
  await expectVisible(card(page, "Call").getByTitle(/Run commands/));
});

test("whoever saves more for strangers into a live workflow, or into one that it calls, is asked", async () => {
  const { uid: agent_uid } = await api.post("/v1/agent/create", { name: "Prices", builtinTools: ["read"] });
  await api.post("/v1/agent/create", { name: "Operator", builtinTools: ["bash"] });
  const help = step("Help", [1, 0], [], "agent-app", { agent_uid, input: "Hello" });
  const open = page.getByRole("dialog", { name: "Is this meant for everybody?" });
  for (const [first, line] of [
    [receive("Help"), /^Help: Anybody .*Run commands.*“Receive”/],
    [start("Help"), /^Front › Call: Anybody .*Run commands.*“Receive”/],
  ]) {
    const id = await workflows.open(page, [first, help], { name: "Prices", enabled: true });
    const call = step("Call", [1, 0], [], "workflow-execute", { child_workflow_id: id });
    const front = { name: "Front", desc: "", engine: "standard", enabled: true, apps: [receive("Call"), call] };
    if (first.name !== "Receive") await workflows.post("create", front);
    await card(page, "Help").click();
    await choose(page, panel(page).getByRole("combobox", { name: "Agent", exact: true }), "Operator");
    await page.keyboard.press("Control+S");
    await expectVisible(open.getByText(line));
    await press(open, "Cancel");
    await expectGone(open);
    assert.equal((await workflows.stored(id)).apps[1].parameters.agent_uid, agent_uid);
    await press(page, "Save");
    await press(open, "Save anyway");
    await isSaved(page);
    await card(page, "Help").press("ArrowDown");
    await field(page, "Name of the node").fill("Advice");
    await workflows.saved(page);

    await workflows.change(id, (stored) => ({ ...stored, apps: [first, help] }));
    await page.reload();
    await openMenu(page, "Versions");
    await panel(page).getByText("Version 2", { exact: true }).click();
    await press(panel(page), "Go back to this version");
    await expectVisible(open.getByText(line));
    await press(open, "Cancel");
    await expectGone(open);
    assert.equal((await workflows.stored(id)).apps[1].parameters.agent_uid, agent_uid);

    // What a colleague has taken from strangers meanwhile is new to them.
    await card(page, "Help").click();
    await choose(page, panel(page).getByRole("combobox", { name: "Agent", exact: true }), "Operator");
    await press(page, "Save");
    await press(open, "Save anyway");
    await isSaved(page);
    await workflows.change(id, (stored) => ({ ...stored, apps: [first, help] }));
    await card(page, "Help").press("ArrowDown");
    await press(page, "Save");
    await press(page.getByRole("dialog"), "Save mine instead");
    await expectVisible(open.getByText(line));
    await press(open, "Cancel");
  }
});

test("a snippet that was deleted before its node was saved is marked", async () => {
  const { id } = await api.post("/v1/snippet/edit", {
    id: 0,
    filename: "tax.py",
    language: "python3",
    code: "print(1)",
  });

  const tax = python("Tax", [1, 0], [], "print(2)");
  await workflows.open(page, [
    start("Tax"),
    { ...tax, parameters: { ...tax.parameters, snippet_operation: "reference" } },
  ]);
  await card(page, "Tax").click();
  await setting(page, "snippet").locator(".el-select").click();
  await page.getByRole("option", { name: "tax.py" }).click();
  await expectGone(card(page, "Tax").getByTitle(/Snippet/));

  await press(setting(page, "snippet"), "Copy the code here");
  await expectVisible(setting(page, "code").getByText("print(1)"));
  await page.keyboard.press("Control+Z");

  await api.post("/v1/snippet/delete", { ids: [id] });
  await page.locator("header .el-switch").click();
  await expectVisible(question().getByRole("button", { name: /^Tax “Snippet”: What was chosen here doesn’t exist/ }));
});

test("a setting in whose place another is filled isn't missing", async () => {
  const feeds = (opml) => step("News", [0, 0], [], "rss-trigger", { feeds: "", expr: "0 8 * * *", opml });
  await workflows.open(page, [feeds("")]);
  await expectVisible(card(page, "News").getByTitle(/Feeds/));
  await workflows.open(page, [feeds("<opml/>")]);
  await expectVisible(card(page, "News"));
  await expectGone(card(page, "News").getByTitle(/Feeds/));
});

test("the editor and the list say why the start of a workflow fails", async () => {
  const parameters = { language: "python3", process_count: 1, code: 'raise SystemExit("no disk")' };
  const id = await workflows.open(page, [step("Watch", [0, 0], [], "daemon", parameters)]);
  await workflows.post("enabled", { id });
  await page.reload();
  await expectVisible(page.getByRole("status").getByText(/fails to start.* no disk/s));
  await page.goto("/#/workflow_list");
  await expectVisible(page.getByText("Fails to start, trying again"));
  await workflows.post("delete", { ids: [id] });
});

test("a value takes the place of the number that stands in a field", async () => {
  await workflows.open(page, [receive("Wait"), step("Wait", [1, 0], [], "interval", { interval: 10 })]);
  await card(page, "Wait").click();
  await insertValue(page, setting(page, "interval"), "amount 250");
  const { interval } = (await workflows.saved(page)).named.Wait.parameters;
  assert.match(interval, /^\{\{[^{}]*\.amount\}\}$/);
});

test("an example of a chart that is JavaScript is marked, with what to write", async () => {
  const draw = step("Draw", [1, 0], [], "json-to-echarts", { json: "option = {\n  xAxis: {}\n};", format: "html" });
  await workflows.open(page, [start("Draw"), draw]);
  await card(page, "Draw").click();
  await expectVisible(setting(page, "json").getByText("This isn’t JSON yet"));
  await field(page, "Chart").fill('{ "xAxis": {} }');
  await expectGone(setting(page, "json").getByText("This isn’t JSON yet"));
});

test("of two starts, the one that doesn't count is marked and has no address, and a copy of the other neither", async () => {
  const apps = [
    { ...receive("One"), instId: "Earlier", name: "Earlier" },
    step("One", [1, 0]),
    receive("Two"),
    step("Two", [1, 1]),
    step("Alarm", [0, 2], ["Two"], "error-trigger"),
  ];
  await workflows.open(page, apps);
  const address = panel(page).getByText("It answers once the workflow is saved and on.");
  const caution = panel(page).getByText("This start doesn’t count: runs begin with “Receive”. Remove one of the two.");
  await card(page, "Receive").click();
  await expectVisible(address);
  await expectGone(caution);
  await press(panel(page), "Duplicate");
  for (const name of ["Receive 2", "Earlier"]) {
    await card(page, name).click();
    await expectVisible(caution);
    await expectGone(address);
  }
});

test("an address answers only as it was saved", async () => {
  await workflows.open(page, [receive("Answer"), answer([1, 0], "ok")], { enabled: true });
  await card(page, "Receive").click();
  await expectVisible(panel(page).getByText("It answers now."));
  await field(page, "Function").fill("renamed");
  await expectVisible(panel(page).getByText("It answers once the workflow is saved and on."));
  await workflows.saved(page);
  await expectVisible(panel(page).getByText("It answers now."));
});

test("a sample that no real call can look like is pointed out", async () => {
  await workflows.open(page, [receive("Answer"), answer([1, 0], "ok")]);
  await press(page, "Test");
  await field(page, "Sample").fill('{"amount": 250}');
  const caution = panel(page).getByText("A real call has no “amount” at this level");
  await expectVisible(caution);
  await field(page, "Sample").fill('{"Body": {"amount": 250}, "URL": {}}');
  await expectGone(panel(page).getByText("A real call has no"));
});

test("why a start can't be saved or go live is told in the reader's language", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  const port = String(other.address().port);
  const german = await browser.administrator({ locale: "de-DE" });
  const parameters = { type: "tcp", host: "127.0.0.1", port, events: ["Data"], buffer_size: 1024 };
  await workflows.open(german, [step("Take", [0, 0], ["Answer"], "socket", parameters), answer([1, 0], "ok")]);
  await german.getByRole("switch", { name: "Workflow ist an" }).press("Space");
  await expectVisible(german.getByText(`127.0.0.1:${port} ist schon belegt`));
  other.close();

  await german.goto("/#/workflow/new");
  await german.getByRole("button", { name: /^Formular/ }).click();
  await german.keyboard.press("Control+S");
  await expectVisible(german.getByText("Der erste Baustein braucht ein Formular"));
});

test("where a run takes another way than the drawing suggests, the node says so", async () => {
  const branches = (name, place, ...next) => step(name, place, next, "parallel");
  const caught = { errorHandler: { operation: "catch" } };
  const again = "and it doesn’t run again.";
  const cases = [
    [
      [start("Split"), branches("Split", [1, 0], "Left", "Right"), step("Left", [2, 0], ["Meet"])],
      [
        step("Right", [2, 1], ["Meet"]),
        step("Meet", [0, 1], ["Enough?"]),
        decision("Enough?", [1, 1], "Mail", "Split"),
      ],
      [step("Mail", [1, 2])],
      { Split: "Its branches meet at “Meet”, and from there each of them repeats the loop" },
    ],
    [
      [start("Split"), branches("Split", [1, 0], "Stock", "Price")],
      [step("Stock", [2, 0], ["Answer"]), step("Price", [2, 1], ["Answer"])],
      [answer([3, 0], "{{Stock.output.0}} {{Price.output.0}}")],
      { Answer: "The branches of “Split” meet here, and the first to arrive starts this node." },
    ],
    [
      [start("Tell"), step("Tell", [1, 0], ["Work"]), step("Work", [2, 0])],
      [step("Alarm", [0, 1], ["Tell"], "error-trigger")],
      { Alarm: `by the time of the failure, “Tell” has run, ${again}` },
    ],
    [
      [start("Work"), { ...step("Work", [1, 0], [], "do-nothing", { exception_branch: "Mend" }), ...caught }],
      [step("Mend", [1, 1], ["Work"])],
      { Mend: `by the time of the failure, “Work” has run, ${again}` },
    ],
  ];
  for (const parts of cases) {
    const warnings = parts.pop();
    const apps = parts.flat();
    await workflows.open(page, apps);
    for (const { name } of apps) {
      await card(page, name).press("Enter");
      await expectVisible(page.getByRole("complementary", { name, exact: true }));
      const told = panel(page).getByText(/Its branches meet at|the first to arrive|by the time of the failure/);
      if (warnings[name]) await expectVisible(told.filter({ hasText: warnings[name] }));
      else await expectGone(told);
    }
  }
});

test("a join that waits for ways that exclude each other is marked, and named by a run that it has cut short", async () => {
  const waits = { relation: "selected", prev_instid_list: ["Discount", "Full price"] };
  const join = step("Join", [3, 0.5], ["Answer"], "aggregation-condition", waits);
  await workflows.open(page, [
    receive("Check"),
    decision("Check", [1, 0], "Discount", "Full price"),
    step("Discount", [2, 0], ["Join"]),
    step("Full price", [2, 1], ["Join"]),
    join,
    answer([4, 0.5], "sent"),
  ]);
  const waited = panel(page).getByText("“Join” waited in vain for “Full price”, so it was skipped");
  await runTest(page);
  await expectVisible(waited);
  await expectVisible(panel(page).getByText("because the run didn’t reach “Answer”"));

  const caution = panel(page).getByText("“Check” takes only one of the branches that meet here");
  await card(page, "Join").click();
  await expectVisible(caution.filter({ hasText: "Choose “Every branch” instead." }));
  await page.getByRole("tab", { name: "Latest result" }).click();
  await expectVisible(waited);
  await page.getByRole("tab", { name: "Settings" }).click();
  await choose(page, panel(page).getByRole("combobox", { name: "Wait for", exact: true }), "Every branch");
  await expectGone(caution);
  await card(page, "Answer").click();
  await runTest(page);
  await expectVisible(panel(page).getByText("sent", { exact: true }));
});

test("on a circle a node can take its own last output, and a value tells of which pass it is", async () => {
  const count = step("Count", [1, 0], ["More?"], "for-loop", { loop: "{{Count.output.0}}" });
  await workflows.open(page, [start("Count"), count, decision("More?", [2, 0], "Count", ""), step("End", [2, 1])]);
  await card(page, "Count").click();
  await expectVisible(setting(page, "loop").getByText("Count (pass 1)"));
  await insertValue(page, setting(page, "loop"), "Whole output");
  await expectVisible(setting(page, "loop").getByText("Count (latest pass)"));
  assert.match((await workflows.saved(page)).named.Count.parameters.loop, /\{\{Count\.output\.-1\}\}/);
});

test("nodes in a loop can take what any pass gave, and those behind it what the last one left", async () => {
  const code = [
    'number = "{{Count.output.-1}}"',
    'if number == "1": raise SystemExit("It fails.")',
    `print('{"odd": 1}' if number == "2" else '{"even": 2}')`,
  ].join("\n");
  const find = python("Find", [2, 0], ["Note"], code);
  find.errorHandler = { operation: "ignore" };
  const note = step("Note", [3, 0], ["Enough?"], "for-loop", { loop: "{{Find.output.-1.odd}}" });
  const enough = decision("Enough?", [4, 0], "Answer", "Count", "{{Count.output.-1}}");
  enough.parameters.condition_list[0].value2 = "3";
  await workflows.open(page, [
    start("Count"),
    python("Count", [1, 0], ["Find"], 'print(int("0{{Count.output.-1}}") + 1, end="")'),
    find,
    note,
    enough,
    answer([5, 0], "{{Find.output.-1.even}}{{Find.output.-1.odd}}"),
  ]);
  await runTest(page);
  await expectVisible(page.getByRole("region", { name: "Answer" }).getByText("2", { exact: true }));
  await page.reload();
  const offered = async (name, key) => {
    await card(page, name).press("Enter");
    await expectVisible(setting(page, key).locator(".result"));
    const now = await setting(page, key).locator(".result").innerText();
    await setting(page, key).getByRole("button", { name: "Insert a value" }).first().click();
    const found = page.getByRole("dialog").locator("section").filter({ hasText: "Find" });
    await expectVisible(found.getByRole("treeitem", { name: /^even/ }));
    const parts = await found.getByRole("treeitem", { name: /^(odd|even)/ }).allTextContents();
    await page.keyboard.press("Escape");
    return [now, ...parts];
  };
  assert.deepEqual(await offered("Note", "loop"), ["Now: 1", "odd 1", "even 2"]);
  assert.deepEqual(await offered("Answer", "workflow_output"), ["Now: 2", "even 2"]);
});

test("behind a node that failed when it repeated itself, a field shows what a run reads there", async () => {
  const code = `number = int("0{{Repeat.loopIndex}}")\nif number == 1: raise SystemExit("It fails.")\nprint(number + 7, end="")`;
  const repeat = python("Repeat", [1, 0], ["Answer"], code);
  Object.assign(repeat, { errorHandler: { operation: "ignore" }, loopHandler: { loopType: "for", maxIteration: 2 } });
  const read = "first: {{Repeat.output.0}}, last: {{Repeat.output.-1}}, all: {{Repeat.output}}";
  await workflows.open(page, [start("Repeat"), repeat, answer([2, 0], read)]);
  await runTest(page);
  const given = "first: , last: 7, all: [null]";
  await expectVisible(page.getByRole("region", { name: "Answer" }).getByText(given, { exact: true }));
  await card(page, "Answer").press("Enter");
  await page.getByRole("tab", { name: "Settings" }).click();
  assert.equal(await setting(page, "workflow_output").locator(".result").innerText(), `Now: ${given}`);
});

test("fast runs are stored only if somebody wants it", async () => {
  const id = await workflows.open(page, [start("End"), step("End", [1, 0])]);
  const stores = panel(page).getByRole("switch", { name: "Store each run" });
  const kind = panel(page).getByLabel("Kind of run", { exact: true });
  const isStored = async () => (await workflows.saved(page)).storeInDb;
  await openMenu(page, "Properties");
  await expectVisible(kind);
  assert.equal(await stores.count(), 0);
  await choose(page, kind, "Fast");
  assert.equal(await isStored(), false);
  await stores.press("Space");
  assert.equal(await isStored(), true);
  await choose(page, kind, "Standard");
  await choose(page, kind, "Fast");
  assert.equal(await isStored(), false);
  assert.equal((await workflows.stored(id)).engine, "fast");
});

test("people tell agents what a workflow takes and gives", async () => {
  const id = await workflows.open(page, [start("End"), step("End", [1, 0])]);
  await openMenu(page, "Properties");
  await panel(page).getByLabel("Input for agents").fill('{"city": "a name"}');
  await panel(page).getByLabel("Output for agents").fill("The weather");
  await workflows.saved(page);
  const { inputSchema, outputSchema } = await workflows.stored(id);
  assert.deepEqual([inputSchema, outputSchema], ['{"city": "a name"}', "The weather"]);
});
