// What several people, programs and agents change at once.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "./people.mjs";
import { node } from "./trials.mjs";

let server;
let admin;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
});
after(() => server?.stop());

const post = (path, body) => admin.post(`/v1/${path}`, body);
const put = async (path, body) => JSON.parse((await admin.send("PUT", `/v1/${path}`, body)).body).response;

const begins = (name) => ({ name, desc: "", engine: "standard", apps: [node("start", "start-trigger", {})] });
const redis = (host) => ({ name: "Cache", template: "redis-auth", parameters: { host, port: 1, auth: "" } });
const daily = { scheduleType: "daily", dayTime: "08:00", weekdays: [1], name: "Count" };
const defaultAgent = async () => (await admin.get("/v1/agent/list")).list[0].uid;

// "make" gives the id of something that holds "first"; "open" what a page gets of it, and "wordIn" the word in that.
// "save" sends it with another word, and perhaps with the version that was opened.
const things = {
  workflow: {
    make: async () => (await post("workflow/create", begins("first"))).id,
    open: (id) => post("workflow/get", { id }),
    wordIn: ({ name }) => name,
    save: (id, word, version) => post("workflow/modify", { ...begins(word), workflowId: id, version }),
  },
  credential: {
    make: () => post("credential/create", redis("first")),
    open: (id) => post("credential/get", { id }),
    wordIn: ({ parameters }) => parameters.host,
    save: (id, word, version) => post("credential/modify", { ...redis(word), id, version }),
  },
  variable: {
    make: () => post("env_variable/create", { key: "GREETING", type: "string", value: "first" }),
    open: async () => (await post("env_variable/list", { limit: 1 })).list[0],
    wordIn: ({ value }) => value,
    save: (_, value, version) => post("env_variable/modify", { key: "GREETING", value, version }),
  },
  snippet: {
    make: async () => (await post("snippet/edit", { filename: "a.py", language: "python3", code: "first" })).id,
    open: (id) => post("snippet/code", { id }),
    wordIn: ({ code }) => code,
    save: (id, code, version) => post("snippet/edit", { id, filename: "a.py", language: "python3", code, version }),
  },
  form: {
    make: async () => (await post("form/add", { name: "first", jsonStr: "{}" })).uid,
    open: (uid) => post("form/get", { uid }),
    wordIn: ({ name }) => name,
    save: (uid, name, version) => post("form/update", { uid, name, jsonStr: "{}", version }),
  },
  agent: {
    make: async () => (await post("agent/create", { name: "Clerk", systemPrompt: "first" })).uid,
    open: (uid) => admin.get(`/v1/agent/${uid}`),
    wordIn: ({ systemPrompt }) => systemPrompt,
    save: (uid, systemPrompt, version) => put(`agent/${uid}`, { name: "Clerk", systemPrompt, version }),
  },
  "scheduled task": {
    make: async () => {
      const task = { ...daily, agentUid: await defaultAgent(), taskPrompt: "first" };
      return (await post("agent/scheduled-tasks", task)).uid;
    },
    open: (uid) => admin.get(`/v1/agent/scheduled-tasks/${uid}`),
    wordIn: ({ taskPrompt }) => taskPrompt,
    save: async (uid, taskPrompt, version) =>
      put(`agent/scheduled-tasks/${uid}`, { ...daily, agentUid: await defaultAgent(), taskPrompt, version }),
  },
  skill: {
    make: async () => (await post("system/save_skill_md", { content: skillOf("first") })).dir,
    open: (dir) => admin.get(`/v1/system/skill_md?dir=${dir}`),
    wordIn: ({ content }) => content.split("\n").at(-1),
    save: (dir, word, version) => post("system/save_skill_md", { dir, content: skillOf(word), version }),
  },
  "list of MCP servers": {
    make: () => put("external_mcp/config", { content: serversOf("first") }),
    open: () => admin.get("/v1/external_mcp/config"),
    wordIn: ({ content }) => Object.keys(JSON.parse(content).mcpServers)[0],
    save: (_, word, version) => put("external_mcp/config", { content: serversOf(word), version }),
  },
  "tools of an MCP server": {
    make: async () => {
      await put("external_mcp/config", { content: serversOf("notes") });
      await put("external_mcp/a/tools", { names: ["first"] });
      return "a";
    },
    open: async (id) => (await post("external_mcp/list")).list.find((server) => server.id === id),
    wordIn: ({ enabledToolNames }) => enabledToolNames[0],
    save: (id, word, version) => put(`external_mcp/${id}/tools`, { names: [word], version }),
  },
  "custom node": {
    make: async () => (await post("custom_app/create", { name: "Greeting", code: "first" })).id,
    open: (id) => post("custom_app/detail", { id }),
    wordIn: ({ code }) => code,
    // Its "version" is the author's own.
    save: (id, code, version) => post("custom_app/update", { id, code, version: "1.0.0", replaced_version: version }),
  },
  "name of a role": {
    make: async () => (await post("role/create", { name: "clerk", description: "first" })).id,
    open: async (id) => (await post("role/list", {})).list.find((role) => role.id === id),
    wordIn: ({ description }) => description,
    save: (id, description, version) => post("role/update", { id, name: "clerk", description, version }),
  },
  "menus of a role": {
    make: async () => {
      const { id } = await post("role/create", { name: "guest" });
      await post("role/assign_menus", { roleId: id, menuKeys: [menus.first] });
      return id;
    },
    open: (roleId) => post("role/menus", { roleId }),
    wordIn: ({ menuKeys }) => Object.keys(menus).find((word) => menus[word] === menuKeys[0]),
    save: (roleId, word, version) => post("role/assign_menus", { roleId, menuKeys: [menus[word]], version }),
  },
  "models of a provider": {
    make: () => post("user/set_llm_setting", { providers: { kimi: { defaultModel: "first" } } }),
    open: async () => versionedModels(await post("user/get_llm_setting")),
    wordIn: ({ defaultModel }) => defaultModel,
    save: async (_, defaultModel, version) => {
      const versions = version && { kimi: version };
      return versionedModels(await post("user/set_llm_setting", { providers: { kimi: { defaultModel } }, versions }));
    },
  },
  alerts: {
    make: () => post("user/set_alert_setting", { telegram_chat_id: "first" }),
    open: () => post("user/get_alert_setting"),
    wordIn: (setting) => setting.telegram_chat_id,
    save: (_, word, version) => post("user/set_alert_setting", { telegram_chat_id: word, version }),
  },
  "web search": {
    make: () => post("user/set_web_search_setting", { yuanbao: { site: "first" } }),
    open: () => post("user/get_web_search_setting"),
    wordIn: ({ yuanbao }) => yuanbao.site,
    save: (_, site, version) => post("user/set_web_search_setting", { yuanbao: { site }, version }),
  },
  "voice assistant": {
    make: () => post("user/set_va_config", { apiKey: "first" }),
    open: () => post("user/get_va_config"),
    wordIn: ({ apiKey }) => apiKey,
    save: (_, apiKey, version) => post("user/set_va_config", { apiKey, version }),
  },
  file: {
    make: () => post("file/update", { filename: "a.txt", key: "a.txt", content: "first" }),
    open: async () => {
      const { version, ...file } = await post("file/detail", { key: "a.txt" });
      return { ...file, currentVersion: version };
    },
    wordIn: ({ content }) => content,
    save: async (_, content, version) => {
      const { error, ...file } = await post("file/update", { filename: "a.txt", key: "a.txt", content, version });
      return error ? { error } : { currentVersion: version && file.version };
    },
  },
};
const versionedModels = ({ providers, currentVersions, error }) => ({
  ...providers?.kimi,
  currentVersion: currentVersions?.kimi,
  error,
});
const skillOf = (word) => `---\nname: report\ndescription: Writes reports.\n---\n${word}`;
const serversOf = (word) => JSON.stringify({ mcpServers: { [word]: { id: "a", type: "stdio", command: "true" } } });
const menus = { first: "agent", theirs: "execution_list", mine: "env_list", next: "data_table_list" };

