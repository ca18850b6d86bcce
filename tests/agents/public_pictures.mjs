// Started by nodes.test.mjs where the public address is this machine. Prints what an agent sees of pictures there and on
// the machine itself, or why it sees none.
import { once } from "node:events";
import { createServer } from "node:http";
import { tryNode } from "../api/trials.mjs";
import { publicAddress } from "../support/public_address.mjs";
import { addKey, startChats } from "./chats.mjs";

const { models, owner, stop } = await startChats();
// This provider takes no addresses, so the server fetches the pictures.
const cred = await addKey(owner, models, "gemini");
const peer = createServer(({ url }, answer) => {
  if (url === "/picture") answer.writeHead(200, { "Content-Type": "image/png" }).end("hi");
  else if (url === "/moved") answer.writeHead(302, { Location: `${models.origin}/picture` }).end();
  else if (url === "/page") answer.writeHead(200, { "Content-Type": "text/html" }).end("hi");
  else answer.writeHead(404).end();
}).listen(0, publicAddress);
await once(peer, "listening");

const outside = `http://${publicAddress}:${peer.address().port}`;
const seen = {};
for (const [name, url] of [
  ["outside", `${outside}/picture`],
  ["inside", `${models.origin}/picture`],
  ["moved", `${outside}/moved`],
  ["page", `${outside}/page`],
  ["missing", `${outside}/missing`],
]) {
  const input = JSON.stringify({ type: "vision", text: "Look", visions: [{ type: "image_url", image_url: { url } }] });
  const { reason } = await tryNode(owner, "quenrift-agent", { cred, model: "auto", input });
  seen[name] = reason?.code ?? models.questions.at(-1).messages.at(-1).images;
}
console.log(JSON.stringify(seen));
await stop();
peer.closeAllConnections();
peer.close();
