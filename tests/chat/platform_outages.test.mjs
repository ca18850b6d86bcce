// Telegram is away, overloaded or broken when the server has something to say to people.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey } from "../agents/chats.mjs";
import { administrator, password, query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { testMachine } from "../support/machine.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";

let telegram, models, machine, server, owner, key;
before(async () => {
  [telegram, models] = await Promise.all([playTelegram(), startModels()]);
  machine = testMachine();
  server = await startServer({ settings: `${telegram.settings}\n${models.settings}`, env: machine.env });
  owner = await administrator(server);
  key = await addKey(owner, models);
  for (const [username, telegramID] of Object.entries({ ida: "42", bob: "43" })) {
    const account = { username, telegramID, newPassword: password, passwordAgain: password };
    await owner.post("/v1/user/create_account", account);
  }
});
after(async () => {
  await server?.stop();
  telegram?.stop();
  models?.stop();
  machine?.remove();
});

// A bot of its own, with a workflow that begins with "/go". Resolves to { token, bot, workflow }.
let bots = 0;
async function offer(...apps) {
  const token = `${++bots}:outage`;
  const bot = telegram.addBot(token, { fail: [] });
  const parameters = { access_token: token, receive_message: "pull" };
  const cred = await owner.post("/v1/credential/create", { name: token, template: "telegram", parameters });
  const start = { cred, text_input_scope: "command", command: "/go", keyword_match: "exact" };
  const follow = apps.map((make) => make(cred));
  const document = { name: token, desc: "", engine: "standard", enabled: true };
  const { id, error } = await owner.post("/v1/workflow/create", {
    ...document,
    apps: [node("start", "telegram-bot-trigger", start, follow[0].instId), ...follow],
  });
  assert.equal(error, undefined);
  return { token, bot, workflow: id };
}
async function endOf(workflow) {
  let run;
  await until(async () => {
    [run] = (await owner.post("/v1/execution/list", { workflowId: workflow, limit: 9, offset: 0 })).list ?? [];
    return run && ["done", "error"].includes(run.status);
  }, "the run goes on");
  return { ...run, ...(await owner.post("/v1/execution/result", { uid: run.uid })) };
}

const away = Array(3).fill("break");
const ask = (cred) =>
  node(
    "ask",
    "approval",
    {
      ...{ title: "Chairs", attr: "All", members: ["ida", "bob"], channel: ["Telegram"], telegram_cred: cred },
      ...{ true: "yes", false: "yes", timeout_branch: "late", timeout: 60 },
    },
    "yes",
    "late",
  );
const say = (name, workflow_output) => () => node(name, "workflow-output", { workflow_output });

for (const [what, fail] of Object.entries({ "breaks the connection": away, "wants a longer pause": [[429, 31]] }))
  test(`who is to approve is asked later when Telegram ${what}`, async () => {
    const { token, bot, workflow } = await offer(ask, say("yes", "decided"), say("late", "late"));
    bot.fail.push(...fail);
    await telegram.write(token, "/go");
    const questions = [await telegram.answer(token), await telegram.answer(token)];
    assert.deepEqual(questions.map(({ chat_id }) => chat_id).sort(), ["42", "43"]);
    for (const question of questions) await telegram.press(token, question, "Approve", Number(question.chat_id));
    assert.equal((await endOf(workflow)).output, "decided");
    assert.equal(bot.sent.length, 0, "somebody is asked again");
  });

const agent = () => node("work", "quenrift-agent", { cred: key, input: "{{start.output.0.command}}" });

for (const [what, fail] of Object.entries({
  "breaks connections": away,
  "fails in the middle": [0, ...Array(4).fill(500)],
}))
  test(`an agent's answer arrives once Telegram recovers, when it ${what}`, async () => {
    const { token, bot, workflow } = await offer(agent);
    bot.fail.push(...fail);
    const first = "Water the plants. ".repeat(200).trim();
    models.replies.push({ text: `${first}\nThen rest. ${"z".repeat(1000)}` });
    await telegram.write(token, "/go");
    assert.equal((await telegram.answer(token)).text, first);
    assert.match((await telegram.answer(token)).text, /^Then rest/);
    assert.equal((await endOf(workflow)).status, "done");
    assert.equal(bot.sent.length, 0, "something is said again");
  });

// How the server ends, and at which attempt to send the answer.
for (const [end, attempt] of Object.entries({ end: 1, kill: 4 }))
  test(`an agent's answer that waits for Telegram outlasts a restart: ${end}`, async () => {
    const { token, bot, workflow } = await offer(agent);
    bot.fail = Array(99).fill("break");
    models.questions.length = 0;
    await telegram.write(token, "/go");
    await until(() => bot.fail.length === 99 - attempt, "the answer isn't sent");
    const begin = Date.now();
    await server[end]();
    const duration = Date.now() - begin;
    bot.fail = [];
    await server.start();
    assert.ok(duration < 3000, `the server ends after ${duration} ms`);
    assert.equal((await telegram.answer(token)).text, "You said: /go");
    const run = await endOf(workflow);
    assert.equal(run.status, "done");
    assert.equal(models.questions.length, 1);
    const { apps } = await owner.post("/v1/execution/get", { uid: run.uid });
    const [output] = apps.find(({ instId }) => instId === "work").runtime.output;
    assert.deepEqual([output.content, output.unsent], ["You said: /go", undefined]);
    assert.equal(bot.sent.length, 0, "something is said again");
  });

const write = (text) => () =>
  node("say", "send-telegram-bot-msg", {
    ...{ cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Markdown", text },
  });

for (const [what, fail] of Object.entries({
  "breaks connections": away,
  "fails in the middle": [0, ...Array(4).fill(500)],
}))
  test(`a node's long text arrives once, in pieces, when Telegram ${what}`, async () => {
    const pieces = ["1", "2", "3"].map((name) => name.repeat(3000));
    const { token, bot, workflow } = await offer(write(pieces.join("\n")));
    bot.fail.push(...fail);
    await telegram.write(token, "/go");
    for (const piece of pieces) assert.equal((await telegram.answer(token)).text, piece);
    assert.equal((await endOf(workflow)).status, "done");
    assert.equal(bot.sent.length, 0, "something is said again");
  });

test("a caption that is too long follows its file, which is sent once", async () => {
  await owner.post("/v1/file/update", { filename: "menu.txt", key: "menu.txt", content: "tea" });
  const caption = "Our *menu_ of today. ".repeat(60).trim();
  const file = { cred: -1, chatid_type: "Message", msg_type: "file", parse_mode: "Markdown", uri: "menu.txt", caption };
  const { token, bot, workflow } = await offer(() => node("say", "send-telegram-bot-msg", file));
  bot.fail.push(...Array(4).fill(500));
  await telegram.write(token, "/go");
  assert.equal((await telegram.answer(token)).method, "sendDocument");
  assert.equal((await telegram.answer(token)).text, caption);
  assert.equal((await endOf(workflow)).status, "done");
  assert.equal(bot.sent.length, 0, "something is said again");
});

const question = (more) => () => {
  const ask = write("Which size?")();
  return { ...ask, parameters: { ...ask.parameters, wait_for_reply: true, ...more }, connections: ["out"] };
};

test("who answers too late hears so once Telegram recovers", async () => {
  const late = question({ timeout: 1, timeout_reply: "Too late" });
  const { token, bot, workflow } = await offer(late, say("out", "{{say.output.0.isTimeout}}"));
  await telegram.write(token, "/go");
  assert.equal((await telegram.answer(token)).text, "Which size?");
  bot.fail.push(...away);
  assert.equal((await telegram.answer(token)).text, "Too late");
  assert.equal((await endOf(workflow)).output, "true");
  assert.equal(bot.sent.length, 0);
});

test("nobody answers a node's question that hasn't arrived", async () => {
  const { token, bot, workflow } = await offer(question(), say("out", "{{say.output.0.reply}}"));
  bot.fail.push(...away);
  await telegram.write(token, "/go");
  await until(() => !bot.fail.length, "nobody asks");
  await pause(200);
  await telegram.write(token, "Is anybody there?");
  assert.match((await telegram.answer(token)).text, /Invalid Command/);
  assert.equal((await telegram.answer(token)).text, "Which size?");
  await telegram.write(token, "small");
  assert.equal((await endOf(workflow)).output, "small");
  assert.equal(bot.sent.length, 0);
});

test("nobody who may have read a node's message hears that it has failed", async () => {
  const { token, bot, workflow } = await offer(write("Your order is booked"));
  bot.fail.push("silent");
  await telegram.write(token, "/go");
  assert.equal((await telegram.answer(token)).text, "Your order is booked");
  await pause(10_000);
  assert.equal((await endOf(workflow)).status, "error");
  await pause(500);
  assert.equal(bot.sent.length, 0);
});

test("people hear that an agent couldn't answer once Telegram recovers, also after a restart", async () => {
  const { token, bot, workflow } = await offer(agent);
  bot.fail = Array(99).fill("break");
  models.replies.push({ status: 400, error: "out of order" });
  await telegram.write(token, "/go");
  assert.equal((await endOf(workflow)).status, "error");
  await until(() => query(server, "select count(*) from late_notice") === "1", "the notice is given up");
  await server.kill();
  await server.start();
  const left = bot.fail.length;
  await until(() => bot.fail.length < left, "it isn't sent again");
  bot.fail = ["late"];
  assert.match((await telegram.answer(token)).text, /couldn’t answer/);
  await server.end(); // Telegram hasn't confirmed it yet
  await server.start();
  await until(() => query(server, "select count(*) from late_notice") === "0", "the notice stays");
  assert.equal(bot.sent.length, 0, "it is told again");
});

for (const [when, fail] of Object.entries({ "the answer": [], "its second piece": [0] }))
  test(`an agent's answer outlasts a kill while Telegram doesn't answer to ${when}`, async () => {
    const { token, bot, workflow } = await offer(agent);
    bot.fail.push(...fail, "hang");
    const pieces = ["1", "2", "3"].map((name) => name.repeat(3000));
    models.replies.push({ text: pieces.join("\n") });
    await telegram.write(token, "/go");
    await until(() => !bot.fail.length, "the answer isn't sent");
    await server.kill();
    await server.start();
    for (const piece of pieces) assert.equal((await telegram.answer(token)).text, piece);
    assert.equal((await endOf(workflow)).status, "done");
    assert.equal(bot.sent.length, 0, "something is said again");
  });

test("a run that is stopped while Telegram doesn't answer keeps what its agent has found out", async () => {
  const { token, bot, workflow } = await offer(agent);
  bot.fail.push("hang");
  await telegram.write(token, "/go");
  await until(() => !bot.fail.length, "the answer isn't sent");
  const [{ uid }] = (await owner.post("/v1/execution/list", { workflowId: workflow, limit: 9, offset: 0 })).list;
  await owner.post("/v1/execution/stop", { uid });
  const work = async () =>
    (await owner.post("/v1/execution/get", { uid })).apps.find(({ instId }) => instId === "work").runtime;
  await until(async () => (await work()).status === "stop", "the agent goes on");
  assert.equal((await work()).output[0].content, "You said: /go");
});

test("answers that wait come in the order of the questions, and need no model any more", async () => {
  const cred = await addKey(owner, models);
  const { token, bot } = await offer(() => node("work", "quenrift-agent", { ...agent().parameters, cred }));
  bot.fail.push(...away);
  models.questions.length = 0;
  await telegram.write(token, "/go 1");
  await until(() => !bot.fail.length, "the answer isn't sent");
  await telegram.write(token, "/go 2");
  await until(() => models.questions.length === 2, "the model isn't asked");
  await owner.post("/v1/credential/delete", { ids: [cred] });
  for (const text of ["/go 1", "/go 2"]) assert.equal((await telegram.answer(token)).text, `You said: ${text}`);
});

test("nobody answers an agent's question that hasn't arrived", async () => {
  const { token, bot, workflow } = await offer(agent);
  bot.fail.push(...away);
  models.replies.push({ calls: [{ name: "ask_followup_question", args: { question: "Which colour?" } }] });
  await telegram.write(token, "/go");
  const open = "select count(*) from llm_chat_history where msg_type='question' and content='Which colour?'";
  await until(() => !bot.fail.length && query(server, open) === "0", "the question counts as asked");
  await telegram.write(token, "Is anybody there?");
  assert.match((await telegram.answer(token)).text, /Invalid Command/);
  assert.equal((await telegram.answer(token)).text, "Which colour?");
  await endOf(workflow);
  await telegram.write(token, "Blue");
  assert.equal((await telegram.answer(token)).text, "You said: Blue");
});

test("somebody may answer an agent's question before Telegram has confirmed it", async () => {
  const { token, bot } = await offer(agent);
  bot.fail.push("late");
  models.replies.push({ calls: [{ name: "ask_followup_question", args: { question: "Which size?" } }] });
  await telegram.write(token, "/go");
  assert.equal((await telegram.answer(token)).text, "Which size?");
  await telegram.write(token, "Small");
  assert.equal((await telegram.answer(token)).text, "You said: Small");
});

test("a run fails whose answer Telegram refuses, and the agent doesn't work anew", async () => {
  const errorHandler = { operation: "retry", retryCount: 3, retryInterval: 0 };
  const { token, bot, workflow } = await offer(() => ({ ...agent(), errorHandler }));
  bot.blocked = ["42"];
  models.questions.length = 0;
  await telegram.write(token, "/go");
  const run = await endOf(workflow);
  assert.equal(run.status, "error");
  assert.match(JSON.stringify(run), /the answer can't be sent to the chat: Forbidden: bot was blocked/);
  assert.equal(models.questions.length, 1);
});

test("what an agent says while it works arrives whole, though Telegram breaks off its answer", async () => {
  const talking = () => {
    const { parameters, ...rest } = agent();
    return { ...rest, parameters: { ...parameters, builtin_tools: ["bash"], enable_per_round_output: true } };
  };
  const { token, bot, workflow } = await offer(talking);
  const pieces = ["1", "2"].map((name) => name.repeat(3000));
  const text = pieces.join("\n");
  models.replies.push({ text, calls: [{ name: "bash", args: { command: "true" } }] }, { text });
  bot.fail.push("cut");
  await telegram.write(token, "/go");
  for (const piece of pieces) assert.equal((await telegram.answer(token)).text, piece);
  assert.match((await telegram.answer(token)).text, /Execute Command/);
  assert.equal((await endOf(workflow)).status, "done");
  assert.equal(bot.sent.length, 0, "something is said again");
});

test("a pressed button counts at once, though Telegram has broken off its answer", async () => {
  const button_list = [{ name: "Small", key: "s", type: "appinst", value: "press" }];
  const press = () => node("press", "receive-inline-keyboard-event", {});
  const ask = (cred) => ({ ...question({ button_list })(cred), connections: ["press"] });
  const { token, bot, workflow } = await offer(ask, press);
  bot.fail.push("cut");
  await telegram.write(token, "/go");
  const asked = await telegram.answer(token);
  await pause(500);
  await telegram.press(token, asked, "Small");
  assert.equal((await endOf(workflow)).status, "done");
  assert.equal(bot.sent.length, 0, "it is asked again");
});

test("what Telegram takes without a whole answer comes once more, a minute later, and that's it", async () => {
  const told = telegram.addBot("9:alerts", { fail: [] });
  const alerts = { telegram_enabled: 1, telegram_bot_token: "9:alerts", telegram_chat_id: "42" };
  await owner.post("/v1/user/set_alert_setting", { ...alerts, event_execution_error: 1 });
  const long = ["1", "2"].map((name) => name.repeat(3000)).join("\n");
  const offers = {
    "an agent's answer": await offer(agent),
    "a node's message": await offer(write("Your order is booked")),
    "a long message": await offer(write(long)),
    "an agent's question": await offer(agent),
    "a node's question": await offer(question(), say("out", "{{say.output.0.reply}}")),
    "a notice": await offer(agent),
  };
  const bots = Object.entries(offers).map(([what, { bot }]) => [what, bot]);
  bots.push(["an alert", told]);
  for (const [, bot] of bots) bot.fail = Array(99).fill("cut");
  const counts = () => Object.fromEntries(bots.map(([what, { sent }]) => [what, sent.length]));
  const once = Object.fromEntries(bots.map(([what]) => [what, 1]));
  for (const [what, { token, bot }] of Object.entries(offers)) {
    if (what === "an agent's question")
      models.replies.push({ calls: [{ name: "ask_followup_question", args: { question: "Which colour?" } }] });
    if (what === "a notice") models.replies.push({ status: 400, error: "out of order" });
    await telegram.write(token, "/go");
    await until(() => bot.sent.length === 1, `${what} doesn't come`);
  }
  await until(() => told.sent.length === 1, "nobody is alerted");
  // Who has read a question may answer it.
  offers["an agent's question"].bot.fail = ["cut"];
  await telegram.write(offers["an agent's question"].token, "Blue");
  await telegram.write(offers["a node's question"].token, "small");
  assert.equal((await endOf(offers["a node's question"].workflow)).output, "small");

  const pass = async (seconds) => {
    await server.kill();
    machine.setClock(seconds);
    await server.start();
    await pause(3000);
  };
  await pass(0);
  assert.deepEqual(counts(), once);
  await pass(61);
  const twice = { ...Object.fromEntries(bots.map(([what]) => [what, 2])), "a node's question": 1 };
  assert.deepEqual(counts(), { ...twice, "a long message": 3, "an agent's question": 3 });
  assert.equal(offers["an agent's question"].bot.sent.at(-1).text, "You said: Blue");
  for (const seconds of [122, 900, 1800]) await pass(seconds);
  assert.deepEqual(counts(), { ...twice, "a long message": 4, "an agent's question": 3 });
  for (const [what, { workflow }] of Object.entries(offers))
    assert.equal((await endOf(workflow)).status, what === "a notice" ? "error" : "done", what);
  await owner.post("/v1/user/set_alert_setting", { ...alerts, telegram_enabled: 0 });
  await pass(0);
});
