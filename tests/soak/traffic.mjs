// What people and programs do during a soak, each at a steady rate.
import { once } from "node:events";
import { connect } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { say } from "../agents/chats.mjs";
import { person } from "../api/people.mjs";
import { token } from "./outside.mjs";

const kMaxPending = 100;

// A program that logs over one connection, and opens it again when the server has gone.
function startLogger(port) {
  let socket;
  const open = async () => {
    socket = connect(port, "127.0.0.1").on("error", () => {});
    await once(socket, "connect").catch(() => {});
  };
  return {
    async log(text) {
      if (!socket || socket.closed) await open();
      return socket.writable && !socket.connecting && socket.write(`<13>shop soak: ${text}\n`);
    },
    stop: () => socket?.destroy(),
  };
}

// `people` are two who vote, fill in forms and talk with agents; the daemon should have `daemons` processes. For the others
// see soak.mjs.
export function makeTraffic({
  server,
  events,
  saved,
  people,
  peer,
  telegram,
  redis,
  kafka,
  entries,
  syslogPort,
  daemons,
}) {
  const caller = person(server);
  const logger = startLogger(syslogPort);

  // "fast" keeps no runs to compare with.
  const call = async (kind, keepsRuns = true) => {
    const id = events.next(kind);
    if (keepsRuns) events.note(id, false);
    const { body } = await caller.send("POST", saved[kind].path, { id });
    if (body !== id) throw new Error(`${id} got ${body}`);
    if (keepsRuns) events.note(id);
  };
  const start = async (kind) => {
    const id = events.next(kind);
    events.note(id, false);
    const { uid, error } = await caller.post(saved[kind].path, { id });
    if (!uid) throw new Error(`${id} got ${JSON.stringify(error)}`);
    events.note(id);
  };
  const batch = (kind, count) => Array.from({ length: count }, () => events.next(kind));
  const noteAll = (ids) => ids.forEach((id) => events.note(id));

  const work = async (somebody) => {
    const answer = async (path, body) => {
      const { error } = await somebody.post(path, body);
      // The other one may have been quicker.
      if (error && !/finished|no row/.test(error.message)) throw new Error(`${path}: ${JSON.stringify(error)}`);
    };
    const { list: votes, error } = await somebody.post("/v1/approval/list", { status: "todo" });
    if (error) throw new Error(`${somebody.name} sees no approvals: ${JSON.stringify(error)}`);
    if (votes.length) await answer("/v1/approval/submit", { ids: votes.map(({ id }) => id), status: 1 });
    const { list: forms } = await somebody.post("/v1/form/list_inst", { status: "todo" });
    for (const { url } of forms) {
      const query = new URLSearchParams(url.split("?")[1]);
      const [executionUid, instId, opId] = ["executionUid", "instId", "opId"].map((name) => query.get(name));
      await answer("/v1/form/submit", { executionUid, instId, opId: Number(opId), submitData: { word: "yes" } });
    }
  };

  // Each goes on with a session for a while, also when a kill has cut an answer off.
  const talk = async (somebody) => {
    const id = events.next("chat");
    const sessionId = somebody.turns++ % 20 ? somebody.session : undefined;
    const { session, text, error } = await say(somebody, id, { sessionId });
    somebody.session = session ?? somebody.session;
    if (text !== `Done: ${id}`) throw new Error(`${id} got ${text} ${JSON.stringify(error)}`);
  };

  // Each beats every second. A pause of the whole machine isn't theirs, so what looks wrong is looked at again.
  const checkDaemons = async () => {
    const count = () =>
      [...peer.times].filter(([path, time]) => path.startsWith("/daemon/") && time > performance.now() - 5000).length;
    if (count() === daemons) return;
    await pause(10_000);
    if (count() !== daemons) throw new Error(`${count()} processes of the daemon are running`);
  };

  // [how many in a second, what is done]
  const acts = [
    [80, () => call("fast", false)],
    [10, () => call("standard")],
    [5, () => start("order")],
    [1, () => start("script")],
    [1, () => start("people")],
    [
      5,
      async () => {
        const id = events.next("syslog");
        if (await logger.log(id)) events.note(id);
      },
    ],
    [
      1,
      async () => {
        const ids = batch("list", 5);
        await redis.command("-n", "1", "lpush", "orders", ...ids);
        noteAll(ids);
      },
    ],
    [
      0.2,
      async () => {
        const ids = batch("topic", 25);
        await kafka.send("orders", ids);
        noteAll(ids);
      },
    ],
    [
      0.3,
      () => {
        const id = events.next("feed");
        events.note(id);
        entries.push(id);
      },
    ],
    [
      1,
      () => {
        const id = events.next("bot");
        events.note(id);
        telegram.bots[token].updates.push(telegram.update({ text: `/order -n ${id.split("-")[1]}` }));
      },
    ],
  ];
  acts.push([0.2, checkDaemons]);
  const chores = people.flatMap((somebody) => [
    [1, () => work(somebody)],
    [0.5, () => talk(somebody)],
  ]);

  let isOver = false;
  let isWorkOver = false;
  async function repeat([rate, act], mayEnd, maxPending) {
    let pending = 0;
    const tries = async () => {
      ++pending;
      await Promise.resolve()
        .then(act)
        .catch((error) => events.trouble(error.message));
      --pending;
    };
    for (let next = Date.now(); !mayEnd(); next += 1000 / rate) {
      if (next > Date.now()) await pause(next - Date.now());
      if (pending < maxPending) tries();
    }
    while (pending) await pause(20);
  }
  const working = acts.map((act) => repeat(act, () => isOver, kMaxPending));
  const helping = chores.map((act) => repeat(act, () => isWorkOver, 1));

  return {
    // Nothing new begins. People go on with what they are asked.
    async end() {
      isOver = true;
      await Promise.all(working);
      logger.stop();
    },
    async stopPeople() {
      isOver = isWorkOver = true;
      await Promise.all(helping);
    },
  };
}
