// Plays Telegram's Bot API for the bots of one test, and refuses what Telegram refuses.
import { createServer } from "node:http";
import { once } from "node:events";
import { buffer } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";

const tags = /<\/?(b|strong|i|em|u|s|code|pre|a|blockquote|tg-spoiler)(\s[^<>]*)?>/g;

// What people see of a text in Telegram's older Markdown; nothing when it can't be parsed.
export function shownMarkdown(text) {
  const isMark = (character) => ["_", "*", "`", "["].includes(character);
  let shown = "";
  for (let at = 0; at < text.length; at++) {
    if (text[at] === "\\" && isMark(text[at + 1])) shown += text[++at];
    else if (!isMark(text[at])) shown += text[at];
    else {
      const isLink = text[at] === "[";
      const mark = isLink ? "]" : text.startsWith("```", at) ? "```" : text[at];
      const end = text.indexOf(mark, at + mark.length);
      if (end < 0) return undefined;
      shown += text.slice(at + mark.length, end);
      at = end + mark.length - 1;
      if (isLink && text[at + 1] === "(") at = Math.max(at, text.indexOf(")", at));
    }
  }
  return shown;
}

// Why Telegram can't parse a text in this mode, if it can't.
function parseError(text, mode) {
  if (mode === "Markdown") return shownMarkdown(text) === undefined ? "can't find end of the entity" : undefined;
  if (mode?.toUpperCase() === "HTML" && /[<>]|&(?!(lt|gt|amp|quot|#\d+);)/.test(text.replace(tags, "")))
    return "unsupported start tag";
  if (mode && mode.toUpperCase() !== "HTML") return `unsupported parse_mode ${mode}`;
}

class Refusal extends Error {
  constructor(code, description, parameters) {
    super(description);
    this.answer = { ok: false, error_code: code, description, ...(parameters && { parameters }) };
  }
}
const refuse = (...reason) => {
  throw new Refusal(...reason);
};

// A field of a form, by its name.
export function readForm(type, body) {
  const boundary = /boundary=(.+)$/.exec(type)[1];
  const fields = {};
  for (const part of body.toString("latin1").split(`--${boundary}`).slice(1, -1)) {
    const [head, ...rest] = part.split("\r\n\r\n");
    const name = /name="([^"]*)"/.exec(head)[1];
    const filename = /filename="?([^"\r\n]*)/.exec(head)?.[1];
    const content = Buffer.from(rest.join("\r\n\r\n").slice(0, -2), "latin1");
    const named = filename && Buffer.from(filename, "latin1").toString();
    fields[name] = filename === undefined ? content.toString() : { name: named, content };
  }
  // A parameter may name another part, which has the file.
  for (const [name, value] of Object.entries(fields))
    if (typeof value === "string" && value.startsWith("attach://")) fields[name] = fields[value.slice(9)];
  return fields;
}

// The buttons under a message; nothing when there are none.
function readMarkup(given) {
  const markup = typeof given === "string" ? JSON.parse(given) : given;
  const buttons = markup?.inline_keyboard?.flat() ?? [];
  for (const { text, callback_data, url } of buttons) {
    if (!text) refuse(400, "Bad Request: can't parse inline keyboard button: Text buttons are unallowed");
    if (!callback_data === !url) refuse(400, "Bad Request: BUTTON_TYPE_INVALID");
    if (url && !/^(https?|tg):\/\/[^/\s]+/.test(url))
      refuse(400, `Bad Request: inline keyboard button URL '${url}' is invalid`);
    if (Buffer.byteLength(callback_data ?? "") > 64) refuse(400, "Bad Request: BUTTON_DATA_INVALID");
  }
  return buttons.length ? markup : undefined;
}

