// Plays WeCom's customer service for one company, and refuses what WeCom refuses.
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { buffer } from "node:stream/consumers";
import { sealed } from "./callbacks.mjs";
import { readForm } from "./telegram.mjs";

const isPicture = (content) => ["ffd8ff", "89504e"].includes(content.subarray(0, 3).toString("hex"));
const id = (prefix) => prefix + randomBytes(12).toString("hex");

// So many messages may follow on each one of a customer, and for so many seconds.
const maxAnswers = 5;
const timeToAnswer = 48 * 3600;
const timeToGreet = 20_000;
const secondsNow = () => Math.floor(Date.now() / 1000);

class Refusal extends Error {
  constructor(errcode, errmsg) {
    super(errmsg);
    this.answer = { errcode, errmsg };
  }
}
const refuse = (...reason) => {
  throw new Refusal(...reason);
};

// Resolves to
//   settings         the line for a server's conf/app.conf
//   app              { id, secret, agent, token, aesKey }: what the company enters on the server
//   accounts         by their ids: { name, link, messages }
//   addAccount(name) makes one and gives its id
//   write(server, account, message)  a customer writes; resolves to how the server takes the announcement. A message
//                    with the origin 5 is a colleague's, who serves the customer.
//   enter(server, account, customer)  the same for a customer who opens the chat and may be greeted
//   announce(server, account)        the same without a new message
//   sent             what the server has sent to customers; a greeting names its `code`
//   served           the customers whom colleagues serve
//   media            the content of files, by their ids
//   tokens           how many access tokens were given
//   expire()         none of them is valid any more
//   fail             statuses for the next calls that fetch messages
//   busy             codes by which the next messages to customers are refused; 0 takes one
//   pageSize         of messages
export async function playWecom() {
  const app = { id: id("ww"), secret: id("s"), agent: "1000002", token: id("t"), aesKey: id("0").padEnd(43, "Z") };
  const peer = { app, accounts: {}, sent: [], media: {}, tokens: 0, fail: [], busy: [], pageSize: 100, pulls: [] };
  peer.served = new Set();
  const announced = new Map();
  const greetings = new Map(); // whom, and until when, by their codes
  const answers = new Map(); // how many, by account and customer
  let access;

  const accountOf = ({ open_kfid }) => peer.accounts[open_kfid] ?? refuse(95000, "invalid open_kfid");
  const mediaOf = (media_id, kind) => {
    const found = peer.media[media_id] ?? refuse(40007, "invalid media_id");
    return found.kind === kind ? found : refuse(40007, "invalid media_id");
  };
  const contents = {
    text({ content }) {
      if (!content) refuse(44004, "text content is empty");
      if (Buffer.byteLength(content) > 2048) refuse(45002, "content size out of limit");
    },
    image: ({ media_id }) => void mediaOf(media_id, "image"),
    file: ({ media_id }) => void mediaOf(media_id, "file"),
    video: ({ media_id }) => void mediaOf(media_id, "video"),
    link({ title, url, thumb_media_id }) {
      if (!title || !url) refuse(40058, "missing title or url");
      mediaOf(thumb_media_id, "image");
    },
  };
  const methods = {
    "kf/account/list": ({ offset, limit }) => {
      if (!(limit >= 1 && limit <= 100)) refuse(40058, "invalid limit");
      const list = Object.entries(peer.accounts).map(([open_kfid, { name }]) => ({ open_kfid, name, avatar: "" }));
      return { account_list: list.slice(offset, offset + limit) };
    },
    "kf/add_contact_way": (call) => ({ url: accountOf(call).link }),
    "kf/account/add": ({ name, media_id }) => {
      if (!name || name.length > 16) refuse(40058, "invalid name");
      mediaOf(media_id, "image");
      return { open_kfid: peer.addAccount(name) };
    },
    "kf/account/update": ({ name, media_id, ...call }) => {
      mediaOf(media_id, "image");
      accountOf(call).name = name;
    },
    "kf/account/del": (call) => {
      accountOf(call);
      delete peer.accounts[call.open_kfid];
    },
    "kf/sync_msg": ({ cursor, token, ...call }) => {
      peer.pulls.push({ cursor, token });
      const { messages } = accountOf(call);
      if (token && !(Date.now() - announced.get(token) < 600_000)) refuse(95007, "invalid msg token");
      const from = cursor ? Number(/^at-(\d+)$/.exec(cursor)?.[1] ?? refuse(40058, "invalid cursor")) : 0;
      const end = Math.min(from + peer.pageSize, messages.length);
      return { next_cursor: `at-${end}`, has_more: end < messages.length ? 1 : 0, msg_list: messages.slice(from, end) };
    },
    "kf/send_msg": ({ touser, msgid, msgtype, ...call }) => {
      const code = peer.busy.shift();
      if (code) refuse(code, "system busy");
      const { messages } = accountOf(call);
      const written = messages.filter(({ external_userid, origin }) => external_userid === touser && origin === 3);
      const conversation = `${call.open_kfid} ${touser}`;
      const answered = answers.get(conversation) ?? 0;
      if (peer.served.has(touser)) refuse(95018, "a colleague serves the customer");
      if (!(written.at(-1)?.send_time > secondsNow() - timeToAnswer)) refuse(95002, "the customer hasn't written");
      if (answered >= maxAnswers * written.length) refuse(95001, "too many messages to the customer");
      if (msgid && !/^[\w-]{1,32}$/.test(msgid)) refuse(40058, "invalid msgid");
      (contents[msgtype] ?? refuse(40008, "invalid message type"))(call[msgtype] ?? {});
      answers.set(conversation, answered + 1);
      peer.sent.push({ touser, msgid, msgtype, ...call });
      return { msgid };
    },
    "kf/send_msg_on_event": ({ code, msgtype, ...call }) => {
      const { until, ...customer } = greetings.get(code) ?? refuse(40058, "invalid code");
      if (Date.now() > until) refuse(40058, "the code has expired");
      if (msgtype !== "text") refuse(40008, "invalid message type");
      contents.text(call.text ?? {});
      greetings.delete(code);
      peer.sent.push({ ...customer, code, msgtype, ...call });
      return { msgid: id("m") };
    },
  };

  const upload = (kind, type, body) => {
    const { name, content } = readForm(type, body).media ?? refuse(41005, "media data missing");
    if (!content.length) refuse(44001, "empty media data");
    if (kind === "image" && !isPicture(content)) refuse(40009, "invalid image");
    const media_id = id("media");
    peer.media[media_id] = { kind, name, content };
    return { type: kind, media_id, created_at: String(secondsNow()) };
  };

  const server = createServer(async (call, response) => {
    const answer = (body, status = 200) =>
      response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
    const { pathname, searchParams } = new URL(call.url, "http://wecom");
    const method = pathname.replace("/cgi-bin/", "");
    const body = await buffer(call);
    try {
      if (method === "gettoken") {
        if (searchParams.get("corpid") !== app.id) refuse(40013, "invalid corpid");
        if (searchParams.get("corpsecret") !== app.secret) refuse(40001, "invalid credential");
        ++peer.tokens;
        access ??= id("a");
        return answer({ errcode: 0, errmsg: "ok", access_token: access, expires_in: 7200 });
      }
      if (searchParams.get("access_token") !== access) refuse(access ? 40014 : 42001, "invalid access_token");
      if (method === "media/get") {
        const found = peer.media[searchParams.get("media_id")] ?? refuse(40007, "invalid media_id");
        return response
          .writeHead(200, { "Content-Disposition": `attachment; filename="${found.name}"` })
          .end(found.content);
      }
      if (method === "media/upload")
        return answer({
          errcode: 0,
          errmsg: "ok",
          ...upload(searchParams.get("type"), call.headers["content-type"], body),
        });
      const status = method === "kf/sync_msg" && peer.fail.shift();
      if (status) return answer({}, status);
      if (!methods[method] || call.method !== "POST") return answer({}, 404);
      answer({ errcode: 0, errmsg: "ok", ...methods[method](JSON.parse(body)) });
    } catch (error) {
      if (!error.answer) throw error;
      answer(error.answer);
    }
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  peer.settings = `WeComApiUrl = http://127.0.0.1:${server.address().port}`;
  peer.path = `/v1/weixin_work/callback/${app.id}/${app.agent}`;
  peer.expire = () => (access = id("a"));
  peer.addAccount = (name) => {
    const account = id("wk");
    peer.accounts[account] = { name, link: `https://work.weixin.qq.com/kfid/${account}`, messages: [] };
    return account;
  };
  // The address and body of an announcement.
  peer.announcement = (account) => {
    const token = id("ENC");
    announced.set(token, Date.now());
    const { query, body } = sealed(
      app,
      `<xml><ToUserName><![CDATA[${app.id}]]></ToUserName><CreateTime>${secondsNow()}</CreateTime>` +
        "<MsgType><![CDATA[event]]></MsgType><Event><![CDATA[kf_msg_or_event]]></Event>" +
        `<Token><![CDATA[${token}]]></Token><OpenKfId><![CDATA[${account}]]></OpenKfId></xml>`,
      `<ToUserName><![CDATA[${app.id}]]></ToUserName><AgentID><![CDATA[${app.agent}]]></AgentID>`,
    );
    return { path: `${peer.path}?${new URLSearchParams(query)}`, body, token };
  };
  peer.announce = async (to, account) => {
    const { path, body } = peer.announcement(account);
    const answer = await fetch(to.url + path, { method: "POST", body });
    return answer.ok ? (await answer.text()).trim() : answer.status;
  };
  peer.write = (to, account, message) => {
    const from = { external_userid: "wm-ada", open_kfid: account, origin: message.msgtype === "event" ? 4 : 3 };
    const written = typeof message === "string" ? { msgtype: "text", text: { content: message } } : message;
    peer.accounts[account].messages.push({ msgid: id("m"), send_time: secondsNow(), ...from, ...written });
    return peer.announce(to, account);
  };
  peer.enter = (to, account, external_userid) => {
    const customer = { touser: external_userid, open_kfid: account };
    const welcome_code = id("c");
    greetings.set(welcome_code, { ...customer, until: Date.now() + timeToGreet });
    const event = { event_type: "enter_session", welcome_code, external_userid, open_kfid: account };
    return peer.write(to, account, { msgtype: "event", external_userid: "", open_kfid: "", event });
  };
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return peer;
}
