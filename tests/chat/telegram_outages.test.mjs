// The server's database goes away while people write to Telegram bots and press buttons.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, password } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { mysqlSettings, startDatabase } from "../support/databases.mjs";
import { startRelay } from "../support/relay.mjs";
import { startServer } from "../support/server.mjs";

let telegram, database, relay, server, owner;
before(async () => {
  telegram = await playTelegram();
  database = await startDatabase("mariadb");
  relay = await startRelay(database.account);
  const settings = mysqlSettings({ ...database.account, port: relay.port });
  server = await startServer({ settings: `${settings}\n${telegram.settings}` });
  owner = await administrator(server);
  const account = { username: "ida", telegramID: "42", newPassword: password, passwordAgain: password };
  await owner.post("/v1/user/create_account", account);
});
after(async () => {
  await server?.stop();
  relay?.stop();
  await database?.stop();
  telegram?.stop();
});

const sentWith = (bot, column) => bot.sent.find((each) => each.reply_markup?.inline_keyboard[0][column]);

for (const receive_message of ["pull", "callback"])
  test(`nothing is lost, and nothing counts twice: ${receive_message}`, async () => {
    const token = `4711:${receive_message}`;
    const bot = telegram.addBot(token);
    const parameters = { access_token: token, receive_message };
    const credential = { name: receive_message, template: "telegram", parameters };
    const cred = await owner.post("/v1/credential/create", credential);
    const ways = { true: "yes", false: "no", timeout_branch: "no" };
    const question = { title: "Chairs", attr: "Any", members: ["ida"], channel: ["Telegram"], telegram_cred: cred };
    const apps = [
      node("start", "telegram-bot-trigger", { cred, text_input_scope: "command", command: "/buy" }, "ask"),
      node("ask", "approval", { ...question, ...ways }, "yes", "no"),
      node("yes", "workflow-output", { workflow_output: "approved" }),
      node("no", "workflow-output", { workflow_output: "rejected" }),
    ];
    const document = { name: receive_message, desc: "", engine: "standard", enabled: true, apps };
    const { id } = await owner.post("/v1/workflow/create", document);

    relay.down();
    const written = telegram.write(token, "/buy");
    await pause(500);
    relay.up();
    await written;
    await until(() => sentWith(bot, 0), "nobody is asked");

    // The vote is stored, but the server learns of it only when Telegram delivers the press again.
    const lost = relay.loseCommitAnswer("update `approval_operation`");
    const pressed = telegram.press(token, sentWith(bot, 0), "Approve");
    await lost;
    await pressed;
    let runs;
    await until(async () => {
      runs = (await owner.post("/v1/execution/list", { workflowId: id, limit: 9, offset: 0 })).list;
      return runs?.[0]?.status === "done";
    }, "the run goes on");
    assert.equal(runs.length, 1);
    assert.equal((await owner.post("/v1/execution/result", { uid: runs[0].uid })).output, "approved");
    await until(() => !sentWith(bot, 0), "the buttons stay");
    assert.equal(bot.sent.length, 1);
    assert.ok(!server.output.includes(token));
  });
