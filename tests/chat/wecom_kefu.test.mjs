// Customers write from WeChat to the customer service of a company at WeCom.
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { administrator, colleague, query } from "../api/people.mjs";
import { node, until, untilRunsEnd } from "../api/trials.mjs";
import { sealed } from "../support/chat/callbacks.mjs";
import { playWecom } from "../support/chat/wecom.mjs";
import { startServer } from "../support/server.mjs";

const picture = Buffer.from("89504e470d0a1a0a00", "hex");
const accepted = '{"response":{}}';
let wecom, server, owner, cred, parameters;
before(async () => {
  wecom = await playWecom();
  server = await startServer({ settings: wecom.settings });
  owner = await administrator(server);
  const { id: corp_id, secret: corp_secret, agent: agent_id, token, aesKey: encoding_aes_key } = wecom.app;
  parameters = { corp_id, corp_secret, agent_id, token, encoding_aes_key };
  cred = await owner.post("/v1/credential/create", { name: "Office", template: "weixin-work", parameters });
});
after(async () => {
  await server?.stop();
  wecom?.stop();
});

// A workflow that answers an account's customers, by one message or a list of them.
async function serve(account, answer, { expected, who = owner, ...more } = {}) {
  const start = { cred, open_kfid: account, msg_type: ["text"], ...more };
  const answers = [answer].flat();
  const apps = [
    node("start", "weixin-kefu-trigger", start, "answer0"),
    ...answers.map((each, at) =>
      node(`answer${at}`, "send-weixin-kefu-message", each, ...(at + 1 < answers.length ? [`answer${at + 1}`] : [])),
    ),
  ];
  const document = { name: `Serves ${account}`, desc: "", engine: "standard", enabled: true, apps };
  const { id, error } = await who.post("/v1/workflow/create", document);
  assert.equal(error?.message, expected);
  return id;
}
const echo = { msg_type: "text", text: "You said {{start.output.0.text.content}}" };
async function nextSent() {
  await until(() => wecom.sent.length, "no answer");
  return wecom.sent.shift();
}
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 20, offset: 0 })).list ?? [];
// All that WeCom has announced is dealt with.
const settled = () =>
  until(() => query(server, "select count(*) from weixin_kefu where pulls_wanted>0") === "0", "messages are left");

test("each message of a customer is answered once", async () => {
  const account = wecom.addAccount("Sales");
  const id = await serve(account, echo);
  assert.equal(await wecom.write(server, account, "hello"), accepted);
  const { msgid } = wecom.accounts[account].messages[0];
  assert.deepEqual(await nextSent(), {
    touser: "wm-ada",
    open_kfid: account,
    msgid,
    msgtype: "text",
    text: { content: "You said hello" },
  });

  // WeCom tells of them again, its access token has expired, and more come than it hands out at a time.
  wecom.expire();
  wecom.pageSize = 2;
  for (let number = 1; number <= 5; ++number)
    wecom.accounts[account].messages.push({ ...wecom.accounts[account].messages[0], msgid: `more-${number}` });
  await Promise.all([1, 2, 3].map(() => wecom.announce(server, account)));
  const answered = [];
  while (answered.length < 5) answered.push((await nextSent()).msgid);
  assert.deepEqual(
    answered.sort(),
    [1, 2, 3, 4, 5].map((number) => `more-${number}`),
  );
  await settled();
  assert.equal((await runsOf(id)).length, 6);
  assert.deepEqual(wecom.sent, []);
  wecom.pageSize = 100;
});

test("a customer is answered also when WeCom is busy at first, or gives a long id", async () => {
  const account = wecom.addAccount("Rush hour");
  await serve(account, echo);
  wecom.busy.push(-1, 45009, -1);
  await wecom.write(server, account, "hello");
  assert.equal((await nextSent()).text.content, "You said hello");
  await wecom.write(server, account, { msgtype: "text", text: { content: "you" }, msgid: "m".repeat(33) });
  assert.equal((await nextSent()).text.content, "You said you");
});

