// People design forms, fill them in, and do what workflows ask of them by form.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator, colleague } from "../api/people.mjs";
import { choose, expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";
import { card, drag, pointOf } from "./drawing.mjs";
import { addNext, insertValue, openStep, panel, press, runTest, setting } from "./panels.mjs";
import { load } from "./modules.mjs";

let server;
let browser;
let admin;
let bob;

withEditor(async (given) => {
  ({ server, browser } = given);
  admin = await administrator(server);
  admin.headers.Project = (await admin.post("/v1/project/create", { name: "Office" })).uuid;
  bob = await colleague(server, admin, "bob");
  await invite(bob, admin.headers.Project);
});

async function invite(colleague, uuid) {
  const { url } = await admin.post("/v1/project/createInviteUrl", { uuid });
  await colleague.get(new URL(url).pathname);
}

// Everybody has a browser of their own, and the administrator works in the office.
async function visit(context, address, { as = admin, project = admin.headers.Project, ...options } = {}) {
  const { origin } = new URL(server.url);
  const localStorage = [{ name: "quenrift.project.quenrift", value: project }];
  const page = await browser.person({ storageState: { origins: [{ origin, localStorage }] }, ...options });
  const [name, value] = as.cookie.split("=");
  await page.context().addCookies([{ name, value, url: server.url }]);
  context.after(() => page.context().close());
  await page.goto(address);
  return page;
}

const fields = (page) => page.locator("[data-field]");
const labels = (page) => page.locator("[data-field] .label").allInnerTexts();
const palette = (page, kind) =>
  page.getByRole("region", { name: "Add a field" }).getByRole("button", { name: kind, exact: true });
const saved = (page) => expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

const field = (key, label, tag, { config, ...more } = {}) => ({
  __vModel__: key,
  __config__: { label, tag, ...config },
  ...more,
});
async function store(name, list) {
  const { uid } = await admin.post("/v1/form/add", { name, jsonStr: JSON.stringify({ fields: list }) });
  return uid;
}
const design = async (uid) => JSON.parse((await admin.post("/v1/form/get", { uid })).jsonStr).fields;

// A workflow of the office that is on; its nodes follow each other.
async function publish(name, nodes) {
  const apps = nodes.map(([template, parameters], at) => ({
    instId: `n${at}`,
    name: `${name} ${at}`,
    template,
    positions: [324 * at, 0],
    connections: at + 1 < nodes.length ? [`n${at + 1}`] : [],
    parameters,
  }));
  const { id, error } = await admin.post("/v1/workflow/create", { name, desc: "", engine: "standard", apps });
  assert.ok(id, JSON.stringify(error));
  await admin.post("/v1/workflow/enabled", { id });
  return id;
}

async function latestRun(workflowId) {
  const { list } = await admin.post("/v1/execution/list", { workflowId, status: [], limit: 1 });
  return list[0].uid;
}

async function until(look) {
  for (let tries = 0; tries < 200; ++tries) {
    const found = await look();
    if (found) return found;
    await new Promise((done) => setTimeout(done, 100));
  }
  throw new Error("it never came");
}

test("a first form becomes a workflow, and what a colleague answers reaches it in its own types", async (context) => {
  const page = await visit(context, "/#/form_list");
  await page.getByRole("link", { name: "New form" }).first().click();
  await page.getByLabel("Title of the form").fill("Holiday <b>request</b>");
  await palette(page, "Short text").click();
  await page.keyboard.type("Your name");
  await page.getByRole("switch", { name: "Must be answered" }).press("Space");
  for (const kind of ["Number", "Choice", "Multiple choice", "Yes or no", "Date", "Long text"])
    await palette(page, kind).click();
  await page.keyboard.press("Control+S");
  await saved(page);

  await page.getByRole("link", { name: "Build a workflow that starts with it" }).click();
  await page.locator(".node-card").click();
  await addNext(page, "Output");
  await insertValue(page, setting(page, "workflow_output"), /^Your name/);
  await page.keyboard.type(" asks for ");
  await insertValue(page, setting(page, "workflow_output"), /^Number/);
  await runTest(page);
  await expectVisible(page.getByRole("region", { name: "Answer" }).getByText("Your name asks for 1"));
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  const address = (await page.getByRole("dialog").locator("code").innerText()).trim();

  const phone = await visit(context, address, { as: bob, viewport: { width: 390, height: 780 }, locale: "de-DE" });
  await expectVisible(phone.getByRole("heading", { name: "Holiday <b>request</b>" }));
  await phone.getByLabel("Number").fill("viele");
  await phone.getByRole("button", { name: "Senden" }).click();
  await expectVisible(phone.getByText("Bitte füllen Sie dies aus."));
  await expectVisible(phone.getByText("Bitte geben Sie eine Zahl ein"));
  await expectVisible(phone.getByLabel("Your name").and(phone.locator(":focus")));
  await phone.keyboard.type("Bob & <i>Co</i>");
  await phone.getByLabel("Number").fill("2,5");
  await phone.getByRole("radio", { name: "Choice 2" }).check();
  for (const name of ["Choice 3", "Choice 1"]) await phone.getByRole("checkbox", { name }).check();
  await phone.getByRole("switch").press("Enter");
  // Half a date is no answer yet.
  await phone.getByLabel("Date").pressSequentially("28");
  await phone.getByRole("button", { name: "Senden" }).click();
  await expectVisible(phone.getByLabel("Date").and(phone.locator(":focus")));
  await phone.getByLabel("Date").fill("2026-02-28");
  await phone.getByRole("button", { name: "Senden" }).click();
  await expectVisible(phone.getByText("Ihre Antworten wurden gesendet"));

  const uid = await latestRun(0);
  const run = await until(async () => {
    const found = await admin.post("/v1/execution/get", { uid });
    return found.status === "done" && found;
  });
  assert.deepEqual(run.apps[0].runtime.output[0].submitList[0].submitData, {
    your_name: "Bob & <i>Co</i>",
    number: 2.5,
    choice: "Choice 2",
    multiple_choice: ["Choice 1", "Choice 3"],
    yes_or_no: true,
    date: "2026-02-28",
    long_text: "",
  });
  assert.equal((await admin.post("/v1/execution/result", { uid: run.uid })).output, "Bob & <i>Co</i> asks for 2.5");
});

test("who joined while the editor was open is counted among those who can fill in its form", async (context) => {
  const { uuid } = await admin.post("/v1/project/create", { name: "Garden" });
  const here = (path, body) => admin.post(path, body, { Project: uuid });
  const form = await here("/v1/form/add", { name: "Wishes", jsonStr: '{"fields": []}' });
  const apps = [{ instId: "ask", name: "Ask", template: "form-trigger", positions: [0, 0], connections: [] }];
  apps[0].parameters = { form: form.uid, members: [] };
  const { id } = await here("/v1/workflow/create", { name: "Wishes", desc: "", engine: "standard", apps });
  assert.ok(id);
  const page = await visit(context, `/#/workflow/${id}`, { project: uuid });
  await expectVisible(page.locator(".node-card"));
  await invite(bob, uuid);
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  await expectVisible(page.getByRole("dialog").getByText("All members of “Garden” can fill in its form now."));
  await expectGone(page.getByText("so far that’s just you"));
});

test("fields are dragged in and sorted by mouse and by keyboard, and steps are taken back", async (context) => {
  const page = await visit(context, "/#/editor");
  await page.getByLabel("Title of the form").fill("Order");
  await drag(page, await pointOf(palette(page, "Number")), await pointOf(page.getByText("Your form begins here")));
  await drag(page, await pointOf(palette(page, "Date")), await pointOf(fields(page).first(), 0.5, 0.1));
  assert.deepEqual(await labels(page), ["Date", "Number"]);
  await drag(page, await pointOf(fields(page).first(), 0.5, 0.5), await pointOf(fields(page).last(), 0.5, 0.95));
  assert.deepEqual(await labels(page), ["Number", "Date"]);
  const heard = (text) => expectVisible(page.getByRole("status").getByText(text));
  await page.getByRole("button", { name: "Date (Date)" }).press("Alt+ArrowUp");
  assert.deepEqual(await labels(page), ["Date", "Number"]);
  await heard("Date is now field 1 of 2.");
  await page.keyboard.press("Delete");
  assert.deepEqual(await labels(page), ["Number"]);
  await heard("Date has been deleted.");
  await page.keyboard.press("Control+Z");
  await heard("Date is now field 1 of 2.");
  await page.keyboard.press("Control+Z");
  assert.deepEqual(await labels(page), ["Number", "Date"]);
});

test("the key follows the label until the form is saved, and a fault leads to its field", async (context) => {
  const page = await visit(context, "/#/editor");
  await page.getByLabel("Title of the form").fill("Keys");
  const label = page.getByRole("textbox", { name: "Label" });
  const key = page.getByRole("textbox", { name: "Key", exact: true });
  for (const [text, wanted] of [
    ["Größe in cm?", "grosse_in_cm"],
    ["2nd size", "field_2nd_size"],
    ["名称", "field"],
    ["名称", "field_2"],
  ]) {
    await palette(page, "Short text").click();
    await label.fill(text);
    assert.equal(await key.inputValue(), wanted);
  }
  await key.fill("field");
  await page.keyboard.press("Control+S");
  await expectVisible(fields(page).getByText("Another field has this key already."));
  await key.fill("other");
  await page.keyboard.press("Control+S");
  await saved(page);
  await label.fill("Something else");
  assert.equal(await key.inputValue(), "other");

  await label.fill("");
  await page.keyboard.press("Escape");
  await expectVisible(fields(page).getByRole("button").and(page.locator(":focus")));
  await page.keyboard.press("Control+S");
  await expectVisible(page.getByRole("status").getByText("Short text: Give this field a label."));
  await expectVisible(label.and(page.locator(":focus")));
});

test("choices keep their own values when their words go on, and members of other programs stay", async (context) => {
  const options = [
    { label: "Red", value: 1 },
    { label: "Blue", value: 2 },
  ];
  const uid = await store("Colours", [
    field("colour", "Colour", "el-radio-group", { config: { defaultValue: 2, span: 12 }, __slot__: { options } }),
  ]);
  const page = await visit(context, `/#/editor?uid=${uid}`);
  await fields(page).first().click();
  const choices = page.getByRole("textbox", { name: "Choices" });
  await choices.selectText();
  await choices.pressSequentially("Red\nBlue (dark)");
  await press(page, "Save");
  await saved(page);
  const [{ __slot__, __config__ }] = await design(uid);
  assert.deepEqual(__slot__.options, [options[0], { label: "Blue (dark)", value: 2 }]);
  assert.deepEqual([__config__.defaultValue, __config__.span, __config__.tag], [2, 12, "el-radio-group"]);

  // The same goes for one that was saved a moment ago, while the cursor stays where it is.
  const saveWording = async (text) => {
    await choices.fill(text);
    await page.keyboard.press("Control+S");
    await until(async () => (await design(uid))[0].__slot__.options.map(({ label }) => label).join("\n") === text);
    await saved(page);
  };
  await saveWording("Red\nBlue (dark)\nLarge");
  await saveWording("Red\nBlue (dark)\nLarge (over 500 EUR)");
  assert.equal((await design(uid))[0].__slot__.options[2].value, "Large");
  const hint = "Workflows get “Large” for “Large (over 500 EUR)”.";
  await expectVisible(page.getByText(hint));

  // Whoever compares the answer learns it, too.
  const condition = { type: "String", value1: "", operation: "equal", value2: "" };
  const id = await publish("Paint", [
    ["form-trigger", { form: uid, members: [] }],
    ["IF", { relation: "and", condition_list: [condition], true: "", false: "" }],
  ]);
  await page.goto(`/#/workflow/${id}`);
  await card(page, "Paint 1").click();
  const conditions = setting(page, "condition_list");
  await conditions.getByRole("button", { name: "Insert a value" }).first().click();
  const picker = page.getByRole("dialog", { name: "Insert a value" });
  await expectVisible(picker.getByText(hint));
  await picker.getByRole("treeitem", { name: "Colour" }).first().click();
  await expectGone(picker);
  await expectVisible(conditions.getByText(hint));
});

test("another text is another choice, and saving names the workflows that compare with the one before", async (context) => {
  const page = await visit(context, "/#/editor");
  await page.getByLabel("Title of the form").fill("Leave");
  await palette(page, "Choice").click();
  await page.keyboard.press("Control+S");
  await saved(page);
  const uid = new URLSearchParams(page.url().split("?")[1]).get("uid");
  const choices = page.getByRole("textbox", { name: "Choices" });
  const saveWording = async (...labels) => {
    await choices.fill(labels.join("\n"));
    await page.keyboard.press("Control+S");
    await until(async () => JSON.stringify((await design(uid))[0].__slot__.options).includes(labels[0]));
    await saved(page);
    assert.deepEqual(
      (await design(uid))[0].__slot__.options.map(({ value }) => value),
      labels,
    );
  };
  // Its value would stay "Choice 2" for good.
  await saveWording("Ada Berg", "Choice 2 (unpaid)");

  const value1 = "{{n0.output.-1.submitList.0.submitData.choice}}";
  const condition_list = [{ type: "String", value1, operation: "equal", value2: "Ada Berg" }];
  const id = await publish("Deputy", [
    ["form-trigger", { form: uid, members: [] }],
    ["IF", { relation: "and", condition_list, true: "", false: "" }],
  ]);
  const named = page.getByRole("status").filter({ hasText: "Deputy (Ada Berg)" });
  await saveWording("Ada Meier", "Choice 2 (unpaid)");
  await expectVisible(named);
  await saveWording("Ada Berg", "Choice 2 (unpaid)");
  await expectGone(named);

  // Over the workflow itself, its link leads back to it.
  await page.goto(`/#/workflow/${id}`);
  await card(page, "Deputy 0").click();
  await press(setting(page, "form"), "Edit");
  const designer = page.getByRole("dialog", { name: "Form designer" });
  await fields(designer).first().click();
  await saveWording("Ada Meier", "Choice 2 (unpaid)");
  await designer.getByRole("link", { name: "Deputy" }).click();
  await expectGone(designer);
});

test("unsaved changes come back, and a colleague's are not replaced without a question", async (context) => {
  const fieldsOf = (...labels) => labels.map((label, at) => field(`q${at}`, label, "el-input"));
  const uid = await store("Survey", fieldsOf("Phone", "Town"));
  const page = await visit(context, `/#/editor?uid=${uid}`);
  await fields(page).first().click();
  await page.getByRole("textbox", { name: "Label" }).fill("Mobile");
  await page.getByRole("button", { name: "Go to forms" }).click();
  await press(page.getByRole("dialog"), "Keep editing");
  await page.goto("about:blank");
  const others = JSON.stringify({ fields: fieldsOf("Phone", "City") });
  await admin.post("/v1/form/update", { uid, name: "Survey", jsonStr: others });

  await page.goto(`/#/editor?uid=${uid}`);
  await expectVisible(page.getByText("Here are your changes from last time."));
  assert.deepEqual(await labels(page), ["Mobile", "Town"]);
  const question = page.getByRole("dialog").getByRole("listitem");
  await press(page, "Save");
  await expectVisible(question);
  assert.deepEqual(await question.allInnerTexts(), ["Town: City"]);
  await press(page.getByRole("dialog"), "Cancel");
  await expectVisible(page.getByText("Your changes aren’t in it."));
  assert.deepEqual(await labels(page), ["Phone", "City"]);
  await press(page, "Bring mine back");
  assert.deepEqual(await labels(page), ["Mobile", "Town"]);
  await page.keyboard.press("Control+S");
  await press(page.getByRole("dialog"), "Save mine");
  await saved(page);
  assert.deepEqual(
    (await design(uid)).map(({ __config__ }) => __config__.label),
    ["Mobile", "Town"],
  );
});

test("whoever leaves a form to others twice still has all changes, also after a reload", async (context) => {
  const uid = await store("Tour", [field("q", "Town", "el-input")]);
  const page = await visit(context, `/#/editor?uid=${uid}`);
  page.on("dialog", (question) => question.accept());
  const title = page.getByLabel("Title of the form");
  for (const at of [1, 2]) {
    await title.fill(`Mine ${at}`);
    await admin.post("/v1/form/update", { uid, name: `Theirs ${at}`, jsonStr: JSON.stringify({ fields: [] }) });
    await press(page, "Save");
    await press(page.getByRole("dialog"), "Cancel");
    await page.waitForFunction((at) => document.querySelector("input").value === `Theirs ${at}`, at);
  }
  await page.waitForFunction(() => ["Mine 1", "Mine 2"].every((name) => JSON.stringify(localStorage).includes(name)));
  await page.reload();
  await expectVisible(page.getByText("Here are your changes from last time."));
  assert.equal(await title.inputValue(), "Mine 2");
  await expectVisible(page.getByText("Other changes of yours aren’t in this form."));
  for (const name of ["Mine 1", "Mine 2"]) {
    await press(page, "Bring mine back");
    assert.equal(await title.inputValue(), name);
  }
});

test("a colleague's questions that the designer shows are changed without a further question", async (context) => {
  const uid = await store("Menu", [field("dish", "Dish", "el-input")]);
  const page = await visit(context, `/#/editor?uid=${uid}`);
  const title = page.getByLabel("Title of the form");
  await title.fill("Menu of the week");
  const jsonStr = JSON.stringify({ fields: [field("dish", "Main dish", "el-input")] });
  await admin.post("/v1/form/update", { uid, name: "Menu", jsonStr });
  await press(page, "Save");
  await saved(page);
  assert.deepEqual(await labels(page), ["Main dish"]);
  await fields(page).first().click();
  await page.getByRole("textbox", { name: "Label" }).fill("Second dish");
  await press(page, "Save");
  await saved(page);
  const { name } = await admin.post("/v1/form/get", { uid });
  assert.deepEqual([name, (await design(uid))[0].__config__.label], ["Menu of the week", "Second dish"]);
});

test("undo takes back one's own steps, and nothing that others have saved", async (context) => {
  const uid = await store("Menu", [field("dish", "Dish", "el-input")]);
  const page = await visit(context, `/#/editor?uid=${uid}`);
  page.on("dialog", (question) => question.accept());
  const title = page.getByLabel("Title of the form");
  const undo = page.getByRole("button", { name: "Undo", exact: true });
  const jsonStr = JSON.stringify({ fields: [field("dish", "Main dish", "el-input")] });
  await title.fill("Mine");
  await press(page, "Save");
  await saved(page);
  await undo.click();
  assert.equal(await title.inputValue(), "Menu");
  await title.fill("Mine again");
  await admin.post("/v1/form/update", { uid, jsonStr, name: "Mine" });
  await press(page, "Save");
  await saved(page);
  assert.deepEqual(await labels(page), ["Main dish"]);
  assert.equal(await undo.isDisabled(), true);

  await title.fill("Given up");
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("Given up"));
  await admin.post("/v1/form/update", { uid, jsonStr, name: "Theirs" });
  await page.reload();
  await press(page, "Discard them");
  assert.equal(await title.inputValue(), "Theirs");
  assert.equal(await undo.isDisabled(), true);
});

