// An agent looks things up on the web and in the project's knowledge.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { query } from "../api/people.mjs";
import { startService } from "../support/outside.mjs";
import { callTools, startChats } from "./chats.mjs";

let models, server, owner, stop, site;
before(async () => {
  const page = `<!doctype html><ol><li class="b_algo"><h2><a href="https://a.example/">About trees</a></h2><p>Good words</p></li></ol>`;
  const found = JSON.stringify({ title: "A wood", url: "https://a.example/", passage: "", site: "", date: "" });
  site = await startService(({ path, body }) => {
    if (path === "/bing/search") return { type: "text/html", text: page };
    if (!body) return {}; // the browser asks for more than the page
    const { Query, Cnt } = JSON.parse(body);
    if (Query === "woods") return { Response: { Pages: Array(Cnt).fill(found) } };
    return { Response: { Error: { Code: "Busy", Message: "" } } };
  });
  const settings = `YuanbaoSearchUrl=${site.url}/yuanbao\nBingUrl=${site.url}/bing`;
  ({ models, server, owner, stop } = await startChats({ settings }));
});
after(async () => {
  await stop?.();
  await site?.stop();
});

const call = async (name, args) => (await callTools(models, owner, [[name, args]])).read[0];

test("another search engine helps out when the project's own fails", async () => {
  const set = (setting) =>
    owner.post("/v1/user/set_web_search_setting", {
      provider: "yuanbao",
      apiKey: "planted-secret",
      browser: { engines: ["bing"] },
      ...setting,
    });
  await set({ fallbackBrowser: true });
  assert.equal(
    await call("web_search", { keyword: " trees " }),
    `[web_search] for keyword 'trees' is executed.
Result:
Search Engine: bing

Keyword: trees

Total Results: 1 (showing 1)

[1] About trees
    URL: https://a.example/
    Good words


Error: <nil>`,
  );
  await set({ fallbackBrowser: false });
  assert.match(await call("web_search", { keyword: "trees", limit: 3 }), /Result:\n\nError: web search failed: .*Busy/);
  assert.match(await call("web_search", { keyword: " " }), /Result:\n\nError: keyword is required$/);
  const { providers } = await owner.post("/v1/user/get_web_search_usage");
  assert.deepEqual([providers.yuanbao.totalFail, providers.browser.totalSuccess], [2, 1]);
});

test("an agent gets as many results as the project has chosen, unless it asks for fewer", async () => {
  const yuanbao = { cnt: 20 };
  await owner.post("/v1/user/set_web_search_setting", { provider: "yuanbao", apiKey: "planted-secret", yuanbao });
  assert.match(await call("web_search", { keyword: "woods" }), /showing 20\)/);
  assert.match(await call("web_search", { keyword: "woods", limit: 3 }), /showing 3\)/);
});

test("an agent gets as many passages as the knowledge base says, unless it asks for more", async () => {
  const parameters = { product: "openai", api_key: models.keys.openai };
  const llmCredId = await owner.post("/v1/credential/create", { name: "E", template: "llm-apikey", parameters });
  const text = Array.from({ length: 40 }, (_, at) => `Paragraph ${at} is about a wood.`).join("\n\n");
  const { fileId } = await owner.upload("/v1/user/upload", {}, "woods.txt", text);
  const { id } = await owner.post("/v1/rag/add_knowledge", { fileId, llmCredId, chunkSize: 60, topK: 7 });
  query(server, `update agent set knowledges='[${id}]'`);
  const search = (more) => call("search_knowledge", { knowledge_id: `${id}`, query: "a wood", ...more });
  assert.match(await search(), /Found 7 results/);
  assert.match(await search({ top_k: 9 }), /Found 9 results/);
});

test("a knowledge base answers with its passages", async () => {
  const llmCredId = await owner.post("/v1/credential/create", {
    name: "Embeddings",
    template: "llm-apikey",
    parameters: { product: "openai", api_key: models.keys.openai },
  });
  const { fileId } = await owner.upload("/v1/user/upload", {}, "prices.txt", "A licence costs nothing.");
  const { id } = await owner.post("/v1/rag/add_knowledge", { fileId, llmCredId, db: "builtin-vec-db", name: "Prices" });
  query(server, `update agent set knowledges='[${id}]'`);
  const asked = "What does a licence cost?";
  const escaped = asked.replace("?", "\\?");
  assert.match(
    await call("search_knowledge", { knowledge_id: `${id}`, query: asked }),
    new RegExp(
      `^The knowledge search is executed\\.\nOutput:\nFound 1 results in knowledge base 'Prices' \\(ID: ${id}\\) for query: ${escaped}\n\n--- Result 1 \\(Score: 0\\.\\d{4}\\) ---\nA licence costs nothing\\.\n\n\nError:<nil>$`,
    ),
  );
  // Another provider was chosen, with which the document hasn't been read: its words answer.
  const parameters = { product: "deepseek", api_key: models.keys.deepseek };
  await owner.post("/v1/credential/modify", { id: llmCredId, name: "Embeddings", template: "llm-apikey", parameters });
  assert.match(
    await call("search_knowledge", { knowledge_id: `${id}`, query: asked }),
    /--- Result 1 ---\nA licence costs nothing\.\n\n\nError:<nil>$/,
  );
  assert.match(
    await call("search_knowledge", { knowledge_id: "abc", query: asked }),
    /Output:\nNo results found\.\nError:failed to get knowledge base \(id=0\): /,
  );
});