test("a long text arrives in pieces", async () => {
  const account = wecom.addAccount("Manuals");
  const lines = Array.from({ length: 300 }, (_, at) => `${at}. Turn the screw`);
  await serve(account, { msg_type: "text", text: lines.join("\n") });
  await wecom.write(server, account, "How?");
  const pieces = [];
  while (!pieces.at(-1)?.includes(lines.at(-1))) pieces.push((await nextSent()).text.content);
  assert.equal(pieces.join("\n"), lines.join("\n"));
});

test("the last message that WeCom takes says that there is more, and only the first names the question", async () => {
  const account = wecom.addAccount("Novels");
  const line = "It was a dark and stormy night. ";
  const id = await serve(account, [echo, { msg_type: "text", text: line.repeat(400) }]);
  await wecom.write(server, account, "more");
  await until(async () => (await runsOf(id))[0]?.status === "done", "it has failed");
  const sent = wecom.sent.splice(0);
  assert.deepEqual(
    sent.map(({ msgid }) => msgid),
    [wecom.accounts[account].messages[0].msgid, ...Array(4).fill(undefined)],
  );
  const pieces = sent.slice(1).map(({ text }) => text.content);
  assert.match(pieces.at(-1), / …$/);
  assert.ok(line.repeat(400).startsWith(pieces.join("").replace(/ …$/, "")), "a part is missing before");
});

test("who opens the chat is greeted by the code that comes with it", async () => {
  const account = wecom.addAccount("Lobby");
  const welcome = { msg_type: "text", text: "Good day! ".repeat(300) };
  const id = await serve(account, welcome, { msg_type: ["event/enter_session"] });
  await wecom.enter(server, account, "wm-carl");
  const { code, touser, text } = await nextSent();
  assert.ok(code);
  assert.equal(touser, "wm-carl");
  assert.match(text.content, /^Good day! .*Good day! …$|^Good day! .*day! …$/);

  // Who has been greeted or has written lately brings none.
  await wecom.write(server, account, { msgtype: "text", text: { content: "hi" }, external_userid: "wm-carl" });
  const event = { event_type: "enter_session", external_userid: "wm-carl", open_kfid: account };
  await wecom.write(server, account, { msgtype: "event", event });
  assert.equal((await nextSent()).code, undefined);
  await until(async () => (await runsOf(id)).every(({ status }) => status === "done"), "it has failed");
  wecom.sent.length = 0;
});

test("a message that WeCom refuses has failed", async () => {
  const account = wecom.addAccount("Refused");
  const card = { link_title: " ", link_url: "https://a.example/", link_thumb_media: "face.png" };
  const folder = `${server.folder}/space/${query(server, `select project from credential where id=${cred}`)}`;
  await mkdir(folder, { recursive: true });
  await writeFile(`${folder}/face.png`, picture);
  for (const answer of [echo, { msg_type: "image", image: "face.png" }, { msg_type: "link", ...card }]) {
    const id = await serve(account, answer);
    wecom.busy.push(40008);
    await wecom.write(server, account, "hello");
    await until(async () => (await runsOf(id))[0]?.status === "error", `${answer.msg_type}: it counts as sent`);
    assert.match((await nextSent()).text.content, /didn’t work/);
    await owner.post("/v1/workflow/delete", { ids: [id] });
  }
});

test("a workflow that changes to another account leaves its old messages alone", async () => {
  const [before, now] = [wecom.addAccount("Before"), wecom.addAccount("Now")];
  const id = await serve(before, echo);
  query(server, `update workflow set create_at='2026-01-01 00:00:00' where id=${id}`);
  const save = async () => {
    const { workflowId: _, ...document } = await owner.post("/v1/workflow/get", { id });
    document.apps[0].parameters.open_kfid = now;
    document.desc += ".";
    assert.equal((await owner.post("/v1/workflow/modify", { ...document, workflowId: id })).error, undefined);
  };
  const write = (content, age) => {
    const send_time = Math.floor(Date.now() / 1000) - age;
    return wecom.write(server, now, { msgtype: "text", text: { content }, send_time });
  };
  await save();
  await write("old", 600);
  await write("new", 0);
  assert.equal((await nextSent()).text.content, "You said new");
  const since = `select create_at from chatbot where workflow_id=${id}`;
  const bound = query(server, since);
  await save();
  assert.equal(query(server, since), bound);
  await settled();
  assert.deepEqual(wecom.sent, []);
});

