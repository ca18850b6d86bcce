// Runs that only wait should cost a process no memory, and its tick no work. A few real ones are copied in the database,
// half waiting for a callback and half for tomorrow.
//     scripts/build quenrift && node bench/resting.mjs [seconds] [runs]
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../tests/api/people.mjs";
import { startCluster } from "../tests/support/cluster.mjs";
import { megabytes, node, processorSeconds, publish } from "./published_workflow.mjs";

const seconds = Number(process.argv[2] ?? 10);
const runs = Number(process.argv[3] ?? 100_000);

// A run leaves the memory after two leases of rest.
const cluster = await startCluster({ roles: ["both"], leaseSeconds: 3, relays: false, flushes: true });
const [server] = cluster.processes;
const { query, status } = cluster.mariadb;
const count = async (from) => Number((await query(`select count(*) n from ${from}`))[0].n);

async function waitForNone(from) {
  const deadline = Date.now() + 60_000;
  while (await count(from)) {
    if (Date.now() > deadline) throw new Error(`after a minute there are still rows in ${from}`);
    await pause(20);
  }
}

// A copy's identifiers end in its number.
async function multiply(table, identifiers, copies) {
  const names = (await query(`show columns from ${table}`)).map(({ Field }) => Field).filter((name) => name !== "id");
  const columns = names.map((name) => `\`${name}\``);
  const values = names.map((name, place) =>
    identifiers.includes(name) ? `if(${name}='', '', concat(left(${name}, 24), '-', seq))` : columns[place],
  );
  await query(`insert into ${table} (${columns}) select ${values} from ${table}, seq_1_to_${copies}`);
}

async function watch(name) {
  const { pid } = server.process;
  const [readBefore, processorBefore] = [await status("Handler_read%"), processorSeconds(pid)];
  await pause(seconds * 1000);
  const processor = ((processorSeconds(pid) - processorBefore) * 1000) / seconds;
  const read = ((await status("Handler_read%")) - readBefore) / seconds;
  const costs = `${megabytes(pid)} MB  each second: ${processor.toFixed(0)} ms of processor, ${read.toFixed(0)} rows read`;
  console.log(`${name.padEnd(14)}${String(await count("open_run")).padStart(7)} resting  ${costs}`);
}

try {
  const owner = await administrator(server);
  const waits = {
    callback: node("work", "callback", {}, "out"),
    delay: node("work", "interval", { interval: 86_400 }, "out"),
  };
  for (const [name, work] of Object.entries(waits))
    await publish(server, owner, "standard", { name, trigger: "async-api", work });
  await waitForNone("open_run where owner<>0");
  await watch("few");

  const copies = Math.ceil(runs / 2) - 1;
  await multiply("execution", ["uid"], copies);
  await multiply("app_inst", ["uid", "execution_uid", "trigger_token"], copies);
  await multiply("delay_appinst_queue", ["execution_uid"], copies);
  await multiply("open_run", ["uid"], copies);
  await watch("many");

  await server.end();
  const began = performance.now();
  await server.start();
  const startTime = performance.now() - began;
  await watch("after a start");

  // Shows that the copies are runs, and that the tick finds one among them.
  const [{ uid }] = await query("select uid from open_run where due>0 order by id desc limit 1");
  const woken = performance.now();
  await query(`update open_run set due=1 where uid='${uid}'`);
  await waitForNone(`open_run where uid='${uid}' and owner=0`);
  const lateness = performance.now() - woken;
  if (!(await count(`open_run where uid='${uid}'`))) throw new Error("a copy has ended instead of waiting on");
  console.log(`the start took ${startTime.toFixed(0)} ms; a run made due was taken up after ${lateness.toFixed(0)} ms`);
} finally {
  await cluster.stop();
}
