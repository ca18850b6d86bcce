// Plays WeChat for one official account, and refuses what WeChat refuses.
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { buffer } from "node:stream/consumers";
import { decrypt, readXml, sealed, sign } from "./callbacks.mjs";
import { readForm } from "./telegram.mjs";

const id = (prefix) => prefix + randomBytes(12).toString("hex");

// Resolves to
//   settings          the line for a server's conf/app.conf
//   account           { id, secret, token, aesKey }: what its owner enters on the server
//   letter(message)   the elements of a message from a user
//   send(server, message, more)   delivers one and resolves to { reply, body }: the answer's elements as the user's
//                     phone gets them, if there is one. `more.mode` "compatible" also sends the clear message, and
//                     "clear", with which accounts begin, nothing else. After `more.patience` ms the connection ends;
//                     then WeChat sends the same again, up to three times in all.
//   ask(server, message)   the same, again and again until there is an answer, as WeChat does it
//   uploads           how many pictures were sent to it, of which "media" holds the complete ones
//   slow              milliseconds that each upload takes
//   stop()
export async function playWechat() {
  const account = { id: id("wx"), secret: id("s"), token: id("t"), aesKey: id("0").padEnd(43, "Z") };
  const media = new Set();
  const peer = { account, media, uploads: 0, slow: 0 };
  const access = id("a");

  const server = createServer(async (call, response) => {
    const answer = (body) => response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(body));
    const { pathname, searchParams: query } = new URL(call.url, "http://wechat");
    const body = await buffer(call);
    if (pathname === "/cgi-bin/token") {
      const isKnown = query.get("appid") === account.id && query.get("secret") === account.secret;
      const isAsked = query.get("grant_type") === "client_credential";
      return answer(
        isKnown && isAsked
          ? { access_token: access, expires_in: 7200 }
          : { errcode: 40001, errmsg: "invalid credential" },
      );
    }
    if (query.get("access_token") !== access) return answer({ errcode: 40014, errmsg: "invalid access_token" });
    const file = pathname === "/cgi-bin/media/upload" && readForm(call.headers["content-type"], body).media;
    if (!file || query.get("type") !== "image" || !["ffd8ff", "89504e"].includes(file.content.toString("hex", 0, 3)))
      return answer({ errcode: 40004, errmsg: "invalid media type" });
    ++peer.uploads;
    setTimeout(() => {
      const media_id = id("media");
      media.add(media_id);
      answer({ type: "image", media_id, created_at: Math.floor(Date.now() / 1000) });
    }, peer.slow);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  // What a phone shows, or an error where it says "the account's service is out of order".
  const contents = {
    text({ Content }) {
      if (!Content || Buffer.byteLength(Content) > 2048) throw new Error("no text, or too long a one");
    },
    image({ MediaId }) {
      if (!media.has(MediaId)) throw new Error("WeChat doesn't have this picture");
    },
    news({ ArticleCount }, xml) {
      if (ArticleCount !== "1" || xml.match(/<Articles><item>.*?<\/item><\/Articles>/gs)?.length !== 1)
        throw new Error("the article is out of shape");
    },
  };
  const read = (body, message) => {
    const reply = readXml(body);
    if (reply.ToUserName !== message.FromUserName || reply.FromUserName !== message.ToUserName)
      throw new Error("the answer is for somebody else");
    contents[reply.MsgType](reply, body);
    return reply;
  };

  peer.settings = `WeChatApiUrl = http://127.0.0.1:${server.address().port}`;
  peer.path = `/v1/wx_official_account/callback/${account.id}`;
  peer.letter = (message) => ({
    ToUserName: "gh_office",
    FromUserName: "o-ada",
    CreateTime: String(Math.floor(Date.now() / 1000)),
    MsgType: "text",
    ...(message.Event ? {} : { MsgId: String(randomBytes(6).readUIntBE(0, 6)) }),
    ...message,
  });
  peer.send = async (to, message, { mode = "safe", account: wanted = account, patience = 5000 } = {}) => {
    const elements = Object.entries(message).map(([name, text]) => `<${name}><![CDATA[${text}]]></${name}>`);
    const clear = mode === "safe" ? "<ToUserName>gh_office</ToUserName>" : elements.join("");
    const { query, body } = sealed(wanted, `<xml>${elements.join("")}</xml>`, clear);
    const { timestamp, nonce } = query;
    const signature = sign(account.token, timestamp, nonce);
    const common = { signature, timestamp, nonce, openid: message.FromUserName };
    const line = new URLSearchParams(mode === "clear" ? common : { ...common, encrypt_type: "aes", ...query });
    const answer = await fetch(`${to.url}${peer.path}?${line}`, {
      method: "POST",
      body: mode === "clear" ? `<xml>${clear}</xml>` : body,
      signal: AbortSignal.timeout(patience),
    });
    const text = await answer.text();
    if (!text.startsWith("<")) return { body: text };
    if (mode !== "safe") return { body: text, reply: read(text, message) };
    const { Encrypt, MsgSignature, TimeStamp, Nonce } = readXml(text);
    if (sign(account.token, TimeStamp, Nonce, Encrypt) !== MsgSignature) throw new Error("a wrong signature");
    const opened = decrypt(account.aesKey, Encrypt);
    if (opened.receiver !== account.id) throw new Error("the answer of another account");
    return { body: text, reply: read(opened.message, message) };
  };
  peer.ask = async (to, message) => {
    for (let delivery = 1; ; ++delivery)
      try {
        return await peer.send(to, message);
      } catch (error) {
        if (error.name !== "TimeoutError" || delivery === 3) throw error;
      }
  };
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return peer;
}