test("a workflow gets the kinds of messages that it wants, and pictures can be sent on", async () => {
  const account = wecom.addAccount("Support");
  const image = { msg_type: "image", image: "{{start.output.0.image.media_url}}" };
  const id = await serve(account, image, { msg_type: ["event/enter_session"] });
  wecom.media.photo = { kind: "image", name: "photo.png", content: picture };
  await wecom.write(server, account, "no");
  await wecom.write(server, account, { msgtype: "event", event: { event_type: "user_recall_msg" } });
  for (let time = 1; time <= 2; ++time) {
    await wecom.write(server, account, { msgtype: "image", image: { media_id: "photo" } });
    const { msgtype, image: sent } = await nextSent();
    assert.equal(msgtype, "image");
    assert.deepEqual(wecom.media[sent.media_id].content, picture);
  }
  await untilRunsEnd(owner);
  const kept = () => query(server, "select count(*) from upload_file where name='photo.png'");
  assert.equal(kept(), "1");
  await owner.post("/v1/execution/delete_all");
  assert.equal(kept(), "0", "the picture stays when its runs are deleted");

  const from = { open_kfid: account, external_userid: "wm-bob" };
  const event = { event_type: "enter_session", welcome_code: "w", ...from };
  await wecom.write(server, account, { msgtype: "event", external_userid: "", open_kfid: "", event });
  await until(async () => (await runsOf(id)).length === 1, "no run for the event");
});

test("files of the project and link cards are sent", async () => {
  const account = wecom.addAccount("Files");
  const folder = `${server.folder}/space/${query(server, `select project from credential where id=${cred}`)}`;
  await mkdir(folder, { recursive: true });
  for (const name of ["offer.pdf", "tour.mp4", "face.png"]) await writeFile(`${folder}/${name}`, picture);
  const card = { link_title: "Offer", link_desc: "Until May", link_url: "https://a.example/" };
  const cases = [
    [{ msg_type: "file", file: "offer.pdf" }, ({ file }) => file.media_id],
    [{ msg_type: "video", video: "tour.mp4" }, ({ video }) => video.media_id],
    [{ msg_type: "link", link_thumb_media: "face.png", ...card }, ({ link }) => link.thumb_media_id],
  ];
  for (const [answer, mediaOf] of cases) {
    const id = await serve(account, answer);
    await wecom.write(server, account, answer.msg_type);
    const sent = await nextSent();
    const { name, content } = wecom.media[mediaOf(sent)];
    assert.ok(Object.values(answer).includes(name));
    assert.deepEqual(content, picture);
    if (sent.link) assert.deepEqual([sent.link.title, sent.link.desc, sent.link.url], Object.values(card));
    await owner.post("/v1/workflow/delete", { ids: [id] });
  }
});

test("a customer's words name no file that isn't meant for him", async () => {
  const account = wecom.addAccount("Leaflets");
  const id = await serve(account, { msg_type: "file", file: "leaflets/{{start.output.0.text.content}}" });
  await wecom.write(server, account, "../offer.pdf");
  await until(async () => (await runsOf(id))[0]?.status === "error", "he gets it");
  assert.match((await nextSent()).text.content, /didn’t work/);
});

test("only who can fetch messages gets them, and only those since there is a workflow", async () => {
  const account = wecom.addAccount("Private");
  const stranger = await colleague(server, owner, "stranger");
  const guess = { name: "Guess", template: "weixin-work", parameters: { ...parameters, corp_secret: "guessed" } };
  const guessed = await stranger.post("/v1/credential/create", guess);
  const spying = await serve(account, echo, { cred: guessed, who: stranger });
  await wecom.write(server, account, "for the company");
  await until(() => server.output.includes(`the messages of ${account} can't be fetched`), "somebody fetches them");
  assert.deepEqual((await stranger.post("/v1/execution/list", { workflowId: spying, limit: 9 })).list ?? [], []);
  await stranger.post("/v1/workflow/delete", { ids: [spying] });

  wecom.accounts[account].messages[0].send_time -= 3600;
  await serve(account, echo);
  await wecom.write(server, account, "hello");
  assert.equal((await nextSent()).text.content, "You said hello");
  await settled();
  assert.deepEqual(wecom.sent, []);
});

