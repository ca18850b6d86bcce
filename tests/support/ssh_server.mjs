// A real SSH server on this machine, which lets in whoever runs the tests, by a password or a key of its own.
import { execFileSync, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

const pamMatrix = "/usr/lib/x86_64-linux-gnu/pam_wrapper/pam_matrix.so";

async function freePort() {
  const server = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const { port } = server.address();
  await new Promise((resolve) => server.close(resolve));
  return port;
}

// With `port`, it takes the place of one that has ended. Each has a host key of its own.
export async function startSshServer({ password, port }) {
  port ??= await freePort();
  const folder = mkdtempSync(join(tmpdir(), "quenrift-ssh-"));
  const files = ["host_key", "users", "sshd_config", "user_key"].map((name) => join(folder, name));
  const [key, users, settings, userKey] = files;
  const { username: user, uid } = userInfo();
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", password, "-f", userKey]);
  writeFileSync(users, `${user}:${password}:sshd\n`, { mode: 0o600 });
  mkdirSync(join(folder, "pam"));
  const rules = ["auth", "account", "session", "password"].map(
    (kind) => `${kind} required ${pamMatrix} passdb=${users}`,
  );
  for (const service of ["sshd", "other"]) writeFileSync(join(folder, "pam", service), rules.join("\n") + "\n");
  const lines = [`Port ${port}`, "ListenAddress 127.0.0.1", `HostKey ${key}`, "UsePAM yes", "PermitRootLogin yes"];
  lines.push(`AuthorizedKeysFile ${userKey}.pub`, "StrictModes no", "KbdInteractiveAuthentication no", "PidFile none");
  writeFileSync(settings, lines.join("\n") + "\n");
  if (uid === 0) mkdirSync("/run/sshd", { recursive: true });

  // The wrapper lets it check passwords without the machine's own accounts.
  const env = {
    ...process.env,
    LD_PRELOAD: "libpam_wrapper.so",
    PAM_WRAPPER: "1",
    PAM_WRAPPER_SERVICE_DIR: join(folder, "pam"),
  };
  const child = spawn("/usr/sbin/sshd", ["-D", "-e", "-f", settings], { env, stdio: ["ignore", "ignore", "pipe"] });
  const exited = new Promise((resolve) => child.once("exit", resolve));
  await new Promise((resolve, reject) => {
    let log = "";
    child.stderr.on("data", (piece) => {
      log += piece;
      if (log.includes("Server listening")) resolve();
    });
    exited.then((code) => reject(new Error(`sshd ended with ${code}:\n${log}`)));
  });
  return {
    account: { host: "127.0.0.1", port, user, password },
    // Opened by the same password.
    userKey: readFileSync(userKey, "utf8"),
    async stop() {
      child.kill("SIGTERM");
      await exited;
      rmSync(folder, { recursive: true });
    },
  };
}
