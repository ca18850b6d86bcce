// A real mail server, which keeps what it is given and speaks TLS with a certificate of its own.
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";

const load = createRequire(new URL("../../web/package.json", import.meta.url));
const { SMTPServer } = load("smtp-server");
const { simpleParser } = load("mailparser");

// libcurl takes every name under "localhost" for this machine, but our server takes this one for a foreign host.
export const foreignHost = "mail.localhost";

export function makeCertificate() {
  const folder = mkdtempSync(join(tmpdir(), "quenrift-mail-"));
  const [key, file] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  const request = ["req", "-x509", "-newkey", "ed25519", "-nodes", "-subj", `/CN=${foreignHost}`];
  const names = ["-addext", `subjectAltName=DNS:${foreignHost}`];
  execFileSync("openssl", [...request, ...names, "-keyout", key, "-out", file], { stdio: "ignore" });
  return {
    file,
    tls: { key: readFileSync(key), cert: readFileSync(file) },
    remove: () => rmSync(folder, { recursive: true }),
  };
}

// `mails` holds each mail as parsed, with its `recipient`, and `logins` what was said at each attempt. `refuse` may
// give an Error for a recipient, also later. `options` go to smtp-server.
export async function startMailServer(certificate, options = {}) {
  const peer = { mails: [], logins: [], refuse: () => undefined };
  const server = new SMTPServer({
    ...certificate.tls,
    onAuth({ username, password }, { secure }, done) {
      peer.logins.push({ username, password, secure });
      done(password === "right" ? null : new Error("wrong password"), { user: username });
    },
    onRcptTo: async ({ address }, session, done) => done(await peer.refuse(address)),
    async onData(stream, { envelope, secure }, done) {
      const mail = await simpleParser(stream);
      peer.mails.push({ ...mail, secure, recipient: envelope.rcptTo[0].address });
      done();
    },
    ...options,
  });
  server.on("error", () => {}); // clients that hang up are part of the tests
  server.listen(0, "127.0.0.1");
  await once(server.server, "listening");
  peer.port = server.server.address().port;
  peer.close = () => new Promise((resolve) => server.close(resolve));
  return peer;
}
