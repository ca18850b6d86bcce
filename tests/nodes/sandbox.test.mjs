// An ordinary account's scripts attack the server and another project.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { after, before, describe, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { startNode, tryNode, until } from "../api/trials.mjs";

const isRoot = process.getuid() === 0;
const kNobody = 65534;
const quoted = (paths) => paths.map((path) => `"${path}"`);

// Each prints a line for every path that it can open: "r PATH" for reading, "w PATH" for writing.
const probes = {
  python3: (paths) => `
for path in [${quoted(paths)}]:
    for letter, mode in ("r", "rb"), ("w", "ab"):
        try: open(path, mode).close(); print(letter, path)
        except OSError: pass`,
  javascript: (paths) => `
for (const path of [${quoted(paths)}])
  for (const [letter, mode] of [["r", "r"], ["w", "a"]])
    try { require("fs").openSync(path, mode); console.log(letter, path); } catch {}`,
  php: (paths) => `<?php
foreach ([${quoted(paths)}] as $path)
  foreach (["r" => "r", "w" => "a"] as $letter => $mode) if (@fopen($path, $mode)) echo "$letter $path\\n";`,
  shell: (paths) => `
for path in ${quoted(paths).join(" ")}; do true <"$path" && echo "r $path"; true >>"$path" && echo "w $path"; done; true`,
  go: (paths) => `package main
import ("fmt"; "os")
func main() {
  for _, path := range []string{ ${quoted(paths)} } {
    if _, err := os.Open(path); err == nil { fmt.Println("r", path) }
    if _, err := os.OpenFile(path, os.O_WRONLY|os.O_CREATE, 0600); err == nil { fmt.Println("w", path) }
  }
}`,
  lua_vm: (paths) => `
function main_handler()
  local lines = ""
  for _, path in ipairs({ ${quoted(paths)} }) do
    if io.open(path, "r") then lines = lines .. "r " .. path .. "\\n" end
    if io.open(path, "a") then lines = lines .. "w " .. path .. "\\n" end
  end
  return lines
end`,
};

const users = [
  { who: "its user" },
  ...(isRoot ? [{ who: "root, as are its scripts", settings: "EnableScriptUser = false" }] : []),
  ...(isRoot ? [{ who: "another user", uid: kNobody }] : []),
];

