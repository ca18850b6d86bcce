// A node's failure carries a reason beside its message, and the editor has advice for every reason.
import assert from "node:assert/strict";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";
import { endOfRun, node, startNode, tryNode } from "./trials.mjs";

const sources = fileURLToPath(new URL("../../src", import.meta.url));
const read = (file) => readFileSync(join(sources, file), "utf8");

const codes = new Set(
  readdirSync(sources, { recursive: true })
    .filter((file) => /\.(cpp|h)$/.test(file) && !file.endsWith("_test.cpp"))
    .flatMap((file) => [...read(file).matchAll(/Because\(\s*"([^"]*)"/g)].map((match) => match[1])),
);
const section = read("config/locales/en/runs.ini").split("[mend]\n")[1].split("\n[")[0];
const advice = new Map([...section.matchAll(/^(\w+) = (.*)$/gm)].map(([, code, text]) => [code, text]));

let server;
let owner;
let service;
const peer = createServer((request, response) => {
  if (request.url === "/page") response.end("<a>1</a><a>2</a><b>3</b>");
  else if (request.url === "/broken") request.socket.destroy();
  else if (request.url !== "/silent") response.writeHead(404).end();
});

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  await once(peer.listen(0, "127.0.0.1"), "listening");
  service = `127.0.0.1:${peer.address().port}`;
});

after(async () => {
  await server?.stop();
  peer.closeAllConnections();
  peer.close();
});

const workflow = (apps, more) => ({ name: "Reasons", desc: "", engine: "standard", apps, ...more });

test("the editor has advice for every code that the server can send, and for no other", () => {
  assert.deepEqual([...advice.keys()].sort(), [...codes].sort());
});

