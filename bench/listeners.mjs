// How fast messages become runs on "standard", beside calls of an asynchronous API, in turns: what else the machine does
// then weighs on all alike. Syslog lines come over TCP, as fast as the server takes them.
//     scripts/build quenrift && node bench/listeners.mjs [seconds] [rounds]
// It needs the packages wrk, redis-server and kcat.
import { execFileSync } from "node:child_process";
import { connect } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, query } from "../tests/api/people.mjs";
import { startRedis } from "../tests/support/databases.mjs";
import { startKafka } from "../tests/support/kafka.mjs";
import { startServer } from "../tests/support/server.mjs";
import { megabytes, node, post, publish } from "./published_workflow.mjs";

const seconds = Number(process.argv[2] ?? 5);
const rounds = Number(process.argv[3] ?? 3);

async function save(owner, name, parameters) {
  const apps = [
    node("start", name, parameters, "out"),
    node("out", "workflow-output", { workflow_output: "done" }),
  ];
  const { id, error } = await owner.post("/v1/workflow/create", {
    name,
    desc: "",
    engine: "standard",
    enabled: true,
    apps,
  });
  if (error) throw new Error(error.message);
  return id;
}

const [server, redis, kafka] = await Promise.all([startServer(), startRedis(), startKafka()]);
try {
  const owner = await administrator(server);
  const { host, port, password } = redis.account;
  const parameters = { host, port, auth: password };
  const cred = await owner.post("/v1/credential/create", {
    name: "list",
    template: "redis-auth",
    parameters,
  });
  const url = await publish(server, owner, "standard", {
    trigger: "async-api",
  });
  const syslog = await save(owner, "rsyslog-trigger", {
    protocol: "tcp",
    listen_port: 5599,
  });
  const list = await save(owner, "redis-trigger", {
    cred,
    method: "lpush",
    key: "bench",
    select: 0,
    debug_data: "",
  });
  const brokers = await owner.post("/v1/credential/create", {
    name: "topic",
    template: "kafka-auth",
    parameters: {
      brokers: kafka.address,
      topic: "bench",
      group_id: "bench",
      username: "",
      password: "",
    },
  });
  const topic = await save(owner, "kafka-trigger", {
    cred: brokers,
    topic: "bench",
    group_id: "bench",
    debug_data: "",
  });
  const countRuns = (id) =>
    Number(
      query(server, `select count(*) from execution where workflow_id=${id}`),
    );

  const lines = "<13>Oct  5 01:02:03 host app[123]: hello\n".repeat(1000);
  const sendLines = () => {
    const sockets = Array.from({ length: 4 }, () => connect(5599, "127.0.0.1"));
    for (const socket of sockets) {
      const send = () => {
        while (socket.write(lines));
      };
      socket
        .on("connect", send)
        .on("drain", send)
        .on("error", () => {});
    }
    return () => sockets.forEach((socket) => socket.destroy());
  };
  const fillList = () => {
    const env = { ...process.env, REDISCLI_AUTH: password };
    const script = "for i=1,ARGV[1] do redis.call('lpush',KEYS[1],i) end";
    execFileSync(
      "redis-cli",
      ["-h", host, "-p", port, "eval", script, "1", "bench", 20_000 * seconds],
      { env },
    );
    return () =>
      execFileSync("redis-cli", ["-h", host, "-p", port, "del", "bench"], {
        env,
      });
  };

  // Resolves to the seconds that so many messages take.
  const readTopic = async (count) => {
    const all = countRuns(topic) + count;
    const began = Date.now();
    kafka.send("bench", Array(count).fill("hello"), -1);
    while (countRuns(topic) < all) await pause(50);
    return (Date.now() - began) / 1000;
  };
  await readTopic(1); // the group is complete

  const show = (name, own, rate) =>
    console.log(
      name.padEnd(12),
      own.toFixed(0).padStart(7),
      `/s  ${(own / rate).toFixed(2)} of it  ${megabytes(server.process.pid)} MB`,
    );

  for (let round = 0; round < rounds; ++round) {
    const [{ rate }] = await post(
      server.folder,
      [url],
      '{"amount": 12}',
      seconds,
    );
    console.log("async API".padEnd(12), rate.toFixed(0).padStart(7), "/s");
    for (const [name, id, begin] of [
      ["syslog, TCP", syslog, sendLines],
      ["Redis list", list, fillList],
    ]) {
      const before = countRuns(id);
      const stop = begin();
      const began = Date.now();
      await pause(seconds * 1000);
      const own = ((countRuns(id) - before) * 1000) / (Date.now() - began);
      stop();
      show(name, own, rate);
      await pause(2000); // what has been received becomes runs
    }
    const count = Math.round(rate * seconds);
    show("Kafka topic", count / (await readTopic(count)), rate);
  }
} finally {
  await server.stop();
  await redis.stop();
  kafka.stop();
}
