// Plays WeCom's side of the connections of AI bots for one test, and refuses what WeCom refuses.
import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { accept } from "../websocket.mjs";

const maxText = 20480;
const maxChunk = 512 * 1024;
const megabyte = 1024 * 1024;
const maxFile = 20 * megabyte;
// What each kind of media may be; any other file is a "file".
const kinds = {
  image: { names: /\.(jpe?g|png)$/i, max: 10 * megabyte },
  video: { names: /\.mp4$/i, max: 10 * megabyte },
  voice: { names: /\.amr$/i, max: 2 * megabyte },
  file: { names: /./, max: maxFile },
};

class Refusal extends Error {
  constructor(errcode, errmsg) {
    super(errmsg);
    this.answer = { errcode, errmsg };
  }
}
const require = (condition, code, reason) => {
  if (!condition) throw new Refusal(code, reason);
};

// Resolves to
//   settings             the line for a server's conf/app.conf
//   bots                 by their ids: { secret, connection, dials, refused }; `connection` while it is signed in, `dials`
//                        the times at which somebody connected, `refused` the reasons why frames were refused
//   addBot(id)           makes one
//   listening(id)        resolves once the bot is connected
//   write(id, message, more)   somebody writes to a bot: a text, or members of the body; `more` may name a `msgid`, a
//                        group's `chatid` or the person, `from`. In a group the text begins with the bot's mention, or
//                        with the `mention` in `more`. Resolves to the frame's request id
//   enter(id, from)      somebody opens the chat
//   answer(id)           resolves to the next whole message of a bot: { to, text, file, reqId, drafts }; `drafts` are the
//                        earlier texts of one that grew, each with its time
//   expire(reqId)        takes no more answers to that message
//   ackDelay             milliseconds until a frame is acknowledged; Infinity: it never is
//   busy                 codes by which the next messages of bots are refused
//   stop()
export async function playWecomAibot() {
  const peer = { bots: {}, ackDelay: 0, busy: [] };
  const asked = new Map(); // what can be answered, by request id
  const bySocket = new Map();

  const finish = (bot, message) => bot.said.push(message);
  const content = (text) => {
    require(typeof text === "string" && text, 40008, "content is empty");
    require(Buffer.byteLength(text) <= maxText, 40058, "content exceeds the max length");
    return text;
  };
  const media = (bot, { msgtype, ...body }) => {
    const file = bot.media[body[msgtype]?.media_id];
    require(file && file.type === msgtype, 40007, "invalid media_id");
    return file;
  };
  const commands = {
    ping: () => {},
    aibot_respond_msg(bot, { msgtype, markdown, stream }, reqId) {
      const question = asked.get(reqId);
      require(question?.bot === bot && question.kind === "message", 846605, "invalid req_id");
      require(!question.isExpired, 846608, "the message can't be answered any more");
      const to = question.chat;
      if (msgtype === "markdown") return finish(bot, { to, reqId, text: content(markdown?.content), drafts: [] });
      require(msgtype === "stream" && stream?.id && typeof stream.finish === "boolean", 40008, "invalid message type");
      const shown = (question.streams[stream.id] ??= { to, reqId, drafts: [] });
      require(shown.text === undefined, 846607, "the stream is finished");
      if (!stream.finish) return shown.drafts.push({ text: content(stream.content), at: Date.now() });
      finish(bot, Object.assign(shown, { text: content(stream.content) }));
    },
    aibot_respond_welcome_msg(bot, { msgtype, text }, reqId) {
      const question = asked.get(reqId);
      require(question?.bot === bot && question.kind === "enter_chat", 846605, "invalid req_id");
      require(Date.now() - question.at < 5000 && !question.isAnswered, 846608, "too late");
      require(msgtype === "text", 40008, "invalid message type");
      question.isAnswered = true;
      finish(bot, { to: question.chat, reqId, text: content(text?.content), drafts: [] });
    },
    aibot_send_msg(bot, body, reqId) {
      require(bot.chats.has(body.chatid), 93006, "invalid chatid");
      const message = { to: body.chatid, reqId, drafts: [] };
      if (body.msgtype === "markdown") return finish(bot, { ...message, text: content(body.markdown?.content) });
      finish(bot, { ...message, file: media(bot, body) });
    },
    aibot_upload_media_init(bot, { type, filename, total_size: size, total_chunks: chunks, md5 }) {
      require(kinds[type]?.names.test(filename), 40004, "invalid media type");
      require(size > 0 && size <= kinds[type].max && chunks === Math.ceil(size / maxChunk), 40006, "invalid size");
      require(chunks <= 100 && /^[0-9a-f]{32}$/.test(md5), 40006, "invalid chunks or md5");
      const upload_id = randomUUID();
      bot.uploads[upload_id] = { type, name: filename, size, md5, chunks: Array(chunks) };
      return { upload_id };
    },
    aibot_upload_media_chunk(bot, { upload_id, chunk_index: index, base64_data: data }) {
      const upload = bot.uploads[upload_id];
      require(upload && index in [...upload.chunks], 40007, "invalid upload_id or chunk_index");
      const bytes = Buffer.from(data, "base64");
      require(bytes.length <= maxChunk && bytes.toString("base64") === data, 40006, "invalid chunk");
      upload.chunks[index] = bytes;
    },
    aibot_upload_media_finish(bot, { upload_id }) {
      const { chunks, ...upload } = bot.uploads[upload_id] ?? {};
      require(chunks && [...chunks].every(Boolean), 40007, "chunks are missing");
      const bytes = Buffer.concat(chunks);
      const digest = createHash("md5").update(bytes).digest("hex");
      require(bytes.length === upload.size && digest === upload.md5, 40006, "the md5 differs");
      const media_id = randomUUID();
      bot.media[media_id] = { type: upload.type, name: upload.name, content: bytes };
      return { type: upload.type, media_id, created_at: Math.floor(Date.now() / 1000) };
    },
  };

  function subscribe(connection, { bot_id: id, secret }) {
    const bot = peer.bots[id];
    bot?.dials.push(Date.now());
    require(bot && bot.secret === secret, 40001, "invalid bot_id or secret");
    // Only the newest connection of a bot counts.
    const old = bot.connection;
    bot.connection = connection;
    bySocket.set(connection, bot);
    const event = { msgtype: "event", aibotid: id, event: { eventtype: "disconnected_event" } };
    old?.send(JSON.stringify({ cmd: "aibot_event_callback", headers: { req_id: randomUUID() }, body: event }));
    old?.close(1000, "a new connection was established");
  }

  async function take(connection, text) {
    const { cmd, headers, body = {} } = JSON.parse(text);
    const bot = bySocket.get(connection);
    const reqId = headers?.req_id;
    const acknowledge = (answer) => connection.send(JSON.stringify({ headers: { req_id: reqId }, ...answer }));
    const busy = (connection.busy ??= new Set());
    try {
      require(reqId, 40008, "req_id is missing");
      if (!bot) {
        require(cmd === "aibot_subscribe", 40014, "subscribe first");
        subscribe(connection, body);
        return acknowledge({ errcode: 0, errmsg: "ok" });
      }
      require(commands[cmd], 40008, `unknown cmd ${cmd}`);
      require(!busy.has(reqId), 846606, "the last answer to this message isn't acknowledged yet");
      const isMessage = cmd === "aibot_respond_msg" || cmd === "aibot_send_msg";
      const refusal = isMessage && peer.busy.shift();
      require(!refusal, refusal, "api freq out of limit");
      busy.add(reqId);
      const result = commands[cmd](bot, body, reqId);
      if (peer.ackDelay === Infinity) return;
      if (peer.ackDelay) await pause(peer.ackDelay);
      busy.delete(reqId);
      acknowledge({ errcode: 0, errmsg: "ok", ...(result instanceof Object && { body: result }) });
    } catch (error) {
      if (!error.answer) throw error;
      busy.delete(reqId);
      bot?.refused.push(error.message);
      acknowledge(error.answer);
    }
  }

  const server = createServer((_, response) => response.writeHead(404).end()).listen(0, "127.0.0.1");
  const sockets = new Set();
  server.on("upgrade", (request, socket) => {
    if (request.headers.connection !== "Upgrade") return socket.end("HTTP/1.1 400 Bad Request\r\n\r\n");
    sockets.add(socket);
    const connection = accept(request, socket);
    connection.on("message", (text) => take(connection, text));
    connection.on("close", () => {
      sockets.delete(socket);
      const bot = bySocket.get(connection);
      if (bot?.connection === connection) bot.connection = undefined;
    });
  });
  await once(server, "listening");
  peer.url = `ws://127.0.0.1:${server.address().port}`;
  peer.settings = `WeComAiBotUrl = ${peer.url}`;

  const wait = async (find, what) => {
    for (const end = Date.now() + 25_000; ; await pause(2)) {
      const found = find();
      if (found) return found;
      if (Date.now() > end) throw new Error(what);
    }
  };
  peer.addBot = (id) => {
    const more = { said: [], dials: [], refused: [], chats: new Set(), uploads: {}, media: {} };
    return (peer.bots[id] = { id, secret: `secret of ${id}`, ...more });
  };
  peer.listening = (id) => wait(() => peer.bots[id].connection, `${id} isn't connected`);
  const push = async (id, cmd, kind, body) => {
    const bot = peer.bots[id];
    const req_id = randomUUID();
    const chat = body.chatid ?? body.from.userid;
    bot.chats.add(chat);
    asked.set(req_id, { bot, kind, chat, streams: {}, at: Date.now() });
    (await peer.listening(id)).send(JSON.stringify({ cmd, headers: { req_id }, body: { aibotid: id, ...body } }));
    return req_id;
  };
  peer.write = (id, message, { from = "ada", msgid = randomUUID(), chatid, mention = "@Robot " } = {}) => {
    const content = chatid ? mention + message : message;
    const told = typeof message === "string" ? { msgtype: "text", text: { content } } : message;
    const place = chatid ? { chattype: "group", chatid } : { chattype: "single" };
    return push(id, "aibot_msg_callback", "message", { msgid, ...place, from: { userid: from }, ...told });
  };
  peer.enter = (id, from = "ada") => {
    const event = { msgtype: "event", event: { eventtype: "enter_chat" } };
    const body = { msgid: randomUUID(), chattype: "single", from: { userid: from }, ...event };
    return push(id, "aibot_event_callback", "enter_chat", body);
  };
  peer.answer = async (id) => {
    await wait(() => peer.bots[id].said.length, `${id} says nothing; refused: ${peer.bots[id].refused}`);
    return peer.bots[id].said.shift();
  };
  peer.expire = (reqId) => (asked.get(reqId).isExpired = true);
  peer.stop = () => {
    server.close();
    for (const socket of sockets) socket.destroy();
  };
  return peer;
}
