// What connected bots cost while nobody writes to them, and how soon a workflow of three nodes answers a message: it
// starts, branches, and posts to a group. DingTalk is a peer on this machine.
//     scripts/build quenrift && node bench/chat_bots.mjs [seconds] [bots]
import { createServer } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../tests/api/people.mjs";
import { playDingtalk } from "../tests/support/chat/dingtalk.mjs";
import { startServer } from "../tests/support/server.mjs";
import { megabytes, node, processorSeconds } from "./published_workflow.mjs";

const seconds = Number(process.argv[2] ?? 60);
const bots = Number(process.argv[3] ?? 100);
const messages = 200;

let arrived;
const group = createServer((call, response) => {
  call.resume();
  arrived(performance.now());
  response.end('{"errcode":0}');
}).listen(0, "127.0.0.1");
const dingtalk = await playDingtalk();
const server = await startServer({ settings: dingtalk.settings });
const { pid } = server.process;
try {
  const owner = await administrator(server);
  const create = (name, template, parameters) => owner.post("/v1/credential/create", { name, template, parameters });
  const costs = async (name) => {
    const before = processorSeconds(pid);
    await pause(seconds * 1000);
    const share = ((processorSeconds(pid) - before) / seconds) * 100;
    console.log(`${name.padEnd(10)}${share.toFixed(2).padStart(6)} % of a core  ${megabytes(pid)} MB`);
  };
  await pause(2000);
  await costs("no bots");

  let cred;
  for (let bot = 0; bot < bots; ++bot) {
    const { secret } = dingtalk.addBot(`app${bot}`);
    cred = await create(`app${bot}`, "dingtalk-app", { client_id: `app${bot}`, client_secret: secret });
  }
  for (const id in dingtalk.bots) await dingtalk.listening(id);
  await pause(2000);
  await costs(`${bots} bots`);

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
  const times = [];
  for (let message = 0; message < messages; ++message) {
    const answered = new Promise((resolve) => (arrived = resolve));
    const began = performance.now();
    await dingtalk.write(`app${bots - 1}`, "/order");
    times.push((await answered) - began);
    await pause(20);
  }
  times.sort((left, right) => left - right);
  const at = (share) => times[Math.floor(share * (messages - 1))].toFixed(1);
  console.log(`answers after ${at(0.5)} ms, 99 % within ${at(0.99)} ms`);
} finally {
  await server.stop();
  dingtalk.stop();
  group.close();
  group.closeAllConnections();
}
