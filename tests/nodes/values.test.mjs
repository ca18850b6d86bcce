// What becomes of a caller's values in the settings of a node.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { stopNode, tryNode, until } from "../api/trials.mjs";

const V = "{{start.output.0.v}}";
let server;
let owner;
let site;

const echo = createServer(async (request, response) => {
  const body = Buffer.concat(await request.toArray()).toString();
  response.statusCode = request.url.startsWith("/gone") ? 404 : 200;
  response.end(JSON.stringify({ url: request.url, headers: request.headers, body }));
});

before(async () => {
  await new Promise((resolve) => echo.listen(0, "127.0.0.1", resolve));
  site = `http://127.0.0.1:${echo.address().port}`;
  server = await startServer({ env: { EnableDebugLog: "true" } });
  owner = await administrator(server);
});

after(async () => {
  await server?.stop();
  echo.close().closeAllConnections();
});

const run = (template, parameters, v) => tryNode(owner, template, parameters, { v });
const logged = (text) => until(() => server.output.includes(text), `the log lacks ${text}`);

test("no value becomes code in a condition", async () => {
  const hostile = `") or true or ("' or true or ']] \\\n--ä`;
  for (const [expr, v, holds] of [
    [`${V} == 4711`, "true or 1", false],
    [`${V} == 4711`, "(function() while true do end end)()", false],
    [`${V} == 4711`, "4710+1", false],
    [`${V} == 4711`, hostile, false],
    [`${V} == 4711`, 4711, true],
    [`${V} == 4711`, "4711\n", true],
    [`1-${V} == 3.5`, -2.5, true],
    [`${V} == nil`, "", true],
    [`${V} == "nil"`, "nil", true],
    [`${V}:upper() == "YES"`, "yes", true],
    [`${V} == "${V}" and '${V}' == "${V}" and #${V} == ${Buffer.byteLength(hostile)}`, hostile, true],
    [V, false, false],
    [V, true, true],
    [V, null, false],
    [V, "error('ran')", true],
  ])
    assert.deepEqual(await run("condition", { expr }, v), { output: holds, error: "" }, `${expr} with ${v}`);
  const long = await run("condition", { expr: `[[${V}]] == "a"` }, "]] or [[");
  assert.match(long.error, /would end the quotes/);
});

test("a secret that is gone lets nobody in, and a switch that isn't there is off", async () => {
  const set = (key, value) => owner.post("/v1/env_variable/create", { key, type: "string", value });
  await set("SECRET", "s");
  await set("EMPTY", "");
  const compare = (value1, operation, value2, type = "String") => ({ type, value1, operation, value2 });
  const query = "{{start.output.0.v}}";
  for (const [v, expected, conditions, relation = "and"] of [
    ["secret=s", true, [compare(query, "equal", "secret={{var.env.SECRET}}")]],
    ["secret=", false, [compare(query, "equal", "secret={{var.env.SECRET}}")]],
    ["secret=", "GONE", [compare(query, "equal", "secret={{var.env.GONE}}")]],
    ["secret=", "EMPTY", [compare(query, "contain", "{{var.env.EMPTY}}")]],
    ["", "GONE", [compare("{{var.env.GONE}}", "equal", query)]],
    ["", "GONE", [compare("{{var.env.SECRET}}{{var.env.GONE}}", "equal", "s")]],
    ["", false, [compare("{{var.env.GONE}}", "equal", "on")]],
    ["", true, [compare("{{var.env.EMPTY}}", "not_equal", "on")]],
    ["", true, [compare("{{var.env.GONE}}", "false", "", "Boolean")]],
    // What is decided already needs no variable.
    ["", true, [compare(query, "equal", ""), compare(query, "equal", "{{var.env.GONE}}")], "or"],
    ["x", "GONE", [compare(query, "equal", ""), compare(query, "equal", "{{var.env.GONE}}")], "or"],
  ]) {
    const { output, reason } = await run("IF", { relation, condition_list: conditions }, v);
    assert.equal(reason?.values.name ?? output, expected, JSON.stringify([v, conditions]));
  }
  for (const [v, expected, expr] of [
    ["secret=s", true, `${V} == "secret={{var.env.SECRET}}"`],
    ["secret=", "GONE", `${V} == "secret={{var.env.GONE}}"`],
    ["", "GONE", `${V} == {{var.env.GONE}}`],
    ["", "GONE", `{{var.env.GONE}} == ${V}`],
    ["5", true, `{{var.env.GONE}} ~= "on" and ${V} == 5`],
    ["5", true, `${V} == 5 and not {{var.env.GONE}}`],
    ["5", false, `('{{var.env.EMPTY}}' == 'on')`],
  ]) {
    const { output, reason } = await run("condition", { expr }, v);
    assert.equal(reason?.values?.name ?? output, expected, expr);
  }
  const loop = { relation: "and", condition_list: [compare(query, "equal", "{{var.env.GONE}}")] };
  assert.equal((await run("break", loop, "")).output, true);
});

