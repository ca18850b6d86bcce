// One local peer for the chat platforms to which the server writes: WeCom, DingTalk, Feishu and Telegram. It checks keys
// and signatures and answers as they do: most refuse with status 200 and a code in the body.
import { execFileSync } from "node:child_process";
import { createHmac } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text as read } from "node:stream/consumers";
import { shownMarkdown } from "./chat/telegram.mjs";

const keys = { wecom: "wecom-key", dingtalk: "dingtalk-token", feishu: "feishu-hook", telegram: "4711:telegram-token" };
const signingSecret = "SEC0123456789abcdef";
const chatId = "-100200300";

function signs(query) {
  const timestamp = query.get("timestamp");
  const wanted = createHmac("sha256", signingSecret).update(`${timestamp}\n${signingSecret}`).digest("base64");
  return Math.abs(Date.now() - timestamp) < 3_600_000 && query.get("sign") === wanted;
}

const feishuSign = ({ timestamp }) =>
  createHmac("sha256", `${timestamp}\n${signingSecret}`).update("").digest("base64");

const refusal = (code, errmsg) => ({ errcode: code, errmsg });
const accepted = { errcode: 0, errmsg: "ok" };

// For each platform: whether a request is for it, the text in its body, and its answer to a body, with a status.
const platforms = {
  wecom: {
    path: /^\/cgi-bin\/webhook\/send$/,
    text: ({ markdown, text }) => (markdown ?? text).content,
    answer({ query, text, body }) {
      if (query.get("key") !== keys.wecom) return [200, refusal(93000, "invalid webhook url")];
      const max = body.markdown ? 4096 : 2048;
      return [200, Buffer.byteLength(text) > max ? refusal(40058, "content exceed max length") : accepted];
    },
  },
  dingtalk: {
    path: /^\/robot\/send$/,
    text: ({ markdown, text }) => markdown?.text ?? text.content,
    answer({ query }) {
      if (query.get("access_token") !== keys.dingtalk) return [200, refusal(300005, "token is not exist")];
      return [200, signs(query) ? accepted : refusal(310000, "sign not match")];
    },
  },
  feishu: {
    path: /^\/open-apis\/bot\/v2\/hook\/(.*)$/,
    text: ({ card, content }) => content?.text ?? `${card.header.title.content}\n${card.elements[0].content}`,
    answer({ key, body }) {
      if (key !== keys.feishu) return [200, { code: 19001, msg: "param invalid" }];
      if (body.sign && body.sign !== feishuSign(body)) return [200, { code: 19021, msg: "sign match fail" }];
      return [200, { code: 0, msg: "success" }];
    },
  },
  telegram: {
    path: /^\/bot(.*)\/sendMessage$/,
    text: ({ text }) => text,
    answer({ key, text, body }) {
      const refuse = (code, description) => [code, { ok: false, error_code: code, description }];
      if (key !== keys.telegram) return refuse(401, "Unauthorized");
      if (body.chat_id !== chatId) return refuse(400, "Bad Request: chat not found");
      if (text.length > 4096) return refuse(400, "Bad Request: message is too long");
      if (body.parse_mode && shownMarkdown(text) === undefined) return refuse(400, "Bad Request: can't parse entities");
      return [200, { ok: true, result: {} }];
    },
  },
};

// Resolves to
//   env           variables that let a server trust the peer
//   settings      lines for its conf/app.conf
//   options       the alert settings that fit, by their keys; all channels are on
//   messages      what was accepted: { platform, text, body }
//   breaksOn      all platforms answer with status 500 to texts that hold this
//   silent        names of platforms that take requests and never answer
//   stop()
export async function startChatPlatforms() {
  const folder = mkdtempSync(join(tmpdir(), "quenrift-platforms-"));
  const [key, certificate] = ["key.pem", "certificate.pem"].map((name) => join(folder, name));
  const request = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=test -days 2".split(" ");
  const files = ["-addext", "subjectAltName=IP:127.0.0.1", "-keyout", key, "-out", certificate];
  execFileSync("openssl", [...request, ...files], { stdio: "ignore" });

  const peer = { messages: [], silent: new Set() };
  const server = createServer({ key: readFileSync(key), cert: readFileSync(certificate) }, async (call, response) => {
    const { pathname, searchParams: query } = new URL(call.url, "https://peer");
    const [name, platform] = Object.entries(platforms).find(([, { path }]) => path.test(pathname)) ?? [];
    if (!name || call.method !== "POST") return response.writeHead(404).end("<h1>Not found</h1>");
    const body = JSON.parse(await read(call));
    if (peer.silent.has(name)) return;
    const text = platform.text(body);
    if (peer.breaksOn && text.includes(peer.breaksOn)) return response.writeHead(500).end();
    const [status, answer] = platform.answer({ query, key: platform.path.exec(pathname)[1], body, text });
    if (status === 200 && !answer.errcode && !answer.code) peer.messages.push({ platform: name, text, body });
    response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(answer));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  const url = `https://127.0.0.1:${server.address().port}`;
  peer.env = { SSL_CERT_FILE: certificate };
  peer.settings = `TelegramApiUrl = ${url}/`;
  peer.options = {
    wecom_enabled: 1,
    wecom_webhook: `${url}/cgi-bin/webhook/send?key=${keys.wecom}`,
    dingtalk_enabled: 1,
    dingtalk_webhook: `${url}/robot/send?access_token=${keys.dingtalk}`,
    dingtalk_secret: signingSecret,
    feishu_enabled: 1,
    feishu_webhook: `${url}/open-apis/bot/v2/hook/${keys.feishu}`,
    telegram_enabled: 1,
    telegram_bot_token: keys.telegram,
    telegram_chat_id: chatId,
    event_execution_error: 1,
    event_workflow_disabled: 0,
  };
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
    rmSync(folder, { recursive: true, force: true });
  };
  return peer;
}