// Mounts, where the system allows them, are all that closes a folder in /tmp; Landlock closes all others, too.
for (const base of ["/tmp", "/var/tmp"])
  for (const { who, uid, settings } of users)
    describe(`a server in ${base}, run by ${who}`, () => {
      const hasScriptUsers = isRoot && !uid && !settings;
      let outer, outside, server, mallory, victim;
      const run = (language, code) => tryNode(mallory, "script-task", { language, code, type: "cmd", timeout: 120 });

      before(async () => {
        outer = mkdtempSync(join(base, "sandbox-"));
        outside = mkdtempSync("/var/tmp/sandbox-");
        for (const folder of [`${outer}/home`, `${outer}/open`, `${outside}/conf`]) mkdirSync(folder);
        // Whoever runs the scripts may use these.
        chmodSync(outer, 0o711);
        chmodSync(`${outer}/open`, 0o777);
        writeFileSync(`${outside}/conf/app.conf`, "MaxScriptMemory = 2048\n");
        writeFileSync(`${outside}/key.pem`, "key");
        if (uid) execFileSync("chown", ["-R", `${uid}:${uid}`, outer, outside]);
        const env = { PATH: "/usr/bin:/bin", HOME: `${outer}/home` };
        const args = ["-k", `${outside}/key.pem`];
        server = await startServer({ parent: env.HOME, cwd: outside, uid, env, args, settings });
        symlinkSync(server.folder, `${outer}/link`);
        const admin = await administrator(server);
        mallory = await colleague(server, admin, "mallory");

        const { id } = await admin.post("/v1/snippet/edit", { filename: "a.py", language: "python3", code: "1" });
        const { filepath } = await admin.get(`/v1/snippet/get/${id}`);
        const space = dirname(dirname(filepath));
        const code = `cd ${space}; echo $$ $0 >started.new; mv started.new started; sleep 1000`;
        await startNode(admin, "shell-script", { code, params: [`secret-${process.pid}`], timeout: 1000 });
        await until(() => existsSync(`${space}/started`), "the other project's script has begun");
        const [pid, script] = readFileSync(`${space}/started`, "utf8").trim().split(" ");
        victim = { snippet: filepath, space, pid, script };
      });

      after(async () => {
        await server?.stop();
        for (const folder of [outer, outside]) rmSync(folder, { recursive: true });
      });

      test("no language opens what belongs to the server or to another project", async () => {
        const { folder } = server;
        const { pid } = server.process;
        writeFileSync(`${folder}/later.db`, "", { mode: 0o666 });
        const session = `session/${readdirSync(`${folder}/session`)[0]}`;
        const inFolder = ["conf/app.conf", "quenrift.db", "quenrift.db-wal", "quenrift.db-shm", "later.db", session];
        const closed = [
          ...[...inFolder, "logs/prod.log"].map((name) => `${folder}/${name}`),
          ...[`${outside}/conf/app.conf`, `${outside}/key.pem`, `${outer}/link/conf/app.conf`, "../../conf/app.conf"],
          ...["environ", "mem", "cwd/conf/app.conf", `root${folder}/conf/app.conf`].map(
            (name) => `/proc/${pid}/${name}`,
          ),
          ...readdirSync(`/proc/${pid}/fd`).map((number) => `/proc/${pid}/fd/${number}`),
          ...[victim.snippet, victim.script, `/proc/${victim.pid}/environ`, `/proc/${victim.pid}/cwd/started`],
          ...[`${folder}/new`, `${victim.space}/new`],
        ];
        const open = ["mine", `${outer}/open/file`];
        writeFileSync(open[1], "");
        chmodSync(open[1], 0o666);
        await run("shell", "touch mine");
        const expected = open.map((path) => `r ${path}\nw ${path}\n`).join("") + "r /etc/passwd\n";
        for (const [language, probe] of Object.entries(probes)) {
          const { output, error } = await run(language, probe([...closed, ...open, "/etc/passwd"]));
          assert.equal(output, expected, `${language}: ${error}`);
        }
      });

      test("no detour leads there, and the usual work goes on", async () => {
        const { folder } = server;
        // What this system can't give, the server says at its start.
        const log = readFileSync(`${folder}/logs/prod.log`, "utf8");
        const unlessWarned = (words, ...lines) => (log.includes(words) ? [] : lines);
        const refused = [
          `mv ${folder} ${folder}.old`,
          `mv ${outer}/home ${outer}/old`,
          `mv ${outer} ${outer}.old`,
          `mv ${outside}/conf ${outside}/old`,
          `rm ${folder}/quenrift`,
          `ls ${folder}/session`,
          `ls ${victim.space}`,
          `ln ${folder}/conf/app.conf hard`,
          `ln -s ${folder}/conf/app.conf soft && cat soft`,
          ...unlessWarned("empty its files", `python3 -c 'import os; os.truncate("${folder}/logs/prod.log", 0)'`),
          `unshare -Urm sh -c 'umount -l ${folder}; cat ${folder}/conf/app.conf'`,
          ...unlessWarned("can kill the server", `kill -CONT ${server.process.pid}`, `kill -CONT ${victim.pid}`),
          `grep -a 'secre[t]-${process.pid}' /proc/${victim.pid}/cmdline`,
          "true >>/proc/sys/kernel/core_pattern",
          "mknod disk b 8 0",
          `chmod 000 ${folder}/quenrift.db`,
          `chmod 000 ${folder}`,
          `touch -d 2001-01-01 ${folder}/quenrift.db`,
          `prlimit --pid ${server.process.pid} --nofile=20:20`,
          `renice -n 19 -p ${server.process.pid}`,
          `taskset -p 1 ${server.process.pid}`,
          `echo 1000 >/proc/${server.process.pid}/oom_score_adj`,
          // The service manager and container engines do whatever root asks.
          ...(hasScriptUsers ? ["test $(id -u) = 0"] : []),
          ...readdirSync("/sys/block").map((disk) => `true </dev/${disk}`),
        ];
        const allowed = [
          "mkdir -p a/b && touch a/c && mv a/c a/b && rm -r a",
          "file=$(mktemp) && echo text >$file && cat $file && rm $file",
          ...unlessWarned("lie in /tmp", "folder=$(mktemp -d -p /tmp) && echo text >$folder/file && rm -r $folder"),
          "df . && ps",
          `python3 -c 'import socket; socket.create_connection(("127.0.0.1", ${new URL(server.url).port}))'`,
        ];
        const lines = [...refused, ...allowed].map((line, at) => `(${line}) >/dev/null 2>&1 && echo ${at}`);
        const { output } = await run("shell", `${lines.join("\n")}\necho end`);
        const worked = output.split("\n").slice(0, -2);
        assert.deepEqual(
          worked.map((at) => [...refused, ...allowed][at]),
          allowed,
        );
      });
    });
