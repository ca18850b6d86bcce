// People write to Telegram bots.
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, colleague, password, person, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startServer } from "../support/server.mjs";

const token = "4711:first-bot";
let telegram, server, owner, cred;
const addBot = async (caller, name, parameters) =>
  caller.post("/v1/credential/create", { name, template: "telegram", parameters });
before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  server = await startServer({ settings: telegram.settings });
  owner = await administrator(server);
  for (const [username, telegramID] of Object.entries({ ida: "42", bob: "43" }))
    await owner.post("/v1/user/create_account", {
      username,
      telegramID,
      newPassword: password,
      passwordAgain: password,
    });
  cred = await addBot(owner, "Bot", {
    access_token: token,
    receive_message: "pull",
    enable_builtin_cmd: true,
    help_cmd_tip: "<b>Write</b> /order",
    list_cmd_underline_tip: "That's all.",
  });
});
after(async () => {
  await server?.stop();
  telegram?.stop();
});

async function offer(command, parameters = {}, apps = [], caller = owner) {
  const start = { cred, text_input_scope: "command", command, keyword_match: "exact", ...parameters };
  const document = { name: `Workflow of ${command}`, desc: "", engine: "standard", enabled: true };
  const first = node("start", "telegram-bot-trigger", start, ...apps.slice(0, 1).map(({ instId }) => instId));
  const { id, error } = await caller.post("/v1/workflow/create", { ...document, apps: [first, ...apps] });
  assert.equal(error, undefined);
  return id;
}
const runsOf = async (workflowId, caller = owner) =>
  (await caller.post("/v1/execution/list", { workflowId, limit: 20, offset: 0 })).list ?? [];
async function firstRunOf(workflowId, caller) {
  let runs;
  await until(async () => (runs = await runsOf(workflowId, caller)).length > 0, "no run");
  assert.equal(runs.length, 1);
  return runs[0];
}
const endOf = async ({ uid }) => (await endOfRun(owner, uid)).output;

// What somebody is asked by the bot, and what follows on the answer.
const approval = (members, more) => [
  node(
    "ask",
    "approval",
    {
      ...{ title: "<b>Laptop</b>", content: "For Ida & Bob", attr: "Any", members, timeout: 0 },
      ...{ channel: ["Telegram"], telegram_cred: cred, true: "yes", false: "no", timeout_branch: "late", ...more },
    },
    ...["yes", "no", "late"],
  ),
  node("yes", "workflow-output", { workflow_output: "approved" }),
  node("no", "workflow-output", { workflow_output: "rejected" }),
  node("late", "workflow-output", { workflow_output: "late" }),
];

test("a command starts its workflow once, with its parameters", async () => {
  const parameters = [
    { type: "Integer", short: "n", description: "How many", default_value: "1" },
    { type: "String", short: "s", description: "With", default_value: "" },
  ];
  const id = await offer("/order", { command_desc: "Orders <lunch>", cmd_parameters: parameters });
  await telegram.write(token, '/order@test_bot -n 2 -s "green tea"');
  const run = await firstRunOf(id);
  await endOf(run);
  const { apps } = await owner.post("/v1/execution/get", { uid: run.uid });
  assert.deepEqual(apps[0].runtime.output?.[0].cmdParameters, { n: 2, s: "green tea" });
  await telegram.write(token, "/order -n 2 --help");
  assert.match((await telegram.answer(token)).text, /-n {2}&lt;Integer&gt; {2}How many\n/);
  assert.equal((await runsOf(id)).length, 1);

  // It may be what is written beside a picture, which comes along.
  telegram.files.p = Buffer.from("a picture");
  await telegram.write(token, { photo: [{ file_id: "p" }], caption: "/order -n 3" });
  await until(async () => (await runsOf(id)).length === 2, "no run");
  const { uid } = (await runsOf(id))[0];
  await endOf({ uid });
  const [output] = (await owner.post("/v1/execution/get", { uid })).apps[0].runtime.output;
  assert.deepEqual([output.cmdParameters.n, output.files.length], [3, 1]);

  await telegram.write(token, "/help");
  assert.equal((await telegram.answer(token)).text, "<b>Write</b> /order");
  await telegram.write(token, "/man /order");
  assert.match((await telegram.answer(token)).text, /Orders &lt;lunch&gt;\n\n {4}-n {2}&lt;Integer&gt; {2}How many/);

  const menu = () => telegram.bots[token].commands.map(({ command }) => command).join(" ");
  await until(() => menu() === "start list man skills end_session order", "the menu lacks the command");
  await offer("/Übersicht");
  await owner.post("/v1/workflow/delete", { ids: [id] });
  await until(() => menu() === "start list man skills end_session", "the menu keeps the command");
});

