import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { gzipSync } from "node:zlib";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { stopNode, tryNode, until } from "../api/trials.mjs";

let server;
let owner;
let peer;
let site;
before(async () => {
  server = await startServer();
  owner = await administrator(server);
  peer = createServer(answer).listen(0, "127.0.0.1");
  await once(peer, "listening");
  site = `http://127.0.0.1:${peer.address().port}`;
});
after(async () => {
  peer?.closeAllConnections();
  peer?.close();
  await server?.stop();
});

const run = (...wanted) => tryNode(owner, ...wanted);

const page = `<!doctype html><title>Fruit</title><ul class="list">
  <li><a href="/a">Apple &amp; <b>pear</b></a><li><a>Quince</a><li class="last"><a href="/c" data-id="7">Cherry</a></ul>`;

const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 255, 254]);

// What the peer does for a path. For every other it tells what it was asked.
const paths = {
  "/page": (response) => response.setHeader("Content-Type", "text/html; charset=utf-8").end(page),
  "/text": (response) => response.end('"text"'),
  "/marked": (response) => response.end('\uFEFF{"city": "Köln"}'),
  "/latin": (response) =>
    response.setHeader("Content-Type", "text/plain; charset=iso-8859-1").end(Buffer.from("Köln", "latin1")),
  "/none": (response) => response.end("[]"),
  "/unnamed": (response) => response.setHeader("Content-Type", "text/csv").end(Buffer.from("Köln", "latin1")),
  "/picture": (response) => response.setHeader("Content-Type", "image/png").end(picture),
  "/archive": (response) => response.setHeader("Content-Type", "Application/ZIP; x=1").end(picture),
  "/table": (response) =>
    response
      .setHeader("Content-Type", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet")
      .end(picture),
  "/bare": (response) => response.end(picture),
  "/drawing": (response) => response.setHeader("Content-Type", "image/svg+xml").end("<svg/>"),
  "/odd": (response) => response.setHeader("Content-Type", "text/plain").end(Buffer.from([65, 255])),
  "/stall": () => {},
  "/drop": (response) => response.destroy(),
};
const asked = [];
function answer(request, response) {
  const pieces = [];
  request.on("data", (piece) => pieces.push(piece));
  request.on("end", () => {
    const { pathname } = new URL(request.url, site);
    asked.push(pathname);
    if (paths[pathname]) return paths[pathname](response);
    response.statusCode = pathname === "/broken" ? 500 : 200;
    response.setHeader("x-seen", ["a", "b"]);
    const { method, url, headers, socket } = request;
    response.end(
      JSON.stringify({ method, url, headers, port: socket.remotePort, body: Buffer.concat(pieces).toString() }),
    );
  });
}

test("a file that a web service sends arrives whole, and a text as text", async () => {
  const file = [picture.toString("base64"), "base64"];
  const cases = [
    ["/picture", file],
    ["/archive", file],
    ["/table", file],
    ["/bare", file],
    ["/drawing", ["<svg/>", undefined]],
    ["/odd", ["Aÿ", undefined]],
    ["/unnamed", ["Köln", undefined]],
    ["/none", [[], undefined]],
  ];
  for (const [path, expected] of cases) {
    const { output } = await run("api-request", { method: "GET", url: site + path });
    assert.deepEqual([output.body, output.encoding], expected, path);
  }
});

test("a workflow calls a web service", async () => {
  const parameters = {
    method: "post",
    url: `${site}/order?b=2&a=1#top`,
    headers: '{"X-Mine": "{{start.output.0.word}}", "content-type": "text/plain"}',
    query_parameters: '{"tag": ["x", "y z"], "q": 7}',
    cookie: "id=abc==; broken; other=1\n",
    body: "{{start.output.0.word}}",
    timeout: " 5\n", // as a script prints it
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
  assert.deepEqual((await run("api-request", { method: "GET", url: `${site}/marked` })).output.body, { city: "Köln" });
  assert.equal((await run("api-request", { method: "GET", url: `${site}/latin` })).output.body, "Köln");
  const forged = { method: "GET", url: site, headers: '{"X": "{{start.output.0.word}}"}' };
  assert.match((await run("api-request", forged, { word: "a\r\nHost: b" })).error, /header X holds a line end/);
  await until(() => server.output.includes("new request errorthe header X"), "the log doesn't tell");
  for (const [settings, refusal] of [
    [{ method: "GET" }, "url should be set"],
    [{ method: "GET", url: "example.com" }, "the address must begin with http:// or https://"],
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

test("a line break behind a printed address does no harm", async () => {
  const url = "{{start.output.0.printed}}";
  const extract = '{"names": {"css": "a", "value": "."}}';
  for (const settings of [
    ["api-request", { method: "GET", url }],
    ["html-extract", { url, type: "html", extract }],
  ])
    assert.equal((await run(...settings, { printed: `${site}/page\n` })).error, "", settings[0]);
});

test("a web service gets what the author meant", async (t) => {
  const word = `O'Brien \\' "x"`;
  const got = async (settings) => {
    const { output, error } = await run("api-request", { method: "POST", url: site, ...settings }, { word });
    assert.equal(error, "");
    return output.body;
  };
  await t.test("an apostrophe in JSON", async () => {
    const json = '{"a": "{{start.output.0.word}}"}';
    assert.equal(JSON.parse((await got({ body: json })).body).a, word);
    const { headers, url } = await got({ headers: json, query_parameters: json });
    assert.deepEqual([headers.a, new URL(url, site).searchParams.get("a")], [word, word]);
    assert.equal((await got({ body: "say 'it\\'s'" })).body, "say 'it\\'s'");
  });
  await t.test("every parameter of the address", async () =>
    assert.equal((await got({ url: `${site}/?only=a;b&&off=10%&q=a+%2B` })).url, "/?off=10%25&only=a%3Bb&q=a+%2B"),
  );
  await t.test("over a connection that is kept, and an order only once", async () => {
    assert.equal((await got({})).port, (await got({})).port);
    asked.length = 0;
    const { error } = await run("api-request", { method: "POST", url: `${site}/drop`, body: "order" });
    assert.deepEqual(asked, ["/drop"]);
    assert.match(error, /the connection ended without an answer$/);
  });
});

test("a hostile server meets limits", async (t) => {
  const packed = (encoding, bytes) => (response) => response.setHeader("Content-Encoding", encoding).end(bytes);
  const moved = (place) => (response) => response.writeHead(302, { Location: place }).end();
  const zeros = Buffer.alloc(1 << 20);
  const endless = (response) => response.write(zeros, (failure) => failure || endless(response));
  for (const [name, act, words, scheme = "http"] of [
    ["endless", endless, /larger than 67108864 bytes$/],
    ["bomb", packed("gzip", gzipSync(Buffer.alloc(70 << 20), { level: 1 })), /larger than 67108864 bytes$/],
    ["layers", packed("gzip, gzip", gzipSync(gzipSync("a"))), /packed more than once$/],
    ["loop", moved("/loop?key=hidden"), /stopped after 10 redirects$/],
    ["file", moved("file:///etc/passwd"), /must begin with http:\/\/ or https:\/\/$/],
    ["plain", null, /^GET https:.*SSL/, "https"],
    ["broken", null, /\/broken status code==500, not 200/],
  ])
    await t.test(name, async () => {
      paths[`/${name}`] = act;
      const url = site.replace("http://", `${scheme}://me:hidden@`) + `/${name}?key=hidden`;
      const failures = [await run("html-extract", { url, type: "html", extract: "{}" })];
      if (name !== "broken") failures.push(await run("api-request", { method: "GET", url, timeout: 60 }));
      for (const { error } of failures) {
        assert.match(error, words);
        assert.doesNotMatch(error.split("response:")[0], /hidden/);
      }
    });

  const url = `${site}/stall?key=hidden`;
  const { error } = await run("api-request", { method: "GET", url, timeout: 1 });
  assert.equal(error, `GET ${site}: no complete answer within the time limit (1 s)`);
  for (const kind of ["api-request", "html-extract"]) {
    asked.length = 0;
    await stopNode(owner, () => asked.length > 0, kind, {
      method: "GET",
      url,
      timeout: 60,
      type: "html",
      extract: "{}",
    });
  }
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

const feed = `
<?xml version="1.0" encoding="ISO-8859-1"?>
<rss xmlns:media="http://search.yahoo.com/mrss/"><channel><title>News</title>
  <item><link>https://a.example/1</link><pubDate>Mon</pubDate><title><![CDATA[Tea & <b>milk</b>]]></title>
    <media:content url="/1.png"/><order id="1"/><note>Köln</note></item>
  <item><link>https://a.example/2</link><pubDate>Tue</pubDate><title>2</title>
    <media:content url="/2.png"/><order id="2"/><note>x</note></item>
</channel></rss>`;
const atom = `<feed xmlns="http://www.w3.org/2005/Atom"><entry><title>a</title></entry><entry><title>b</title></entry></feed>`;
const rdf = `<r:RDF xmlns:r="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><item r:about="/1"/><item r:about="/2"/></r:RDF>`;
const orders = {
  orders: [
    { id: 7, item: { name: "tea" } },
    { id: 8, item: { name: "milk" } },
  ],
  "next page": null,
};

test("XML and JSON are read as what they are", async (t) => {
  for (const [name, type, body, rule, wanted] of [
    ["a feed's links", "xml", feed, { xpath: "//item/link" }, ["https://a.example/1", "https://a.example/2"]],
    ["capitals", "xml", feed, { css: "item > pubDate" }, ["Mon", "Tue"]],
    ["a CDATA section", "xml", feed, { xpath: "//item[1]/title" }, ["Tea & <b>milk</b>"]],
    ["a name with a prefix", "xml", feed, { xpath: "//media:content", value: "@url" }, ["/1.png", "/2.png"]],
    ["what follows an empty element", "xml", feed, { xpath: "//order/following-sibling::note" }, ["Köln", "x"]],
    ["markup", "xml", feed, { xpath: "//item[2]/order", value: "." }, ['<order id="2"/>']],
    ["a namespace without a prefix", "xml", atom, { xpath: "/feed/entry/title" }, ["a", "b"]],
    ["a tag that nobody closes", "xml", "<r><e>1<br>2</e><e>3</e></r>", { xpath: "/r/e" }, ["12", "3"]],
    ["an attribute with a prefix", "xml", rdf, { xpath: "//item", value: "@r:about" }, ["/1", "/2"]],
    [
      "a file that is cut off",
      "xml",
      "<r>\n<e>1</e>\n<e>2",
      { xpath: "//e" },
      "XML syntax error on line 3: Premature end of data in tag e line 3",
    ],
    ["a large file", "xml", `<a>${'<b c="1"/>'.repeat(100_000)}</a>`, { xpath: "/a/b[last()]", value: "@c" }, ["1"]],
    ["a rule that was made for HTML", "xml", feed, { xpath: "//item/pubdate" }, ["Mon", "Tue"]],
    ["a page that isn't XML", "xml", page, { css: ".last a" }, ["Cherry"]],
    ["members", "json", JSON.stringify(orders), { xpath: "//orders/item/name" }, ["tea", "milk"]],
    ["a condition", "json", JSON.stringify(orders), { xpath: "/orders[id > 7]/item" }, ["milk"]],
    ["a list", "json", "[1, 2.5]", { css: "item" }, ["1", "2.5"]],
    ["a page that isn't JSON", "json", page, { css: ".last a" }, ["Cherry"]],
  ])
    await t.test(name, async () => {
      paths["/data"] = (response) => response.end(Buffer.from(body, "latin1"));
      const extract = JSON.stringify({ a: { value: "string(.)", ...rule } });
      const { output, error } = await run("html-extract", { url: `${site}/data`, type, extract });
      assert.deepEqual(error || output.map((row) => row.a), wanted);
    });
  await t.test("beside a rule that was made for HTML", async () => {
    paths["/data"] = (response) => response.end(Buffer.from(feed, "latin1"));
    const rule = (xpath) => ({ xpath, value: "string(.)" });
    const extract = JSON.stringify({ link: rule("//item/link"), day: rule("//item/pubdate") });
    const { output } = await run("html-extract", { url: `${site}/data`, type: "xml", extract });
    assert.deepEqual(output?.[0], { link: "https://a.example/1", day: "Mon" });
  });
});

test("a stop ends a search that would take hours", async () => {
  let sentAt = Infinity;
  paths["/list"] = (response) => response.end("<li>".repeat(100_000), () => (sentAt = Date.now()));
  const extract = JSON.stringify({ a: { xpath: "(//li/following-sibling::li)[last()]", value: "." } });
  const isSearching = () => Date.now() > sentAt + 1000;
  await stopNode(owner, isSearching, "html-extract", { url: `${site}/list`, type: "html", extract });
});

test("pages are read as browsers read them, or not at all", async (t) => {
  const bytes = (text) => Buffer.from(text, "latin1");
  const src = { value: "@src" };
  const outer = { value: "." };
  const written = `<div><source src="ü b?a&amp;&quot;">&lt;&nbsp;<!--a--><script>a<b</script>
    <svg><linearGradient viewBox="0 1" xlink:href="#a"></linearGradient><style>a&lt;b</style></svg></div>`;
  const attributes = Array.from({ length: 300_000 }, (_, at) => `a${at}`).join(" ");
  for (const [name, body, css, wanted, { value = "string(.)", type = "text/html" } = {}] of [
    ["an attribute with a hyphen", page, ".last a", ["7"], { value: "@data-id" }],
    ["a table's body", "<table><tr><td>a<tr><td><table><tr><td>b</table></table>", "tbody > tr > td", ["a", "b", "b"]],
    [
      "HTML as it stands",
      "<div><p>grün</p><p>果</p></div>",
      "div",
      ["<div><p>grün</p><p>果</p></div>"],
      { value: "." },
    ],
    ["a byte that is no letter", bytes(`<p>a\xff<p>${"\xc3\xbc".repeat(4)}\0!`), "p", ["a\ufffd", "üüüü!"]],
    ["the server's encoding", bytes("<p>\x80\xfc"), "p", ["€ü"], { type: "text/html; charset=ISO-8859-1" }],
    [
      "the page's encoding",
      bytes('<meta charset="gb2312"><p>\xb9\xfb\x86\xb4<p>\xff<p>b'),
      "p",
      ["果喆", "\ufffd", "b"],
    ],
    ["another's encoding", '<script charset="gbk"></script><p>grün', "p", ["grün"]],
    ["a script", "<script>a = '</div><p>no'</script><p>a", "p", ["a"]],
    ["what comes after the end", "<html><body><p>a</p></body></html><p>b", "p", ["a", "b"]],
    ["tags that are never closed", "<div><p>a</p>".repeat(300), "p", Array(300).fill("a")],
    ["a long text", `<div>${"a".repeat(11 << 20)}</div><p>b`, "p", ["b"]],
    ["a long list", `<ul><li>a${"<li>b".repeat(100_000)}<li>c</ul>`, "li:first-child, li:last-child", ["a", "c"]],
    ["elements without an end", "<video><source src=a><source src=b></video>", "video > source", ["a", "b"], src],
    ["the names of HTML5", "<p>&check; &notin; &#x80; &amp", "p", ["✓ ∉ € &"]],
    ["markup in a textarea", "<textarea><b>a</b></textarea>", "textarea", ["<b>a</b>"]],
    ["a section ends a paragraph", "<article><p>a<section>b</section></article>", "article > section", ["b"]],
    ["a paragraph in a heading", "<h3><p>a</p></h3>", "h3 p", ["a"]],
    ["a paragraph in bold", "<b><p>a</p></b>", "b p", ["a"]],
    ["a table in a link", "<a href=x><table><tr><td>a</table></a>", "a td", ["a"]],
    ["what an element has", "<li>a<li><img>b<li><p><img>c", "li:has(> img)", ["b"]],
    ["tags that overlap", "<b>a<p>b</b>c", "body", ["<b>a</b><p><b>b</b>c</p>"], { value: "node()" }],
    ["an attribute twice", "<img src=a SRC=b>", "img", ['<img src="a">'], outer],
    ["a template is no part of the page", "<p>a</p><template><p>b</template>", "p", ["a"]],
    ["a template's content", "<template><td>a</template>", "template", ["<td>a</td>"], { value: "node()" }],
    ["HTML5 written back", written, "div", [written], outer],
    ["the capitals of SVG", written, "linearGradient[viewBox]", ["0 1"], { value: "@viewBox" }],
    ["an empty page", "", "p", /^field:a can not find matched elements$/],
    ["endless depth", "<div>".repeat(100_000), "p", /nested too deeply$/],
    ["endless elements", "<br a b c>".repeat(300_000), "p", /more than a million elements/],
    ["endless comments", "a<!---->".repeat(300_000), "p", /too many comments in a row$/],
    ["endless attributes", `<p ${attributes}>`, "p", /too many attributes$/],
    ["attributes that add up", attributes.slice(0, 20_000).replace(/\w+/g, "<body $&>"), "p", /too many attributes$/],
    ["endless copies", `<p><b title="${"a".repeat(1 << 20)}">${"<p>a".repeat(5000)}`, "p", /MiB of memory$/],
    ["the same text again and again", "<div>".repeat(200) + "a".repeat(1 << 20), "div", /more than 64 MiB$/],
  ])
    await t.test(name, async () => {
      paths["/odd"] = (response) => response.setHeader("Content-Type", type).end(body);
      const extract = JSON.stringify({ a: { css, value } });
      const { output, error } = await run("html-extract", { url: `${site}/odd`, type: "html", extract });
      if (wanted instanceof RegExp) assert.match(error, wanted);
      else assert.deepEqual(error || output.map((row) => row.a), wanted);
    });
});
