// The server's side of WebSocket connections, for peers that play an outside service.
import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";

const magic = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
const [more, text, binary, bye, ping, pong] = [0, 1, 2, 8, 9, 10];

function frame(opcode, payload) {
  const { length } = payload;
  const head = Buffer.alloc(length < 126 ? 2 : length < 65536 ? 4 : 10);
  head[0] = 0x80 | opcode;
  head[1] = length < 126 ? length : length < 65536 ? 126 : 127;
  if (head.length === 4) head.writeUInt16BE(length, 2);
  if (head.length === 10) head.writeBigUInt64BE(BigInt(length), 2);
  return Buffer.concat([head, payload]);
}

// Answers an "upgrade" of an HTTP server. The connection emits
//   "message"   with a text, or with a Buffer when it is binary
//   "close"     once, however it ends
// and takes send(text or Buffer), close(code, reason), drop() as a power cut would, and `isMute`: true lets it hear and
// say nothing.
export function accept(request, socket) {
  const key = request.headers["sec-websocket-key"];
  const connection = Object.assign(new EventEmitter(), { isMute: false });
  const write = (opcode, payload) => connection.isMute || socket.destroyed || socket.write(frame(opcode, payload));
  connection.send = (data) => write(typeof data === "string" ? text : binary, Buffer.from(data));
  connection.close = (code = 1000, reason = "") => {
    write(bye, Buffer.concat([Buffer.from([code >> 8, code & 255]), Buffer.from(reason)]));
    socket.end();
  };
  connection.drop = () => socket.destroy();

  let pieces = [];
  let kind;
  const take = (opcode, payload, isLast) => {
    if (opcode === bye) return connection.close();
    if (opcode === ping) return write(pong, payload);
    if (opcode === pong) return;
    if (opcode !== more) [kind, pieces] = [opcode, []];
    pieces.push(payload);
    if (!isLast) return;
    const whole = Buffer.concat(pieces);
    connection.emit("message", kind === text ? whole.toString() : whole);
  };
  let unread = Buffer.alloc(0);
  const read = () => {
    if (unread.length < 2) return false;
    const short = unread[1] & 127;
    const start = short === 126 ? 4 : short === 127 ? 10 : 2;
    if (unread.length < start + 4) return false;
    const size = short === 126 ? unread.readUInt16BE(2) : short === 127 ? Number(unread.readBigUInt64BE(2)) : short;
    if (!(unread[1] & 128)) return connection.close(1002, "a client must mask what it sends");
    if (unread.length < start + 4 + size) return false;
    const mask = unread.subarray(start, start + 4);
    const payload = Buffer.from(unread.subarray(start + 4, start + 4 + size)).map((byte, i) => byte ^ mask[i & 3]);
    const [first] = unread;
    unread = unread.subarray(start + 4 + size);
    take(first & 15, payload, Boolean(first & 128));
    return true;
  };
  socket.on("data", (bytes) => {
    if (connection.isMute) return;
    unread = Buffer.concat([unread, bytes]);
    while (read());
  });
  socket.on("end", () => socket.end());
  socket.on("error", () => {});
  socket.on("close", () => connection.emit("close"));
  const proof = createHash("sha1")
    .update(key + magic)
    .digest("base64");
  const lines = ["HTTP/1.1 101 Switching Protocols", "Upgrade: websocket", "Connection: Upgrade"];
  socket.write([...lines, `Sec-WebSocket-Accept: ${proof}`, "", ""].join("\r\n"));
  socket.setNoDelay();
  return connection;
}
