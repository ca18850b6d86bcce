// A local MCP server that behaves as its first argument says, for mcp.test.mjs. It notes its process in the file that
// the variable STARTED names.
import { spawn } from "node:child_process";
import { appendFileSync, existsSync } from "node:fs";
import { createInterface } from "node:readline";

const [manner] = process.argv.slice(2);
const note = (process) => appendFileSync(process_file, `${process}\n`);
const process_file = process.env.STARTED;
const isFirst = !existsSync(process_file);
note(process.pid);
// What a server has started ends with it, even in a session of its own.
if (manner === "forks") note(spawn("sleep", ["1000"], { detached: true, stdio: "ignore" }).pid);
if (manner === "broken") {
  console.error("no licence found");
  process.exit(3);
}

const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: "2.0", ...message }) + "\n");
const tool = { name: "echo", description: "Says it again", inputSchema: { type: "object" } };
let pong;

createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, method, params, result } = JSON.parse(line);
  if (id === "ping") pong = result;
  if (id === undefined || !method) return;
  if (method === "initialize") {
    console.log("I am no message");
    send({ id: "ping", method: "ping" });
    return send({ id, result: { protocolVersion: "2024-11-05", capabilities: {}, serverInfo: { name: "peer" } } });
  }
  if (method === "tools/list")
    return params.cursor
      ? send({ id, result: { tools: [{ ...tool, name: "last" }] } })
      : send({ id, result: { tools: [tool], nextCursor: "2" } });
  if (manner === "mute") return;
  if (manner === "dies" && isFirst) process.exit(1);
  if (manner === "floods") {
    const more = () => {
      while (process.stdout.write('{"jsonrpc":"2.0","method":"notifications/message"}\n'.repeat(1000))) continue;
      process.stdout.once("drain", more);
    };
    return more();
  }
  process.stderr.write("x".repeat(300_000));
  const text = JSON.stringify({ ...params.arguments, pong });
  send({
    id,
    result: {
      content: [
        { type: "text", text },
        { type: "text", text: "done" },
      ],
    },
  });
});
// One that doesn't care about the end of its input.
if (manner === "forks") setInterval(() => {}, 1000);
