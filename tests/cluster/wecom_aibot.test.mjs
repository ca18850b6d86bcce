// A process without the connection of a WeCom bot answers through the one that has it.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey } from "../agents/chats.mjs";
import { administrator } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playWecomAibot } from "../support/chat/wecom_aibot.mjs";
import { startCluster } from "../support/cluster.mjs";
import { startModels } from "../support/models/peer.mjs";

let models, wecom, cluster, owner;
before(async () => {
  [models, wecom] = await Promise.all([startModels(), playWecomAibot()]);
  const lines = `${models.settings}\n${wecom.settings}`.split("\n").map((line) => line.split(" = "));
  const settings = Object.fromEntries(lines);
  cluster = await startCluster({ roles: ["crontab", "worker"], leaseSeconds: 5, settings, relays: false });
  owner = await administrator(cluster.processes[1]);
});
after(async () => {
  await cluster?.stop();
  wecom?.stop();
  models?.stop();
});

test("an agent in another process than the connection answers and sends a file", async () => {
  const { secret } = wecom.addBot("main");
  const bot = { name: "Bot", template: "wecom-aibot", parameters: { bot_id: "main", secret } };
  const cred = await owner.post("/v1/credential/create", bot);
  const start = { cred, text_input_scope: "any", command: "/", keyword_match: "exact" };
  const tools = { builtin_tools: ["bash", "send_local_file"], enable_per_round_output: false };
  const agent = { cred: await addKey(owner, models), input: "{{start.output.0.command}}", ...tools };
  const apps = [
    node("start", "wecom-aibot-trigger", start, "work"),
    node("work", "quenrift-agent", agent, "say"),
    node("say", "send-wecom-aibot-msg", { cred: -1, content: "That's all." }),
  ];
  const document = { name: "Garden", desc: "", engine: "standard", enabled: true, apps };
  assert.equal((await owner.post("/v1/workflow/create", document)).error, undefined);

  models.replies.push(
    { calls: [{ name: "bash", args: { command: "head -c 600000 /dev/zero > a.txt" } }] },
    { calls: [{ name: "send_local_file", args: { path: "a.txt" } }] },
    { text: "There are roses, and a very old apple tree.", gap: 150 },
  );
  const reqId = await wecom.write("main", "What grows?");
  assert.equal((await wecom.answer("main")).file.content.length, 600_000);
  const answer = await wecom.answer("main");
  assert.deepEqual([answer.text, answer.reqId], ["There are roses, and a very old apple tree.", reqId]);
  assert.ok(answer.drafts.length > 1, "it doesn't grow");
  assert.equal((await wecom.answer("main")).text, "That's all.");

  // WeCom delivers it only once.
  await cluster.mariadb.kill();
  models.answer = () => ({ text: "Nothing is lost." });
  await wecom.write("main", "And in an outage?");
  await pause(1000);
  await cluster.mariadb.start();
  assert.equal((await wecom.answer("main")).text, "Nothing is lost.");
  assert.equal((await wecom.answer("main")).text, "That's all.");

  // Another process takes the connection over.
  const dials = wecom.bots.main.dials.length;
  await cluster.add("crontab");
  await cluster.processes[0].kill();
  await until(() => wecom.bots.main.dials.length > dials, "nobody takes over the connection");
  models.answer = () => ({ text: "Still here." });
  await wecom.write("main", "And now?");
  assert.equal((await wecom.answer("main")).text, "Still here.");
});
