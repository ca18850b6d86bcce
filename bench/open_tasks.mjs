// What open approvals and form tasks cost: threads, memory, processor time, and the time that a person's next one takes.
//     scripts/build quenrift && node bench/open_tasks.mjs [tasks of each kind]
import { readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";
import { call, megabytes, node, processorSeconds, publish } from "./published_workflow.mjs";

const count = Number(process.argv[2] ?? 10_000);
const kCallers = 16;
const kVotes = 50;
const kSeconds = 5;

const server = await startServer();
const { pid } = server.process;
const threads = () => readFileSync(`/proc/${pid}/status`, "utf8").match(/Threads:\s*(\d+)/)[1];

async function timed(act) {
  const began = performance.now();
  const answer = await act();
  if (answer.error) throw new Error(answer.error.message);
  return [performance.now() - began, answer];
}
const median = (times) => `${times.sort((one, other) => one - other)[times.length >> 1].toFixed(1)} ms`;

async function report(name, owner, { list, answer }) {
  const before = processorSeconds(pid);
  await pause(kSeconds * 1000);
  const processor = ((processorSeconds(pid) - before) * 1000) / kSeconds;
  const [lists, answers] = [[], []];
  let total;
  for (let number = 0; number < Math.min(kVotes, count); ++number) {
    const [listTime, page] = await timed(() => owner.post(list, { status: "todo", limit: 10 }));
    total ??= page.total;
    const [answerTime] = await timed(() => answer(page.list[0]));
    lists.push(listTime);
    answers.push(answerTime);
  }
  const costs = `${threads()} threads  ${megabytes(pid)} MB  ${processor.toFixed(0)} ms of processor each second`;
  console.log(`${name.padEnd(10)}${String(total).padStart(6)} open  ${costs}`);
  console.log(`${" ".repeat(10)}the list takes ${median(lists)}, an answer ${median(answers)}`);
}

try {
  const owner = await administrator(server);
  const { user } = await owner.post("/v1/user/info");
  const form = (await owner.post("/v1/form/add", { name: "form", jsonStr: "{}" })).uid;
  const kinds = {
    approval: {
      settings: { title: "Chairs", members: [user], attr: "Any", timeout: 0, true: "out", false: "out" },
      list: "/v1/approval/list",
      answer: ({ id }) => owner.post("/v1/approval/submit", { ids: [id], status: 1, comment: "" }),
    },
    "form-task": {
      settings: { form, members: [user], attr: "ANY" },
      list: "/v1/form/list_inst",
      answer: ({ url }) => {
        const place = new URLSearchParams(url.split("?")[1]);
        const [executionUid, instId] = [place.get("executionUid"), place.get("instId")];
        return owner.post("/v1/form/submit", { executionUid, instId, opId: Number(place.get("opId")), submitData: {} });
      },
    },
  };
  for (const [name, kind] of Object.entries(kinds)) {
    const work = node("work", name, kind.settings, "out");
    const url = await publish(server, owner, "standard", { name, trigger: "async-api", work });
    const ask = async (tasks) => {
      let left = tasks;
      const start = async () => {
        while (left-- > 0) await fetch(url, { method: "POST", body: call }).then((answer) => answer.text());
      };
      await Promise.all(Array.from({ length: kCallers }, start));
      for (;;) {
        const { total } = await owner.post(kind.list, { status: "todo", limit: 1 });
        if (total >= tasks) break;
        await pause(50);
      }
    };
    await ask(kVotes);
    await report(name, owner, kind);
    await ask(count);
    await report(name, owner, kind);
  }
} finally {
  await server.stop();
}