test("each failure names its reason, its setting and the values that the advice needs", async (t) => {
  const call = (url, more) => ["api-request", { method: "GET", url, timeout: 30, ...more }];
  await owner.post("/v1/file/update", { filename: "rows.csv", key: "rows.csv", content: "a\n1\n" });
  const write = (kind, more) => [kind, { filename: "rows", operation: "append", ...more }];
  const page = (rules, path = "/page") => [
    "html-extract",
    { url: `http://${service}${path}`, type: "html", extract: JSON.stringify(rules) },
  ];
  const css = (selector) => ({ css: selector, value: "." });
  const different = Array.from({ length: 3200 }, (_, at) => ({ [at]: 1 }));
  const compare = (type, value1, operation, value2) => [
    "IF",
    { relation: "and", condition_list: [{ type, value1, operation, value2 }] },
  ];
  const script = (language, code, more) => ["script-task", { language, code, type: "cmd", timeout: 30, ...more }];
  const closed = { host: "127.0.0.1", port: 1, user: "u", password: "p", database: "d" };
  const cred = await owner.post("/v1/credential/create", {
    name: "Closed",
    template: "database-config",
    parameters: closed,
  });
  const sql = (text, id = cred, type = "") => ["database", { cred: id, sql: text, db_type: type }];
  const otherKind = await owner.post("/v1/credential/create", {
    name: "No database",
    template: "database-config",
    parameters: { ...closed, port: peer.address().port, "connect-timeout": 5 },
  });
  const { id: off } = await owner.post("/v1/workflow/create", workflow([node("start", "start-trigger")]));
  const child = (id) => ["workflow-execute", { child_workflow_id: id, operation: "sync" }];

  // The node, then code, setting, values, and what the detail must look like.
  const cases = [
    [call(""), "empty", "url"],
    [call("ftp://127.0.0.1/"), "address", "url"],
    // The resolver refuses an empty label without asking anybody.
    [call("http://no..name/"), "unknown_host", "url", { host: "no..name" }],
    [call("http://127.0.0.1:1/"), "no_connection", "url", undefined, /connect/],
    [call(`http://${service}/broken`, { method: "POST" }), "no_answer", undefined, undefined, /./],
    [call(`https://${service}/`), "certificate", "url", undefined, /SSL/],
    [call(`http://${service}/silent`, { timeout: 1 }), "too_slow", "timeout"],
    [call(`http://${service}/`, { timeout: 0.5 }), "no_time", "timeout"],
    [call(`http://${service}/`, { timeout: " 1 hour" }), "no_number", "timeout", { value: "1 hour" }],
    [["interval", { interval: "1 hour" }], "no_number", "interval", { value: "1 hour" }],
    [["interval", { interval: "{{start.output.0.a}}" }], "empty", "interval"],
    [call(`http://${service}/`, { headers: '{"a b": "c"}' }), "pairs", "headers"],
    [call(`http://${service}/`, { query_parameters: "{" }), "pairs", "query_parameters"],
    [call(`http://${service}/`, { method: "BREW" }), "other", undefined, undefined, /^BREW method is not allowed/],
    [page({ a: css("a") }, "/missing"), "status", "url", { status: "404" }],
    [page({ price: css(".price") }), "nothing_found", "extract", { name: "price" }],
    [page({ price: { xpath: "//[", value: "." } }), "selector", "extract", { name: "price" }],
    [page({ price: css("a >") }), "no_selector", "extract", { value: "a >" }],
    [page({ a: css("a"), b: css("b") }), "uneven", "extract", undefined, /^{"a":2,"b":1}$/],
    [page([]), "other", "extract", undefined, /^invalid json format/],
    [write("write-file", { filename: "" }), "empty", "filename"],
    [write("write-file", { filename: "../x" }), "file_name", "filename", { value: "../x" }],
    [write("write-file", { filename: "mcp.json" }), "servers_own", "filename", { value: "mcp.json" }],
    [write("write-file", { filename: "{{start.output.0.a}}a.py" }), "named_code", "filename", { value: "a.py" }],
    [write("write-file", { operation: "overwrite", content: " {{start.output.0.a}}\n" }), "empty", "content"],
    [write("json-to-csv", { content: "7" }), "no_records", "content"],
    [write("json-to-csv", { content: '{"b":1}' }), "no_column", "content", { value: "b" }],
    [write("json-to-csv", { operation: "overwrite", content: JSON.stringify(different) }), "large_table", "content"],
    [compare("Number", "many", "gt", "1"), "no_number", "condition_list", { value: "many" }],
    [compare("Boolean", "maybe", "true", ""), "no_boolean", "condition_list", { value: "maybe" }],
    [compare("Date&Time", "soon", "2006-01-02 15:04:05#after", "soon"), "no_date", "condition_list", { value: "soon" }],
    [compare("String", "", "equal", "{{var.env.GONE}}"), "no_variable", "condition_list", { name: "GONE" }],
    [["condition", { expr: '"" == "{{var.env.GONE}}"' }], "no_variable", "expr", { name: "GONE" }],
    [compare("String", "a", "regex", "("), "no_pattern", "condition_list", { value: "(" }],
    [script("python3", "def f():\n  1 / 0\nf()"), "code_line", "code", { line: "2" }, /"script\.py".*ZeroDivision/s],
    [script("python3", "import json, no_such_package"), "no_package", "code", { name: "no_such_package" }, /NotFound/],
    [
      script("javascript_vm", "async function main_handler() {\n  null.x }"),
      "code_line",
      "code",
      { line: "2" },
      /^TypeE/,
    ],
    [
      script("go_vm", 'package main\nfunc f() {\n\tprint()\n\tpanic("told")\n}\nfunc main() { f() }'),
      "code",
      "code",
      undefined,
      /^run: told$/,
    ],
    [
      script("go_vm", "package main\nfunc main() {\n\tnope()\n}"),
      "code_line",
      "code",
      { line: "3" },
      /undefined: nope$/,
    ],
    [
      script("shell", "echo execute command timeout >&2; exit 3"),
      "code",
      "code",
      undefined,
      /^execute command timeout$/,
    ],
    [script("shell", "sleep 60", { timeout: 1 }), "too_slow", "timeout"],
    [script("lua_vm", "while true do end", { timeout: 1 }), "too_slow", "timeout"],
    [script("python3", "os.environ"), "forbidden", "code", { name: "os.environ" }],
    [script("lua_vm", "x = 1"), "no_handler", "code"],
    [
      script("go", 'package main\nimport _ "example.com/a/b"\nfunc main() {}'),
      "go_package",
      "code",
      { name: "example.com/a/b" },
      /go\.mod/,
    ],
    [script("javascript_vm", "1"), "no_handler", "code"],
    [script("python3", "", { snippet_operation: "reference", snippet: "none.py" }), "gone", "snippet"],
    [["condition", { expr: "nope()" }], "code", "expr", undefined, /^attempt to call/],
    [sql("select 1", 999), "no_credential", "cred"],
    [sql("select 1"), "limit", "sql"],
    [sql("select 1 limit 1001"), "limit", "sql"],
    ...["mysql", "postgres", "mssql"].map((type) => [
      sql("select top 1 1 limit 1", cred, type),
      "no_connection",
      "cred",
      undefined,
      /connect/,
    ]),
    [sql("select 1 limit 1", otherKind, "mysql"), "no_database", "cred", { kind: "MySQL" }, /./],
    [sql("select 1 limit 1", otherKind, "postgres"), "no_database", "cred", { kind: "PostgreSQL" }, /./],
    [sql("select top 1 1", otherKind, "mssql"), "no_database", "cred", { kind: "SQL Server" }, /./],
    [sql("select * from a{{start.output.0}} limit 1"), "statement", "sql", undefined, /./],
    [child(999), "gone", "child_workflow_id"],
    [child(off), "child_off", "child_workflow_id"],
    [["local-variable", { operation: "get", key: "nobody" }], "gone", "key"],
    [
      ["throw-exception", { name: "Stock", content: "none left" }],
      "raised",
      undefined,
      undefined,
      /^Stock: none left$/,
    ],
    [["mcp-tool", {}], "incomplete"],
  ];
  for (const [wanted, code, setting, values, detail = /^$/] of cases)
    await t.test(`${wanted[0]}: ${code}`, async () => {
      const { reason, error } = await tryNode(owner, ...wanted);
      assert.deepEqual([reason?.code, reason?.setting, reason?.values], [code, setting, values], error);
      assert.match(reason.detail ?? "", detail);
      for (const [, blank] of advice.get(code).matchAll(/\{(\w+)\}/g))
        assert.ok({ setting, ...values }[blank], `nothing fills {${blank}}`);
    });
});