test("a workflow asks back whoever has sent its form", async (context) => {
  const form = await store("Request", [field("item", "What?", "el-input")]);
  const id = await publish("Back", [
    ["form-trigger", { form }],
    ["form-task", { form, attr: "ANY", members: ["quenrift"] }],
  ]);
  const page = await visit(context, `/#/workflow/${id}`);
  await card(page, "Back 1").click();
  await insertValue(page, setting(page, "members"), /^Who has sent the form/);
  await expectVisible(setting(page, "members").getByText("Back 0 › Who has sent the form"));
  await page.keyboard.press("Control+S");
  await saved(page);
  const inside = { Project: admin.headers.Project };
  await bob.post("/v1/form/submit", { uid: form, workflowId: id, instId: "n0", submitData: { item: "tea" } }, inside);
  await until(async () => (await bob.post("/v1/form/list_inst", { status: "todo", keyword: "Back 1" })).total === 1);
  await admin.post("/v1/execution/stop", { uid: await latestRun(id) });
});

test("a task is found, answered and kept; it says when it is no longer needed, and its run who is asked", async (context) => {
  const uid = await store("Opinion", [field("opinion", "What do you think?", "el-input", { type: "textarea" })]);
  const ask = (name, attr, members) =>
    publish(name, [
      ["start-trigger", {}],
      ["form-task", { form: uid, attr, members }],
    ]);
  const all = await ask("Everybody", "ALL", ["bob", "quenrift"]);
  const any = await ask("Anybody", "ANY", ["bob", "quenrift"]);
  const none = await ask("Nobody", "ALL", ["bob"]);
  for (const id of [all, any, none]) await admin.post("/v1/workflow/run", { id });
  await until(async () => (await bob.post("/v1/form/list_inst", { status: "todo" })).total === 3);

  const watcher = await visit(context, `/#/execution/${await latestRun(all)}`);
  await expectVisible(watcher.getByText("Waits for bob, quenrift"));

  const page = await visit(context, "/#/form_task_list", { as: bob });
  // The form's author chose all other words on its page.
  const asker = page.getByText("quenrift asks you, through the workflow “Everybody” of the project “Office”.");
  await expectVisible(page.getByText("through the workflow “Nobody”"));
  await page.getByRole("link", { name: "Everybody 1" }).click();
  await expectVisible(asker);
  await page.getByLabel("What do you think?").fill("Good\nso far");
  await press(page, "Send");
  await expectVisible(page.getByRole("heading", { name: "You have answered this" }));
  await expectVisible(page.getByRole("definition").getByText("Good\nso far"));
  await watcher.getByText("Waits for quenrift", { exact: true }).click();
  await watcher.getByRole("link", { name: "Answer now" }).click();
  await watcher.getByRole("link", { name: "Everybody 1" }).click();
  await watcher.getByRole("link", { name: "See the run" }).click();
  await expectVisible(watcher.getByText("Waits for quenrift", { exact: true }));

  await page.getByRole("link", { name: "Go to your tasks" }).click();
  await page.getByRole("link", { name: "Anybody 1" }).click();
  await page.getByLabel("What do you think?").fill("Late");
  const { list } = await admin.post("/v1/form/list_inst", { status: "todo", keyword: "Anybody" });
  const address = Object.fromEntries(new URLSearchParams(list[0].url.split("?")[1]));
  const opId = Number(address.opId);
  const answered = await admin.post("/v1/form/submit", { ...address, opId, submitData: { opinion: "Quick" } });
  assert.deepEqual(answered, {});
  await until(async () => (await bob.post("/v1/form/list_inst", { status: "todo" })).total === 1);
  await press(page, "Send");
  await expectVisible(page.getByRole("heading", { name: "Already answered" }));
  // What was in vain stays readable, also after a reload.
  await page.reload();
  await expectVisible(page.getByRole("heading", { name: "What you had written" }));
  await expectVisible(page.getByRole("definition").getByText("Late"));

  await page.getByRole("link", { name: "Go to your tasks" }).click();
  const open = await page.getByRole("link", { name: "Nobody 1" }).getAttribute("href");
  await admin.post("/v1/execution/stop", { uid: await latestRun(none) });
  await until(async () => (await bob.post("/v1/form/list_inst", { status: "todo" })).total === 0);
  await page.goto(`/${open}`);
  await expectVisible(page.getByRole("heading", { name: "No longer needed" }));

  await page.goto("/#/form_task_list/done");
  await expectVisible(page.getByRole("link", { name: "Everybody 1" }));
  assert.equal(await page.getByRole("link", { name: "Anybody 1" }).count(), 0);
});

