// An upload of 20 MB, and twenty downloads of it at once, most of them by slow clients.
//     scripts/build quenrift && node bench/downloads.mjs
// Shows how much more memory the server then takes, over HTTP and HTTPS.
import { execFileSync } from "node:child_process";
import { get } from "node:http";
import { get as getSecurely } from "node:https";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";
import { megabytes } from "./published_workflow.mjs";

const size = 20 << 20;
const clients = 20;

async function peak(pid, work) {
  await pause(1000);
  const before = megabytes(pid);
  let most = before;
  const watch = setInterval(() => (most = Math.max(most, megabytes(pid))), 5);
  const result = await work();
  clearInterval(watch);
  return { result, more: most - before };
}

// The slow ones take a piece of 64 KB each 10 ms.
const download = (fetch, url, cookie, slow) =>
  new Promise((resolve, reject) =>
    fetch(url, { headers: { Cookie: cookie }, agent: false, rejectUnauthorized: false }, async (answer) => {
      let count = 0;
      for await (const piece of answer) {
        count += piece.length;
        if (slow) await pause(10);
      }
      resolve(count);
    }).on("error", reject),
  );

async function measure(secure) {
  const settings = secure ? "EnableHttps = true\nHTTPSCertFile = cert.pem\nHTTPSKeyFile = key.pem" : "";
  const prepare = ({ folder }) => {
    if (!secure) return;
    const files = ["-keyout", join(folder, "key.pem"), "-out", join(folder, "cert.pem")];
    execFileSync("openssl", ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost", ...files], {
      stdio: "ignore",
    });
  };
  const server = await startServer({ settings, prepare });
  try {
    const { pid } = server.process;
    // Plain HTTP stays open to callers on this machine.
    server.url = server.url.replace("https:", "http:");
    const owner = await administrator(server);
    const content = Buffer.alloc(size, "0123456789,");
    await owner.upload("/v1/user/upload", {}, "first.txt", "warm");
    const up = await peak(pid, () => owner.upload("/v1/user/upload", {}, "large.txt", content));
    const path = `/v1/user/download/${up.result.fileId}?project=0`;
    const { port } = new URL(server.url);
    const address = `${secure ? "https" : "http"}://127.0.0.1:${port}${path}`;
    const began = performance.now();
    const down = await peak(pid, () =>
      Promise.all(
        Array.from({ length: clients }, (_, at) =>
          download(secure ? getSecurely : get, address, owner.cookie, at % 4 > 0),
        ),
      ),
    );
    const seconds = (performance.now() - began) / 1000;
    if (down.result.some((count) => count !== size)) throw new Error(`incomplete: ${down.result}`);
    console.log(
      `${secure ? "https" : "http "}  an upload: ${up.more} MB more memory,  ` +
        `${clients} downloads: ${down.more} MB more, in ${seconds.toFixed(1)} s`,
    );
  } finally {
    await server.stop();
  }
}

await measure(false);
await measure(true);
