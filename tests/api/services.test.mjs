import assert from "node:assert/strict";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startDatabase } from "../support/databases.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";

let server;
let owner;
let peer;
let site;
const databases = [];
before(async () => {
  server = await startServer();
  owner = await administrator(server);
  peer = createServer(answer).listen(0, "127.0.0.1");
  await new Promise((resolve) => peer.once("listening", resolve));
  site = `http://127.0.0.1:${peer.address().port}`;
});
after(async () => {
  peer?.closeAllConnections();
  peer?.close();
  await Promise.all([server?.stop(), ...databases.map((database) => database.stop())]);
});

const page = `<!doctype html><title>Fruit</title><ul class="list">
  <li><a href="/a">Apple &amp; <b>pear</b></a><li><a>Quince</a><li class="last"><a href="/c" data-id="7">Cherry</a></ul>`;

// Tells what it was asked, or misbehaves.
function answer(request, response) {
  const pieces = [];
  request.on("data", (piece) => pieces.push(piece));
  request.on("end", () => {
    const { pathname } = new URL(request.url, site);
    if (pathname === "/page") return response.setHeader("Content-Type", "text/html; charset=utf-8").end(page);
    if (pathname === "/stall") return;
    if (pathname === "/text") return response.end('"text"');
    response.statusCode = pathname === "/broken" ? 500 : 200;
    response.setHeader("x-seen", ["a", "b"]);
    const { method, url, headers } = request;
    response.end(JSON.stringify({ method, url, headers, body: Buffer.concat(pieces).toString() }));
  });
}

