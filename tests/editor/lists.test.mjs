// What people do with their workflows and runs outside the canvas.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { choose, expectGone, expectVisible, pick, rowAction, withEditor } from "./browser.mjs";
import { until } from "../api/trials.mjs";
import { api, builder, byHand, calls, chain, fails, tells } from "./busy_project.mjs";

let page;
let post;
let save;
let run;
let browser;

withEditor(async (editor) => {
  ({ browser } = editor);
  ({ post, save, run } = await builder(editor.server));
  page = await browser.administrator({ permissions: ["clipboard-read", "clipboard-write"] });
});

const row = (name) => page.getByRole("row", { name });
const button = (name) => page.getByRole("button", { name, exact: true });
const field = (name) => page.getByRole("combobox", { name, exact: true });

async function copied(act) {
  await expectGone(page.getByText("Copied"));
  await act();
  await expectVisible(page.getByText("Copied"));
  return page.evaluate(() => navigator.clipboard.readText());
}

const importFile = (text) =>
  page
    .locator("input[type=file]")
    .setInputFiles([{ name: "a.json", mimeType: "application/json", buffer: Buffer.from(text) }]);

async function stored(name) {
  const [{ id }] = (await post("workflow/list", { keyword: name })).list;
  const { list } = await post("local_variable/list", { workflowId: id });
  return { ...(await post("workflow/get", { id })), variables: list.map((variable) => variable.variableKey) };
}

test("a copy and an imported file keep the variables, get an address of their own, and no token travels", async () => {
  const guarded = api("shop", "price", { login_verification: "Token", header_token: "open-sesame" });
  const { id } = await save("Prices", chain(guarded, tells(12)));
  await post("local_variable/create", { workflowId: id, key: "rate", type: "number", value: "2" });
  await page.goto("/#/workflow_list");

  await rowAction(page, "Prices", "Duplicate");
  await expectVisible(row("Prices (copy)"));
  const copy = await stored("Prices (copy)");
  assert.deepEqual([copy.enabled, copy.variables, copy.apps[0].parameters.function], [false, ["rate"], "price_2"]);

  const [download] = await Promise.all([page.waitForEvent("download"), rowAction(page, "Prices", "Export as a file")]);
  const text = readFileSync(await download.path(), "utf8");
  assert.doesNotMatch(text, /open-sesame/);

  const file = (content) => ({ name: "some.json", mimeType: "application/json", buffer: Buffer.from(content) });
  await page.locator("input[type=file]").setInputFiles([file("[1, 2]"), file(text.replace("Prices", "Tariffs"))]);
  await expectVisible(page.getByText("This file doesn’t contain a workflow."));
  await expectVisible(row("Tariffs"));
  const { variables, apps } = await stored("Tariffs");
  assert.deepEqual([variables, apps[0].parameters.function], [["rate"], "price_3"]);
  assert.match(apps[0].parameters.header_token, /^[0-9a-f]{32}$/);
  // Its old callers would fail without a word.
  const told = page.getByText(
    "Whoever calls Tariffs needs what is new here: Address for other programs: shop/price_3, Token.",
  );
  await expectVisible(told);
  await page.getByRole("alert").filter({ has: told }).locator(".el-message__closeBtn").click();
  await expectGone(told);
});

