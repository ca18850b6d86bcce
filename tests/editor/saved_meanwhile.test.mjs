// What a person edits as a whole while a colleague, an agent or a workflow saves it, too.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator, colleague, query } from "../api/people.mjs";
import { expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";
import { card, isSaved, openMenu, start, step, workflowsOf } from "./drawing.mjs";
import { press } from "./panels.mjs";

let server;
let page;
let others;
let workflows;

withEditor(async ({ server: started, browser }) => {
  server = started;
  others = await administrator(server);
  workflows = workflowsOf(others);
  page = await browser.administrator();
  page.on("dialog", (question) => question.accept());
});

const plain = (word) => word;
const skillOf = (word) => `---\nname: report\ndescription: Writes reports.\n---\n${word}`;
const serversOf = (word) => JSON.stringify({ mcpServers: { [word]: { type: "stdio", command: "true" } } });
const daily = { scheduleType: "daily", dayTime: "08:00", weekdays: [1] };

// "store" saves a text as others do, and gives the thing's id. "open" leads to the field with this label.
const things = {
  file: {
    store: (content) => others.post("/v1/file/update", { filename: "notes.txt", key: "notes.txt", content }),
    read: async () => (await others.post("/v1/file/detail", { key: "notes.txt" })).content,
    address: () => "local_file",
    open: () => press(page, "notes.txt"),
    label: "Content",
  },
  snippet: {
    store: async (code, id = 0) =>
      (await others.post("/v1/snippet/edit", { id, filename: "greet.py", language: "python3", code })).id,
    read: async (id) => (await others.post("/v1/snippet/code", { id })).code,
    address: () => "snippet_list",
    open: () => press(page, "greet.py"),
    label: "Code",
  },
  credential: {
    store: async (host, id) => {
      const credential = { id, name: "Cache", template: "redis-auth", parameters: { host, port: 1, auth: "" } };
      const answer = await others.post(`/v1/credential/${id ? "modify" : "create"}`, credential);
      return id ?? answer;
    },
    read: async (id) => (await others.post("/v1/credential/get", { id })).parameters.host,
    address: () => "credential_list",
    open: () => rowAction(page, "Cache", "Edit"),
    label: "Server",
  },
  variable: {
    store: async (value, id) => {
      await others.post(`/v1/env_variable/${id ? "modify" : "create"}`, { key: "GREETING", type: "string", value });
      return "GREETING";
    },
    read: async () => (await others.post("/v1/env_variable/list", { limit: 1 })).list[0].value,
    address: () => "env_list",
    open: () => press(page, "GREETING"),
    label: "Value",
  },
  skill: {
    store: async (content, dir) => (await others.post("/v1/system/save_skill_md", { dir, content })).dir,
    read: async (dir) => (await others.get(`/v1/system/skill_md?dir=${dir}`)).content,
    address: () => "tool_market",
    open: () => rowAction(page, "report", "Edit"),
    label: "Instructions",
    textOf: skillOf,
  },
  "list of MCP servers": {
    store: (content) => others.send("PUT", "/v1/external_mcp/config", { content }),
    read: async () => (await others.get("/v1/external_mcp/config")).content,
    address: () => "tool_market/servers",
    open: () => press(page, "mcp.json"),
    label: "mcp.json",
    textOf: serversOf,
  },
  agent: {
    store: async (systemPrompt, uid) => {
      const card = { name: "Clerk", systemPrompt };
      if (!uid) return (await others.post("/v1/agent/create", card)).uid;
      await others.send("PUT", `/v1/agent/${uid}`, card);
    },
    read: async (uid) => (await others.get(`/v1/agent/${uid}`)).systemPrompt,
    address: (uid) => `agent/card?uid=${uid}`,
    label: "Instructions",
  },
  "scheduled task": {
    store: async (taskPrompt, uid) => {
      const [{ uid: agentUid }] = (await others.get("/v1/agent/list")).list;
      const task = { ...daily, name: "Count", agentUid, taskPrompt };
      if (!uid) return (await others.post("/v1/agent/scheduled-tasks", task)).uid;
      await others.send("PUT", `/v1/agent/scheduled-tasks/${uid}`, task);
    },
    read: async (uid) => (await others.get(`/v1/agent/scheduled-tasks/${uid}`)).taskPrompt,
    address: (uid) => `agent_scheduled_tasks/task?uid=${uid}`,
    label: "What should the agent do?",
  },
  "description of a role": {
    store: async (description, id) =>
      (await others.post(`/v1/role/${id ? "update" : "create"}`, { id, name: "clerk", description })).id ?? id,
    read: async () => (await others.post("/v1/role/list", { keyword: "clerk" })).list[0].description,
    address: () => "setting?tab=Role",
    open: () => rowAction(page, "clerk", "Edit"),
    label: "Description",
  },
  "alert setting": {
    store: (telegram_chat_id) =>
      others.post("/v1/user/set_alert_setting", { telegram_enabled: 1, telegram_bot_token: "1:a", telegram_chat_id }),
    read: async () => (await others.post("/v1/user/get_alert_setting")).telegram_chat_id,
    address: () => "project_list/alerts",
    label: "Chat ID",
  },
  "setting of the web search": {
    store: (site) =>
      others.post("/v1/user/set_web_search_setting", { provider: "yuanbao", apiKey: "abc", yuanbao: { site } }),
    read: async () => (await others.post("/v1/user/get_web_search_setting")).yuanbao.site,
    address: () => "project_list/search",
    open: () => page.getByText("More settings").click(),
    label: "Only on this website",
  },
};

for (const [name, { store, read, address, open = () => {}, label, textOf = plain }] of Object.entries(things))
  test(`${name}: what others have saved meanwhile isn't replaced without a question`, async () => {
    const id = await store(textOf("first"));
    await page.goto(`/#/${address(id)}`);
    await open();
    const field = page.getByRole("textbox", { name: label, exact: true });
    await field.fill(textOf("mine"));
    await store(textOf("theirs"), id);

    const question = page.getByRole("dialog", { name: "Replace somebody else’s changes?" });
    await press(page, "Save");
    await press(question, "Cancel");
    await expectGone(question);
    assert.match(await read(id), /theirs/);

    await press(page, "Save");
    await expectVisible(question.getByText("Somebody else has saved this since you opened it"));
    // It names what would be lost, and shows it where it can't hold a key.
    const [line] = await question.getByRole("listitem").allInnerTexts();
    assert.match(line, textOf === serversOf ? /^mcp\.json$/ : new RegExp(`^${label.replace("?", ".")}: .*theirs`));
    await press(question, "Save mine");
    await expectGone(question);
    await expectGone(page.locator("[aria-busy=true], .is-loading"));
    assert.match(await read(id), /mine/);
  });

test("changes to different fields both stay, and a question names what two have changed, and who", async () => {
  const bob = await colleague(server, others, "bob");
  const [{ uuid }] = (await others.post("/v1/project/list")).list;
  query(server, `insert into project_member (project_uuid, member, permission) values ('${uuid}', 'bob', 'write')`);
  bob.headers.Project = uuid;
  const parameters = { host: "one.example.com", port: 1, auth: "first-secret" };
  const id = await others.post("/v1/credential/create", { name: "Shared", template: "redis-auth", parameters });
  const stored = () => others.post("/v1/credential/get", { id });
  const changeAsBob = async (changes, more = {}) => {
    const { currentVersion: version, ...credential } = await stored();
    Object.assign(credential.parameters, changes);
    assert.equal((await bob.post("/v1/credential/modify", { ...credential, ...more, version })).error, undefined);
  };
  const field = (name) => page.getByRole("dialog").getByLabel(name, { exact: true });

  await page.goto("/#/credential_list");
  await page.reload();
  await rowAction(page, "Shared", "Edit");
  await field("Name").fill("Renamed");
  await changeAsBob({ auth: "second-secret", port: 2 });
  await press(page, "Save");
  await expectGone(page.getByRole("dialog"));
  const merged = await stored();
  assert.deepEqual([merged.name, merged.parameters.auth, merged.parameters.port], ["Renamed", "second-secret", 2]);

  await rowAction(page, "Renamed", "Edit");
  await field("Server").fill("mine.example.com");
  await field("Password").fill("my-secret");
  await changeAsBob({ host: "two.example.com", auth: "third-secret", port: 3 }, { name: "Bob's" });
  await press(page, "Save");
  const question = page.getByRole("dialog", { name: "Replace somebody else’s changes?" });
  await expectVisible(question.getByText("bob has saved this since you opened it."));
  assert.deepEqual(await question.getByRole("listitem").allInnerTexts(), ["Server: two.example.com", "Password"]);
  await press(question, "Cancel");
  await expectGone(question);
  // The form has taken over what only bob has changed, and the list below shows it, too.
  assert.deepEqual(
    [await field("Name").inputValue(), await field("Server").inputValue()],
    ["Bob's", "mine.example.com"],
  );
  await press(page, "Cancel");
  await press(page, "Leave");
  await expectVisible(page.getByRole("row", { name: /Bob's/ }));
  assert.equal((await stored()).parameters.host, "two.example.com");
});

test("a task's schedule is one field: what two have made of it isn't mixed", async () => {
  const [{ uid: agentUid }] = (await others.get("/v1/agent/list")).list;
  const path = "/v1/agent/scheduled-tasks";
  const weekly = { scheduleType: "weekly", dayTime: "08:00", weekdays: [1] };
  const { uid } = await others.post(path, { ...weekly, name: "Weekly", agentUid, taskPrompt: "Count." });
  const changeAsOthers = async (changes) => {
    const { currentVersion, ...task } = await others.get(`${path}/${uid}`);
    await others.send("PUT", `${path}/${uid}`, { ...task, ...changes });
  };
  const scheduleOf = ({ scheduleType, weekdays, taskPrompt }) => [scheduleType, weekdays, taskPrompt];
  const open = async () => {
    await page.goto(`/#/agent_scheduled_tasks/task?uid=${uid}`);
    await page.reload();
  };
  const question = page.getByRole("dialog", { name: "Replace somebody else’s changes?" });

  await open();
  await page.getByRole("checkbox", { name: /^Fri/ }).press("Space");
  await changeAsOthers({ scheduleType: "once", runAt: "2090-01-02 08:00:00" });
  await press(page, "Save");
  await expectVisible(question);
  assert.deepEqual(await question.getByRole("listitem").allInnerTexts(), ["When"]);
  await press(question, "Save mine");
  await expectGone(page.getByRole("textbox"));
  assert.deepEqual(scheduleOf(await others.get(`${path}/${uid}`)), ["weekly", [1, 5], "Count."]);

  // Who has only changed something else isn't asked about it.
  await changeAsOthers({ scheduleType: "interval", intervalSeconds: 3600 });
  await open();
  await page.getByLabel("What should the agent do?").fill("Count again.");
  await changeAsOthers({ intervalSeconds: 7200 });
  await press(page, "Save");
  await expectGone(page.getByRole("textbox", { name: "What should the agent do?" }));
  const { intervalSeconds, taskPrompt } = await others.get(`${path}/${uid}`);
  assert.deepEqual([intervalSeconds, taskPrompt], [7200, "Count again."]);
});

test("a person who turns away from the question is asked about the text, too", async () => {
  const { store, open, label } = things.file;
  await store("first");
  await page.goto("/#/env_list");
  await page.locator("nav a[href$=local_file]").click();
  await open();
  const field = page.getByRole("textbox", { name: label, exact: true });
  await field.fill("mine, too");
  await store("theirs again");
  await press(page, "Save");
  await expectVisible(page.getByRole("dialog", { name: "Replace somebody else’s changes?" }));
  await page.goBack();
  await press(page, "Keep editing");
  assert.equal(await field.innerText(), "mine, too");
});

test("what one administrator grants a role isn't taken away by another one who grants something else", async () => {
  const { id: roleId } = await others.post("/v1/role/create", { name: "guest" });
  const granted = async () => (await others.post("/v1/role/menus", { roleId })).menuKeys.sort();
  await page.goto("/#/setting?tab=Role");
  await page.reload();
  await rowAction(page, "guest", "Edit");
  const form = page.getByRole("dialog", { name: /guest/ });
  await form.getByRole("checkbox", { name: "Workflow List" }).press("Space");
  await others.post("/v1/role/assign_menus", { roleId, menuKeys: ["agent"] });
  await press(form, "Save");
  await expectGone(form);
  assert.deepEqual(await granted(), ["agent", "workflow_list"]);
});

test("people choose the models of different providers at once", async () => {
  const choose = (providers) => others.post("/v1/user/set_llm_setting", { providers });
  const models = async () => {
    const { providers } = await others.post("/v1/user/get_llm_setting");
    return Object.entries(providers).map(([provider, { maxOutputTokens }]) => [provider, maxOutputTokens]);
  };
  await choose({ glm: { maxOutputTokens: 1 } });
  await choose({ kimi: { maxOutputTokens: 1 } });
  await page.goto("/#/project_list/models");
  const limit = page.getByRole("region", { name: "Kimi" }).getByRole("spinbutton");
  await limit.fill("3");
  await choose({ glm: { maxOutputTokens: 2 } });
  await press(page, "Save");
  await expectVisible(page.getByText("Saved."));
  // Another account has chosen "glm" since this page was opened, and only its limit was changed here.
  assert.deepEqual(await models(), [
    ["glm", 2],
    ["kimi", 3],
  ]);
});

const conflict = () => page.getByRole("dialog", { name: /changed this workflow/ });
const nameField = () => page.getByRole("textbox", { name: "Name", exact: true });

test("a colleague who saves a workflow while a save is on its way isn't overruled, nor asked about later", async () => {
  const id = await workflows.open(page, [start("Next"), step("Next", [1, 0])]);
  const theirs = async (route) => {
    await workflows.change(id, (stored) => ({ ...stored, desc: "Theirs" }));
    await route.continue();
  };
  await page.route("**/v1/workflow/modify", theirs, { times: 1 });
  await nameField().fill("Mine");
  await press(page, "Save");
  await expectVisible(conflict().getByText(/Description.*Theirs/));
  assert.deepEqual((({ name, desc }) => [name, desc])(await workflows.stored(id)), ["Sketch", "Theirs"]);
  await press(conflict(), "Save mine instead");
  await isSaved(page);
  const requests = [];
  page.on("request", (request) => requests.push(new URL(request.url()).pathname));
  await nameField().fill("Mine again");
  assert.equal((await workflows.saved(page)).name, "Mine again");
  assert.deepEqual(requests, ["/v1/workflow/modify"]);
});

test("changes to a workflow that the canvas doesn't show count, too", async () => {
  const note = { id: "note", x: 0, y: 200, width: 200, height: 100, content: "Note", color: "yellow" };
  const id = await workflows.open(page, [start()], { stickyNotes: [note] });
  const changes = [
    [{ inputSchema: "An order" }, /Input for agents/],
    [{ outputSchema: "A price" }, /Output for agents/],
    [{ agentEnabled: true }, /whether agents may use it/],
    [{ stickyNotes: [{ ...note, color: "blue" }] }, "Notes were changed"],
  ];
  for (const [change, words] of changes) {
    await nameField().fill("Mine");
    await workflows.change(id, (stored) => ({ ...stored, ...change }));
    await press(page, "Save");
    await expectVisible(conflict().getByText(words));
    await press(conflict(), "Take the newer version");
    await isSaved(page);
  }

  await openMenu(page, "Properties");
  await page.getByLabel("Input for agents").fill("Two orders");
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("Two orders"));
  await page.reload();
  await expectVisible(page.getByText("Here are your changes from last time."));
  await expectVisible(card(page, "Begin"));
  assert.equal((await workflows.saved(page)).inputSchema, "Two orders");
});

test("of two people who turn the same switch at once, neither turns it back", async () => {
  await colleague(server, others, "ann");
  const { id: workflow } = await workflows.post("create", { name: "Twice", desc: "", engine: "fast", apps: [start()] });
  const credential = await others.post("/v1/credential/create", {
    name: "Twice",
    template: "redis-auth",
    parameters: { host: "a", port: 1, auth: "" },
  });
  const account = async () => (await others.post("/v1/user/list", { keyword: "ann", withDisabled: true })).list[0];
  const switches = [
    {
      path: "workflow/enabled",
      wish: { id: workflow, enabled: true },
      address: "workflow_list",
      turn: () => page.getByRole("switch", { name: /Twice/ }).press("Space"),
      state: async () => (await workflows.stored(workflow)).enabled,
    },
    {
      path: "user/enabled",
      wish: { id: (await account()).id, enabled: false },
      address: "setting",
      turn: async () => {
        await rowAction(page, "ann", "Disable");
        await press(page.getByRole("dialog"), "Disable");
      },
      state: async () => (await account()).enabled,
    },
    {
      path: "credential/modify_default",
      wish: { id: credential, default: true },
      address: "credential_list",
      turn: () => rowAction(page, "Twice", "Make default"),
      state: async () => (await others.post("/v1/credential/get", { id: credential })).default,
    },
  ];
  for (const { path, wish, address, turn, state } of switches) {
    await page.goto(`/#/${address}`);
    const colleagueFirst = async (route) => {
      await others.post(`/v1/${path}`, wish);
      await route.continue();
    };
    await page.route(`**/v1/${path}`, colleagueFirst, { times: 1 });
    const answered = page.waitForResponse(`**/v1/${path}`);
    await turn();
    await answered;
    assert.equal(await state(), wish.enabled ?? wish.default, path);
  }
});
