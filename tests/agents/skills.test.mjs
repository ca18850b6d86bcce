// Skills: the built-in ones teach agents to build things that this server accepts, and people add their own.
import assert from "node:assert/strict";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { colleague } from "../api/people.mjs";
import { callTools, say, startChats } from "./chats.mjs";

let models, server, owner, stop;
// The credentials of the examples must not reach the real platforms.
const settings = ["Telegram", "DingTalk", "DingTalkOld", "Feishu", "WeCom", "WeChat"]
  .map((platform) => `${platform}ApiUrl = http://127.0.0.1:1`)
  .concat("WeComAiBotUrl = ws://127.0.0.1:1")
  .join("\n");
before(async () => ({ models, server, owner, stop } = await startChats({ settings })));
after(() => stop?.());

const read = (path) => readFile(join(server.folder, "skills", path), "utf8");

// The examples in the skills' Markdown, as {file, tool, example}. Each names the tool that takes it.
async function examples() {
  const found = [];
  for (const file of await readdir(join(server.folder, "skills"), { recursive: true })) {
    if (!file.endsWith(".md")) continue;
    for (const [, tool, text] of (await read(file)).matchAll(/^```json (\w+)\n(.*?)^```$/gms))
      found.push({ file, tool, example: JSON.parse(text) });
  }
  return found;
}

const plain = (instId, template, connections = []) => ({
  ...{ instId, name: instId, template, connections, positions: [0, 0], parameters: {} },
});

// A workflow around one node of a reference, which says whether the node begins it.
async function around(node, file) {
  const reference = await read(file);
  const isMcp = node.template.startsWith("mcp-");
  const server = { ...plain("start", "mcp-trigger", ["node"]), parameters: { name: "Shop", type: "streamable_http" } };
  const tool = {
    ...plain("next", "mcp-tool"),
    parameters: { name: "x", desc: "x", input_schema: '{"properties":{"x":{}}}' },
  };
  const first = isMcp ? server : plain("start", "start-trigger", [node.instId]);
  const apps = reference.includes("It begins a workflow") ? [node] : [first, node];
  apps.push(node.template === "mcp-trigger" ? tool : plain("next", "do-nothing"));
  if (node.parameters.function) node.parameters.function = node.template;
  return { name: node.name, desc: "", engine: "standard", apps };
}

// What the tools send to the server.
const requests = {
  create_workflow: (example) => ["/v1/workflow/create", example],
  node: async (example, file) => ["/v1/workflow/create", await around(example, file)],
  create_form: (example) => ["/v1/form/add", { name: "Leave", jsonStr: JSON.stringify(example) }],
  create_credential: (example) => [
    "/v1/credential/create",
    // The agents of this file go on with their own key.
    { desc: "", default: example.template !== "llm-apikey", ...example },
  ],
  create_agent: (example) => ["/v1/agent/create", example],
  create_data_table: (example) => ["/v1/data_table/create", example],
  create_snippet: (example) => ["/v1/snippet/edit", { id: 0, ...example }],
  create_env_variable: (example) => ["/v1/env_variable/create", example],
  create_scheduled_task: async (example) => {
    const [{ uid }] = (await owner.get("/v1/agent/list")).list;
    return ["/v1/agent/scheduled-tasks", { ...example, agentUid: uid }];
  },
  create_skill: (example) => ["/v1/system/save_skill_md", { dir: "", agentUid: "", ...example }],
};

test("the server accepts every example of the built-in skills", async () => {
  const all = await examples();
  const tools = new Set(all.map(({ tool }) => tool));
  assert.deepEqual([...tools].sort(), Object.keys(requests).sort());
  // Some nodes can't be saved before there is a credential for them.
  all.sort((one, other) => (other.tool === "create_credential") - (one.tool === "create_credential"));
  const refused = [];
  for (const { file, tool, example } of all) {
    const answer = await owner.post(...(await requests[tool](example, file)));
    if (!answer || answer.error) refused.push(`${file}, ${tool}: ${JSON.stringify(answer)} ${JSON.stringify(example)}`);
  }
  const folder = join(server.folder, "skills/workflow/examples");
  const files = await readdir(folder);
  assert.equal(files.length, 22);
  for (const file of files) {
    const example = JSON.parse(await read(join("workflow/examples", file)));
    // An agent makes the form first.
    const { parameters } = example.apps[0];
    if (parameters?.form === "") parameters.form = "any";
    const answer = await owner.post("/v1/workflow/create", example);
    if (answer.error) refused.push(`${file}: ${answer.error.message}`);
  }
  assert.deepEqual(refused, []);
});

test("an agent that follows the workflow skill builds something that answers", async () => {
  const { example } = (await examples()).find(({ file }) => file === "workflow/SKILL.md");
  example.apps[0].parameters.function = "followed";
  const { triggerUrl } = await owner.post("/v1/workflow/create", example);
  const address = server.url + new URL(triggerUrl).pathname;
  const answer = await fetch(address, { method: "POST", body: JSON.stringify({ name: "Ada" }) });
  assert.equal(await answer.text(), "Hello Ada!");
});