test("an imported workflow takes nothing that only has the same number here", async () => {
  const parameters = { db_type: "mysql", host: "127.0.0.1", port: 1, user: "u", password: "p", database: "d" };
  const addKey = (name, more) => post("credential/create", { name, template: "database-config", parameters, ...more });
  const [sales, salaries] = [await addKey("Sales"), await addKey("Salaries", { default: true })];
  const query = (cred) => ["database", { db_type: "mysql", cred, sql: "select 1" }];
  const references = [
    { list: "credentials", id: salaries, name: "Sales", of: "database-config" },
    { list: "credentials", id: sales, name: "Stock", of: "database-config" },
  ];
  const importAs = async (name, cred, named) => {
    await page.goto("/#/workflow_list");
    const copy = { name, desc: "", engine: "standard", apps: chain(byHand, query(cred)), references: named };
    await importFile(JSON.stringify(copy));
    await expectVisible(row(name));
    return stored(name);
  };
  assert.equal((await importAs("Known", salaries, references)).apps[1].parameters.cred, sales);
  for (const [name, named, lacks] of [
    ["Unknown", references, "Stock"],
    ["Unnamed", undefined, "Step 2 › Credential"],
  ]) {
    const { apps } = await importAs(name, sales, named);
    // 0 or less would be the project's default.
    assert.equal(apps[1].parameters.cred, Number.MAX_SAFE_INTEGER);
    await expectVisible(page.getByText(`${name} refers to things that this project doesn’t have: ${lacks}`));
    await row(name).locator(".el-switch").click();
    await expectVisible(page.getByRole("dialog").getByText("What was chosen here doesn’t exist"));
    await page.keyboard.press("Escape");
  }
});

test("an imported workflow whose bot is missing says so", async () => {
  const bot = { list: "credentials", id: 7, name: "Shop bot", of: "telegram" };
  const apps = chain(["telegram-bot-trigger", { cred: 7, command: "/order" }]);
  await page.goto("/#/workflow_list");
  await importFile(JSON.stringify({ name: "Orders", desc: "", engine: "standard", apps, references: [bot] }));
  await expectVisible(page.getByText("Orders can’t be stored yet"));
  await expectVisible(page.getByText("Missing here: Shop bot."));
});

test("an imported workflow finds what has the same name, and says once what is missing", async () => {
  const code = { filename: "total.py", language: "python3", code: "print(1)" };
  const { uid: table } = await post("data_table/create", {
    name: "Orders",
    columns: [{ name: "paid", type: "boolean" }],
  });
  const { uid: form } = await post("form/add", { name: "Feedback", jsonStr: '{"fields": []}' });
  const { uid: kind } = await post("custom_app/create", { name: "Convert", code: "let a" });
  const { uid: agent } = await post("agent/create", { name: "Clerk" });
  await post("snippet/edit", code);
  const { filepath } = (await post("snippet/list", { filename: "total", language: "", limit: 1, offset: 0 })).list[0];
  await save(
    "Everything",
    chain(
      byHand,
      ["data-table-query", { table_uid: table }],
      ["form-task", { form }],
      [kind],
      ["agent-app", { agent_uid: agent }],
      ["script-task", { language: "python3", snippet_operation: "reference", snippet: filepath }],
      ["workflow-output", { workflow_output: "{{var.env.region}}" }],
    ),
    { enabled: false },
  );
  await page.goto("/#/workflow_list");
  await page.reload();
  const [download] = await Promise.all([
    page.waitForEvent("download"),
    rowAction(page, "Everything", "Export as a file"),
  ]);
  const text = readFileSync(await download.path(), "utf8").replace('"Everything"', '"Elsewhere"');

  // As from another project, where all of it has other ids.
  const changes = {
    [table]: "t-1",
    [form]: "f-1",
    [kind]: "custom-1",
    [agent]: "a-1",
    Clerk: "Lawyer",
    "total.py": "sum.py",
  };
  const elsewhere = Object.entries(changes).reduce((file, [here, there]) => file.replaceAll(here, there), text);
  await importFile(elsewhere);
  await expectVisible(
    page.getByText("Elsewhere refers to things that this project doesn’t have: Lawyer, sum.py, region"),
  );
  const { apps } = await stored("Elsewhere");
  assert.deepEqual([apps[1].parameters.table_uid, apps[2].parameters.form, apps[3].template], [table, form, kind]);

  await importFile(elsewhere.replaceAll('"Convert"', '"Convert money"'));
  await expectVisible(page.getByText("custom nodes that this project lacks: Convert money."));
});

