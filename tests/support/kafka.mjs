// Kafka without its server: the mock cluster of kcat's client library, and a broker that only refuses.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:net";

// One broker. It makes each topic, with four partitions, when somebody first asks for it.
export async function startKafka() {
  const words = ["-P", "-b", "none", "-t", "none", "-X", "test.mock.num.brokers=1"];
  const cluster = spawn("kcat", words, { stdio: ["pipe", "ignore", "pipe"] });
  const address = await new Promise((resolve, reject) => {
    let seen = "";
    cluster.stderr.on("data", (piece) => {
      seen += piece;
      const found = seen.match(/replaced with (\S+:\d+)/);
      if (found) resolve(found[1]);
    });
    cluster.once("error", reject);
    cluster.once("exit", () => reject(new Error(`kcat has ended:\n${seen}`)));
  });
  return {
    address,
    // One partition keeps their order; -1 spreads them over all.
    async send(topic, messages, partition = 0) {
      const words = ["-P", "-b", address, "-t", topic, "-p", partition];
      const producer = spawn("kcat", words, { stdio: ["pipe", "ignore", "inherit"] });
      producer.stdin.end(messages.join("\n"));
      const [code] = await once(producer, "exit");
      if (code !== 0) throw new Error(`kcat ended with ${code}`);
    },
    stop: () => cluster.kill("SIGKILL"),
  };
}

const int16 = (number) => Buffer.from([(number >> 8) & 255, number & 255]);
const int32 = (number) => Buffer.concat([int16(number >>> 16), int16(number)]);
const text = (value) => Buffer.concat([int16(value.length), Buffer.from(value)]);
const list = (...items) => Buffer.concat([int32(items.length), ...items]);

const kinds = { metadata: 3, handshake: 17, versions: 18, authenticate: 36 };
const unknownTopic = 3;
const unsupportedVersion = 35;
const wrongPassword = 58;

// A broker without any topic, which takes no password. It speaks the oldest version of each request.
export async function startRefusingKafka() {
  const broker = () => Buffer.concat([int32(1), text("127.0.0.1"), int32(server.address().port)]);
  const answer = (kind, version) => {
    if (kind === kinds.versions) {
      const known = Object.values(kinds).map((each) =>
        Buffer.concat([each, 0, each === kinds.handshake ? 1 : 0].map(int16)),
      );
      return Buffer.concat([int16(version > 0 ? unsupportedVersion : 0), list(...known)]);
    }
    if (kind === kinds.handshake) return Buffer.concat([int16(0), list(text("PLAIN"))]);
    if (kind === kinds.authenticate) return Buffer.concat([int16(wrongPassword), text("wrong password"), int32(0)]);
    const topic = Buffer.concat([int16(unknownTopic), text("missing"), list()]);
    return Buffer.concat([list(broker()), list(topic)]);
  };
  const server = createServer((client) => {
    let unread = Buffer.alloc(0);
    client.on("error", () => {});
    client.on("data", (piece) => {
      unread = Buffer.concat([unread, piece]);
      while (unread.length >= 4 && unread.length >= 4 + unread.readInt32BE()) {
        const request = unread.subarray(4, 4 + unread.readInt32BE());
        unread = unread.subarray(4 + request.length);
        const body = answer(request.readInt16BE(0), request.readInt16BE(2));
        client.write(Buffer.concat([int32(4 + body.length), request.subarray(4, 8), body]));
      }
    });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  return { address: `127.0.0.1:${server.address().port}`, stop: () => server.close() };
}
