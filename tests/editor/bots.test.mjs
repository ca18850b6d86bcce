// A newcomer makes a Telegram bot start a workflow, and sees how much people write to it.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { playWecom } from "../support/chat/wecom.mjs";
import { startServer } from "../support/server.mjs";
import { choose, expectGone, expectVisible, openBrowser, rowAction } from "./browser.mjs";
import { isSaved } from "./drawing.mjs";
import { addNext, field, insertValue, panel, press, runTest, setting } from "./panels.mjs";

const token = "4711:first-bot";
let telegram, wecom, server, browser;
before(async () => {
  [telegram, wecom] = await Promise.all([playTelegram(), playWecom()]);
  telegram.addBot(token);
  server = await startServer({ settings: `${telegram.settings}\n${wecom.settings}` });
  browser = await openBrowser(server);
});
after(async () => {
  await browser?.close();
  await server?.stop();
  telegram?.stop();
  wecom?.stop();
});

test("from an empty list to a command that people use", async () => {
  const page = await browser.administrator();
  await page.goto("/#/chatbot_list");
  await page.getByRole("button", { name: "Add a bot" }).click();
  const dialog = page.getByRole("dialog");
  await choose(page, dialog.getByLabel("Kind"), "Telegram");
  await dialog.getByLabel("Name").fill("Canteen");
  await dialog.getByLabel("Access token").fill("4711:wrong");
  await expectVisible(dialog.getByText("@BotFather"));
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog.getByText("Telegram doesn’t know this access token."));
  await dialog.getByLabel("Access token").fill(token);
  await dialog.getByLabel("Answer to /help and /start").fill("Write /order");
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(page.getByText("“Canteen” is ready"));

  await page.getByRole("link", { name: "Build a workflow" }).click();
  await page.getByRole("button", { name: "Message on Telegram" }).click();
  await choose(page, panel(page).getByRole("combobox", { name: "Bot", exact: true }), "Canteen");
  await field(page, "Command").fill("order");
  await expectVisible(setting(page, "command").getByText("Without a slash"));
  await field(page, "Command").fill("/list");
  await expectGone(setting(page, "command").getByText("Without a slash"));
  await page.keyboard.press("Control+S");
  await expectVisible(page.getByText("Every bot already knows these commands"));
  await field(page, "Command").fill("/order");
  const parameters = setting(page, "cmd_parameters");
  await press(parameters, "Add a parameter");
  await parameters.getByLabel("Name").fill("-n");
  await expectVisible(parameters.getByText("“-n” can’t be used as a name."));
  await parameters.getByLabel("Name").fill("n");
  await choose(page, parameters.getByLabel("Kind"), "Whole number");
  await parameters.getByLabel("If it is left out").fill("one");
  await expectVisible(parameters.getByText("“one” doesn’t fit"));
  await parameters.getByLabel("If it is left out").fill("1");
  await expectGone(parameters.getByText("doesn’t fit"));
  await addNext(page, "Output");
  // What is offered is there in a run, too.
  await insertValue(page, setting(page, "workflow_output"), /^username ada/);
  await runTest(page);
  await expectVisible(page.getByRole("region", { name: "Answer" }).getByText("ada", { exact: true }));
  await page.keyboard.press("Control+S");
  await isSaved(page);

  const caller = await administrator(server);
  const { list } = await caller.post("/v1/workflow/list", { limit: 1 });
  if (!list[0].enabled) await caller.post("/v1/workflow/enabled", { id: list[0].id });
  await telegram.write(token, "/order -n 2");
  let run;
  await until(async () => {
    const { list } = await caller.post("/v1/execution/list", { limit: 9 });
    // The editor's test is another run.
    run = (list ?? []).find(({ mode, status }) => mode === "trigger" && status === "done");
    return run;
  }, "no run");
  const { apps } = await caller.post("/v1/execution/get", { uid: run.uid });
  assert.deepEqual(apps[0].runtime.output[0].cmdParameters, { n: 2 });

  await page.goto("/#/chatbot_list");
  await expectVisible(page.getByRole("cell", { name: "/order" }));
  await page.locator("td.switch .el-switch").click();
  await expectVisible(page.locator("td.switch .el-switch:not(.is-checked)"));
  await rowAction(page, list[0].name, "Usage");
  await expectVisible(page.getByRole("img", { name: /^Messages(; [^;]+: 0){6}; [^;]+: 1$/ }));
  await page.goto("/#/workflow_list");
  await expectVisible(page.getByText("/order"));
});

test("a run's page says that receptionists serve the customer whom it was to answer", async () => {
  const owner = await administrator(server);
  const { id: corp_id, secret: corp_secret, agent: agent_id, token: word, aesKey: encoding_aes_key } = wecom.app;
  const parameters = { corp_id, corp_secret, agent_id, token: word, encoding_aes_key };
  const cred = await owner.post("/v1/credential/create", { name: "Office", template: "weixin-work", parameters });
  const open_kfid = wecom.addAccount("Office");
  const apps = [
    node("start", "weixin-kefu-trigger", { cred, open_kfid, msg_type: ["text"] }, "answer"),
    node("answer", "send-weixin-kefu-message", { msg_type: "text", text: "Hello" }),
  ];
  const document = { name: "Service", desc: "", engine: "standard", enabled: true, apps };
  const { id } = await owner.post("/v1/workflow/create", document);
  wecom.served.add("wm-ada");
  await wecom.write(server, open_kfid, "Is anybody there?");
  let run;
  await until(async () => {
    [run] = (await owner.post("/v1/execution/list", { workflowId: id, limit: 1, offset: 0 })).list ?? [];
    return run?.status === "done";
  }, "no run");
  const page = await browser.administrator();
  await page.goto(`/#/execution/${run.uid}`);
  await expectVisible(page.getByText("“answer” sent nothing: receptionists serve this customer at WeCom"));
});
