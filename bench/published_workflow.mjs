// A published workflow of three nodes (receive, branch on a number, answer it), and calls of it by the program wrk.
import { spawnSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export const call = '{"amount": 12}';

const node = (instId, template, parameters, ...connections) => ({
  instId,
  name: instId,
  template,
  positions: [0, 0],
  parameters,
  connections,
});
const amount = "{{start.output.0.Body.amount}}";
const isLarge = { type: "Number", value1: amount, operation: "gt", value2: "10" };
const workflow = (engine) => ({
  name: engine,
  desc: "",
  engine,
  enabled: true,
  storeInDb: false,
  apps: [
    node(
      "start",
      "sync-api",
      { method: "POST", module: "bench", function: engine, login_verification: "None" },
      "check",
    ),
    node("check", "IF", { condition_list: [isLarge], relation: "and", true: "out", false: "" }, "out"),
    node("out", "workflow-output", { workflow_output: `{"amount": ${amount}}` }),
  ],
});

// Resolves to its address.
export async function publish(server, owner, engine) {
  const { triggerUrl } = await owner.post("/v1/workflow/create", workflow(engine));
  const path = new URL(triggerUrl).pathname;
  const { body } = await owner.send("POST", path, call);
  if (body !== call) throw new Error(`wrong answer: ${body}`);
  return server.url + path;
}

const status = (pid, file) => readFileSync(`/proc/${pid}/${file}`, "utf8");
const processorSeconds = (pid) => {
  const [user, system] = status(pid, "stat").split(") ")[1].split(" ").slice(11, 13);
  return (Number(user) + Number(system)) / 100;
};

// 64 connections post `body` for that long. Tells how it went: requests per second, what each cost the server (that
// depends less on what else the machine does), and the memory that the server holds afterwards.
export function load(folder, pid, url, body, seconds) {
  const script = join(folder, "post.lua");
  writeFileSync(script, `wrk.method = "POST"\nwrk.body = '${body}'\n`);
  const before = processorSeconds(pid);
  const { stdout } = spawnSync("wrk", ["-t4", "-c64", `-d${seconds}`, "--latency", "-s", script, url]);
  const report = String(stdout);
  const cost = ((processorSeconds(pid) - before) * 1e6) / Number(report.match(/(\d+) requests in/)[1]);
  const rate = Number(report.match(/Requests\/sec: *(\S+)/)[1]).toFixed(0);
  const memory = status(pid, "status").match(/VmRSS:\s*(\d+)/)[1] >> 10;
  const failed = (report.match(/(Non-2xx|Socket errors).*/g) ?? ["no errors"]).join(", ");
  const slowest = report.match(/ 99% *(\S+)/)[1].padStart(8);
  return `${rate.padStart(7)}/s  p99 ${slowest}  ${cost.toFixed(0).padStart(4)} µs each  ${memory} MB  ${failed}`;
}