for (const [name, { make, open, wordIn, save }] of Object.entries(things))
  test(`${name}: a save that names its version never replaces another one`, async () => {
    const id = await make();
    const word = async () => wordIn(await open(id));
    assert.equal(await word(), "first");
    const first = (await open(id)).currentVersion;

    assert.deepEqual([(await save(id, "theirs")).error, await word()], [undefined, "theirs"]);
    const refused = await save(id, "mine", first);
    assert.deepEqual([refused.error?.code, await word()], ["requestError.changed", "theirs"]);

    // Of several who have opened the same one, only one saves.
    const { currentVersion } = await open(id);
    const answers = await Promise.all(["mine", "next"].map((word) => save(id, word, currentVersion)));
    const won = answers.find(({ error }) => !error);
    assert.deepEqual(answers.map(({ error }) => error?.code).sort(), ["requestError.changed", undefined]);

    // Who has saved knows the new version, and may repeat a request whose answer was lost.
    assert.equal((await open(id)).currentVersion, won.currentVersion);
    const last = await save(id, "first", won.currentVersion);
    assert.deepEqual([last.error, await word()], [undefined, "first"]);
    if (name !== "list of MCP servers") assert.equal((await save(id, "first", currentVersion)).error, undefined);
  });

test("a save leaves a workflow on or off as others have switched it, but for one that names no version", async () => {
  const { id } = await post("workflow/create", { ...begins("Switched"), enabled: true });
  const stored = () => post("workflow/get", { id });
  const { currentVersion: version } = await stored();
  await post("workflow/enabled", { id });
  const answer = await post("workflow/modify", { ...begins("Mine"), workflowId: id, enabled: true, version });
  const { currentVersion, currentDigest, enabled } = await stored();
  assert.deepEqual(answer, { currentVersion, currentDigest, enabled });
  assert.deepEqual([currentVersion, enabled], [version + 1, false]);
  // What a program has read it may change and send back, as it always could.
  assert.deepEqual(await post("workflow/modify", { ...(await stored()), enabled: true }), {});
  assert.equal((await stored()).enabled, true);
});

