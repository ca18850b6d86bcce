// Stands in for SQL Server, which can't be installed: it speaks as much of the published protocol (TDS 7.4, without
// TLS) as a real driver needs to log in, send a statement with its values and read the answer.
import { once } from "node:events";
import { createServer } from "node:net";

const join = (...parts) =>
  Buffer.concat(parts.flat().map((part) => Buffer.from(typeof part === "number" ? [part] : part)));
// A whole number of `size` bytes, the lowest first.
const whole = (size, number) =>
  Buffer.from(Array.from({ length: size }, (_, at) => Number((BigInt(number) >> BigInt(8 * at)) & 255n)));
const wide = (text) => Buffer.from(text, "utf16le");
const name = (text) => join(text.length, wide(text));
const sized = (size, bytes) => join(whole(size, bytes.length), bytes);
const days = (from, to) => (Date.parse(to) - Date.parse(from)) / 86_400_000;
const collation = Buffer.from([0x09, 0x04, 0xd0, 0x00, 0x34]);

// How a column's type is declared, and how a value of it is written.
const short = (declared, write) => ({
  declared,
  write: (value) => (value === null ? join(0) : sized(1, write(value))),
});
const long = (declared, write) => ({
  declared,
  write: (value) =>
    value === null
      ? whole(8, -1)
      : join(sized(8, write(value)).subarray(0, 8), value.length ? sized(4, write(value)) : [], whole(4, 0)),
});
export const types = {
  bigint: short(join(0x26, 8), (number) => whole(8, number)),
  bit: short(join(0x68, 1), (flag) => whole(1, flag)),
  float: short(join(0x6d, 8), (number) => Buffer.from(new Float64Array([number]).buffer)),
  real: short(join(0x6d, 4), (number) => Buffer.from(new Float32Array([number]).buffer)),
  // With ten digits after the point, given without the point.
  decimal: short(join(0x6a, 17, 38, 10), (digits) => join(1, whole(16, digits))),
  // In ten-thousandths.
  money: short(join(0x6e, 8), (amount) => join(whole(4, amount >> 32n), whole(4, amount))),
  date: short(join(0x28), (day) => whole(3, days("0001-01-01", day))),
  // A day, and its ticks: three hundred in a second for the first, ten million for the second.
  datetime: short(join(0x6f, 8), ([day, ticks]) => join(whole(4, days("1900-01-01", day)), whole(4, ticks))),
  datetime2: short(join(0x2a, 7), ([day, ticks]) => join(whole(5, ticks), whole(3, days("0001-01-01", day)))),
  varchar: long(join(0xa7, 0xff, 0xff, collation), (text) => Buffer.from(text, "latin1")),
  nvarchar: long(join(0xe7, 0xff, 0xff, collation), wide),
  varbinary: long(join(0xa5, 0xff, 0xff), (bytes) => bytes),
};

// What answers are made of.
export const columns = (named) =>
  join(
    0x81,
    whole(2, Object.keys(named).length),
    ...Object.entries(named).map(([title, type]) => join(whole(4, 0), whole(2, 1), type.declared, name(title))),
  );
export const row = (named, values) => join(0xd1, ...Object.values(named).map((type, at) => type.write(values[at])));
export function done({ count, more = false, failed = false } = {}) {
  const status = (more ? 0x01 : 0) | (failed ? 0x02 : 0) | (count === undefined ? 0 : 0x10);
  return join(0xfd, whole(2, status), whole(2, 0), whole(8, count ?? 0));
}
export function error(number, words, severity = 16) {
  const message = join(
    whole(4, number),
    1,
    severity,
    whole(2, words.length),
    wide(words),
    name("peer"),
    name(""),
    whole(4, 1),
  );
  return join(0xaa, sized(2, message), done({ failed: true }));
}

function readLogin(bytes) {
  const field = (at) => bytes.subarray(bytes.readUInt16LE(at)).subarray(0, 2 * bytes.readUInt16LE(at + 2));
  const password = field(44).map((byte) => ((byte ^ 0xa5) >> 4) | ((byte ^ 0xa5) << 4));
  return {
    user: field(40).toString("utf16le"),
    password: password.toString("utf16le"),
    database: field(68).toString("utf16le"),
  };
}

