// Plays Feishu for the apps of one test, and refuses what Feishu refuses.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { buffer } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { accept } from "../websocket.mjs";
import { decode, encode } from "./feishu_frames.mjs";

const megabyte = 1 << 20;
// For each type of an uploaded file, the message that may carry it.
const carriers = { mp4: "media", opus: "audio", pdf: "file", doc: "file", xls: "file", ppt: "file", stream: "file" };

class Refusal extends Error {}
const refuse = (code, msg, status = 400) => {
  throw Object.assign(new Refusal(msg), { status, body: { code, msg } });
};

const read = (text) => {
  try {
    return JSON.parse(text);
  } catch {
    return refuse(230001, "Your request contains an invalid request parameter, ext=content is not a JSON string");
  }
};

async function readForm(type, body) {
  const form = await new Response(body, { headers: { "Content-Type": type } }).formData();
  const fields = {};
  for (const [name, value] of form)
    fields[name] =
      typeof value === "string" ? value : { name: value.name, bytes: Buffer.from(await value.arrayBuffer()) };
  return fields;
}

// Resolves to
//   settings         the line for a server's conf/app.conf
//   apps             by their ids: { secret, sent, asked, connections }; others don't exist. `asked` holds the times at
//                    which somebody wanted to know where the app's events are.
//   addApp(id, secret)   makes one
//   write(id, message, { from, pieces, times })    somebody writes to an app's bot: a text, or { message_type, content,
//                    ... }. Resolves to the event once it is confirmed. `times` is how often it is delivered at once.
//   click(id, key)   somebody clicks on the bot's menu
//   answer(id)       resolves to the next message of an app: { to, kind, content } or { replyTo, kind, content }; a file
//                    is { name, bytes }
//   files            what people have sent, by their keys
//   fail             refusals for the next messages: { status, code }
//   expireTokens()   makes all access tokens invalid
//   tokens           how many access tokens there are
//   losesAnswers     true: confirmations of events get lost
//   retryAfter       after so many milliseconds an event that isn't confirmed is delivered again
//   pingInterval     seconds between the pings that apps are to send
//   stop()
export async function playFeishu() {
  const peer = { apps: {}, files: {}, fail: [], retryAfter: 1000, pingInterval: 120 };
  const tokens = new Map();
  const tickets = new Map();
  const uploads = new Map();
  const messages = new Map();
  const waiting = new Map();
  const seen = new Map();
  let origin;

  const appOf = (call) =>
    peer.apps[tokens.get(call.headers.authorization?.replace(/^Bearer /, ""))] ??
    refuse(99991663, "Invalid access token for authorization. Please make a test attempt");
  // Some clients don't name the file.
  const keep = (app, type, file, max, name = file?.name) => {
    const bytes = typeof file === "string" ? Buffer.from(file) : file?.bytes;
    if (!bytes?.length) refuse(234010, "File's size can't be 0.");
    if (bytes.length > max) refuse(234006, "The file size exceed the max value.");
    const key = randomUUID();
    uploads.set(key, { app, type, name, bytes });
    return key;
  };

  function contentOf(app, kind, text) {
    const content = read(text);
    if (Buffer.byteLength(text) > (kind === "text" ? 150 : 30) * 1024)
      refuse(230025, "The length of the message content reaches its limit.");
    if (kind === "text") return content.text || refuse(230001, "text is empty");
    if (kind === "post") {
      const rows = content.zh_cn?.content;
      const parts = rows?.flat() ?? [];
      if (!parts.length || parts.some(({ tag, text }) => !text || !["md", "text"].includes(tag)))
        refuse(230001, "invalid message content");
      if (rows.some((row) => row.length > 1 && row.some(({ tag }) => tag === "md")))
        refuse(230001, "md must stand alone");
      return rows.map((row) => row.map(({ text }) => text).join("")).join("\n");
    }
    const file = uploads.get(content.image_key ?? content.file_key);
    if (file?.app !== app) refuse(230001, "the key doesn't belong to this app");
    if (kind !== (file.type === "image" ? "image" : carriers[file.type]))
      refuse(230055, "The type of file upload does not match the type of message being sent.");
    return { name: file.name, bytes: file.bytes };
  }
  function send(app, target, { msg_type: kind, content, uuid }) {
    const failure = peer.fail.shift();
    if (failure) refuse(failure.code, "request trigger frequency limit", failure.status);
    if (uuid?.length > 50) refuse(230001, "uuid is too long");
    if (typeof content !== "string") refuse(230001, "content must be a string");
    const message = { ...target, kind, content: contentOf(app, kind, content) };
    if (!uuid || !seen.has(uuid)) app.sent.push(message);
    seen.set(uuid, true);
    return { message_id: `om_${randomUUID()}` };
  }

  const routes = {
    "POST /callback/ws/endpoint"(call, { AppID: id, AppSecret: secret }) {
      peer.apps[id]?.asked.push(Date.now());
      if (!secret || peer.apps[id]?.secret !== secret) refuse(514, "app_id or app_secret is invalid", 200);
      const ticket = randomUUID();
      tickets.set(ticket, id);
      const query = new URLSearchParams({ device_id: "7", service_id: "33554678", access_key: randomUUID(), ticket });
      return { URL: `${origin.replace("http", "ws")}/ws/v2?${query}`, ClientConfig: clientConfig() };
    },
    "POST /open-apis/auth/v3/tenant_access_token/internal"(call, { app_id: id, app_secret: secret }) {
      if (!secret || peer.apps[id]?.secret !== secret) refuse(10014, "app secret invalid", 200);
      const token = `t-${randomUUID()}`;
      tokens.set(token, id);
      return { code: 0, msg: "ok", tenant_access_token: token, expire: 7200 };
    },
    "POST /open-apis/im/v1/messages"(call, body, query) {
      const app = appOf(call);
      if (query.get("receive_id_type") !== "open_id") refuse(99992402, "field validation failed");
      if (!body.receive_id?.startsWith("ou_")) refuse(230001, "invalid receive_id");
      return send(app, { to: body.receive_id }, body);
    },
    "POST /open-apis/im/v1/messages/:id/reply"(call, body, query, [id]) {
      const app = appOf(call);
      if (messages.get(id) !== app) refuse(230011, "The message is recalled.");
      return send(app, { replyTo: id }, body);
    },
    "POST /open-apis/im/v1/images"(call, { image_type: type, image }) {
      const app = appOf(call);
      if (type !== "message") refuse(234001, "Invalid request param.");
      return { image_key: keep(app, "image", image, 10 * megabyte) };
    },
    "POST /open-apis/im/v1/files"(call, { file_type: type, file_name: name, file }) {
      const app = appOf(call);
      if (!carriers[type] || !name) refuse(234001, "Invalid request param.");
      return { file_key: keep(app, type, file, 30 * megabyte, name) };
    },
    "GET /open-apis/im/v1/messages/:id/resources/:key"(call, body, query, [id, key]) {
      if (messages.get(id) !== appOf(call) || !peer.files[key]) refuse(234003, "File not in msg.");
      if (query.get("type") !== (key.startsWith("img_") ? "image" : "file")) refuse(234001, "Invalid request param.");
      return peer.files[key];
    },
  };
  const patterns = Object.entries(routes).map(([route, handle]) => ({
    pattern: new RegExp(`^${route.replaceAll(/:\w+/g, "([^/]+)")}$`),
    handle,
  }));

  const server = createServer(async (call, response) => {
    const { pathname, searchParams } = new URL(call.url, origin);
    const answer = (status, body) =>
      response.writeHead(status, { "Content-Type": "application/json; charset=utf-8" }).end(JSON.stringify(body));
    const body = await buffer(call);
    const type = call.headers["content-type"] ?? "";
    try {
      for (const { pattern, handle } of patterns) {
        const found = pattern.exec(`${call.method} ${pathname}`);
        if (!found) continue;
        const given = type.startsWith("multipart/") ? await readForm(type, body) : JSON.parse(body.toString() || "{}");
        const data = await handle(call, given, searchParams, found.slice(1));
        if (Buffer.isBuffer(data)) return response.end(data);
        return answer(200, "code" in data ? data : { code: 0, msg: "success", data });
      }
      answer(404, { code: 404, msg: "404 page not found" });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      answer(error.status, { data: {}, ...error.body });
    }
  });

  const clientConfig = () => ({
    ReconnectCount: -1,
    ReconnectInterval: 120,
    ReconnectNonce: 30,
    PingInterval: peer.pingInterval,
  });
  server.on("upgrade", (call, socket) => {
    const query = new URL(call.url, origin).searchParams;
    const app = peer.apps[tickets.get(query.get("ticket"))];
    if (!app) return socket.end("HTTP/1.1 403 Forbidden\r\nHandshake-Status: 403\r\n\r\n");
    tickets.delete(query.get("ticket"));
    const connection = accept(call, socket);
    app.connections.push(connection);
    connection.on("close", () => app.connections.splice(app.connections.indexOf(connection), 1));
    connection.on("message", (bytes) => {
      const frame = decode(bytes);
      if (frame.service !== Number(query.get("service_id"))) return connection.close(1008, "wrong service");
      if (frame.method === 0 && frame.headers.type === "ping") {
        const payload = JSON.stringify(clientConfig());
        return connection.send(encode({ ...frame, headers: { type: "pong" }, payload }));
      }
      const { code } = JSON.parse(frame.payload.toString());
      if (code === 200 && !peer.losesAnswers) waiting.get(frame.headers.message_id)?.();
    });
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  origin = `http://127.0.0.1:${server.address().port}`;

  // Large events come in several pieces, and not in their order.
  const deliver = (connection, id, event, pieces) => {
    const bytes = Buffer.from(JSON.stringify(event));
    const size = Math.ceil(bytes.length / pieces);
    for (let seq = pieces - 1; seq >= 0; --seq) {
      const headers = { type: "event", message_id: id, sum: pieces, seq, trace_id: randomUUID() };
      const payload = bytes.subarray(seq * size, (seq + 1) * size);
      connection.send(encode({ service: 33554678, method: 1, headers, payload }));
    }
  };
  const tell = async (app, event_type, event, { pieces = 1, times = 1 } = {}) => {
    const header = { event_id: randomUUID(), token: "verification-token", create_time: String(Date.now()), event_type };
    const whole = { schema: "2.0", header: { ...header, tenant_key: "t", app_id: app.id }, event };
    const id = randomUUID();
    let isConfirmed = false;
    waiting.set(id, () => (isConfirmed = true));
    for (const end = Date.now() + 20_000; !isConfirmed;) {
      if (Date.now() > end) throw new Error("nobody confirms the event");
      const [connection] = app.connections;
      for (let time = 0; connection && time < times; ++time) deliver(connection, id, whole, pieces);
      for (const next = Date.now() + (connection ? peer.retryAfter : 5); !isConfirmed && Date.now() < next;)
        await pause(2);
    }
    return whole;
  };

  const idsOf = (person) => ({ open_id: `ou_${person}`, union_id: `on_${person}`, user_id: person });
  Object.assign(peer, {
    settings: `FeishuApiUrl = ${origin}`,
    origin,
    addApp: (id, secret) => (peer.apps[id] = { id, secret, sent: [], asked: [], connections: [] }),
    write(id, message, { from = "ada", ...how } = {}) {
      const given = typeof message === "string" ? { content: { text: message } } : message;
      const now = String(Date.now());
      const chat = { chat_id: `oc_${from}`, chat_type: "p2p" };
      const common = { ...chat, message_type: "text", create_time: now, update_time: now };
      const whole = { message_id: `om_${randomUUID()}`, ...common, ...given, content: JSON.stringify(given.content) };
      messages.set(whole.message_id, peer.apps[id]);
      const sender = { sender_id: idsOf(from), sender_type: "user", tenant_key: "t" };
      return tell(peer.apps[id], "im.message.receive_v1", { sender, message: whole }, how);
    },
    click: (id, key) =>
      tell(peer.apps[id], "application.bot.menu_v6", {
        operator: { operator_name: "Ada", operator_id: idsOf("ada") },
        event_key: key,
        timestamp: Math.floor(Date.now() / 1000),
      }),
    async answer(id) {
      const { sent } = peer.apps[id];
      for (const end = Date.now() + 20_000; !sent.length; await pause(2))
        if (Date.now() > end) throw new Error("the bot says nothing");
      return sent.shift();
    },
    expireTokens: () => tokens.clear(),
    stop() {
      server.close();
      server.closeAllConnections();
      for (const { connections } of Object.values(peer.apps)) for (const each of [...connections]) each.drop();
    },
  });
  Object.defineProperty(peer, "tokens", { get: () => tokens.size });
  return peer;
}
