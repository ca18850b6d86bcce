// Alerts of a cluster: whichever process ends a run, and wherever its project lies, one message tells of it.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, colleague } from "../api/people.mjs";
import { runNode, until } from "../api/trials.mjs";
import { startChatPlatforms } from "../support/chat_platforms.mjs";
import { startCluster } from "../support/cluster.mjs";

let peer, cluster;
before(async () => {
  peer = await startChatPlatforms();
  Object.assign(process.env, peer.env);
  cluster = await startCluster({ roles: ["both", "both", "worker"], shards: 2, leaseSeconds: 5, relays: false });
});
after(async () => {
  await cluster?.stop();
  peer?.stop();
});

test("each failed run is told once, also after the process that sends has died", async () => {
  const [first, second, worker] = cluster.processes;
  const admin = await administrator(worker);
  const people = [];
  for (const name of ["ann", "bob", "eve"]) people.push(await colleague(worker, admin, name));
  for (const person of people) {
    const { error } = await person.post("/v1/user/set_alert_setting", { ...peer.options, telegram_enabled: 0 });
    assert.equal(error, undefined);
  }
  const fail = (person) => runNode(person, "throw-exception", { name: "Trouble", content: "x" });
  const told = (uid) => peer.messages.filter(({ text }) => text.includes(uid)).map(({ platform }) => platform);
  async function areToldOnce(uids) {
    for (const uid of uids) await until(() => told(uid).length >= 3, "an alert is missing");
    await until(async () => (await cluster.rows("select id from pending_alert")).length === 0, "an alert stays");
    await pause(1500);
    for (const uid of uids) assert.deepEqual(told(uid).sort(), ["dingtalk", "feishu", "wecom"]);
  }

  await areToldOnce(await Promise.all([...people, ...people, ...people].map(fail)));
  await cluster.add("both");
  await Promise.all([first.kill(), second.kill()]);
  await areToldOnce(await Promise.all(people.map(fail)));
});