test("a faulty document keeps nobody from answering, or says that it can't be shown", async (context) => {
  const options = [{ label: "Red", value: "r" }];
  const usable = [
    field("count", "Room", "el-input", { config: { defaultValue: 12 } }),
    field("gone", "Colour", "el-select", { config: { defaultValue: "blue" }, __slot__: { options } }),
    field("none", "Size", "el-select", { options: "large" }),
  ];
  const page = await visit(context, "/#/form_list");
  await expectVisible(page.getByRole("heading", { name: "Form" }));
  for (const [jsonStr, found] of [
    [JSON.stringify({ fields: usable }), "Your answers have been sent"],
    ['{"fields": [null]}', "This form can’t be shown"],
    ["{", "This form can’t be shown"],
  ]) {
    const { uid } = await admin.post("/v1/form/add", { name: "Faulty", jsonStr });
    const id = await publish("Read", [["form-trigger", { form: uid, members: [] }]]);
    await page.goto(`/#/form?uid=${uid}&workflowId=${id}&instId=n0`);
    await expectVisible(page.getByRole("heading", { name: "Faulty" }));
    if (found.startsWith("Your")) await press(page, "Send");
    await expectVisible(page.getByText(found));
  }
});

test("a form of a project that somebody can't see says so", async (context) => {
  const { Project } = admin.headers;
  admin.headers.Project = "0";
  const { uid } = await admin.post("/v1/form/add", { name: "Diary", jsonStr: '{"fields":[]}' });
  admin.headers.Project = Project;
  const page = await visit(context, `/#/form?uid=${uid}`, { as: bob });
  await expectVisible(page.getByText("This form no longer exists, or it isn’t meant for you."));
});

