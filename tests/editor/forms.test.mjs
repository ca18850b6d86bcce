// The forms of the nodes, and what a test shows of them.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { after, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { choose, expectGone, expectVisible, withEditor } from "./browser.mjs";
import { addNext, field, insertValue, openStep, panel, press, runTest, setting } from "./panels.mjs";

let browser;
let api;
let service;

const received = [];
const listener = createServer(async (request, response) => {
  let body = "";
  for await (const piece of request) body += piece;
  received.push({ url: request.url, headers: request.headers, body });
  if (/^\/(missing|look-up\/2)$/.test(request.url)) response.statusCode = 404;
  response.end(request.url === "/page" ? '<a href="/one">First</a><a href="/two">Second</a>' : '{"stored": true}');
});
after(() => listener.close());

withEditor(async (given) => {
  await new Promise((resolve) => listener.listen(0, "127.0.0.1", resolve));
  service = `http://127.0.0.1:${listener.address().port}`;
  browser = given.browser;
  api = await administrator(given.server);
  api.headers.Project = (await api.post("/v1/project/list")).list[0].uuid;
});

// Everybody works in a browser of their own, which keeps no draft of another test.
async function visit(context, address, options) {
  const page = await browser.administrator(options);
  context.after(() => page.context().close());
  await page.goto(address);
  return page;
}

async function begin(context, start) {
  const page = await visit(context, "/#/workflow/new");
  await page.getByRole("button", { name: start }).last().click();
  return page;
}

// The nodes follow each other unless they say otherwise.
async function store(name, nodes) {
  const apps = nodes.map((node, at) => ({
    instId: `n${at}`,
    name: node.template,
    positions: [324 * at, 0],
    connections: at + 1 < nodes.length ? [`n${at + 1}`] : [],
    parameters: {},
    ...node,
  }));
  const stored = await api.post("/v1/workflow/create", { name, desc: "", engine: "standard", apps });
  assert.ok(stored.id, JSON.stringify(stored));
  return stored.id;
}

async function open(context, nodes, options) {
  const page = await visit(context, `/#/workflow/${await store(context.name, nodes)}`, options);
  await expectVisible(page.locator(".node-card"));
  return page;
}

async function save(page) {
  await press(page, "Save");
  await page.waitForURL(/workflow\/\d+$/);
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));
  return api.post("/v1/workflow/get", { id: Number(page.url().split("/").at(-1)) });
}

const byHand = { template: "start-trigger" };
const script = (language, code, more) => ({
  template: "script-task",
  parameters: { language, code, type: "cmd", timeout: 60, ...more },
});
const choice = (page, name, option) => choose(page, panel(page).getByRole("combobox", { name, exact: true }), option);
const output = (page) => page.getByRole("region", { name: "Output" });

