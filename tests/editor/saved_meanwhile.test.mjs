// What a person edits as a whole while a colleague, an agent or a workflow saves it, too.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";
import { press } from "./panels.mjs";

let page;
let others;

withEditor(async ({ server, browser }) => {
  others = await administrator(server);
  page = await browser.administrator();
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
    await press(question, "Save mine");
    await expectGone(question);
    await expectGone(page.locator("[aria-busy=true], .is-loading"));
    assert.match(await read(id), /mine/);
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
