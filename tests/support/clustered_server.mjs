// Three processes behind a proxy that sends each request to another one, in the place of one server: what tests say of
// that holds here, too. Where it can't, a test asks `server.isCluster` and says why.
import { execFileSync } from "node:child_process";
import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { startCluster } from "./cluster.mjs";
import { startProxy } from "./proxy.mjs";

export async function startClusteredServer({ settings = "", args, env }) {
  const proxy = await startProxy();
  const lines = settings.split("\n").filter(Boolean);
  const keys = Object.fromEntries(lines.map((line) => line.match(/^(\w+)\s*=\s*(.*)$/).slice(1)));
  const options = { roles: ["both", "both", "both"], relays: false, leaseSeconds: 5, args, env };
  const cluster = await startCluster({ ...options, settings: { ...proxy.settings, ...keys } }).catch((error) => {
    proxy.stop();
    throw error;
  });
  const { processes } = cluster;
  proxy.servers = processes;
  for (const own of ["conf", "skills"]) await symlink(join(processes[0].folder, own), join(cluster.folder, own));
  const all = (work) => Promise.all(processes.map(work));

  return {
    isCluster: true,
    processes,
    url: proxy.url,
    folder: cluster.folder, // with everybody's "space", and "conf" and "skills" of the first
    password: processes[0].password,
    get output() {
      return processes.map(({ output }) => output).join("\n");
    },
    // In the form in which sqlite3 prints rows, also with ".dump".
    query: (sql) => {
      const mode = "set sql_mode='ANSI_QUOTES,PIPES_AS_CONCAT,NO_BACKSLASH_ESCAPES'";
      const place = ["--no-defaults", "-uroot", "-S", join(cluster.folder, "mariadb.socket"), "quenrift"];
      if (sql === ".dump")
        return execFileSync("mariadb-dump", [...place, "--skip-extended-insert"], {
          encoding: "utf8",
          maxBuffer: 2 ** 30,
        });
      const client = ["mariadb", [...place, "--init-command", mode, "-N", "-B", "-r", "-e", sql]];
      return execFileSync(...client, { encoding: "utf8" })
        .replaceAll("\t", "|")
        .trim();
    },
    start: () => all((server) => server.start()),
    kill: () => all((server) => server.kill()),
    end: async () => (await all((server) => server.end()))[0],
    stop: async () => {
      proxy.servers = [];
      proxy.stop();
      await cluster.stop();
    },
  };
}
