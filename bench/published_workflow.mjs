// A published workflow of three nodes (receive, branch on a number, answer it), and calls of it by the program wrk.
import { execFile } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { Agent, request } from "node:http";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { promisify } from "node:util";
import { query } from "../tests/api/people.mjs";

export const call = '{"amount": 12}';

export const node = (instId, template, parameters, ...connections) => ({
  instId,
  name: instId,
  template,
  positions: [0, 0],
  parameters,
  connections,
});
const amount = "{{start.output.0.Body.amount}}";
const isLarge = { type: "Number", value1: amount, operation: "gt", value2: "10" };
export const branch = node("work", "IF", { condition_list: [isLarge], relation: "and", true: "out", false: "" }, "out");

// Resolves to its address. `trigger` and `work` replace its first two nodes; `name` must be new in the project.
export async function publish(server, owner, engine, { name = engine, trigger = "sync-api", work = branch } = {}) {
  const apps = [
    node("start", trigger, { method: "POST", module: "bench", function: name, login_verification: "None" }, "work"),
    work,
    node("out", "workflow-output", { workflow_output: `{"amount": ${amount}}` }),
  ];
  const workflow = { name, desc: "", engine, enabled: true, storeInDb: false, apps };
  const { triggerUrl, error } = await owner.post("/v1/workflow/create", workflow);
  if (error) throw new Error(error.message);
  const path = new URL(triggerUrl).pathname;
  const { body } = await owner.send("POST", path, call);
  if (trigger === "sync-api" ? body !== call : body.includes('"error"')) throw new Error(`wrong answer: ${body}`);
  return server.url + path;
}

// How many runs the word search doesn't know yet.
export function unindexed(server) {
  const attach = `attach '${join(server.folder, "quenrift_search.db")}' as search`;
  const last = "select ifnull(max(id), 0) from execution_fts_docsize";
  return Number(query(server, `${attach}; select count(*) from execution where id>(${last})`));
}

const status = (pid, file) => readFileSync(`/proc/${pid}/${file}`, "utf8");
export const megabytes = (pid) => status(pid, "status").match(/VmRSS:\s*(\d+)/)[1] >> 10;
export const processorSeconds = (pid) => {
  const [user, system] = status(pid, "stat").split(") ")[1].split(" ").slice(11, 13);
  return (Number(user) + Number(system)) / 100;
};

// 64 connections, spread over `urls`, post `body` for that long. Resolves to a report for each address.
export function post(folder, urls, body, seconds) {
  const script = join(folder, "post.lua");
  writeFileSync(script, `wrk.method = "POST"\nwrk.body = '${body}'\n`);
  const postTo = async (url, place) => {
    const connections = Math.floor((64 + place) / urls.length);
    // wrk gives all threads the same number of connections, and drops the rest.
    const threads = [4, 2, 1].find((count) => count * urls.length <= 4 && connections % count === 0) ?? 1;
    const options = [`-t${threads}`, `-c${connections}`, `-d${seconds}`, "--timeout=10", "--latency", "-s", script];
    const { stdout } = await promisify(execFile)("wrk", [...options, url]);
    return {
      requests: Number(stdout.match(/(\d+) requests in/)[1]),
      rate: Number(stdout.match(/Requests\/sec: *(\S+)/)[1]),
      p99: stdout.match(/ 99% *(\S+)/)[1],
      errors: stdout.match(/(Non-2xx|Socket errors).*/g) ?? [],
    };
  };
  return Promise.all(urls.map(postTo));
}

// Posts `body` so many times a second, however long the answers take, for so many seconds. Resolves to how long most and
// nearly all of them took, in milliseconds.
export async function postSteadily(url, body, rate, seconds) {
  const agent = new Agent({ keepAlive: true });
  const times = [];
  const one = () =>
    new Promise((resolve, reject) => {
      const began = performance.now();
      const sent = request(url, { method: "POST", agent }, (answer) => {
        answer.resume().on("end", () => resolve(times.push(performance.now() - began)));
        if (answer.statusCode !== 200) reject(new Error(`status ${answer.statusCode}`));
      });
      sent.on("error", reject).end(body);
    });
  const calls = [];
  for (const began = performance.now(); calls.length < rate * seconds; await setTimeout(1))
    while (calls.length < Math.min(((performance.now() - began) / 1000) * rate, rate * seconds)) calls.push(one());
  await Promise.all(calls);
  agent.destroy();
  times.sort((one, other) => one - other);
  return { median: times[times.length >> 1], p99: times[Math.floor(times.length * 0.99)] };
}

// Tells how that went for one server: requests per second, what each cost the server (that depends less on what else
// the machine does), and the memory that the server holds afterwards.
export async function load(folder, pid, url, body, seconds) {
  const before = processorSeconds(pid);
  const [{ requests, rate, p99, errors }] = await post(folder, [url], body, seconds);
  const cost = (((processorSeconds(pid) - before) * 1e6) / requests).toFixed(0).padStart(4);
  const speed = `${rate.toFixed(0).padStart(7)}/s  p99 ${p99.padStart(8)}`;
  return `${speed}  ${cost} µs each  ${megabytes(pid)} MB  ${errors.join(", ") || "no errors"}`;
}
