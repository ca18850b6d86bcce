import assert from "node:assert/strict";
import { createRequire } from "node:module";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { expectLikeExample, node, stopNode, tryNode, until } from "../api/trials.mjs";

const { Feed } = createRequire(new URL("../../web/package.json", import.meta.url))("feed");

let server;
let owner;
let site;
// The answer for each path: a text, or a function that makes it.
const pages = {};

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  site = await startService(async ({ path }) => {
    const page = pages[path];
    return page === undefined ? undefined : { text: typeof page === "function" ? await page() : page };
  });
});
after(async () => {
  await server?.stop();
  await site?.stop();
});

function feedOf(numbers) {
  const author = { name: "Ada", email: "ada@a.example", link: "https://a.example/ada" };
  const feed = new Feed({
    title: "Fruit & more",
    description: "What is ripe",
    id: "https://a.example/",
    link: "https://a.example/",
    language: "en",
    copyright: "Ada",
    updated: new Date("2026-03-02T09:05:07Z"),
    feedLinks: { json: "https://a.example/json", atom: "https://a.example/atom" },
    author,
  });
  for (const number of numbers)
    feed.addItem({
      title: `Entry ${number} <b>`,
      id: `https://a.example/${number}`,
      link: `https://a.example/${number}?a=1&b=2`,
      description: "short",
      content: "<p>all &amp; more</p>",
      author: [author],
      date: new Date("2026-03-02T09:05:07Z"),
      image: "https://a.example/picture.png",
    });
  return feed;
}

const formats = { rss: "rss2", atom: "atom1", json: "json1" };

test("feeds of each format are read as a generator writes them", async () => {
  for (const [type, write] of Object.entries(formats)) {
    pages[`/${type}`] = feedOf([1, 2])[write]();
    const { output, error } = await tryNode(owner, "read-rss-feed", { feed: ` ${site.url}/${type} ` });
    assert.equal(error ?? "", "", type);
    assert.deepEqual([output.feedType, output.title, output.link], [type, "Fruit & more", "https://a.example/"]);
    assert.deepEqual(
      output.items.map(({ title, link }) => [title, link]),
      [1, 2].map((number) => [`Entry ${number} <b>`, `https://a.example/${number}?a=1&b=2`]),
    );
    const [item] = output.items;
    assert.deepEqual([item.description, item.content], ["short", "<p>all &amp; more</p>"], type);
    assert.equal(new Date(item.publishedParsed ?? item.updatedParsed).getTime(), Date.parse("2026-03-02T09:05:07Z"));
  }
});

test("a feed that can't be read fails in words", async () => {
  pages["/deep"] = "<a>".repeat(200_000);
  pages["/items"] = `<rss><channel>${"<item/>".repeat(200_000)}</channel></rss>`;
  pages["/large"] = `<rss><channel><title>${"x".repeat(21 << 20)}</title></channel></rss>`;
  const cases = [
    [`${site.url}/none`, "parse feed error:http error: 404 Not Found"],
    ["HTTP://a.example/feed", "parse feed error:Failed to detect feed type"],
    ["<html><body>Moved</body></html>", "parse feed error:Failed to detect feed type"],
    [`${site.url}/items`, "parse feed error:more than 100000 entries"],
    [`${site.url}/deep`, "parse feed error:"],
    [`${site.url}/large`, "parse feed error:"],
  ];
  const answers = await Promise.all(cases.map(([feed]) => tryNode(owner, "read-rss-feed", { feed })));
  for (const [at, [feed, text]] of cases.entries()) assert.ok((answers[at].error ?? "").includes(text), feed);
});

test("a stop ends the wait for a feed", async () => {
  pages["/stall"] = () => new Promise(() => {});
  const isAsked = () => site.requests.some(({ path }) => path === "/stall");
  await stopNode(owner, isAsked, "read-rss-feed", { feed: `${site.url}/stall` });
});

const watching = (feeds, settings = {}) => ({
  name: "Watch",
  desc: "",
  engine: "standard",
  enabled: true,
  apps: [node("news", "rss-trigger", { feeds, expr: "* * * * * *", opml: "", only_today: false, ...settings })],
});

async function save(document) {
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return id;
}

// The links that the workflow's finished runs have got.
function linksOf(id) {
  const rows = query(
    server,
    `select a.apps from app_inst a join execution e on e.uid=a.execution_uid
     where e.workflow_id=${id} and e.status='done' order by e.id`,
  );
  return rows
    .split("\n")
    .filter(Boolean)
    .flatMap((row) => JSON.parse(row).runtime.output[0])
    .map(({ Link }) => Number(Link.match(/(\d+)\?/)[1]));
}

