// Calls of a published workflow of three nodes, beside the bare server of http_server.cpp, in turns: what else the
// machine does then weighs on all three alike.
//     scripts/build quenrift bench_http_server && node bench/published.mjs [seconds] [rounds]        needs the package wrk
import { spawn } from "node:child_process";
import { once } from "node:events";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { administrator } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";
import { call, load, publish } from "./published_workflow.mjs";

const seconds = Number(process.argv[2] ?? 5);
const rounds = Number(process.argv[3] ?? 3);
const program = process.env.QUENRIFT_PROGRAM ?? fileURLToPath(new URL("../build/quenrift", import.meta.url));

const server = await startServer();
const bare = spawn(join(dirname(program), "bench_http_server"), { stdio: ["pipe", "pipe", "inherit"] });
try {
  const [address] = await once(bare.stdout, "data");
  const targets = [["bare", bare.pid, `${String(address).trim()}/task`, '{"id": 7, "name": "Ada", "score": 1.5}']];
  const owner = await administrator(server);
  for (const engine of ["fast", "standard"])
    targets.push([engine, server.process.pid, await publish(server, owner, engine), call]);
  for (let round = 0; round < rounds; ++round)
    for (const [name, pid, url, body] of targets)
      console.log(name.padEnd(9) + (await load(server.folder, pid, url, body, seconds)));
} finally {
  bare.stdin.end();
  await server.stop();
}
