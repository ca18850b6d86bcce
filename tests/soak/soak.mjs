// Mixed use for a long time, while processes are killed: nothing is lost, doubled or stuck, and memory, threads, open
// files and child processes stay level. The short form takes a minute, QUENRIFT_TORTURE=long an hour, and
// QUENRIFT_SOAK_MINUTES as long as it says.
import assert from "node:assert/strict";
import { setTimeout as pause } from "node:timers/promises";
import { addKey } from "../agents/chats.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { checkClock, checkNothingIsLeft, checkOutside } from "../runs/torture_checks.mjs";
import { until } from "../api/trials.mjs";
import { freePort } from "../support/publisher.mjs";
import { makeEvents } from "./events.mjs";
import { growing, watchLevels } from "./levels.mjs";
import { token } from "./outside.mjs";
import { makeTraffic } from "./traffic.mjs";
import { saveWorkflows } from "./workflows.mjs";

// One of those messages that differ by their numbers only, with their count.
function summarise(messages) {
  const kinds = new Map();
  for (const text of messages) {
    const kind = text.replace(/\d+/g, "");
    kinds.set(kind, { text, count: (kinds.get(kind)?.count ?? 0) + 1 });
  }
  return [...kinds.values()].map(({ text, count }) => `${count} x ${text}`);
}

export const isLong = process.env.QUENRIFT_TORTURE === "long" || "QUENRIFT_SOAK_MINUTES" in process.env;
const minutes = Number(process.env.QUENRIFT_SOAK_MINUTES ?? (isLong ? 60 : 0.9));
export const timeout = (minutes + 5) * 60_000;
// How long a process lives until it is killed, in turn.
const lives = (isLong ? [180, 300, 480] : [15]).map((seconds) => seconds * 1000);
const watching = isLong ? { interval: 10_000, warmUp: 60_000 } : { interval: 1000, warmUp: 5000 };

// `processes` are those of startServer; `server` has the `url` of one that works, `rows` reads the database as
// prepareCallers wants it, `redis` holds the list that a workflow reads. An installation is well again `recovery`
// milliseconds after a kill. In a cluster a kill leaves out no due time, and daemons have no processes.
export async function soak({ processes, server, rows, redis, outside, recovery, isCluster }) {
  const { peer, telegram, kafka, models, feed } = outside;
  const admin = await administrator(server);
  const people = [];
  for (const name of ["ida", "bob"]) {
    people.push(Object.assign(await colleague(server, admin, name), { turns: 0 }));
    await addKey(people.at(-1), models);
  }
  const credential = (template, parameters) =>
    admin.post("/v1/credential/create", { name: template, template, parameters });
  const { host, port, password } = redis.account;
  const brokers = { brokers: kafka.address, username: "", password: "", topic: "orders", group_id: "soak" };
  const syslogPort = await freePort();
  const saved = await saveWorkflows(admin, {
    ...{ peer: peer.url, feed, syslogPort },
    form: (await admin.post("/v1/form/add", { name: "form", jsonStr: "{}" })).uid,
    bot: await credential("telegram", { access_token: token, receive_message: "pull" }),
    list: await credential("redis-auth", { host, port, auth: password }),
    topic: await credential("kafka-auth", brokers),
  });
  await pause(2000); // every process listens

  const events = makeEvents(recovery);
  const traffic = makeTraffic({
    server,
    events,
    saved,
    people,
    redis,
    syslogPort,
    daemons: isCluster ? 0 : 1,
    ...outside,
  });
  const levels = [];
  const found = []; // what is wrong, in words
  let upTimes;
  try {
    upTimes = await killInTurn(processes, events, levels);
    await traffic.end();
    // What is on its way arrives, and what is open ends.
    let wrong;
    for (const end = Date.now() + 60_000; ; await pause(1000)) {
      wrong = events.compare(await rows("select uid, name, status, error, workflow_output from {execution} e"));
      if (wrong.length === 0 || Date.now() > end) break;
    }
    found.push(...summarise(wrong));
  } finally {
    await traffic.stopPeople();
  }
  console.log(events.summary);

  // All is looked at, whatever was found: an hour is long.
  const check = (what) => what().catch((error) => found.push(error.message));
  for (const name of ["clock", "feed", "daemon"])
    await check(async () => assert.deepEqual(await admin.post("/v1/workflow/enabled", { id: saved[name].id }), {}));
  await check(() => until(async () => (await rows("select uid from open_run")).length === 0, "runs stay open"));
  const spans = isCluster ? [[upTimes[0][0], upTimes.at(-1)[1]]] : upTimes;
  await check(() => checkClock(rows, { clock: saved.clock.id }, spans, processes));
  await check(() => checkNothingIsLeft(rows));
  const calls = new Map([...peer.hits].filter(([path]) => !path.startsWith("/daemon/")));
  await check(() => checkOutside(rows, calls, { template: "api-request", answer: "served" }));
  const messages = new Map();
  for (const { text } of telegram.bots[token].sent) messages.set(text, (messages.get(text) ?? 0) + 1);
  await check(() => checkOutside(rows, messages, { template: "send-telegram-bot-msg", answer: '"ok"', again: 1 }));
  found.push(...summarise(events.oddTroubles()), ...models.refused);
  if (isLong) found.push(...growing(levels)); // a new process still grows
  assert.deepEqual(found, []);
}

// Resolves to the times between a start and the next kill.
async function killInTurn(processes, events, levels) {
  const watch = (place) => watchLevels(processes[place].process.pid, `process ${place}`, watching);
  const watches = processes.map((_, place) => watch(place));
  const upTimes = [];
  let up = Date.now();
  const end = up + minutes * 60_000;
  for (let turn = 0; Date.now() + lives[turn % lives.length] < end; ++turn) {
    await pause(lives[turn % lives.length]);
    const place = turn % processes.length;
    levels.push(...watches[place].end());
    upTimes.push([up, Date.now()]);
    await events.killed(() =>
      processes[place]
        .kill()
        .then(() => pause(1000))
        .then(processes[place].start),
    );
    watches[place] = watch(place);
    up = Date.now();
  }
  await pause(end - Date.now());
  levels.push(...watches.flatMap((each) => each.end()));
  return [...upTimes, [up, Date.now()]];
}