test("each new entry comes once, also when the server is killed while it reads", async () => {
  let latest = 5;
  const from = (first) => Array.from({ length: latest - first + 1 }, (_, at) => first + at);
  // The last feed takes a while, so that a kill often meets a run that has read the others.
  pages["/news"] = () => feedOf(from(1)).rss2();
  pages["/late"] = async () => {
    await pause(200);
    return feedOf(from(3)).atom1();
  };
  const opml = `<opml version="2.0"><body><outline text="a" xmlUrl="${site.url}/late"/></body></opml>`;
  const id = await save(watching(`${site.url}/news, ${site.url}/none`, { opml }));
  assert.equal((await owner.post("/v1/workflow/cron_list", {})).total, 0);
  await until(() => linksOf(id).length >= 5, "the first look");

  for (let cut = 0; cut < 5; ++cut) {
    latest += 3;
    await pause(900 + 500 * Math.random());
    await server.kill();
    await server.start();
  }
  latest += 1;
  await until(() => linksOf(id).length >= latest, `only ${linksOf(id)} of ${latest}`);
  await pause(2000);
  assert.deepEqual(
    linksOf(id).sort((a, b) => a - b),
    from(1),
  );

  await owner.post("/v1/workflow/enabled", { id });
  await pause(1500);
  const asked = site.requests.length;
  await pause(2000);
  assert.equal(site.requests.length, asked);
});

const entries = (id) =>
  query(server, `select a.apps from app_inst a join execution e on e.uid=a.execution_uid where e.workflow_id=${id}`)
    .split("\n")
    .filter(Boolean)
    .flatMap((row) => JSON.parse(row).runtime.output?.[0] ?? []);
const titles = (id) => entries(id).map(({ Title }) => Title);

test("an entry in which a feed is cut off comes with the next reading, and whole", async () => {
  const item = (name) => `<item><title>${name}</title><link>https://a.example/${name}</link></item>`;
  const whole = `<rss version="2.0"><channel>${item("first")}${item("second")}</channel></rss>`;
  pages["/cut"] = whole.slice(0, whole.indexOf("cond</link>"));
  const id = await save(watching(`${site.url}/cut`));
  await until(() => titles(id).length > 0, "the first look");
  pages["/cut"] = whole;
  await until(() => titles(id).length > 1, "the second entry is lost");
  assert.deepEqual(
    entries(id).map(({ Title, Link }) => [Title, Link]),
    ["first", "second"].map((name) => [name, `https://a.example/${name}`]),
  );
  await owner.post("/v1/workflow/enabled", { id });
});

test("entries that share the address of a page come once, whichever of them the feed still has", async () => {
  const show = (names) => {
    const items = names.map((name) => `<item><title>${name}</title><link>https://a.example/page</link></item>`);
    pages["/shared"] = `<rss version="2.0"><channel>${items.join("")}</channel></rss>`;
  };
  show(["B", "A"]);
  const id = await save(watching(`${site.url}/shared`));
  await until(() => titles(id).length === 2, "the first look");
  show(["B"]);
  const asked = site.requests.length;
  await until(() => site.requests.length > asked + 1, "nobody looks any more");
  show(["C", "B"]);
  await until(() => titles(id).includes("C"), "the new entry is lost");
  assert.deepEqual(titles(id).sort(), ["A", "B", "C"]);
  expectLikeExample("triggers/rss_trigger", entries(id)[0]);
  await owner.post("/v1/workflow/enabled", { id });
});

test("without a new entry, a run ends with its look into the feeds", async () => {
  pages["/still"] = feedOf([1]).rss2();
  const document = watching(`${site.url}/still`);
  document.apps[0].connections = ["tell"];
  const id = await save({ ...document, apps: [...document.apps, node("tell", "do-nothing")] });
  const count = (name) =>
    query(
      server,
      `select count(*) from app_inst a join execution e on e.uid=a.execution_uid
       where e.workflow_id=${id} and e.status='done' and a.node_id='${name}'`,
    );
  const latest = async () => {
    const [{ uid }] = (await owner.post("/v1/execution/list", { workflowId: id, limit: 1, offset: 0 })).list;
    return (await owner.post("/v1/execution/get", { uid })).apps[0].runtime?.parameters ?? {};
  };
  await until(() => Number(count("news")) >= 3, "nobody looks any more");
  await until(async () => (await latest()).nothing_new, "nobody hears that nothing is new");
  delete pages["/still"];
  let parameters;
  await until(async () => (parameters = await latest()).unread, "nobody hears that the feed is gone");
  assert.equal(parameters.nothing_new, undefined);
  await owner.post("/v1/workflow/enabled", { id });
  assert.equal(count("tell"), "1");
});
