// Whose conversation it is: several people write to one bot.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { addKey } from "../agents/chats.mjs";
import { administrator, query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playDingtalk } from "../support/chat/dingtalk.mjs";
import { playFeishu } from "../support/chat/feishu.mjs";
import { playTelegram, shownMarkdown } from "../support/chat/telegram.mjs";
import { playWechat } from "../support/chat/wechat.mjs";
import { playWecom } from "../support/chat/wecom.mjs";
import { playWecomAibot } from "../support/chat/wecom_aibot.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";

let telegram, feishu, dingtalk, aibot, wecom, wechat, models, server, owner, key;
before(async () => {
  [telegram, feishu, dingtalk, aibot, wecom, wechat, models] = await Promise.all(
    [playTelegram, playFeishu, playDingtalk, playWecomAibot, playWecom, playWechat, startModels].map((play) => play()),
  );
  const settings = [telegram, feishu, dingtalk, aibot, wecom, wechat, models].map((peer) => peer.settings).join("\n");
  server = await startServer({ settings });
  owner = await administrator(server);
  key = await addKey(owner, models);
});
after(async () => {
  await server?.stop();
  for (const peer of [telegram, feishu, dingtalk, aibot, wecom, wechat, models]) peer?.stop();
});

async function post(path, body) {
  const answer = await owner.post(path, body);
  assert.equal(answer.error, undefined, path);
  return answer;
}
const addBot = (template, parameters, more) =>
  post("/v1/credential/create", { name: template, template, parameters, ...more });
const offer = async (...apps) =>
  (await post("/v1/workflow/create", { name: "Talks", desc: "", engine: "standard", enabled: true, apps })).id;
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 50, offset: 0 })).list ?? [];
const isFinal = ({ status }) => !["todo", "doing", "stopping"].includes(status);
const settled = (workflow, count) =>
  until(async () => {
    const runs = await runsOf(workflow);
    return runs.length >= count && runs.every(isFinal);
  }, `no ${count} runs that end`);
// What a model has read before this text and with it, without its instructions.
const readWith = (said) =>
  models.questions
    .findLast(({ messages }) => messages.at(-1).text === said)
    .messages.filter(({ role }) => role !== "system")
    .map(({ text }) => text);

// For each platform, a bot of its own: { start, input, write(person, text), hear(), stored }. `hear` resolves to the next
// thing that it says, where agents answer by themselves. By `stored`, the rows of a conversation are found again after an
// upgrade.
let bots = 0;
const anyText = { text_input_scope: "any", command: "/", keyword_match: "exact" };
const platforms = {
  async telegram() {
    const token = `${++bots}:bot`;
    telegram.addBot(token);
    const cred = await addBot("telegram", { access_token: token, receive_message: "pull", enable_builtin_cmd: true });
    const write = (person, text, more) =>
      telegram.write(token, { text, from: { id: person === "ada" ? 42 : 43 }, ...more });
    const start = ["telegram-bot-trigger", { cred, ...anyText }];
    const hear = async () => (await telegram.answer(token)).text;
    return { cred, token, start, input: "command", write, hear, stored: "42|telegram" };
  },
  async feishu() {
    const id = `cli_${++bots}`;
    feishu.addApp(id, "secret");
    const cred = await addBot("feishu-app", { app_id: id, app_secret: "secret" });
    const write = (from, text) => feishu.write(id, text, { from });
    const start = ["feishu-bot-trigger", { cred, ...anyText }];
    const hear = async () => (await feishu.answer(id)).content;
    return { id, start, input: "command", write, hear, stored: "ou_ada|feishu" };
  },
  async dingtalk() {
    const id = `ding${++bots}`;
    const { secret: client_secret, robotCode: robot_code } = dingtalk.addBot(id);
    const cred = await addBot("dingtalk-app", { client_id: id, client_secret, robot_code });
    // Of people outside the company, it tells no staff id.
    const write = (person, content) =>
      dingtalk.write(id, { text: { content }, senderStaffId: "", senderId: person, conversationId: `cid-${person}` });
    const start = ["dingtalk-bot-trigger", { cred, ...anyText }];
    const hear = async () => (await dingtalk.answer(id)).text;
    return { id, start, input: "command", write, hear, stored: "ada|dingtalk" };
  },
  async "an AI bot of WeCom"() {
    const bot_id = `aibot${++bots}`;
    const cred = await addBot("wecom-aibot", { bot_id, secret: aibot.addBot(bot_id).secret });
    await aibot.listening(bot_id);
    const write = (from, text) => aibot.write(bot_id, text, { from });
    const start = ["wecom-aibot-trigger", { cred, ...anyText }];
    const hear = async () => (await aibot.answer(bot_id)).text;
    return { start, input: "command", write, hear, stored: "ada|wecom-aibot" };
  },
  async "WeCom's customer service"() {
    const { id: corp_id, secret: corp_secret, agent: agent_id, token, aesKey: encoding_aes_key } = wecom.app;
    const parameters = { corp_id, corp_secret, agent_id, token, encoding_aes_key };
    this.cred ??= await addBot("weixin-work", parameters);
    const open_kfid = wecom.addAccount("Sales");
    const write = (external_userid, content) =>
      wecom.write(server, open_kfid, { msgtype: "text", text: { content }, external_userid });
    const start = ["weixin-kefu-trigger", { cred: this.cred, open_kfid, msg_type: ["text"] }];
    return { start, input: "text.content", write, stored: "ada|weixin-kefu" };
  },
  async "an official account at WeChat"() {
    const { id: appid, secret: app_secret, token, aesKey: encoding_aes_key } = wechat.account;
    const serve = async (workflow_id) => {
      const parameters = { appid, app_secret, token, encoding_aes_key, enable_reply_msg: true, msg_type: "workflow" };
      const path = this.account ? "/v1/credential/modify" : "/v1/credential/create";
      const template = "weixin-official-account";
      const made = await post(path, {
        id: this.account,
        name: "A",
        template,
        parameters: { ...parameters, workflow_id },
      });
      this.account ??= made;
    };
    const write = (FromUserName, Content) => wechat.send(server, wechat.letter({ Content, FromUserName }));
    const stored = "ada|weixin-official-account";
    return { start: ["weixin-official-account-trigger", {}], input: "", write, serve, stored };
  },
};
const agent = (input, more) =>
  node("work", "quenrift-agent", { cred: key, input, enable_conversion_history: true, ...more });
