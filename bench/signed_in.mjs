// A signed-in request on the whole program: its session, its project and what the answer needs from the database.
//     node bench/signed_in.mjs        after scripts/build; needs the package wrk
// Compare with the bare server of http_server.cpp, measured in the same minute.
import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { administrator } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";

const server = await startServer();
try {
  const { cookie } = await administrator(server);
  const script = join(server.folder, "post.lua");
  writeFileSync(script, 'wrk.method = "POST"\n');
  const headers = ["-H", `Cookie: ${cookie}`, "-H", "Project: 0"];
  const url = `${server.url}/v1/user/info`;
  spawnSync("wrk", ["-t4", "-c64", "-d5", "--latency", "-s", script, ...headers, url], { stdio: "inherit" });
} finally {
  await server.stop();
}