const skill = (name, text = "") => `---\nname: ${name}\ndescription: For tests\n---\n${text}`;
const list = async (query = "") => (await owner.get(`/v1/system/skills${query}`)).list;
const save = (request) => owner.post("/v1/system/save_skill_md", request);

test("a project has skills of its own beside the built-in ones", async () => {
  const saved = await save({
    content: skill("House Style", "one"),
    files: [{ path: "a/b.md", text: "b" }, { path: "../x" }],
  });
  assert.deepEqual([saved.dir, saved.rejected], ["house-style", ["../x"]]);
  const uploaded = await owner.upload("/v1/system/upload_skill", {}, "ReadMe.md", skill("Other Skill!"));
  assert.equal(uploaded.skillName, "other-skill");
  const shown = (await list()).map(({ dir, scope, builtin, rel }) => [dir, scope, builtin, rel].join(" ")).sort();
  const own = ["house-style", "other-skill"].map((dir) => `${dir} project false skills/${dir}`);
  // The test above has saved one, too.
  const builtIn = ["form", "platform", "workflow"].map((dir) => `${dir} system true `);
  assert.deepEqual(shown, [...own, ...builtIn, "release-notes project false skills/release-notes"].sort());

  const refusals = [
    [save({ content: skill("House style") }), "Skill directory already exists: house-style"],
    [save({ content: skill("Form") }), "Skill directory already exists: form"],
    [save({ dir: "form", content: skill("Form") }), "builtin skill cannot be edited"],
    [save({ content: "# No front matter" }), "skill file must start with YAML front matter (---)"],
    [owner.upload("/v1/system/upload_skill", {}, "form.md", skill("x")), "builtin skill cannot be overwritten"],
    [owner.upload("/v1/system/upload_skill", {}, "x.zip", "PK"), "it is no ZIP file"],
    [owner.upload("/v1/system/upload_skill", {}, "x.txt", "x"), "Only .zip or .md files are allowed"],
    [owner.post("/v1/system/delete_skill", { dir: "form" }), "builtin skill cannot be deleted"],
    [owner.post("/v1/system/delete_skill", { dir: "." }), "Invalid skill directory"],
    [owner.post("/v1/system/delete_skill", { dir: "../skills" }), "Invalid skill directory"],
  ];
  for (const [answer, message] of refusals) assert.equal((await answer).error.message, message);

  // Names that differ only beyond ASCII are two skills, also for agents.
  assert.deepEqual(
    [(await save({ content: skill("日报 v2") })).dir, (await save({ content: skill("周报 v2") })).dir],
    ["日报 v2", "周报 v2"],
  );
  const { read } = await callTools(models, owner, [
    ["get_skill", { dir: "周报 v2" }],
    ["list_skills", {}],
  ]);
  assert.match(read[0], /name: 周报 v2/);
  assert.doesNotMatch(read[1], /locales/);

  await save({ dir: "house-style", content: skill("House Style", "two") });
  assert.match((await owner.get("/v1/system/skill_md?dir=house-style")).content, /two$/);
  assert.ok((await owner.post("/v1/system/delete_skill", { dir: "house-style" })).success);
  assert.equal((await owner.get("/v1/system/skill_md?dir=house-style")).error.message, "SKILL.md not found");
});

test("an agent's own skill is on its card, hides others of that name, and stands in its prompt", async () => {
  const { uid } = await owner.post("/v1/agent/create", { name: "Clerk", skills: ["workflow"] });
  await save({ dir: "form", agentUid: uid, content: skill("Our forms") });
  assert.deepEqual((await owner.get(`/v1/agent/${uid}`)).skills, ["workflow", "form"]);
  const [form] = (await list(`?agentUid=${uid}`)).filter(({ dir }) => dir === "form");
  assert.deepEqual([form.scope, form.name, form.rel], ["agent", "Our forms", `agents/${uid}/skills/form`]);

  models.replies.push({ text: "Hello." });
  await say(owner, "Hello", { agentUid: uid });
  const prompt = models.questions.findLast(({ messages }) => messages[0].text.includes("AVAILABLE SKILLS"));
  assert.match(prompt.messages[0].text, /Skill \d: workflow\*\*\n.*\n {2}Path: `\/.*\/skills\/workflow\/SKILL.md`/);
  assert.match(prompt.messages[0].text, new RegExp(`Our forms[^]*/agents/${uid}/skills/form/SKILL.md`));

  assert.doesNotMatch(prompt.messages[0].text, /Skill \d: form\*/);

  // The general skill of that name stays chosen.
  await save({ dir: "prices", agentUid: uid, content: skill("Our prices") });
  for (const dir of ["form", "prices"]) await owner.post("/v1/system/delete_skill", { dir, agentUid: uid });
  assert.deepEqual((await owner.get(`/v1/agent/${uid}`)).skills, ["workflow", "form"]);
  const somebody = await colleague(server, owner, "somebody");
  const refused = await somebody.get(`/v1/system/skills?agentUid=${uid}`);
  assert.equal(refused.error.message, "agent does not belong to current project");
});
