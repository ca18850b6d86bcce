// Workflows that start with messages from outside, fed by the programs that people would use.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { lookup } from "node:dns/promises";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { connect } from "node:net";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startRedis } from "../support/databases.mjs";
import { startKafka, startRefusingKafka } from "../support/kafka.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { expectLikeExample } from "../api/trials.mjs";

let server;
let owner;
let redis;
let kafka;
let refusingKafka;
let credential;

const command = (...words) => {
  const { host, port, password } = redis.account;
  const text = execFileSync("redis-cli", ["-h", host, "-p", port, ...words], {
    env: { ...process.env, REDISCLI_AUTH: password },
    encoding: "utf8",
  });
  return text.trim();
};

before(async () => {
  [server, redis, kafka, refusingKafka] = await Promise.all([
    startServer(),
    startRedis(),
    startKafka(),
    startRefusingKafka(),
  ]);
  owner = await administrator(server);
  const { host, port, password } = redis.account;
  credential = await addCredential({ host, port, auth: password });
});

after(async () => {
  await server?.stop();
  await redis?.stop();
  kafka?.stop();
  refusingKafka?.stop();
});

async function addCredential(parameters, template = "redis-auth") {
  const id = await owner.post("/v1/credential/create", { name: `${template} ${Math.random()}`, template, parameters });
  assert.equal(typeof id, "number", id.error?.message);
  return id;
}

const document = (template, parameters, { enabled = true } = {}) => ({
  name: template,
  desc: "",
  engine: "standard",
  enabled,
  apps: [
    {
      instId: "in",
      name: "In",
      template,
      positions: [0, 0],
      parameters,
      connections: [],
    },
  ],
});

async function save(...description) {
  const { id, error } = await owner.post("/v1/workflow/create", document(...description));
  assert.equal(error, undefined);
  return id;
}

// What the workflow's runs were started with, in the order in which they were stored.
const started = (id) => {
  const rows = query(server, `select hex(trigger_data) from execution where workflow_id=${id} order by id`);
  return rows ? rows.split("\n").map((row) => Buffer.from(row, "hex").toString()) : [];
};

async function startedAfter(id, count, seconds = 30) {
  for (const end = Date.now() + seconds * 1000; ; await pause(50)) {
    const all = started(id);
    if (all.length >= count) return all;
    assert.ok(Date.now() < end, `only ${all.length} of ${count} runs came`);
  }
}

const numbers = (from, to) => Array.from({ length: to - from }, (_, at) => String(from + at));
const list = (key, more = {}) => [
  "redis-trigger",
  {
    cred: credential,
    key,
    method: "lpush",
    select: 0,
    debug_data: "",
    ...more,
  },
];

test("each element of a list starts a run in its order, though the server stops, is killed or loses its source", async () => {
  const id = await save(...list("orders"));
  command("lpush", "orders", ...numbers(0, 100));
  assert.deepEqual(await startedAfter(id, 100), numbers(0, 100));

  await server.end();
  command("lpush", "orders", ...numbers(100, 200));
  await server.start();
  assert.deepEqual(await startedAfter(id, 200), numbers(0, 200));

  // A cut connection and a kill may each take the element in hand along, but nothing else.
  command("lpush", "orders", ...numbers(200, 1200));
  command("client", "kill", "type", "normal");
  await startedAfter(id, 300);
  await server.kill();
  await server.start();
  while (command("llen", "orders") !== "0") await pause(100);
  const all = await startedAfter(id, 1198);
  assert.deepEqual(
    all,
    numbers(0, 1200).filter((number) => all.includes(number)),
  );
});

const topic = async (brokers, name, more = {}) => {
  const unused = { topic: "of the credential", group_id: "its own" };
  const cred = await addCredential({ brokers, username: "", password: "", ...unused, ...more }, "kafka-auth");
  return ["kafka-trigger", { cred, topic: name, group_id: "quenrift", debug_data: "" }];
};

