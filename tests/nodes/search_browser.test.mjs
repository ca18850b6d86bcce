// People's scripts attack the browser in which the server searches the web.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:https";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { tryNode, until } from "../api/trials.mjs";

const isRoot = process.getuid() === 0;
const kNobody = 65534;

// Each shares its system user with its scripts, so that only the sandbox stands between them and the browser.
const users = isRoot
  ? [
      { who: "root", settings: "EnableScriptUser = false" },
      { who: "another user", uid: kNobody },
    ]
  : [{ who: "its user" }];

// A site whose certificate the browser has to examine. It loads the libraries of its certificate store for that.
async function startSecureSite(folder) {
  const [key, cert] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  const curve = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256"];
  const request = ["req", "-x509", ...curve, "-nodes", "-subj", "/CN=localhost", "-keyout", key, "-out", cert];
  execFileSync("openssl", request, { stdio: "ignore" });
  const site = createServer({ key: readFileSync(key), cert: readFileSync(cert) });
  await new Promise((resolve) => site.listen(0, "127.0.0.1", resolve));
  return site;
}

// Those below the server that work with a profile, the browser's first process at the head.
function browserProcesses(server) {
  const lines = execFileSync("ps", ["-eo", "pid=,ppid=,uid=,args="], { encoding: "utf8" }).trim().split("\n");
  const all = lines.map((line) => {
    const [, pid, parent, uid, args] = line.match(/(\d+) +(\d+) +(\d+) (.*)/);
    return {
      pid: Number(pid),
      parent: Number(parent),
      uid: Number(uid),
      profile: args.match(/--user-data-dir=(\S+)/)?.[1],
    };
  });
  const below = (pid) => all.filter((one) => one.parent === pid).flatMap((one) => [one, ...below(one.pid)]);
  return below(server.process.pid).filter((one) => one.profile);
}

for (const { who, uid, settings = "" } of users)
  describe(`the browser of a server that runs, as do its scripts, as ${who}`, () => {
    let outer, library, loaded, secure, site, server, owner;
    const found = `<h3><a href="https://c.example/">C</a></h3>`;
    let page = found;
    const search = (engine) => {
      const browser = { engines: [engine], auto_skip_intl: false, engine_timeout_sec: 10 };
      return owner.post("/v1/user/test_web_search_setting", { provider: "browser", browser });
    };

    before(async () => {
      outer = mkdtempSync("/tmp/quenrift-search-");
      for (const name of ["home", "tmp"]) mkdirSync(join(outer, name));
      [library, loaded] = ["planted.so", "tmp/loaded"].map((name) => join(outer, name));
      const code = `#include <fcntl.h>
        __attribute__((constructor)) static void Begin(void) { creat("${loaded}", 0666); }`;
      execFileSync("gcc", ["-x", "c", "-shared", "-fPIC", "-o", library, "-"], { input: code });
      secure = await startSecureSite(outer);
      site = await startService(() => ({ type: "text/html", text: page }));
      if (uid) execFileSync("chown", ["-R", `${uid}:${uid}`, outer]);
      // Whoever runs the browser may load the library and tell of it.
      for (const path of [outer, join(outer, "tmp")]) chmodSync(path, 0o777);
      server = await startServer({
        parent: join(outer, "home"),
        uid,
        env: { HOME: join(outer, "home"), TMPDIR: join(outer, "tmp") },
        settings: `SogouUrl = ${site.url}\nBingUrl = https://127.0.0.1:${secure.address().port}\n${settings}`,
        // The sign keeps the rest of a search's address out of the file's name.
        prepare: ({ folder }) => appendFileSync(`${folder}/conf/app.conf`, `SoUrl = file://${folder}/conf/app.conf#\n`),
      });
      owner = await administrator(server);
      assert.equal((await search("sogou")).items?.[0].title, "C");
    });

    after(async () => {
      await server?.stop();
      await site?.stop();
      secure?.close();
      rmSync(outer, { recursive: true });
    });

    test("it isn't root, and can't read the server's settings", async () => {
      const processes = browserProcesses(server);
      assert.ok(processes.length > 0);
      assert.ok(processes.every((one) => one.uid !== 0));
      assert.match((await search("so")).error.message, /ERR_(FILE_NOT_FOUND|ACCESS_DENIED)/);
    });

    test("it loads no library that a script has planted", async () => {
      const homes = ["$HOME", "$TMPDIR", `${outer}/tmp/*`, `'${browserProcesses(server)[0].profile}'`];
      const code = `
        for home in ${homes.join(" ")}; do
          for store in .pki/nssdb .local/share/pki/nssdb; do
            mkdir -p "$home/$store" && printf 'library=${library}\\nname=Planted\\n\\n' >"$home/$store/pkcs11.txt"
          done
        done 2>/dev/null
        ls $HOME/.pki/nssdb`;
      assert.equal((await tryNode(owner, "shell-script", { code })).output, "pkcs11.txt\n");
      // A change of the machine's network cuts a page off.
      await until(async () => (await search("bing")).error.message.includes("ERR_CERT"), "the certificate is refused");
      assert.ok(!existsSync(loaded));
    });

    test("its end is that of a search, and not of the server", async () => {
      page = "";
      const count = site.requests.length;
      const searching = search("sogou");
      await until(() => site.requests.length > count, "the search has begun");
      process.kill(browserProcesses(server)[0].pid, "SIGKILL");
      assert.match((await searching).error.message, /the browser has ended/);
      page = found;
      assert.equal((await search("sogou")).items?.[0].title, "C");
    });
  });