test("all who write while the server is down are answered, also by a bot to which nobody has written before", async () => {
  const fresh = "4712:fresh-bot";
  telegram.addBot(fresh);
  await addBot(owner, "Fresh", { access_token: fresh, enable_builtin_cmd: true, help_cmd_tip: "Welcome" });
  const id = createHash("md5").update(fresh).digest("hex");
  await until(() => query(server, `select id from telegram_position where bot_id='${id}'`), "nobody asks for messages");
  await server.kill();
  const written = [1, 2, 3].map((id) => telegram.write(fresh, { text: "/help", from: { id } }));
  await server.start();
  await Promise.all(written);
  const receivers = [];
  while (receivers.length < 3) receivers.push((await telegram.answer(fresh)).chat_id);
  assert.deepEqual(receivers.sort(), ["1", "2", "3"]);
});

test("after a quiet week, Telegram counts its messages anew", async () => {
  await telegram.deliver(token, { ...telegram.update({ text: "/help" }), update_id: 7 });
  assert.match((await telegram.answer(token)).text, /Write/);
});

test("in a group, the answer goes to whoever may not or can't do something", async () => {
  const secret = await offer("/secret", { targets: ["bob"] });
  const chat = { id: -100, type: "group" };
  const { message } = await telegram.write(token, { text: "/secret", chat });
  const refusal = await telegram.answer(token);
  assert.match(refusal.text, /No Permission/);
  assert.deepEqual([refusal.chat_id, refusal.reply_to_message_id], ["-100", message.message_id]);
  await telegram.write(token, { text: "/list", chat });
  assert.equal((await telegram.answer(token)).chat_id, "42");
  await offer("/hidden", { targets: "bob" });
  await telegram.write(token, "/hidden");
  assert.match((await telegram.answer(token)).text, /No Permission/);

  // Whose account is switched off may use nothing any more.
  const bob = (await owner.post("/v1/user/list", { keyword: "bob" })).list[0];
  const from = { id: 43, first_name: "Bob", username: "bob" };
  await owner.post("/v1/user/enabled", { id: bob.id });
  await telegram.write(token, { text: "/secret", from });
  assert.match((await telegram.answer(token)).text, /No Permission/);
  await owner.post("/v1/user/enabled", { id: bob.id });

  // Nor may a former member, until he joins again.
  const { defaultProjectUuid: uuid } = await owner.post("/v1/user/info");
  const account = person(server, { Project: "0" });
  await account.signIn("bob");
  const join = async () =>
    account.get(new URL((await owner.post("/v1/project/createInviteUrl", { uuid })).url).pathname);
  await join();
  await owner.post("/v1/project/delete_member", { uuid, member: "bob" });
  await telegram.write(token, { text: "/secret", from });
  assert.match((await telegram.answer(token)).text, /No Permission/);
  assert.equal((await runsOf(secret)).length, 0);
  await join();
  await telegram.write(token, { text: "/secret", from });
  await firstRunOf(secret);
});

