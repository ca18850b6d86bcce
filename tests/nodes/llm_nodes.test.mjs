// Nodes that ask language models.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "../api/people.mjs";
import { endOfRun, node, stopNode, tryNode } from "../api/trials.mjs";

let models, server, owner;
before(async () => {
  models = await startModels();
  server = await startServer({ settings: models.settings });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  await models?.stop();
});

const add = (template, parameters) =>
  owner.post("/v1/credential/create", { name: JSON.stringify(parameters), template, parameters });
const messagesOf = ({ messages }) => messages.map(({ role, text }) => [role, text]);

test("a model answers, and a failure says why", async () => {
  const cred = await add("llm-apikey", { product: "qwen", api_key: models.keys.qwen, temperature: 0.5 });
  models.replies.push({ text: "Blue." });
  const ask = {
    cred,
    model: "auto",
    system_message: "Be brief.",
    input: " Which colour has {{start.output.0.what}}? ",
  };
  assert.deepEqual(await tryNode(owner, "llm", ask, { what: "the sky" }), {
    output: {
      content: "Blue.",
      history: [
        { role: "system", content: "Be brief." },
        { role: "user", content: "Which colour has the sky?" },
      ],
    },
    error: "",
  });
  assert.equal(models.questions.at(-1).body.temperature, 0.5);

  models.replies.push({ status: 429, error: "slow down" });
  const refused = await tryNode(owner, "llm", { ...ask, model: "qwen-max\n" }); // as a script prints it
  assert.equal(models.questions.at(-1).body.model, "qwen-max");
  assert.match(refused.error, /^POST ".*": 429 .*slow down/);
  assert.equal(refused.reason.code, "model_limit");
  models.replies.push({ text: "a b c d", breakAfter: 2 });
  assert.match((await tryNode(owner, "llm", ask)).error, /EOF|broke|closed/i);
  assert.match((await tryNode(owner, "llm", { cred: 4711, input: "x" })).error, /invalid credential id:4711/);

  const before = models.questions.length;
  models.replies.push({ text: "a b c d", stallAfter: 1 });
  await stopNode(owner, () => models.questions.length > before, "llm", ask);
});

test("half an answer, or one without a word, is a failure", async () => {
  const cred = await add("llm-apikey", { product: "qwen", api_key: models.keys.qwen });
  const cases = [
    [{ text: "It doesn't", stop: "length" }, "model_length", "It doesn't"],
    [{ text: "", reasoning: "They ask", stop: "length" }, "model_length", ""],
    [{ text: "", reasoning: "They ask whether it fits." }, "model_silent", ""],
    [{ text: "<think>They ask whether it fits.</think>\n" }, "model_silent", ""],
  ];
  for (const [reply, code, content] of cases) {
    models.replies.push(reply);
    const { output, reason } = await tryNode(owner, "llm", { cred, input: "Does it fit?" });
    assert.deepEqual([reason?.code, output.content], [code, content]);
  }
});

test("a node remembers what one person has said to it, and sums it up when it grows long", async () => {
  const cred = await add("llm-apikey", { product: "glm", api_key: models.keys.glm });
  const memory = { cred, enable_conversion_history: true, chat_history_rounds: 2 };
  const talk = async (person, workflowId, input, more = {}) => {
    const given = { module: "m", function: "f", method: "POST", debug_data: "{}" };
    const apps = [node("start", "async-api", given, "work"), node("work", "llm", { ...memory, ...more, input })];
    const document = { workflowId, name: "Chat", desc: "", engine: "standard", apps };
    const { uid } = await person.post("/v1/workflow/test", document);
    assert.equal((await endOfRun(person, uid)).status, "done");
  };
  const apps = [node("start", "async-api", { module: "m", function: "chat", method: "POST" })];
  const { id: workflowId } = await owner.post("/v1/workflow/create", {
    name: "Chat",
    desc: "",
    engine: "standard",
    apps,
  });
  assert.ok(workflowId > 0);

  for (const text of ["one", "two"]) await talk(owner, workflowId, text);
  // Earlier versions kept each prompt in the log of its answer.
  query(server, `update llm_chat_history set log='{"messages": []}' where role='assistant'`);
  await talk(owner, workflowId, "three");
  assert.deepEqual(messagesOf(models.questions.at(-1)).slice(-3), [
    ["user", "two"],
    ["assistant", "You said: two"],
    ["user", "three"],
  ]);

  const { total, list } = await owner.post("/v1/workflow/chat_history", { workflowId, appInstId: "work" });
  assert.equal(total, 6);
  assert.deepEqual([list[0].content, list[5].content], ["one", "You said: three"]);
  const { executionUid } = list[5];
  const one = await owner.post("/v1/workflow/chat_history", { executionUid, appInstId: "work" });
  assert.ok(one.list.some(({ content }) => content === "three"));
  const { error } = await owner.post("/v1/workflow/chat_history", { workflowId });
  assert.equal(error.message, "Parameter：appInstId, error reason：it is required");
  const reader = await colleague(server, owner, "reader");
  assert.equal((await reader.post("/v1/workflow/chat_history", { workflowId, appInstId: "work" })).total, 0);

  // Eight long messages are more than the model takes: the oldest become a summary.
  const long = "word ".repeat(8000);
  models.answer = ({ messages }) => ({
    text: messages[0].text.startsWith("You are a conversation memory") ? "They counted." : "Yes.",
  });
  for (let at = 0; at < 8; ++at) await talk(owner, workflowId, long, { enable_memory_compression: true });
  const sent = messagesOf(models.questions.at(-1));
  const summary = sent.findIndex(([, text]) => text.startsWith("<conversation_summary>\nThey counted."));
  assert.equal(summary, 0, "what it stands for was said first");
  assert.equal(sent[summary + 1][0], "assistant");
  assert.ok(!sent.some(([, text]) => text === "one"));
});

