// Starts the real program in a temporary folder of its own, as a newcomer would, and stops it again.
import { execFile, execFileSync, spawn } from "node:child_process";
import { existsSync, readFileSync, readdirSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const run = promisify(execFile);
const program = process.env.QUENRIFT_PROGRAM ?? fileURLToPath(new URL("../../build/quenrift", import.meta.url));

// `settings` are lines for conf/app.conf, `args` further arguments, `env` further variables. The folder is made in
// `parent`; the server is launched in `cwd`, and runs as the system user with the number `uid`. `prepare(server)` is
// awaited before the first start. `port` is the one in `settings`, for a server that announces a proxy's address.
//
// With QUENRIFT_CLUSTER in the environment it is a cluster, unless the test needs a machine or a database of its own.
export async function startServer(options = {}) {
  const { settings = "", cwd, uid, prepare } = options;
  const isOwn = cwd || uid || prepare || /^(DbDriver|PublicHost|httpport)\b/m.test(settings);
  if (!process.env.QUENRIFT_CLUSTER || isOwn) return startOneServer(options);
  return (await import("./clustered_server.mjs")).startClusteredServer(options);
}

// A test's failure seldom tells why the server broke, and the folder is gone afterwards.
function explainEnd({ folder, output }) {
  const logs = join(folder, "logs");
  const panics = existsSync(logs) ? readdirSync(logs).filter((name) => name.startsWith("panic")) : [];
  const stacks = panics.map((name) => readFileSync(join(logs, name), "utf8"));
  console.error(["A server has ended with 1:", output.slice(-2000), ...stacks].join("\n"));
}

export async function startOneServer({
  settings = "",
  args = [],
  env = {},
  parent = tmpdir(),
  cwd,
  uid,
  prepare,
  port,
}) {
  const folder = await mkdtemp(join(parent, "quenrift-"));
  // By a process of its own: what this one starts while it writes a copy would hold it open for a moment, and a program
  // that somebody may still write to doesn't start ("text file busy").
  await run("cp", [program, join(folder, "quenrift")]);
  if (settings) {
    await mkdir(join(folder, "conf"));
    await writeFile(join(folder, "conf/app.conf"), settings + "\n");
  }
  if (uid) execFileSync("chown", ["-R", `${uid}:${uid}`, folder]);
  const server = { folder, url: "", password: "", output: "" };
  let child;

  // Also starts the server again in the same folder, after kill() or end().
  server.start = async () => {
    child = spawn(join(folder, "quenrift"), ["-p", "0", ...args], {
      cwd: cwd ?? folder,
      uid,
      gid: uid,
      env: { ...process.env, ...env },
      stdio: ["ignore", "pipe", "pipe"],
    });
    server.process = child;
    const exited = new Promise((resolve) => child.once("exit", (code, signal) => resolve(code ?? signal)));
    server.exited = exited;
    exited.then((code) => code === 1 && server.url && explainEnd(server));
    server.url = await new Promise((resolve, reject) => {
      let seen = "";
      let ready;
      const read = (piece) => {
        server.output += piece;
        if (ready) return;
        seen += piece;
        ready = seen.match(/^Quenrift is ready at (\S+)$/m);
        const switched = seen.match(/switching to port (\d+)/)?.[1];
        if (ready) resolve(port ? `http://localhost:${switched ?? port}` : ready[1]);
      };
      child.stdout.on("data", read);
      child.stderr.on("data", read);
      exited.then((code) => reject(new Error(`the server ended with ${code}:\n${seen}`)));
    });
    const file = await readFile(join(folder, "conf/app.conf"), "utf8");
    server.password = file.match(/^InitPassword = (.*)$/m)?.[1] ?? "";
  };
  // Ends the process as a person would; resolves to its exit code.
  server.end = async () => {
    child.kill("SIGTERM");
    return server.exited;
  };
  // Ends it as a power cut would.
  server.kill = async () => {
    child.kill("SIGKILL");
    return server.exited;
  };
  server.stop = async () => {
    await server.end();
    await rm(folder, { recursive: true, force: true });
  };

  try {
    await prepare?.(server);
    await server.start();
  } catch (error) {
    child?.kill("SIGKILL");
    await server.exited;
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
  return server;
}