test("in a group, a command for another bot counts for nobody else, and who can't be told in private is told there", async () => {
  const chat = { id: -100, type: "group" };
  const bot = telegram.bots[token];
  for (const text of ["/list@other_bot", "/help@Test_Bot"]) await telegram.write(token, { text, chat });
  assert.match((await telegram.answer(token)).text, /Write/);
  bot.blocked = ["42"];
  const { message } = await telegram.write(token, { text: "/help@test_bot", chat });
  const { chat_id, text, reply_to_message_id } = await telegram.answer(token);
  bot.blocked = [];
  assert.deepEqual([chat_id, text, reply_to_message_id], ["-100", "<b>Write</b> /order", message.message_id]);
  assert.deepEqual(bot.sent, []);
});

test("who opens the chat with a bot that has no text of its own reads its commands", async () => {
  const plain = "4718:plain-bot";
  telegram.addBot(plain);
  const id = await addBot(owner, "Plain", { access_token: plain, receive_message: "pull", enable_builtin_cmd: true });
  await offer("/soup", { cred: id });
  for (const word of ["/start", "/help"]) {
    await telegram.write(plain, word);
    assert.match((await telegram.answer(plain)).text, / - \/soup/);
  }
});

test("whoever writes to a bot is never left in silence", async () => {
  const cases = {
    // Without any command, one can only write to it.
    greeting: [{ enable_builtin_cmd: true }, undefined, { "/start": /^👋Hello/, "/help": /^👋Hello/ }],
    off: [{}, "/tea", { "/start": /^👋Hello/, "/list": /Invalid Command/, Hi: /Invalid Command/ }],
    on: [{ enable_builtin_cmd: true }, "/tea", { Hi: / - \/tea/, "/milk": /Invalid Command/ }],
  };
  for (const [name, [help, command, messages]] of Object.entries(cases)) {
    const bot = `${name.length}:${name}`;
    telegram.addBot(bot);
    const id = await addBot(owner, name, { access_token: bot, receive_message: "pull", ...help });
    if (command) await offer(command, { cred: id });
    for (const [text, expected] of Object.entries(messages)) {
      await telegram.write(bot, text);
      assert.match((await telegram.answer(bot)).text, expected, `${name}: ${text}`);
    }
    // An album has one answer. In a group, others may be meant.
    const chat = { id: -100, type: "group" };
    const photo = { photo: [{ file_id: "p" }], caption: "/these", media_group_id: "1" };
    await telegram.write(bot, photo);
    await telegram.write(bot, { ...photo, caption: undefined });
    assert.match((await telegram.answer(bot)).text, /Invalid Command/);
    await telegram.write(bot, { text: "Who has time?", chat });
    const reply_to_message = { from: { id: name.length } };
    await telegram.write(bot, { text: "/milk", chat, reply_to_message });
    assert.match((await telegram.answer(bot)).text, /Invalid Command/);
    assert.deepEqual(telegram.bots[bot].sent, []);
  }
});

test("each project's bot starts that project's workflow, and a deleted one nothing", async () => {
  const other = "4712:second-bot";
  telegram.addBot(other);
  const { uuid } = await owner.post("/v1/project/create", { name: "Side" });
  const side = person(server, { Project: uuid });
  await side.signIn("quenrift", server.password);
  const second = await addBot(side, "Second", { access_token: other, receive_message: "pull" });
  const here = await offer("/both");
  const there = await offer("/both", { cred: second }, [], side);
  await telegram.write(other, "/both");
  await firstRunOf(there, side);
  assert.equal((await runsOf(here)).length, 0);

  const drop = () => side.post("/v1/credential/delete", { ids: [second] });
  assert.match((await drop()).error.message, /used by chatbots:\[Workflow of \/both\]/);
  await side.post("/v1/workflow/delete", { ids: [there] });
  assert.equal((await drop()).error, undefined);
  await until(() => !telegram.bots[other].polled, "the bot is still listened to");
});