test("each message of a Kafka topic starts a run in its order, though the server is killed", async () => {
  await kafka.send("orders", numbers(0, 5000));
  const id = await save(...(await topic(kafka.address, "orders")));
  await startedAfter(id, 1);
  await server.kill();
  await server.start();
  await kafka.send("orders", ["the last"]);
  while (started(id).at(-1) !== "the last") await pause(100);
  // Those of which the broker didn't hear come again.
  assert.deepEqual([...new Set(started(id))], [...numbers(0, 5000), "the last"]);
});

test("a listener follows its credential", async () => {
  const { host, port, password } = redis.account;
  const cred = await addCredential({ host, port, auth: password });
  const id = await save(...list("followed", { cred }));
  const change = (parameters) =>
    owner.post("/v1/credential/modify", { id: cred, name: "followed", template: "redis-auth", parameters });
  // The list of workflows and the editor say what keeps it from listening.
  const problems = async () => {
    const { list } = await owner.post("/v1/workflow/list", { limit: 100 });
    const { problem } = await owner.get(`/v1/workflow/start_problem/${id}`);
    return [list.find((row) => row.id === id).problem, problem];
  };
  assert.deepEqual(await problems(), ["", ""]);
  await change({ host, port: 1, auth: password });
  command("lpush", "followed", "early");
  await pause(1500);
  assert.deepEqual(started(id), []);
  for (const problem of await problems()) assert.match(problem, /refused/i);
  await change({ host, port, auth: password });
  assert.deepEqual(await startedAfter(id, 1, 5), ["early"]);
  assert.deepEqual(await problems(), ["", ""]);
});

test("a change of the settings, switching off and deleting take effect at once", async () => {
  const id = await save(...list("old"));
  await owner.post("/v1/workflow/modify", {
    ...document(...list("new", { method: "rpush", select: 1 })),
    workflowId: id,
  });
  command("lpush", "old", "left alone");
  command("-n", "1", "rpush", "new", "a", "b");
  assert.deepEqual(await startedAfter(id, 2), ["a", "b"]);

  await owner.post("/v1/workflow/enabled", { id });
  command("-n", "1", "rpush", "new", "c");
  await pause(1500);
  assert.equal(started(id).length, 2);
  await owner.post("/v1/workflow/enabled", { id });
  assert.deepEqual(await startedAfter(id, 3), ["a", "b", "c"]);

  await owner.post("/v1/workflow/delete", { ids: [id] });
  command("-n", "1", "rpush", "new", "d");
  await pause(1500);
  assert.deepEqual([command("-n", "1", "llen", "new"), command("llen", "old")], ["1", "1"]);
});

test("what can't work is refused when the workflow goes live, and may be saved until then", async () => {
  const wrong = await addCredential({ ...redis.account, auth: "wrong" });
  const taken = new URL(server.url).port;
  command("set", "text", "no list");
  const syslog = { protocol: "tcp", listen_host: "", listen_port: 5514 };
  const mistakes = [
    [list("x", { method: "set" }), /method is required, only \[lpush rpush\] allowed/],
    [list("x", { select: -1 }), /select should be > 0/],
    [list("x", { select: 4711 }), /out of range/],
    [list(" "), /key should be set/],
    [list("text"), /WRONGTYPE/],
    [list("x", { cred: wrong }), /WRONGPASS/],
    [list("x", { cred: 4711 }), /invalid credential id:4711/],
    [await topic(kafka.address, " "), /topic should be set/],
    [await topic(refusingKafka.address, "missing"), /there is no topic "missing"/],
    [await topic(refusingKafka.address, "x", { username: "a", password: "b" }), /wrong password/],
    [["rsyslog-trigger", { ...syslog, protocol: "" }], /protocol is required, only \[tcp udp\] allowed/],
    [["rsyslog-trigger", { ...syslog, listen_port: 0 }], /listen_port must be between 1 and 65535/],
    [["rsyslog-trigger", { ...syslog, pattern_filter: "(" }], /pattern_filter: missing \)/],
    [["rsyslog-trigger", { ...syslog, severity_filter: "error, severe" }], /"severe" is no name that messages bear/],
    [["rsyslog-trigger", { ...syslog, facility_filter: "facility24, local8" }], /"local8" is no name/],
    [["rsyslog-trigger", { ...syslog, listen_port: taken }], /in use/],
  ];
  for (const [description, text] of mistakes) {
    const { error } = await owner.post("/v1/workflow/create", document(...description));
    assert.match(error?.message ?? "accepted", text);
    const id = await save(...description, { enabled: false });
    assert.match((await owner.post("/v1/workflow/enabled", { id })).error?.message ?? "accepted", text);
  }
});

