// Started by custom_nodes.test.mjs where the public address is this machine. Prints what a custom node gets there.
import { createServer } from "node:http";
import { publicAddress } from "../support/public_address.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";

const peer = createServer(async (request, answer) => {
  let body = "";
  for await (const piece of request) body += piece;
  const { method, url, headers } = request;
  const hops = Number(url.match(/^\/hop(\d)$/)?.[1]);
  if (hops > 0) answer.writeHead(302, { Location: `/hop${hops - 1}` }).end();
  else if (url === "/inside") answer.writeHead(302, { Location: "http://127.0.0.1:1/" }).end();
  else if (url === "/echo")
    answer.writeHead(500).end(JSON.stringify({ method, type: headers["content-type"], key: headers["x-key"], body }));
  else answer.end("plain");
}).listen(0, publicAddress);
await new Promise((resolve) => peer.once("listening", resolve));

const code = `function main_handler({ url }) {
  const failure = (path) => {
    try {
      return http.get(url + path).status;
    } catch (error) {
      return error.message;
    }
  };
  return {
    posted: http.post(url + "/echo", { body: { b: 0, a: { d: 1, c: 2 } }, headers: { "x-key": 7 } }),
    text: http.get(url + "/text"),
    four: failure("/hop4"),
    five: failure("/hop5").includes("too many redirects"),
    inner: failure("/inside"),
  };
}`;

const server = await startServer();
const owner = await administrator(server);
const parameters = { url: `http://${publicAddress}:${peer.address().port}` };
const { output, error } = await owner.post("/v1/custom_app/debug", { code, parameters });
console.log(JSON.stringify(output ?? error));
await server.stop();
peer.closeAllConnections();
peer.close();
