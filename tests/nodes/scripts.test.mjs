import assert from "node:assert/strict";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, person } from "../api/people.mjs";
import { tryNode, until } from "../api/trials.mjs";

let server;
let owner;

before(async () => {
  server = await startServer({ env: { MysqlPassword: "planted-secret" } });
  owner = await administrator(server);
});

after(async () => {
  await server?.stop();
});

const workflow = (template, parameters, engine = "standard") => ({
  name: "Scripts",
  desc: "",
  engine,
  enabled: true,
  apps: [
    {
      instId: "api",
      name: "Receive",
      template: "sync-api",
      positions: [0, 0],
      connections: ["work"],
      parameters: {
        method: "POST",
        module: "scripts",
        function: `f${Math.random()}`.replace(".", ""),
        login_verification: "None",
      },
    },
    { instId: "work", name: "Work", template, positions: [0, 0], connections: ["tell"], parameters },
    {
      instId: "tell",
      name: "Answer",
      template: "workflow-output",
      positions: [0, 0],
      connections: [],
      parameters: { workflow_output: "{{work.output.0}}" },
    },
  ],
});

async function publish(...args) {
  const { id, triggerUrl, error } = await owner.post("/v1/workflow/create", workflow(...args));
  assert.equal(error, undefined);
  return { id, path: new URL(triggerUrl).pathname };
}

// The processes whose command line holds this word.
const running = (word, fits = () => true) =>
  readdirSync("/proc").filter((name) => {
    try {
      return /^\d+$/.test(name) && readFileSync(`/proc/${name}/cmdline`, "utf8").includes(word) && fits(name);
    } catch {
      return false;
    }
  });

const scriptFiles = () => readdirSync(server.folder, { recursive: true }).filter((name) => name.includes("#"));

test("a stored snippet runs in a workflow, and stays as long as one needs it", async () => {
  const { id } = await owner.post("/v1/snippet/edit", {
    filename: "double.py",
    language: "python3",
    code: "import sys\nprint(int(sys.argv[1]) * 2)",
  });
  const { filepath } = await owner.get(`/v1/snippet/get/${id}`);
  const made = await publish("python-script", {
    code: "",
    snippet: filepath,
    snippet_operation: "reference",
    type: "cmd",
    params: ["{{api.output.0.Body.number}}"],
    timeout: 20,
  });
  const call = () => person(server).send("POST", made.path, { number: 21 });
  assert.match((await call()).body, /42/);

  const { list } = await owner.post("/v1/snippet/related_workflows", { id });
  assert.deepEqual(list, [{ id: made.id, name: "Scripts", url: `${server.url}/#/workflow/${made.id}` }]);
  const refused = await owner.post("/v1/snippet/delete", { ids: [id] });
  assert.equal(refused.error.message, `workflowIds [${made.id}] is using snippet:[${id}] double.py`);

  const edit = (filename, code) => owner.post("/v1/snippet/edit", { id, filename, language: "python3", code });
  const { message, text } = refused.error;
  assert.deepEqual((await edit("other.py", "")).error, { code: "internalError", message, text });
  for (const name of ["", ".", "a b"]) assert.equal((await edit(name, "")).error.code, "requestError.illegalParams");
  await edit("double.py", "print('changed')");
  assert.match((await call()).body, /changed/);

  await owner.post("/v1/workflow/delete", { ids: [made.id] });
  assert.deepEqual(await owner.post("/v1/snippet/delete", { ids: [id] }), {});
  assert.ok(!existsSync(filepath));
  assert.equal((await owner.post("/v1/snippet/list", {})).total, 0);
});

test("code in a node finds the libraries in the project's folder", async () => {
  const space = join(server.folder, "space", (await owner.post("/v1/user/info")).defaultProjectUuid);
  mkdirSync(join(space, "node_modules/prices"), { recursive: true });
  writeFileSync(join(space, "node_modules/prices/index.js"), "module.exports = 'of a package';");
  writeFileSync(join(space, "rates.js"), "module.exports = 'of a file';");
  writeFileSync(join(space, "rates.py"), "text = 'of the project'");
  // It mustn't take the place of Python's own.
  writeFileSync(join(space, "email.py"), "raise Exception('not this one')");
  const python = "import email.message, rates, sys; print(rates.text, *sys.argv[1:], end='')";
  for (const [kind, parameters, expected] of [
    ["javascript-script", { code: "process.stdout.write(require('prices'))" }, "of a package"],
    ["javascript-script", { code: "process.stdout.write(require('rates'))", params: ["x"] }, "of a file"],
    ["javascript-script", { code: "import('prices').then((it) => process.stdout.write(it.default))" }, "of a package"],
    ["python-script", { code: python }, "of the project"],
    ["python-script", { code: python, params: ["x"] }, "of the project x"],
  ]) {
    const { output, error } = await tryNode(owner, kind, { type: "cmd", ...parameters });
    assert.equal(error || output, expected, kind);
  }
});

