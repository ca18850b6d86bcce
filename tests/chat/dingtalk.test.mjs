// People write to the robots of DingTalk's apps.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { addKey } from "../agents/chats.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playDingtalk } from "../support/chat/dingtalk.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";

let dingtalk, models, server, owner, cred, wrong;

const addApp = async (somebody, client_id, more = {}) => {
  const { secret: client_secret, robotCode: robot_code } = dingtalk.bots[client_id] ?? dingtalk.addBot(client_id);
  const parameters = { client_id, client_secret, robot_code, enable_builtin_cmd: true, ...more };
  const created = await somebody.post("/v1/credential/create", {
    name: client_id,
    template: "dingtalk-app",
    parameters,
  });
  assert.equal(created.error, undefined);
  return created;
};
// A workflow that starts with a command, or with any text for the command "/".
const offer = async (somebody, command, parameters, ...apps) => {
  const text_input_scope = command === "/" ? "any" : "command";
  const start = { text_input_scope, command, keyword_match: "exact", ...parameters };
  const first = node("start", "dingtalk-bot-trigger", start, ...apps.slice(0, 1).map(({ instId }) => instId));
  const document = { name: `Workflow of ${command}`, desc: "", engine: "standard", enabled: true };
  const { id, error } = await somebody.post("/v1/workflow/create", { ...document, apps: [first, ...apps] });
  assert.equal(error, undefined);
  return id;
};
// Resolves to the outputs of the start nodes of a workflow's runs, the newest first, once there are so many.
const heard = async (somebody, workflowId, count = 1) => {
  let runs;
  await until(async () => {
    runs = (await somebody.post("/v1/execution/list", { workflowId, limit: 50, offset: 0 })).list ?? [];
    return runs.length >= count && runs.every(({ status }) => ["done", "error"].includes(status));
  }, `no ${count} runs`);
  assert.equal(runs.length, count);
  const read = ({ uid }) => somebody.post("/v1/execution/get", { uid });
  return (await Promise.all(runs.map(read))).map(({ apps }) => apps[0].runtime.output?.[0]);
};

before(async () => {
  [dingtalk, models] = await Promise.all([playDingtalk(), startModels()]);
  server = await startServer({ settings: `${dingtalk.settings}\n${models.settings}` });
  owner = await administrator(server);
  cred = await addApp(owner, "main", { help_cmd_tip: "Write\n/order" });
  await addApp(owner, "mute");
  await dingtalk.listening("mute");
  dingtalk.bots.mute.streams[0].isMute = true;
  dingtalk.addBot("wrong");
  wrong = await addApp(owner, "wrong", { client_secret: "planted-secret" });
});
after(async () => {
  await server?.stop();
  dingtalk?.stop();
  models?.stop();
});

test("a command starts its workflow once, however often it is delivered", async () => {
  const cmd_parameters = [{ type: "Integer", short: "n", description: "How many", default_value: "1" }];
  const id = await offer(owner, "/order", { cred, cmd_parameters });
  await dingtalk.write("main", " /order -n 2", { times: 3 });
  const [output] = await heard(owner, id);
  assert.deepEqual(output, {
    command: "/order -n 2",
    cmdParameters: { n: 2 },
    message: { text: "/order -n 2", type: "text" },
    from: { id: "ada", username: "Ada", chatType: "private" },
    origin: "",
    files: [],
  });

  const asked = await dingtalk.write("main", "/help");
  const help = { to: "session", session: asked.msgId, title: "===== help =====", text: "Write\n\n/order" };
  assert.deepEqual(await dingtalk.answer("main"), help);
  dingtalk.fail.push(500, { status: 200, errcode: 88, sub_code: "90018", errmsg: "ding talk error[subcode=90018]" });
  await dingtalk.write("main", "/order -x 2");
  assert.match((await dingtalk.answer("main")).text, /-x/);
});

test("whoever may only read a run doesn't learn the address that lets him write to its chat", async () => {
  const ora = await colleague(server, owner, "ora");
  const client = await addApp(ora, "read");
  const id = await offer(ora, "/", { cred: client });
  await dingtalk.write("read", "Hello");
  await heard(ora, id);
  const { list } = await ora.post("/v1/execution/list", { workflowId: id, limit: 1, offset: 0 });
  const reader = await colleague(server, owner, "rita");
  const { url } = await ora.post("/v1/project/createInviteUrl", { uuid: ora.project });
  await reader.get(new URL(url).pathname);
  reader.headers = { Project: ora.project };
  for (const [somebody, isShown] of [
    [ora, true],
    [reader, false],
  ]) {
    const { triggerData } = await somebody.post("/v1/execution/get", { uid: list[0].uid });
    assert.equal(JSON.parse(triggerData).text.content, "Hello");
    assert.equal(JSON.parse(triggerData).sessionWebhook !== "****", isShown);
  }
});