test("a form that has changed meanwhile is shown as it is now, with the answers that still fit", async (context) => {
  const colours = (...labels) => ({ __slot__: { options: labels.map((label) => ({ label, value: label })) } });
  const before = [
    field("name", "Name", "el-input"),
    field("colour", "Colour", "el-select", colours("Red", "Blue")),
    field("size", "Size", "el-select", colours("Small", "Large")),
  ];
  const uid = await store("Shirt", before);
  const id = await publish("Order", [["form-trigger", { form: uid, members: [] }]]);
  const page = await visit(context, `/#/form?uid=${uid}&workflowId=${id}&instId=n0`, { as: bob });
  await page.getByLabel("Name").fill("Bob");
  for (const name of ["Blue", "Large"]) await page.getByRole("radio", { name }).check();
  const phone = field("phone", "Phone", "el-input", { config: { required: true } });
  const now = [before[0], { ...before[1], ...colours("Red", "Green") }, before[2], phone];
  await admin.post("/v1/form/update", { uid, name: "Shirt", jsonStr: JSON.stringify({ fields: now }) });
  await press(page, "Send");
  await expectVisible(page.getByRole("alert").getByText("This form has changed since you opened it."));
  await expectVisible(page.getByText("Please fill this in."));
  await page.getByLabel("Phone").fill("123");
  await press(page, "Send");
  await expectVisible(page.getByRole("heading", { name: "Your answers have been sent" }));
  const { submitData } = await bob.post("/v1/form/list_inst", { status: "done", limit: 1 }).then(({ list }) => {
    const { executionUid, instId, opId } = Object.fromEntries(new URLSearchParams(list[0].url.split("?")[1]));
    return bob.post("/v1/form/inst", { executionUid, instId, opId: Number(opId) });
  });
  assert.deepEqual(submitData, { name: "Bob", colour: "", size: "Large", phone: "123" });
});

