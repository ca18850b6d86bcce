// People write to Telegram bots.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startServer } from "../support/server.mjs";

const token = "4711:first-bot";
let telegram, server, owner, cred;
before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  server = await startServer({ settings: telegram.settings });
  owner = await administrator(server);
  const parameters = {
    access_token: token,
    receive_message: "pull",
    enable_builtin_cmd: true,
    help_cmd_tip: "<b>Write</b> /order",
    list_cmd_underline_tip: "That's all.",
  };
  cred = await owner.post("/v1/credential/create", { name: "Bot", template: "telegram", parameters });
});
after(async () => {
  await server?.stop();
  telegram?.stop();
});

async function offer(command, parameters = {}, ...apps) {
  const start = { cred, text_input_scope: "command", command, keyword_match: "exact", ...parameters };
  const document = { name: `Workflow of ${command}`, desc: "", engine: "standard", enabled: true };
  const first = node("start", "telegram-bot-trigger", start, ...apps.slice(0, 1).map(({ instId }) => instId));
  const { id, error } = await owner.post("/v1/workflow/create", { ...document, apps: [first, ...apps] });
  assert.equal(error, undefined);
  return id;
}
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 20, offset: 0 })).list ?? [];

test("a command starts its workflow once, with its parameters", async () => {
  const parameters = [{ type: "Integer", short: "n", description: "How many", default_value: "1" }];
  const id = await offer("/order", { command_desc: "Orders <lunch>", cmd_parameters: parameters });
  await telegram.write(token, "/order@test_bot -n 2");
  let runs;
  await until(async () => (runs = await runsOf(id)).length === 1, "no run");
  const { apps } = await owner.post("/v1/execution/get", { uid: runs[0].uid });
  assert.deepEqual(apps[0].runtime.output?.[0].cmdParameters, { n: 2 });

  await telegram.write(token, "/help");
  assert.equal((await telegram.answer(token)).text, "<b>Write</b> /order");
  await telegram.write(token, "/man /order");
  assert.match((await telegram.answer(token)).text, /Orders &lt;lunch&gt;\n\n {4}-n {2}&lt;Integer&gt; {2}How many/);
});
