// Asks a MariaDB on its socket as root without a password. Tests poll it, and starting the command-line client each
// time would take more of the machine than the servers do.
import { connect } from "node:net";

const kCapabilities = 0x8 | 0x200 | 0x8000 | 0x10000 | 0x20000; // a database, protocol 4.1, several statements
const kUtf8mb4 = 45;
const kQuery = 3;
const kMoreResults = 0x8;
const [kOk, kNull, kEnd, kError] = [0, 0xfb, 0xfe, 0xff];

async function* packetsOf(socket) {
  let rest = Buffer.alloc(0);
  for await (const piece of socket) {
    rest = Buffer.concat([rest, piece]);
    for (let end; rest.length >= 4 && rest.length >= (end = 4 + rest.readUIntLE(0, 3)); rest = rest.subarray(end))
      yield rest.subarray(4, end);
  }
}

function readerOf(packet, place = 0) {
  const fixed = (bytes) => packet.readUIntLE((place += bytes) - bytes, Math.min(bytes, 6));
  const number = () => {
    const first = fixed(1);
    return first < kNull ? first : first === kNull ? null : fixed([2, 3, 8][first - 0xfc]);
  };
  const text = () => {
    const length = number();
    return length === null ? null : packet.toString("utf8", place, (place += length));
  };
  return { fixed, number, text };
}

// Resolves to the rows of the last statement, as objects of texts and nulls. A failure that isn't the statement's own
// has `isOutage`.
export async function queryMariadb(path, database, sql) {
  const socket = connect(path).on("error", () => {});
  const packets = packetsOf(socket);
  const send = (sequence, payload) => {
    const head = Buffer.from([0, 0, 0, sequence]);
    head.writeUIntLE(payload.length, 0, 3);
    socket.write(Buffer.concat([head, payload]));
  };
  const receive = async () => {
    const { value: packet } = await packets.next().catch(() => ({}));
    if (!packet) throw Object.assign(new Error("MariaDB is away"), { isOutage: true });
    if (packet[0] === kError) throw new Error(`${packet.toString("utf8", 9)}: ${sql}`);
    return packet;
  };
  // The packets up to the one that ends a list, and the server's status in that.
  const receiveList = async () => {
    for (const list = []; ;) {
      const packet = await receive();
      if (packet[0] === kEnd && packet.length < 9) return [list.map((each) => readerOf(each)), packet.readUInt16LE(3)];
      list.push(packet);
    }
  };

  try {
    await receive();
    const head = Buffer.alloc(32);
    head.writeUInt32LE(kCapabilities);
    head[8] = kUtf8mb4;
    send(1, Buffer.concat([head, Buffer.from(`root\0\0${database}\0`)]));
    await receive();

    send(0, Buffer.concat([Buffer.from([kQuery]), Buffer.from(sql)]));
    for (;;) {
      const first = await receive();
      if (first[0] === kOk) {
        const { number, fixed } = readerOf(first, 1);
        const [, , status] = [number(), number(), fixed(2)];
        if (status & kMoreResults) continue;
        return [];
      }
      const [columns] = await receiveList();
      const names = columns.map(({ text }) => Array.from({ length: 5 }, text)[4]);
      const [rows, status] = await receiveList();
      if (!(status & kMoreResults))
        return rows.map(({ text }) => Object.fromEntries(names.map((name) => [name, text()])));
    }
  } finally {
    socket.destroy();
  }
}