test("only a later click on what was chosen here takes it back", async (context) => {
  const options = ["Paid", "Unpaid"].map((label) => ({ label, value: label }));
  const uid = await store("Absence", [
    field("kind", "Kind", "el-select", { __slot__: { options } }),
    field("tell", "Tell", "el-checkbox-group", { __slot__: { options: [{ label: "Team", value: "Team" }] } }),
    field("urgent", "Urgent", "el-switch"),
  ]);
  const id = await publish("Ask", [["form-trigger", { form: uid, members: [] }]]);
  const page = await visit(context, `/#/form?uid=${uid}&workflowId=${id}&instId=n0`);
  const unpaid = page.getByRole("radio", { name: "Unpaid" });
  for (const text of ["Unpaid", "Team", "Urgent"]) await page.getByText(text, { exact: true }).dblclick();
  const answers = [unpaid, page.getByRole("checkbox", { name: "Team" }), page.getByRole("switch")];
  const chosen = () => Promise.all(answers.map((answer) => answer.isChecked()));
  assert.deepEqual(await chosen(), [true, true, true]);
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("Unpaid"));
  await page.reload();
  await unpaid.click();
  assert.deepEqual(await chosen(), [true, true, true]);
  // The browser counts clicks in quick succession as one double click.
  await page.waitForTimeout(600);
  await unpaid.click();
  assert.deepEqual(await chosen(), [false, true, true]);
});

