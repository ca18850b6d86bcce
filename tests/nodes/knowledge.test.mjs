// Knowledge bases: documents that are read, cut and searched by meaning and by words.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startModels } from "../support/models/peer.mjs";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "../api/people.mjs";
import { expectLikeExample, node, tryNode } from "../api/trials.mjs";

let models, server, owner, credential;
before(async () => {
  models = await startModels();
  server = await startServer({ settings: models.settings });
  owner = await administrator(server);
  credential = await keyOf("openai");
});
after(async () => {
  await server?.stop();
  await models?.stop();
});

const keyOf = (product, api_key = models.keys[product]) =>
  owner.post("/v1/credential/create", {
    name: `${product} ${api_key}`,
    template: "llm-apikey",
    parameters: { product, api_key },
  });

const manual = `Restarting the server

Type "quenrift restart" and wait for a moment. Open runs go on by themselves.

Backups

Copy the folder "db" every night. 数据库每天夜间备份一次。

Prices

A licence costs nothing; a cup of coffee costs three euros.`;

async function add(name, content, more = {}) {
  const { fileId } = await owner.upload("/v1/user/upload", {}, name, content);
  return owner.post("/v1/rag/add_knowledge", {
    fileId,
    llmCredId: credential,
    db: "builtin-vec-db",
    chunkSize: 150,
    chunkOverlap: 10,
    ...more,
  });
}
const ask = (knowledge_id, query, more = {}) => tryNode(owner, "knowledge-retrieval", { knowledge_id, query, ...more });
const fetchBase = (id) => owner.get(`/v1/rag/knowledge/${id}`);

test("a question finds its passages, also in Chinese, and after a restart", async () => {
  const { id } = await add("manual.txt", manual, { topK: 1 });
  const usual = (await owner.get("/v1/agent/list")).list.find(({ isDefault }) => isDefault);
  assert.ok(usual.knowledges.includes(id), "its maker's agent can't look things up in it");
  const base = await fetchBase(id);
  assert.deepEqual(
    [base.name, base.filename, base.llmModel, base.llmServer],
    ["manual.txt", "manual.txt", "openai", ""],
  );
  assert.equal(base.filePath, `./space/${base.project}/knowledge/${base.collectionName}`);
  const { chunks } = await owner.get(`/v1/rag/knowledge_chunks/${id}`);
  assert.ok(chunks.length > 1 && chunks.every(({ content }) => content.length <= 150));

  const expect = async () => {
    for (const [question, answer] of [
      ["How do I restart the server?", /quenrift restart/],
      ["数据库备份", /每天夜间/],
      ["what costs a coffee", /three euros/],
    ]) {
      const { output, error } = await ask(id, question);
      assert.equal(error, "");
      assert.match(output.content, answer, question);
      expectLikeExample("ai/knowledge_retrieval", output);
      assert.equal(output.results.length, 1);
    }
  };
  await expect();
  await server.kill();
  // The index of the words is rebuilt from the bases.
  rmSync(join(server.folder, "fts"), { recursive: true });
  await server.start();
  await expect();

  assert.equal((await ask(id, "server", { top_k: 2 })).output.results.length, 2);
  assert.match((await ask(4711, "x")).error, /failed to get knowledge base \(id=4711\)/);
});

test("a document is read also when its provider wants a pause", async () => {
  models.busyUntil = Date.now() + 5000;
  const { id, error } = await add("patient.txt", `${manual} patient`);
  assert.equal(error, undefined);
  assert.ok(id);
});

const handbook = `Rentals. Bring an identity card and leave a deposit of 80 euros. You get it back when the bicycle is returned without damage.

Punctures. If you get a flat tyre on the way, call the number on the frame. Within the city somebody comes by with a van.

Brakes. Squealing brakes are usually only dirty. Wipe the discs with alcohol, and never put oil on them.

Locks. If you lose the key, we open the lock for 15 euros, provided that you can show the contract.

Routes. The path along the river is flat and suits beginners. The way across the hills climbs 600 metres into the gravel.

Vouchers. Gift vouchers are valid for three years and can be used in every shop. What is left can't be exchanged for money.

Inspections. A yearly inspection costs 49 euros and takes two days. It covers the gears, the bearings and a test ride.

Employees. Whoever is ill phones the manager before the shift begins. A doctor's note is needed from the third day on.`;

