// Nodes that write to Telegram, ask people, and hand files to and fro.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { administrator } from "../api/people.mjs";
import { endOfRun, node, tryNode, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startServer } from "../support/server.mjs";

const token = "4711:first-bot";
const picture = Buffer.from("not really a picture");
// The beginning of one that is 9000 pixels wide and 2000 high.
const wide = Buffer.from("89504e470d0a1a0a0000000d4948445200002328000007d0", "hex");
const placed = [];
const pages = createServer((request, response) => {
  if (request.url.startsWith("/placed/")) {
    placed.push(decodeURI(request.url.slice(8)));
    return response.end("Thank you");
  }
  if (request.url.startsWith("/a%20picture.png")) response.end(picture);
  else if (request.url === "/wide.png") response.end(wide);
  else if (request.url === "/large.png") response.end(Buffer.alloc((10 << 20) + 1));
  else response.writeHead(404).end("<h1>Not found</h1>");
});
const support = fileURLToPath(new URL("../support", import.meta.url));
let telegram, server, owner, cred, web;
before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  await once(pages.listen(0, "127.0.0.1"), "listening");
  web = `http://127.0.0.1:${pages.address().port}`;
  server = await startServer({ settings: `${telegram.settings}\nChatFileFolders = ${support}` });
  owner = await administrator(server);
  const parameters = { access_token: token, receive_message: "pull", enable_builtin_cmd: true };
  cred = await owner.post("/v1/credential/create", { name: "Bot", template: "telegram", parameters });
});
after(async () => {
  await server?.stop();
  telegram?.stop();
  pages.close();
});

