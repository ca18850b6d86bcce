// What agents can do beyond their own tools: skills that people write, and MCP servers that they connect.
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { administrator, colleague } from "../api/people.mjs";
import { choose, expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";

const everything = fileURLToPath(
  new URL("../../web/node_modules/@modelcontextprotocol/server-everything/dist/index.js", import.meta.url),
);

let server;
let browser;
let owner;
let page;

withEditor(async (given) => {
  ({ server, browser } = given);
  owner = await administrator(server);
  page = await browser.administrator();
});

const button = (name) => page.getByRole("button", { name, exact: true });
const row = (name) => page.getByRole("row", { name });
const inDialog = (name) => page.getByRole("dialog").getByRole("button", { name, exact: true });

test("somebody writes a skill, connects a server, and gives both to an agent", async () => {
  await page.goto("/#/agent");
  await page.getByRole("link", { name: "Tools", exact: true }).click();
  await expectVisible(row(/Forms.*Built-in/));
  await button("New skill").click();
  await page.getByLabel("Name").fill("Weekly report");
  await inDialog("Create").click();
  await expectVisible(page.getByText("Say when agents need this skill."));
  await page.getByLabel("When agents need it").fill('For the "report" of a week: numbers and all.');
  await page.getByLabel("Instructions").fill("# How to\n\n1. **Count** the runs.");
  await inDialog("Create").click();
  await button("Weekly report").click();
  await expectVisible(page.locator(".markdown li strong").getByText("Count"));
  await inDialog("Edit").click();
  await expectVisible(page.locator(".cm-focused"));
  await page.keyboard.press("Control+End");
  await page.keyboard.type("2. Write it down.");
  await inDialog("Save").click();
  await expectGone(page.getByRole("dialog"));
  const skill = await owner.get("/v1/system/skill_md?dir=weekly-report");
  assert.match(skill.content, /the runs\.\n2\. Write it down\.$/);

  await page.getByRole("link", { name: "MCP servers", exact: true }).click();
  await button("New server").last().click();
  await page.getByLabel("Name").fill("Everything");
  await page.getByLabel("Command").fill(`node '${everything}`);
  await inDialog("Add").click();
  await expectVisible(page.getByText("A quotation mark isn’t closed."));
  await page.getByLabel("Command").fill(`node '${everything}'`);
  await page.getByLabel("Environment variables").fill("GREETING=Hello there");
  await inDialog("Add").click();
  await expectVisible(row(/Everything.*Connected/));
  const [{ id, tools }] = (await owner.post("/v1/external_mcp/list")).list;
  const all = tools.length;
  await button(`${all} of ${all}`).click();
  await page.getByRole("checkbox", { name: "echo" }).focus();
  await page.keyboard.press("Space");
  // What somebody else forbids meanwhile stays forbidden.
  const names = tools.map(({ name }) => name).filter((name) => name !== "get-sum");
  await owner.send("PUT", `/v1/external_mcp/${id}/tools`, { names });
  await inDialog("Save").click();
  await expectVisible(button(`${names.length - 1} of ${all}`));

  await page.goto("/#/agent/card");
  await page.getByLabel("Name").fill("Reporter");
  await choose(page, page.getByRole("combobox", { name: "Skills" }), "Weekly report");
  await page.keyboard.press("Escape");
  await choose(page, page.getByRole("combobox", { name: "MCP servers and workflows" }), "Everything");
  await page.keyboard.press("Escape");
  await button("Save").click();
  await expectVisible(page.getByText("Saved."));
  const card = (await owner.get("/v1/agent/list")).list.find(({ name }) => name === "Reporter");
  const { list } = await owner.post("/v1/external_mcp/list");
  assert.deepEqual([card.skills, card.mcpTools], [["weekly-report"], [[`external#${list[0].id}`]]]);
});

test("an upload asks before it replaces a skill, and says what is wrong", async () => {
  await page.goto("/#/tool_market");
  // The page before has such fields, too.
  await expectVisible(button("New skill"));
  const upload = (name, text) =>
    page.locator("input[type=file]").setInputFiles({ name, mimeType: "", buffer: Buffer.from(text) });
  await upload("notes.md", "No front matter");
  await expectVisible(page.getByText("The text must begin with a line of three dashes"));
  await upload("notes.zip", "No archive");
  await expectVisible(page.getByText("This isn’t a ZIP archive."));
  const text = "---\nname: Notes\ndescription: For notes.\n---\n";
  await upload("notes.md", `${text}First`);
  await expectVisible(row(/Notes/));
  await upload("SKILL.md", `${text}Second`);
  await inDialog("Cancel").click();
  await expectGone(page.getByRole("dialog"));
  await upload("notes.md", `${text}Third`);
  await inDialog("Replace").click();
  await expectGone(page.getByRole("dialog"));
  assert.match((await owner.get("/v1/system/skill_md?dir=notes")).content, /Third$/);
  await rowAction(page, "Notes", "Delete");
  await inDialog("Delete").click();
  await expectGone(row(/Notes/));
});

test("a server that can't be used says why, and works once it is corrected", async () => {
  await page.goto("/#/tool_market/servers");
  await button("New server").click();
  await page.getByLabel("Name").fill("Away");
  await page.getByText("A service with an address").click();
  await page.getByLabel("Address", { exact: true }).fill("http://127.0.0.1:9/mcp");
  await inDialog("Add").click();
  await expectVisible(row(/Away.*Not available/));
  await expectVisible(row(/Away/).getByText(/^No connection: /));
  await rowAction(page, "Away", "Edit");
  await page.getByText("A program on this server").click();
  await page.getByLabel("Command").fill(`node ${everything}`);
  await inDialog("Save").click();
  await expectVisible(row(/Away.*Connected/));
  await row(/Away/).locator(".el-switch").click();
  const off = row(/Away/).locator(".el-switch:not(.is-checked)");
  await expectVisible(off);
  await page.reload();
  await expectVisible(off);
});

test("an entry that somebody has written wrongly is told, and the form puts it right", async () => {
  const { content } = await owner.get("/v1/external_mcp/config");
  const file = JSON.parse(content);
  file.mcpServers.Elsewhere = { command: "node", args: [everything], cwd: "/srv" };
  const [{ uuid }] = (await owner.post("/v1/project/list")).list;
  await writeFile(join(server.folder, "space", uuid, "mcp.json"), JSON.stringify(file));
  await page.reload();
  const problem = row(/Elsewhere/).getByText("“cwd”, which isn’t supported");
  await expectVisible(problem);
  await rowAction(page, "Elsewhere", "Edit");
  await inDialog("Save").click();
  await expectGone(problem);
  await expectVisible(row(/Elsewhere.*Connected/));
  await owner.send("PUT", "/v1/external_mcp/config", { content });
});

test("a member who may only read sees everything, and changes nothing", async () => {
  const reader = await colleague(server, owner, "reader");
  const { list } = await owner.post("/v1/project/list");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: list[0].uuid });
  const visitor = await browser.person();
  const [name, value] = reader.cookie.split("=");
  await visitor.context().addCookies([{ name, value, url: server.url }]);
  await visitor.goto(url);
  await visitor.getByRole("button", { name: "Join" }).click();
  await expectVisible(visitor.getByRole("heading", { name: /Welcome/ }));
  await visitor.goto("/#/tool_market");
  await visitor.getByRole("button", { name: "Weekly report", exact: true }).click();
  await expectVisible(visitor.locator(".markdown").getByText("Write it down."));
  assert.equal(await visitor.getByRole("button", { name: /^(New skill|Upload|Edit)$/ }).count(), 0);
  await visitor.goto("/#/tool_market/servers");
  await visitor
    .getByRole("button", { name: /^\d+ of \d+$/ })
    .first()
    .click();
  await expectVisible(visitor.getByText("Echoes back the input string"));
  assert.ok(await visitor.getByRole("checkbox", { name: "echo" }).isDisabled());
  assert.equal(await visitor.getByRole("button", { name: /^(New server|Save|mcp.json)$/ }).count(), 0);
  await visitor.close();
});

test("the form keeps odd arguments and variables as they are", async () => {
  const odd = {
    ...{ id: "odd", type: "stdio", category: "Tests", enabled: false, command: "/opt/my tool" },
    args: ["-e", `say "it's"\\n\nnow`, "", "--a=b"],
    env: { KEY: "-----BEGIN-----\nabc==\n", PATTERN: "a=\\d+ 'x'", QUOTED: '"q"', EMPTY: "" },
  };
  await owner.send("PUT", "/v1/external_mcp/config", { content: JSON.stringify({ mcpServers: { odd } }) });
  await page.reload();
  await rowAction(page, "odd", "Edit");
  await page.getByLabel("Name").fill("Odd one");
  await inDialog("Save").click();
  await expectVisible(row(/Odd one/));
  const { content } = await owner.get("/v1/external_mcp/config");
  assert.deepEqual(JSON.parse(content).mcpServers, { "Odd one": odd });
});
