// Stands between the server and a database, and breaks the link in the ways in which networks do.
import { once } from "node:events";
import { connect, createServer } from "node:net";

// `target` has `host` and `port`. Resolves to the relay, whose `port` takes the target's place.
export async function startRelay(target) {
  const links = new Set();
  let isDown = false;
  let lostCommit; // { after, resolve } while one is awaited

  const server = createServer({ noDelay: true }, (client) => {
    client.on("error", () => {});
    if (isDown) return client.resetAndDestroy();
    const peer = connect({ host: target.host, port: target.port, noDelay: true });
    const link = { client, peer, isMarked: false };
    links.add(link);
    client.on("data", (piece) => {
      if (lostCommit && piece.includes(lostCommit.after)) link.isMarked = true;
      if (lostCommit && link.isMarked && piece.includes("commit")) {
        link.onAnswer = lostCommit.resolve;
        lostCommit = undefined;
      }
      peer.write(piece);
    });
    peer.on("data", (piece) => {
      if (!link.onAnswer) return void client.write(piece);
      client.destroy();
      link.onAnswer();
    });
    peer.on("error", () => {});
    peer.on("close", () => client.destroy());
    client.on("close", () => {
      peer.destroy();
      links.delete(link);
    });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  const relay = { port: server.address().port };
  // Resets every connection and refuses new ones, until up().
  relay.down = () => {
    isDown = true;
    for (const { client } of links) client.destroy();
  };
  relay.up = () => (isDown = false);
  // The next transaction that carries the text `after` is committed, but its connection ends in place of the answer.
  relay.loseCommitAnswer = (after) => new Promise((resolve) => (lostCommit = { after, resolve }));
  relay.stop = () => {
    relay.down();
    server.close();
  };
  return relay;
}
