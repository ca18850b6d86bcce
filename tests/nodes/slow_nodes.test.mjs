// Slow nodes never hold up quick ones.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:net";
import { test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { startNode, tryNode, until } from "../api/trials.mjs";

test("flow nodes and scripts run beside 200 requests to a silent peer", async (context) => {
  const sockets = [];
  const peer = createServer((socket) => sockets.push(socket.on("error", () => {}))).listen(0, "127.0.0.1");
  await once(peer, "listening");
  const server = await startServer();
  context.after(async () => {
    await server.kill();
    await server.stop();
    peer.close();
    for (const socket of sockets) socket.destroy();
  });
  const owner = await administrator(server);
  const url = `http://127.0.0.1:${peer.address().port}/`;
  await Promise.all(
    Array.from({ length: 200 }, () => startNode(owner, "api-request", { method: "GET", url, timeout: 60 })),
  );
  await until(() => sockets.length === 200, "some requests wait for others");

  const quick = [
    ["do-nothing", {}],
    ["de-duplicate", { data: "x" }],
    ["interval", { interval: 0 }],
    ["condition", { expr: "1 == 1" }],
    ["shell-script", { code: "echo 1" }],
  ];
  for (const node of quick) assert.equal((await tryNode(owner, ...node)).error, "", node[0]);
});
