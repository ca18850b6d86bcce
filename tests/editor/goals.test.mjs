// A person gives the Goal agent something to reach, and watches how far it is.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { callTools, startChats } from "../agents/chats.mjs";
import { playTeam } from "../agents/goal_team.mjs";
import { choose, expectVisible, openBrowser } from "./browser.mjs";

let models, server, owner, stop, browser;
before(async () => {
  ({ models, server, owner, stop } = await startChats());
  browser = await openBrowser(server);
});
after(async () => {
  await browser?.close();
  await stop?.();
});

test("the graph of a goal grows beside the conversation", async () => {
  const { list } = await owner.get("/v1/agent/list?includeSubAgents=1");
  const cards = Object.fromEntries(list.map((card) => [card.name, card]));
  const space = (await owner.get("/v1/agent/env")).fileStoragePath;
  playTeam(models, space, cards);
  // The steps are handed out once the person has seen them.
  let handOut;
  const seen = new Promise((resolve) => (handOut = resolve));
  const play = models.answer;
  models.answer = async (question) => {
    const reply = play(question);
    if (reply.calls?.length > 1) await seen;
    return reply;
  };

  const page = await browser.administrator({ viewport: { width: 1600, height: 900 } });
  await page.goto("/#/agent");
  await choose(page, page.getByRole("combobox", { name: "Agent" }), "Goal");
  const composer = page.getByRole("textbox", { name: "Write a message" });
  await composer.fill("How long is letters.txt, and how does it end?");
  await composer.press("Enter");
  await expectVisible(page.getByText("Shall I begin?"));
  await composer.fill("Yes");
  await composer.press("Enter");

  const goal = page.getByRole("region", { name: "Goal", exact: true });
  await expectVisible(goal.getByRole("button", { name: "Count the lines To do" }));
  handOut();
  await expectVisible(page.getByText("It has 3 lines and ends in c."));
  await expectVisible(goal.getByLabel("Proven", { exact: true }));
  await goal.getByRole("button", { name: "3 lines Count the lines" }).click();
  await expectVisible(goal.getByText("It's what wc and tail say."));
  assert.equal(await goal.getByRole("button").count(), 3);

  await page.setViewportSize({ width: 390, height: 800 });
  await page.getByRole("button", { name: "Goal", exact: true }).click();
  const drawer = page.getByRole("dialog", { name: "Goal" });
  await expectVisible(drawer.getByRole("button", { name: "3 lines Count the lines" }));
});

test("a goal's file that an agent has spoilt by hand shows what can be read", async () => {
  const dir = "goal/0123456789abcdef";
  const path =
    "facts: [1, null, {id: fact_origin, title: x, content: It began}]\nsteps: [{id: s, from: 5}]\ngoals: no\n";
  const command = `mkdir -p ${dir} && echo '{}' > ${dir}/task.json && echo '${path}' > ${dir}/path.yaml && echo $PWD/${dir}`;
  const { session } = await callTools(models, owner, [["bash", { command }]]);
  const page = await browser.administrator({ viewport: { width: 1600, height: 900 } });
  await page.goto(`/#/agent?session=${session}`);
  const goal = page.getByRole("region", { name: "Goal", exact: true });
  await expectVisible(goal.getByRole("button", { name: "It began" }));
});
