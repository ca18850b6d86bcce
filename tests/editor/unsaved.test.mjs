// What people type stays until they save it or give it up, whatever happens around them.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";
import { isSaved, start, workflowsOf } from "./drawing.mjs";
import { press } from "./panels.mjs";

let server;
let browser;
let page;
let others;
let workflows;

withEditor(async (given) => {
  ({ server, browser } = given);
  others = await administrator(server);
  workflows = workflowsOf(others);
  page = await browser.administrator();
  page.on("dialog", (question) => question.accept());
});

const daily = { scheduleType: "daily", dayTime: "08:00", weekdays: [1] };
const skillOf = (word) => `---\nname: report\ndescription: Writes reports.\n---\n${word}`;

// "make" stores a thing and gives its id, "open" leads to the field with this label, and "all" gives what is stored now.
const things = {
  snippet: {
    make: async () =>
      (await others.post("/v1/snippet/edit", { filename: "greet.py", language: "python3", code: "first" })).id,
    remove: (id) => others.post("/v1/snippet/delete", { ids: [id] }),
    all: async () => {
      const { list } = await others.post("/v1/snippet/list", { limit: 10 });
      return Promise.all((list ?? []).map(async ({ id }) => (await others.post("/v1/snippet/code", { id })).code));
    },
    address: () => "snippet_list",
    open: () => press(page, "greet.py"),
    label: "Code",
  },
  file: {
    make: async () => {
      await others.post("/v1/file/update", { filename: "notes.txt", key: "notes.txt", content: "first" });
      return "notes.txt";
    },
    remove: (key) => others.post("/v1/file/delete", { keyList: [key] }),
    all: async () => [(await others.post("/v1/file/detail", { key: "notes.txt" })).content],
    address: () => "local_file",
    open: () => press(page, "notes.txt"),
    label: "Content",
  },
  skill: {
    make: async () => (await others.post("/v1/system/save_skill_md", { dir: "", content: skillOf("first") })).dir,
    remove: (dir) => others.post("/v1/system/delete_skill", { dir }),
    all: async () => [(await others.get("/v1/system/skill_md?dir=report")).content],
    address: () => "tool_market",
    open: () => rowAction(page, "report", "Edit"),
    label: "Instructions",
    textOf: skillOf,
  },
  credential: {
    make: () =>
      others.post("/v1/credential/create", {
        name: "Cache",
        template: "redis-auth",
        parameters: { host: "first", port: 1, auth: "secret word" },
      }),
    remove: (id) => others.post("/v1/credential/delete", { ids: [id] }),
    all: async () => {
      const { list } = await others.post("/v1/credential/list", { limit: 10, templates: ["redis-auth"] });
      const read = async ({ id }) => (await others.post("/v1/credential/get", { id })).parameters.host;
      return Promise.all((list ?? []).map(read));
    },
    address: () => "credential_list",
    open: () => rowAction(page, "Cache", "Edit"),
    label: "Server",
  },
  "custom node": {
    make: async () => (await others.post("/v1/custom_app/create", { name: "Greeting", code: "let a" })).id,
    remove: (id) => others.post("/v1/custom_app/delete", { id }),
    all: async () =>
      ((await others.post("/v1/custom_app/list", { page: 1, pageSize: 10 })).list ?? []).map(
        ({ description }) => description,
      ),
    address: (id) => `custom_app_list/edit?id=${id}`,
    label: "What it does",
  },
  agent: {
    make: async () => (await others.post("/v1/agent/create", { name: "Clerk", systemPrompt: "first" })).uid,
    remove: (uid) => others.send("DELETE", `/v1/agent/${uid}`),
    all: async () => (await others.get("/v1/agent/list")).list.map(({ systemPrompt }) => systemPrompt),
    address: (uid) => `agent/card?uid=${uid}`,
    label: "Instructions",
  },
  "scheduled task": {
    make: async () => {
      const [{ uid: agentUid }] = (await others.get("/v1/agent/list")).list;
      const task = { ...daily, name: "Count", agentUid, taskPrompt: "first" };
      return (await others.post("/v1/agent/scheduled-tasks", task)).uid;
    },
    remove: (uid) => others.send("DELETE", `/v1/agent/scheduled-tasks/${uid}`),
    all: async () =>
      ((await others.get("/v1/agent/scheduled-tasks?page=1&pageSize=10")).list ?? []).map(
        ({ taskPrompt }) => taskPrompt,
      ),
    address: (uid) => `agent_scheduled_tasks/task?uid=${uid}`,
    label: "What should the agent do?",
  },
};

