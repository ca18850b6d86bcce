// Plays DingTalk for the robots of one test: the gateway, the streams, the two APIs and the addresses for answers. It
// refuses what DingTalk refuses.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { buffer } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { accept } from "../websocket.mjs";

const robotTopic = "/v1.0/im/bot/messages/get";
const maxText = 20_000;

class Refusal extends Error {
  constructor(status, body) {
    super(JSON.stringify(body));
    Object.assign(this, { status, body });
  }
}
// As the new API refuses, and as the old one does.
const refuse = (status, code, message) => {
  throw new Refusal(status, { requestid: randomUUID(), code, message });
};
const refuseOld = (errcode, errmsg) => {
  throw new Refusal(200, { errcode, errmsg });
};

function checkMarkdown({ title, text } = {}, fail) {
  if (!title || !text) fail("the title or the text is missing");
  if (Buffer.byteLength(text) > maxText) fail("the message is too long");
}

async function readForm(type, body) {
  const form = await new Response(body, { headers: { "Content-Type": type } }).formData();
  const fields = {};
  for (const [name, value] of form)
    fields[name] =
      typeof value === "string" ? value : { name: value.name, content: Buffer.from(await value.arrayBuffer()) };
  return fields;
}

// Resolves to
//   settings         lines for a server's conf/app.conf
//   bots             by their client ids: { secret, robotCode, opened, streams, sent }
//   addBot(id, more) makes one
//   write(id, message)   somebody writes to a robot; resolves to the message once the server has confirmed it. `times`
//                        is how often it is delivered at once.
//   answer(id)       resolves to the next message of a robot: { to, title, text } or { to, file }, to "session", a person
//                    or a group
//   files            the content of files, by their download codes
//   fail             statuses for the next answers, such as 429 and 500, or whole refusals: { status, code, ... }
//   expireTokens()   makes all access tokens invalid
//   retryAfter       after so many milliseconds an unconfirmed message is delivered again
//   stop()
export async function playDingtalk() {
  const peer = { bots: {}, files: {}, fail: [], retryAfter: 1000 };
  const tickets = new Map();
  const tokens = new Map();
  const media = new Map();
  const sessions = new Map();
  const groups = new Set(); // in which somebody has written to a robot
  let origin;

  const botOf = (token) => peer.bots[tokens.get(token)];
  const authorized = (call) =>
    botOf(call.headers["x-acs-dingtalk-access-token"]) ?? refuse(400, "InvalidAuthentication", "不合法的access_token");

  // What people see of a message that a robot sends by itself.
  const contentOf = (bot, { robotCode, msgKey, msgParam }) => {
    if (bot.robotCode !== robotCode) refuse(400, "invalidParameter", "robotCode");
    const { title, text, photoURL, mediaId, fileName, fileType } = JSON.parse(msgParam);
    if (msgKey === "sampleMarkdown") {
      checkMarkdown({ title, text }, (why) => refuse(400, "invalidParameter", why));
      return { title, text };
    }
    const file = media.get({ sampleImageMsg: photoURL, sampleFile: mediaId }[msgKey]);
    if (!file) refuse(400, "invalidParameter", "msgParam");
    if (msgKey === "sampleFile" && (fileName !== file.name || fileType !== fileName.split(".").at(-1)))
      refuse(400, "invalidParameter", "fileType");
    return { file };
  };

  const routes = {
    "/v1.0/gateway/connections/open"(call, { clientId, clientSecret, subscriptions }) {
      const bot = peer.bots[clientId];
      bot?.opened.push(Date.now());
      if (!bot || bot.secret !== clientSecret) refuse(401, "authFailed", "鉴权失败");
      if (!subscriptions?.some(({ type, topic }) => type === "CALLBACK" && topic === robotTopic))
        refuse(400, "invalidParameter", "subscriptions");
      const ticket = randomUUID();
      tickets.set(ticket, clientId);
      return { endpoint: `${origin.replace("http", "ws")}/connect`, ticket };
    },
    "/v1.0/oauth2/accessToken"(call, { appKey, appSecret }) {
      if (!appSecret || peer.bots[appKey]?.secret !== appSecret)
        refuse(400, "invalidClientIdOrSecret", "无效的clientId或者clientSecret");
      const accessToken = randomUUID();
      tokens.set(accessToken, appKey);
      return { accessToken, expireIn: 7200 };
    },
    "/v1.0/robot/messageFiles/download"(call, { downloadCode, robotCode }) {
      if (authorized(call).robotCode !== robotCode) refuse(400, "invalidParameter", "robotCode");
      if (!peer.files[downloadCode]) refuse(400, "unknownError", "downloadCode");
      return { downloadUrl: `${origin}/file/${downloadCode}?signature=secret` };
    },
    "/v1.0/robot/oToMessages/batchSend"(call, { userIds, ...message }) {
      if (!userIds?.length || userIds.length > 20) refuse(400, "invalidParameter", "userIds");
      const sent = contentOf(authorized(call), message);
      if (userIds.includes("stranger")) return { processQueryKey: "x", invalidStaffIdList: ["stranger"] };
      for (const to of userIds) authorized(call).sent.push({ to, ...sent });
      return { processQueryKey: randomUUID(), invalidStaffIdList: [], flowControlledStaffIdList: [] };
    },
    "/v1.0/robot/groupMessages/send"(call, { openConversationId: to, ...message }) {
      if (!groups.has(to)) refuse(400, "invalidParameter", "openConversationId");
      authorized(call).sent.push({ to, ...contentOf(authorized(call), message) });
      return { processQueryKey: randomUUID() };
    },
    "/media/upload"(call, form, query) {
      if (!botOf(query.get("access_token"))) refuseOld(40014, "不合法的access_token");
      const { type, media: file } = form;
      if (!["image", "file"].includes(type) || !file?.content?.length) refuseOld(40035, "不合法的参数");
      const id = `@${randomUUID()}`;
      media.set(id, { type, ...file });
      return { errcode: 0, errmsg: "ok", type, media_id: id, created_at: Date.now() };
    },
    "/robot/sendBySession"(call, { msgtype, markdown }, query) {
      const session = sessions.get(query.get("session"));
      if (!session || session.end < Date.now()) refuseOld(300001, "token is not exist");
      if (msgtype !== "markdown") refuseOld(40035, "不合法的参数");
      checkMarkdown(markdown, (why) => refuseOld(40035, why));
      peer.bots[session.bot].sent.push({ to: "session", session: session.message, ...markdown });
      return { errcode: 0, errmsg: "ok" };
    },
  };

  const server = createServer({ noDelay: true }, async (call, response) => {
    const { pathname, searchParams } = new URL(call.url, origin);
    const body = await buffer(call);
    const answer = (status, json) =>
      response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(json));
    if (pathname.startsWith("/file/")) {
      const content = searchParams.get("signature") === "secret" && peer.files[pathname.slice(6)];
      return content ? response.end(content) : response.writeHead(403).end("<Error>AccessDenied</Error>");
    }
    if (!routes[pathname] || call.method !== "POST") return answer(404, { code: "InvalidAction.NotFound" });
    const failure = pathname.includes("gateway") ? undefined : peer.fail.shift();
    if (failure?.status) return answer(failure.status, failure);
    if (failure) return answer(failure, { code: "ServiceUnavailable", message: "try again" });
    const type = call.headers["content-type"] ?? "";
    try {
      const given = type.startsWith("multipart/") ? await readForm(type, body) : JSON.parse(body.toString());
      const result = routes[pathname](call, given, searchParams);
      // The gateway speaks XML unless it is asked for JSON.
      if (pathname.includes("gateway") && !/json/.test(call.headers.accept)) return response.end("<xml></xml>");
      answer(200, result);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      answer(error.status, error.body);
    }
  });

  const headers = (more) => ({
    messageId: randomUUID(),
    time: String(Date.now()),
    contentType: "application/json",
    ...more,
  });
  server.on("upgrade", (request, socket) => {
    const ticket = new URL(request.url, origin).searchParams.get("ticket");
    const bot = peer.bots[tickets.get(ticket)];
    if (!tickets.delete(ticket)) return socket.end("HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n");
    const stream = accept(request, socket);
    const confirmed = new Map();
    stream.push = (type, topic, data, id = randomUUID()) =>
      new Promise((resolve) => {
        confirmed.set(id, resolve);
        const text = JSON.stringify(data);
        stream.send(
          JSON.stringify({ specVersion: "1.0", type, headers: headers({ topic, messageId: id }), data: text }),
        );
      });
    stream.on("message", (text) => {
      const { code, headers: said, message, data } = JSON.parse(text);
      if (code !== 200 || !message || said.contentType !== "application/json" || !confirmed.has(said.messageId))
        return stream.close(1008, `wrong answer: ${text}`);
      confirmed.get(said.messageId)(JSON.parse(data));
    });
    stream.on("close", () => bot.streams.splice(bot.streams.indexOf(stream), 1));
    bot.streams.push(stream);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  origin = `http://127.0.0.1:${server.address().port}`;

  const until = async (condition, what) => {
    for (const end = Date.now() + 20_000; !condition(); await pause(1)) if (Date.now() > end) throw new Error(what);
  };
  peer.settings = `DingTalkApiUrl = ${origin}\nDingTalkOldApiUrl = ${origin}`;
  peer.addBot = (id, more = {}) =>
    (peer.bots[id] = { secret: `${id}-secret`, robotCode: `${id}-robot`, opened: [], streams: [], sent: [], ...more });
  peer.message = (id, more) => {
    const message = {
      conversationId: "cid4711",
      atUsers: [{ dingtalkId: "$:LWCP_v1:$robot" }],
      chatbotCorpId: "ding1",
      chatbotUserId: "$:LWCP_v1:$robot",
      msgId: `msg${randomUUID()}`,
      senderNick: "Ada",
      isAdmin: false,
      senderStaffId: "ada",
      sessionWebhookExpiredTime: Date.now() + 5_400_000,
      createAt: Date.now(),
      senderCorpId: "ding1",
      conversationType: "1",
      senderId: "$:LWCP_v1:$ada",
      robotCode: peer.bots[id].robotCode,
      msgtype: "text",
      ...more,
    };
    if (message.conversationType === "2") groups.add(message.conversationId);
    const session = randomUUID();
    sessions.set(session, { bot: id, message: message.msgId, end: message.sessionWebhookExpiredTime });
    return { ...message, sessionWebhook: `${origin}/robot/sendBySession?session=${session}` };
  };
  peer.write = async (id, more, { times = 1 } = {}) => {
    const message = peer.message(id, typeof more === "string" ? { text: { content: more } } : more);
    const bot = peer.bots[id];
    const end = Date.now() + 25_000;
    for (let isConfirmed = false; !isConfirmed;) {
      if (Date.now() > end) throw new Error("nobody takes the message");
      const stream = bot.streams.at(-1);
      if (!stream) {
        await pause(2);
        continue;
      }
      const deliveries = Array.from({ length: times }, () => stream.push("CALLBACK", robotTopic, message));
      isConfirmed = await Promise.race([Promise.all(deliveries).then(() => true), pause(peer.retryAfter, false)]);
    }
    return message;
  };
  peer.answer = async (id) => {
    await until(() => peer.bots[id].sent.length, "the robot says nothing");
    return peer.bots[id].sent.shift();
  };
  peer.listening = (id) => until(() => peer.bots[id].streams.length, "nobody listens");
  peer.expireTokens = () => tokens.clear();
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
    for (const { streams } of Object.values(peer.bots)) for (const stream of [...streams]) stream.drop();
  };
  return peer;
}