// Resolves to
//   settings         the line for a server's conf/app.conf
//   bots             by their tokens: { sent, updates, webhook, commands }; others don't exist
//   addBot(token)    makes one
//   write(token, message)   somebody writes to a bot; resolves once the server has taken it, to the update
//   press(token, message, text, presser)   somebody presses the button with this text under a message; resolves likewise
//   deliver(token, update)  brings an update, also one that was delivered before
//   answer(token)    resolves to the next message of a bot: { method, chat_id, text, ... }
//   fail             statuses for the next calls of "sendMessage", such as 500, 429 or [429, 31] with the seconds to wait;
//                    "break" breaks the connection instead, "hang" never answers, "late" delivers the message and
//                    answers a second later, "silent" delivers it and never answers, and "cut" delivers it and breaks the
//                    connection in its answer. A bot may have its own
//   refusals         what was refused, "sendMessage: Bad Request: ..."
//   files            the content of files, by their ids
//   stop()
export async function playTelegram() {
  const peer = { bots: {}, fail: [], files: {}, refusals: [] };
  let updateId = 1000;
  let messageId = 1;

  const send = (bot, method, call) => {
    if (!Number(call.chat_id)) refuse(400, "Bad Request: chat not found");
    if (bot.blocked?.includes(String(call.chat_id))) refuse(403, "Forbidden: bot was blocked by the user");
    const markup = readMarkup(call.reply_markup);
    const message = { ...call, ...(markup && { reply_markup: markup }), method, message_id: ++messageId };
    bot.sent.push(message);
    bot.messages.set(messageId, message);
    return shown(message);
  };
  const shown = ({ message_id, chat_id, text, reply_markup }) => {
    const chat = { id: Number(chat_id), type: Number(chat_id) < 0 ? "group" : "private" };
    return { message_id, date: Math.floor(Date.now() / 1000), chat, text, reply_markup };
  };
  const checkText = ({ text, parse_mode }) => {
    if (!text?.trim()) refuse(400, "Bad Request: message text is empty");
    if (text.length > 4096) refuse(400, "Bad Request: message is too long");
    const wrong = parseError(text, parse_mode);
    if (wrong) refuse(400, `Bad Request: can't parse entities: ${wrong}`);
  };
  const methods = {
    getMe: (bot) => ({ id: 1, is_bot: true, first_name: "Bot", username: bot.name }),
    async getUpdates(bot, { offset = 0, limit = 100, timeout = 0 }, call) {
      if (bot.webhook) refuse(409, "Conflict: can't use getUpdates method while webhook is active");
      if (bot.polled) refuse(409, "Conflict: terminated by other getUpdates request");
      bot.polled = true;
      try {
        // What comes before the offset is confirmed. One beyond all updates leaves the newest.
        const newest = bot.updates.at(-1)?.update_id ?? 0;
        const from = offset > newest + 1 ? newest : offset;
        bot.updates = bot.updates.filter((update) => update.update_id >= from);
        const end = Date.now() + 1000 * timeout;
        while (!bot.updates.length && Date.now() < end && !call.socket.destroyed) await pause(2);
        return bot.updates.slice(0, limit);
      } finally {
        bot.polled = false;
      }
    },
    async sendMessage(bot, call, request) {
      const [status, retry_after = 1] = [(bot.fail ?? peer.fail).shift()].flat();
      if (status === "hang") return new Promise(() => {});
      if (status === "break") request.socket.destroy();
      if (status === 429) refuse(429, `Too Many Requests: retry after ${retry_after}`, { retry_after });
      if (status && !["late", "silent", "cut"].includes(status))
        refuse(status === "break" ? 500 : status, "Internal Server Error");
      checkText(call);
      const sent = send(bot, "sendMessage", call);
      if (status === "late") await pause(1000);
      if (status === "cut") request.socket.end('HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\n{"ok":true,');
      if (["silent", "cut"].includes(status)) return new Promise(() => {});
      return sent;
    },
    forwardMessage(bot, call) {
      if (!call.from_chat_id || !call.message_id) refuse(400, "Bad Request: message to forward not found");
      return send(bot, "forwardMessage", call);
    },
    editMessageText(bot, call) {
      const message = bot.messages.get(call.message_id);
      if (!message || Number(message.chat_id) !== Number(call.chat_id))
        refuse(400, "Bad Request: message to edit not found");
      checkText(call);
      const reply_markup = readMarkup(call.reply_markup);
      if (message.text === call.text && !message.reply_markup === !reply_markup)
        refuse(400, "Bad Request: message is not modified");
      Object.assign(message, { text: call.text, reply_markup });
      return shown(message);
    },
    answerCallbackQuery(bot, { callback_query_id, text = "" }) {
      if (text.length > 200) refuse(400, "Bad Request: MESSAGE_TOO_LONG");
      if (!bot.queries.delete(callback_query_id))
        refuse(400, "Bad Request: query is too old and response timeout expired or query ID is invalid");
      bot.toasts.push(text);
      return true;
    },
    setMyCommands(bot, { commands }) {
      if (!commands?.length || commands.length > 100) refuse(400, "Bad Request: BOT_COMMANDS_TOO_MUCH");
      for (const { command, description } of commands) {
        if (!/^[a-z0-9_]{1,32}$/.test(command)) refuse(400, "Bad Request: BOT_COMMAND_INVALID");
        if (!description || [...description].length > 256) refuse(400, "Bad Request: BOT_COMMAND_DESCRIPTION_INVALID");
      }
      bot.commands = commands;
      return true;
    },
    deleteMyCommands(bot) {
      bot.commands = [];
      return true;
    },
    setWebhook(bot, { url, secret_token = "" }) {
      if (!url) return methods.deleteWebhook(bot);
      if (!URL.canParse(url) || peer.refusesWebhooks)
        refuse(400, "Bad Request: bad webhook: An HTTPS URL must be provided");
      if (!/^[\w-]{0,256}$/.test(secret_token)) refuse(400, "Bad Request: secret token contains unallowed characters");
      bot.webhook = { url, secret: secret_token };
      return true;
    },
    deleteWebhook(bot) {
      bot.webhook = undefined;
      return true;
    },
    getWebhookInfo: (bot) => ({ url: bot.webhook?.url ?? "", pending_update_count: bot.updates.length }),
    getFile(bot, { file_id }) {
      if (!peer.files[file_id]) refuse(400, "Bad Request: wrong file_id or the file is temporarily unavailable");
      if (peer.files[file_id].length > 20 << 20) refuse(400, "Bad Request: file is too big");
      return { file_id, file_path: `documents/${file_id}.bin` };
    },
  };
  for (const kind of ["Photo", "Video", "Animation", "Audio", "Document"])
    methods[`send${kind}`] = (bot, call) => {
      const file = call[kind.toLowerCase()];
      if (!file?.content?.length) refuse(400, "Bad Request: file must be non-empty");
      if (call.caption?.length > 1024) refuse(400, "Bad Request: message caption is too long");
      const max = (kind === "Photo" ? 10 : 50) << 20;
      if (file.content.length > max) refuse(400, `Bad Request: file of size ${file.content.length} bytes is too big`);
      const isPng = file.content.toString("latin1", 1, 4) === "PNG" && file.content.length >= 24;
      if (kind === "Photo" && isPng && file.content.readUInt32BE(16) + file.content.readUInt32BE(20) > 10_000)
        refuse(400, "Bad Request: PHOTO_INVALID_DIMENSIONS");
      return send(bot, `send${kind}`, call);
    };
  peer.methods = methods;

  const server = createServer(async (call, response) => {
    const answer = (status, body) =>
      response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
    const [, file, token, method] = /^(\/file)?\/bot([^/]+)\/(.+)$/.exec(decodeURI(call.url)) ?? [];
    const bot = peer.bots[token];
    const body = await buffer(call);
    if (!bot) return answer(401, { ok: false, error_code: 401, description: "Unauthorized" });
    if (file) {
      const content = peer.files[/([^/]+)\.bin$/.exec(method)?.[1]];
      return content ? response.end(content) : answer(404, { ok: false, error_code: 404, description: "Not Found" });
    }
    if (!methods[method]) return answer(404, { ok: false, error_code: 404, description: "Not Found" });
    const type = call.headers["content-type"] ?? "";
    try {
      const parameters = type.startsWith("multipart/") ? readForm(type, body) : JSON.parse(body.toString() || "{}");
      answer(200, { ok: true, result: await methods[method](bot, parameters, call) });
    } catch (error) {
      if (!error.answer) throw error;
      peer.refusals.push(`${method}: ${error.message}`);
      answer(error.answer.error_code, error.answer);
    }
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  peer.settings = `TelegramApiUrl = http://127.0.0.1:${server.address().port}`;
  peer.addBot = (token, more = {}) =>
    (peer.bots[token] = {
      ...{ name: "test_bot", sent: [], updates: [], commands: [], toasts: [] },
      ...{ messages: new Map(), queries: new Set() },
      ...more,
    });
  peer.update = (message) => {
    const date = Math.floor(Date.now() / 1000);
    const chat = message.chat ?? { id: message.from?.id ?? 42, type: "private" };
    const from = { id: 42, is_bot: false, first_name: "Ada", username: "ada" };
    return { update_id: ++updateId, message: { message_id: ++messageId, date, chat, from, ...message } };
  };

  // A webhook gets an update until it answers with status 200, while a bot that asks gets it until it confirms it.
  const push = async (bot, update) => {
    const headers = { "Content-Type": "application/json", "X-Telegram-Bot-Api-Secret-Token": bot.webhook.secret };
    const answer = await fetch(bot.webhook.url, { method: "POST", headers, body: JSON.stringify(update) }).catch(
      () => {},
    );
    await answer?.arrayBuffer();
    return answer?.status === 200;
  };
  peer.deliver = async (token, update) => {
    const bot = peer.bots[token];
    bot.updates.push(update);
    for (const end = Date.now() + 20_000; bot.updates.includes(update); await pause(2)) {
      if (Date.now() > end) throw new Error("nobody takes the message");
      if (bot.webhook && (await push(bot, update))) bot.updates = bot.updates.filter((each) => each !== update);
    }
    return update;
  };
  peer.write = (token, message) =>
    peer.deliver(token, peer.update(typeof message === "string" ? { text: message } : message));
  peer.press = (token, message, text, presser = 42) => {
    const { callback_data: data } = readMarkup(message.reply_markup)
      .inline_keyboard.flat()
      .find((button) => button.text === text);
    const id = String(++updateId);
    peer.bots[token].queries.add(id);
    const from = { id: presser, is_bot: false, first_name: "Ada", username: "ada" };
    const callback_query = { id, from, message: shown(message), chat_instance: "1", data };
    return peer.deliver(token, { update_id: ++updateId, callback_query });
  };
  peer.answer = async (token) => {
    for (const end = Date.now() + 20_000; !peer.bots[token].sent.length; await pause(2))
      if (Date.now() > end) throw new Error("the bot says nothing");
    return peer.bots[token].sent.shift();
  };
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return peer;
}
