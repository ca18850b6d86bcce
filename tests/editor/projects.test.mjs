import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { choose, createAccount, expectGone, expectVisible, rowAction, signIn, withEditor } from "./browser.mjs";

const password = "Friendly#1";

let server;
let browser;
let owner;

withEditor(async (given) => {
  ({ server, browser } = given);
  owner = await browser.administrator();
});

test("a colleague follows an invitation, works in the project, and is removed again", async () => {
  await createAccount(owner, "ida", password);

  await owner.goto("/#/project_list");
  await owner.getByRole("button", { name: "New project" }).click();
  await owner.getByRole("dialog").getByLabel("Name").fill("Moon landing");
  await owner.getByRole("dialog").getByRole("button", { name: "Create" }).click();
  const row = owner.getByRole("row", { name: /Moon landing/ });
  await row.getByRole("button", { name: "Invite" }).click();
  const link = await owner.getByLabel("Invitation link").inputValue();
  assert.ok(link.startsWith(`${server.url}/#/invite/quenrift/`), link);

  const ida = await browser.person();
  await ida.goto(link);
  await expectVisible(ida.getByText("An administrator can create an account for you"));
  await signIn(ida, "ida", password, link);
  await expectVisible(ida.getByRole("heading", { name: "quenrift invites you to Moon landing" }));
  await ida.getByRole("button", { name: "Join" }).click();
  await expectVisible(ida.getByRole("heading", { name: "Welcome to Moon landing" }));
  await ida.getByRole("button", { name: "Start" }).click();
  await expectVisible(ida.getByRole("button", { name: "Moon landing", pressed: true }));
  await ida.reload();
  await expectVisible(ida.getByRole("button", { name: "Moon landing", pressed: true }));

  // She was invited to look; her own project is hers to change.
  assert.equal(await ida.getByRole("link", { name: "Build a workflow" }).count(), 0);
  await ida.goto("/#/workflow_list");
  await expectVisible(ida.getByText("you can look at everything, but not change it"));
  assert.equal(await ida.getByRole("button", { name: "New workflow" }).count(), 0);
  await ida.getByRole("button", { name: "Build something in your personal project" }).click();
  await expectVisible(ida.getByRole("link", { name: "Build a workflow" }));
  await ida.goto("/#/workflow_list");
  await expectVisible(ida.getByRole("button", { name: "New workflow" }));
  await ida.goto("/");
  await ida.getByRole("button", { name: "Moon landing" }).last().click();

  // A workflow of the project asks her.
  const api = await administrator(server);
  const { list } = await api.post("/v1/project/list");
  api.headers.Project = list.find(({ name }) => name === "Moon landing").uuid;
  const jo = { username: "jo", newPassword: "Friendly#1", passwordAgain: "Friendly#1" };
  await api.post("/v1/user/create_account", { ...jo, projectUuids: [api.headers.Project] }, { Project: "0" });
  const apps = [node("start", "start-trigger", {}, "ask"), node("ask", "approval", { members: ["ida"] })];
  await api.post("/v1/workflow/create", { name: "Countdown", desc: "", engine: "standard", apps });

  // The owner had the link on the page all the time.
  await owner.keyboard.press("Escape");
  await expectVisible(row.getByRole("cell", { name: /^3/ }));
  await rowAction(owner, "Moon landing", "Members");
  for (const [name, right] of Object.entries({ quenrift: "Owner", ida: "Can only view", jo: "Can change" }))
    await expectVisible(owner.getByRole("listitem").filter({ hasText: name }).getByText(right, { exact: true }));
  await owner.getByRole("button", { name: "Remove: ida" }).click();
  const question = owner.getByRole("dialog", { name: "Remove ida?" });
  await expectVisible(question.getByText("These workflows name them: Countdown"));
  await question.getByRole("button", { name: "Remove" }).click();
  await owner.getByRole("button", { name: "Remove: jo" }).click();
  await owner.getByRole("dialog", { name: "Remove jo?" }).getByRole("button", { name: "Remove" }).click();
  await expectVisible(owner.getByText("Nobody else is here yet."));

  await ida.reload();
  await expectVisible(ida.getByRole("button", { name: "Personal project", pressed: true }));
  await expectGone(ida.getByRole("button", { name: "Moon landing" }));
});

test("a link that was never given out says so and names whom to ask", async () => {
  await owner.goto(`/#/invite/quenrift/abcdefghij/${"0".repeat(32)}`);
  await expectVisible(owner.getByRole("alert").filter({ hasText: "The link has expired" }));
  await expectVisible(owner.getByText("Ask quenrift for a new link."));
});

test("a link to a table, a node, an agent or a task leads into its project, and another project begins at the list", async () => {
  const api = await administrator(server);
  api.headers.Project = (await api.post("/v1/project/create", { name: "Elsewhere" })).uuid;
  const columns = [{ name: "word", type: "string", unique: false }];
  const { uid } = await api.post("/v1/data_table/create", { name: "Words", columns });
  const { id } = await api.post("/v1/custom_app/create", { name: "Greeting", code: "let a" });
  const { uid: agentUid } = await api.post("/v1/agent/create", { name: "Clerk" });
  const daily = { scheduleType: "daily", dayTime: "08:00" };
  const task = await api.post("/v1/agent/scheduled-tasks", { ...daily, name: "Count", agentUid, taskPrompt: "Count." });
  const current = owner.getByRole("combobox", { name: "Project" });
  for (const [address, heading, list] of [
    [`data_table_list/${uid}`, "Words", "Data Tables"],
    [`custom_app_list/edit?id=${id}`, "Greeting", "Custom App"],
    [`agent/card?uid=${agentUid}`, "Clerk", "Agents"],
    [`agent_scheduled_tasks/task?uid=${task.uid}`, "Count", "Scheduled Tasks"],
    [`agent_scheduled_tasks/runs?uid=${task.uid}`, "Count", "Scheduled Tasks"],
  ]) {
    await owner.goto(`/#/${address}`);
    await expectVisible(owner.getByRole("heading", { name: heading }));
    await choose(owner, current, "Personal project");
    await expectVisible(owner.getByRole("heading", { name: list }));
    await expectGone(owner.getByText(heading, { exact: true }));
  }
});

test("a project gets another name", async () => {
  await owner.goto("/#/project_list?create");
  await owner.getByRole("dialog").getByLabel("Name").fill("Draft");
  await owner.keyboard.press("Enter");
  await rowAction(owner, "Draft", "Rename");
  await owner.getByRole("dialog").getByLabel("Name").fill("Final <b>&amp;");
  await owner.keyboard.press("Enter");
  await expectVisible(owner.getByRole("row", { name: "Final <b>&amp;" }));
});
