import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { startSshServer } from "../support/ssh_server.mjs";
import { administrator } from "../api/people.mjs";
import { stopNode, tryNode } from "../api/trials.mjs";

const password = "p;w 'ö$x";
let server;
let owner;
let peer;
before(async () => {
  [server, peer] = await Promise.all([startServer(), startSshServer({ password })]);
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  await peer?.stop();
});

// A user of the server at `account`. In their scripts <name> is the expression that reads `data.name`.
async function user(account) {
  const cred = await owner.post("/v1/credential/create", { name: "ssh", template: "ssh", parameters: account });
  const settings = (script) => ({ cred, script: script.replace(/<(\w+)>/g, "{{start.output.0.$1}}") });
  return {
    run: (script, data) => tryNode(owner, "ssh-client", settings(script), data),
    stop: (isAtWork, script) => stopNode(owner, isAtWork, "ssh-client", settings(script)),
  };
}

const knownHosts = () => join(server.folder, "ssh_known_hosts");
const isRunning = (command) => {
  try {
    return Boolean(execFileSync("pgrep", ["-xf", command]).length);
  } catch {
    return false;
  }
};

test("a script runs on another machine", async () => {
  const ada = await user(peer.account);
  // Four at once meet the server for the first time, and record one key.
  const first = await Promise.all([1, 2, 3, 4].map((number) => ada.run("echo <number>", { number })));
  assert.deepEqual(
    first.map(({ output, error }) => output ?? error),
    ["1\n", "2\n", "3\n", "4\n"],
  );
  assert.equal(readFileSync(knownHosts(), "utf8").trim().split("\n").length, 1);
  assert.equal(statSync(knownHosts()).mode & 0o777, 0o600);

  const word = "$(id) `id` ' \" ; id\nü";
  assert.deepEqual(await ada.run("printf '%s' '<word>'; printf '%s' \"<word>\"; echo x >&2", { word }), {
    output: word + word,
    error: "",
  });
  const { output, error } = await ada.run("echo out; echo oops >&2; exit 3");
  assert.deepEqual([output, error], ["out\n", "exit status 3:oops\n"]);
  assert.equal((await ada.run("seq 100000")).output.length, 588_895);
  // Programs that read their input don't take the rest of the script away.
  assert.equal(
    (await ada.run("read line; cat; sh; # the end\necho after <word>", { word: "tea" })).output,
    "after tea\n",
  );
  assert.ok((await ada.run("seq 100000 >&2; exit 1")).error.length < 20_000);
  assert.match((await ada.run("cat /dev/zero")).error, /more than 64 MiB/);
});

test("a text keeps its letters in any encoding, and a file isn't taken for one", async () => {
  const ada = await user(peer.account);
  const here = { run: (script) => tryNode(owner, "ssh-client", { is_local: true, script }) };
  for (const { run } of [ada, here]) {
    assert.equal((await run("printf 'Gr\\366\\337e: 5 \\033[1mkg\\033[0m\\n'")).output, "Größe: 5 \x1b[1mkg\x1b[0m\n");
    const { output, reason, error } = await run("printf 'PK\\003\\004\\000\\000\\377\\376'");
    assert.deepEqual([output, reason.code], [null, "printed_file"]);
    assert.match(error, /base64/);
  }
});

test("neither a stopped script nor what one leaves behind holds up the run", async () => {
  const ada = await user(peer.account);
  const begin = Date.now();
  assert.equal((await ada.run("sleep 31.4 & echo done")).output, "done\n");
  assert.ok(Date.now() - begin < 10_000);
  await ada.stop(() => isRunning("sleep 31.5"), "sleep 31.5");
});

test("nobody gets in who shouldn't, and no other machine takes a server's place", async () => {
  const wrong = await (await user({ ...peer.account, password: "wrong" })).run("echo in");
  assert.equal(wrong.reason?.code, "ssh_login", wrong.error);
  const ada = await user(peer.account);
  assert.equal((await ada.run("echo in")).output, "in\n");
  const withKey = { ...peer.account, private_key: peer.userKey };
  assert.deepEqual(await (await user(withKey)).run("echo in"), { output: "in\n", error: "" });
  const closed = await (await user({ ...withKey, password: "wrong" })).run("echo in");
  assert.equal(closed.reason.code, "ssh_key");
  await peer.stop();
  peer = await startSshServer({ password, port: peer.account.port });
  const changed = await ada.run("echo in");
  assert.match(changed.error, /another host key than before/);
  assert.equal(changed.reason.code, "ssh_host_key");
});

test("a silent machine is given up", async () => {
  const silent = createServer(() => {}).listen(0, "127.0.0.1");
  await new Promise((resolve) => silent.once("listening", resolve));
  const ada = await user({ ...peer.account, port: silent.address().port });
  const { error, reason } = await ada.run("echo in");
  silent.close();
  assert.match(error, /hasn't answered within 15 seconds/);
  assert.equal(reason.code, "no_connection");
  const nowhere = await (await user({ ...peer.account, host: "my server" })).run("echo in");
  assert.equal(nowhere.error, '"my server" is no machine\'s name or address');
});

test("a script can run on the server itself", async () => {
  const here = (script, more) => tryNode(owner, "ssh-client", { is_local: true, script, ...more });
  assert.deepEqual(await here("echo a\r\necho b\r\necho c >&2"), { output: "a\nb\n", error: "" });
  const failed = await here("echo out; echo oops >&2; exit 3");
  assert.deepEqual([failed.output, failed.error], ["out\n", "exit status 3"]);
  assert.match((await here("cat ../../conf/app.conf")).reason.detail, /app\.conf/);
  assert.match((await here("")).error, /script is required/);
  assert.match((await here("true", { is_local: false })).error, /cred is required/);
});