const kept = (word) => page.waitForFunction((word) => JSON.stringify(localStorage).includes(word), word);
const signInAgain = async () => {
  const [name, value] = (await administrator(server)).cookie.split("=");
  await page.context().addCookies([{ name, value, url: server.url }]);
};

for (const [name, { make, remove, all, address, open = () => {}, label, textOf = (word) => word }] of Object.entries(
  things,
))
  test(`${name}: what is typed outlives the session, and what it belongs to`, async () => {
    const id = await make();
    await page.goto(`/#/${address(id)}`);
    await open();
    const field = page.getByRole("textbox", { name: label, exact: true });
    await field.fill(textOf("unsaved words"));

    // The session ends at once, before anything else was kept.
    await page.context().clearCookies();
    await press(page, "Save");
    await expectVisible(page.getByRole("button", { name: "Sign in" }));
    assert.ok(!(await page.evaluate(() => JSON.stringify(localStorage))).includes("secret word"));
    await signInAgain();
    await page.goto(`/#/${address(id)}`);
    await expectVisible(page.getByText("Here are your changes from last time."));
    assert.match((await field.inputValue().catch(() => field.innerText())).trim(), /unsaved words$/);

    await remove(id);
    await page.reload();
    await expectVisible(page.getByText("Somebody else has deleted this. Here is what you had written"));
    if (name === "credential") await page.getByLabel("Password").fill("another secret");
    await page.getByRole("button", { name: /^(Save|Create)$/ }).click();
    await expectGone(page.getByText("Here is what you had written"));
    await expectGone(page.locator("[aria-busy=true], .is-loading"));
    assert.match((await all()).join(), /unsaved words/);
    assert.ok(!(await page.evaluate(() => JSON.stringify(localStorage))).includes("unsaved words"));
  });

test("a form that comes back says that secrets typed there have to be typed again", async () => {
  const { make, remove, address, open } = things.credential;
  for (const { id } of (await others.post("/v1/credential/list", { limit: 10 })).list) await remove(id);
  await make();
  const comesBack = async (label, text) => {
    await page.goto("about:blank");
    await page.goto(`/#/${address()}`);
    await open();
    await page.getByLabel(label, { exact: true }).fill(text);
    await page.reload();
    return page.getByRole("dialog").getByRole("status");
  };
  const again = "Passwords and keys weren’t kept: please type them again.";
  await expectVisible((await comesBack("Password", "new secret")).getByText(again));
  await press(page, "Discard them");
  await expectGone(page.getByText(again));
  await press(page, "Cancel");
  await expectGone(page.getByRole("dialog"));

  const note = await comesBack("Server", "second");
  await expectVisible(note);
  assert.doesNotMatch(await note.innerText(), /again/);
  await press(page, "Discard them");
});

test("the tokens of external servers are never kept, and what a former version has kept goes", async () => {
  await others.post("/v1/file/update", { filename: "mcp.json", key: "mcp.json", content: '{"token": "secret word"}' });
  const { defaultProjectUuid: project } = await others.post("/v1/user/info");
  const names = ["mcp%2Ejson", "agent_traces%2Fa%2Ejson", "docs%2Fmcp%2Ejson"];
  await page.evaluate(
    ([project, names]) =>
      names.forEach((name) => localStorage.setItem(`quenrift.file.quenrift.${project}.${name}.1`, "{}")),
    [project, names],
  );
  const storage = () => page.evaluate(() => JSON.stringify(localStorage));
  await page.goto("about:blank");
  await page.goto("/#/snippet_list");
  await expectVisible(page.getByRole("heading"));
  const found = await storage();
  assert.deepEqual(
    names.filter((name) => found.includes(`.${name}.`)),
    ["docs%2Fmcp%2Ejson"],
  );
  await page.evaluate((key) => localStorage.removeItem(key), `quenrift.file.quenrift.${project}.${names[2]}.1`);

  await page.goto("/#/local_file");
  await press(page, "mcp.json");
  await page.getByRole("textbox", { name: "Content" }).fill('{"token": "secret word"} ');
  await kept("mcp%2Ejson");
  await page.context().clearCookies();
  await press(page, "Save");
  await expectVisible(page.getByRole("button", { name: "Sign in" }));
  assert.doesNotMatch(await storage(), /secret word/);
  await signInAgain();
  await page.goto("/#/local_file");
  await expectVisible(page.getByText("please type them again"));
  await press(page, "Discard them");
  await press(page, "Cancel");
  await expectGone(page.getByRole("dialog"));
});