test("the example of a syslog monitor starts with what is serious, and other ports take TCP", async () => {
  const file = new URL("../../web/public/examples/rsyslog monitor.json", import.meta.url);
  const example = JSON.parse(readFileSync(file, "utf8"));
  const { id } = await owner.post("/v1/workflow/create", {
    ...example,
    enabled: true,
  });
  const logger = (...words) => execFileSync("logger", ["--server", "127.0.0.1", ...words]);
  logger("--udp", "--port", "5514", "--rfc3164", "--tag", "shop", "-p", "user.info", "all is well");
  logger("--udp", "--port", "5514", "--rfc3164", "--tag", "shop", "-p", "user.crit", "<out> of paper");
  const [message] = (await startedAfter(id, 1)).map((text) => JSON.parse(text));
  const { facility, severity, program, message: text } = message;
  assert.deepEqual(
    { facility, severity, program, text },
    {
      facility: "user",
      severity: "crit",
      program: "shop",
      text: "<out> of paper",
    },
  );
  assert.match(message.source_ip, /^127\.0\.0\.1:\d+$/);

  const tcp = {
    protocol: "tcp",
    listen_host: "",
    listen_port: 5515,
    pattern_filter: "fail(ed)?",
  };
  const streamed = await save("rsyslog-trigger", tcp);
  logger("--tcp", "--port", "5515", "--rfc3164", "it failed");
  logger("--tcp", "--port", "5515", "--rfc5424", "--octet-count", "it failed again");
  // Lines may come in any pieces, and the last one without an end.
  const socket = connect(5515, "127.0.0.1");
  for (const piece of ["<13>a b: fa", "il 1\r\n\n \nfine\nfail 2\nfa", "il 3"]) {
    socket.write(piece);
    await pause(50);
  }
  socket.end();
  const messages = (await startedAfter(streamed, 5)).map((line) => JSON.parse(line));
  assert.deepEqual(
    messages.slice(2).map(({ raw_message }) => raw_message),
    ["<13>a b: fail 1", "fail 2", "fail 3"],
  );
  expectLikeExample("triggers/rsyslog_trigger", messages[0]);

  // A connection ends with its listener.
  const idle = connect(5515, "127.0.0.1");
  await once(idle, "connect");
  const closed = once(idle, "close");
  await owner.post("/v1/workflow/enabled", { id: streamed });
  await closed;
  assert.equal(started(streamed).length, 5);
});

