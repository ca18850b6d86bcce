// A person puts agents into a workflow and chooses what they may use.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { colleague, query } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { addKey, startChats } from "../agents/chats.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { choose, expectGone, expectVisible, openBrowser } from "./browser.mjs";
import { addNext, field, openStep, panel, press, runTest, setting } from "./panels.mjs";

let telegram, models, server, owner, stop, browser;
before(async () => {
  telegram = await playTelegram();
  ({ models, server, owner, stop } = await startChats({ settings: telegram.settings }));
  browser = await openBrowser(server);
});
after(async () => {
  await browser?.close();
  await stop?.();
  telegram?.stop();
});

test("an agent gets a task, and another one its tools", async () => {
  await owner.post("/v1/agent/create", { name: "Clerk" });
  const helper = (await owner.post("/v1/agent/create", { name: "Helper" })).uid;
  const document = { name: "Shop", enabled: true, desc: "", engine: "standard" };
  const apps = [
    node("start", "mcp-trigger", { name: "Shop", type: "streamable_http", token: "t" }, "hours"),
    node(
      "hours",
      "mcp-tool",
      { name: "opening_hours", desc: "Tells them.", input_schema: '{"properties":{"day":{}}}' },
      "out",
    ),
    node("out", "workflow-output", { workflow_output: "Always" }),
  ];
  const { id: shop } = await owner.post("/v1/workflow/create", { ...document, apps });

  const page = await browser.administrator();
  await page.goto("/#/workflow/0");
  await page
    .getByRole("button", { name: /API with answer/ })
    .last()
    .click();
  await addNext(page, "Hand a task to an agent");
  await choose(page, panel(page).getByRole("combobox", { name: "Agent", exact: true }), "Clerk");
  await field(page, "Task").fill("Write a letter.");
  models.replies.push({ text: "It is written." });
  await runTest(page);
  await openStep(page, "Hand a task to an agent");
  await expectVisible(panel(page).getByText("It is written."));

  await panel(page).getByRole("tab", { name: "Settings" }).click();
  await addNext(page, "Let a model work with tools");
  await field(page, "Question").fill("When is the shop open?");
  for (const [key, option] of [
    ["builtin_tools", "Run commands"],
    ["mcp_tools", "Shop › opening_hours"],
    ["workflow_tools", /^Shop$/],
    ["skills", "workflow"],
    ["sub_agents", "Helper"],
  ]) {
    await choose(page, setting(page, key).getByRole("combobox"), option);
    await page.keyboard.press("Escape");
  }
  await press(page, "Save");
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));
  const { id } = (await owner.post("/v1/workflow/list", { limit: 10, offset: 0, enabled: -1 })).list[0];
  const stored = (await owner.post("/v1/workflow/get", { id })).apps.find(
    ({ template }) => template === "quenrift-agent",
  );
  const { mcp_tools, workflow_tools, skills, sub_agents } = stored.parameters;
  assert.deepEqual([workflow_tools, skills, sub_agents], [[shop], ["workflow"], [helper]]);
  assert.equal(mcp_tools[0][0], String(shop));

  const look = { name: "bash", args: { command: "echo day and night" } };
  models.replies.push({ text: "Written." }, { calls: [look] }, { text: "It never closes." });
  await runTest(page);
  const { messages, tools } = models.questions.at(-1);
  assert.match(messages[0].text, /opening_hours: Tells them/);
  assert.ok(tools.includes(`agent_${helper}`) && tools.includes("use_mcp_tool"));

  await page.locator(".node-card", { hasText: "Let a model" }).click();
  await panel(page).getByRole("tab", { name: "Settings" }).click();
  await press(panel(page), "What people have asked here");
  const dialog = page.getByRole("dialog", { name: "What people have asked here" });
  await expectVisible(dialog.getByText("It never closes."));
  await dialog.getByText("Run commands").click();
  await expectVisible(dialog.getByText("day and night"));
});

test("behind a public bot, an answer that people read twice is marked, and an agent that runs commands", async () => {
  telegram.addBot("1:bot");
  const parameters = { access_token: "1:bot", receive_message: "pull" };
  const cred = await owner.post("/v1/credential/create", { name: "Bot", template: "telegram", parameters });
  const parentAgentUid = (await owner.post("/v1/agent/create", { name: "Host" })).uid;
  await owner.post("/v1/agent/create", { name: "Operator", builtinTools: ["bash"], parentAgentUid });
  const { list } = await owner.get("/v1/agent/list");
  const usual = list.find(({ isDefault }) => isDefault).uid;
  const said = { chatid_type: "Message", msg_type: "text", text: "It says: {{talk.output.-1.content}}" };
  const apps = [
    node("start", "telegram-bot-trigger", { cred, text_input_scope: "any", command: "/" }, "talk"),
    node("talk", "quenrift-agent", { cred: -1, input: "{{start.output.-1.command}}" }, "repeat"),
    node("repeat", "send-telegram-bot-msg", { ...said, parse_mode: "Markdown" }, "work"),
    node("work", "agent-app", { agent_uid: parentAgentUid, input: "{{start.output.-1.command}}" }, "manage"),
    node("manage", "agent-app", { agent_uid: usual, input: "{{start.output.-1.command}}" }),
  ];
  const { id } = await owner.post("/v1/workflow/create", { name: "Talk", desc: "", engine: "standard", apps });
  const page = await browser.administrator();
  await page.goto(`/#/workflow/${id}`);
  for (const [name, warning] of Object.entries({
    repeat: "people would read this twice",
    work: "Anybody can begin runs of this workflow, and have its agent use: ",
    manage: "the default agent has no MCP servers",
  })) {
    await page.locator(".node-card", { hasText: name }).click();
    await expectVisible(panel(page).getByText(warning));
    await page.keyboard.press("Escape");
  }
});

test("an agent that a colleague's workflow can't use is marked before it goes live", async () => {
  const other = await colleague(server, owner, "other");
  const { uuid } = await other.post("/v1/project/create", { name: "Shared" });
  query(
    server,
    `insert into project_member (project_uuid, member, permission) values ('${uuid}', 'quenrift', 'write')`,
  );
  other.headers.Project = uuid;
  const mine = (await owner.post("/v1/agent/create", { name: "Mine" }, { Project: uuid })).uid;
  await other.post("/v1/agent/create", { name: "Theirs" });
  const apps = [
    node("start", "start-trigger", {}, "task"),
    node("task", "agent-app", { agent_uid: mine, input: "Go" }),
  ];
  const document = { name: "Letters", desc: "", engine: "standard", apps };
  const { id } = await other.post("/v1/workflow/create", document);

  const page = await browser.administrator();
  await page.goto("/");
  await page.getByRole("button", { name: "Shared" }).last().click();
  await page.goto(`/#/workflow/${id}`);
  await page.locator(".node-card", { hasText: "task" }).click();
  const agent = setting(page, "agent_uid");
  await expectVisible(agent.getByText("can’t use this agent"));
  await choose(page, agent.getByRole("combobox"), "Theirs");
  await expectGone(agent.getByText("can’t use this agent"));
});
