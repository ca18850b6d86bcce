// Operators look after their bots: which commands these know, and how much people write to them.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "./people.mjs";
import { node, until } from "./trials.mjs";

const token = "4711:first-bot";
let telegram, server, owner;
before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  server = await startServer({ settings: telegram.settings });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  telegram?.stop();
});

const listed = async (platform, body = {}, who = owner) => (await who.post(`/v1/chatbot/${platform}`, body)).list;
const figures = (what, body = {}, who = owner) => who.post(`/v1/chatbot/${what}`, body);

async function offer(name, parameters) {
  const start = node("start", "telegram-bot-trigger", { keyword_match: "exact", cred: -1, ...parameters });
  const answer = await owner.post("/v1/workflow/create", {
    name,
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [start],
  });
  assert.equal(answer.error, undefined);
  return answer.id;
}

test("a project without bots has empty lists and figures", async () => {
  const days = { dates: [], counts: [], chatbotId: 0, name: "" };
  assert.deepEqual(await owner.post("/v1/chatbot/telegram"), { total: 0, list: [] });
  assert.deepEqual(await owner.post("/v1/chatbot/tags"), []);
  assert.deepEqual(await owner.get("/v1/chatbot/list"), { list: [] });
  assert.deepEqual(await figures("daily_new_users"), days);
  assert.deepEqual(await figures("daily_received_msg"), { ...days, totalReceived: 0 });
  const overview = { totalUser: 0, activeUser: 0, newUser: 0, avgDailyActiveUser: 0 };
  assert.deepEqual(await figures("bot_user_overview"), overview);
  assert.deepEqual(await figures("delete"), { successNum: 1, failedNum: 0 });
});

test("commands are listed, counted, switched and deleted with their workflows", async () => {
  const parameters = { access_token: token, receive_message: "pull", enable_builtin_cmd: true };
  await owner.post("/v1/credential/create", { name: "Bot", template: "telegram", default: true, parameters });
  const order = await offer("Take orders", { text_input_scope: "command", command: "/order", command_desc: "Lunch" });
  const any = await offer("Answer", { text_input_scope: "any" });

  const [newest, oldest] = await listed("telegram");
  assert.deepEqual([newest.workflowId, newest.keyword], [any, "/"]);
  const { id, createAt, UpdateAt, ...rest } = oldest;
  const facts = { name: "Take orders", keyword: "/order", keywordMatch: "exact", msgType: "text", enabled: true };
  assert.deepEqual(rest, { workflowId: order, targets: "[]", bot: "telegram", ...facts });
  assert.ok(Date.parse(createAt) && Date.parse(UpdateAt));
  assert.deepEqual(await listed("dingtalk"), []);
  assert.equal((await listed("dingtalk", { keyword: "lunch" })).length, 1, "a search covers all platforms");
  const rows = (await owner.post("/v1/workflow/list", { limit: 20 })).list;
  assert.deepEqual(Object.fromEntries(rows.map((row) => [row.id, row.triggerToken])), {
    [order]: "/order",
    [any]: "/",
  });

  for (const person of [42, 42, 43]) await telegram.write(token, { text: "/order", from: { id: person } });
  await until(async () => (await figures("daily_received_msg", { chatbotId: id })).totalReceived === 3, "no messages");
  for (const [what, today] of [
    ["daily_new_users", 2],
    ["daily_active_users", 2],
    ["daily_received_msg", 3],
  ]) {
    const { dates, counts, name } = await figures(what, { chatbotId: id });
    assert.deepEqual([dates.length, counts.length, counts.at(-1), name], [8, 8, today, "Take orders"], what);
  }
  const overview = { totalUser: 2, activeUser: 2, newUser: 2, avgDailyActiveUser: 0 };
  assert.deepEqual(await figures("bot_user_overview", { chatbotId: id, dateRange: "30" }), overview);
  const old = { dateRange: "x", startAt: "2020-03-01", endAt: "2020-03-03" };
  assert.deepEqual((await figures("daily_active_users", old)).counts, [0, 0, 0]);
  const tooLong = await figures("bot_user_overview", { ...old, startAt: "0001-01-01" });
  assert.equal(tooLong.error.code, "requestError.invalidParams");

  assert.deepEqual(await figures("enabled", { workflowId: order, enabled: false }), {});
  assert.equal((await owner.post("/v1/workflow/get", { id: order })).enabled, false);
  assert.deepEqual(
    (await owner.get("/v1/chatbot/list")).list.map(({ label }) => label),
    ["Answer", "Take orders"],
  );

  const stranger = await colleague(server, owner, "stranger");
  assert.deepEqual(await listed("telegram", {}, stranger), []);
  assert.equal((await figures("bot_user_overview", { chatbotId: id }, stranger)).totalUser, 0);
  for (const what of ["enabled", "delete"]) assert.ok((await figures(what, { workflowId: order }, stranger)).error);

  const { id: other } = await owner.post("/v1/workflow/create", {
    name: "No bot",
    desc: "",
    engine: "standard",
    apps: [node("start", "start-trigger")],
  });
  assert.equal((await figures("delete", { workflowId: other })).error.code, "internalError");
  assert.deepEqual(await figures("delete", { workflowId: order }), { successNum: 1, failedNum: 0 });
  const left = (await owner.post("/v1/workflow/list", { limit: 20 })).list.map(({ name }) => name);
  assert.deepEqual(left.sort(), ["Answer", "No bot"]);
  assert.equal((await listed("telegram")).length, 1);
});