test("a new credential whose changes are discarded, or that becomes one of another kind, is empty", async () => {
  const dialog = page.getByRole("dialog");
  const choose = async (kind) => {
    await dialog.getByRole("combobox", { name: "Kind" }).fill(kind);
    await page.keyboard.press("Enter");
  };
  const server = dialog.getByLabel("Server", { exact: true });
  await page.goto("/#/credential_list");
  await page.getByRole("button", { name: "New credential" }).first().click();
  await choose("Redis");
  await server.fill("old-server");
  await kept("old-server");
  await page.reload();
  await press(dialog, "Discard them");
  await expectGone(server);
  for (const kind of ["Redis", "MySQL"]) {
    await choose(kind);
    assert.equal(await server.inputValue(), "");
    await server.fill("old-server");
  }
  // Whoever has chosen the wrong one gets back what was typed.
  await choose("Redis");
  assert.equal(await server.inputValue(), "old-server");
  await press(dialog, "Cancel");
  await press(page, "Leave");
});

test("what somebody deletes while it is edited becomes a new one, if its author wants that", async () => {
  const question = page.getByRole("dialog", { name: "This has been deleted" });
  const { make, remove, all, address, open, label } = things.snippet;
  for (const { id } of (await others.post("/v1/snippet/list", { limit: 10 })).list ?? []) await remove(id);
  const id = await make();
  await page.goto(`/#/${address()}`);
  await open();
  await page.getByRole("textbox", { name: label, exact: true }).fill("mine");
  await remove(id);
  await press(page, "Save");
  await press(question, "Cancel");
  await expectGone(question);
  assert.deepEqual(await all(), []);
  await press(page, "Save");
  await press(question, "Save as new");
  await expectGone(page.getByRole("dialog"));
  assert.deepEqual(await all(), ["mine"]);

  const { file } = things;
  const key = await file.make();
  await page.goto(`/#/${file.address()}`);
  await file.open();
  await page.getByRole("textbox", { name: file.label, exact: true }).fill("mine");
  await file.remove(key);
  await press(page, "Save");
  await press(question, "Save as new");
  await expectGone(page.getByRole("dialog"));
  assert.deepEqual(await file.all(), ["mine"]);

  await others.post("/v1/env_variable/create", { key: "GREETING", type: "string", value: "first" });
  await page.goto("/#/env_list");
  await press(page, "GREETING");
  await page.getByRole("textbox", { name: "Value" }).fill("mine");
  await others.post("/v1/env_variable/delete", { keys: ["GREETING"] });
  await press(page, "Save");
  await press(question, "Save as new");
  await expectVisible(page.getByRole("row", { name: /GREETING mine/ }));
});

test("a workflow and a form that somebody has deleted are saved as new ones, also after a reload", async () => {
  const nameField = page.getByRole("textbox", { name: "Name", exact: true });
  const remove = (id) => workflows.post("delete", { ids: [id] });
  // Answers "Save as new", and gives the id of what that makes.
  const saveAsNew = async (former) => {
    await press(page.getByRole("dialog", { name: "This has been deleted" }), "Save as new");
    await page.waitForURL(({ hash }) => hash !== `#/workflow/${former}`);
    await isSaved(page);
    return Number(page.url().split("/").at(-1));
  };
  let id = await workflows.open(page, [start()], { name: "Doomed" });
  await nameField.fill("Saved at once");
  await remove(id);
  await press(page, "Save");
  id = await saveAsNew(id);
  assert.equal((await workflows.stored(id)).name, "Saved at once");

  await nameField.fill("Saved later");
  await kept("Saved later");
  await remove(id);
  await page.reload();
  await expectVisible(page.getByText("Somebody else has deleted this."));
  await press(page, "Save");
  assert.equal((await workflows.stored(await saveAsNew(id))).name, "Saved later");

  id = await workflows.open(page, [start()], { name: "Switched on" });
  await remove(id);
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  assert.equal((await workflows.stored(await saveAsNew(id))).name, "Switched on");

  const { uid } = await others.post("/v1/form/add", { name: "Visit", jsonStr: '{"fields":[]}' });
  await page.goto(`/#/editor?uid=${uid}`);
  await page.getByLabel("Title of the form").fill("Later visit");
  await kept("Later visit");
  await others.post("/v1/form/delete", { uid });
  await page.reload();
  await expectVisible(page.getByText("Somebody else has deleted this."));
  await press(page, "Save");
  await expectGone(page.getByText("Somebody else has deleted this."));
  const { list } = await others.post("/v1/form/list", { keyword: "", limit: 10, offset: 0 });
  assert.deepEqual(
    list.map(({ name }) => name),
    ["Later visit"],
  );
});

