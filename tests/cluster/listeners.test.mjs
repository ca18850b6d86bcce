// Workflows that start with messages, in a cluster whose processes all listen.
import assert from "node:assert/strict";
import { once } from "node:events";
import { connect } from "node:net";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { startCluster } from "../support/cluster.mjs";

const slots = 10;
let cluster;
let owner;

before(async () => {
  cluster = await startCluster({
    roles: ["both", "worker"],
    relays: false,
    settings: { MaxAppInstParallel: slots },
  });
  owner = await administrator(cluster.processes[0]);
});
after(() => cluster?.stop());

async function post(path, body) {
  const answer = await owner.post(`/v1/${path}`, body);
  assert.equal(answer.error, undefined);
  return answer;
}

const document = (...apps) => ({ name: "Listens", desc: "", engine: "standard", enabled: true, apps });
const numbers = (from, to) => Array.from({ length: to - from }, (_, at) => String(from + at));

test("each element of a list starts one run, and what is changed on one process holds on the other", async () => {
  const { host, port, password } = cluster.redis.account;
  const parameters = { host, port, auth: password };
  const cred = await post("credential/create", { name: "list", template: "redis-auth", parameters });
  const list = (key) =>
    document(node("in", "redis-trigger", { cred, key, method: "lpush", select: 1, debug_data: "" }));
  const redis = (...words) => cluster.redis.command("-n", "1", ...words);
  const { id } = await post("workflow/create", list("old"));
  const started = async () =>
    (await cluster.rows(`select trigger_data data from {execution} runs where workflow_id=${id}`)).map(
      ({ data }) => data,
    );

  await pause(1000); // the other process listens, too
  await redis("lpush", "old", ...numbers(0, 200));
  await until(async () => (await started()).length >= 200, "some elements start no run");
  assert.deepEqual(new Set(await started()), new Set(numbers(0, 200)));
  for (const { output } of cluster.processes) assert.match(output, /\[redis-trigger\] workflow \d+ received/);

  await post("workflow/modify", { ...list("new"), workflowId: id });
  await pause(1500);
  await redis("lpush", "old", ...numbers(0, 10));
  await redis("lpush", "new", "a", "b");
  await until(async () => (await started()).length >= 202, "the new list isn't read");
  await post("workflow/enabled", { id });
  await pause(1500);
  await redis("lpush", "new", ...numbers(0, 10));
  await pause(1500);
  assert.deepEqual([await redis("llen", "old"), await redis("llen", "new")].map(Number), [10, 10]);
  assert.equal((await started()).length, 202);
});

test("a flood that no process has room for waits with its sender", async () => {
  const flood = document(
    node("in", "rsyslog-trigger", { protocol: "tcp", listen_host: "", listen_port: 5516 }, "slow"),
    node("slow", "shell-script", { code: "sleep 100", timeout: 200 }),
  );
  const { id } = await post("workflow/create", flood);
  // On one machine only one of them gets the port, and whichever is asked says so of the other.
  const problem = async () => (await post("workflow/list", { limit: 100 })).list.find((row) => row.id === id).problem;
  await until(async () => /in use|taken/i.test(await problem()), "nobody tells of the process that can't listen");
  const sender = connect(5516, "127.0.0.1");
  await once(sender, "connect");
  sender.on("error", () => {});
  sender.write("<13>host app: hello\n".repeat(20_000));
  const open = async () => Number((await cluster.rows("select count(*) runs from open_run"))[0].runs);
  await until(async () => (await open()) >= 2000, "the flood starts no runs");
  await pause(3000);
  const reached = await open();
  assert.ok(reached < 3500, `${reached} runs are open`);
  sender.destroy();
});