test("a workflow changes only as its caller has seen it", async () => {
  const { id } = await post("workflow/create", begins("Seen"));
  const stored = () => post("workflow/get", { id });
  const save = (name, seen) => post("workflow/modify", { ...begins(name), workflowId: id, ...seen });
  await save("Theirs", {});
  const changed = "requestError.changed";
  const changes = [
    [() => post("workflow/enabled", { id, enabled: true, version: 1 }), changed],
    [() => post("workflow/version/rollback", { workflowId: id, version: 1, currentVersion: 1 }), changed],
    [() => save("Mine", { version: 2, wasEnabled: true }), changed],
    // After a restore, another version may have the same number.
    [() => save("Mine", { version: 2, digest: "another" }), changed],
    [() => post("workflow/enabled", { id, enabled: true, version: 2, digest: "another" }), changed],
    [() => post("workflow/enabled", { id, enabled: true, version: 2 })],
    [() => save("Mine", { version: 2, wasEnabled: false }), changed],
    [() => save("Mine", { version: 2, wasEnabled: true })],
    [() => post("workflow/enabled", { id, enabled: false })],
    [
      () => post("workflow/version/rollback", { workflowId: id, version: 1, currentVersion: 3, wasEnabled: true }),
      changed,
    ],
    [() => post("workflow/version/rollback", { workflowId: id, version: 1, currentVersion: 3, wasEnabled: false })],
  ];
  for (const [change, refusal] of changes) {
    const before = await stored();
    assert.equal((await change()).error?.code, refusal, change.toString());
    if (refusal) assert.deepEqual(await stored(), before);
  }
  assert.equal((await stored()).name, "Seen");
});