test("stored and dropped snippets run, also from a copy of the server's folder", async (t) => {
  const first = await startServer();
  t.after(first.stop);
  const author = await administrator(first);
  const dropped = join(first.folder, "snippet", (await author.post("/v1/user/info")).defaultProjectUuid);
  mkdirSync(dropped, { recursive: true });
  writeFileSync(join(dropped, "dropped.sh"), "printf dropped");
  const code = 'cat "$(dirname "$0")/beside.sh"';
  await author.post("/v1/snippet/edit", { filename: "stored.sh", language: "shell", code });
  const beside = { filename: "beside.sh", language: "shell" };
  const { id } = await author.post("/v1/snippet/edit", { ...beside, code: "original" });

  const outputs = async (somebody) => {
    const list = async () => (await somebody.post("/v1/snippet/list", {})).list;
    await until(async () => (await list()).length === 3, "the dropped file isn't taken in");
    assert.deepEqual([...new Set((await list()).map(({ language }) => language))], ["shell"]);
    const results = [];
    for (const { filepath } of (await list()).filter((snippet) => snippet.id !== id)) {
      const run = await tryNode(somebody, "shell-script", { snippet_operation: "reference", snippet: filepath });
      results.push(run.error || run.output);
    }
    return results;
  };
  await first.end();
  await first.start();
  assert.deepEqual(await outputs(author), ["dropped", "original"]);

  await first.end();
  const copy = await startServer({ prepare: ({ folder }) => cpSync(first.folder, folder, { recursive: true }) });
  t.after(copy.stop);
  const successor = await administrator(copy);
  await successor.post("/v1/snippet/edit", { id, ...beside, code: "copy" });
  assert.deepEqual(await outputs(successor), ["dropped", "copy"]);
});

test("several snippets run in one node, in order or at once", async () => {
  const files = {
    // Each waits for what the other one writes.
    "ping.sh": 'echo ping > ping; until [ -e pong ]; do sleep 0.02; done; echo "{\\"given\\": \\"$1\\"}"',
    "pong.sh": "echo pong > pong; until [ -e ping ]; do sleep 0.02; done; cat ping",
    "fails.sh": "rm -f ping pong; echo begun; echo broken >&2; exit 1",
  };
  const paths = {};
  for (const [filename, code] of Object.entries(files)) {
    const { id } = await owner.post("/v1/snippet/edit", { filename, language: "shell", code });
    paths[filename] = (await owner.get(`/v1/snippet/get/${id}`)).filepath;
  }
  const run = (names, more) =>
    tryNode(owner, "multi-script-task", {
      ...{ language: "shell", type: "cmd", params: ["it"], timeout: 20, run_mode: "sequence" },
      ...{ snippet_list: names.map((name) => paths[name] ?? name), ...more },
    });
  const key = (name) => paths[name].replace(server.folder, ".");

  const together = await run(["ping.sh", "pong.sh"], { run_mode: "parallel" });
  assert.equal(together.error, "");
  assert.deepEqual(Object.keys(together.output), [key("ping.sh"), key("pong.sh")]);
  const { output, startAt, endAt, cost, error } = together.output[key("ping.sh")];
  assert.deepEqual([output, error], [{ given: "it" }, ""]);
  assert.equal(new Date(endAt) - new Date(startAt), cost);

  // One at a time: the second waits for the third in vain.
  const ordered = await run(["fails.sh", "ping.sh", "pong.sh", "/etc/passwd"], {
    run_mode: "parallel",
    concurrency: 1,
    timeout: 1,
  });
  assert.equal(ordered.error, `error file:${key("fails.sh")}、${key("ping.sh")}、/etc/passwd`);
  const errors = Object.values(ordered.output).map((result) => result.error);
  assert.deepEqual(errors.slice(0, 3), ["broken\n", "execute command timeout", ""]);
  assert.match(errors[3], /the project has no snippet passwd/);
  const failed = ordered.output[key("fails.sh")];
  assert.deepEqual([failed.output, failed.printed], [null, "begun\n"]);
  assert.deepEqual(ordered.reason.setting, "snippet_list");

  assert.deepEqual((await run([])).output, {});
  assert.equal((await run(["pong.sh"], { language: "Python3.9" })).error, `error file:${paths["pong.sh"]}`);

  const made = await publish("multi-script-task", { snippet_list: [paths["ping.sh"]], type: "cmd", language: "shell" });
  const { list } = await owner.post("/v1/snippet/list", {});
  const remove = () => owner.post("/v1/snippet/delete", { ids: list.map(({ id }) => id) });
  assert.match((await remove()).error.message, /is using snippet:.* ping\.sh/);
  await owner.post("/v1/workflow/delete", { ids: [made.id] });
  assert.deepEqual(await remove(), {});
});

