// People write to a company's official account at WeChat, which answers at once.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, colleague, query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playWechat } from "../support/chat/wechat.mjs";
import { startServer } from "../support/server.mjs";

const picture = Buffer.from("89504e470d0a1a0a00", "hex");
let wechat, server, owner, id;
before(async () => {
  wechat = await playWechat();
  server = await startServer({ settings: wechat.settings });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  wechat?.stop();
});

// The account answers so from now on. Resolves to what the server says against it.
async function answerBy(reply) {
  const { id: appid, secret: app_secret, token, aesKey: encoding_aes_key } = wechat.account;
  const parameters = { appid, app_secret, token, encoding_aes_key, enable_reply_msg: true, ...reply };
  const credential = { name: "Office", template: "weixin-official-account", parameters };
  const path = id ? "/v1/credential/modify" : "/v1/credential/create";
  const answer = await owner.post(path, { ...credential, id });
  if (!answer.error) id ??= answer;
  return answer.error?.message;
}
const say = (text, more) => wechat.send(server, wechat.letter({ Content: text }), more);

async function workflow(person, engine, ...apps) {
  const start = node("start", "weixin-official-account-trigger", {}, "work");
  const document = { name: "Answers", desc: "", engine, enabled: true, apps: [start, ...apps] };
  const { id: made, error } = await person.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return made;
}
const output = node("work", "workflow-output", { workflow_output: "{{start.output.0}}" });
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 20, offset: 0 })).list ?? [];

test("the account answers as its owner has chosen", async () => {
  const text = "We <open> at 9 & close at 5";
  assert.equal(await answerBy({ enable_reply_msg: "true", msg_type: "text", text }), undefined);
  assert.equal((await say("hello")).reply.Content, "We <open> at 9 & close at 5");
  assert.equal((await say("hello", { mode: "compatible" })).reply.Content, "We <open> at 9 & close at 5");
  await answerBy({ msg_type: "text", text: "我们九点开门。 ".repeat(200) });
  const { Content } = (await say("hello")).reply;
  assert.match(Content, /。 …$/);
  assert.ok(Buffer.byteLength(Content) > 2000, "too much is missing");

  const article = { article_title: "News", article_url: "https://a.example/?a=1&b=2" };
  await answerBy({ msg_type: "text+image", ...article });
  const { reply } = await say("news");
  assert.deepEqual([reply.MsgType, reply.Title, reply.Url], ["news", "News", article.article_url]);

  await answerBy({ enable_reply_msg: false, msg_type: "text", text: "x" });
  assert.deepEqual(await say("hello"), { body: "success" });
});

test("a picture is sent once it has been uploaded in time", async () => {
  const { fileId } = await owner.upload("/v1/user/upload", {}, "menu.png", picture);
  await answerBy({ msg_type: "image", image: `/v1/user/preview/${fileId}` });
  wechat.slow = 4100;
  assert.deepEqual(await say("menu"), { body: "success" });
  await until(() => wechat.media.size, "the upload was given up");
  await until(async () => (await say("menu")).reply, "no picture");
  const uploads = wechat.uploads;
  assert.ok((await say("menu")).reply);
  assert.equal(wechat.uploads, uploads);

  wechat.slow = 0;
  await answerBy({ msg_type: "image", image: "knowledge/menu.png" });
  assert.ok((await say("menu")).reply);
});

test("a workflow answers each message once", async () => {
  for (const engine of ["fast", "standard"]) {
    const workflow_id = await workflow(owner, engine, output);
    assert.equal(await answerBy({ msg_type: "workflow", workflow_id }), undefined);
    const letter = wechat.letter({ Content: '{"a": 1}' });
    assert.equal((await wechat.send(server, letter)).reply.Content, letter.Content);
    assert.deepEqual(await wechat.send(server, letter), { body: "success" });
    const event = wechat.letter({ MsgType: "event", Event: "subscribe", FromUserName: `o-${engine}` });
    // It says nothing.
    for (let time = 0; time < 2; ++time) assert.deepEqual(await wechat.send(server, event), { body: "success" });
    if (engine === "standard") assert.equal((await runsOf(workflow_id)).length, 2);
  }
  const columns = "receive_msg, response_msg, execution_uid<>''";
  const rows = query(server, `select ${columns} from weixin_official_account_msg where response_msg like '{%1}'`);
  assert.equal(rows, Array(2).fill('{"a": 1}|{"a": 1}|1').join("\n"));
});

test("a message that comes again since nobody has heard its answer gets it then", async () => {
  const wait = (interval) => node("work", "interval", { interval }, "answer");
  const workflow_id = await workflow(owner, "standard", wait(2), { ...output, instId: "answer" });
  await answerBy({ msg_type: "workflow", workflow_id });
  const cut = wechat.letter({ Content: "cut off" });
  await assert.rejects(wechat.send(server, cut, { patience: 500 }));
  const answers = await Promise.all([cut, cut].map((letter) => wechat.send(server, letter)));
  assert.deepEqual(answers.map(({ reply }) => reply?.Content).sort(), ["cut off", undefined]);
  assert.deepEqual(await wechat.send(server, cut), { body: "success" });

  const late = wechat.letter({ Content: "nobody listens" });
  await assert.rejects(wechat.send(server, late, { patience: 500 }));
  await until(async () => (await runsOf(workflow_id))[0].status === "done", "no end");
  assert.equal((await wechat.send(server, late)).reply.Content, late.Content);

  // In a cluster, a killed process's runs go on only once its lease is over, which is too late for WeChat.
  for (const end of server.isCluster ? ["end"] : ["kill", "end"]) {
    const letter = wechat.letter({ Content: `before ${end}` });
    const before = (await runsOf(workflow_id)).length;
    const first = wechat.send(server, letter).catch(() => undefined);
    await until(async () => (await runsOf(workflow_id)).length > before, "no run");
    await server[end]();
    const heard = (await first)?.reply; // a run that is nearly done still ends with the server
    await server.start();
    assert.equal((heard ?? (await wechat.send(server, letter)).reply).Content, letter.Content);
    assert.equal((await runsOf(workflow_id)).length, before + 1);
  }
});