test("an example becomes a workflow that is switched on in the list and answers at the copied address", async () => {
  await page.goto("/#/workflow_list/examples");
  await button("Use: Answer a call").click();
  await page.waitForURL(/#\/workflow\/\d+/);

  await page.goto("/#/api_list?module=examples");
  await row("Answer a call").locator(".el-switch").click();
  await page.getByRole("switch", { name: "Answer a call is on", checked: true }).waitFor({ state: "attached" });
  const address = await copied(() => button("Copy address").click());
  const answer = await fetch(address, { method: "POST", body: '{"name": "Ida"}' });
  assert.match(await answer.text(), /Hello, Ida!/);
});

test("an example that needs a bot first begins unsaved, and says what to make", async () => {
  const other = await browser.administrator();
  await other.goto("/#/workflow_list/examples");
  await other.getByRole("button", { name: "Use: A bot takes orders" }).click();
  await expectVisible(other.getByText("First add a Telegram bot"));
  await expectVisible(other.getByText("Not saved yet"));
  assert.equal(await other.locator(".node-card .warning").count(), 2);
  await other.close();
});

test("examples and the first agent speak the reader's language", async () => {
  const german = await browser.administrator({ locale: "de-DE" });
  await german.goto("/#/workflow_list/examples");
  await german.getByRole("button", { name: "Übernehmen: Genehmigung einholen" }).click();
  await german.waitForURL(/#\/workflow\/\d+/);
  const [start, question, yes] = (await stored("Genehmigung einholen")).apps;
  assert.deepEqual(
    [start.name, question.name, question.parameters.title, yes.parameters.workflow_output],
    ["Start von Hand", "Dürfen wir bestellen?", "Neuer Laptop", "bestellt"],
  );

  await page.goto("/#/agent/cards");
  await expectVisible(page.getByRole("link", { name: "Default Agent" }));
  await german.goto("/#/agent/cards");
  await expectVisible(german.getByRole("link", { name: "Standard-Agent" }));
  await german.close();
});

test("the settings copied for an agent lead to its tools", async () => {
  const tool = ["mcp-tool", { name: "brew", desc: "Makes tea", input_schema: '{"properties":{"what":{}}}' }];
  await save(
    "Tea",
    chain(["mcp-trigger", { name: "Kitchen", type: "streamable_http", token: "earl" }], tool, tells(1)),
  );
  await page.goto("/#/api_list/mcp");
  const settings = JSON.parse(await copied(() => rowAction(page, "Kitchen", "Copy settings for an agent")));
  const { url, headers } = settings.mcpServers.Kitchen;
  const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/list" });
  assert.match(await (await fetch(url, { method: "POST", headers, body })).text(), /"brew"/);
});

test("schedules are told in words where a few are enough", async () => {
  const schedules = [
    ["0 9 * * *", "Every day · 9:00 AM"],
    ["30 8 * * 1-5", "Mon to Fri · 8:30 AM"],
    ["0 8,17 * * 0,3", "Sun & Wed · 8:00 AM & 5:00 PM"],
    ["0 6 1 * *", "Day 1 of each month · 6:00 AM"],
    ["*/15 * * * *", "Every 15 min"],
    ["5 * * * *", "Every hour"],
    ["*/10 * * * * *", "Every 10 sec"],
    ["*/7 * * * *", ""],
    ["0 9 * 1 *", ""],
    ["0 9 1 * 1", ""],
  ];
  for (const [expr] of schedules) await save("Clock", chain(["crontab", { expr }]), { enabled: false });
  await page.goto("/#/cron_list");
  await expectVisible(row("Clock"));
  const cells = await page.locator("tbody td:nth-child(2)").allInnerTexts();
  assert.deepEqual(
    cells.reverse().map((text) => text.replace(/\s+/g, " ").trim()),
    schedules.map(([expr, words]) => `${words} ${expr}`.trim()),
  );
});

test("a workflow that keeps a script running is switched in its list, which shows the processes", async () => {
  const parameters = { language: "php", code: "<?php sleep(1000000);", process_count: 2, type: "cmd" };
  await save("Watch the scanner", chain(["daemon", parameters]), { enabled: false });
  await page.goto("/#/workflow_list/daemons");
  await expectVisible(row("Watch the scanner Off"));
  const onOff = row("Watch the scanner").locator(".el-switch");
  await onOff.click();
  await expectVisible(row("Watch the scanner 2 running"));
  await onOff.click();
  await expectVisible(row("Watch the scanner Off"));
});

test("who calls whom is shown for workflows, also in a circle, and for runs", async () => {
  const inner = await save("Pack", chain(byHand, tells("parcel")));
  const outer = await save("Ship", chain(byHand, calls(inner.id)));
  await run(outer, "done");
  await page.goto(`/#/execution_list?workflow=${inner.id}`);
  await rowAction(page, "Pack", "Related runs");
  await expectVisible(page.getByRole("dialog").getByText(/Ship\s*Done\s*Pack\s*Done\s*This run/));
  await page.keyboard.press("Escape");

  await post("workflow/modify", { ...(await stored("Pack")), apps: chain(byHand, calls(outer.id)) });
  await page.goto("/#/workflow_list/calls");
  await expectVisible(row("Calls in a circle"));
  assert.match((await page.locator("tbody a").allInnerTexts()).join(), /^(Ship,Pack,Ship|Pack,Ship,Pack)$/);
});

test("runs are found by word, state and day, and the way back shows the same ones", async () => {
  await run(await save("Bakery", chain(byHand, tells("croissants"))), "done");
  await run(await save("Oven", chain(byHand, fails)), "error");
  await page.goto("/#/execution_list");
  await expectVisible(row("Oven"));
  await page.getByRole("searchbox").fill("croiss");
  await expectGone(row("Oven"));
  await page.getByRole("link", { name: "Bakery" }).click();
  await page.waitForURL(/#\/execution\/\d+/);
  await page.goBack();
  await expectVisible(row("Bakery"));
  assert.equal(await page.getByRole("searchbox").inputValue(), "croiss");
  assert.equal(await row("Oven").count(), 0);

  await choose(page, field("State"), "Failed");
  await button("Show all").click();
  await expectVisible(row("Oven"));
  await field("Day").fill("2020-02-02");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByText("Nothing matches these filters."));

  await page.goto("/#/run_overview");
  await expectVisible(page.getByRole("img", { name: /: 3 done, 1 failed$|: 4 done, 1 failed$/ }));
  await page.getByRole("link", { name: "Failed" }).last().click();
  await expectVisible(row(/Oven.*Failed/));
  assert.equal(await row("Bakery").count(), 0);
});

test("the overview counts all that runs as running, and leads to it", async () => {
  const waits = await save("Patience", chain(byHand, ["callback"]));
  await run(waits, "stop");
  // Neither a "Stop" node nor the mark of a program ends what still waits.
  await post("execution/pause", { uid: await run(waits, "doing"), engine: "standard" });
  const [first, both, stop, wait] = chain(byHand, ["parallel"], ["stop"], ["callback"]);
  const branches = { ...both, connections: [stop.instId, wait.instId] };
  await run(await save("Half done", [first, branches, { ...stop, connections: [] }, wait]), "stopping");
  await page.goto("/#/run_overview");
  await expectVisible(page.getByRole("listitem").filter({ hasText: /^Stopped\s*1$/ }));
  await expectVisible(page.getByRole("listitem").filter({ hasText: /^Running\s*2$/ }));
  await page.getByRole("link", { name: "Running" }).click();
  await expectVisible(row(/Patience.*Running/));
  await expectVisible(row(/Half done.*Stopping/));
  assert.equal(await row("Patience").count(), 1);

  await page.goto(`/#/run_overview?workflow=${waits.id}`);
  await expectVisible(page.getByRole("listitem").filter({ hasText: /^Running\s*1$/ }));
  await expectVisible(page.getByText(/^Stored runs\s*2$/));
});

test("whoever switches a workflow off or deletes it may stop its runs, too", async () => {
  const { id } = await save("Long wait", chain(byHand, ["callback"]));
  const uids = [await run({ id }, "doing"), await run({ id }, "doing")];
  const statuses = () => Promise.all(uids.map(async (uid) => (await post("execution/result", { uid })).status));
  await page.goto("/#/workflow_list?search=Long");
  await page.getByRole("switch", { name: "Long wait is on" }).press("Space");
  await button("Switch off").click();
  await page.getByRole("switch", { checked: false }).waitFor({ state: "attached" });
  assert.deepEqual(await statuses(), ["doing", "doing"]);

  await rowAction(page, "Long wait", "Delete");
  await page.getByText("Stop its open runs, too: 2").click();
  await button("Delete").click();
  await expectGone(row("Long wait"));
  await until(async () => (await statuses()).every((status) => status === "stop"), "a run goes on");
});

test("the day of a run is the one that the browser shows, wherever it is", async () => {
  await run(await save("Lighthouse", chain(byHand, tells("light"))), "done");
  // In one of them it isn't the day of UTC.
  for (const timezoneId of ["Pacific/Kiritimati", "Pacific/Pago_Pago"]) {
    const away = await browser.administrator({ timezoneId });
    const day = new Intl.DateTimeFormat("sv-SE", { timeZone: timezoneId }).format(new Date());
    await away.goto(`/#/execution_list?day=${day}`);
    await expectVisible(away.getByRole("row", { name: "Lighthouse" }));
    // Charts lead to the server's day.
    await away.goto(`/#/execution_list?serverDay=${new Intl.DateTimeFormat("sv-SE").format(new Date())}`);
    await expectVisible(away.getByRole("row", { name: "Lighthouse" }));
    await away.context().close();
  }
});

test("a test is told from a real run, and a run's page says when it ran and why it failed without a node", async () => {
  const real = await save("Scales", chain(byHand, tells("grams")));
  await run(real, "done");
  const { uid } = await post("workflow/test", { ...(await stored("Scales")), startAppInstId: "nowhere" });
  await page.goto(`/#/execution_list?workflow=${real.id}`);
  await expectVisible(row(/^Scales Done/));
  await row(/^Scales Test Failed/)
    .getByRole("link")
    .click();

  await expectVisible(page.getByRole("alert").filter({ hasText: /The run failed.*nowhere/ }));
  await expectVisible(page.getByText("Test", { exact: true }));
  const [began, took] = await page.getByRole("definition").allInnerTexts();
  assert.ok(Math.abs(Date.parse(began.replace(/\s/g, " ")) - Date.now()) < 600_000, began);
  assert.match(took, /^[\d.]+ m?s$/);
  assert.equal(await copied(() => button("Copy the ID").click()), uid);
});

test("a run is stopped and started again; the list follows by itself without moving its rows", async () => {
  const waiting = await save("Patience", chain(byHand, ["callback"]));
  await page.goto(`/#/execution_list?workflow=${waiting.id}`);
  await expectVisible(page.getByText("Nothing matches these filters."));
  const first = await run(waiting, "doing");
  await expectVisible(row(/Patience.*Running/));

  await post("execution/stop", { uid: first });
  await run(waiting, "doing");
  await expectVisible(row(/Patience.*Stopped/));
  assert.equal(await row("Patience").count(), 1);
  await button("Show the latest").click();

  await row(/Running/)
    .getByRole("button")
    .click();
  await pick(page.getByRole("menuitem", { name: "Stop" }));
  await expectVisible(row(/Stopped/).nth(1));
  await row(/Stopped/)
    .first()
    .getByRole("button")
    .click();
  // The first answer gets lost, and the press still starts one run.
  let asked = 0;
  await page.route("**/v1/execution/retry", async (route) => {
    if (++asked > 1) return route.continue();
    await route.fetch();
    await route.abort();
  });
  await pick(page.getByRole("menuitem", { name: "Run again" }));
  await expectVisible(page.getByRole("dialog", { name: "Run it again from the start?" }));
  await button("Run again").click();
  await expectVisible(row(/^Patience Repeated Stopped/));
  assert.equal(await row("Patience").count(), 2);
  await button("Show the latest").click();
  await expectVisible(row(/^Patience Repetition Running/));
  assert.deepEqual([asked, await row("Patience").count()], [2, 3]);
  await page.getByRole("link", { name: "Repetition" }).click();
  await page.getByRole("link", { name: "Open the repetition" }).click();
  await expectVisible(page.getByRole("link", { name: "Open the earlier run" }));
});

test("whoever was asked about a run that a colleague repeats meanwhile is asked anew", async () => {
  const charge = await save("Charge", chain(byHand, tells("paid")));
  const uid = await run(charge, "done");
  await page.goto(`/#/execution/${uid}`);
  await button("Run again").click();
  const question = page.getByRole("dialog", { name: "Run it again from the start?" });
  await expectVisible(question);
  await post("execution/retry", { uid });
  await question.getByRole("button", { name: "Run again" }).click();
  await expectVisible(question.getByText("This run has already been repeated."));
  await question.last().getByRole("button", { name: "Cancel" }).click();
  await expectGone(question);
  assert.equal((await post("execution/list", { workflowId: charge.id, limit: 1 })).total, 2);
});

test("a new variable takes the place of another one only if its person says so", async () => {
  await post("env_variable/create", { key: "token", type: "string", value: "old" });
  const value = async () => (await post("env_variable/list", { keyword: "token", limit: 10, offset: 0 })).list[0].value;
  await page.goto("/#/env_list");
  await button("New variable").click();
  await page.getByLabel("Name").fill("token");
  await page.getByLabel("Value").fill("new");
  await button("Create").click();
  await page.locator(".el-message-box").getByRole("button", { name: "Cancel" }).click();
  await expectVisible(page.getByRole("dialog").getByText("There is already a variable with this name."));
  assert.equal(await value(), "old");
  await button("Create").click();
  await button("Replace").click();
  await expectGone(page.getByRole("dialog"));
  assert.equal(await value(), "new");
});

test("by keyboard alone, old runs are set to go after a week", async () => {
  const press = async (...keys) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.goto("/#/me");
  await expectVisible(page.getByRole("heading", { name: "Your account" }));
  await page.getByRole("link", { name: "Execution" }).press("Enter");
  await expectVisible(button("Clean up old runs"));
  // The focus is at the top of the new page, before the link about the first password.
  await press("Tab", "Tab", "Tab", "Enter");
  await page.getByRole("checkbox", { disabled: false }).press("Space");
  await press("Tab", "0", "Enter");
  await expectVisible(page.getByText("Enter a whole number of days"));
  await press("Backspace", "7", "Enter");
  await expectGone(page.getByRole("dialog"));
  assert.deepEqual(await post("user/get_log_config"), { days: "7", enabled: true });
});

test("a question that was opened from a row's menu by keyboard gives the focus back to that row", async () => {
  await page.goto("/#/workflow_list?search=Oven");
  await button("Actions for Oven").press("Enter");
  await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
  await expectGone(page.getByRole("menuitem"));
  await button("Cancel").press("Enter");
  await expectVisible(button("Actions for Oven").and(page.locator(":focus")));
});

test("a list says when the server is away, and another project begins without the old filters", async () => {
  await post("project/create", { name: "Elsewhere" });
  await page.route("**/v1/workflow/list", (route) => route.abort());
  await page.goto("/#/workflow_list?start=crontab");
  await page.reload();
  await expectVisible(page.getByRole("alert").filter({ hasText: "can’t be reached" }));
  await page.unroute("**/v1/workflow/list");
  await button("Try again").click();
  await expectVisible(row("Clock"));

  await choose(page, field("Project"), "Elsewhere");
  await expectVisible(page.getByText("There is no workflow in this project yet."));
});
