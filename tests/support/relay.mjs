// Stands between the server and a database, and breaks the link in the ways in which networks do.
import { once } from "node:events";
import { connect, createServer } from "node:net";

// The connections of one client to one database, and what can befall them.
export function makeLine() {
  const links = new Set();
  let isDown = false;
  let held; // while the line is silent: what is still to be delivered, in order
  let lostCommit; // { after, resolve } while one is awaited
  let refused; // a text
  let awaited; // { text, act }

  const deliver = (act) => (held ? held.push(act) : act());
  const line = {};

  // Joins two sockets. `sent` is what has been read from the client already.
  line.carry = (client, peer, sent) => {
    const link = { client, peer, isMarked: false };
    if (isDown) return cut(link);
    links.add(link);
    const pass = (piece) => {
      if (refused && piece.includes(refused)) return cut(link);
      if (awaited && piece.includes(awaited.text)) {
        const { act } = awaited;
        awaited = undefined;
        act();
      }
      if (lostCommit && piece.includes(lostCommit.after)) link.isMarked = true;
      if (lostCommit && link.isMarked && piece.includes("commit")) {
        link.onAnswer = lostCommit.resolve;
        lostCommit = undefined;
      }
      deliver(() => peer.write(piece));
    };
    if (sent) pass(sent);
    client.on("data", pass);
    peer.on("data", (piece) => {
      if (!link.onAnswer) return void deliver(() => client.write(piece));
      client.destroy();
      link.onAnswer();
    });
    peer.on("close", () => deliver(() => client.destroySoon()));
    client.on("close", () =>
      deliver(() => {
        peer.destroySoon();
        links.delete(link);
      }),
    );
  };
  function cut({ client, peer }) {
    // A socket that is being shut down can't be reset, and would stay open.
    if (client.writable) client.resetAndDestroy();
    else client.destroy();
    peer.destroy();
  }

  // Resets every connection; new ones work.
  line.reset = () => {
    for (const link of links) cut(link);
    links.clear();
  };
  // Resets every connection and refuses new ones, until up().
  line.down = () => {
    isDown = true;
    line.reset();
  };
  // Nothing gets through, not even the end of a connection. After up() all of it arrives, however late.
  line.silence = () => void (held ??= []);
  // Resets every connection, and until up() each one that carries `text`: one statement fails and the others work.
  line.refuse = (text) => {
    refused = text;
    line.reset();
  };
  line.up = () => {
    const late = held ?? [];
    [isDown, held, refused] = [false, undefined, undefined];
    for (const act of late) act();
  };
  // The next transaction that carries the text `after` is committed, but its connection ends in place of the answer.
  line.loseCommitAnswer = (after) => new Promise((resolve) => (lostCommit = { after, resolve }));
  // Calls `act` when the client next sends `text`, before the database sees it.
  line.whenSent = (text, act) => new Promise((resolve) => (awaited = { text, act: () => resolve(act()) }));
  return line;
}

async function listen(target, join) {
  const server = createServer({ noDelay: true }, (client) => {
    const peer = connect({ host: target.host, port: target.port, noDelay: true });
    for (const socket of [client, peer]) socket.on("error", () => {});
    join(client, peer);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  return server;
}

// `target` has `host` and `port`, which may change. Resolves to a line whose `port` takes the target's place.
export async function startRelay(target) {
  const line = makeLine();
  const server = await listen(target, line.carry);
  const stop = () => {
    line.down();
    server.close();
  };
  return Object.assign(line, { port: server.address().port, stop });
}

// One address of a MariaDB for several processes, each with a line of its own: `lineOf(processId)`. The client library
// names its process when it signs in.
export async function startSharedRelay(target, lineOf) {
  const server = await listen(target, (client, peer) => {
    const greet = (piece) => client.write(piece);
    const hangUp = () => [client, peer].forEach((socket) => socket.destroy());
    peer.on("data", greet);
    for (const socket of [client, peer]) socket.on("close", hangUp);
    client.once("data", (signIn) => {
      peer.off("data", greet);
      for (const socket of [client, peer]) socket.off("close", hangUp);
      const line = lineOf(Number(signIn.toString("latin1").match(/\x04_pid[^](\d+)/)?.[1]));
      if (line) line.carry(client, peer, signIn);
      else hangUp();
    });
  });
  return { port: server.address().port, stop: () => server.close() };
}