// The texts that sp_executesql is called with: the statement, the types of its values, the values.
function readCall(bytes) {
  let at = bytes.readUInt32LE(0) + 6;
  const take = (size) => bytes.subarray(at, (at += size));
  const texts = [];
  while (at < bytes.length) {
    take(2 * take(1)[0] + 1);
    const type = take(1)[0];
    if (type !== 0x63 && type !== 0xe7) throw new Error(`a value of the type ${type}, which is no text`);
    const most = take(type === 0x63 ? 4 : 2).readUInt16LE();
    take(collation.length);
    const pieces = [];
    if (type === 0x63) {
      pieces.push(take(take(4).readUInt32LE()));
    } else if (most === 0xffff) {
      take(8);
      for (let size; (size = take(4).readUInt32LE());) pieces.push(take(size));
    } else {
      // As the real one, which takes longer texts only in pieces.
      if (most > 8000) throw new Error(`nvarchar of ${most} bytes`);
      pieces.push(take(take(2).readUInt16LE()));
    }
    texts.push(join(pieces).toString("utf16le"));
  }
  return texts;
}

// Set `answer` to a function of {text, declared, values} and `send(bytes, isLast = true)`. `statements` keeps what was asked, and
// `sockets` the connections that are open.
export async function startSqlServer(account) {
  const peer = { statements: [], sockets: new Set(), answer: (_, send) => send(done()) };

  function serve(socket) {
    // Resolves to whether the client still wants more.
    const send = async (bytes, isLast = true) => {
      const packets = [];
      for (let at = 0; at < bytes.length; at += 4088) {
        const piece = bytes.subarray(at, at + 4088);
        const ends = isLast && at + 4088 >= bytes.length;
        const size = piece.length + 8;
        packets.push(Buffer.from([4, Number(ends), size >> 8, size & 255, 0, 0, 0, 0]), piece);
      }
      return new Promise((resolve) => socket.write(Buffer.concat(packets), (failure) => resolve(!failure)));
    };
    const ask = (statement) => {
      peer.statements.push(statement);
      peer.answer(statement, send);
    };
    function receive(kind, bytes) {
      if (kind === 0x12) {
        // Its version, and that it knows no encryption.
        send(join(0, 0, 11, 0, 6, 1, 0, 17, 0, 1, 0xff, 16, 0, 0, 0, 0, 0, 2));
      } else if (kind === 0x10) {
        const login = readLogin(bytes);
        if (["user", "password", "database"].some((key) => login[key] !== account[key]))
          return send(error(18456, `Login failed for user '${login.user}'.`, 14));
        const letters = join(0xe3, sized(2, join(7, sized(1, collation), 0)));
        const welcome = join(0xad, sized(2, join(1, 0x74, 0, 0, 4, name("Microsoft SQL Server"), 16, 0, 0, 0)));
        send(join(letters, welcome, done()));
      } else if (kind === 0x01) {
        ask({ text: bytes.subarray(bytes.readUInt32LE(0)).toString("utf16le") });
      } else if (kind === 0x03) {
        const [text, declared, ...values] = readCall(bytes);
        ask({ text, declared, values });
      }
    }

    let rest = Buffer.alloc(0);
    let message = [];
    socket.on("data", (piece) => {
      for (rest = join(rest, piece); rest.length >= 8 && rest.length >= rest.readUInt16BE(2);) {
        const packet = rest.subarray(0, rest.readUInt16BE(2));
        rest = rest.subarray(packet.length);
        message.push(packet.subarray(8));
        if (packet[1] & 1) receive(packet[0], join(message.splice(0)));
      }
    });
    socket.on("error", () => {}); // clients may hang up
    socket.on("close", () => peer.sockets.delete(socket));
    peer.sockets.add(socket);
  }

  const server = createServer(serve).listen(0, "127.0.0.1");
  await once(server, "listening");
  peer.account = { ...account, host: "127.0.0.1", port: server.address().port };
  peer.stop = () => {
    for (const socket of peer.sockets) socket.destroy();
    server.close();
  };
  return peer;
}