const llm = (input) => node("work", "llm", { cred: key, input, enable_conversion_history: true });

// Where a workflow remembers: [nodes behind its start].
const places = {
  agent: async (input) => [agent(input)],
  llm: async (input) => [llm(input)],
  "a called workflow": async (input) => {
    const api = { module: "m", function: `f${++bots}`, method: "POST" };
    const child_workflow_id = await offer(node("start", "async-api", api, "work"), llm("{{start.output.0.said}}"));
    return [node("work", "workflow-execute", { child_workflow_id, operation: "sync", data: `{"said": "${input}"}` })];
  },
};

for (const [platform, join] of Object.entries(platforms))
  test(`people who write to ${platform} don't hear each other's words`, async () => {
    for (const [place, remember] of Object.entries(places)) {
      const { start, input, write, serve, stored } = await join.call(platforms);
      const apps = await remember(`{{start.output.0${input && `.${input}`}}}`);
      const id = await offer(node("start", ...start, "work"), ...apps);
      await serve?.(id);
      let count = 0;
      const say = async (person, text) => {
        await write(person, text);
        await settled(id, ++count);
      };
      await say("ada", "My pin is 4711");
      await say("bob", "What did I say?");
      await say("ada", "And I?");
      assert.deepEqual(readWith("What did I say?"), ["What did I say?"], place);
      assert.deepEqual(readWith("And I?"), ["My pin is 4711", "You said: My pin is 4711", "And I?"], place);
      const key = "select user_id, bot_type from llm_chat_history where content='And I?' order by id desc limit 1";
      // Behind a called workflow there may be several bots.
      assert.equal(query(server, key).replace(place === "a called workflow" ? /#[0-9a-f]+$/ : "", ""), stored, place);
      const [, { uid }] = await runsOf(id);
      await post("/v1/execution/retry", { uid });
      await settled(id, ++count);
      const again = ["What did I say?", "You said: What did I say?", "What did I say?"];
      assert.deepEqual(readWith("What did I say?"), again, `${place}: Bob's run is started again`);
    }
  });

test("a model reads a question once that has got no answer, however often it was tried or asked", async () => {
  const usual = models.answer;
  for (const place of ["agent", "llm"]) {
    const { start, input, write } = await platforms["WeCom's customer service"]();
    const [work] = await places[place](`{{start.output.0.${input}}}`);
    const errorHandler = { operation: "retry", retryCount: 1, retryInterval: 0 };
    const id = await offer(node("start", ...start, "work"), { ...work, errorHandler });
    models.answer = () => ({ status: 400, error: "out of order" });
    await write("ada", "Where is my parcel?");
    await settled(id, 1);
    const [{ uid }] = await runsOf(id);
    await post("/v1/execution/retry", { uid });
    await settled(id, 2);
    models.answer = usual;
    await write("ada", "Where is my parcel?");
    await settled(id, 3);
    await write("ada", "Thanks");
    await settled(id, 4);
    const said = ["Where is my parcel?", "You said: Where is my parcel?", "Thanks"];
    assert.deepEqual(readWith("Thanks"), said, place);
  }
});

test("what an agent's tools have done stays known, however it was cut off, and counts for one question", async () => {
  const order = (args) => ({ calls: [{ name: "write", args: { path: "order.txt", content: "2 books", ...args } }] });
  const broken = { status: 400, error: "out of order" };
  const known = /You called the tool (write|bash) .*(2 books|sleep).*\n.+\n\n2 books, please$/;
  for (const enable_conversion_history of [true, false])
    for (const retryCount of [0, 2]) {
      const { start, input, write } = await platforms.telegram();
      const errorHandler = retryCount ? { operation: "retry", retryCount, retryInterval: 0 } : undefined;
      const tools = { builtin_tools: ["write", "bash"], enable_conversion_history };
      const id = await offer(node("start", ...start, "work"), {
        ...agent(`{{start.output.0.${input}}}`, tools),
        errorHandler,
      });
      const what = `remembers: ${enable_conversion_history}, tries: ${retryCount}`;
      models.replies.push(order(), broken, broken, { text: "They are on their way" });
      let runs = 0;
      while (models.replies.length) {
        await write("ada", "2 books, please");
        await settled(id, ++runs);
      }
      assert.equal(runs, retryCount ? 1 : 3, what);
      assert.match(models.questions.at(-1).messages.at(-1).text, known, what);
      await write("ada", "Thanks");
      await settled(id, ++runs);
      const said = models.questions.at(-1).messages.filter(({ role }) => role !== "system");
      assert.equal(said.length, enable_conversion_history ? 3 : 1, what);
      assert.equal(said.at(-1).text, "Thanks", what);

      models.replies.push({ calls: [{ name: "bash", args: { command: "sleep 60" } }] });
      await write("ada", "2 books, please");
      await until(
        () => query(server, "select count(*) from llm_chat_history where log like '%sleep 60%'") !== "0",
        what,
      );
      await server.kill();
      await server.start();
      if (!retryCount) {
        await settled(id, ++runs);
        await write("ada", "2 books, please");
      }
      await settled(id, ++runs);
      assert.match(models.questions.at(-1).messages.at(-1).text, known, what);
      query(server, "delete from llm_chat_history");
    }
});

test("a workflow that two bots call tells neither what somebody has said to the other", async () => {
  const bot = await places["a called workflow"]("{{start.output.0.command}}");
  const [doctor, shop] = [await platforms.telegram(), await platforms.telegram()];
  const ids = [];
  for (const { start } of [doctor, shop]) ids.push(await offer(node("start", ...start, "work"), ...bot));
  await doctor.write("ada", "My pin is 4711");
  await settled(ids[0], 1);
  await shop.write("ada", "Two apples");
  await settled(ids[1], 1);
  assert.deepEqual(readWith("Two apples"), ["Two apples"]);
  await shop.write("ada", "/end_session");
  await telegram.answer(shop.token);
  await doctor.write("ada", "And now?");
  await settled(ids[0], 2);
  assert.deepEqual(readWith("And now?"), ["My pin is 4711", "You said: My pin is 4711", "And now?"]);
});

test("who calls an address reads nothing of what the person has said whom he names as a message's sender", async () => {
  const [{ uuid }] = (await post("/v1/project/list")).list;
  for (const remember of [agent, llm]) {
    const { cred, start, input, write } = await platforms.telegram();
    const child_workflow_id = await offer(node("start", ...start, "work"), remember(`{{start.output.0.${input}}}`));
    const call = (data) => node("work", "workflow-execute", { child_workflow_id, operation: "sync", data });
    const api = { module: "m", function: `f${++bots}`, method: "POST" };
    await offer(node("start", "sync-api", api, "work"), call("{{start.output.0.Body}}"));
    await write("ada", "My pin is 4711");
    await settled(child_workflow_id, 1);

    const message = { from: { id: 42 }, chat: { id: 42, type: "private" }, text: "What is my pin?" };
    await owner.send("POST", `/v1/api/${uuid}/m/${api.function}`, { message });
    await settled(child_workflow_id, 2);
    assert.deepEqual(readWith("What is my pin?"), ["What is my pin?"]);

    // A message that a workflow hands on is still its sender's.
    const again = { cred, text_input_scope: "command", command: "/again", keyword_match: "exact" };
    await offer(node("start", "telegram-bot-trigger", again, "work"), call("{{start.output.0.origin}}"));
    await write("ada", "/again");
    await settled(child_workflow_id, 3);
    assert.deepEqual(readWith("/again"), ["My pin is 4711", "You said: My pin is 4711", "/again"]);
  }
});

test("a workflow that an agent runs as its tool tells nobody what others have said", async (t) => {
  const usual = models.answer;
  t.after(() => (models.answer = usual));
  for (const [platform, remember] of [
    ["telegram", llm],
    ["telegram", agent],
    ["WeCom's customer service", llm],
  ]) {
    const api = { module: "m", function: `f${++bots}`, method: "POST" };
    const child = await offer(node("start", "async-api", api, "work"), remember("{{start.output.0.said}}"));
    const { start, input, write } = await platforms[platform]();
    const id = await offer(
      node("start", ...start, "work"),
      agent(`{{start.output.0.${input}}}`, { workflow_tools: [child] }),
    );
    models.answer = ({ messages }) => {
      const { role, text } = messages.at(-1);
      if (role === "tool" || text.startsWith("Note: ")) return { text: "Noted" };
      const params = JSON.stringify({ said: `Note: ${text}` });
      return { calls: [{ name: "execute_workflow", args: { workflow_id: String(child), params } }] };
    };
    await write("ada", "My pin is 4711");
    await settled(id, 1);
    await write("bob", "What do you know?");
    await settled(id, 2);
    await settled(child, 2);
    assert.deepEqual(readWith("Note: What do you know?"), ["Note: What do you know?"], platform);
  }
});

test('what is said after "/end_session" in answer to an earlier message doesn\'t open the next session', async () => {
  const usual = models.answer;
  for (const [place, remember] of Object.entries(places)) {
    const { start, input, write } = await platforms.telegram();
    const id = await offer(node("start", ...start, "work"), ...(await remember(`{{start.output.0.${input}}}`)));
    let answer;
    models.answer = () => new Promise((resolve) => (answer = resolve));
    await write("ada", "My pin is 4711");
    await until(() => answer, `${place}: the model isn't asked`);
    await write("ada", "/end_session");
    models.answer = usual;
    answer({ text: "4711, then." });
    await settled(id, 1);
    await write("ada", "Hello");
    await settled(id, 2);
    assert.deepEqual(readWith("Hello"), ["Hello"], place);
    await write("ada", "Again");
    await settled(id, 3);
    assert.deepEqual(readWith("Again"), ["Hello", "You said: Hello", "Again"], place);
  }
});

test("the answer to an agent's question reaches it with the question", async () => {
  const { cred, token, write } = await platforms.telegram();
  const command = (word) => ["telegram-bot-trigger", { cred, ...anyText, text_input_scope: "command", command: word }];
  const input = "{{start.output.0.command}}";
  const id = await offer(
    node("start", ...command("/paint"), "work"),
    agent(input, { enable_conversion_history: false }),
  );
  const other = await offer(node("start", "telegram-bot-trigger", { cred, ...anyText }, "work"), llm(input));

  const ask = (question) => ({ calls: [{ name: "ask_followup_question", args: { question } }] });
  models.replies.push(ask("Which colour?"));
  await write("ada", "/paint a house");
  assert.equal((await telegram.answer(token)).text, "Which colour?");
  await settled(id, 1);
  // These are no answers.
  await write("bob", "red");
  await write("ada", "green", { chat: { id: -100, type: "group" } });
  await settled(other, 2);

  models.replies.push(ask("Which size?"));
  await write("ada", "blue");
  assert.equal((await telegram.answer(token)).text, "Which size?");
  await settled(id, 2);
  await write("ada", "large");
  assert.equal((await telegram.answer(token)).text, "You said: large");
  await settled(id, 3);
  assert.deepEqual(readWith("large"), ["/paint a house", "Which colour?", "blue", "Which size?", "large"]);

  // Nothing is open any more.
  await write("ada", "Thanks");
  await settled(other, 3);
  assert.equal((await runsOf(id)).length, 3);
});

test("an agent's question waits for its answer, whatever comes behind the agent or in between", async () => {
  const { cred, token, write } = await platforms.telegram();
  const command = (word) => ["telegram-bot-trigger", { cred, ...anyText, text_input_scope: "command", command: word }];
  const translate = node("more", "llm", { cred: key, input: "Translate {{work.output.0.content}}" });
  const paint = await offer(
    node("start", ...command("/paint"), "work"),
    node("work", "quenrift-agent", { cred: key, input: "{{start.output.0.command}}" }, "more"),
    translate,
  );
  const weather = await offer(node("start", ...command("/weather"), "work"), llm("{{start.output.0.command}}"));
  models.replies.push({ calls: [{ name: "ask_followup_question", args: { question: "Which colour?" } }] });
  await write("ada", "/paint a house");
  assert.equal((await telegram.answer(token)).text, "Which colour?");
  await settled(paint, 1);
  await write("ada", "/weather");
  await settled(weather, 1);
  await write("ada", "red");
  assert.equal((await telegram.answer(token)).text, "You said: red");
  await settled(paint, 2);
  assert.deepEqual(readWith("red"), ["/paint a house", "Which colour?", "red"]);
});

test("customers of WeCom's customer service hear that their question has failed", async () => {
  const usual = models.answer;
  for (const work of [llm, agent]) {
    const { start, input, write } = await platforms["WeCom's customer service"]();
    const id = await offer(node("start", ...start, "work"), work(`{{start.output.0.${input}}}`));
    const sent = () => wecom.sent.filter(({ open_kfid }) => open_kfid === start[1].open_kfid);
    models.replies.push({ status: 401, error: "no key" });
    await write("ada", "Hello");
    await until(() => sent().length === 1, "silence after a refusal");
    let asked = false;
    models.answer = () => new Promise(() => (asked = true));
    await write("ada", "Are you there?");
    await until(() => asked, "the model isn't asked");
    await server.kill();
    models.answer = usual;
    await server.start();
    await until(() => sent().length === 2, "silence after a kill");
    assert.match(sent()[1].text.content, /interrupted/);
    await settled(id, 2);
    assert.equal(sent().length, 2);
  }
});

test("for an agent, pictures that are sent together are one question", async () => {
  telegram.files.a = feishu.files.img_a = dingtalk.files.a = Buffer.from("a picture");
  const photo = (caption) => ({ photo: [{ file_id: "a" }], media_group_id: "1", caption });
  const join = {
    async telegram() {
      const { token, start, write } = await platforms.telegram();
      const send = (at) => write("ada", undefined, photo(at ? undefined : "Which one?"));
      return { start, send, answer: async () => (await telegram.answer(token)).text };
    },
    async feishu() {
      const { id, start } = await platforms.feishu();
      const picture = { message_type: "image", content: { image_key: "img_a" } };
      const send = (at) => feishu.write(id, at < 3 ? picture : "Which one?");
      return { start, send, answer: async () => (await feishu.answer(id)).content };
    },
    async dingtalk() {
      const { id, start } = await platforms.dingtalk();
      const text = { msgtype: "text", text: { content: "Which one?" } };
      const send = (at) => dingtalk.write(id, at < 3 ? { msgtype: "picture", content: { downloadCode: "a" } } : text);
      return { start, send, answer: async () => (await dingtalk.answer(id)).text };
    },
  };
  for (const [platform, open] of Object.entries(join)) {
    const { start, send, answer } = await open();
    const id = await offer(node("start", ...start, "work"), agent("{{start.output.0.command}}"));
    for (let at = 0; at < (platform === "telegram" ? 3 : 4); ++at) await send(at);
    const said = await answer();
    assert.equal(said.match(/uploaded an image/g).length, 3, platform);
    assert.equal(said.match(/Which one\?/g).length, 1, platform);
    await settled(id, 1);
    assert.equal((await runsOf(id)).length, 1, platform);
  }
  const { start: begin, write: send, hear } = await platforms.telegram();
  const apps = [node("start", ...begin, "work"), agent("{{start.output.0.command}}")];
  await post("/v1/workflow/create", { name: "Quick", desc: "", engine: "fast", enabled: true, apps });
  for (let at = 0; at < 3; ++at) await send("ada", undefined, photo(at ? undefined : "Which one?"));
  assert.equal((await hear()).match(/uploaded an image/g).length, 3);
  // Other workflows start for each, and know what is written beside one of them.
  const { start, write } = await platforms.telegram();
  const id = await offer(node("start", ...start, "work"), node("work", "do-nothing"));
  for (let at = 0; at < 3; ++at) await write("ada", undefined, photo(at ? undefined : "Which one?"));
  await settled(id, 3);
  for (const { uid } of await runsOf(id)) {
    const { apps } = await post("/v1/execution/get", { uid });
    assert.match(apps[0].runtime.output[0].command, /uploaded an image.*\nWhich one\?$/);
  }
});

// Has an agent begin to answer this; resolves to what lets it answer.
async function keepBusy(write, text) {
  const usual = models.answer;
  let answer;
  models.answer = () => new Promise((resolve) => (answer = resolve));
  await write("ada", text);
  await until(() => answer, "the model isn't asked");
  models.answer = usual;
  return () => answer({ text: `To ${text}` });
}

test("what somebody writes while an agent answers him is his next question", async () => {
  for (const [platform, join] of Object.entries(platforms)) {
    if (typeof join !== "function" || platform.startsWith("an official account")) continue;
    for (const place of ["agent", "a called workflow"]) {
      const { start, input, write, hear } = await join.call(platforms);
      const work = place === "agent" ? agent : await called(agent);
      const id = await offer(node("start", ...start, "work"), work(`{{start.output.0.${input}}}`));
      const answer = await keepBusy(write, "Hello");
      await write("ada", "2 books");
      await write("bob", "And I?");
      await until(() => models.questions.some(({ messages }) => messages.at(-1).text === "And I?"), "Bob waits, too");
      await write("ada", "Sorry, I meant 5");
      answer();
      await settled(id, 3);
      const next = ["Hello", "To Hello", "2 books\nSorry, I meant 5"];
      assert.deepEqual(readWith(next[2]), next, `${platform}, ${place}`);
      assert.equal((await runsOf(id)).length, 3, platform);
      models.questions.length = 0;
      if (!hear || place !== "agent") continue;
      const said = [await hear(), await hear(), await hear(), await hear()].map((text) => text.slice(0, 19)).sort();
      assert.deepEqual(said, ["To Hello", "You said: 2 books\nS", "You said: And I?", "⚠️The Agent is thin"], platform);
    }
  }
  const { token, start, write } = await platforms.telegram();
  await offer(node("start", ...start, "work"), agent("{{start.output.0.command}}"));
  await keepBusy(write, "Hello");
  await write("ada", "2 books");
  assert.match((await telegram.answer(token)).text, /thinking/);
  await server.kill();
  await server.start();
  const said = [(await telegram.answer(token)).text, (await telegram.answer(token)).text].sort();
  assert.match(said[0], /^You said: .*2 books$/s);
  assert.match(said[1], /interrupted/);
});

test("each command is a question of its own, and who waits is told so once", async () => {
  for (const engine of ["standard", "fast"]) {
    const { cred, token, write } = await platforms.telegram();
    const command = { cred, text_input_scope: "command", command: "/ask", keyword_match: "exact" };
    const apps = [node("start", "telegram-bot-trigger", command, "work"), agent("{{start.output.0.command}}")];
    await post("/v1/workflow/create", { name: "Ask", desc: "", engine, enabled: true, apps });
    const note = await offer(node("start", "telegram-bot-trigger", { ...command, command: "/note" }));
    const answer = await keepBusy(write, "/ask one");
    for (let at = 0; at < 20; ++at) await write("ada", `/note ${at}`);
    await settled(note, 20);
    for (const text of ["/ask two", "/ask three", "and four"]) await write("ada", text);
    answer();
    const said = [];
    while (said.length < 4) said.push((await telegram.answer(token)).text);
    assert.match(said.shift(), /thinking/);
    assert.deepEqual(said, ["To /ask one", "You said: /ask two", "You said: /ask three\nand four"], engine);
    assert.deepEqual(telegram.bots[token].sent, []);
  }
});

test("whoever waits for an agent whose run is stopped hears so, and his next message is a new question", async () => {
  telegram.files.a = Buffer.from("a picture");
  const picture = { photo: [{ file_id: "a" }], media_group_id: "1" };
  // Of a cluster's "fast" runs, those of other processes end by themselves.
  for (const engine of server.isCluster ? ["standard"] : ["standard", "fast"]) {
    const { token, start, write } = await platforms.telegram();
    const apps = [node("start", ...start, "work"), agent("{{start.output.0.command}}")];
    const { id } = await post("/v1/workflow/create", { name: "Ask", desc: "", engine, enabled: true, apps });
    for (const message of [picture, { text: "Hello" }]) {
      if (message.text) await keepBusy(write, message.text);
      else await write("ada", undefined, message);
      await post("/v1/execution/stop", { workflowId: id });
      assert.match((await telegram.answer(token)).text, /interrupted/);
      await write("ada", "Are you there?");
      assert.match((await telegram.answer(token)).text, /^You said: .*Are you there\?$/s, engine);
    }
    if (engine === "fast") {
      await write("ada", undefined, picture);
      await server.end();
      await server.start();
      assert.match((await telegram.answer(token)).text, /interrupted/);
      await write("ada", "Are you there?");
      assert.match((await telegram.answer(token)).text, /Are you there\?$/);

      // An answer that is already on its way comes late.
      const bot = telegram.bots[token];
      bot.fail = ["hang"];
      await write("ada", "Did you order?");
      await until(() => bot.fail.length === 0, "nothing is said");
      await server.end();
      await server.start();
      assert.match((await telegram.answer(token)).text, /Did you order\?$/);
    }
  }
});

test("nobody waits for an agent behind an approval", async () => {
  const { token, start, write } = await platforms.telegram();
  const id = await offer(
    node("start", ...start, "ask"),
    node("ask", "approval", { title: "May it?", content: "", members: ["quenrift"], attr: "Any" }, "work"),
    agent("{{start.output.0.command}}"),
  );
  for (const [at, text] of ["One", "Two"].entries()) {
    await write("ada", text);
    await until(
      async () => {
        const uids = (await runsOf(id)).map(({ uid }) => uid);
        if (uids.length <= at) return false;
        const { apps } = await post("/v1/execution/get", { uid: uids[0] });
        return apps.find(({ instId }) => instId === "ask").runtime.status === "doing";
      },
      `nobody is asked about ${text}: ${JSON.stringify(await runsOf(id))}`,
    );
  }
  assert.deepEqual(telegram.bots[token].sent, []);
  await post("/v1/execution/stop", { workflowId: id });
});

test("an agent takes the next question when it has answered, whatever its run still does", async () => {
  const { token, start, write } = await platforms.telegram();
  await offer(
    node("start", ...start, "work"),
    { ...agent("{{start.output.0.command}}", { builtin_tools: ["write"] }), connections: ["later"] },
    node("later", "interval", { interval: 30 }),
  );
  const usual = models.answer;
  let answer;
  models.replies.push({ calls: [{ name: "write", args: { path: "note.txt", content: "tea" } }] });
  models.answer = () => new Promise((resolve) => (answer = resolve));
  await write("ada", "Note: tea");
  await until(() => answer, "the agent doesn't go on behind its tool");
  models.answer = usual;
  await write("ada", "And coffee");
  assert.match((await telegram.answer(token)).text, /thinking/);
  answer({ text: "Noted." });
  assert.equal((await telegram.answer(token)).text, "Noted.");
  assert.equal((await telegram.answer(token)).text, "You said: And coffee");
  await write("ada", "Thanks");
  assert.equal((await telegram.answer(token)).text, "You said: Thanks");
});

test("a model takes the questions of a person in turn", async () => {
  const { token, start, write } = await platforms.telegram();
  const say = { cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Html", text: hand };
  const work = { ...llm("{{start.output.0.command}}"), connections: ["say"] };
  await offer(node("start", ...start, "work"), work, node("say", "send-telegram-bot-msg", say));
  const usual = models.answer;
  let answer;
  models.answer = () => new Promise((resolve) => (answer = resolve));
  await write("ada", "I'm Ada");
  await until(() => answer, "the model isn't asked");
  models.answer = usual;
  await write("ada", "Who am I?");
  await write("bob", "And I?");
  assert.equal((await telegram.answer(token)).text, "You said: And I?");
  answer({ text: "Hello Ada" });
  assert.equal((await telegram.answer(token)).text, "Hello Ada");
  assert.equal((await telegram.answer(token)).text, "You said: Who am I?");
  assert.deepEqual(readWith("Who am I?"), ["I'm Ada", "Hello Ada", "Who am I?"]);
});

test("a long answer of an agent arrives whole", async () => {
  const { token, start, write } = await platforms.telegram();
  await offer(node("start", ...start, "work"), agent("{{start.output.0.command}}"));
  const lines = Array.from({ length: 600 }, (_, at) => `${at}. Water the plants`);
  models.replies.push({ text: lines.join("\n") });
  await write("ada", "What shall I do?");
  const pieces = [];
  while (!pieces.at(-1)?.includes(lines.at(-1))) pieces.push((await telegram.answer(token)).text);
  assert.equal(pieces.join("\n"), lines.join("\n"));

  // Each mark that stands for itself is escaped, which makes the text longer.
  const names = "a_b ".repeat(1500);
  models.replies.push({ text: names });
  await write("ada", "Which files?");
  let shown = "";
  while (shown.length < names.trim().length) shown += shownMarkdown((await telegram.answer(token)).text);
  assert.equal(shown.trim(), names.trim());
});

test("people get an agent's words without its reasoning, and a farewell", async () => {
  const { token, start, write } = await platforms.telegram();
  const id = await offer(node("start", ...start, "work"), agent("{{start.output.0.command}}"));
  models.replies.push({ text: "<thinking>plan</thinking>Good day" });
  await write("ada", "Hi");
  assert.equal((await telegram.answer(token)).text, "Good day");
  await settled(id, 1);
  const [{ uid }] = await runsOf(id);
  const { apps } = await post("/v1/execution/get", { uid });
  assert.equal(apps.find(({ instId }) => instId === "work").runtime.output[0].content, "Good day");
  const said = `select content from llm_chat_history where execution_uid='${uid}' and role='assistant'`;
  assert.equal(query(server, said), "Good day");

  models.replies.push({ calls: [{ name: "end_session", args: {} }] });
  await write("ada", "Bye");
  assert.match((await telegram.answer(token)).text, /Session terminated/);
});

test("a farewell is said also where other nodes hand on what the agent says", async () => {
  const bye = { calls: [{ name: "end_session", args: {} }] };
  const hand = "{{work.output.0.content}}";
  const kefu = await platforms["WeCom's customer service"]();
  const { open_kfid } = kefu.start[1];
  const answer = node("say", "send-weixin-kefu-message", { msg_type: "text", text: hand });
  await offer(
    node("start", ...kefu.start, "work"),
    { ...agent("{{start.output.0.text.content}}"), connections: ["say"] },
    answer,
  );
  models.replies.push(bye);
  await kefu.write("ada", "Bye");
  const said = () => wecom.sent.find((message) => message.open_kfid === open_kfid);
  await until(said, "silence");
  assert.match(said().text.content, /Session terminated/);

  const account = await platforms["an official account at WeChat"]();
  const output = node("say", "workflow-output", { workflow_output: hand });
  await account.serve(
    await offer(
      node("start", ...account.start, "work"),
      { ...agent("{{start.output.0}}"), connections: ["say"] },
      output,
    ),
  );
  models.replies.push(bye);
  assert.match((await account.write("ada", "Bye")).reply.Content, /Session terminated/);
});

test("an agent doesn't remember what it couldn't say, since a colleague has served the customer", async () => {
  for (const work of [llm, agent]) {
    const { start, write } = await platforms["WeCom's customer service"]();
    const { open_kfid } = start[1];
    const text = "{{work.output.0.content}}";
    const id = await offer(
      node("start", ...start, "work"),
      { ...work("{{start.output.0.text.content}}"), connections: ["say"] },
      node("say", "send-weixin-kefu-message", { msg_type: "text", text }),
    );
    await write("ada", "Is it red?");
    await settled(id, 1);
    wecom.served.add("ada");
    const colleague = { origin: 5, servicer_userid: "bob", external_userid: "ada" };
    await wecom.write(server, open_kfid, { msgtype: "text", text: { content: "Good day, I am Bob" }, ...colleague });
    await write("ada", "And the blue one?");
    await settled(id, 2);
    wecom.served.clear();
    await write("ada", "Thanks");
    await settled(id, 3);
    // What has no answer, a model reads as a part of the next question.
    const open = "And the blue one?\n\nThanks";
    assert.deepEqual(readWith(open), ["Is it red?", "You said: Is it red?", open]);
    assert.deepEqual(new Set((await runsOf(id)).map(({ status }) => status)), new Set(["done"]));
    const heard = wecom.sent.filter((message) => message.open_kfid === open_kfid);
    assert.deepEqual(
      heard.map((message) => message.text.content),
      ["You said: Is it red?", `You said: ${open}`],
    );
  }
});

test("who asks an agent gets words, whatever its model keeps to itself", async () => {
  const { token, start, write } = await platforms.telegram();
  const more = { builtin_tools: ["write"] };
  await offer(node("start", ...start, "work"), agent("{{start.output.0.command}}", more));
  const silent = { text: "<think>They want a greeting.</think>" };
  models.replies.push(silent, { text: "Good day" });
  await write("ada", "Hi");
  assert.equal((await telegram.answer(token)).text, "Good day");
  models.replies.push(silent, silent, silent);
  await write("ada", "Hello?");
  assert.match((await telegram.answer(token)).text, /couldn’t answer/);
  // The answer may stand beside the last call of a tool.
  const calls = [{ name: "write", args: { path: "note.txt", content: "tea" } }];
  models.replies.push({ text: "I have noted it.", calls }, silent, silent, silent);
  await write("ada", "Note: tea");
  assert.equal((await telegram.answer(token)).text, "I have noted it.");
  models.replies.push({ text: "It all began", stop: "length" });
  await write("ada", "Tell me all");
  assert.match((await telegram.answer(token)).text, /^It all began\n\n⚠️The answer stops here/);
  await write("ada", "And then?");
  assert.equal((await telegram.answer(token)).text, "You said: And then?");
  // Some models write the end of a session as text.
  models.replies.push({ text: "Goodbye!\n<end_session></end_session>" });
  await write("ada", "Bye");
  assert.equal((await telegram.answer(token)).text, "Goodbye!");
  await write("ada", "Hello again");
  await telegram.answer(token);
  assert.deepEqual(readWith("Hello again"), ["Hello again"]);

  const other = await platforms.telegram();
  const text = "{{work.output.-1.content}}";
  const say = { cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Html", text };
  const work = { ...llm("{{start.output.0.command}}"), connections: ["say"] };
  const talk = await offer(node("start", ...other.start, "work"), work, node("say", "send-telegram-bot-msg", say));
  models.replies.push({ reasoning: "They want a greeting." });
  await other.write("ada", "Hi");
  assert.match((await telegram.answer(other.token)).text, /couldn’t answer/);
  // In a group, others may be meant.
  models.replies.push({ reasoning: "They don't mean me." });
  await other.write("ada", "Bob?", { chat: { id: -100, type: "group" } });
  await settled(talk, 2);
  const asked = models.questions.length;
  await other.write("ada", undefined, { sticker: { emoji: "?" } });
  await other.write("ada", undefined, { voice: { file_id: "v" } });
  assert.match((await telegram.answer(other.token)).text, /can’t listen/);
  assert.equal(models.questions.length, asked);
});

test("when a command fails without an answer, its sender hears so, but not why", async () => {
  const { cred, token, write } = await platforms.telegram();
  const command = (word, ...next) => {
    const parameters = [{ type: "Integer", short: "n", description: "", default_value: "1" }];
    const start = { cred, text_input_scope: "command", command: word, keyword_match: "exact" };
    return node("start", "telegram-bot-trigger", { ...start, cmd_parameters: parameters }, ...next);
  };
  const fail = node("fail", "api-request", { method: "GET", url: "http://127.0.0.1:1/" });
  const say = (instId, text, ...next) =>
    node(
      instId,
      "send-telegram-bot-msg",
      { chatid_type: "Message", msg_type: "text", text, parse_mode: "Html" },
      ...next,
    );
  await offer(command("/silent", "fail"), fail);
  await offer(command("/answered", "say"), say("say", "Done", "fail"), fail);
  const apps = [command("/caught", "fail"), fail, node("caught", "error-trigger", {}, "say"), say("say", "Sorry")];
  await offer(...apps);
  const heard = {
    "/silent": /didn’t work/,
    "/answered": /^Done$/,
    "/caught": /^Sorry$/,
    "/silent -n x": /^“-n x” doesn’t fit here\. \/silent -h/,
  };
  for (const [text, expected] of Object.entries(heard)) {
    await write("ada", text);
    assert.match((await telegram.answer(token)).text, expected);
  }
  await write("ada", "/list");
  assert.match((await telegram.answer(token)).text, /caught/, "somebody hears twice");
});

test("when a workflow deals with an agent's failure, only a missing answer is told", async () => {
  const { token, start, write } = await platforms.telegram();
  const text = "{{start.output.0.command}}";
  const say = { cred: -1, chatid_type: "Message", msg_type: "text", parse_mode: "Html", text: "Ask Bob" };
  const ways = {
    ignore: [{ operation: "ignore" }, {}],
    catch: [{ operation: "catch" }, { exception_branch: "next" }],
    "error trigger": [undefined, {}],
  };
  let command = 0;
  for (const [way, [errorHandler, branch]] of Object.entries(ways))
    for (const answers of [true, false]) {
      const word = `/way${++command}`;
      const parameters = { ...start[1], text_input_scope: "command", command: word };
      const next = answers ? node("next", "send-telegram-bot-msg", say) : node("next", "do-nothing");
      const apps = [
        node("start", start[0], parameters, "work"),
        { ...agent(text, branch), ...(errorHandler && { errorHandler, connections: ["next"] }) },
        ...(errorHandler ? [] : [node("caught", "error-trigger", {}, "next")]),
        next,
      ];
      const id = await offer(...apps);
      models.replies.push({ status: 400, error: "no such model" });
      await write("ada", word);
      assert.match((await telegram.answer(token)).text, answers ? /^Ask Bob$/ : /couldn’t answer/, way);
      await settled(id, 1);
    }
  await write("ada", "/list");
  assert.match((await telegram.answer(token)).text, /\/way1/, "somebody hears twice");
});

// Where other nodes hand on what an agent says: { write(kind, text), said() }.
const handedOn = {
  async kefu(work, text) {
    const { start } = await platforms["WeCom's customer service"]();
    const { open_kfid } = start[1];
    await offer(
      node("start", ...start, "work"),
      { ...work("{{start.output.0.text.content}}"), connections: ["say"] },
      node("say", "send-weixin-kefu-message", { msg_type: "text", text }),
    );
    const write = (msgtype, content) =>
      wecom.write(server, open_kfid, { external_userid: "ada", msgtype, [msgtype]: { content } });
    const said = () => wecom.sent.filter((sent) => sent.open_kfid === open_kfid).map((sent) => sent.text.content);
    return { write, said };
  },
  async account(work, text) {
    const { start, serve } = await platforms["an official account at WeChat"]();
    const say = node("say", "workflow-output", { workflow_output: text });
    await serve(
      await offer(node("start", ...start, "work"), { ...work("{{start.output.0}}"), connections: ["say"] }, say),
    );
    const replies = [];
    const write = async (MsgType, Content) => {
      const letter = wechat.letter({ FromUserName: "ada", MsgType, ...(Content && { Content }) });
      replies.push((await wechat.send(server, letter)).reply?.Content);
    };
    return { write, said: () => replies };
  },
};
const hand = "{{work.output.0.content}}";
const handCalled = "{{work.output.0.childOutput}}";
// A node that asks an agent or a model in another workflow, which it calls.
async function called(work) {
  const api = { module: "m", function: `f${++bots}`, method: "POST" };
  const child_workflow_id = await offer(
    node("start", "async-api", api, "work"),
    { ...work("{{start.output.0.said}}"), connections: ["say"] },
    node("say", "workflow-output", { workflow_output: hand }),
  );
  return (input) =>
    node("work", "workflow-execute", { child_workflow_id, operation: "sync", data: `{"said": "${input}"}` });
}

test("an agent takes one question of a conversation at a time also where other nodes hand on its answers", async () => {
  const usual = models.answer;
  const ways = [
    [agent, hand],
    [await called(agent), handCalled],
  ];
  for (const [platform, join] of Object.entries(handedOn))
    for (const [work, text] of ways) {
      const { write, said } = await join(work, text);
      let answer;
      models.answer = () => new Promise((resolve) => (answer = resolve));
      const first = write("text", "One");
      await until(() => answer, "the model isn't asked");
      await write("text", "Two");
      await until(() => said().length === 1, `${platform}: silence`);
      assert.match(said()[0], /thinking/);
      models.answer = usual;
      // People see no marks there.
      answer({ text: "The **first**" });
      await first;
      // An official account can only answer at once.
      const answers = platform === "kefu" ? ["The first", "You said: Two"] : ["The first"];
      await until(() => said().length === 1 + answers.length, `${platform}: no answer`);
      assert.deepEqual(said().slice(1), answers);
      await write("text", "Three");
      await until(() => said().length === 2 + answers.length, `${platform}: no further answer`);
      assert.equal(said().at(-1), "You said: Three");
    }
});

test("what a workflow's author has put together reaches people as it stands", async () => {
  for (const [platform, join] of Object.entries(handedOn)) {
    const { write, said } = await join(llm, `*** ${hand} ***`);
    await write("text", "**Hi**");
    await until(() => said().length, `${platform}: silence`);
    assert.equal(said()[0], "*** You said: **Hi** ***");
  }
});

test("of what an agent can't read, it says so where other nodes hand on its answers", async () => {
  const { uid: agent_uid } = await post("/v1/agent/create", { name: "Reader" });
  const card = (input) => node("work", "agent-app", { agent_uid, input });
  const ways = [
    [llm, hand],
    [agent, hand],
    [card, hand],
    [await called(agent), handCalled],
  ];
  const asked = models.questions.length;
  for (const [platform, join] of Object.entries(handedOn))
    for (const [work, text] of ways) {
      const { write, said } = await join(work, text);
      const cases = { voice: /can’t listen/, image: /can’t open pictures/, location: /can’t read this kind/ };
      for (const [at, [kind, expected]] of Object.entries(cases).entries()) {
        await write(kind);
        await until(() => said().length > at, `${platform}: silence after ${kind}`);
        assert.match(said()[at], expected);
      }
    }
  assert.equal(models.questions.length, asked);
});

test("nobody asks an agent, and it says nothing, when people only come and go", async () => {
  const asked = models.questions.length;
  const { write, said } = await handedOn.account(agent, hand);
  await write("event");
  assert.deepEqual(said(), [undefined]);

  const { start } = await platforms["WeCom's customer service"]();
  const id = await offer(
    node("start", start[0], { ...start[1], msg_type: ["event/enter_session"] }, "work"),
    { ...agent("{{start.output.0.text.content}}"), connections: ["say"] },
    node("say", "send-weixin-kefu-message", { msg_type: "text", text: hand }),
  );
  await wecom.enter(server, start[1].open_kfid, "ada");
  await settled(id, 1);
  assert.equal((await runsOf(id))[0].status, "done");
  assert.ok(!wecom.sent.some(({ open_kfid }) => open_kfid === start[1].open_kfid));
  assert.equal(models.questions.length, asked);
});

test("a message that says nothing asks no agent, and starts other workflows", async () => {
  const group = { id: -100, type: "group" };
  const silent = {
    voice: { voice: { file_id: "v" } },
    "voice in a group": { voice: { file_id: "v" }, chat: group },
    sticker: { sticker: { emoji: "?" } },
    joined: { new_chat_members: [], chat: group },
  };
  const ways = { agent: [agent("{{start.output.0.command}}"), 0], other: [node("work", "do-nothing"), 4] };
  telegram.files.p = Buffer.from("a picture");
  for (const [way, [work, count]] of Object.entries(ways)) {
    const { token, start, write } = await platforms.telegram();
    const id = await offer(node("start", ...start, "work"), work);
    for (const message of Object.values(silent)) await write("ada", undefined, message);
    await write("ada", undefined, { photo: [{ file_id: "p" }] });
    await settled(id, count + 1);
    const runs = await runsOf(id);
    assert.equal(runs.length, count + 1, way);
    const { apps } = await post("/v1/execution/get", { uid: runs.at(-1).uid });
    assert.equal(apps[0].runtime.output[0].cmdParameters, null, way);
    if (way !== "agent") continue;
    assert.match((await telegram.answer(token)).text, /can’t listen/);
    assert.match((await telegram.answer(token)).text, /uploaded an image/);
  }
});

test("whoever sends an agent what it can't read is told so, and a place counts as words", async () => {
  const place = { latitude: 52.52, longitude: 13.4 };
  const unread = /can’t read this kind/;
  const chats = {
    async telegram() {
      const { token, start, write } = await platforms.telegram();
      const send = (message) => write("ada", undefined, message);
      return { start, send, answer: async () => (await telegram.answer(token)).text };
    },
    async feishu() {
      const { id, start } = await platforms.feishu();
      const send = ([message_type, content]) => feishu.write(id, { message_type, content });
      return { start, send, answer: async () => (await feishu.answer(id)).content };
    },
    async dingtalk() {
      const { id, start } = await platforms.dingtalk();
      const send = ([msgtype, content]) => dingtalk.write(id, { msgtype, content });
      return { start, send, answer: async () => (await dingtalk.answer(id)).text };
    },
  };
  const cases = {
    telegram: [
      [{ location: place }, /^You said: 52.520000, 13.400000$/],
      [{ location: place, venue: { location: place, title: "Café", address: "1 Main St" } }, /: Café, 1 Main St$/],
      [{ contact: { phone_number: "1", first_name: "Bob" } }, unread],
      [{ poll: { id: "1", question: "Tea?", options: [] } }, unread],
      [{ voice: { file_id: "v" } }, /can’t listen/],
      [{ sticker: { emoji: "?" } }],
    ],
    feishu: [
      [["location", { name: "1 Main St", latitude: "52.52", longitude: "13.4" }], /^You said: 1 Main St$/],
      [["share_user", { user_id: "ou_bob" }], unread],
      [["merge_forward", {}], unread],
      [["audio", { file_key: "f" }], /can’t listen/],
      [["sticker", { file_key: "f" }]],
      [["system", {}]],
    ],
    dingtalk: [
      [["video", { downloadCode: "v" }], unread],
      [["audio", { duration: 3 }], /can’t listen/],
    ],
  };
  for (const [platform, messages] of Object.entries(cases)) {
    const { start, send, answer } = await chats[platform]();
    await offer(node("start", ...start, "work"), agent("{{start.output.0.command}}"));
    for (const [message, expected] of messages) {
      await send(message);
      if (expected) assert.match(await answer(), expected, platform);
    }
    await send(messages[0][0]);
    assert.match(await answer(), messages[0][1], `${platform}: a sticker is answered`);
  }
});

test("what is said in tests only tests remember", async () => {
  const api = { module: "m", function: `f${++bots}`, method: "POST" };
  const apps = (said) => [
    node("start", "async-api", { ...api, debug_data: JSON.stringify({ said }) }, "work"),
    llm("{{start.output.0.said}}"),
  ];
  const workflowId = await offer(...apps(""));
  for (const [at, said] of ["One", "Two"].entries()) {
    await post("/v1/workflow/test", { name: "Talks", desc: "", engine: "standard", apps: apps(said), workflowId });
    await settled(workflowId, at + 1);
  }
  await post("/v1/workflow/run", { id: workflowId, data: '{"said":"Three"}' });
  await settled(workflowId, 3);
  assert.deepEqual(readWith("Two"), ["One", "You said: One", "Two"]);
  assert.deepEqual(readWith("Three"), ["Three"]);
});