// Starts a run of one node behind a start that got `data`.
async function start(template, parameters, data = {}) {
  const node = (instId, kind, settings, ...connections) => ({
    instId,
    name: "Node",
    template: kind,
    positions: [0, 0],
    parameters: settings,
    connections,
  });
  const given = { module: "m", function: "f", method: "POST", debug_data: JSON.stringify(data) };
  const apps = [node("start", "async-api", given, "work"), node("work", template, parameters)];
  const { uid, error } = await owner.post("/v1/workflow/test", { name: "Trial", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  return uid;
}
async function end(uid) {
  for (const limit = Date.now() + 20_000; Date.now() < limit; await pause(20)) {
    const { status } = await owner.post("/v1/execution/result", { uid });
    if (!["todo", "doing", "stopping"].includes(status)) return status;
  }
  assert.fail("the run doesn't end");
}
// Resolves to what became of the node.
async function run(...wanted) {
  const uid = await start(...wanted);
  await end(uid);
  const { runtime } = (await owner.post("/v1/execution/get", { uid })).apps.find((app) => app.instId === "work");
  return { output: runtime.output?.[0], error: errorOf(runtime.error) };
}
async function stopsAtOnce(...wanted) {
  const uid = await start(...wanted);
  await pause(300);
  const begin = Date.now();
  await owner.post("/v1/execution/stop", { uid });
  assert.equal(await end(uid), "stop");
  assert.ok(Date.now() - begin < 1000);
}
function errorOf(text) {
  try {
    return JSON.parse(text).Error ?? text;
  } catch {
    return text;
  }
}

test("a workflow calls a web service", async () => {
  const parameters = {
    method: "post",
    url: `${site}/order?b=2&a=1#top`,
    headers: '{"X-Mine": "{{start.output.0.word}}", "content-type": "text/plain"}',
    query_parameters: '{"tag": ["x", "y z"], "q": 7}',
    cookie: "id=abc==; broken; other=1",
    body: "{{start.output.0.word}}",
    timeout: 5,
  };
  const { output, error } = await run("api-request", parameters, { word: "grün" });
  assert.equal(error ?? "", "");
  assert.deepEqual([output.code, output.header["X-Seen"], output.body.method], [200, ["a", "b"], "POST"]);
  assert.equal(output.body.url, "/order?a=1&b=2&q=7&tag%5B%5D=x&tag%5B%5D=y+z");
  assert.equal(output.body.body, "grün");
  const { headers } = output.body;
  assert.deepEqual([headers.cookie, headers["content-type"]], ["id=abc==; other=1", "text/plain"]);
  assert.deepEqual([headers["x-source-node-id"], headers["x-source-node-name"]], ["work", "Node"]);

  assert.equal((await run("api-request", { method: "GET", url: `${site}/broken` })).output.code, 500);
  assert.equal((await run("api-request", { method: "GET", url: `${site}/text` })).output.body, '"text"');
  const forged = { method: "GET", url: site, headers: '{"X": "{{start.output.0.word}}"}' };
  assert.match((await run("api-request", forged, { word: "a\r\nHost: b" })).error, /header X holds a line end/);
  const slow = await run("api-request", { method: "GET", url: `${site}/stall?key=hidden`, timeout: 1 });
  assert.match(slow.error, /no complete answer within the time limit \(1 s\)$/);
  assert.doesNotMatch(slow.error, /hidden/);
  await stopsAtOnce("api-request", { method: "GET", url: `${site}/stall` });
  for (const [settings, refusal] of [
    [{ method: "GET" }, "url should be set"],
    [
      { method: "OPTIONS", url: site },
      "OPTIONS method is not allowed, only get/post/put/delete/head/patch is supported",
    ],
    [{ method: "GET", url: site, timeout: 0.5 }, "timeout should > 0"],
    [{ method: "GET", url: site, headers: '{"a": 1}' }, "invalid headers parameters"],
    [{ method: "GET", url: site, query_parameters: "[1]" }, "invalid query parameters"],
  ])
    assert.ok((await run("api-request", settings)).error.endsWith(refusal), refusal);
});

test("a workflow reads a web page", async () => {
  const read = (extract, path = "/page", type = "html") =>
    run("html-extract", { url: site + path, type, extract: JSON.stringify(extract) });
  const rules = {
    text: { css: ".list li", value: "string(.)" },
    inner: { xpath: "//li/a", value: "node()" },
    link: { xpath: "//a", value: "@href" },
    from: { css: "a", value: "here" },
  };
  assert.deepEqual(await read(rules), {
    output: [
      { text: "Apple & pear", inner: "Apple &amp; <b>pear</b>", link: "/a", from: "here" },
      { text: "Quince", inner: "Quince", link: "", from: "here" },
      { text: "Cherry", inner: "Cherry", link: "/c", from: "here" },
    ],
    error: "",
  });
  const outer = await read({ a: { css: "li:last-child a", value: "." } });
  assert.equal(outer.output[0].a, '<a href="/c" data-id="7">Cherry</a>');

  const failures = [
    [
      { a: { css: "a", value: "@href" }, b: { css: "li", value: "." } },
      'the element size of fields is not equal:{"a":2,"b":3}',
    ],
    [{ a: { css: "table", value: "." } }, "field:a can not find matched elements"],
    [{ a: { xpath: "//namespace::*", value: "." } }, "field:a can not find matched elements"],
    [{ a: { xpath: "//[", value: "." } }, "field:a xpathnot a valid XPath expression"],
    [{ a: { css: "a[", value: "." } }, '"a[" is no CSS selector that can be used'],
    [{ a: { css: "a" } }, 'invalid map field count, (css,value) or (xpath,value) is required, {"css":"a"}'],
    [[], "invalid json format, map is required not array"],
  ];
  for (const [extract, failure] of failures) assert.ok((await read(extract)).error.endsWith(failure), failure);
  assert.match((await read({}, "/page", "HTML")).error, /invalid type value, only html\/json\/xml is required$/);
  assert.match((await read({}, "/broken")).error, /\/broken status code==500, not 200, response:\{"method":"GET"/);
});

for (const [kind, type] of [
  ["mariadb", "mysql"],
  ["postgres", "postgres"],
])
  test(`a workflow queries ${kind}`, async () => {
    const database = await startDatabase(kind);
    databases.push(database);
    const cred = await owner.post("/v1/credential/create", {
      name: kind,
      template: "database-config",
      parameters: { ...database.account, "connect-timeout": 2 },
    });
    assert.equal(typeof cred, "number");
    const query = (sql, data, more) => run("database", { cred, db_type: type, sql, ...more }, data);

    const create =
      "create table fruit (name varchar(200), price decimal(30,10), day date, size double precision, note text)";
    const letters = type === "mysql" ? "default character set utf8mb4" : "";
    assert.deepEqual(await query(` ${create} ${letters}\n`), { output: "ok", error: "" });
    const word = "it's; drop table fruit -- \\ \" 果🍎\n";
    const insert =
      "insert into fruit values ('{{start.output.0.word}}', {{start.output.0.price}}, '2026-01-02', 0.1, null)";
    const price = "12345678901234567890.1234567890";
    const one = { output: { lastInsertId: 0, rowAffected: 1 }, error: "" };
    assert.deepEqual(await query(insert, { word, price }), one);
    const row = { name: word, price, day: "2026-01-02", size: "0.1", note: "" };
    for (const sql of [
      "select * from fruit limit 1000",
      "select * from fruit where name = '{{start.output.0.word}}' limit 1",
      "select * from fruit where name like '%; drop {{start.output.0.table}}%' and price > {{start.output.0.low}} limit {{start.output.0.n}}",
    ])
      assert.deepEqual(await query(sql, { word, table: "table", low: 5, n: 3 }), { output: [row], error: "" }, sql);
    assert.deepEqual(
      (await query("select name from fruit where price = {{start.output.0.n}} limit 5", { n: 0 })).output,
      [],
    );
    assert.deepEqual(await query("{{start.output.0.all}}", { all: "delete from fruit" }), one);

    const failure = async (...query_) => (await query(...query_)).error;
    assert.equal(await failure("select * from fruit"), "no limit found in sql statement");
    assert.match(await failure("select * from fruit limit 0, 1001"), /^limit too large/);
    assert.match(
      await failure("select * from {{start.output.0.t}} limit 1", { t: "fruit" }),
      /syntax.*stands for a value/s,
    );
    assert.match(
      await failure("select * from fruit order by {{start.output.0.t}} limit 1", { t: "name" }),
      /stands for a value/,
    );
    assert.match(await failure("select 1 limit 1", {}, { db_type: "MySQL" }), /^db is nil/);
    const sleep = type === "mysql" ? "select sleep(30) limit 1" : "select pg_sleep(30) limit 1";
    const begin = Date.now();
    assert.match(await failure(sleep, {}, { timeout: 1 }), /no answer from the database within 1 s/);
    assert.ok(Date.now() - begin < 4000);
    await stopsAtOnce("database", { cred, db_type: type, sql: sleep });
  });