test("connections, data and their ends start runs, and a program of the machine may end the port", async () => {
  const settings = {
    type: "tcp",
    host: "",
    port: "7071",
    events: ["Connect", "Data", "Close"],
    buffer_size: 1000,
  };
  const id = await save("socket", settings);
  const client = connect(7071, "127.0.0.1");
  await once(client, "connect");
  await startedAfter(id, 1);
  client.write("a<b");
  await startedAfter(id, 2);
  // The first 1,000 bytes end within a letter.
  const long = "x".repeat(999) + "ä" + "x".repeat(1499);
  client.end(long);
  const events = (await startedAfter(id, 6)).map((text) => JSON.parse(text));
  expectLikeExample("triggers/socket", events[0]);
  assert.deepEqual(
    events.map(({ Action, Data }) => [Action, Data.length]),
    [
      ["Connect", 0],
      ["Data", 3],
      ["Data", 999],
      ["Data", 1000],
      ["Data", 500],
      ["Close", 0],
    ],
  );
  const texts = events.slice(2, 5).map(({ Data }) => Data);
  assert.equal(texts.join(""), long);
  assert.match(events[1].Addr, /^127\.0\.0\.1:\d+$/);

  const listed = async (filter = {}) => (await owner.post("/v1/workflow/socket_list", filter)).list;
  const [row] = await listed({ port: "7071", host: "", name: "SOCK" });
  assert.deepEqual(
    [row.workflowId, row.type, row.port, row.events, row.bufferSize, row.enabled],
    [id, "TCP", "7071", "Connect/Data/Close", 1000, true],
  );
  assert.deepEqual(await listed({ port: "7072" }), []);

  const { error } = await owner.post("/v1/workflow/create", document("socket", settings));
  assert.match(error.message, /tcp \*:7071: Address already in use/);
  for (const port of ["80a", "0", "65536"])
    assert.match(
      (await owner.post("/v1/workflow/create", document("socket", { ...settings, port }))).error.message,
      /port must be between 1 and 65535/,
    );

  const isOpen = () =>
    new Promise((resolve) => {
      const probe = connect(7071, "127.0.0.1", () => resolve(true) || probe.destroy());
      probe.on("error", () => resolve(false));
    });
  connect(7071, "127.0.0.1").end("quenrift#terminate");
  while (await isOpen()) await pause(50);
  const problem = async () =>
    (await owner.post("/v1/workflow/list", { limit: 100, offset: 0 })).list.find((each) => each.id === id).problem;
  while (!/listen no more/.test(await problem())) await pause(50);
  await owner.post("/v1/workflow/enabled", { id });
  await owner.post("/v1/workflow/enabled", { id });
  while (!(await isOpen())) await pause(50);
  // Another kind of start takes over its port.
  const lines = { protocol: "tcp", listen_host: "", listen_port: 7071, severity_filter: "Critical" };
  const changed = { ...document("rsyslog-trigger", lines), workflowId: id };
  assert.equal((await owner.post("/v1/workflow/modify", changed)).error, undefined);
  connect(7071, "127.0.0.1").end("<10>shop: out of tea\n");
  const count = started(id).length;
  while (started(id).length === count) await pause(50);
  assert.equal(
    (await owner.post("/v1/workflow/modify", { ...document("socket", settings), workflowId: id })).error,
    undefined,
  );
  while (!(await isOpen())) await pause(50);
  await server.kill();
  await server.start();
  while (!(await isOpen())) await pause(50);

  // A name may stand for several addresses, and a client uses any of them.
  const named = await save("socket", { ...settings, host: "localhost", port: "7072" });
  for (const { address } of await lookup("localhost", { all: true })) {
    const one = connect(7072, address);
    await once(one, "connect");
    one.destroy();
  }
  await owner.post("/v1/workflow/delete", { ids: [named] });

  // The same workflow over UDP: a packet is one event.
  const modified = {
    ...document("socket", { ...settings, type: "udp", buffer_size: 4 }),
    workflowId: id,
  };
  assert.equal((await owner.post("/v1/workflow/modify", modified)).error, undefined);
  assert.equal(await isOpen(), false);
  const before = started(id).length;
  const sender = createSocket("udp4");
  sender.send("hello", 7071, "127.0.0.1");
  const packet = JSON.parse((await startedAfter(id, before + 1)).at(-1));
  sender.close();
  assert.deepEqual([packet.Action, packet.Data], ["Data", "hell"]);
  assert.equal((await listed())[0].events, "Data");
  await owner.post("/v1/workflow/delete", { ids: [id] });
  assert.deepEqual(await listed(), []);
});