test("a node that is filled in by its form alone runs, and gives what its form promised", async (context) => {
  const child = await store("Child", [
    { template: "sync-api", parameters: { method: "POST", module: "a", function: "b" } },
    { template: "workflow-output", parameters: { workflow_output: "child got {{n0.output.0.who}}" } },
  ]);
  await api.post("/v1/workflow/enabled", { id: child });
  const page = await begin(context, /^API without waiting/);
  await save(page);

  const name = (within) => insertValue(page, within, "name Ada");
  const parameter = () => name(setting(page, "params"));
  async function compare() {
    await name(setting(page, "condition_list"));
    await field(page, "Compared with").fill("Ada");
  }
  // The kind, how it is filled in, what its result shows, and the way out.
  const kinds = [
    ["If", compare, "It took the branch “If so”", "If so"],
    [
      "Condition in Lua",
      () => name(setting(page, "expr")).then(() => page.keyboard.type(' == "Bob"')),
      "the branch “Otherwise”",
      "Otherwise",
    ],
    ["Break condition", compare, "true"],
    ["Script", parameter, "greeting Hello Ada"],
    ["Python", parameter, "greeting Hello Ada"],
    ["JavaScript", () => choice(page, "Run in", "JavaScript (built in)").then(parameter), "greeting Hello Ada"],
    ["PHP", parameter, "greeting Hello Ada"],
    ["Shell", parameter, "Hello Ada"],
    ["Lua", parameter, "Hello Ada"],
    ["Continue condition", compare, "true"],
    ["Do nothing"],
    ["Wait", () => field(page, "Seconds").fill("0")],
    ["Loop count", () => field(page, "Passes").fill("37"), "37"],
    ["Skip duplicates", () => insertValue(page, setting(page, "data"), "ID of the run"), "false"],
    [
      "Read a web page",
      async () => {
        await field(page, "Address of the page").fill(`${service}/page`);
        await press(setting(page, "extract"), "Add");
        await field(page, "Name").fill("target");
        await choice(page, "What", "Link");
        await field(page, "Where (CSS selector or XPath)").fill("//a");
      },
      "target /one",
    ],
    [
      "Workflow variable",
      async () => {
        await press(panel(page), "New");
        // The key closes the dialog, and not the form behind it.
        await page.getByRole("dialog").getByLabel("Name").press("Escape");
        await expectGone(page.getByRole("dialog"));
        await press(panel(page), "New");
        await page.getByRole("dialog").getByLabel("Name").fill("colour");
        await page.getByRole("dialog").getByLabel("Value").fill("green");
        await press(page.getByRole("dialog"), "Create");
        await expectVisible(panel(page).getByText("Each run begins with the value “green”."));
      },
      "green",
    ],
    [
      "Run a workflow",
      async () => {
        await choice(page, "Workflow", "Child");
        await field(page, "Data to pass on").fill('{"who": ');
        await name(setting(page, "data"));
        await page.keyboard.type("}");
      },
      "childOutput child got Ada",
    ],
    ["End of loop"],
    ["First branch wins"],
    ["Parallel branches"],
    ["Join branches", undefined, "true"],
    ["Output", () => name(setting(page, "workflow_output")), "Ada"],
  ];
  let outlet;
  for (const [kind, fill, , next] of kinds) {
    await addNext(page, kind, outlet);
    await fill?.();
    await expectGone(panel(page).locator(".needed, .wrong"));
    outlet = next;
  }

  await runTest(page);
  for (const [kind, , shows] of kinds.filter(([, , shows]) => shows)) {
    await openStep(page, kind);
    const result = shows.includes("the branch") ? panel(page) : output(page);
    await expectVisible(page.getByRole("complementary", { name: kind }));
    assert.match((await result.innerText()).replace(/\s+/g, " "), new RegExp(shows), kind);
    await press(panel(page), "Test Done");
  }
});

test("a service gets the rows of the tables, and the body that the preview showed", async (context) => {
  const page = await begin(context, /^API with answer/);
  await press(page, "Test");
  const sample = (name) => JSON.stringify({ Body: { name, seconds: 30, tags: ["a", "b"] } });
  await field(page, "Sample").fill(sample('Ada "the first"'));
  await page.locator(".node-card").click();
  await addNext(page, "Call a web service");
  await field(page, "Address").fill("example.com");
  await expectVisible(setting(page, "url").getByText("An address begins with https://"));
  await field(page, "Address").fill(`${service}/orders`);

  // A text gets its quotes, a number doesn't.
  await field(page, "Body").fill('{"who": ');
  await insertValue(page, setting(page, "body"), /^name Ada/);
  await page.keyboard.type(', "tags": ');
  await insertValue(page, setting(page, "body"), "Number of elements");
  await expectVisible(setting(page, "body").getByText("This isn’t valid JSON"));
  await page.keyboard.type("}");
  const body = '{"who": "Ada \\"the first\\"", "tags": 2}';
  await expectVisible(setting(page, "body").getByText(`Now: ${body}`));

  for (const [key, name] of [
    ["query_parameters", "who"],
    ["headers", "X-Who"],
  ]) {
    await press(setting(page, key), "Add");
    const row = setting(page, key).getByRole("listitem").last();
    await row.getByRole("textbox", { name: "Name" }).fill(name);
    await insertValue(page, row, /^name Ada/);
  }
  await field(page, "Time limit in seconds").fill("soon");
  await expectVisible(setting(page, "timeout").getByText("Enter a number"));
  await field(page, "Time limit in seconds").fill("");
  await insertValue(page, setting(page, "timeout"), "seconds 30");

  // What the columns can't say stays JSON.
  await press(setting(page, "query_parameters"), "Write as JSON");
  await field(page, "Query parameters").press("Control+Home");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.type('"ids": [1, 2],');
  await expectGone(page.getByRole("button", { name: "Show as a table" }));

  await runTest(page);
  const call = received.at(-1);
  assert.equal(call.url, "/orders?ids%5B%5D=1&ids%5B%5D=2&who=Ada+%22the+first%22");
  assert.equal(call.headers["x-who"], 'Ada "the first"');
  assert.equal(call.headers["content-type"], "application/json");
  assert.equal(call.body, body);

  // A value that a sample lacks, and one whose node is gone, don't pass in silence.
  await field(page, "Sample").fill('{"Body": {}}');
  await openStep(page, "Call a web service");
  await page.getByRole("tab", { name: "Settings" }).click();
  await expectVisible(setting(page, "body").getByText("The latest output has no such part"));
  await page.locator(".node-card", { hasText: "API with answer" }).click();
  await press(panel(page), "Delete");
  await page.locator(".node-card").click();
  await page.getByRole("tab", { name: "Settings" }).click();
  await expectVisible(setting(page, "body").getByText("a node that isn’t in this workflow"));
});