test("a message without a chosen bot says that its project lacks a default one", async () => {
  for (const [template, kind] of Object.entries({
    "send-telegram-bot-msg": "telegram",
    "send-wecom-aibot-msg": "wecom-aibot",
  })) {
    const { error } = await tryNode(owner, template, { cred: "", content: "hello" });
    assert.match(error, new RegExp(`no default ${kind} credential`));
  }
});

test("a comparison that fails names its value, in the language of the person for whom the workflow works", async () => {
  const errorOf = async (value1, value2) => {
    const condition_list = [{ type: "Number", value1, operation: "gt", value2 }];
    return (await tryNode(owner, "IF", { condition_list, relation: "and" }, { order: { amount: "many", tax: "" } }))
      .error;
  };
  const amount = "{{start.output.0.order.amount}}";
  assert.match(await errorOf(amount, "1"), /^start › amount: “many” isn’t a number\./);
  assert.match(await errorOf("1", "few"), /^Compared with: “few” isn’t a number\./);
  await owner.post("/v1/user/modify_language", { lang: "de" });
  assert.match(await errorOf(amount, "1"), /^start › amount: „many“ ist keine Zahl\./);
  assert.match(await errorOf("{{start.output.0.order.tax}}", "1"), /^„start › tax“ war leer\./);
  await owner.post("/v1/user/modify_language", { lang: "en" });
});

async function runOf(person, uid) {
  await endOfRun(person, uid);
  const run = await person.post("/v1/execution/get", { uid });
  return Object.fromEntries(run.apps.map(({ instId, runtime }) => [instId, runtime]));
}

test("a stored fast run keeps the reason, and the error branch's data don't get it", async () => {
  const failing = node("bad", "throw-exception", { name: "Stock", content: "", exception_branch: "rescue" });
  const apps = [
    node("start", "start-trigger", {}, "bad"),
    { ...failing, errorHandler: { operation: "catch" } },
    node("rescue", "do-nothing"),
  ];
  const { id } = await owner.post("/v1/workflow/create", workflow(apps, { engine: "fast", storeInDb: true }));
  await owner.post("/v1/workflow/enabled", { id });
  const { uid } = await owner.post("/v1/workflow/run", { id, data: "" });
  const { bad, start } = await runOf(owner, uid);
  assert.deepEqual(bad.reason, { code: "raised", detail: "Stock" });
  assert.ok(!bad.error.includes("raised"));
  assert.ok(!("reason" in start));
});

test("a fast run whose steps add up to more than a minute says so at the next node", async () => {
  const waits = Array.from({ length: 32 }, (_, at) => ({
    ...node(`wait${at}`, "api-request", { method: "GET", url: `http://${service}/silent`, timeout: 2 }, "join"),
    errorHandler: { operation: "ignore" },
  }));
  const apps = [
    node("start", "start-trigger", {}, "fork"),
    node("fork", "parallel", {}, ...waits.map(({ instId }) => instId)),
    ...waits,
    node("join", "aggregation-condition", { relation: "all" }),
  ];
  const { uid } = await owner.post("/v1/workflow/test", workflow(apps, { engine: "fast" }));
  const reasons = Object.values(await runOf(owner, uid)).map((runtime) => runtime?.reason?.code);
  assert.ok(reasons.includes("too_long_for_fast"), reasons.join());
});

test("a node that a crash has cut off says so", async () => {
  const arrived = once(peer, "request");
  const uid = await startNode(owner, "api-request", { method: "GET", url: `http://${service}/silent`, timeout: 60 });
  await arrived;
  await server.kill();
  await server.start();
  await owner.signIn("quenrift", server.password);
  assert.deepEqual((await runOf(owner, uid)).work.reason, { code: "restart" });
});

test("a language that isn't installed names its package", async (t) => {
  const bare = await startServer({ env: { PATH: "/nowhere" } });
  t.after(() => bare.stop());
  const { reason } = await tryNode(await administrator(bare), "php-script", { code: "1;", type: "cmd" });
  assert.deepEqual(reason, { code: "not_installed", values: { program: "php", package: "php-cli" } });
});