test("a condition ends when its run is stopped", () =>
  stopNode(owner, () => pause(300, true), "condition", { expr: "(function() while true do end end)()" }));

test("a request carries values as they are, and no value steers it", async () => {
  const word = `O'Brien "\\" ä`;
  const send = (settings, v) => run("api-request", { method: "POST", url: site, ...settings }, v);
  for (const [settings, v, read, wanted] of [
    [{ url: `${site}/e?q=${V}&k=1` }, "a&admin=1#x+%41", (got) => got.url, "/e?k=1&q=a%26admin%3D1%23x%2B%2541"],
    [{ url: `${site}/e/${V}/f` }, "a/%2e%2e/b?c#ä", (got) => got.url, "/e/a/%252e%252e/b%3Fc%23%C3%A4/f"],
    [{ url: `${site}/e?${V}` }, "a=1&b=#2", (got) => got.url, "/e?a=1&b=%232"],
    [{ url: `${V}/f` }, `${site}/e`, (got) => got.url, "/e/f"],
    [{ body: `a=${V}` }, `${word}\n`, (got) => got.body, `a=${word}\n`],
    [{ body: `{"a": "<${V}>"}` }, word, (got) => JSON.parse(got.body).a, `<${word}>`],
    [{ headers: `{"A": "<${V}>"}` }, `O'B"\\`, (got) => got.headers.a, `<O'B"\\>`],
    [{ cookie: `a=${V}` }, "O'Brien", (got) => got.headers.cookie, "a=O'Brien"],
  ]) {
    const { output, error } = await send(settings, v);
    assert.equal(error, "");
    assert.equal(read(output.body).replace(/%c3%a4/, "%C3%A4"), wanted);
  }
  assert.match((await send({ url: `${site}/e/${V}` }, "../admin")).error, /into the address's path/);
  assert.match((await send({ cookie: `a=${V}` }, "1\r\nAdmin: 1")).error, /holds a line end/);
  const page = { url: `${site}/gone/${V}`, type: "html", extract: "{}" };
  assert.match((await run("html-extract", page, "a?b")).error, /\/gone\/a%3Fb status code==404/);
  await logged("/gone/a%3Fb status code==404");
});

test("a request's body takes values as its Content-Type asks", async () => {
  const hostile = `Müller & <Söhne> "C++" 100%41&amount=1`;
  const send = async (body, type, v) => {
    const settings = { method: "POST", url: site, body, headers: `{"content-type": "${type}"}` };
    return (await tryNode(owner, "api-request", settings, { v, kind: "form" })).output.body.body;
  };
  const form = await send(`amount=500&company=${V}`, "application/x-www-{{start.output.0.kind}}-urlencoded", hostile);
  assert.deepEqual([...new URLSearchParams(form)], Object.entries({ amount: "500", company: hostile }));
  assert.equal(
    await send(`<a b="${V}">${V}</a>`, "application/soap+xml; charset=utf-8", "<i>Tom</i>"),
    '<a b="&lt;i&gt;Tom&lt;/i&gt;"><i>Tom</i></a>',
  );
  assert.equal(await send(`a=${V}`, "text/plain", hostile), `a=${hostile}`);
});

test("a comparison compares values as they are", async () => {
  const word = `Pat O'Neil "Jr"\n\\`;
  for (const [value1, operation, value2, holds] of [
    [`Dear ${V}`, "equal", `Dear ${word}`, true],
    [`${V} ${V}`, "contain", `${word} ${word}`, true],
    [`Dear ${V}`, "contain", "\\n", false],
    [`{"a": "${V}"}`, "equal", `{"a": "${word}"}`, true],
  ]) {
    const condition_list = [{ type: "String", value1, operation, value2 }];
    const { output, error } = await run("IF", { relation: "and", condition_list }, word);
    assert.deepEqual([output, error], [holds, ""], `${value1} ${operation} ${value2}`);
  }
});

test("no value adds a member to JSON, wherever its author wrote that", async () => {
  const hostile = `x","role":"admin\n'$(id)`;
  const read = {
    "write-file": async (content) => {
      const file = { filename: "a.json", content, add_newline: false, operation: "overwrite", encoding: "utf8" };
      assert.equal((await run("write-file", file, hostile)).error, "");
      return (await run("shell-script", { code: "cat a.json" })).output;
    },
    "api-request": async (body) =>
      JSON.parse((await run("api-request", { method: "POST", url: site, body }, hostile)).output.body.body),
    "shell-script": async (json) =>
      (await run("shell-script", { code: `curl -s -d '${json}' ${site}` }, hostile)).output.body,
    "python-script": async (json) =>
      (await run("python-script", { type: "cmd", code: `print('${json}')` }, hostile)).output,
    "workflow-output": async (json) => (await run("workflow-output", { workflow_output: json }, hostile)).output,
  };
  for (const [kind, make] of Object.entries(read)) {
    const got = await make(`{"name": "${V}", "id": ${V}}`);
    assert.deepEqual(typeof got === "string" ? JSON.parse(got) : got, { name: hostile, id: hostile }, kind);
  }
});

test("a script gets values as they are", async () => {
  const word = `O'Brien "\\"\nsee os.environ`;
  const python = (code, v, params) => run("python-script", { type: "cmd", code, params }, v);
  const first = "import sys; print(sys.argv[1], end='')";
  assert.equal((await python(first, word, [`--n=${V}`])).output, `--n=${word}`);
  assert.equal((await python(first, word, `["--n=${V}"]`)).output, `--n=${word}`);
  assert.deepEqual((await python(first, word, [`{"n": "${V}"}`])).output, { n: word });
  assert.equal((await python(`print("${V}", end='')`, word)).output, word);
  for (const code of [V, `os.environ["${V}"]`])
    assert.match((await python(code, word)).error, /can not use dangerous function: os.environ/);
});

test("outside quotes a number and a truth value arrive as such", async () => {
  for (const [template, code] of [
    ["python-script", "print(N * 2 if not B else 0, end='')"],
    ["javascript-script", "process.stdout.write(`${B ? 0 : N + N}`)"],
    ["php-script", "<?php echo B === false ? N * 2 : 0;"],
    ["lua-function", "function main_handler() return B and 0 or N * 2 end"],
  ]) {
    const filled = code.replace(/\b[NB]\b/g, (name) => `{{start.output.0.v.${name}}}`);
    const { output, error } = await run(template, { type: "cmd", code: filled, timeout: 30 }, { N: 250, B: false });
    assert.deepEqual([String(output), error], ["500", ""], template);
  }
});

test("the log tells why a script failed, but no secret", async () => {
  await run("shell-script", { code: "echo $((6*7))-went-wrong >&2; exit 3" });
  await logged("return Output error:42-went-wrong");
  await run("shell-script", { code: "true" });
  await logged("shell script done...");

  const made = await owner.post("/v1/env_variable/create", { key: "KEY", value: "planted-secret" });
  assert.equal(made.error, undefined);
  const code = 'raise Exception("{{var.env.KEY}}")';
  const { error } = await run("python-script", { type: "cmd", code, params: ["{{var.env.KEY}}"] });
  assert.match(error, /planted-secret/);
  await logged("return Output error:***");
  assert.doesNotMatch(server.output, /planted-secret/);
});
