// Callers of the HTTP API, for the tests in this folder.
import { execFileSync } from "node:child_process";
import { createCipheriv, createDecipheriv, createHmac } from "node:crypto";
import { readFileSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";

export const password = "Friendly#1";

let addresses = 1;

// Somebody with a browser: it keeps the cookie and sends `headers` with every request. Everybody calls from a loopback
// address of their own, since the server counts sign-ins and failures by address.
export function person(server, headers = {}) {
  const somebody = { headers, cookie: "", address: `127.0.${++addresses >> 8}.${addresses & 255}` };

  // Resolves to status, headers and body as they came. A body that is no text travels as JSON.
  somebody.send = (method, path, body = "", more = {}) =>
    new Promise((resolve, reject) => {
      const { port } = new URL(server.url);
      const cookie = somebody.cookie ? { Cookie: somebody.cookie } : {};
      const options = { host: "127.0.0.1", port, method, path, localAddress: somebody.address };
      const call = request({ ...options, headers: { ...cookie, ...somebody.headers, ...more } }, (answer) => {
        let text = "";
        answer.setEncoding("utf8");
        answer.on("data", (piece) => (text += piece));
        answer.on("error", reject);
        answer.on("end", () => {
          const set = answer.headers["set-cookie"]?.[0];
          if (set) somebody.cookie = set.split(";")[0];
          resolve({ status: answer.statusCode, headers: answer.headers, body: text });
        });
      });
      call.on("error", reject);
      call.end(typeof body === "string" ? body : JSON.stringify(body));
    });

  // Resolves to what the envelope holds: the result, or {error: {code, message}}.
  somebody.post = async (path, body = {}, more) =>
    JSON.parse((await somebody.send("POST", path, body, more)).body).response;
  somebody.get = async (path, more) => JSON.parse((await somebody.send("GET", path, "", more)).body).response;

  // Sends a form with a file in its field "file".
  somebody.upload = async (path, fields, filename, content) => {
    const form = new FormData();
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    form.append("file", new Blob([content]), filename);
    const headers = { Cookie: somebody.cookie, ...somebody.headers };
    return (await (await fetch(server.url + path, { method: "POST", headers, body: form })).json()).response;
  };

  somebody.signIn = (name, word = password) => somebody.post("/v1/user/login", { name, password: word });
  return somebody;
}

// The built-in administrator at work in the personal project, as the other rights of that account ask for.
export async function administrator(server) {
  const admin = person(server, { Project: "0" });
  await admin.signIn("quenrift", server.password);
  return admin;
}

// A new account, signed in and in its personal project, whose uuid is `project`.
export async function colleague(server, admin, name) {
  await admin.post("/v1/user/create_account", { username: name, newPassword: password, passwordAgain: password });
  const somebody = person(server, { Project: "0" });
  somebody.name = name;
  somebody.project = (await somebody.signIn(name)).defaultProjectUuid;
  return somebody;
}

// Waits while the server is writing.
export function query(server, sql) {
  if (server.isCluster) return server.query(sql);
  const args = ["-cmd", ".timeout 10000", join(server.folder, "quenrift.db"), sql];
  return execFileSync("sqlite3", args, { encoding: "utf8" }).trim();
}

// A project's API key. No route gives it away, so it is read where the server keeps it.
export function keyOf(server, project) {
  const [id, sealed] = query(server, `select secret_id, secret_key from api_key where project='${project}'`).split("|");
  const settings = readFileSync(join(server.folder, "conf/app.conf"), "utf8");
  const cipherKey = settings.match(/^CredentialKey = (.*)$/m)[1];
  const cipher = createDecipheriv("aes-128-cbc", cipherKey, cipherKey);
  return { id, secret: cipher.update(sealed, "base64", "utf8") + cipher.final("utf8") };
}

// The end of a mail's link that stands for this vote, such as "7#true".
export function voteLink(server, vote) {
  const key = readFileSync(join(server.folder, "conf/app.conf"), "utf8").match(/^EmailApprovalLinkKey = (.*)$/m)[1];
  const padding = 8 - (vote.length % 8);
  const cipher = createCipheriv("des-ede3-ecb", key.repeat(3), null).setAutoPadding(false);
  return cipher.update(vote + String(padding).repeat(padding), "latin1", "hex") + cipher.final("hex");
}

// The headers that sign a request. `line` is its decoded query, sorted by name.
export function signature(key, method, path, { line = "", time = Math.floor(Date.now() / 1000) } = {}) {
  const signed = createHmac("sha256", key.secret).update([method, path, line, time].join("\n")).digest("hex");
  return { "X-Secret-Id": key.id, "X-Timestamp": String(time), "X-Signature": signed };
}
