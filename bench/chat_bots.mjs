// What connected bots of each platform cost while nobody writes to them, and how soon a workflow of three nodes answers
// a message: it starts, branches, and posts to a group. The platforms are peers on this machine.
//     scripts/build quenrift && node bench/chat_bots.mjs [seconds] [bots]
import { createServer } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../tests/api/people.mjs";
import { playDingtalk } from "../tests/support/chat/dingtalk.mjs";
import { playFeishu } from "../tests/support/chat/feishu.mjs";
import { playTelegram } from "../tests/support/chat/telegram.mjs";
import { playWecomAibot } from "../tests/support/chat/wecom_aibot.mjs";
import { startServer } from "../tests/support/server.mjs";
import { megabytes, node, processorSeconds } from "./published_workflow.mjs";

const seconds = Number(process.argv[2] ?? 30);
const bots = Number(process.argv[3] ?? 100);
const messages = 200;

let arrived;
const group = createServer((call, response) => {
  call.resume();
  arrived(performance.now());
  response.end('{"errcode":0}');
}).listen(0, "127.0.0.1");
const [dingtalk, feishu, telegram, wecom] = await Promise.all(
  [playDingtalk, playFeishu, playTelegram, playWecomAibot].map((play) => play()),
);
const peers = [dingtalk, feishu, telegram, wecom];
// Each makes a bot and returns the parameters of its credential.
const platforms = {
  "dingtalk-app": (id) => ({ client_id: id, client_secret: dingtalk.addBot(id).secret }),
  "feishu-app": (id) => ({ app_id: id, app_secret: feishu.addApp(id, "secret").secret }),
  "wecom-aibot": (id) => ({ bot_id: id, secret: wecom.addBot(id).secret }),
  telegram: (id) => telegram.addBot(id) && { access_token: id, receive_message: "pull" },
};
const server = await startServer({ settings: peers.map(({ settings }) => settings).join("\n") });
const { pid } = server.process;
try {
  const owner = await administrator(server);
  const create = (name, template, parameters) => owner.post("/v1/credential/create", { name, template, parameters });
  const cred = await create("shop", "dingtalk-app", platforms["dingtalk-app"]("shop"));
  const webhook_url = `http://127.0.0.1:${group.address().port}/robot/send?access_token=x`;
  const robot = await create("group", "dingtalk-bot", { webhook_url, secret: "" });
  const command = "{{start.output.0.command}}";
  const isLong = { type: "String", value1: command, operation: "contains", value2: "order" };
  const branch = { condition_list: [isLong], relation: "and", true: "out", false: "" };
  const start = { cred, text_input_scope: "command", command: "/order", keyword_match: "exact" };
  const answer = { cred: robot, msg_type: "Text", content: command };
  const apps = [
    node("start", "dingtalk-bot-trigger", start, "work"),
    node("work", "IF", branch, "out"),
    node("out", "send-dingtalk-bot-group-msg", answer),
  ];
  const document = { name: "Order", desc: "", engine: "standard", enabled: true, apps };
  const { error } = await owner.post("/v1/workflow/create", document);
  if (error) throw new Error(error.message);
  await dingtalk.listening("shop");
  const times = [];
  const before = processorSeconds(pid);
  for (let message = 0; message < messages; ++message) {
    const answered = new Promise((resolve) => (arrived = resolve));
    const began = performance.now();
    await dingtalk.write("shop", "/order");
    times.push((await answered) - began);
    await pause(20);
  }
  times.sort((left, right) => left - right);
  const at = (share) => times[Math.floor(share * (messages - 1))].toFixed(1);
  const each = ((processorSeconds(pid) - before) / messages) * 1000;
  console.log(`answers after ${at(0.5)} ms, 99 % within ${at(0.99)} ms; each takes ${each.toFixed(1)} ms of a core`);

  let known = 0;
  const costs = async (name) => {
    await pause(5000);
    const before = processorSeconds(pid);
    await pause(seconds * 1000);
    const share = ((processorSeconds(pid) - before) / seconds) * 100;
    console.log(`${name.padEnd(20)}${(share - known).toFixed(2).padStart(6)} % of a core, now ${megabytes(pid)} MB`);
    known = share;
  };
  await costs("1 bot");

  const ids = Array.from({ length: bots }, (_, bot) => `${4711 + bot}:bot`);
  for (const [kind, parametersOf] of Object.entries(platforms)) {
    for (const id of ids) await create(id, kind, parametersOf(id));
    await costs(`${bots} ${kind}`);
  }
} finally {
  await server.stop();
  for (const peer of peers) peer.stop();
  group.close();
  group.closeAllConnections();
}
