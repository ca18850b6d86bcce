// Whoever wonders what an agent did, and what that cost, finds out.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { query } from "../api/people.mjs";
import { say, startChats } from "../agents/chats.mjs";
import { choose, expectGone, expectVisible, pick, openBrowser, rowAction } from "./browser.mjs";
import { builder, byHand, chain, tells } from "./busy_project.mjs";

let chats, browser, page;
before(async () => {
  chats = await startChats();
  browser = await openBrowser(chats.server);
  page = await browser.administrator();
});
after(async () => {
  try {
    await browser?.close();
  } finally {
    await chats?.stop();
  }
});

test("from an answer to all its steps, what the model was sent, and the figures", async () => {
  const { models, owner, server } = chats;
  const { uid: agentUid } = await owner.post("/v1/agent/create", { name: "Lead" });
  const { uid: clerk } = await owner.post("/v1/agent/create", { name: "Clerk", parentAgentUid: agentUid });
  models.replies.push(
    { calls: [{ name: `agent_${clerk}`, args: { task: "Sort the letters." } }] },
    { calls: [{ name: "read", args: { path: "letters" } }] },
    { text: "All sorted." },
    { text: "The clerk has sorted them." },
  );
  const { session } = await say(owner, "Have my letters sorted.", { agentUid });

  await page.goto(`/#/agent?session=${session}`);
  await page.locator("footer a[href*=agent_trace]").click();
  await expectVisible(page.getByRole("heading", { name: "Have my letters sorted." }));
  const steps = page.getByRole("list", { name: "All steps" });
  await expectVisible(steps.getByRole("button", { name: /^read/ }));
  await steps.getByRole("button", { name: /^read/ }).click();
  await expectVisible(steps.getByText('"path": "letters"'));
  await steps
    .getByRole("button", { name: /^Model/ })
    .last()
    .click();
  await expectVisible(steps.locator("pre", { hasText: "The clerk has sorted them." }));
  await steps.locator("summary", { hasText: "tool" }).last().click();
  await expectVisible(steps.locator("pre", { hasText: "All sorted." }));
  await page.getByRole("button", { name: "Parts of Turn 1" }).first().click();
  await expectGone(steps.getByRole("button", { name: /^read/ }));

  await page.getByRole("button", { name: "Save as a file" }).click();
  await expectVisible(page.getByText(/agent_traces\/agent-trace-\d+\.json/));

  await page.goto("/#/agent_trace/figures");
  await expectVisible(page.getByRole("img", { name: /Clerk – calls: 1, failed: 0.*read – calls: 1, failed: 1/ }));
  await page.getByRole("link", { name: "Done" }).click();
  const row = page.getByRole("row", { name: /Have my letters sorted/ });
  await expectVisible(row);

  await row.getByRole("button").click();
  await pick(page.getByRole("menuitem", { name: "Delete" }));
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expectGone(row);
  assert.equal(query(server, "select count(*) from agent_trace_llm_call"), "0");
});

test("a run of a workflow leads to what its agents did", async () => {
  const { owner, server } = chats;
  const { save, run } = await builder(server);
  const uid = await run(await save("Post office", chain(byHand, tells("ok"))), "done");
  await say(owner, "Weigh the parcel");
  await say(owner, "Something else");
  while (query(server, "select count(*) from agent_trace where status='done'") !== "2") await pause(50);
  const trace = "source='workflow', session_id='', workflow_name='Post office'";
  query(server, `update agent_trace set ${trace}, execution_uid='${uid}' where prompt='Weigh the parcel'`);

  await page.goto(`/#/execution/${uid}`);
  await page.getByRole("link", { name: "What its agents did" }).click();
  await expectVisible(page.getByText("Weigh the parcel"));
  await page.goto("/#/execution_list");
  await rowAction(page, "Post office", "What its agents did");
  await expectVisible(page.getByText("Weigh the parcel"));
  await expectGone(page.getByText("Something else"));
  await page.locator(".el-tag__close").click();
  await expectVisible(page.getByText("Something else"));

  // What was said there outlasts the steps.
  const question = page.getByRole("dialog", { name: /Delete/ });
  for (const [row, stays] of [
    ["Weigh the parcel", question.getByRole("link", { name: "Post office" })],
    ["Something else", question.getByText("The conversation is kept.")],
  ]) {
    await rowAction(page, row, "Delete");
    await expectVisible(stays);
    if (row === "Weigh the parcel") assert.equal(await stays.getAttribute("href"), `#/execution/${uid}`);
    await question.getByRole("button", { name: "Cancel" }).click();
    await expectGone(question);
  }
});

test("a model's key that its provider refuses is saved, and the dialog says so", async () => {
  const { owner, models } = chats;
  await page.goto("/#/credential_list");
  await page.getByRole("button", { name: "New credential" }).first().click();
  const dialog = page.getByRole("dialog", { name: "New credential" });
  await choose(page, dialog.getByLabel("Kind"), "Language model");
  await dialog.getByLabel("Name").fill("Support");
  await choose(page, dialog.getByLabel("Provider"), /^DeepSeek$/);
  await dialog.locator("input[type=password]").fill("sk-wrong");
  const stored = async () =>
    (await owner.post("/v1/credential/list", { limit: 10 })).list.filter(({ name }) => name === "Support");
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog.getByText(/saved, but the provider refuses this key: .+/));
  assert.equal((await stored()).length, 1);
  await dialog.locator("input[type=password]").fill(models.keys.deepseek);
  await dialog.getByRole("button", { name: /Create|Save/ }).click();
  await expectGone(dialog);
  assert.equal((await stored()).length, 1);

  // Whoever leaves then has nothing to lose.
  await page.getByRole("button", { name: "Support", exact: true }).click();
  const opened = page.getByRole("dialog", { name: "Support" });
  await opened.locator("input[type=password]").fill("sk-wrong");
  await opened.getByRole("button", { name: "Save" }).click();
  await expectVisible(opened.getByText("This is saved"));
  await opened.getByRole("button", { name: "Cancel" }).click();
  await expectGone(opened);
});