test("a cell that has changed since it was read, and a row that has gone, are told to whoever says what was there", async () => {
  const columns = [
    { name: "price", type: "number" },
    { name: "since", type: "datetime" },
  ];
  const { uid } = await post("data_table/create", { name: "Stock", columns });
  const { id: rowId } = await post("data_table/add_row", { uid, data: { price: "3" } });
  const change = (data, before) => post("data_table/update_row", { uid, rowId, data, before });
  const saved = await change({ price: "4.0", since: "2026-01-31 08:30:00" }, { price: "3", since: null });
  assert.deepEqual(saved, (await post("data_table/rows", { uid, limit: 1 })).rows[0]);
  // What was given back is what the next change finds.
  assert.equal((await change({ price: 40 }, { price: saved.price, since: saved.since })).price, "40");
  assert.equal((await change({ price: 5 }, { price: "4" })).error.code, "requestError.changed");
  assert.equal((await post("data_table/rows", { uid, limit: 1 })).rows[0].price, "40");
  await post("data_table/delete_row", { uid, rowId });
  assert.equal((await change({ price: 5 }, { price: "40" })).error.code, "requestError.notExist");
  assert.deepEqual(await change({ price: 5 }), {});
});

test("whoever is refused hears who has saved", async () => {
  const bob = await colleague(server, admin, "bob");
  const { uuid: Project } = await post("project/create", { name: "Shared" });
  query(server, `insert into project_member (project_uuid, member, permission) values ('${Project}', 'bob', 'write')`);
  const save = (caller, change) => caller.post("/v1/credential/modify", { ...redis("first"), ...change }, { Project });
  const id = await admin.post("/v1/credential/create", redis("first"), { Project });
  const { currentVersion: version } = await admin.post("/v1/credential/get", { id }, { Project });
  assert.equal((await save(bob, { id, version, name: "Theirs" })).error, undefined);
  const { error } = await save(admin, { id, version, name: "Mine" });
  assert.deepEqual(error.text, { key: "form.replace_text", values: { author: "bob" } });
});

test("whoever says which state is wanted gets it, however many want it at once", async () => {
  await colleague(server, admin, "ann");
  const account = async () => (await post("user/list", { keyword: "ann", withDisabled: true })).list[0];
  const { id: workflow } = await post("workflow/create", begins("On"));
  const credential = await post("credential/create", { ...redis("usual"), name: "Usual" });
  const switches = [
    ["workflow/enabled", workflow, "enabled", async () => (await post("workflow/get", { id: workflow })).enabled],
    ["user/enabled", (await account()).id, "enabled", async () => (await account()).enabled],
    [
      "credential/modify_default",
      credential,
      "default",
      async () => (await post("credential/get", { id: credential })).default,
    ],
  ];
  for (const [path, id, member, state] of switches)
    for (const wanted of [true, false, true]) {
      const answers = await Promise.all([1, 2, 3].map(() => post(path, { id, [member]: wanted })));
      assert.deepEqual([answers, await state()], [[{}, {}, {}], wanted], path);
    }
  // Without it, the switch turns.
  for (const [path, id, , state] of switches) {
    await post(path, { id });
    assert.equal(await state(), false, path);
  }
});

test("a new password leaves the id at Telegram alone, or sets it, and the id changes without one", async () => {
  const stored = async () => (await post("user/list", { keyword: "ann", withDisabled: true })).list[0].telegramID;
  const changes = [
    [{ telegramID: "7" }, "7"],
    [{ telegramID: null }, "7"],
    [{}, ""],
  ];
  for (const [change, left] of changes) {
    const renewed = { username: "ann", newPassword: "Friendly#2", ...change };
    assert.deepEqual(await post("user/modify_user_password", renewed), {});
    assert.equal(await stored(), left);
  }
  assert.deepEqual(await post("user/modify_telegram_id", { username: "ann", telegramID: "8" }), {});
  assert.equal(await stored(), "8");
});