test("with a minimum match, telling words find a passage, and a question about something else finds none", async () => {
  const { id } = await add("handbook.txt", handbook, { scoreThreshold: 0.3, topK: 5 });
  for (const [question, answer] of [
    ["I have a flat tyre, who can help me?", /call the number/],
    ["Why do my brakes make such a noise?", /only dirty/],
    ["I lost my key, what now?", /we open the lock/],
    ["Which route is good for beginners?", /along the river/],
    ["How long is a gift voucher valid?", /three years/],
    ["When do I have to hand in a doctor's note?", /third day/],
    ["How do I bake sourdough bread?", /^$/],
    ["What does my printer want to show me by error 0x61?", /^$/],
    ["Can you translate this sentence into French?", /^$/],
  ])
    assert.match((await ask(id, question)).output.content, answer, question);
});

test("an article's number finds its row below the names of the columns, also in a long question", async () => {
  const rows = Array.from({ length: 300 }, (_, at) => [`BK-${7000 + at * 7}`, "Thermometer Terra", at, at * 2, at % 9]);
  const list = [["Article", "Name", "Dealer price", "Retail price", "Stock"], ...rows];
  const { id } = await add("prices.csv", list.map((row) => row.join(";")).join("\n"), { chunkSize: 400 });
  const { chunks } = await owner.get(`/v1/rag/knowledge_chunks/${id}`);
  assert.ok(chunks.length > 20 && chunks.every(({ content }) => content.length <= 400));
  for (const [number, ...cells] of [rows[0], rows[123], rows[299]])
    for (const question of [
      `Price of ${number}`,
      `My brother wants a thermometer like my Terra. What is the retail price of ${number}, and is it in stock?`,
    ]) {
      const [first] = (await ask(id, question, { top_k: 1 })).output.results;
      const lines = first.pageContent.split("\n");
      assert.equal(lines[0], list[0].join("\t"));
      assert.ok(lines.includes([number, ...cells].join("\t")), question);
    }
});