test("an answer may take as long as WeChat asks for it", async (t) => {
  const slow = createServer((_, response) => setTimeout(() => response.end("{}"), 6000)).listen(0, "127.0.0.1");
  t.after(() => slow.close());
  await once(slow, "listening");
  const url = `http://127.0.0.1:${slow.address().port}`;
  const ask = node("work", "api-request", { method: "GET", url }, "answer");
  for (const engine of ["fast", "standard"]) {
    const workflow_id = await workflow(owner, engine, ask, { ...output, instId: "answer" });
    await answerBy({ msg_type: "workflow", workflow_id });
    const letter = wechat.letter({ Content: `slow on ${engine}` });
    assert.equal((await wechat.ask(server, letter)).reply.Content, letter.Content);
    assert.deepEqual(await wechat.send(server, letter), { body: "success" });
  }
});

test("a run that nobody waits for any more is stopped", async () => {
  const wait = node("work", "interval", { interval: 60 }, "answer");
  const workflow_id = await workflow(owner, "standard", wait, { ...output, instId: "answer" });
  await answerBy({ msg_type: "workflow", workflow_id });
  await assert.rejects(say("hello", { patience: 500 }));
  await until(async () => (await runsOf(workflow_id))[0]?.status === "stop", "the run goes on");
});

test("an answer is heard though the run takes longer, and the run goes on", async () => {
  const workflow_id = await workflow(
    owner,
    "standard",
    { ...output, connections: ["wait"] },
    node("wait", "interval", { interval: 60 }),
  );
  await answerBy({ msg_type: "workflow", workflow_id });
  assert.equal((await wechat.ask(server, wechat.letter({ Content: "hello" }))).reply.Content, "hello");
  await pause(1000);
  assert.equal((await runsOf(workflow_id))[0].status, "doing");
});

test("who writes in vain hears so while there is time, also when the workflow is off", async () => {
  const broken = node("work", "api-request", { method: "GET", url: "http://127.0.0.1:1/" });
  await answerBy({ msg_type: "workflow", workflow_id: await workflow(owner, "standard", broken) });
  assert.match((await say("hello")).reply.Content, /didn’t work/);
  assert.deepEqual(await wechat.send(server, wechat.letter({ MsgType: "event", Event: "subscribe" })), {
    body: "success",
  });

  const wait = node("work", "interval", { interval: 30 }, "answer");
  const slow = await workflow(owner, "standard", wait, { ...output, instId: "answer" });
  await answerBy({ msg_type: "workflow", workflow_id: slow });
  assert.match((await wechat.ask(server, wechat.letter({ Content: "hello" }))).reply.Content, /didn’t work/);
  await until(async () => (await runsOf(slow))[0]?.status === "stop", "the run goes on");

  await owner.post("/v1/workflow/enabled", { id: slow });
  assert.match((await say("hello")).reply.Content, /Not Enable/);
  assert.deepEqual(await wechat.send(server, wechat.letter({ MsgType: "event", Event: "subscribe" })), {
    body: "success",
  });
  assert.equal((await runsOf(slow)).length, 1);

  const stranger = await colleague(server, owner, "stranger");
  const foreign = await workflow(stranger, "fast", output);
  assert.equal(
    await answerBy({ msg_type: "workflow", workflow_id: foreign }),
    "the workflow must be one of this project",
  );
});

test("only WeChat is answered, and in its safe mode", async () => {
  await answerBy({ msg_type: "text", text: "secret offer" });
  assert.deepEqual(await say("x", { mode: "clear" }), { body: "" });
  await until(() => server.output.includes("choose the safe mode"), "nobody learns why");
  assert.deepEqual(await say("x", { account: { ...wechat.account, token: "guessed" } }), { body: "" });
  const post = async (path, body) => (await owner.send("POST", path, body)).body;
  assert.equal(await post(wechat.path, "<xml></xml>"), "");
  assert.equal(await post(wechat.path, "no XML"), "");
  assert.equal(await post("/v1/wx_official_account/callback/wx-unknown", "<xml></xml>"), "");
  const huge = await owner.send("POST", wechat.path, `<xml>${"x".repeat(200_000)}</xml>`);
  assert.equal(huge.status, 413);

  const { sign } = await import("../support/chat/callbacks.mjs");
  const check = async (token) => {
    const line = new URLSearchParams({ signature: sign(token, "1", "2"), timestamp: 1, nonce: 2, echostr: "a+b c" });
    return (await owner.send("GET", `${wechat.path}?${line}`)).body;
  };
  assert.equal(await check(wechat.account.token), "a+b c");
  assert.equal(await check("guessed"), "");
  for (const word of [wechat.account.secret, wechat.account.token, wechat.account.aesKey])
    assert.ok(!server.output.includes(word));
});