test("an answer that is yes or no reaches people as a word, and comparisons as it is", async (context) => {
  const uid = await store("Errand", [field("urgent", "Urgent", "el-switch")]);
  const condition = { type: "String", value1: "", operation: "equal", value2: "" };
  const id = await publish("Errand", [
    ["form-trigger", { form: uid, members: [] }],
    ["IF", { relation: "and", condition_list: [condition], true: "n2", false: "" }],
    ["approval", { members: ["quenrift"] }],
  ]);
  const page = await visit(context, `/#/workflow/${id}`);
  for (const [node, key, value] of [
    ["Errand 2", "content", "Yes"],
    ["Errand 1", "condition_list", "true"],
  ]) {
    await card(page, node).click();
    await insertValue(page, setting(page, key), /^Urgent/);
    await expectVisible(setting(page, key).getByText(`Now: ${value}`));
  }
});

test("answers survive the end of the session", async (context) => {
  const uid = await store("Long story", [field("story", "Your story", "el-input", { type: "textarea" })]);
  const id = await publish("Read", [["form-trigger", { form: uid, members: [] }]]);
  const address = `/#/form?uid=${uid}&workflowId=${id}&instId=n0`;
  const page = await visit(context, address, { as: bob });
  await page.getByLabel("Your story").fill("Once upon a time");
  const cookies = await page.context().cookies();
  await page.context().clearCookies();
  await press(page, "Send");
  await expectVisible(page.getByLabel("User name"));

  await page.context().addCookies(cookies);
  await page.goto(address);
  await expectVisible(page.getByLabel("Your story"));
  assert.equal(await page.getByLabel("Your story").inputValue(), "Once upon a time");
  const second = await page.context().newPage();
  await second.goto(address);
  await second.getByLabel("Your story").fill("There was a king");
  await second.waitForFunction(() => JSON.stringify(localStorage).includes("There was a king"));
  await press(page, "Send");
  await press(page, "Fill it in again");
  assert.equal(await page.getByLabel("Your story").inputValue(), "");
});