test("people approve by buttons, each once", async () => {
  const id = await offer("/buy", {}, approval(["ida", "bob"], { attr: "All", yes: "Buy <it>" }));
  telegram.bots[token].blocked = ["43"];
  telegram.fail.push(429);
  await telegram.write(token, "/buy");
  const question = await telegram.answer(token);
  assert.equal(question.text, "<b>Laptop</b>\n\nFor Ida & Bob");
  assert.deepEqual(
    question.reply_markup.inline_keyboard[0].map(({ text }) => text),
    ["Buy <it>", "Reject"],
  );

  const toasts = telegram.bots[token].toasts;
  await telegram.press(token, question, "Buy <it>", 44);
  await until(() => toasts.length === 1, "no answer");
  assert.match(toasts.pop(), /No Permission/);

  // A stranger's bot shows the same button under other words.
  const lure = "4715:lure";
  telegram.addBot(lure);
  const { uuid } = await owner.post("/v1/project/create", { name: "Strange" });
  const stranger = person(server, { Project: uuid });
  await stranger.signIn("quenrift", server.password);
  await addBot(stranger, "Lure", { access_token: lure });
  await telegram.press(lure, question, "Buy <it>");
  await until(() => telegram.bots[lure].toasts.length === 1, "no answer");
  assert.match(telegram.bots[lure].toasts.pop(), /No Permission/);

  const old = { ...question };
  await telegram.press(token, question, "Buy <it>");
  await until(() => !question.reply_markup, "the buttons stay");
  assert.match(question.text, /\n\nBuy (&lt;it&gt;|<it>)$/);

  await telegram.press(token, old, "Reject");
  assert.match((await telegram.answer(token)).text, /^You has submitted at [\d-]+ [\d:]+ \(UTC.*\) with \[yes\]$/);

  // Who has blocked the bot votes in the browser.
  const bob = person(server, { Project: "0" });
  await bob.signIn("bob");
  const [task] = (await bob.post("/v1/approval/list", { status: "todo" })).list;
  await bob.post("/v1/approval/submit", { ids: [task.id], status: 1 });
  assert.equal(await endOf(await firstRunOf(id)), "approved");
  telegram.bots[token].blocked = [];
});

test("a question says who has begun its run by hand", async () => {
  const apps = [node("start", "start-trigger", {}, "ask"), ...approval(["ida"], { content: "For Ida" })];
  const document = { name: "<Order>", desc: "", engine: "standard", enabled: true, apps };
  const { id } = await owner.post("/v1/workflow/create", document);
  await owner.post("/v1/workflow/run", { id });
  const question = await telegram.answer(token);
  assert.match(question.text, /\n\nquenrift asks you, through the workflow “&lt;Order&gt;”\.$/);
  await telegram.press(token, question, "Approve");
  await until(() => !question.reply_markup, "the buttons stay");
});

test("a bot whose project nobody can change any more says so when it asks", async () => {
  const cem = await colleague(server, owner, "cem");
  const own = "4716:cem";
  telegram.addBot(own);
  const credential = await addBot(cem, "Cem", { access_token: own, receive_message: "pull" });
  await offer("/pay", { cred: credential }, approval(["ida"], { telegram_cred: credential }), cem);
  const ida = person(server, { Project: "0" });
  await ida.signIn("ida");
  const { url } = await cem.post("/v1/project/createInviteUrl", { uuid: cem.project });
  await ida.get(new URL(url).pathname);
  const [{ id }] = (await owner.post("/v1/user/list", { keyword: "cem" })).list;
  await owner.post("/v1/user/enabled", { id, enabled: false });
  await telegram.write(own, "/pay");
  const question = await telegram.answer(own);
  assert.match(question.text, /\n\nThis comes from a project of cem, whose account is disabled\.$/);
  await telegram.press(own, question, "Approve");
  await until(() => !question.reply_markup, "the buttons stay");
});

