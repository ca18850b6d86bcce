// What stands in front of a cluster: it serves the editor and spreads "/v1" over the processes, in turn.
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer, request } from "node:http";
import { connect } from "node:net";
import { extname } from "node:path";

const kTypes = {
  ".css": "text/css",
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".json": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
};

async function serveEditor(path, answer) {
  const name = path === "/" ? "/index.html" : path;
  // As a URL it may hold "%20", and no "..".
  const content = await readFile(new URL(`../../web/dist${name}`, import.meta.url)).catch(() => undefined);
  if (!content) return answer.writeHead(404).end();
  const headers = {
    "Content-Type": kTypes[extname(name)] ?? "application/octet-stream",
    "Content-Security-Policy": "frame-ancestors 'self'",
  };
  answer.writeHead(200, headers).end(content);
}

// Resolves to `url`, `servers` (to be filled), `settings` that the servers need in conf/app.conf, and stop().
export async function startProxy(port = 0) {
  const proxy = { servers: [] };
  let turn = 0;

  // Only a process that takes no connection is passed over: a request is never sent twice.
  async function connectToNext() {
    const first = turn++;
    for (let place = 0; place < proxy.servers.length; ++place) {
      const socket = connect(new URL(proxy.servers[(first + place) % proxy.servers.length].url).port, "127.0.0.1");
      if (await once(socket, "connect").catch(() => false)) return socket;
    }
  }

  const listener = createServer(async (call, answer) => {
    const path = URL.canParse(call.url, "http://proxy") ? new URL(call.url, "http://proxy").pathname : "/";
    if (!path.startsWith("/v1/")) return serveEditor(path, answer);
    const client = call.socket.remoteAddress;
    const socket = await connectToNext();
    if (!socket) return answer.writeHead(502).end();
    const headers = { ...call.headers, "x-real-ip": client, "x-forwarded-for": client };
    const passed = request(
      { createConnection: () => socket, method: call.method, path: call.url, headers },
      (given) => {
        given.on("error", () => answer.destroy());
        given.pipe(answer.writeHead(given.statusCode, given.headers));
      },
    );
    passed.on("error", () => (answer.headersSent ? answer.destroy() : answer.writeHead(502).end()));
    answer.on("close", () => socket.destroy());
    call.pipe(passed);
  }).listen(port, "127.0.0.1");
  // A test may block this process for longer than a connection may be idle: it would end beneath the next request.
  listener.keepAliveTimeout = 0;
  await once(listener, "listening");

  proxy.url = `http://localhost:${listener.address().port}`;
  proxy.settings = { PublicHost: proxy.url, TrustedProxies: "127.0.0.1" };
  proxy.stop = () => {
    listener.close();
    listener.closeAllConnections();
  };
  return proxy;
}