test("a form in use says where, gives its address, and is deleted only when it is free", async (context) => {
  const uid = await store("Feedback", []);
  const id = await publish("Listen", [["form-trigger", { form: uid, members: [] }]]);
  const page = await visit(context, "/#/form_list?search=Feedback", {
    permissions: ["clipboard-read", "clipboard-write"],
  });
  await rowAction(page, "Feedback", "Copy address");
  await expectVisible(page.getByText("Copied"));
  const address = await page.evaluate(() => navigator.clipboard.readText());

  // A browser that only copies what is there at the click.
  await page.evaluate(async () => {
    const { clipboard } = navigator;
    await clipboard.writeText("");
    clipboard.write = () => Promise.reject(new Error("too late"));
    clipboard.writeText = () => {
      delete clipboard.writeText;
      return clipboard.write();
    };
    document.execCommand = () => false;
  });
  await rowAction(page, "Feedback", "Copy address");
  await expectVisible(page.getByRole("dialog").getByText(address));
  await press(page.getByRole("dialog"), "Copy");
  await page.waitForFunction(async (address) => (await navigator.clipboard.readText()) === address, address);

  await rowAction(page, "Feedback", "Delete");
  await expectVisible(page.getByRole("dialog").getByText("Workflows still use this form."));
  await expectVisible(page.getByRole("dialog").getByRole("link", { name: "Listen" }));

  await admin.post("/v1/workflow/enabled", { id });
  await page.goto(address);
  await expectVisible(page.getByText("This form takes no answers at the moment."));

  await admin.post("/v1/workflow/delete", { ids: [id] });
  await page.goto("/#/form_list?search=Feedback");
  await rowAction(page, "Feedback", "Delete");
  await press(page.getByRole("dialog"), "Delete");
  await expectVisible(page.getByText("Feedback has been deleted."));
});

test("a node gets a new form without leaving the workflow, and tells when its form is gone", async (context) => {
  const page = await visit(context, "/#/workflow/new");
  await page.getByRole("button", { name: /^Form/ }).click();
  await page.getByRole("combobox", { name: "Form" }).focus();
  await page.getByRole("combobox", { name: "People" }).focus();
  await expectVisible(setting(page, "form").locator(".needed"));
  await press(setting(page, "form"), "New");
  const designer = page.getByRole("dialog", { name: "Form designer" });
  await designer.getByLabel("Title of the form").fill("Visit");
  await page.keyboard.press("Control+S");
  await expectVisible(designer.getByText("Saved", { exact: true }));
  await press(designer, "Back to the workflow");
  await expectGone(designer);
  await expectVisible(setting(page, "form").getByText("Visit"));
  await expectGone(setting(page, "form").locator(".needed"));

  const { list } = await admin.post("/v1/form/list", { keyword: "Visit" });
  await admin.post("/v1/form/delete", { uid: list[0].uid });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expectVisible(setting(page, "form").locator(".wrong"));
});

