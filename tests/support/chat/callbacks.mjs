// How WeCom and WeChat sign and encrypt what they send to a server, and read its encrypted answers.
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";

const keyOf = (aesKey) => Buffer.from(aesKey + "=", "base64");

export const sign = (...parts) => createHash("sha1").update(parts.sort().join("")).digest("hex");

function encrypt(aesKey, message, receiver) {
  const key = keyOf(aesKey);
  const text = Buffer.from(message);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(text.length);
  const plain = Buffer.concat([randomBytes(16), length, text, Buffer.from(receiver)]);
  const padding = 32 - (plain.length % 32);
  const cipher = createCipheriv("aes-256-cbc", key, key.subarray(0, 16)).setAutoPadding(false);
  return Buffer.concat([cipher.update(plain), cipher.update(Buffer.alloc(padding, padding))]).toString("base64");
}

export function decrypt(aesKey, text) {
  const key = keyOf(aesKey);
  const cipher = createDecipheriv("aes-256-cbc", key, key.subarray(0, 16)).setAutoPadding(false);
  const padded = cipher.update(text, "base64");
  const plain = padded.subarray(0, padded.length - padded.at(-1));
  const end = 20 + plain.readUInt32BE(16);
  return { message: plain.subarray(20, end).toString(), receiver: plain.subarray(end).toString() };
}

// The query and the body of a callback with this message. `more` are further elements of the envelope.
export function sealed({ token, aesKey, id }, message, more = "") {
  const timestamp = String(Math.floor(Date.now() / 1000));
  const nonce = String(randomBytes(4).readUInt32BE());
  const text = encrypt(aesKey, message, id);
  const query = { msg_signature: sign(token, timestamp, nonce, text), timestamp, nonce };
  return { query, text, body: `<xml><Encrypt><![CDATA[${text}]]></Encrypt>${more}</xml>` };
}

// The elements of an XML text, without the root; of nested ones the innermost.
export function readXml(xml) {
  const fields = {};
  for (const [, name, data, text] of xml.matchAll(/<(\w+)>(?:<!\[CDATA\[(.*?)\]\]>|([^<]*))<\/\1>/gs))
    fields[name] = data ?? text.replace(/&lt;/g, "<").replace(/&gt;/g, ">").replace(/&amp;/g, "&");
  return fields;
}