test("files and pictures lie in the project's folder before the workflow sees them", async () => {
  const client = await addApp(owner, "files");
  const id = await offer(owner, "/", { cred: client });
  Object.assign(dingtalk.files, { a: "first", b: "second", c: "third" });
  const picture = (downloadCode) => ({ type: "picture", downloadCode });
  const cases = [
    [{ msgtype: "file", content: { downloadCode: "a", fileName: "../plan.txt" } }, /: \.\.\/plan\.txt, .*/, ["first"]],
    [{ msgtype: "file", content: { downloadCode: "b", fileName: "plan.txt" } }, /: plan\.txt, .*/, ["second"]],
    [{ msgtype: "picture", content: { downloadCode: "c" } }, /: , .*\.jpg/, ["third"]],
    [
      {
        msgtype: "richText",
        content: { richText: [{ text: "Which" }, picture("a"), picture("b"), { text: " one?" }] },
      },
      /。Which one\?$/,
      ["first", "second"],
    ],
    [{ msgtype: "richText", content: { richText: [picture("gone"), picture("c")] } }, /: 、space.*describe/, ["third"]],
    [{ msgtype: "audio", content: { duration: 3 } }, /^$/, []],
  ];
  for (const [index, [message, expected, contents]] of cases.entries()) {
    await dingtalk.write("files", message);
    const [{ command }] = await heard(owner, id, index + 1);
    assert.match(command, expected);
    const paths = command.match(/space\/[^、。,\s]+\/dingtalk\/chat\/.+?\.(txt|jpg)/g) ?? [];
    assert.deepEqual(
      paths.map((path) => readFileSync(join(server.folder, path), "utf8")),
      contents,
    );
  }
  await dingtalk.write("files", { msgtype: "file", content: { downloadCode: "gone", fileName: "x" } });
  assert.match((await dingtalk.answer("files")).text, /couldn’t get your file/);

  // A command may stand beside a picture.
  const cmd_parameters = [{ type: "Integer", short: "n", description: "How many", default_value: "1" }];
  const order = await offer(owner, "/order", { cred: client, cmd_parameters });
  await dingtalk.write("files", {
    msgtype: "richText",
    content: { richText: [{ text: "/order -n 2" }, picture("a")] },
  });
  assert.deepEqual((await heard(owner, order))[0].cmdParameters, { n: 2 });
});

test("an agent answers where it was asked, and in person once that time is over", async () => {
  const client = await addApp(owner, "agent");
  const key = await addKey(owner, models);
  const agent = {
    cred: key,
    input: "{{start.output.0.command}}",
    builtin_tools: ["write", "send_local_file"],
    enable_conversion_history: true,
  };
  await offer(owner, "/", { cred: client }, node("work", "quenrift-agent", agent));
  const asked = await dingtalk.write("agent", "Hello");
  const answer = { title: "You said: Hello", text: "You said: Hello" };
  assert.deepEqual(await dingtalk.answer("agent"), { to: "session", session: asked.msgId, ...answer });

  await dingtalk.write("agent", { text: { content: "Hello" }, sessionWebhookExpiredTime: Date.now() - 1 });
  assert.deepEqual(await dingtalk.answer("agent"), { to: "ada", ...answer });

  // What was said in private stays there.
  const heard = () => models.questions.at(-1).messages.flatMap(({ role, text }) => (role === "user" ? [text] : []));
  assert.deepEqual(heard(), ["Hello", "Hello"]);
  const group = { conversationType: "2", conversationId: "cid4712" };
  await dingtalk.write("agent", { text: { content: "Hi all" }, ...group });
  assert.equal((await dingtalk.answer("agent")).text, "You said: Hi all");
  assert.deepEqual(heard(), ["Hi all"]);
  await dingtalk.write("agent", { text: { content: "Bye" }, ...group, sessionWebhookExpiredTime: Date.now() - 1 });
  assert.deepEqual(await dingtalk.answer("agent"), { to: "cid4712", title: "You said: Bye", text: "You said: Bye" });

  // The tokens of a moment ago don't count any more.
  dingtalk.expireTokens();
  models.replies.push(
    { calls: [{ name: "write", args: { path: "plan.txt", content: "Sow" } }] },
    { calls: [{ name: "send_local_file", args: { path: "plan.txt" } }] },
  );
  await dingtalk.write("agent", "Send me the plan");
  const { to, file } = await dingtalk.answer("agent");
  assert.deepEqual([to, file.type, file.name, String(file.content)], ["ada", "file", "plan.txt", "Sow"]);
  assert.match((await dingtalk.answer("agent")).text, /^You said:/);

  // Whoever asks in a group gets pictures and files there.
  models.replies.push(
    { calls: [{ name: "write", args: { path: "plan.png", content: "Sow" } }] },
    { calls: [{ name: "send_local_file", args: { path: "plan.png" } }] },
  );
  await dingtalk.write("agent", { text: { content: "Show us the plan" }, ...group });
  const sent = await dingtalk.answer("agent");
  assert.deepEqual([sent.to, sent.file?.type, sent.file?.name], ["cid4712", "image", "plan.png"]);
});