test("callbacks that aren't from WeCom start nothing", async () => {
  const account = wecom.addAccount("Forged");
  const id = await serve(account, echo);
  wecom.accounts[account].messages.push({ msgid: "m", open_kfid: account, external_userid: "wm-ada", msgtype: "text" });
  const pulls = wecom.pulls.length;
  const { path, body } = wecom.announcement(account);
  const post = async (to, text) => {
    const answer = await owner.send("POST", to, text);
    return answer.status === 200 ? answer.body : answer.status;
  };
  const other = sealed({ ...wecom.app, id: "ww-other" }, "<xml></xml>");
  const broken = sealed(wecom.app, "no XML");
  const entity = '<!DOCTYPE x [<!ENTITY e SYSTEM "file:///etc/passwd">]>';
  const cases = [
    [path.replace(/msg_signature=./, "msg_signature=x"), body, "fail"],
    [path.replace(/timestamp=\d/, "timestamp=9"), body, "fail"],
    [path, body.replace(/.(?=\]\]><\/Encrypt>)/, "A"), "fail"],
    [path, entity + body, "fail"],
    [path, "<xml>", "fail"],
    [path, "", "fail"],
    [path, `<xml>${"x".repeat(200_000)}</xml>`, 413],
    [path.replace(wecom.app.id, "ww-unknown"), body, "not exist"],
    [`${wecom.path}?${new URLSearchParams(other.query)}`, other.body, "fail"],
    [`${wecom.path}?${new URLSearchParams(broken.query)}`, broken.body, "fail"],
  ];
  const got = [];
  for (const [to, text] of cases) got.push(await post(to, text));
  assert.deepEqual(
    got,
    cases.map(([, , wanted]) => wanted),
  );
  assert.equal(wecom.pulls.length, pulls);
  assert.deepEqual(await runsOf(id), []);

  const { query: signs, text } = sealed(wecom.app, "4711");
  const check = async (more) =>
    (await owner.send("GET", `${wecom.path}?${new URLSearchParams({ ...signs, echostr: text, ...more })}`)).body;
  assert.equal(await check({}), "4711");
  assert.equal(await check({ echostr: text.replaceAll("+", " ") }), "4711");
  assert.equal(await check({ msg_signature: "x" }), "fail");
});

test("a server that is killed in the middle fetches the rest after its start", async () => {
  const account = wecom.addAccount("Night");
  const id = await serve(account, echo);
  wecom.pageSize = 1;
  const first = wecom.accounts[account].messages;
  await wecom.write(server, account, "one");
  await nextSent();
  await settled();
  first.push({ ...first[0], msgid: "two" }, { ...first[0], msgid: "three" });
  wecom.fail = [0, 503, 503, 503];
  assert.equal(await wecom.announce(server, account), accepted);
  assert.equal((await nextSent()).msgid, "two");
  // An answer that is sent but not yet noted as such is sent again after a kill.
  await until(async () => (await runsOf(id)).filter(({ status }) => status === "done").length === 2, "two goes on");
  await server.kill();
  wecom.fail = [];
  await server.start();
  assert.equal((await nextSent()).msgid, "three");
  await settled();
  owner = await administrator(server);
  assert.equal((await runsOf(id)).length, 3);
  wecom.pageSize = 100;
});

test("an answer that is cut off by a kill is sent after the start", async (t) => {
  let asked = 0;
  const files = createServer((_, response) => ++asked > 1 && response.end(picture)).listen(0, "127.0.0.1");
  t.after(() => {
    files.close();
    files.closeAllConnections();
  });
  await once(files, "listening");
  const account = wecom.addAccount("Dawn");
  const id = await serve(account, { msg_type: "file", file: `http://127.0.0.1:${files.address().port}/offer.pdf` });
  await wecom.write(server, account, "the offer, please");
  await until(() => asked, "nobody fetches the file");
  await server.kill();
  await server.start();
  const { file } = await nextSent();
  assert.equal(wecom.media[file.media_id].name, "offer.pdf");
  owner = await administrator(server);
  assert.equal((await runsOf(id)).length, 1);
});

