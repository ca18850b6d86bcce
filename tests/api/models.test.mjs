// A project's choice of language models, and what their providers offer.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";

let models, server, owner;
before(async () => {
  models = await startModels();
  server = await startServer({ settings: models.settings });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  models?.stop();
});

const read = async () => (await owner.post("/v1/user/get_llm_setting")).providers;
const store = (providers) => owner.post("/v1/user/set_llm_setting", { providers });
const setting = (defaultModel, more) => ({ defaultModel, visionModel: "", fastModel: "", maxOutputTokens: 0, ...more });

test("a project's settings are kept by provider, the one it uses first", async () => {
  assert.deepEqual(await read(), {});
  const glm = setting("glm-5.2", { visionModel: "glm-4.6v", maxOutputTokens: -5 });
  assert.deepEqual(await store({ glm }), {});
  await store({ nobody: setting("x") });
  assert.deepEqual(await read(), { nobody: setting("x"), glm: { ...glm, maxOutputTokens: 0 } });

  await store({ glm: { defaultModel: "glm-4.7-flash" } });
  assert.deepEqual(Object.entries(await read()), [
    ["glm", setting("glm-4.7-flash")],
    ["nobody", setting("x")],
  ]);
  // What is sent unchanged beside others isn't chosen anew.
  await store({ glm: setting("glm-4.7-flash"), nobody: setting("x") });
  assert.deepEqual(Object.keys(await read()), ["glm", "nobody"]);

  for (const body of ["{", '{"providers": {"glm": {"maxOutputTokens": "many"}}}']) {
    const { error } = await owner.post("/v1/user/set_llm_setting", body);
    assert.equal(error.code, "requestError.invalidParams");
    assert.match(error.message, /^Invalid parameters:./);
  }
});

test("a stored key is refused as its provider does, and by nobody who can't be reached", async () => {
  const check = async (api_key) => {
    const parameters = { product: "openai", api_key };
    const credId = await owner.post("/v1/credential/create", { name: api_key, template: "llm-apikey", parameters });
    return owner.post("/v1/rag/check_key", { credId });
  };
  assert.deepEqual(await check(models.keys.openai), {});
  const { text } = (await check("planted-key")).error;
  assert.equal(text.key, "credentials.key_refused");
  assert.match(text.values.cause, /Incorrect API key provided/);
  models.replies.push({ status: 503 });
  assert.deepEqual(await check(models.keys.openai), {});
});

test("a provider's models are listed with the project's key", async () => {
  const add = (product, api_key) =>
    owner.post("/v1/credential/create", { name: product, template: "llm-apikey", parameters: { product, api_key } });
  const list = async (llm, credId, more) => owner.post("/v1/rag/model_list", { llm, credId, ...more });
  for (const [llm, expected] of [
    ["kimi", ["kimi-k3", "kimi-k2.6"]],
    ["openrouter", ["openrouter/auto", "openrouter/small"]],
  ]) {
    assert.deepEqual(await list(llm, await add(llm, models.keys[llm])), { list: expected });
    const { error } = await list(llm, await add(llm, "planted-secret"));
    assert.deepEqual(error, { code: "internalError", message: "Incorrect API key provided" });
  }
  assert.equal((await list("kimi", 4711)).error.code, "internalError");
  assert.deepEqual(await list("ollama", 0, { serverUrl: models.url.ollama }), { list: ["llama3:latest"] });
  assert.deepEqual(await list("ollama"), { list: ["llama3:latest"] });
  assert.deepEqual(await list("ollama", 0, { serverUrl: "http://127.0.0.1:1" }), { list: null });
  assert.ok(!server.output.includes("planted"));
});