test("an agent starts another command's workflow for the person who writes", async () => {
  const orders = await offer(owner, "/orders", { cred });
  const agent = { cred: await addKey(owner, models), input: "Go", workflow_tools: [orders] };
  await offer(owner, "/ask", { cred }, node("work", "quenrift-agent", agent));
  const args = { workflow_id: `${orders}`, params: "/orders tea" };
  models.replies.push({ calls: [{ name: "execute_workflow", args }] });
  await dingtalk.write("main", "/ask");
  const [{ command, from }] = await heard(owner, orders);
  assert.deepEqual([command, from.id], ["/orders tea", "ada"]);
  await dingtalk.answer("main");
});

test("without a robot code an agent reads texts only", async () => {
  const client = await addApp(owner, "texts", { robot_code: "" });
  const agent = { cred: await addKey(owner, models), input: "{{start.output.0.command}}" };
  await offer(owner, "/", { cred: client }, node("work", "quenrift-agent", agent));
  await dingtalk.write("texts", { msgtype: "picture", content: { downloadCode: "a" } });
  assert.match((await dingtalk.answer("texts")).text, /RobotCode not configured/);
  // A voice note asks no agent, and neither does somebody who only mentions the robot.
  await dingtalk.write("texts", { msgtype: "audio", content: {} });
  assert.match((await dingtalk.answer("texts")).text, /can’t listen/);
  const model = await addApp(owner, "model");
  await offer(owner, "/", { cred: model }, node("work", "llm", agent));
  for (const bot of ["texts", "model"]) {
    await dingtalk.write(bot, { text: { content: " " } });
    assert.match((await dingtalk.answer(bot)).text, /Write to me what you need/);
  }
});

test("each project's bot starts its own workflows", async () => {
  const other = await colleague(server, owner, "other");
  const client = await addApp(other, "other", { help_cmd_tip: "The other one" });
  const ids = [await offer(owner, "/same", { cred }), await offer(other, "/same", { cred: client })];
  await dingtalk.write("other", "/same");
  await heard(other, ids[1]);
  await dingtalk.write("main", "/same");
  await heard(owner, ids[0]);
  await heard(other, ids[1]);
  await dingtalk.write("other", "/help");
  assert.equal((await dingtalk.answer("other")).text, "The other one");
});

test("a message waits for the next connection", async () => {
  const id = await offer(owner, "/wait", { cred });
  dingtalk.bots.main.streams[0].drop();
  await dingtalk.write("main", "/wait");
  await heard(owner, id);
  dingtalk.bots.main.streams[0].push("SYSTEM", "disconnect", {});
  await dingtalk.write("main", "/wait");
  await heard(owner, id, 2);
});

test("a connection that has fallen silent is replaced", async () => {
  await until(() => dingtalk.bots.mute.opened.length > 1, "the server waits for ever");
});

test("a wrong secret shows in the list, and floods neither DingTalk nor the log", async () => {
  // By now it has been wrong for ten seconds.
  const { opened } = dingtalk.bots.wrong;
  assert.ok(opened.length >= 3 && opened.length <= 5, `asked ${opened.length} times`);
  assert.equal(server.output.match(/can't listen.*鉴权失败/g)?.length, 1);
  assert.ok(!server.output.includes("planted-secret"));
  await offer(owner, "/wrong", { cred: wrong });
  const { list } = await owner.post("/v1/chatbot/dingtalk", { limit: 50, offset: 0 });
  const shown = list
    .filter(({ problem }) => problem)
    .map(({ keyword, problem }) => [keyword, /鉴权失败/.test(problem)]);
  assert.deepEqual(shown, [["/wrong", true]]);
});

test("who asks an agent in vain hears so, but not why", async () => {
  const client = await addApp(owner, "vain");
  const agent = { cred: await addKey(owner, models), input: "{{start.output.0.command}}" };
  await offer(owner, "/", { cred: client }, node("work", "quenrift-agent", agent));
  models.replies.push({ status: 400, error: "no such model at 10.0.0.7" });
  await dingtalk.write("vain", "Hello");
  const { text } = await dingtalk.answer("vain");
  assert.match(text, /couldn’t answer/);
  assert.doesNotMatch(text, /10\.0\.0\.7|http/);

  let isAsked = false;
  const { answer } = models;
  models.answer = () => new Promise(() => (isAsked = true));
  await dingtalk.write("vain", "Think");
  await until(() => isAsked, "the model isn't asked");
  await server.kill();
  models.answer = answer;
  await server.start();
  assert.match((await dingtalk.answer("vain")).text, /was interrupted/);
});

test("a message that comes while the server dies starts its workflow once", async () => {
  const id = await offer(owner, "/last", { cred });
  const written = dingtalk.write("main", "/last");
  await server.kill();
  await server.start();
  await written;
  await heard(owner, id);
});