test("rows of a second table stand below its own names, also in a file with a short line", async () => {
  const parts = Array.from({ length: 60 }, (_, at) => `S-${at};${at + 20};${at + 3}`);
  const lines = ["Article;Price;Stock", 'BK-1 5";5;7', "Total;5", "", "Spare parts", "Article;Weight;Price", ...parts];
  const { id } = await add("parts.csv", lines.join("\n"), { chunkSize: 200 });
  const { chunks } = await owner.get(`/v1/rag/knowledge_chunks/${id}`);
  assert.match(chunks[0].content, /^Article\tPrice\tStock\nBK-1 5"\t5\t7\nTotal\t5/);
  for (const { content } of chunks.slice(1)) assert.match(content, /^Spare parts\nArticle\tWeight\tPrice\nS-/);
});

test("words answer until a document whose provider has changed is read again", async () => {
  const parameters = { product: "openai", api_key: models.keys.openai };
  const key = { name: "Changing", template: "llm-apikey", parameters };
  const llmCredId = await owner.post("/v1/credential/create", key);
  const { id } = await add("changing.txt", `${manual} Changing.`, { llmCredId });
  const outdated = async () => (await owner.post("/v1/rag/outdated_knowledge")).find((base) => base.id === id);
  assert.equal(await outdated(), undefined);
  for (const [product, isAble] of [
    ["kimi", false],
    ["qwen", true],
  ]) {
    const changed = { ...key, id: llmCredId, parameters: { product, api_key: models.keys[product] } };
    assert.equal((await owner.post("/v1/credential/modify", changed))?.error, undefined);
    assert.match((await ask(id, "restart the server")).output.content, /quenrift restart/);
    assert.match((await ask(id, "sourdough")).error, /no model for knowledge bases|made with/);
    const base = await outdated();
    assert.equal(Boolean((await owner.post("/v1/rag/update_knowledge", base)).error), !isAble);
  }
  assert.equal(await outdated(), undefined);
  assert.equal((await ask(id, "sourdough")).error, "");

  await owner.post("/v1/credential/delete", { ids: [llmCredId] });
  assert.match((await ask(id, "restart the server")).output.content, /quenrift restart/);
  const { error } = await owner.post("/v1/rag/update_knowledge", await outdated());
  assert.equal(error.text.key, "knowledge.no_key");
});

test("a document that the former version has read is searchable, and read again if it would be read otherwise", async () => {
  const { id } = await add("former.csv", "Article;Price\nBK-7;12");
  const text = await add("former.txt", `${manual} Former.`);
  for (const base of [id, text.id]) {
    const file = join(server.folder, (await fetchBase(base)).filePath, "meta.json");
    const { reading, ...meta } = JSON.parse(readFileSync(file, "utf8"));
    assert.equal(reading, 1);
    writeFileSync(file, JSON.stringify(meta));
  }
  assert.match((await ask(id, "What does BK-7 cost?")).output.content, /12/);
  const outdated = await owner.post("/v1/rag/outdated_knowledge");
  assert.deepEqual(
    [outdated.some((base) => base.id === id), outdated.some((base) => base.id === text.id)],
    [true, false],
  );
  await owner.post(
    "/v1/rag/update_knowledge",
    outdated.find((base) => base.id === id),
  );
  assert.ok(!(await owner.post("/v1/rag/outdated_knowledge")).some((base) => base.id === id));
});

test("whoever deletes a base learns which agents and nodes would miss it", async () => {
  const { id } = await add("missed.txt", `${manual} Missed.`);
  const apps = [
    node("start", "start-trigger", {}, "search"),
    node("search", "knowledge-retrieval", { knowledge_id: id, query: "x" }, "agent"),
    node("agent", "quenrift-agent", { knowledges: [id + 1, id] }),
  ];
  await owner.post("/v1/workflow/create", { name: "Support", desc: "", engine: "standard", apps });
  const usual = (await owner.get("/v1/agent/list")).list.find(({ isDefault }) => isDefault);
  assert.deepEqual(await owner.get(`/v1/rag/knowledge_users/${id}`), [
    usual.name,
    "Support › search",
    "Support › agent",
  ]);
  assert.deepEqual(await owner.get(`/v1/rag/knowledge_users/${id + 1}`), ["Support › agent"]);
});

test("two bases of one text share their files until the last one is deleted", async () => {
  const text = `${manual} Ask twice.`;
  const [first, second] = [await add("a.txt", text), await add("b.txt", text, { name: "Again" })];
  const other = await add("a.txt", text, { chunkSize: 300 });
  const [base, twin, different] = await Promise.all([first, second, other].map(({ id }) => fetchBase(id)));
  assert.equal(base.collectionName, twin.collectionName);
  assert.notEqual(base.collectionName, different.collectionName);

  const folder = join(server.folder, base.filePath);
  await owner.post("/v1/rag/delete_knowledge", { ids: [first.id] });
  assert.match((await ask(second.id, "restart the server")).output.content, /quenrift restart/);
  await owner.post("/v1/rag/delete_knowledge", { ids: [second.id] });
  assert.ok(!existsSync(folder));
  assert.match((await ask(other.id, "restart the server")).output.content, /quenrift restart/);
});

test("a document that is replaced or deleted leaves nothing, unless another base has it, too", async () => {
  const files = () =>
    execFileSync("grep", ["-rlis", "lapsed", join(server.folder, "space")], { encoding: "utf8" }).split("\n");
  const upload = async (text) => (await owner.upload("/v1/user/upload", {}, "terms.txt", text)).fileId;
  const { id } = await add("terms.txt", "Lapsed terms 0");
  const twin = await add("terms.txt", "Lapsed terms 0", { chunkSize: 300 });
  for (const number of [1, 2, 3]) {
    const wanted = { id, fileId: await upload(`Lapsed terms ${number}`), db: "builtin-vec-db" };
    assert.deepEqual(await owner.post("/v1/rag/update_knowledge", wanted), { id });
  }
  // Of each base its passages, the document beside them and the upload.
  assert.equal(files().filter(Boolean).length, 6);
  assert.equal((await owner.post("/v1/rag/update_knowledge", { id: twin.id, db: "builtin-vec-db" })).id, twin.id);
  await owner.post("/v1/rag/delete_knowledge", { ids: [id, twin.id] });
  assert.throws(files, "there is still a file");
  assert.equal(query(server, "select count(*) from upload_file where name='terms.txt'"), "0");
});

test("a workflow that reads a document by its path gets what has replaced it, also once the base is deleted", async () => {
  const script = { type: "cmd", code: "print(open('knowledge/tariff.txt').read())", snippet_operation: "copy" };
  const apps = [node("start", "start-trigger", {}, "read"), node("read", "python-script", script)];
  const { error } = await owner.post("/v1/workflow/create", { name: "Reader", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  const { id } = await add("tariff.txt", "A night costs 80 euros");
  const { filePath } = await fetchBase(id);
  const read = () => readFileSync(join(server.folder, filePath, "..", "tariff.txt"), "utf8");
  for (const text of ["A night costs 90 euros", "A night costs 95 euros"]) {
    const { fileId } = await owner.upload("/v1/user/upload", {}, "tariff.txt", text);
    assert.deepEqual(await owner.post("/v1/rag/update_knowledge", { id, fileId, db: "builtin-vec-db" }), { id });
    assert.equal(read(), text);
    assert.match((await ask(id, "What does a night cost?")).output.content, new RegExp(text));
  }
  // Also after its settings have changed, for which the document is read again.
  assert.deepEqual(await owner.post("/v1/rag/update_knowledge", { id, chunkSize: 300, db: "builtin-vec-db" }), { id });
  await owner.post("/v1/rag/delete_knowledge", { ids: [id] });
  assert.equal(read(), "A night costs 95 euros");
});

test("a document of which an agent is told by its path stays when the base is deleted", async () => {
  const told = (name) => `Look into knowledge/${name} first.`;
  const agent = await owner.post("/v1/agent/create", { name: "Desk", systemPrompt: told("rooms.txt") });
  assert.equal(agent.error, undefined);
  const task = { name: "Daily", taskPrompt: told("meals.txt"), scheduleType: "interval", intervalSeconds: 3600 };
  const { error } = await owner.post("/v1/agent/scheduled-tasks", { ...task, agentUid: agent.uid });
  assert.equal(error, undefined);
  for (const [name, stays] of [
    ["rooms.txt", true],
    ["meals.txt", true],
    ["pools.txt", false],
  ]) {
    const { id } = await add(name, `About ${name}`);
    const { filePath } = await fetchBase(id);
    await owner.post("/v1/rag/delete_knowledge", { ids: [id] });
    assert.equal(existsSync(join(server.folder, filePath, "..", name)), stays, name);
  }
});

test("a base can be read again whose document another base had until it was deleted meanwhile", async () => {
  const text = `${manual} Moved.`;
  const old = await add("moved.txt", text);
  models.busyUntil = Date.now() + 3000;
  const adding = add("moved.txt", text, { chunkSize: 300 });
  await pause(1000); // it has read the document
  await owner.post("/v1/rag/delete_knowledge", { ids: [old.id] });
  const { id } = await adding;
  assert.deepEqual(await owner.post("/v1/rag/update_knowledge", { id, db: "builtin-vec-db" }), { id });
});

test("a document may have any name", async () => {
  for (const name of ["chunks.json", "meta.json", `${"数".repeat(120)}.txt`, "bell\u0007.txt"]) {
    const { id, error } = await add(name, `${manual} Named ${name.length}.`);
    assert.equal(error, undefined, name);
    assert.match((await ask(id, "restart the server")).output?.content, /quenrift restart/, name);
  }
});

test("bases of one text under different settings can be made at once", async () => {
  const qwen = await keyOf("qwen");
  const text = `${manual} At once.`;
  const sizes = [150, 150, 400];
  const made = await Promise.all(
    sizes.map((chunkSize, at) => add("a.txt", text, { chunkSize, ...(at === 1 && { llmCredId: qwen }) })),
  );
  const counts = [];
  for (const { id } of made) {
    assert.match((await ask(id, "restart the server")).output?.content, /quenrift restart/);
    counts.push((await owner.get(`/v1/rag/knowledge_chunks/${id}`)).chunks.length);
  }
  assert.ok(counts[0] === counts[1] && counts[0] > counts[2], counts.join());
});

test("reading a document again mends a base whose files were harmed", async () => {
  for (const [what, harm] of Object.entries({
    shortened: (folder) => truncateSync(join(folder, "vectors.bin"), 100),
    removed: (folder) => rmSync(join(folder, "chunks.json")),
    garbled: (folder) => writeFileSync(join(folder, "meta.json"), "{nothing"),
    "led elsewhere": (folder) => {
      rmSync(folder, { recursive: true });
      symlinkSync("/etc", folder);
    },
  })) {
    const { id } = await add("a.txt", `${manual} Files ${what}.`);
    harm(join(server.folder, (await fetchBase(id)).filePath));
    assert.match((await ask(id, "restart the server")).error, /is damaged: index it again/, what);
    const settings = { chunkSize: 150, chunkOverlap: 10, db: "builtin-vec-db" };
    assert.deepEqual(await owner.post("/v1/rag/update_knowledge", { id, ...settings }), { id }, what);
    assert.match((await ask(id, "restart the server")).output?.content, /quenrift restart/, what);
  }
});

test("what can't be read or embedded leaves nothing behind, and the reason is told", async () => {
  const count = async () => (await owner.post("/v1/rag/knowledge_list")).total;
  const before = await count();
  const bad = await keyOf("openai", "planted-secret");
  const kimi = await keyOf("kimi");
  for (const [name, content, more, message] of [
    ["empty.txt", " \n", {}, /holds no text/],
    ["program", Buffer.from([0x7f, 0x45, 0x4c, 0x46, 0, 1, 2]), {}, /appears to be binary/],
    ["broken.pdf", "%PDF-1.7 nothing", {}, /PDF can't be read/],
    ["bomb.docx", "PK\x03\x04 nothing", {}, /document can't be read/],
    ["letter.txt", "{\\rtf1\\ansi Dear {\\b Ada}\\par}", {}, /appears to be RTF/],
    ["long.txt", "word ".repeat(50_000), { chunkSize: 1 }, /more than 100000 passages/],
    ["ok.txt", "Some text", { llmCredId: bad }, /401.*Incorrect API key/],
    ["ok.txt", "Some text", { llmCredId: kimi }, /no model for knowledge bases/],
    ["ok.txt", "Some text", { llmCredId: 4711 }, /invalid credential/],
  ]) {
    const { error } = await add(name, content, more);
    assert.match(error?.message ?? "no error", message, name);
  }
  assert.equal((await owner.post("/v1/rag/add_knowledge", { fileId: "none" })).error.code, "internalError");
  assert.equal(await count(), before);
  assert.ok(!server.output.includes("planted-secret"));
});

test("documents of each form are read", async () => {
  const folder = mkdtempSync("/tmp/quenrift-documents-");
  const zip = (name, files) => {
    for (const [path, content] of Object.entries(files)) {
      execFileSync("mkdir", ["-p", join(folder, path, "..")]);
      writeFileSync(join(folder, path), content);
    }
    execFileSync(
      "python3",
      ["-m", "zipfile", "-c", join(folder, name), ...new Set(Object.keys(files).map((path) => path.split("/")[0]))],
      { cwd: folder },
    );
    return readFileSync(join(folder, name));
  };
  const word = (root, content) =>
    `<w:${root} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${root}>`;
  const paragraph = (text, more = "") => `<w:p><w:r><w:t>${text}</w:t></w:r>${more}</w:p>`;
  const struck = (text) => `<w:p><w:r><w:rPr><w:strike/></w:rPr><w:t>${text}</w:t></w:r></w:p>`;
  const refer = (kind, id) => `<w:r><w:${kind}Reference w:id="${id}"/></w:r>`;
  const row = (...cells) => `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join("")}</w:tr>`;
  const trees = {
    "word/document.xml": word(
      "document",
      `<w:body>${paragraph("Trees &amp; bushes", refer("footnote", 2) + refer("endnote", 2))}
        <w:tbl>${row(paragraph("Tree"), paragraph("Height"), paragraph("Leaves"))}
          ${row(paragraph("Oak") + paragraph("(old)", refer("footnote", 3)), "<w:p/>", paragraph("lobed"))}
          ${row(`<w:tbl>${row(paragraph("Red"), paragraph("beech"))}</w:tbl><w:p/>`, paragraph("30 m"), "<w:p/>")}
        </w:tbl>${paragraph("grow", refer("footnote", 9))}${struck("not here")}</w:body>`,
    ),
    "word/footnotes.xml": word(
      "footnotes",
      `<w:footnote w:type="separator" w:id="-1"><w:p><w:r><w:separator/></w:r></w:p></w:footnote>
        <w:footnote w:id="2">${paragraph(" Not in pots.")}</w:footnote>
        <w:footnote w:id="3">${paragraph("Over 200 years.")}${paragraph("Protected.")}</w:footnote>`,
    ),
    "word/endnotes.xml": word("endnotes", `<w:endnote w:id="2">${paragraph("See the map.")}</w:endnote>`),
  };
  const treesText = `Trees & bushes
Not in pots.
See the map.
Tree\tHeight\tLeaves
Oak (old) Over 200 years. Protected.\t\tlobed
Red beech\t30 m\t
grow`;
  const stream = "BT /F1 24 Tf 72 720 Td (Rivers flow) Tj ET";
  const pdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>endobj
4 0 obj<</Length ${stream.length}>>stream
${stream}
endstream endobj
trailer<</Root 1 0 R>>`;
  const page = `<!doctype html><html><head><title>Fruit</title><style>p { color: red }</style></head><body>
    <script>document.write("<p>no</p>")</script><p>Apples &amp;
    <b>pears</b><table><tr><td>are<td>ripe<tr><td>in<td><del>June</del> may</table></body></html>`;
  for (const [name, content, expected] of [
    ["trees.docx", zip("trees.docx", trees), treesText],
    ["rivers.pdf", pdf, "Rivers flow"],
    ["old.txt", Buffer.from([0xca, 0xfd, 0xbe, 0xdd]), "数据"],
    ["western.txt", Buffer.from("Björn grüßt Köln", "latin1"), "Björn grüßt Köln"],
    ["page.html", page, "Fruit\n\nApples & pears\n\nare\tripe\nin\tmay"],
    ["wide.txt", Buffer.from("\ufeffWide", "utf16le"), "Wide"],
    ["about.md", "A PDF begins with %PDF-1.7.", "A PDF begins with %PDF-1.7."],
  ]) {
    const { id, error } = await add(name, content);
    assert.equal(error, undefined, name);
    const { chunks } = await owner.get(`/v1/rag/knowledge_chunks/${id}`);
    assert.equal(chunks[0].content, expected);
  }
  rmSync(folder, { recursive: true });
});

test("a base can be read again, and moved to a Qdrant server", async () => {
  const { id } = await add("move.txt", manual + " moved");
  const { fileId } = await fetchBase(id);
  await owner.post("/v1/rag/update_knowledge", { id, fileId, chunkSize: 60, topK: 2, db: "builtin-vec-db" });
  assert.deepEqual([(await fetchBase(id)).topK, (await fetchBase(id)).name], [2, "move.txt"]);
  assert.match((await ask(id, "restart the server")).output.content, /quenrift restart/);
  const settings = { fileId, chunkSize: 60, topK: 2, db: "builtin-vec-db" };
  await owner.post("/v1/rag/update_knowledge", { id, name: " Manual ", desc: "How to run it", ...settings });
  await owner.post("/v1/rag/update_knowledge", { id, ...settings });
  const { name, desc } = await fetchBase(id);
  assert.deepEqual([name, desc], ["Manual", "How to run it"]);
  await owner.post("/v1/rag/rename_knowledge", { id, name: " Handbook " });
  assert.deepEqual([(await fetchBase(id)).name, (await fetchBase(id)).desc], ["Handbook", desc]);

  const collections = new Map();
  const cosine = (a, b) => a.reduce((sum, number, at) => sum + number * b[at], 0);
  let isBroken = false;
  const qdrant = await startService(({ method, path, body }) => {
    if (isBroken && path.endsWith("/points")) return { status: 500 };
    const [, name, rest = ""] = path.match(/^\/collections\/([^/]+)(.*)$/);
    if (method === "DELETE") return { status: collections.delete(name) ? 200 : 404 };
    if (rest === "") collections.set(name, []);
    else if (method === "PUT") collections.get(name).push(...JSON.parse(body).points);
    else {
      const { query, limit, filter } = JSON.parse(body);
      const only = filter?.must[0].has_id;
      const points = collections
        .get(name)
        .filter((point) => !only || only.includes(point.id))
        .map((point) => ({ id: point.id, score: cosine(point.vector, query) }))
        .sort((a, b) => b.score - a.score);
      return { result: { points: points.slice(0, limit) } };
    }
    return {};
  });
  try {
    const there = { dbServer: qdrant.url, db: "qdrant", llmServer: models.url.ollama, llmModel: "nomic" };
    const moved = await owner.post("/v1/rag/update_knowledge", { id, chunkSize: 100, topK: 1, ...there });
    assert.equal(moved.error, undefined);
    assert.equal(collections.size, 1);
    assert.match((await ask(id, "restart the server")).output.content, /quenrift restart/);

    // What was there stays until the new one is whole.
    isBroken = true;
    assert.ok((await owner.post("/v1/rag/update_knowledge", { id, chunkSize: 200, ...there })).error);
    isBroken = false;
    assert.match((await ask(id, "restart the server")).output.content, /quenrift restart/);
    assert.equal((await owner.post("/v1/rag/update_knowledge", { id, chunkSize: 200, topK: 1, ...there })).id, id);
    assert.match((await ask(id, "restart the server")).output.content, /quenrift restart/);
    await owner.post("/v1/rag/delete_knowledge", { ids: [id] });
    assert.equal(collections.size, 0);
  } finally {
    await qdrant.stop();
  }
});

test("a base belongs to its project", async () => {
  const { id } = await add("mine.txt", manual);
  const stranger = await colleague(server, owner, "stranger");
  for (const answer of [
    await stranger.get(`/v1/rag/knowledge/${id}`),
    await stranger.get(`/v1/rag/knowledge_chunks/${id}`),
    await stranger.post("/v1/rag/delete_knowledge", { ids: [id] }),
  ])
    assert.equal(answer.error.code, "permissionDenied");
  assert.equal((await fetchBase(id)).id, id);
});

test("a provider that is silent holds up no other requests", { timeout: 60_000 }, async () => {
  const silent = await startService(() => new Promise(() => {}));
  const other = await startServer({ settings: `OpenAiApiUrl = ${silent.url}` });
  try {
    const person = await administrator(other);
    const parameters = { product: "openai", api_key: "key" };
    const llmCredId = await person.post("/v1/credential/create", { name: "Ours", template: "llm-apikey", parameters });
    const { fileId } = await person.upload("/v1/user/upload", {}, "a.txt", manual);
    // More than the server has threads for requests.
    for (let at = 0; at < 270; ++at) person.post("/v1/rag/add_knowledge", { fileId, llmCredId }).catch(() => {});
    while (silent.requests.length < 8) await new Promise((resolve) => setTimeout(resolve, 20));
    assert.equal((await person.post("/v1/rag/knowledge_list")).total, 0);
  } finally {
    await other.stop();
    await silent.stop();
  }
});