test("a search tells that it has left out rows, and a change which cells it leaves alone", async (context) => {
  const columns = [{ name: "amount", type: "number", unique: false }];
  const { uid } = await api.post("/v1/data_table/create", { name: "Orders", columns });
  for (const amount of [5, 6]) await api.post("/v1/data_table/add_row", { uid, data: { amount } });
  const page = await open(context, [
    { template: "sync-api", parameters: { method: "POST", module: "a", function: "c", debug_data: '{"Body": {}}' } },
    { name: "Search", template: "data-table-query", parameters: { table_uid: uid, filters: [], limit: 1 } },
    {
      name: "Change",
      template: "data-table-update",
      parameters: {
        table_uid: uid,
        rows: [
          { id: "1", amount: "{{n0.output.-1.Body.amount}}" },
          { id: "99", amount: "7" },
        ],
      },
    },
  ]);
  await runTest(page);
  await expectVisible(panel(page).getByText("“Search” gave 1 of 2 rows."));
  await expectVisible(panel(page).getByText("“Change” left out rows that the table doesn’t have. Their IDs: 99"));
  await openStep(page, "Search");
  await expectVisible(panel(page).getByText("“Search” gave 1 of 2 rows."));
  await page.getByRole("tab", { name: "Settings" }).click();
  await field(page, "Rows at most (up to 1000)").fill("5000");
  await expectVisible(setting(page, "limit").getByText("Enter 1,000 or less"));

  await page.locator(".node-card", { hasText: "Change" }).click();
  await page.getByRole("tab", { name: "Settings" }).click();
  await expectVisible(setting(page, "rows").getByText("A column that gets nothing else stays as it is."));
  await expectGone(setting(page, "rows").getByText("Now:"));
});

test("a failure is told in the user's language, and leads to the setting that is to blame", async (context) => {
  const call = (url, more) => ({ template: "api-request", parameters: { method: "GET", url, timeout: 60, ...more } });
  const read = (path, rules) => ({
    template: "html-extract",
    parameters: { url: service + path, type: "html", extract: JSON.stringify(rules) },
  });
  const condition = { type: "Number", value1: "{{n0.name}}", operation: "gt", value2: "1" };
  const cases = [
    [call("{{n0.error}}"), "url", "„Adresse“ war leer"],
    [call("http://127.0.0.1:1/"), "url", "antwortet niemand"],
    [call(service.replace("http", "https")), "url", "keine sichere Verbindung"],
    [call(service, { headers: '{"a b": "c"}' }), "headers", "lässt sich nicht senden"],
    [read("/missing", { a: { css: "a", value: "." } }), "url", "Status 404"],
    [read("/page", { price: { css: ".price", value: "." } }), "extract", "zur Regel „price“"],
    [
      { template: "IF", parameters: { relation: "and", condition_list: [condition] } },
      "condition_list",
      "„start-trigger“ ist keine Zahl",
    ],
    [script("python3", "def f():\n  x = 1\n  1 / 0\nf()"), "code", "Zeile 3", "1 / 0"],
    [script("javascript", "1;\nnope();"), "code", "Zeile 2", "nope();"],
    [script("lua_vm", "function main_handler()\n  nope()\nend"), "code", "Zeile 2", "nope()"],
    [script("javascript_vm", "1"), "code", "Funktion namens main_handler"],
    [script("shell", "sleep 60", { timeout: 1 }), "timeout", "länger gedauert"],
    [{ template: "database", parameters: { cred: -1, sql: "select 1" } }, "cred", "fehlen Zugangsdaten"],
    [{ template: "local-variable", parameters: { operation: "get", key: "nobody" } }, "key", "gibt es nicht"],
  ];
  const page = await open(context, [byHand], { locale: "de-DE" });
  for (const [node, key, words, line] of cases) {
    const name = `${node.template} ${words}`;
    await page.goto(`/#/workflow/${await store(name, [byHand, { ...node, name }])}`);
    await expectVisible(page.locator(".node-card", { hasText: name }));
    await page.keyboard.press("Control+Enter");
    await press(page.getByRole("alert").filter({ hasText: words }), "Zur Einstellung");
    await expectVisible(setting(page, key).and(page.locator(":focus-within")).getByRole("alert").getByText(words));
    if (line) await expectVisible(setting(page, key).locator(".cm-line.failed", { hasText: line }));
  }
});