test("a customer's words stay words in a question, and hide nothing that comes after them", async () => {
  const text = "{{start.output.0.message.text}}";
  const more = { title: "<b>Refund?</b>", content: `${text}\nAmount: 50,000`, timeout: 3600 };
  const id = await offer("/refund", {}, approval(["ida"], more));
  await telegram.write(token, `/refund <a href="https://evil.example">receipt</a>${" please".repeat(800)}`);
  const question = await telegram.answer(token);
  assert.match(
    question.text,
    /^<b>Refund\?<\/b>\n\n\/refund &lt;a href="https:\/\/evil.example"&gt;receipt&lt;\/a&gt; please/,
  );
  assert.match(
    question.text,
    / …\nAmount: 50,000\n\nThis is shortened\. .*\/#\/approval_list\n\nPlease answer before 20/,
  );
  const old = { ...question };
  await telegram.press(token, question, "Approve");
  await until(() => !question.reply_markup, "the buttons stay");
  assert.match(question.text, /Amount: 50,000.*Approve$/s);
  assert.equal(await endOf(await firstRunOf(id)), "approved");

  // As after an older backup was restored.
  query(server, "delete from approval_operation where name='<b>Refund?</b>'");
  await telegram.press(token, old, "Approve");
  const { toasts } = telegram.bots[token];
  await until(() => toasts.includes("This question no longer exists."), "no answer");
});

test("a question outlives a killed server", async () => {
  const id = await offer("/late", {}, approval(["ida", "bob"]));
  telegram.fail.push(500);
  await telegram.write(token, "/late");
  await until(() => !telegram.fail.length, "the bot doesn't ask");
  await server.kill();
  assert.equal(telegram.bots[token].sent.length, 0);
  await server.start();
  await owner.signIn("quenrift", server.password);
  const [first, second] = [await telegram.answer(token), await telegram.answer(token)];
  assert.deepEqual([first.chat_id, second.chat_id], ["42", "43"]);
  await telegram.press(token, first, "Reject");
  assert.equal(await endOf(await firstRunOf(id)), "rejected");
  await telegram.press(token, second, "Approve", 43);
  await until(() => telegram.bots[token].toasts.includes("Approval is finished"), "no answer");
});

test("Telegram calls the server for a bot that wants it", async () => {
  const called = "4713:third-bot";
  const bot = telegram.addBot(called);
  const parameters = { access_token: called, receive_message: "callback" };
  telegram.refusesWebhooks = true;
  const refused = await addBot(owner, "Third", parameters);
  assert.match(refused.error.message, /^Webhook:\S+\/v1\/webhook\/telegram\/Error:Bad Request: bad webhook/);
  telegram.refusesWebhooks = false;
  const { list } = await owner.post("/v1/credential/list", { templates: ["telegram"] });
  const { id: third } = list.find(({ name }) => name === "Third");
  const change = { id: third, name: "Third", template: "telegram" };
  assert.equal((await owner.post("/v1/credential/modify", { ...change, parameters })).error, undefined);
  // Another project has the same bot, and would ask for the messages.
  const other = await colleague(server, owner, "carl");
  await addBot(other, "Same", { access_token: called, receive_message: "pull" });

  const id = await offer("/call", { cred: third });
  const update = await telegram.write(called, "/call");
  await telegram.deliver(called, update);
  await firstRunOf(id);
  await telegram.write(called, "/nothing");
  assert.match((await telegram.answer(called)).text, /Invalid Command/);

  assert.ok(!telegram.refusals.some((each) => each.includes("webhook is active")));

  bot.webhook.secret = "wrong";
  await telegram.write(called, "/call");
  await pause(100);
  assert.equal((await runsOf(id)).length, 1);
  assert.doesNotMatch(server.output, /third-bot/);

  // What Telegram couldn't deliver until then counts, too.
  bot.webhook.url = "http://127.0.0.1:1/";
  const undelivered = [telegram.write(called, "/call"), telegram.write(called, "/call")];
  await owner.post("/v1/credential/modify", { ...change, parameters: { ...parameters, receive_message: "pull" } });
  await until(() => !bot.webhook, "the webhook stays");
  await Promise.all(undelivered);
  await until(async () => (await runsOf(id)).length === 3, "the bot isn't asked");
});

