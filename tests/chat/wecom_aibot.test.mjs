// People write to AI bots on WeCom.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey } from "../agents/chats.mjs";
import { administrator, colleague, query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playWecomAibot } from "../support/chat/wecom_aibot.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";

let wecom, models, server, owner, key, cred;

const addBot = async (somebody, bot_id, more = {}) => {
  const { secret } = wecom.bots[bot_id] ?? wecom.addBot(bot_id);
  const parameters = { bot_id, secret, enable_builtin_cmd: true, ...more };
  const bot = { name: bot_id, template: "wecom-aibot", parameters };
  const created = await somebody.post("/v1/credential/create", bot);
  assert.equal(created.error, undefined);
  return created;
};
// A workflow that answers a command, or with "/" whatever else is written.
const offer = async (somebody, bot, command, ...apps) => {
  const start = { cred: bot, text_input_scope: command === "/" ? "any" : "command", command, keyword_match: "exact" };
  const first = node("start", "wecom-aibot-trigger", start, apps[0].instId);
  const document = { name: `Workflow of ${command}`, desc: "", engine: "standard", enabled: true };
  const { id, error } = await somebody.post("/v1/workflow/create", { ...document, apps: [first, ...apps] });
  assert.equal(error, undefined);
  return id;
};
const say = (content, more = {}) => node("say", "send-wecom-aibot-msg", { cred: -1, content, ...more });
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 20, offset: 0 })).list ?? [];

before(async () => {
  [wecom, models] = await Promise.all([playWecomAibot(), startModels()]);
  server = await startServer({ settings: `${wecom.settings}\n${models.settings}` });
  owner = await administrator(server);
  key = await addKey(owner, models);
  cred = await addBot(owner, "main", { help_cmd_tip: "Write /order" });
  await addBot(owner, "mute");
  (await wecom.listening("mute")).isMute = true;
  wecom.addBot("refused");
  await addBot(owner, "refused", { secret: "an old one" });
});
after(async () => {
  await server?.stop();
  wecom?.stop();
  models?.stop();
});

test("a command starts its workflow once, and the answer belongs to its message", async () => {
  const id = await offer(owner, cred, "/order", say("You said **{{start.output.0.command}}**"));
  const msgid = "m1";
  const reqId = await wecom.write("main", "/order lunch", { msgid });
  const answer = { to: "ada", text: "You said **/order lunch**", drafts: [] };
  assert.deepEqual(await wecom.answer("main"), { ...answer, reqId });
  await wecom.write("main", "/order lunch", { msgid });

  const spoken = await wecom.write("main", { msgtype: "voice", voice: { content: "/order tea" } });
  assert.deepEqual(await wecom.answer("main"), { ...answer, text: "You said **/order tea**", reqId: spoken });
  assert.equal((await runsOf(id)).length, 2);

  const silent = await offer(owner, cred, "/silent", say("{{start.output.0.origin}}"));
  await wecom.write("main", "/silent");
  await until(async () => (await runsOf(silent))[0]?.status === "error", "a text that is empty counts as sent");
  assert.match((await wecom.answer("main")).text, /didn’t work/);

  await wecom.enter("main");
  assert.equal((await wecom.answer("main")).text, "Write /order");
  await wecom.write("main", "/list");
  assert.match((await wecom.answer("main")).text, /\n - \/order\n/);
  assert.deepEqual(wecom.bots.main.refused, []);
});