test("a failure stands beside its field until that is changed", async (context) => {
  const page = await open(context, [byHand, script("shell", "nope")]);
  await runTest(page, "Failed");
  await press(panel(page), "Go to the setting");
  await field(page, "Time limit in seconds").fill("59");
  await expectVisible(setting(page, "code").getByText("script.sh: 1: nope: not found"));
  await field(page, "Code").fill("echo mended");
  await expectGone(panel(page).getByRole("alert"));
  await press(panel(page), "Run the test");
  await expectVisible(output(page).getByText("mended"));
});

test("a failure in the middle of a loop is told, although the run went on", async (context) => {
  const again = { type: "Number", value1: "{{n1.output.#}}", operation: "lt", value2: "3" };
  const code = `function main_handler() { if ("{{n1.output.#}}" === "2") throw new Error("No address"); return "sent"; }`;
  const page = await open(context, [
    byHand,
    { ...script("javascript_vm", code), name: "Write", errorHandler: { operation: "ignore" } },
    { template: "IF", connections: ["n1"], parameters: { relation: "and", condition_list: [again], true: "n1" } },
  ]);
  await runTest(page);
  const failure = panel(page).getByRole("alert").filter({ hasText: "“Write” failed, and the run went on" });
  await expectVisible(failure.getByText("No address"));
  await expectVisible(failure.getByText("Pass 2", { exact: true }));
  await expectVisible(
    panel(page)
      .getByRole("listitem")
      .filter({ hasText: /Write.*Failed.*Done/ }),
  );
  await press(failure, "Show this node");
  await expectVisible(output(page).getByText("sent"));
  await expectVisible(panel(page).locator(".status, .state").getByText("Done"));
  await press(panel(page), "Earlier pass");
  await expectVisible(panel(page).locator(".state").getByText("Failed"));
  await expectVisible(failure.getByText("No address"));
});

test("error statuses and what scripts have printed are told, whichever pass it was", async (context) => {
  const child = await store("Broken", [byHand, { template: "throw-exception", parameters: { name: "Stock" } }]);
  await api.post("/v1/workflow/enabled", { id: child });
  const call = (path) => ({
    template: "api-request",
    name: "Look up",
    parameters: { method: "GET", url: service + path },
  });
  const again = { type: "Number", value1: "{{n1.output.#}}", operation: "lt", value2: "3" };
  const page = await open(context, [
    byHand,
    call("/look-up/{{n1.output.#}}"),
    { template: "workflow-execute", name: "Ship", parameters: { child_workflow_id: child, operation: "sync" } },
    { ...script("shell", "echo error TS2304; exit 2"), name: "Build", errorHandler: { operation: "ignore" } },
    { template: "IF", connections: ["n1"], parameters: { relation: "and", condition_list: [again], true: "n1" } },
  ]);
  await runTest(page);
  await expectVisible(panel(page).getByText(/“Look up” with the error status 404.*Pass 2$/));
  await expectVisible(panel(page).getByText(/“Ship” started has failed.*Pass 1–3$/));
  const failure = panel(page).getByRole("alert").filter({ hasText: "“Build” failed" });
  await expectVisible(failure.getByText("Pass 1–3"));
  await expectVisible(failure.getByText("error TS2304"));
  await openStep(page, "Build");
  await expectVisible(output(page).getByText("error TS2304"));

  // Whoever asks for it knows it.
  const asked = (value2) => ({ type: "Number", value1: "{{n1.output.0.code}}", operation: "number_equal", value2 });
  for (const [status, isNews] of [
    ["404", false],
    ["200", false],
    ["503", true],
  ]) {
    const condition = { template: "IF", parameters: { relation: "and", condition_list: [asked(status)] } };
    const other = await open(context, [byHand, call("/missing"), condition]);
    await runTest(other);
    await expectVisible(panel(other).getByRole("listitem").filter({ hasText: "Look up" }));
    assert.equal(await panel(other).getByText("error status 404").count(), Number(isNews), status);
  }
});