test("what is typed while a save is under way stays, and isn't called saved", async () => {
  const uid = await things.agent.make();
  const pages = [
    { address: `agent/card?uid=${uid}`, label: "Instructions", path: "agent/*" },
    { address: "project_list/alerts", label: "Chat ID", path: "user/set_alert_setting" },
  ];
  const setting = { telegram_enabled: 1, telegram_bot_token: "1:a", telegram_chat_id: "first" };
  await others.post("/v1/user/set_alert_setting", setting);
  for (const { address, label, path } of pages) {
    await page.goto(`/#/${address}`);
    const field = page.getByRole("textbox", { name: label, exact: true });
    await field.fill("sent");
    const typeOn = async (route) => {
      if (!["PUT", "POST"].includes(route.request().method())) return route.continue();
      await field.fill("sent, and typed on");
      await route.continue();
    };
    await page.route(`**/v1/${path}`, typeOn, { times: 1 });
    await press(page, "Save");
    await expectVisible(page.getByText("Saved."));
    await expectGone(page.locator("[aria-busy=true], .is-loading"));
    assert.equal(await field.inputValue(), "sent, and typed on");
    await page.getByRole("link", { name: "Home" }).first().click();
    await press(page, "Keep editing");
    await press(page, "Save");
    await expectGone(page.locator("[aria-busy=true], .is-loading"));
    await page.reload();
    await expectVisible(field);
    assert.equal(await field.inputValue(), "sent, and typed on");
  }
});

test("a task, a credential, a table, a project and a form whose answer was lost aren't made twice", async () => {
  const lose = (path) =>
    page.route(
      `**/v1/${path}`,
      async (route) => {
        await route.fetch();
        await route.abort();
      },
      { times: 1 },
    );
  const unreachable = page.getByText("The server can’t be reached");
  const count = async (list) => (await list()).filter((text) => text === "Once").length;

  await page.goto("/#/agent_scheduled_tasks/task");
  await page.getByLabel("Name").fill("Once a day");
  await page.getByLabel("What should the agent do?").fill("Once");
  await lose("agent/scheduled-tasks");
  await press(page, "Save");
  await expectVisible(unreachable);
  await press(page, "Save");
  await expectVisible(page.getByRole("link", { name: "Once a day" }));
  assert.equal(await count(things["scheduled task"].all), 1);

  await page.goto("/#/credential_list");
  await page.getByRole("button", { name: "New credential" }).first().click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Name").fill("Cache");
  await dialog.getByRole("combobox", { name: "Kind" }).fill("Redis");
  await page.keyboard.press("Enter");
  await dialog.getByLabel("Server").fill("Once");
  await dialog.getByLabel("Password").fill("secret");
  await lose("credential/create");
  await press(dialog, "Create");
  await expectVisible(unreachable);
  await press(dialog, "Create");
  await expectGone(dialog);
  assert.equal(await count(things.credential.all), 1);

  // An older one of the same name has nothing to do with it.
  const { uid } = await others.post("/v1/data_table/create", { name: "Once", columns: [] });
  await others.post("/v1/data_table/add_row", { uid, data: {} });
  await others.post("/v1/project/create", { name: "Once" });
  const named = async (path) => (await others.post(path, { limit: 10 })).list.map(({ name }) => name);
  for (const { address, create, path, list } of [
    { address: "data_table_list", create: "New table", path: "data_table/create", list: "/v1/data_table/list" },
    { address: "project_list", create: "New project", path: "project/create", list: "/v1/project/list" },
  ]) {
    await page.goto(`/#/${address}`);
    await page.getByRole("button", { name: create }).first().click();
    await dialog.getByLabel("Name", { exact: true }).first().fill("Once");
    await lose(path);
    await press(dialog, "Create");
    await expectVisible(unreachable);
    await dialog.getByLabel("Name", { exact: true }).first().fill("Only once");
    await press(dialog, "Create");
    await expectGone(dialog);
    const names = (await named(list)).filter((name) => name.endsWith("nce"));
    assert.deepEqual(names.sort(), ["Once", "Only once"]);
  }

  await page.goto("/#/editor");
  await page.getByLabel("Title of the form").fill("Once");
  await lose("form/add");
  await press(page, "Save");
  await expectVisible(unreachable);
  await page.getByLabel("Title of the form").fill("Only once");
  await press(page, "Save");
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));
  const { list } = await others.post("/v1/form/list", { keyword: "nce", limit: 10, offset: 0 });
  assert.deepEqual(
    list.map(({ name }) => name),
    ["Only once"],
  );
});