const message = { cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Markdown" };

// Saves a workflow that this command starts, with these nodes, and sends the command. Resolves to the run's uid.
async function run(command, apps, more = {}) {
  const start = { cred, text_input_scope: "command", command, keyword_match: "exact" };
  const document = { name: `Workflow of ${command}`, desc: "", engine: "standard", enabled: true };
  const first = node("start", "telegram-bot-trigger", start, apps[0].instId);
  const { id, error } = await owner.post("/v1/workflow/create", { ...document, apps: [first, ...apps] });
  assert.equal(error, undefined);
  await telegram.write(token, { text: command, ...more });
  let runs = [];
  const list = { workflowId: id, limit: 20, offset: 0 };
  await until(async () => (runs = (await owner.post("/v1/execution/list", list)).list ?? []).length > 0, "no run");
  return runs[0].uid;
}
async function ending(uid, instId = "ask") {
  await endOfRun(owner, uid);
  const { runtime } = (await owner.post("/v1/execution/get", { uid })).apps.find((app) => app.instId === instId);
  return runtime.output?.[0] ?? runtime.error;
}
const ask = (text, more) => [node("ask", "send-telegram-bot-msg", { ...message, text, wait_for_reply: true, ...more })];

test("a question waits for its answer, also after a crash, and is asked once", async () => {
  const uid = await run("/lunch", ask("What do you *want*?"));
  const question = await telegram.answer(token);
  assert.deepEqual([question.chat_id, question.text], ["42", "What do you *want*?"]);
  await until(async () => {
    const { apps } = await owner.post("/v1/execution/get", { uid });
    return apps.find((app) => app.instId === "ask").runtime.output?.[0]?.result === "ok";
  }, "the question isn't stored as asked");
  await server.kill();
  await server.start();
  await telegram.write(token, '{"dish": "soup"}');
  assert.deepEqual(await ending(uid), { result: "ok", reply: { dish: "soup" }, isTimeout: false });
  assert.deepEqual(telegram.bots[token].sent, []);
});

test("an answer that comes while the question is still being sent counts", async () => {
  const { sendMessage } = telegram.methods;
  telegram.methods.sendMessage = async (bot, call) => {
    telegram.methods.sendMessage = sendMessage;
    const sent = sendMessage(bot, call);
    await telegram.write(token, "quick");
    return sent;
  };
  assert.equal((await ending(await run("/quick", ask("Who is first?")))).reply, "quick");
  await telegram.answer(token);
});

test("in a group, the answer goes to the message, through the bot that got it", async () => {
  const chat = { id: -1001234567890, type: "supergroup" };
  const uid = await run("/group", [node("ask", "send-telegram-bot-msg", { ...message, text: "Here" })], { chat });
  const { chat_id, reply_to_message_id } = await telegram.answer(token);
  const { message: asked } = JSON.parse(
    (await owner.post("/v1/execution/get", { uid })).apps[0].runtime.output[0].origin,
  );
  assert.deepEqual([chat_id, reply_to_message_id], ["-1001234567890", asked.message_id]);
});

test("in a group, whoever was asked answers", async () => {
  const chat = { id: -1001234567890, type: "supergroup" };
  const uid = await run("/size", ask("Which size?"), { chat });
  await telegram.answer(token);
  await telegram.write(token, { text: "Good morning", chat, from: { id: 43 } });
  await telegram.write(token, { text: "large", chat });
  assert.equal((await ending(uid)).reply, "large");
  // Who writes to a chat by its id asks everybody there.
  const { id } = chat;
  const open = await run("/who", ask("Who?", { cred, chatid_type: "ChatId", chat_id: String(id) }), { chat });
  await telegram.answer(token);
  await telegram.write(token, { text: "I", chat, from: { id: 43 } });
  assert.equal((await ending(open)).reply, "I");
});

test("a question waits for words, whatever else comes meanwhile", async () => {
  await run("/hours", [node("ask", "send-telegram-bot-msg", { ...message, text: "Nine to five" })]);
  await telegram.answer(token);
  // Somewhere all that is no command starts a run of its own.
  const start = { cred, text_input_scope: "any", command: "/", keyword_match: "exact" };
  const apps = [node("start", "telegram-bot-trigger", start, "ask"), ...ask("Any text?")];
  const any = { name: "Any text", desc: "", engine: "standard", enabled: true, apps };
  const { id } = await owner.post("/v1/workflow/create", any);
  const uid = await run("/dish", ask("Which dish?"));
  await telegram.answer(token);
  const photo = [{ file_id: "p" }];
  const meanwhile = [
    ["/hours", /^Nine to five$/],
    ["/start", /\/hours/],
    ["/cancel", /Invalid Command/],
    [{ sticker: { emoji: "?" } }],
    [{ voice: { file_id: "v" } }, /can’t listen/],
    [{ contact: { phone_number: "1" } }, /can’t read this kind/],
    [{ photo, media_group_id: "1" }, /write your answer/],
    [{ photo, media_group_id: "1" }],
  ];
  for (const [written, expected] of meanwhile) {
    await telegram.write(token, written);
    if (expected) assert.match((await telegram.answer(token)).text, expected);
  }
  await telegram.write(token, { photo, caption: "this one", media_group_id: "2" });
  await telegram.write(token, { photo, media_group_id: "2" });
  assert.equal((await ending(uid)).reply, "this one");
  const where = await run("/where", ask("Where?"));
  await telegram.answer(token);
  await telegram.write(token, { location: { latitude: 52.52, longitude: 13.4 } });
  assert.equal((await ending(where)).reply, "52.520000, 13.400000");
  assert.deepEqual(telegram.bots[token].sent, []);
  assert.equal((await owner.post("/v1/execution/list", { workflowId: id, limit: 20, offset: 0 })).list?.length ?? 0, 0);
  await owner.post("/v1/workflow/delete", { id });
});

test("whoever has answered a question hears when the run fails then", async () => {
  const fail = node("fail", "api-request", { method: "GET", url: "http://127.0.0.1:1/" });
  const [question] = ask("How many?");
  await run("/bread", [{ ...question, connections: ["fail"] }, fail]);
  await telegram.answer(token);
  await telegram.write(token, "two, please");
  assert.match((await telegram.answer(token)).text, /didn’t work/);
  // A button is an answer, too.
  const button_list = [{ name: "Yes", key: "y", type: "appinst", value: "press" }];
  const press = node("press", "receive-inline-keyboard-event", {}, "fail");
  await run("/sure", [
    node("say", "send-telegram-bot-msg", { ...message, text: "Sure?", button_list }, "press"),
    press,
    fail,
  ]);
  await telegram.press(token, await telegram.answer(token), "Yes");
  assert.match((await telegram.answer(token)).text, /didn’t work/);
});

test("a second question waits until the first one has its answer", async () => {
  const start = { cred, text_input_scope: "command", command: "/order", keyword_match: "exact" };
  const slow = node("slow", "interval", { interval: 1 }, "ask");
  const apps = [
    node("start", "telegram-bot-trigger", start, "slow"),
    slow,
    ...ask("You wrote {{start.output.0.command}}. How many?"),
  ];
  const { id } = await owner.post("/v1/workflow/create", {
    name: "O",
    desc: "",
    engine: "standard",
    enabled: true,
    apps,
  });
  for (const what of ["bread", "milk", "eggs"]) await telegram.write(token, `/order ${what}`);
  const replies = new Set();
  for (const count of ["1", "2", "3"]) {
    const [, what] = /order (\w+)/.exec((await telegram.answer(token)).text);
    await pause(100);
    assert.deepEqual(telegram.bots[token].sent, [], "two questions at once");
    await telegram.write(token, count);
    replies.add(what);
  }
  assert.equal(replies.size, 3);
  const runs = async () => (await owner.post("/v1/execution/list", { workflowId: id, limit: 20, offset: 0 })).list;
  await until(async () => (await runs()).every(({ status }) => status === "done"), "an answer gets lost");
});

// A bot with commands: "/order" asks what, "/feast" asks what and for how many, "/table" asks how many will come. What is
// ordered arrives at `placed`.
async function openRestaurant() {
  const bot = `${Math.random()}:restaurant`;
  telegram.addBot(bot);
  const parameters = { access_token: bot, receive_message: "pull", enable_builtin_cmd: true };
  const cred = await owner.post("/v1/credential/create", { name: "Restaurant", template: "telegram", parameters });
  const ids = {};
  const serve = async (command, ...apps) => {
    const start = { cred, text_input_scope: "command", command, keyword_match: "exact" };
    const first = node("start", "telegram-bot-trigger", start, apps[0].instId);
    const document = { name: command, desc: "", engine: "standard", enabled: true, apps: [first, ...apps] };
    ids[command] = (await owner.post("/v1/workflow/create", document)).id;
    assert.ok(ids[command]);
  };
  const question = (id, text, next, more) =>
    node(id, "send-telegram-bot-msg", { ...message, text, wait_for_reply: true, ...more }, next);
  const place = (what) => node("place", "api-request", { method: "GET", url: `${web}/placed/${what}` });
  await serve("/order", question("ask", "What?", "place"), place("{{ask.output.0.reply}}"));
  await serve(
    "/feast",
    question("ask", "What for all?", "count"),
    question("count", "How many?", "place"),
    place("{{count.output.0.reply}}_{{ask.output.0.reply}}"),
  );
  await serve("/table", question("ask", "Who comes?", "place"), place("table_{{ask.output.0.reply}}"));
  await serve("/hours", node("say", "send-telegram-bot-msg", { ...message, text: "Nine to five" }));
  const answer = node("answer", "workflow-output", { workflow_output: "{{ask.output.0.reply}}" });
  await serve("/inner", question("ask", "What for dinner?", "answer"), answer);
  const inner = { child_workflow_id: ids["/inner"], operation: "sync", data: "{{start.output.0.origin}}" };
  await serve("/dinner", node("ask", "workflow-execute", inner, "place"), place("{{ask.output.0.childOutput}}"));
  const colleague = { cred, chatid_type: "ChatId", chat_id: "7" };
  const tell = node("tell", "send-telegram-bot-msg", { ...message, text: "In {{ask.output.0.reply}}" });
  await serve("/when", question("ask", "A customer asks when", "tell", colleague), tell);
  return { bot, ids };
}

test("whoever turns away from a question gets the next one at once, and orders once what he has ordered once", async () => {
  const { bot, ids } = await openRestaurant();
  const { sent } = telegram.bots[bot];
  const hear = async (chat) => {
    let at;
    await until(() => (at = sent.findIndex(({ chat_id }) => Number(chat_id) === chat)) >= 0, `silence in ${chat}`);
    return sent.splice(at, 1)[0].text;
  };
  const openRuns = async () => {
    const lists = Object.values(ids).map((workflowId) =>
      owner.post("/v1/execution/list", { workflowId, limit: 50, offset: 0 }),
    );
    return (await Promise.all(lists)).flatMap(({ list }) => list ?? []).filter(({ status }) => status === "doing");
  };
  const group = -1001234567890;
  const restart = async () => {
    const [{ uid }] = await openRuns();
    await until(async () => {
      const { apps } = await owner.post("/v1/execution/get", { uid });
      return apps.find(({ instId }) => instId === "ask").runtime.output?.[0]?.result === "ok";
    }, "the question isn't stored as asked");
    await server.kill();
    await server.start();
  };
  const help = /\/order/;
  // Who writes what where, and what the bot says there then.
  const talks = {
    "the same command": [
      ["/order", "What?"],
      ["/order", "What?"],
      ["/order", "What?"],
      ["soup"],
      ["thanks", help],
      "soup",
    ],
    "another command": [["/order", "What?"], ["/table", "Who comes?"], ["4"], "table_4"],
    "between two questions": [
      ["/feast", "What for all?"],
      ["soup", "How many?"],
      ["/table", "Who comes?"],
      ["4"],
      "table_4",
    ],
    "the same between two questions": [
      ["/feast", "What for all?"],
      ["soup", "How many?"],
      ["/feast", "What for all?"],
      ["fish", "How many?"],
      ["2"],
      "2_fish",
    ],
    "a question of a called workflow": [
      ["/dinner", "What for dinner?"],
      ["/dinner", "What for dinner?"],
      ["/table", "Who comes?"],
      ["4"],
      "table_4",
      ["/dinner", "What for dinner?"],
      ["fish"],
      "fish",
    ],
    "a command that asks nothing": [["/order", "What?"], ["/hours", "Nine to five"], ["soup"], "soup"],
    "a kill in between": [["/order", "What?"], restart, ["/table", "Who comes?"], ["4"], "table_4"],
    "two people in a group": [
      ["/order", "What?", { chat: { id: group, type: "supergroup" }, from: { id: 1 } }],
      ["/table", "Who comes?", { chat: { id: group, type: "supergroup" }, from: { id: 2 } }],
      ["soup", undefined, { chat: { id: group, type: "supergroup" }, from: { id: 1 } }],
      "soup",
      ["4", undefined, { chat: { id: group, type: "supergroup" }, from: { id: 2 } }],
      "table_4",
    ],
    "a colleague whom a customer's run asks": [
      ["/when", undefined, { from: { id: 8 } }],
      ["", "A customer asks when", { from: { id: 7 } }],
      ["/order", "What?", { from: { id: 7 } }],
      ["pizza", undefined, { from: { id: 7 } }],
      "pizza",
      ["an hour", undefined, { from: { id: 7 } }],
      ["", "In an hour", { from: { id: 8 } }],
    ],
  };
  let person = 100;
  for (const [talk, steps] of Object.entries(talks)) {
    ++person;
    for (const step of steps) {
      if (typeof step === "function") {
        await step();
      } else if (typeof step === "string") {
        await until(() => placed.length, `${talk}: nothing is ordered`);
        assert.deepEqual(placed.splice(0), [step], talk);
      } else {
        const [text, expected, more = { from: { id: person } }] = step;
        if (text) await telegram.write(bot, { text, ...more });
        if (!expected) continue;
        const said = await hear(more.chat?.id ?? more.from.id);
        assert.ok(expected === said || expected.test?.(said), `${talk}: ${said}`);
      }
    }
    await until(async () => !(await openRuns()).length, `${talk}: a run stays open`);
    assert.deepEqual([placed, sent], [[], []], talk);
  }

  // Nobody has read a question between two commands that are given at once, also when the second one comes late.
  telegram.files.p = picture;
  const album = { photo: [{ file_id: "p" }], media_group_id: "1", caption: "/order" };
  const order = { text: "/order bread", date: Math.floor(Date.now() / 1000) };
  for (const [late, ...commands] of [
    [0, order, { ...order, text: "/order milk" }],
    [1500, order, { ...order, text: "/order milk" }],
    [0, album, album],
  ]) {
    for (const command of commands) {
      await telegram.write(bot, command);
      await pause(late);
    }
    for (const reply of ["one", "two"]) {
      assert.equal(await hear(42), "What?");
      await pause(200);
      assert.deepEqual(sent, [], "two questions at once");
      await telegram.write(bot, reply);
    }
    await until(() => placed.length === 2, "an order is lost");
    placed.length = 0;
  }
  for (let at = 0; at < 3; ++at) await telegram.write(bot, "/order");
  await until(async () => sent.length && (await openRuns()).length === 1, "the same command doesn't replace itself");
  await telegram.write(bot, "soup");
  await until(async () => !(await openRuns()).length, "a run stays open");
  assert.deepEqual(placed.splice(0), ["soup"]);

  const { list } = await owner.post("/v1/execution/list", { workflowId: ids["/order"], limit: 50, offset: 0 });
  const { uid } = list.find(({ status }) => status === "stop");
  assert.ok((await owner.post("/v1/execution/get", { uid })).turnedAway, "its page doesn't say why it was stopped");
});

test("only the standard engine waits for replies", async () => {
  const save = async (wait_for_reply) => {
    const say = node("say", "send-telegram-bot-msg", { ...message, cred, text: "Hello", wait_for_reply });
    const apps = [node("start", "start-trigger", {}, "say"), say];
    return (await owner.post("/v1/workflow/create", { name: "Quick", desc: "", engine: "fast", apps })).error?.message;
  };
  assert.equal(await save(false), undefined);
  assert.match(await save(true), /is not supported in sync-api workflow/);
});

test("who waits no longer takes no message", async (t) => {
  const free = async () => {
    const uid = await run("/free" + Math.random().toString().slice(2), [
      node("ask", "send-telegram-bot-msg", { ...message, text: "Free" }),
    ]);
    assert.equal((await ending(uid)).result, "ok");
    assert.equal((await telegram.answer(token)).text, "Free");
  };
  await t.test("after its time", async () => {
    const uid = await run("/late", ask("Now?", { timeout: 1, timeout_reply: "<b>Too late</b>" }));
    assert.deepEqual(await ending(uid), { result: "ok", reply: "", isTimeout: true });
    assert.equal((await telegram.answer(token)).text, "Now?");
    assert.equal((await telegram.answer(token)).text, "<b>Too late</b>");
    await free();
  });
  await t.test("stopped", async () => {
    const uid = await run("/stopped", ask("Still there?"));
    await telegram.answer(token);
    const second = await run("/second", ask("Me, too?", { cred, chatid_type: "ChatId", chat_id: "42" }), {
      chat: { id: 43, type: "private" },
    });
    await owner.post("/v1/execution/stop", { uid });
    await ending(uid);
    assert.equal((await telegram.answer(token)).text, "Me, too?");
    await telegram.write(token, "Yes");
    assert.equal((await ending(second)).reply, "Yes");
    await free();
  });
  await t.test("when the question can't be sent", async () => {
    const uid = await run("/bad", ask("This is *bad", { escape_text: false }));
    assert.match(await ending(uid), /can't parse entities/);
    assert.match((await telegram.answer(token)).text, /didn’t work/);
    await free();
  });
});

test("a button leads to the node that waits for it, pressed early or late", async () => {
  const buttons = [
    { name: "Site", type: "site", value: "https://example.com" },
    { name: "Yes", key: "y", type: "appinst", value: "press" },
  ];
  const say = { ...message, text: "Ready?", button_list: buttons };
  const press = node("press", "receive-inline-keyboard-event", {});
  for (const [command, delay] of [
    ["/late_press", 0],
    ["/early_press", 1],
  ]) {
    const between = node("pause", "interval", { interval: delay }, "press");
    const apps = [
      node("ask", "send-telegram-bot-msg", say, delay ? "pause" : "press"),
      ...(delay ? [between] : []),
      press,
    ];
    const uid = await run(command, apps);
    const question = await telegram.answer(token);
    if (!delay) await pause(200);
    await telegram.press(token, question, "Yes");
    await telegram.press(token, question, "Yes");
    const pressed = await ending(uid, "press");
    assert.deepEqual(pressed.button, { name: "Yes", key: "y" });
    assert.equal(pressed.callback_query.from.id, 42);
    await until(() => telegram.bots[token].queries.size === 0, "a press stays unanswered");
  }
});

test("a button that leads on ends the wait for a written reply", async () => {
  const lead = { type: "appinst", value: "press" };
  const button_list = [
    { name: "Cancel", key: "c", ...lead },
    { name: "Later", key: "l", ...lead },
  ];
  const [question] = ask("How many?", { button_list });
  const press = node("press", "receive-inline-keyboard-event");
  const uid = await run("/cancelled", [{ ...question, connections: ["press"] }, press]);
  const asked = await telegram.answer(token);
  await telegram.press(token, asked, "Cancel");
  assert.deepEqual((await ending(uid, "press")).button, { name: "Cancel", key: "c" });
  assert.equal((await ending(uid)).reply, "Cancel");
  await telegram.press(token, asked, "Later");
  await until(
    () => telegram.bots[token].toasts.at(-1) === "This question no longer exists.",
    "the press seems to count",
  );
});

test("texts and files arrive, or the node says why not", async () => {
  const to = { ...message, cred, chatid_type: "ChatId", chat_id: "-1001234567890" };
  await owner.post("/v1/file/update", { filename: "sales.MP4", key: "sales.MP4", content: "a film" });
  const send = (more) => ["send-telegram-bot-msg", { ...to, ...more }];
  const upload = (filepath) => ["upload-local-file-to-telegram", { cred, chat_id: "7", filepath }];
  const file = (name, content) => ({ name, content: Buffer.from(content) });
  const site = { type: "site", value: "https://example.com" };
  const good = [
    [send({ text: "a_b *c", escape_text: true }), { text: "a\\_b \\*c", chat_id: "-1001234567890" }],
    [send({ text: "*Order* A_12_B", escape_text: true }), { text: "*Order* A\\_12\\_B" }],
    [send({ text: "*Order A_12_B*", escape_text: true }), { text: "*Order A_12_B*" }],
    [send({ text: "<a> & b", parse_mode: "Html", escape_text: true }), { text: "&lt;a&gt; &amp; b" }],
    [send({ text: "a_b", parse_mode: "InlineKeyboard" }), { text: "a_b" }],
    [
      [...send({ text: "Whose?", button_list: [{ ...site, name: "{{start.output.0.who}}'s" }] }), { who: "O'Neil" }],
      { reply_markup: { inline_keyboard: [[{ text: "O'Neil's", url: site.value }]] } },
    ],
    [
      send({ msg_type: "image", uri: `${web}/a%20picture.png?size=1`, caption: "Look" }),
      { method: "sendPhoto", photo: file("a picture.png", picture), caption: "Look" },
    ],
    [send({ msg_type: "image", uri: `${web}/wide.png` }), { method: "sendDocument", document: file("wide.png", wide) }],
    [upload("sales.MP4"), { method: "sendVideo", video: file("sales.MP4", "a film"), caption: "sales.MP4" }],
    [upload(join(support, "proxy.mjs")), { method: "sendDocument", caption: "proxy.mjs" }],
    [
      ["forward-telegram-message", { cred, chat_id: "7", from_chat_id: "8", message_id: "9" }],
      { method: "forwardMessage", chat_id: 7, from_chat_id: 8 },
    ],
  ];
  for (const [wanted, expected] of good) {
    const { error } = await tryNode(owner, ...wanted);
    assert.equal(error, "");
    const sent = await telegram.answer(token);
    for (const [key, value] of Object.entries(expected)) assert.deepEqual(sent[key], value);
  }
  const bad = [
    [send({ text: "a_b *c", escape_text: false }), /can't parse entities/],
    [send({ msg_type: "image", uri: `${web}/large.png` }), /file of size 10485761 bytes is too big/],
    [send({ msg_type: "image", uri: `${web}/missing.png` }), /status 404/],
    [send({ msg_type: "file", uri: "/etc/passwd" }), /not among the project's files/],
    [send({ msg_type: "file", uri: "../../quenrift.db" }), /leads out of its folder/],
    [upload(`${web}/large.png`), /larger than 5242880 bytes/],
    [upload("missing.txt"), /missing\.txt is not exist/],
    [send({ text: "Where?", chatid_type: "Message" }), /Invalid UpdateID/],
  ];
  for (const [wanted, expected] of bad) assert.match((await tryNode(owner, ...wanted)).error, expected);
  assert.deepEqual(telegram.bots[token].sent, []);
});

test("files of a message are kept in the project", async () => {
  Object.assign(telegram.files, { doc: "a document", small: "s", large: "l" });
  const update = { message: { document: { file_id: "doc" }, photo: [{ file_id: "small" }, { file_id: "large" }] } };
  const fetch = (file_id, level) =>
    tryNode(owner, "download-telegram-file-to-local", { cred, file_id, level, storage_path: "inbox/" });
  const read = (paths) => Promise.all(paths.map((path) => readFile(join(server.folder, path), "utf8")));
  assert.deepEqual(await read((await fetch(JSON.stringify(update), "high")).output), ["a document", "l"]);
  assert.deepEqual(await read((await fetch("small,unknown,doc", "low")).output), ["s", "a document"]);
  assert.match((await fetch("unknown", "low")).error, /wrong file_id/);
});

test("while Telegram is slow, other runs go on", async () => {
  const start = { cred, text_input_scope: "any" };
  const apps = [
    node("start", "telegram-bot-trigger", start, "say"),
    node("say", "send-telegram-bot-msg", { ...message, text: "Hm" }),
  ];
  await owner.post("/v1/workflow/create", { name: "Any", desc: "", engine: "standard", enabled: true, apps });
  for (const [method, written] of [
    ["sendMessage", { text: "Hello" }],
    ["getFile", { photo: [{ file_id: "small" }] }],
  ]) {
    const call = telegram.methods[method];
    let goOn;
    const late = new Promise((resolve) => (goOn = resolve));
    telegram.methods[method] = (...given) => late.then(() => call(...given));
    const chats = Array.from({ length: 40 }, (_, index) => ({ id: 100 + index, type: "private" }));
    await Promise.all(chats.map((chat) => telegram.write(token, { ...written, chat })));
    const uid = await run(`/during_${method}`, [node("out", "workflow-output", { workflow_output: "Done" })]);
    await ending(uid, "out");
    telegram.methods[method] = call;
    goOn();
  }
});
