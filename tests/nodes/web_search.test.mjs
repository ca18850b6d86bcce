// Searching the web: the setting of a project, the two search APIs, and the server's own browser.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";

let site, server, owner;
// The pages of the search engines by path, and the answers of the search APIs.
const pages = {};

before(async () => {
  site = await startService(({ path, query, body }) => {
    const answer = pages[path];
    return typeof answer === "function" ? answer(query, body && JSON.parse(body)) : answer;
  });
  const names = ["YuanbaoSearch", "DeepSeekSearch", "Bing", "Sogou", "Baidu", "So", "DuckDuckGo", "Google"];
  server = await startServer({
    settings: names.map((name) => `${name}Url=${site.url}/${name.toLowerCase()}`).join("\n"),
  });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  await site?.stop();
});

const trySearch = (body) => owner.post("/v1/user/test_web_search_setting", body);
const page = (content) => ({ type: "text/html", text: `<!doctype html><meta charset="utf-8"><body>${content}</body>` });

test("a setting is kept, its key only shown by its ends", async () => {
  const read = () => owner.post("/v1/user/get_web_search_setting");
  const first = await read();
  assert.deepEqual([first.provider, first.fallbackBrowser, first.yuanbao.timeout_sec], ["browser", true, 20]);
  const store = (body) => owner.post("/v1/user/set_web_search_setting", body);
  assert.deepEqual(await store({ provider: " Yuanbao", apiKey: "planted-secret", yuanbao: { cnt: 10 } }), {});
  assert.deepEqual(await store({ provider: "yuanbao", browser: { engines: [" Google ", "google", "yahoo", ""] } }), {});
  const { provider, credentialConfigured, apiKeyMaskedByProvider, browser } = await read();
  assert.deepEqual(
    [provider, credentialConfigured, apiKeyMaskedByProvider],
    ["yuanbao", true, { yuanbao: "pla****cret", deepseek: "" }],
  );
  assert.deepEqual(browser.engines, ["google"]);

  for (const [wrong, message] of [
    [{ yuanbao: { mode: 3 } }, "Mode 仅支持 0/1/2"],
    [{ yuanbao: { cnt: 15 } }, "Cnt 仅支持 10/20/30/40/50"],
    [{ yuanbao: { freshness: "d31" } }, "Freshness 格式不正确，示例：d3 / m1 / y2 / 2026-01-01"],
    [{ yuanbao: { industry: "art" } }, "Industry 仅支持 gov/news/acad/finance"],
    [{ deepseek: { count: 51 } }, "DeepSeek 返回条数仅支持 0~50"],
    [{ browser: { engine_timeout_sec: 301 } }, "单引擎超时不能超过 300 秒"],
    [{ provider: "browser", apiKey: "x" }, "保存 API Key 失败：provider does not need api_key"],
  ])
    assert.deepEqual((await store(wrong)).error, { code: "requestError.invalidParams", message });
  assert.ok(!server.output.includes("planted-secret"));
});

test("the search APIs are asked with the options that are set", async () => {
  const found = (title) => ({ title, url: "https://a.example/", site: "a.example", date: "2026-03-02", score: 1 });
  pages["/yuanbaosearch/SearchPro"] = (_, { Query }) =>
    Query === "bad"
      ? { Response: { Error: { Code: "AuthFailure", Message: "no such key" }, RequestId: "2" } }
      : {
          Response: {
            RequestId: "1",
            Pages: [
              JSON.stringify({ ...found(Query), passage: "words" }),
              JSON.stringify({ ...found("script"), url: "javascript:alert(1)" }),
            ],
          },
        };
  const yuanbao = { provider: "yuanbao", apiKey: "key-1", keyword: "trees", yuanbao: { cnt: 10, site: "a.example" } };
  const { engine, total, requestId, items } = await trySearch(yuanbao);
  assert.deepEqual([engine, total, requestId], ["yuanbao", 1, "1"]);
  assert.deepEqual(items[0], {
    title: "trees",
    url: "https://a.example/",
    snippet: "words",
    site: "a.example",
    date: "2026-03-02",
  });
  const { headers, body } = site.requests.at(-1);
  assert.equal(headers.authorization, "Bearer key-1");
  assert.deepEqual(JSON.parse(body), { Query: "trees", Cnt: 10, Site: "a.example" });
  assert.match(
    (await trySearch({ ...yuanbao, keyword: "bad" })).error.message,
    /^搜索失败：.*AuthFailure: no such key/,
  );

  pages["/deepseeksearch/tools/search"] = {
    results: [{ ...found("x"), snippet: "s", summary: "longer", site_name: "a" }],
  };
  const deep = await trySearch({ provider: "deepseek", apiKey: "key-1", keyword: "y".repeat(200) });
  assert.deepEqual([deep.items[0].snippet, deep.items[0].site], ["longer", "a"]);
  assert.deepEqual(JSON.parse(site.requests.at(-1).body), { query: "y".repeat(128) });
  assert.match((await trySearch({ provider: "deepseek" })).error.message, /^尚未配置 API Key：/);
});

test("the server's browser reads the engines' pages, one after the other", async () => {
  const engines = (...list) => ({
    provider: "browser",
    browser: { engines: list, auto_skip_intl: false, engine_timeout_sec: 5 },
  });
  const target = Buffer.from("https://b.example/page?x=1").toString("base64url");
  pages["/bing/search"] = (query) =>
    page(`<ol><li class="b_algo"><h2><a href="/ck/a?u=a1${target}">About ${query.get("q")}</a></h2><p>Good words</p></li>
      <li class="b_algo"><h2><a href="javascript:alert(1)">Bad</a></h2></li></ol>`);
  pages["/google/search"] = page("Our systems have detected unusual traffic");
  pages["/baidu/s"] = page("抱歉，没有找到相关的网页");
  pages["/sogou/web"] = page(`<script>alert("Cookies!")</script><h3><a href="https://c.example/">Elsewhere</a></h3>`);
  pages["/so/s"] = page("");
  // Some engines first send a page that leads on.
  pages["/duckduckgo/html/"] = (query) =>
    query.has("on")
      ? page(`<div class="result"><a href="https://d.example/">At last</a></div>`)
      : page(`<script>setInterval(() => location.replace(location.href + "&on=1"), 50)</script>`);

  const found = await trySearch({ ...engines("google", "bing"), keyword: "trees & more" });
  assert.equal(found.engine, "bing", JSON.stringify(found));
  assert.deepEqual(found.items, [
    {
      title: "About trees & more",
      url: "https://b.example/page?x=1",
      snippet: "Good words",
      site: "b.example",
      date: "",
    },
  ]);
  assert.equal((await trySearch(engines("sogou"))).items[0].url, "https://c.example/");
  assert.equal((await trySearch(engines("duckduckgo"))).items?.[0].title, "At last");
  assert.deepEqual((await trySearch(engines("baidu"))).items, []);
  const { message } = (await trySearch(engines("google", "so"))).error;
  assert.match(message, /^搜索失败：Google: it wants to see a person; 360 搜索: /);
});