test("many passes and huge outputs can be looked through, and little of them is in the page", async (context) => {
  const huge =
    "function main_handler() { return {rows: Array.from({length: 100000}, (_, id) => ({id})), text: 'x'.repeat(1e6)} }";
  const again = { type: "Number", value1: "{{n1.output.#}}", operation: "lt", value2: "500" };
  const page = await open(context, [
    byHand,
    { template: "workflow-output", name: "Count", parameters: { workflow_output: "pass {{n1.output.#}}" } },
    {
      template: "IF",
      connections: ["n1", "n3"],
      parameters: { relation: "and", condition_list: [again], true: "n1", false: "n3" },
    },
    { ...script("javascript_vm", huge), name: "Huge" },
  ]);
  await runTest(page);
  await openStep(page, "Count");
  await expectVisible(output(page).getByText("pass 500"));
  await press(panel(page), "Earlier pass");
  await expectVisible(output(page).getByText("pass 499"));
  await panel(page).getByRole("spinbutton").fill("7");
  await page.keyboard.press("Enter");
  await expectVisible(output(page).getByText("pass 7"));

  await press(panel(page), "Test Done");
  await openStep(page, "Huge");
  await press(output(page), "rows");
  await press(output(page), "Show more (99,950)");
  await press(output(page), "249");
  await expectVisible(output(page).getByText("id 249"));
  await press(output(page), "Show more (characters left: 999,800)");
  assert.ok((await panel(page).innerText()).length < 10_000);
});

test("a waiting test shows its states as they come, says what it waits for, and can be stopped", async (context) => {
  const page = await open(context, [
    byHand,
    { template: "callback", name: "Reply" },
    { ...script("shell", "sleep 600", { timeout: 900 }), name: "Sleep" },
  ]);
  const step = (name, state) => panel(page).getByRole("listitem").filter({ hasText: name }).getByText(state);
  await runTest(page, "Running");
  await expectVisible(panel(page).getByText("“Reply” waits for a call to this address"));
  const [method, address] = (await panel(page).locator("code").innerText()).split(/\s+/);
  await fetch(address, { method, body: '{"paid": true}' });
  await expectVisible(step("Reply", "Done"));
  await expectVisible(step("Sleep", "Running"));
  await press(panel(page), "Stop");
  await expectVisible(step("Sleep", "Stopped"));
  await expectVisible(panel(page).getByRole("button", { name: "Run the test" }));
});

test("values come from a test that ends before the node, and from the last run after a reload", async (context) => {
  const page = await open(context, [
    byHand,
    script("shell", `echo '{"order": 9007199254740993}'`),
    { template: "api-request", name: "Send", parameters: { method: "POST", url: `${service}/too-early`, body: "{}" } },
  ]);
  await page.locator(".node-card", { hasText: "Send" }).click();

  // All of it by keyboard.
  const picker = page.getByRole("dialog", { name: "Insert a value" });
  const focused = (name) =>
    expectVisible(
      page.getByRole("button", { name }).or(page.getByRole("treeitem", { name })).and(page.locator(":focus")),
    );
  const opener = setting(page, "body").getByRole("button", { name: "Insert a value" });
  await opener.press("Enter");
  await focused("Whole output");
  await page.keyboard.press("Escape");
  await expectGone(picker);
  await focused("Insert a value");
  await page.keyboard.press("Enter");
  await focused("Whole output");
  await page.keyboard.press("ArrowUp");
  await focused("Test up to here");
  await page.keyboard.press("Enter");
  await expectVisible(picker.getByRole("treeitem", { name: "order 9007199254740993" }));
  await focused("Whole output");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await expectVisible(setting(page, "body").getByText("Now: 9007199254740993"));
  await expectVisible(field(page, "Body").and(page.locator(":focus")));
  assert.ok(!received.some(({ url }) => url === "/too-early"));

  await save(page);
  await page.reload();
  await page.locator(".node-card", { hasText: "Send" }).click();
  await expectVisible(setting(page, "body").getByText("Now: 9007199254740993"));
});

test("a picked number or truth value arrives in a script as such", async (context) => {
  const page = await open(context, [
    byHand,
    script("shell", `echo '{"amount": 250, "paid": true}'`),
    { ...script("python3", "pass"), name: "Tax" },
  ]);
  await runTest(page);
  await page.keyboard.press("Escape");
  await page.locator(".node-card").last().click();
  await setting(page, "code").getByRole("textbox").click();
  await page.keyboard.press("Control+a");
  await page.keyboard.insertText("amount = ");
  await insertValue(page, setting(page, "code"), "amount 250");
  await page.keyboard.insertText("; paid = ");
  await insertValue(page, setting(page, "code"), "paid true");
  await page.keyboard.insertText("; print(amount * 2, paid is True)");
  await runTest(page);
  await openStep(page, "Tax");
  await expectVisible(output(page).getByText("500 True"));
});