test("in a group, the bot's mention stands before what is said", async () => {
  const crew = await addBot(owner, "crew");
  await offer(owner, crew, "/order", say("Order: {{start.output.0.command}}", { cred: crew }));
  const any = await offer(owner, crew, "/", say("Any: {{start.output.0.command}}", { cred: crew }));
  const cases = [
    ["@Robot ", "/order tea", "Order: /order tea"],
    ["@Robot\u2005", "/order tea", "Order: /order tea"],
    ["@Robot", "/order tea", "Order: /order tea"],
    ["@Our Robot\u2005", "/order tea", "Order: /order tea"],
    ["@Robot ", "please /order tea", "Order: /order tea"],
    ["@Robot ", "look into /tmp or /order tea", "Order: /order tea"],
    ["@Robot ", "look into /tmp", "Any: look into /tmp"],
    ["@Robot\u2005", "good morning", "Any: good morning"],
    ["", "/order tea @Robot", "Order: /order tea @Robot"],
    ["", "hello @Robot /order tea", "Order: /order tea"],
    ["", "hello @Robot, look into /tmp", "Any: hello @Robot, look into /tmp"],
    ["@Robot", "", "Any: @Robot"],
    ["@Robot\u2005", "", "Any: @Robot\u2005"],
    ["", "good morning", "Any: good morning"],
  ];
  for (const [mention, text, answer] of cases) {
    await wecom.write("crew", text, { chatid: "team", mention });
    assert.deepEqual(await wecom.answer("crew").then(({ to, text }) => [to, text]), ["team", answer], mention + text);
  }
  await wecom.write("crew", "/list", { chatid: "team" });
  assert.match((await wecom.answer("crew")).text, /\n - \/order\n/);
  const [{ uid }] = (await runsOf(any)).slice(-1);
  assert.match(query(server, `select msg from telegram_msg where execution_uid='${uid}'`), /"@Robot look into/);
});

test("what is written beside a picture is taken, and the bot says that it can't take the rest", async () => {
  const album = await addBot(owner, "album");
  await offer(owner, album, "/", say("Any: {{start.output.0.command}}", { cred: album }));
  const image = { msgtype: "image", image: { url: "https://a.example/1", aeskey: "k" } };
  const text = (content) => ({ msgtype: "text", text: { content } });
  const mixed = (...items) => ({ msgtype: "mixed", mixed: { msg_item: items } });
  const cases = [
    [mixed(image, text("Which one?"), image, text("Or both?")), {}, ["Any: Which one?\nOr both?"]],
    [mixed(text("@Robot Which one?"), image), { chatid: "team" }, ["Any: Which one?"]],
    [mixed(text("@Robot\u2005"), image), { chatid: "team" }, []],
    [image, {}, []],
    [{ msgtype: "file", file: image.image }, {}, []],
    [{ msgtype: "video", video: image.image }, {}, []],
  ];
  for (const [message, more, answers] of cases) {
    await wecom.write("album", message, { ...more, msgid: JSON.stringify(message) });
    const said = [];
    while (said.length <= answers.length) said.push((await wecom.answer("album")).text);
    const notice = said.findIndex((each) => /can’t open pictures/.test(each));
    assert.ok(notice >= 0, said.join());
    assert.deepEqual(said.toSpliced(notice, 1), answers);
  }
  await wecom.write("album", image, { msgid: JSON.stringify(image) });
  await wecom.write("album", "The end");
  assert.equal((await wecom.answer("album")).text, "Any: The end");
});

test("what the platform acknowledges late or never is said once, and what it refuses as too often again", async (t) => {
  t.after(() => Object.assign(wecom, { ackDelay: 0, busy: [] }));
  const shop = await addBot(owner, "shop");
  await wecom.listening("shop");
  const paid = await offer(owner, shop, "/pay", say("Ordered: 1", { cred: shop }));
  await offer(owner, shop, "/fail", node("stop", "throw-exception", { name: "SoldOut", content: "no tea left" }));
  wecom.busy.push(45009, 45009);
  const reqId = await wecom.write("shop", "/pay");
  assert.deepEqual(await wecom.answer("shop"), { to: "ada", text: "Ordered: 1", drafts: [], reqId });

  for (const ackDelay of [6000, Infinity]) {
    wecom.ackDelay = ackDelay;
    await Promise.all(["/pay", "/fail"].map((command) => wecom.write("shop", command, { from: command })));
    const said = [await wecom.answer("shop"), await wecom.answer("shop")].map(({ text }) => text).sort();
    assert.equal(said[0], "Ordered: 1");
    assert.match(said[1], /didn’t work/);
    await pause(6500);
    assert.deepEqual(wecom.bots.shop.said, []);
    assert.equal(query(server, "select count(*) from late_notice"), "0");
  }
  // Nor does it matter when the connection breaks before.
  await offer(owner, shop, "/", node("work", "quenrift-agent", { cred: key, input: "{{start.output.0.command}}" }));
  for (const command of ["/pay", "/fail", "Hello"]) {
    wecom.ackDelay = Infinity;
    await wecom.write("shop", command);
    await wecom.answer("shop");
    wecom.bots.shop.connection.drop();
    wecom.ackDelay = 0;
    await wecom.listening("shop");
    await pause(1500);
    assert.deepEqual(wecom.bots.shop.said, [], command);
  }
  assert.deepEqual(new Set((await runsOf(paid)).map(({ status }) => status)), new Set(["done"]));
});

test("a file goes as the kind of media that the platform takes it for", async () => {
  const agent = { cred: key, input: "Go", builtin_tools: ["bash", "send_local_file"] };
  await offer(owner, cred, "/media", node("work", "quenrift-agent", agent));
  const kinds = {
    "face.JPG": "image",
    "face.png": "image",
    "moving.gif": "file",
    "film.mp4": "video",
    "film.mov": "file",
    "talk.amr": "voice",
    "long talk.amr": "file",
    "song.mp3": "file",
  };
  const make = Object.keys(kinds).map((name) => `echo x > "${name}"`);
  models.replies.push(
    { calls: [{ name: "bash", args: { command: `${make.join("; ")}; head -c 2100000 /dev/zero > "long talk.amr"` } }] },
    { calls: Object.keys(kinds).map((path) => ({ name: "send_local_file", args: { path } })) },
    { text: "That's all." },
  );
  await wecom.write("main", "/media");
  const sent = {};
  for (let said; (said = await wecom.answer("main")).text !== "That's all.";)
    if (said.file) sent[said.file.name] = said.file.type;
  assert.deepEqual(sent, kinds);
});

test("an agent sends nothing that is too large or no file, and holds nothing up by it", async () => {
  const agent = { cred: key, input: "Go", builtin_tools: ["bash", "send_local_file"] };
  await offer(owner, cred, "/large", node("work", "quenrift-agent", agent));
  const paths = ["large.txt", "pipe"];
  models.replies.push(
    { calls: [{ name: "bash", args: { command: "truncate -s 1T large.txt; mkfifo pipe" } }] },
    { calls: paths.map((path) => ({ name: "send_local_file", args: { path } })) },
    { text: "Neither can be sent." },
  );
  await wecom.write("main", "/large");
  while ((await wecom.answer("main")).text !== "Neither can be sent.");
  const told = models.questions.at(-1).messages.slice(-2);
  for (const [at, refusal] of [/exceeds 20MB limit/, /not a file/].entries()) assert.match(told[at].text, refusal);
});

test("an agent's answer grows, and its steps and files are messages between", async () => {
  const agent = {
    cred: key,
    input: "{{start.output.0.command}}",
    builtin_tools: ["bash", "send_local_file"],
    enable_per_round_output: true,
  };
  await offer(owner, cred, "/garden", node("work", "quenrift-agent", agent));
  const growing = "There are roses, tulips and a very old apple tree that wants to be cut in February.";
  models.replies.push(
    {
      text: "I look.",
      calls: ["a", "b"].map((name) => ({ name: "bash", args: { command: `head -c 600000 /dev/zero > ${name}.txt` } })),
    },
    { text: "Here is the list.", calls: [{ name: "send_local_file", args: { path: "a.txt" } }] },
    { text: growing, gap: 150 },
  );
  const reqId = await wecom.write("main", "/garden What grows?");
  const said = [];
  while (said.at(-1)?.text !== growing) said.push(await wecom.answer("main"));
  const kinds = said.map(({ text, file }) => (file ? `${file.type} ${file.name}` : text.split("】")[0]));
  const command = "✅【Execute Command";
  const sent = ["Here is the list.", "file a.txt", "✅【Send Local File", growing];
  assert.deepEqual(kinds, ["I look.", command, command, ...sent]);
  assert.equal(said[4].file.content.length, 600_000);
  const answer = said.at(-1);
  assert.equal(answer.reqId, reqId);
  assert.ok(answer.drafts.length > 2, `${answer.drafts.length} drafts`);
  for (const [index, { text, at }] of answer.drafts.entries()) {
    assert.ok(growing.startsWith(text));
    assert.ok(index === 0 || at - answer.drafts[index - 1].at > 150, "too many updates");
  }
  assert.deepEqual(wecom.bots.main.refused, []);
});

test("an agent starts another command's workflow for the person who writes", async () => {
  const orders = await offer(owner, cred, "/orders", say("{{start.output.0.from.id}}: {{start.output.0.command}}"));
  const agent = { cred: key, input: "Go", workflow_tools: [orders] };
  await offer(owner, cred, "/ask", node("work", "quenrift-agent", agent));
  const args = { workflow_id: `${orders}`, params: "/orders tea" };
  models.replies.push({ calls: [{ name: "execute_workflow", args }] });
  await wecom.write("main", "/ask");
  const { to, text } = await wecom.answer("main");
  assert.deepEqual([to, text], ["ada", "ada: /orders tea"]);
  await wecom.answer("main");
});

test("each of two bots answers the same person in its own project", async () => {
  const bob = await colleague(server, owner, "bob");
  const other = await addBot(bob, "other");
  await offer(bob, other, "/order", say("Bob's answer", { cred: other }));
  await wecom.listening("other");
  await Promise.all(["other", "main"].map((bot) => wecom.write(bot, "/order")));
  assert.equal((await wecom.answer("other")).text, "Bob's answer");
  assert.match((await wecom.answer("main")).text, /^You said/);
});

test("answers wait for a connection that has dropped or fallen silent", async () => {
  const id = await offer(owner, cred, "/soon", node("wait", "interval", { interval: 1 }, "say"), say("Now"));
  const reqId = await wecom.write("main", "/soon");
  await until(async () => (await runsOf(id)).length === 1, "no run");
  wecom.bots.main.connection.drop();
  assert.deepEqual(await wecom.answer("main"), { to: "ada", text: "Now", drafts: [], reqId });

  await until(() => wecom.bots.mute.dials.length > 1, "nobody notices the silence");
  await wecom.enter("mute");
  assert.equal((await wecom.answer("mute")).text, "你好！有什么可以帮您的？");
});

test("a late answer is a message of its own, also after the server was killed", async () => {
  const id = await offer(owner, cred, "/late", node("wait", "interval", { interval: 1 }, "say"), say("Here it is"));
  wecom.expire(await wecom.write("main", "/late"));
  await until(async () => (await runsOf(id)).length === 1, "no run");
  await server.kill();
  await server.start();
  const { to, text, reqId } = await wecom.answer("main");
  assert.deepEqual([to, text], ["ada", "Here it is"]);
  assert.match(reqId, /^aibot_send_msg_/);
});

test("a bot with a wrong secret tries ever less often", async () => {
  const { dials } = wecom.bots.refused;
  await until(() => dials.length > 2, "it doesn't try again");
  assert.ok(dials[2] - dials[1] > 1900, "it floods the platform");
  const complaints = server.output.match(/authentication failed/g);
  assert.ok(complaints.length <= 2, "it floods the log");
  assert.ok(!server.output.includes("an old one"));
});

test("an agent's answer outlasts a kill while its bot isn't connected", async () => {
  const agent = node("work", "quenrift-agent", { cred: key, input: "{{start.output.0.command}}" });
  const id = await offer(owner, cred, "/tell", agent);
  const { main } = wecom.bots;
  const { secret } = main;
  const growing = "It rains, and then the sun comes out.";
  models.replies.push({ text: growing, gap: 100 });
  await wecom.write("main", "/tell");
  main.secret = "another one";
  main.connection.drop();
  const output = async () => {
    const [run] = await runsOf(id);
    const { apps } = run ? await owner.post("/v1/execution/get", { uid: run.uid }) : { apps: [] };
    return apps.find(({ instId }) => instId === "work")?.runtime?.output?.[0];
  };
  await until(async () => (await output())?.content === growing, "the answer isn't stored");
  await server.kill();
  main.secret = secret;
  await server.start();
  assert.equal((await wecom.answer("main")).text, growing);
  await until(async () => (await runsOf(id))[0].status === "done", "the run goes on");
  assert.deepEqual(main.said, []);
});
