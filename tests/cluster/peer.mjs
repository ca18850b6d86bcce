// What outside nodes call: it counts the requests for each path. "?ms=N" delays the answer, "?hold" until
// release(path).
import { once } from "node:events";
import { createServer } from "node:http";

export async function startPeer() {
  const peer = { hits: new Map(), times: new Map() }; // by path: how often, and when last
  const held = new Map();
  const server = createServer((call, answer) => {
    const { pathname: path, searchParams: query } = new URL(call.url, "http://peer");
    peer.hits.set(path, (peer.hits.get(path) ?? 0) + 1);
    peer.times.set(path, performance.now());
    if (query.has("hold")) held.set(path, [...(held.get(path) ?? []), answer]);
    else setTimeout(() => answer.end("served"), Number(query.get("ms")));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  peer.url = `http://127.0.0.1:${server.address().port}`;
  peer.release = (path) => {
    for (const answer of held.get(path) ?? []) answer.end("served");
    held.delete(path);
  };
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return peer;
}