test("a choice keeps its value and stays the default only while its words go on from the old ones", async () => {
  const { rewording } = await load("designer/editing");
  const options = ["A", "B", "C"].map((label, at) => ({ label, value: at + 1 }));
  const config = { tag: "el-select", renderKey: "size", defaultValue: 2 };
  const field = { __config__: config, __slot__: { options } };
  // What stands in the field, step by step, then the values and the default in the end.
  const cases = [
    [["A, ", "A, N", "A, N, C"], [1, "N", 3], undefined],
    [["X", "X, Y", "X, Y, Z"], ["X", "Y", "Z"], undefined],
    [["A", "A, B", "A, B (new), C, D"], [1, 2, 3, "D"], 2],
    [["A, B", "A, B, ", "B, A"], [2, 1], 2],
    [["A, C"], [1, 3], undefined],
  ];
  for (const [texts, values, chosen] of cases) {
    const reword = rewording(field);
    const form = texts.reduce((form, text) => reword(form, text.split(", ").filter(Boolean)), { fields: [field] });
    const [{ __slot__, __config__ }] = form.fields;
    const found = __slot__.options.map(({ value }) => value);
    assert.deepEqual([found, __config__.defaultValue], [values, chosen], texts.join(" > "));
  }
});

test("workflows find a saved choice under its value, however its words go on", async () => {
  const { rewording } = await load("designer/editing");
  const field = { __config__: { tag: "el-select", renderKey: "size" }, options: ["Small", "Large"] };
  const [reworded] = rewording(field, field)({ fields: [field] }, ["Small", "Large (over 500 EUR)"]).fields;
  const labels = ["Small", "Large (over 500 EUR)", "Large"];
  const [extended] = rewording(reworded, reworded)({ fields: [reworded] }, labels).fields;
  assert.deepEqual(extended.__slot__.options, [
    { label: "Small", value: "Small" },
    { label: "Large (over 500 EUR)", value: "Large" },
    { label: "Large", value: "Large 2" },
  ]);
  const [again] = rewording(reworded, reworded)({ fields: [reworded] }, ["Small", "Large (over 600 EUR)"]).fields;
  assert.equal(again.__slot__.options[1].value, "Large");
});

test("of choices that are replaced at once, one whose words only go on is the same one", async () => {
  const { rewording } = await load("designer/editing");
  for (const [before, now, values] of [
    ["Small / Large", "Small / Middle / Large (over 500 EUR)", ["Small", "Middle", "Large"]],
    ["Small / Large", "Large, over 500 EUR / Tiny", ["Large", "Tiny"]],
    ["Ada Berg / Bob", "Ada Meier / Bob", ["Ada Meier", "Bob"]],
    ["Small / Large", "Large (blue) / Large (red) / Small", ["Large (blue)", "Large (red)", "Small"]],
    ["New / New York", "New York (city) / Paris / Rome", ["New York (city)", "Paris", "Rome"]],
    ["1 / 2", "10 / 20 / 30", ["10", "20", "30"]],
  ]) {
    const field = { __config__: { tag: "el-select", renderKey: "size" }, options: before.split(" / ") };
    const [{ __slot__ }] = rewording(field, field)({ fields: [field] }, now.split(" / ")).fields;
    const found = __slot__.options.map(({ value }) => value);
    assert.deepEqual(found, values, now);
  }
});

test("a number is read as it was meant, or not at all", async () => {
  const { toAnswers } = await load("workflow/forms/answers");
  const form = { fields: [field("count", "Count", "el-input-number")] };
  const read = (count) => toAnswers(form, { count }).count;
  for (const [entry, number] of [
    ["1 250.5", 1250.5],
    [" 12 ", 12],
    ["12 50", null],
    ["1 2500", null],
    ["1,000", null],
    ["1,234.5", 1234.5],
    ["1.234,5", 1234.5],
    ["1.234.567", 1234567],
    ["0,125", 0.125],
    ["1.234", 1.234],
  ])
    assert.equal(read(entry), number, entry);
});

test("a form whose answer was lost on the way starts one run", async (context) => {
  const uid = await store("Order", [field("item", "Item", "el-input")]);
  const id = await publish("Buy", [["form-trigger", { form: uid, members: [] }]]);
  const page = await visit(context, `/#/form?uid=${uid}&workflowId=${id}&instId=n0`, { as: bob });
  const runs = async () => (await admin.post("/v1/execution/list", { workflowId: id, status: [], limit: 9 })).total;
  const send = async (item) => {
    await page.getByLabel("Item").fill(item);
    await press(page, "Send");
  };
  await send("Chair");
  await press(page, "Fill it in again");

  const isSubmission = "**/v1/form/submit";
  await page.route(isSubmission, async (route) => {
    await route.fetch();
    await route.abort("connectionaborted");
  });
  await send("Chair");
  await expectVisible(page.getByText("The server can’t be reached"));
  await page.unroute(isSubmission);
  await page.reload();
  await press(page, "Send");
  await expectVisible(page.getByRole("heading", { name: "Your answers have been sent" }));
  assert.equal(await runs(), 2);
});

test("a further choice isn't chosen already", async () => {
  const { rewording } = await load("designer/editing");
  const field = { __config__: { tag: "el-select", renderKey: "size" }, __slot__: { options: ["small"] } };
  const [{ __config__ }] = rewording(field)({ fields: [field] }, ["small", "large"]).fields;
  assert.equal(__config__.defaultValue, undefined);
});