test("who writes while the server is down is answered after its start, though WeCom has given up telling it", async () => {
  const account = wecom.addAccount("Weekend");
  await serve(account, echo);
  await wecom.write(server, account, "hello");
  await nextSent();
  await settled();
  await server.end();
  const { messages } = wecom.accounts[account];
  messages.push({ ...messages[0], msgid: "in-vain" });
  await server.start();
  assert.equal((await nextSent()).msgid, "in-vain");
  owner = await administrator(server);
});

test("a long text that a restart cuts off goes on where it was, and ends with a mark", async (t) => {
  t.after(() => (wecom.busy.length = 0));
  const lines = Array.from({ length: 900 }, (_, at) => `${at}. Turn the screw`);
  for (const how of ["kill", "end"]) {
    const account = wecom.addAccount(`Cut off by ${how}`);
    const id = await serve(account, { msg_type: "text", text: lines.join("\n") });
    wecom.busy.push(0, 0, ...Array(50).fill(-1));
    await wecom.write(server, account, "How?");
    await until(() => wecom.busy.length < 50, "no third piece");
    await server[how]();
    wecom.busy.length = 0;
    await server.start();
    owner = await administrator(server);
    await until(async () => (await runsOf(id))[0]?.status === "done", "it has failed");
    const pieces = wecom.sent.splice(0).map(({ text }) => text.content);
    assert.match(pieces.at(-1), / …$/);
    assert.ok(lines.join("\n").startsWith(pieces.join("\n").replace(/ …$/, "")), "it isn't the same text");
  }
});

test("while the workflow is off, whoever writes is told so, and who only comes isn't", async () => {
  const account = wecom.addAccount("Closed");
  const id = await serve(account, echo, { msg_type: ["text", "event/enter_session"] });
  await owner.post("/v1/workflow/enabled", { id });
  await wecom.enter(server, account, "ada");
  await wecom.write(server, account, "anybody?");
  assert.match((await nextSent()).text.content, /Not Enable/);
  await settled();
  await owner.post("/v1/workflow/enabled", { id });
  await wecom.write(server, account, "and now?");
  assert.equal((await nextSent()).text.content, "You said and now?");
  assert.equal((await runsOf(id)).length, 1);
});

test("an account belongs to one workflow, and may be made with it", async () => {
  const account = wecom.addAccount("Single");
  await serve(account, echo);
  await serve(account, echo, { expected: `OpenKfId is already used by:Serves ${account}, do not duplicated` });
  await serve("", echo, { expected: "open_kfid is required" });

  const { fileId } = await owner.upload("/v1/user/upload", {}, "face.png", picture);
  const made = { create_new_open_kfid: true, open_kf_name: "Fresh", open_kf_avatar: `/v1/user/preview/${fileId}` };
  const before = Object.keys(wecom.accounts).length;
  const id = await serve("", echo, made);
  const { workflowId: _, ...document } = await owner.post("/v1/workflow/get", { id });
  document.apps[0].parameters.open_kf_name = "Fresher";
  const { error } = await owner.post("/v1/workflow/modify", { ...document, workflowId: id });
  assert.equal(error, undefined);
  assert.equal(Object.keys(wecom.accounts).length, before + 1);
  const [created] = Object.entries(wecom.accounts).at(-1);
  assert.equal(wecom.accounts[created].name, "Fresher");

  await wecom.write(server, created, "hi");
  assert.equal((await nextSent()).open_kfid, created);
  const { list } = await owner.post("/v1/chatbot/weixin-kefu", { limit: 100 });
  const { workflowId, enabled, link, bot } = list.find(({ openKfId }) => openKfId === created);
  assert.deepEqual([workflowId, enabled, link, bot], [id, true, wecom.accounts[created].link, "weixin-kefu"]);

  const deletion = { workflowId: id, botId: created, bot: "weixin-kefu" };
  assert.deepEqual(await owner.post("/v1/chatbot/delete", deletion), { successNum: 1, failedNum: 0 });
  assert.equal(wecom.accounts[created], undefined);
  assert.equal((await owner.post("/v1/workflow/get", { id })).id, undefined);
});

test("no secret is in the log", async () => {
  const { secret, token, aesKey } = wecom.app;
  const told = server.output + query(server, "select group_concat(msg) from telegram_msg");
  for (const word of [secret, token, aesKey, ...wecom.pulls.map((pull) => pull.token).filter(Boolean)])
    assert.ok(!told.includes(word));
});
