// Nodes that let a group's robot write to it.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startChatPlatforms } from "../support/chat_platforms.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { tryNode } from "../api/trials.mjs";

let peer, server, owner;
before(async () => {
  peer = await startChatPlatforms();
  server = await startServer({ env: peer.env });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  peer?.stop();
});

const robot = (template, webhook_url, secret = "") =>
  owner.post("/v1/credential/create", { name: template, template, parameters: { webhook_url, secret } });

test("each platform gets the message in its own form", async () => {
  const { dingtalk_webhook, dingtalk_secret, feishu_webhook, wecom_webhook } = peer.options;
  const dingtalk = await robot("dingtalk-bot", dingtalk_webhook, dingtalk_secret);
  const feishu = await robot("feishu-bot", feishu_webhook, dingtalk_secret);
  const unsigned = await robot("feishu-bot", feishu_webhook);
  const wecom = await robot("wechat-work-bot", wecom_webhook);
  const content = 'It\'s "{{start.output.0.Body.what}}"';
  const cases = [
    ["send-dingtalk-bot-group-msg", { cred: dingtalk, msg_type: "Text", chat_id: "@all" }, { at: { isAtAll: true } }],
    ["send-dingtalk-bot-group-msg", { cred: dingtalk, msg_type: "Markdown" }, { markdown: { title: "quenrift" } }],
    ["send-feishu-bot-msg", { cred: feishu }, { msg_type: "text" }],
    ["send-feishu-bot-msg", { cred: unsigned }, { timestamp: 0, sign: "" }],
    ["send-wechat-work-bot-msg", { cred: wecom, msg_type: "text", mentioned_list: "ada|@all" }, {}],
    ["send-wechat-work-bot-msg", { cred: wecom, msg_type: "markdown" }, { msgtype: "markdown" }],
  ];
  for (const [kind, parameters, expected] of cases) {
    const { output, error } = await tryNode(owner, kind, { ...parameters, content }, { what: "done" });
    assert.equal(error, "", kind);
    assert.equal(output.errcode ?? output.code, 0);
    const { text, body } = peer.messages.pop();
    assert.match(text, /^It's ".*"$/);
    for (const [key, value] of Object.entries(expected))
      if (typeof value === "object") for (const name in value) assert.equal(body[key][name], value[name]);
      else assert.equal(body[key], value);
    if (parameters.mentioned_list) assert.deepEqual(body.text.mentioned_list, ["ada", "@all"]);
  }
  await tryNode(owner, "send-feishu-bot-msg", { cred: feishu, content: "Lunch", chat_id: "@all" });
  assert.equal(peer.messages.pop().text, 'Lunch\n<at user_id="all">所有人</at>');
});

test("a long message arrives in pieces, and the last one mentions people", async () => {
  const cred = await robot("wechat-work-bot", `${peer.options.wecom_webhook}&long=1`);
  const lines = ["a", "b", "c"].map((letter) => letter.repeat(2000));
  const message = { cred, content: lines.join("\n"), mentioned_list: "ada|@all" };
  for (const [msg_type, pieces] of Object.entries({
    text: lines,
    markdown: [lines.slice(0, 2).join("\n"), `${lines[2]}\n<@ada><@all>`],
  })) {
    assert.equal((await tryNode(owner, "send-wechat-work-bot-msg", { ...message, msg_type })).error, "");
    const sent = peer.messages.splice(0);
    assert.deepEqual(
      sent.map(({ text }) => text),
      pieces,
    );
    assert.deepEqual(
      sent.map(({ body }) => body[msg_type].mentioned_list.length),
      [...pieces.slice(1).map(() => 0), 2],
    );
  }
});

test("a message that wasn't taken fails, and its error names no address", async () => {
  const { wecom_webhook, feishu_webhook } = peer.options;
  const wrong = await robot("wechat-work-bot", wecom_webhook.replace(/key=.*/, "key=wrong-secret"));
  const other = await robot("feishu-bot", feishu_webhook);
  const cases = [
    [{ cred: wrong, msg_type: "text" }, /^93000 invalid webhook url/],
    [{ cred: wrong, msg_type: "image" }, /invalid message type/],
    [{ cred: other, msg_type: "text" }, /wechat-work-bot credential is required, not feishu-bot credential/],
  ];
  for (const [parameters, message] of cases) {
    const { error } = await tryNode(owner, "send-wechat-work-bot-msg", { ...parameters, content: "Hello" });
    assert.match(error, message);
    assert.doesNotMatch(error, /wrong-secret/);
  }
});
