// Whether the server keeps its pace and its memory, and its word search keeps up: the same published workflow for ten
// minutes on each engine, a line each minute with the machine's load beside it.
//     node bench/steady.mjs [minutes] [engine...]        after scripts/build; needs the package wrk
import { statfsSync, statSync } from "node:fs";
import { loadavg } from "node:os";
import { join } from "node:path";
import { administrator } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";
import { call, load, publish, unindexed } from "./published_workflow.mjs";

const [minutes = "10", ...chosen] = process.argv.slice(2);
const kMinFree = 15e9; // bytes: "standard" writes about three gigabytes a minute

for (const engine of chosen.length ? chosen : ["fast", "standard"]) {
  const server = await startServer();
  try {
    const url = await publish(server, await administrator(server), engine);
    for (let minute = 1; minute <= Number(minutes); ++minute) {
      const { bavail, bsize } = statfsSync(server.folder);
      if (bavail * bsize < kMinFree) throw new Error("the disk has too little room to go on");
      server.output = ""; // a line or two for each run
      const went = await load(server.folder, server.process.pid, url, call, 60);
      const behind = unindexed(server);
      const stored = (statSync(join(server.folder, "quenrift.db")).size / 1e9).toFixed(1);
      console.log(
        `${engine} ${String(minute).padStart(2)}  ${went}  ${stored} GB stored  search lacks ${behind}  load ${loadavg()[0].toFixed(0)}`,
      );
    }
  } finally {
    await server.stop();
  }
}