test("a long memory never keeps a node from asking", async () => {
  const cred = await add("llm-apikey", { product: "glm", api_key: models.keys.glm });
  models.answer = ({ messages }) => ({ text: `Heard ${messages.length}.` });
  const ask = (input, more) => tryNode(owner, "llm", { cred, enable_conversion_history: true, input, ...more });
  // The second model reads less than the server can know.
  for (const window of [128_000, 40_000]) {
    models.window = window;
    for (const enable_memory_compression of [false, true]) {
      for (const letter of "abc") {
        const { error } = await ask(letter.repeat(window), { enable_memory_compression });
        assert.equal(error, "", `${window} ${enable_memory_compression} ${letter}`);
      }
      assert.equal((await ask("And now?", { enable_memory_compression })).error, "");
      assert.ok(models.questions.at(-1).messages.length > 2, "it remembers what fits");
    }
  }
  const { reason } = await ask("z".repeat(150_000));
  assert.equal(reason.code, "model_window");
  assert.equal((await ask("And now?")).error, "");
  models.window = undefined;
});

test("a memory that is summed up loses no text that the model can read", async () => {
  const isSummary = ({ messages: [{ text }] }) => text.includes("memory compression");
  const codes = /code of \w is \d+/g;
  models.answer = ({ messages }) => ({ text: `${messages.at(-1).text.match(codes) ?? "Fine."}` });
  const cases = [
    ["qwen", 128_000, "AB", 100_000, 0],
    ["deepseek", 128_000, "AB", 160_000, 1],
    // This one reads less than the server can know.
    ["minimax", 40_000, "ABC", 110_000, 1],
  ];
  for (const [product, window, names, size, summaries] of cases) {
    models.window = window;
    const cred = await add("llm-apikey", { product, api_key: models.keys[product] });
    const memory = { cred, enable_conversion_history: true, enable_memory_compression: true };
    const ask = async (input) => {
      const asked = models.questions.length;
      const { reason } = await tryNode(owner, "llm", { ...memory, input });
      return [reason?.code, models.questions.slice(asked).filter(isSummary).length];
    };
    let made = 0;
    for (const name of names) made += (await ask(`${"x ".repeat(size / 2)} The code of ${name} is 7.`))[1];
    made += (await ask("Which codes?"))[1];
    assert.equal(made, summaries, product);
    const known = JSON.stringify(models.questions.at(-1).messages);
    for (const name of names) assert.ok(known.includes(`code of ${name} is 7`), `${product} ${name}`);

    // No summary makes room for this, neither now nor later.
    assert.deepEqual(await ask("z".repeat(500_000)), ["model_window", 0]);
    assert.deepEqual(await ask("And now?"), [undefined, 0]);
    assert.ok(JSON.stringify(models.questions.at(-1).messages).includes("code of A is 7"));
  }
  models.window = undefined;
});

test("the nodes of single providers take their own credential, or the project's key", async () => {
  const ask = (template, more = {}) => tryNode(owner, template, { cred: -1, model: "auto", input: "Hello", ...more });
  assert.match((await ask("openai")).error, /no LLM credential found/);
  await add("llm-apikey", { product: "openai", api_key: models.keys.openai });
  assert.equal((await ask("openai")).output.content !== undefined, true);
  assert.equal(models.questions.at(-1).provider, "openai");

  const cred = await add("kimi-apikey", { api_key: models.keys.kimi });
  assert.equal((await ask("kimi", { cred })).error, "");
  assert.equal(models.questions.at(-1).provider, "kimi");

  const local = await add("ollama-server", { server_url: models.url.ollama });
  assert.match((await ask("ollama", { cred: local, model: "" })).error, /model is required/);
  assert.equal((await ask("ollama", { cred: local, model: "llama3:latest" })).error, "");
  assert.match((await ask("openai", { input: " " })).error, /input is required/);
});
