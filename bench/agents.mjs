// What the server adds to a chat with an agent whose model answers at once: the time until the model is asked, that of
// each turn with a tool, many chats at once, and published workflows beside them.
//     scripts/build quenrift && node bench/agents.mjs [chats] [turns]        needs the package wrk
import { loadavg } from "node:os";
import { setTimeout as pause } from "node:timers/promises";
import { startChats, say } from "../tests/agents/chats.mjs";
import { call, load, publish } from "./published_workflow.mjs";

const chats = Number(process.argv[2] ?? 200);
const turns = Number(process.argv[3] ?? 300);
const kQuestions = 30;
const kTurns = 20; // of those at the beginning and at the end

const median = (times) => times.sort((one, other) => one - other)[times.length >> 1];
const shown = (times) => `${median(times).toFixed(1)} ms`;
const { models, server, owner, stop } = await startChats();

// Each time from the model's answer to its next question, with what the model's peer itself needs for both.
async function longTask() {
  const times = [];
  let answered;
  models.answer = () => {
    if (answered) times.push(performance.now() - answered);
    answered = performance.now();
    return times.length < turns ? { calls: [{ name: "read", args: { path: "note.txt" } }] } : { text: "Done." };
  };
  await say(owner, "Work.");
  return times;
}

async function manyChats(seconds, delay) {
  models.answer = async ({ messages }) => {
    if (delay) await pause(delay);
    if (messages.at(-1).role === "tool") return { text: "Done." };
    return { calls: [{ name: "read", args: { path: "note.txt" } }] };
  };
  const end = Date.now() + seconds * 1000;
  const times = [];
  const talk = async () => {
    while (Date.now() < end) {
      const began = performance.now();
      const { text, error } = await say(owner, "Work.");
      if (text !== "Done.") throw new Error(error);
      times.push(performance.now() - began);
    }
  };
  await Promise.all(Array.from({ length: chats }, talk));
  return times;
}

try {
  const load1 = () => `load ${loadavg()[0].toFixed(0)}`;
  const { session } = await say(owner, "Hello");
  const first = [];
  for (let count = 0; count < kQuestions; ++count) {
    const began = performance.now();
    models.answer = () => (first.push(performance.now() - began), { text: "Done." });
    await say(owner, "Hello", { sessionId: session });
  }
  console.log(`from a message to the model   ${shown(first)}   ${load1()}`);
  const times = await longTask();
  console.log(
    `a turn with a tool            ${shown(times.slice(0, kTurns))}, at turn ${turns} ${shown(times.slice(-kTurns))}   ${load1()}`,
  );

  const url = await publish(server, owner, "standard");
  const work = () => load(server.folder, server.process.pid, url, call, 5);
  console.log(`workflows alone               ${await work()}   ${load1()}`);
  // Models need a second and more in life; those that answer at once keep the whole machine busy.
  for (const delay of [1000, 0]) {
    const [beside, all] = await Promise.all([work(), manyChats(5, delay)]);
    console.log(`beside ${chats} chats              ${beside}   ${load1()}`);
    console.log(`  whose models take ${delay} ms: ${all.length} chats of two turns, ${shown(all)} each`);
  }
} finally {
  await stop();
}
