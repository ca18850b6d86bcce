// Publishes the build with the next version on a small HTTP server, as somebody does who offers upgrades.
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("../../", import.meta.url));

export async function freePort() {
  const listener = createServer().listen(0, "127.0.0.1");
  await once(listener, "listening");
  const { port } = listener.address();
  await once(listener.close(), "close");
  return port;
}

export async function startPublisher() {
  const folder = mkdtempSync(join(tmpdir(), "quenrift-release-"));
  const publisher = { folder, key: join(folder, "key.pem"), version: "v2.10.0" };
  const http = createServer((request, response) => {
    const content = publisher.offered[request.url];
    if (typeof content === "function") return content(response);
    response.writeHead(content ? 200 : 404).end(content);
  }).listen(0, "127.0.0.1");
  await once(http, "listening");
  publisher.url = `http://127.0.0.1:${http.address().port}`;
  publisher.stop = () => {
    http.close().closeAllConnections();
    rmSync(folder, { recursive: true, force: true });
  };

  execFileSync("openssl", ["genpkey", "-algorithm", "ed25519", "-out", publisher.key]);
  const args = [publisher.key, publisher.url, join(root, "build/next_version"), folder];
  const told = execFileSync(join(root, "scripts/release"), args, { encoding: "utf8" });
  // For the server that is to be upgraded. It keeps its port, so that it is found again.
  publisher.settings = told.match(/^Upgrade.* = .*$/gm).join("\n");
  publisher.options = async () => ({ settings: publisher.settings, args: ["-p", String(await freePort())] });

  const files = readdirSync(folder).filter((name) => name !== "key.pem");
  // By path: bytes, or a function that answers.
  publisher.release = Object.fromEntries(files.map((name) => [`/${name}`, readFileSync(join(folder, name))]));
  publisher.offered = publisher.release;
  return publisher;
}