test("a reply is taken also when the bot's token is renewed before it", async () => {
  const [old, renewed] = ["4717:old-token", "4717:new-token"];
  telegram.addBot(old);
  const credential = { name: "Renewed", template: "telegram" };
  const parameters = { access_token: old, receive_message: "pull" };
  const id = await owner.post("/v1/credential/create", { ...credential, parameters });
  const message = { cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Markdown", text: "Which size?" };
  const workflow = await offer("/size", { cred: id }, [
    node("ask", "send-telegram-bot-msg", { ...message, wait_for_reply: true }, "out"),
    node("out", "workflow-output", { workflow_output: "{{ask.output.0.reply}}" }),
  ]);
  await telegram.write(old, "/size");
  assert.equal((await telegram.answer(old)).text, "Which size?");
  delete telegram.bots[old];
  telegram.addBot(renewed);
  const written = telegram.write(renewed, "large");
  await owner.post("/v1/credential/modify", {
    ...credential,
    id,
    parameters: { ...parameters, access_token: renewed },
  });
  await written;
  assert.equal(await endOf(await firstRunOf(workflow)), "large");
});

test("a bot whose webhook is refused goes on as before, and says so", async () => {
  const own = "4714:fourth-bot";
  const bot = telegram.addBot(own);
  const parameters = { access_token: own, receive_message: "pull" };
  const id = await addBot(owner, "Fourth", parameters);
  const workflow = await offer("/go", { cred: id });
  telegram.refusesWebhooks = true;
  const called = {
    id,
    name: "Fourth",
    template: "telegram",
    parameters: { ...parameters, receive_message: "callback" },
  };
  assert.match((await owner.post("/v1/credential/modify", called)).error.message, /bad webhook/);
  await telegram.write(own, "/go");
  await firstRunOf(workflow);
  const problem = async () =>
    (await owner.post("/v1/chatbot/telegram")).list.find(({ workflowId }) => workflowId === workflow).problem;
  await until(async () => /bad webhook/.test(await problem()), "the list doesn't tell");
  telegram.refusesWebhooks = false;
  await until(() => bot.webhook, "nobody tries again");
  await until(async () => !(await problem()), "the list still tells");
  await telegram.write(own, "/go");
  await until(async () => (await runsOf(workflow)).length === 2, "Telegram calls nobody");
});

test("what would never start is refused, and what works stays", async () => {
  const own = "4715:fifth-bot";
  telegram.addBot(own);
  const id = await addBot(owner, "Fifth", { access_token: own, receive_message: "pull" });
  const save = async (name, command, more = {}) => {
    const start = { cred: id, text_input_scope: "command", command, keyword_match: "exact", ...more.start };
    const apps = [node("start", "telegram-bot-trigger", start)];
    const document = { name, desc: "", engine: "standard", enabled: true, apps, ...more.document };
    const isNew = !document.workflowId;
    return owner.post(`/v1/workflow/${isNew ? "create" : "modify"}`, document);
  };
  const first = await save("First", "/tea");
  const entry = async () =>
    (await owner.post("/v1/chatbot/telegram")).list.find(({ workflowId }) => workflowId === first.id).id;
  const known = await entry();
  assert.match((await save("Second", "/tea")).error.message, /\[First\] already starts/);
  const { id: draft } = await save("Second", "/tea", { document: { enabled: false } });
  assert.match((await owner.post("/v1/workflow/enabled", { id: draft })).error.message, /\[First\] already starts/);
  assert.match((await save("Two words", "/green tea")).error.message, /single word/);
  assert.equal((await save("Two words", "/green tea", { start: { keyword_match: "fuzzy" } })).error, undefined);

  // A command of one word takes all texts that begin with it. What is older keeps its own.
  const green = await save("Green", "/green");
  assert.equal(green.error, undefined);
  const mint = (name, more) => save(name, "/mint tea", { start: { keyword_match: "fuzzy" }, ...more });
  assert.equal((await save("Mint", "/mint")).error, undefined);
  assert.match((await mint("Late")).error.message, /\[Mint\] already starts/);
  const off = await mint("Late", { document: { enabled: false } });
  assert.match((await owner.post("/v1/workflow/enabled", { id: off.id })).error.message, /\[Mint\] already starts/);
  const changed = { start: { command_desc: "Hot" }, document: { workflowId: first.id } };
  assert.match((await save("First", "/green", changed)).error.message, /\[Two words\] already starts/);

  // A workflow that is switched off holds no bot.
  const any = { start: { text_input_scope: "any" } };
  assert.equal((await save("Off", "", { ...any, document: { enabled: false } })).error, undefined);
  assert.equal((await save("Any", "", any)).error, undefined);
  assert.match((await save("More", "", any)).error.message, /\[Any\]/);

  // Both were stored by an earlier version.
  query(server, `update chatbot set enabled=1 where workflow_id=${draft}`);
  assert.equal(
    (await save("First", "/tea", { start: { command_desc: "Hot" }, document: { workflowId: first.id } })).error,
    undefined,
  );
  assert.equal(await entry(), known, "its figures are lost");

  // Workflows without a credential follow the project's default one.
  const [one, two] = ["4716:sixth-bot", "4717:seventh-bot"];
  for (const each of [one, two]) telegram.addBot(each);
  const sixth = { name: "Sixth", template: "telegram", default: true, parameters: { access_token: one } };
  await owner.post("/v1/credential/create", sixth);
  await save("Follower", "/milk", { start: { cred: -1 } });
  const seventh = await addBot(owner, "Seventh", { access_token: two });
  await save("Settled", "/milk", { start: { cred: seventh } });
  const { error } = await owner.post("/v1/credential/modify_default", { id: seventh });
  assert.match(error.message, /"Settled" and "Follower"/);
});

test("a bot that Telegram wants to be left alone holds up no other", async () => {
  const crowded = "4713:crowded-bot";
  const bot = telegram.addBot(crowded, { fail: Array(300).fill(429) });
  await addBot(owner, "Crowded", { access_token: crowded, receive_message: "pull", enable_builtin_cmd: true });
  await telegram.write(crowded, "Hello");
  await Promise.all(Array.from({ length: 100 }, () => telegram.write(crowded, "/list")));
  assert.ok(bot.fail.length < 300, "nobody has tried to answer");
  telegram.bots[token].sent.length = 0;
  const begin = Date.now();
  await telegram.write(token, "/help");
  await telegram.answer(token);
  assert.ok(Date.now() - begin < 1500, `it takes ${Date.now() - begin} ms`);
});

test("each message is answered once while the server ends and starts again", async () => {
  const busy = "4718:busy-bot";
  const bot = telegram.addBot(busy);
  const cred = await addBot(owner, "Busy", { access_token: busy, receive_message: "callback" });
  const message = { cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Markdown" };
  const apps = [
    node("start", "telegram-bot-trigger", { cred, text_input_scope: "any", command: "/" }, "work"),
    node("work", "shell-script", { code: "sleep 0.1" }, "say"),
    node("say", "send-telegram-bot-msg", { ...message, text: "{{start.output.0.command}}" }),
  ];
  const { error } = await owner.post("/v1/workflow/create", {
    name: "Busy",
    desc: "",
    engine: "fast",
    enabled: true,
    apps,
  });
  assert.equal(error, undefined);
  const words = [];
  const written = [];
  const writing = setInterval(() => {
    words.push(`word ${words.length}`);
    written.push(telegram.write(busy, words.at(-1)));
  }, 20);
  await pause(300);
  await server.end();
  clearInterval(writing);
  await server.start();
  await Promise.all(written);
  await until(() => bot.sent.length >= words.length, "somebody hears nothing");
  assert.deepEqual(bot.sent.map(({ text }) => text).sort(), words.sort());
});