test("a trial shows what the code prints, and why it fails", async () => {
  const run = (language, code, params = []) => owner.post("/v1/snippet/debug", { language, code, params });
  const moment = String.raw`^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(\.\d{1,3})? [+-]\d{4} \w+\] `;
  const good = await run("python3", 'import json, sys\nprint(json.dumps({"b": [1, "x"], "a": sys.argv[1]}))', ["y"]);
  assert.match(good.output, new RegExp(`${moment}map\\[a:y b:\\[1 x\\]\\]$`));
  assert.deepEqual([good.value, good.error], [{ a: "y", b: [1, "x"] }, ""]);
  const bad = await run("shell", "echo broken >&2; exit 2");
  assert.match(bad.output, new RegExp(`${moment}<nil>$`));
  assert.match(bad.error, new RegExp(`${moment}broken\n$`));
  assert.equal((await run("shell", "echo TS2304; exit 2")).value, "TS2304\n");
  assert.equal((await run("javascript", "console.log(1)")).interpreter, "javascript");
  assert.match((await run("python", "")).error, /not support language/);
  assert.doesNotMatch((await run("shell", "env")).output, /planted-secret/);
  assert.match((await run("shell", `echo '["", 1]'`)).output, /\] \[ 1\]$/);
});

test("Go is compiled, and leaves nothing behind", async () => {
  const run = (body) => {
    const code = `package main\nimport ("fmt"; "os")\nfunc main() { ${body} }`;
    return tryNode(owner, "script-task", { language: "go", type: "cmd", timeout: 60, code }, { name: "O'Hara" });
  };
  const { output } = await run(`fmt.Printf("[%q, %q]", "{{start.output.0.name}}", os.Args[0])`);
  assert.equal(output[0], "O'Hara");
  assert.ok(output[1].startsWith(server.folder), "it is built where the server tidies up");
  assert.match((await run("fmt.Print(os.Args, nothing)")).error, /undefined: nothing/);
  assert.deepEqual(scriptFiles(), []);
});

test("wrong settings are told", async () => {
  const lua = { code: "function main_handler() end", timeout: 5 };
  for (const [template, settings, told] of [
    ["python-script", { type: "args" }, "invalid param type, only cmd/file is required"],
    ["script-task", { ...lua, language: "lua_vm" }, "invalid param type, only cmd/file is required"],
    ["script-task", { language: "cobol", type: "cmd" }, "invalid language"],
    ["php-script", { type: "cmd", timeout: 0.5 }, "timeout should be > 0"],
    ["shell-script", { code: "true", timeout: 0.5 }, "execute command timeout"],
    ["lua-function", { ...lua, timeout: 28801 }, "timeout should be > 0 && < 8 hours"],
    ["lua-function", { timeout: 5 }, "code should be set"],
    ["lua-function", { timeout: "{{start.output.0.gone}}" }, "code should be set"],
  ]) {
    const { error } = await tryNode(owner, template, settings);
    assert.ok(error.endsWith(told), `${template}: ${error}`);
  }
});

test("a parameter that is too long is told as such", async () => {
  const long = "x".repeat(200_000);
  const given = { code: "true", params: ["{{start.output.0.long}}"] };
  for (const template of ["python-script", "shell-script"]) {
    const { reason } = await tryNode(owner, template, { type: "cmd", ...given }, { long });
    assert.deepEqual([reason.code, reason.setting], ["long_parameter", "params"], template);
  }
});

test("who may only read neither changes snippets nor runs code", async () => {
  const reader = await colleague(server, owner, "rita");
  const project = (await owner.post("/v1/user/info")).defaultProjectUuid;
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: project });
  await reader.get(new URL(url).pathname);
  reader.headers = { Project: project };
  assert.equal((await reader.post("/v1/snippet/list", {})).total, 0);
  for (const [path, body] of [
    ["edit", { filename: "a.py", language: "python3", code: "" }],
    ["delete", { ids: [1] }],
    ["debug", { language: "shell", code: "id" }],
  ])
    assert.equal((await reader.post(`/v1/snippet/${path}`, body)).error.code, "permissionDenied");
});

test("scripts end with their run, with the server, and with its sudden death", async () => {
  const word = `mark-${process.pid}`;
  const sleeper = `sh -c 'sleep 1000; : ${word}' &`;
  // The last one has lost its parents, too.
  const hidden = `setsid env -i sh -c "${sleeper}"`;
  const code = `trap '' TERM\nsetsid ${sleeper}\nenv -i ${sleeper}\n${hidden}\nwait`;
  const endless = { code, timeout: 1000 };
  const start = async () => {
    const { uid } = await owner.post("/v1/workflow/test", workflow("shell-script", endless));
    await until(() => running(word).length >= 3, "the script has begun");
    return uid;
  };
  const gone = () => until(() => running(word).length === 0, "the script has ended");

  const uid = await start();
  await owner.post("/v1/execution/stop", { uid });
  await gone();

  await start();
  assert.equal(await server.end(), 0);
  await gone();

  await server.start();
  await owner.signIn("quenrift", server.password);
  await start();
  await server.kill();
  await gone();

  // With its reaper dead too, the next server ends them, and removes their files.
  await server.start();
  await owner.signIn("quenrift", server.password);
  await start();
  const isOurs = (id) => readFileSync(`/proc/${id}/status`, "utf8").includes(`PPid:\t${server.process.pid}\n`);
  process.kill(Number(running("--reaper", isOurs)[0]), "SIGKILL");
  await server.kill();
  await server.start();
  await gone();
  assert.deepEqual(scriptFiles(), []);
});