test("in a wide panel the values stand beside the fields, and one click puts one where the cursor is", async (context) => {
  const page = await open(context, [
    byHand,
    script("shell", `echo '{"ids": [1, 2], "name": "Ada"}'`),
    { template: "api-request", name: "Send", parameters: { method: "POST", url: `${service}/`, body: '{"ids": }' } },
  ]);
  await runTest(page);
  await page.keyboard.press("Escape");
  await page.locator(".node-card", { hasText: "Send" }).click();
  await press(panel(page), "Make the panel wide");
  const values = panel(page).getByRole("region", { name: "Insert a value" });
  await expectVisible(values.getByText("A click puts it into “Address”"));
  await field(page, "Body").click();
  await page.keyboard.press("Control+End");
  await page.keyboard.press("ArrowLeft");
  // In JSON a list stays one.
  await values.getByRole("treeitem", { name: "ids [2]" }).click();
  await expectVisible(setting(page, "body").getByText('Now: {"ids": [1,2]}'));
  await expectVisible(field(page, "Body").and(page.locator(":focus")));

  await save(page);
  await page.reload();
  await page.locator(".node-card", { hasText: "Send" }).click();
  await expectVisible(panel(page).getByRole("region", { name: "Latest result" }).getByText("Done"));
  await press(panel(page), "Make the panel narrow");
});

test("a schedule is chosen in words, and what all nodes have reaches the server", async (context) => {
  const page = await begin(context, /^Schedule/);
  await choice(page, "Schedule", "Other times (cron)");
  await field(page, "Cron expression").fill("0 25 * * *");
  await expectVisible(setting(page, "expr").getByText("“25” doesn’t fit"));
  await choice(page, "Schedule", "Every week");
  await choice(page, "Day", "Sunday");
  await panel(page).getByLabel("Time", { exact: true }).fill("18:05");

  await addNext(page, "Script");
  await panel(page).getByText("On failure, repeat, skip").click();
  for (const name of ["One run at a time", "Repeat this node", "End earlier on a condition"])
    await panel(page).getByRole("switch", { name }).press("Space");
  await panel(page).getByRole("spinbutton", { name: "At most this often" }).fill("9");
  await field(page, "Code").fill("print(end='ready')");
  await insertValue(page, panel(page).locator("details"), "Whole output");
  await field(page, "Compared with").fill("ready");

  const [schedule, scripted] = (await save(page)).apps;
  assert.equal(schedule.parameters.expr, "5 18 * * 0");
  assert.equal(scripted.enableDistributedLock, true);
  assert.equal(scripted.loopHandler.maxIteration, 9);
  await runTest(page);
  await openStep(page, "Script");
  await expectVisible(output(page).getByText("ready"));
  assert.equal(await panel(page).getByRole("button", { name: "Earlier pass" }).count(), 0);

  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  await expectVisible(page.getByText(/It starts next on .* 6:05:\d\d PM, by the server’s clock/));
});

test("a tool for agents is tested under the name and with the arguments that it has now", async (context) => {
  const page = await begin(context, /^Tools for agents/);
  await field(page, "Server name").fill("Shop");
  await addNext(page, "MCP tool");
  await setting(page, "name").getByRole("textbox").fill("price");
  await setting(page, "desc").getByRole("textbox").fill("Tells a price");
  await setting(page, "input_schema").getByRole("textbox", { name: "Name" }).fill("article");
  await choice(page, "Kind", "Number");
  await addNext(page, "Output");
  await insertValue(page, setting(page, "workflow_output"), "article 1");
  await page.keyboard.type(" is free");
  await save(page);
  await runTest(page);
  await expectVisible(page.getByRole("region", { name: "Answer" }).getByText("1 is free"));
  await field(page, "Sample").fill('{"article": 42}');
  await runTest(page);
  await expectVisible(page.getByRole("region", { name: "Answer" }).getByText("42 is free"));

  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  const [method, address] = (await page.getByRole("dialog").locator("code").innerText()).split(/\s+/);
  const request = { jsonrpc: "2.0", id: 1, method: "tools/call", params: { name: "price", arguments: { article: 7 } } };
  const answer = await fetch(address, { method, body: JSON.stringify(request) });
  assert.match(await answer.text(), /7 is free/);
});
