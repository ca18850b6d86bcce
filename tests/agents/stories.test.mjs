// Whole tasks as people give them to an agent, played by a model that does what the guides say. Each story also tells
// what it costs: what stands in every request, what the agent reads, and how often the model is asked.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { colleague } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { addKey, say, startChats } from "./chats.mjs";
import { playTeam } from "./goal_team.mjs";

let models, server, owner, stop;
before(async () => ({ models, server, owner, stop } = await startChats()));
after(() => stop?.());

const call = (name, args) => ({ name, args });
const read = (...pages) => pages.map((page) => call("read", { path: join(server.folder, "skills", page) }));
const kinds = (...templates) => read(...templates.map((template) => `workflow/nodes/${template}.md`));
const build = (name, engine, ...apps) =>
  call("create_workflow", { workflow_json: JSON.stringify({ name, desc: "", engine, enabled: true, apps }) });
const run = (id, params = {}) => call("execute_workflow", { workflow_id: id, params: JSON.stringify(params) });

function measure(t) {
  const asked = models.questions.splice(0).filter(({ tools }) => tools.length > 0);
  const prompts = new Map(asked.map(({ body }) => [body.messages[0].content, JSON.stringify(body.tools)]));
  const results = new Map(asked.flatMap(({ messages }) => messages.map(({ callId, text }) => [callId, text])));
  results.delete(undefined);
  const count = (texts) => [...texts].join("").length;
  const sent = count(asked.map(({ body }) => JSON.stringify(body)));
  t.diagnostic(
    `characters of prompts and tools: ${count([...prompts].flat())}, of results: ${count(results.values())}`,
  );
  t.diagnostic(`requests: ${asked.length}, characters sent in all: ${sent}`);
}

const valueOf = (text) => {
  try {
    return JSON.parse(text).response ?? text;
  } catch {
    return text;
  }
};

// Has the model do one step after the other. Each gets what the calls of the one before have answered, and returns
// further calls; the last one returns the reply.
async function tell(t, message, ...steps) {
  let failure;
  models.questions.length = 0;
  models.answer = async ({ messages }) => {
    const results = messages.slice(messages.findLastIndex(({ role }) => role !== "tool") + 1);
    try {
      const next = await steps.shift()(...results.map(({ text }) => valueOf(text)));
      return typeof next === "string" ? { text: next } : { calls: next };
    } catch (error) {
      failure = error;
      return { text: "I'm lost." };
    }
  };
  const { text, error } = await say(owner, message);
  measure(t);
  if (failure) throw failure;
  assert.equal(error, "");
  return text;
}

// A cluster's processes have the same folder, each on its own machine. On one machine they can't.
const inOneFolder = (request) => JSON.stringify(request).replace(/\/quenrift-cluster-\w+\/quenrift-\w+/g, "");

// A provider reads a request from its cache as far as it is the same as an earlier one, byte for byte.
test("each request begins as the one before, also in the next message", async () => {
  for (const product of ["glm", "anthropic"]) {
    const person = await colleague(server, owner, product);
    await addKey(person, models, product);
    const args = '{"path": "b.txt",  "content": "a < b"}';
    models.questions.length = 0;
    models.replies.push(
      { text: "Let me see.\n", calls: [{ name: "write", args: product === "glm" ? args : JSON.parse(args) }] },
      { calls: [{ name: "bash", args: { timeout: "5", command: "true" } }] },
      { text: "\nDone. " },
    );
    models.answer = () => ({ text: "Fine" });
    const { session } = await say(person, "Note it");
    await say(person, "Thanks", { sessionId: session });
    const bodies = models.questions.filter(({ tools }) => tools.length > 0).map(({ body }) => body);
    assert.equal(bodies.length, 4);
    for (const [at, { messages, tools, system }] of bodies.slice(1).entries()) {
      const before = bodies[at];
      const start = { ...before, messages: messages.slice(0, before.messages.length), tools, system };
      assert.equal(inOneFolder(start), inOneFolder(before), `${product} ${at}`);
    }
    assert.match(JSON.stringify(bodies[0]), /Today: [A-Z][a-z]+day, \d{4}-\d\d-\d\d \(/);
    if (product === "glm") assert.equal(bodies[3].messages[2].tool_calls[0].function.arguments, args);
  }
});

test("an API takes orders", async (t) => {
  const columns = [
    { name: "number", type: "string", unique: true },
    { name: "amount", type: "number" },
  ];
  const given = { method: "POST", module: "shop", function: "order", login_verification: "Token", header_token: "t" };
  const row = { number: "{{start.output.0.Body.number}}", amount: "{{start.output.0.Body.amount}}" };
  let table;
  const text = await tell(
    t,
    "Make an API that takes orders with a number and an amount, and stores them.",
    () => read("workflow/SKILL.md"),
    () => [
      ...read("workflow/testing.md"),
      ...kinds("sync-api", "data-table-insert", "workflow-output"),
      call("create_data_table", { name: "Orders", columns }),
    ],
    (...results) => {
      table = results.at(-1).uid;
      return [
        build(
          "Orders",
          "fast",
          node("start", "sync-api", given, "store"),
          node("store", "data-table-insert", { table_uid: table, rows: [row] }, "answer"),
          node("answer", "workflow-output", { workflow_output: "Stored {{start.output.0.Body.number}}" }),
        ),
      ];
    },
    ({ id }) => [run(id, { number: "A1", amount: 12.5 })],
    (answer) => {
      assert.match(JSON.stringify(answer), /Stored A1/);
      return [call("query_data_table", { table_uid: table })];
    },
    ({ rows }) => `The last order: ${rows[0].number}, ${rows[0].amount * 2}`,
  );
  assert.equal(text, "The last order: A1, 25");
});

test("a failed nightly run is found and mended", async (t) => {
  const code = (lines) => `amounts = [${lines}]\nprint(sum(amounts) / len(amounts))\n`;
  const script = {
    language: "python3",
    snippet_operation: "copy",
    code: code(""),
    params: [],
    type: "cmd",
    timeout: 60,
  };
  const { id } = await owner.post("/v1/workflow/create", {
    name: "Nightly average",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [node("start", "crontab", { expr: "0 3 * * *" }, "average"), node("average", "script-task", script)],
  });
  await owner.post("/v1/workflow/run", { id, data: "{}" });
  const runs = () => owner.post("/v1/execution/list", { workflowId: id, status: ["error"], limit: 1, offset: 0 });
  await until(async () => (await runs()).total === 1, "no run fails");
  let workflow;
  await tell(
    t,
    "Last night's average has failed. Please mend it.",
    () => [...read("workflow/testing.md"), call("list_executions", { status: "error" })],
    (...results) => [call("get_execution", { uid: results.at(-1).list[0].uid }), call("get_workflow", { id })],
    (failed, stored) => {
      assert.match(JSON.stringify(failed), /ZeroDivisionError/);
      workflow = { ...stored, workflowId: id };
      workflow.apps[1].parameters.code = code("3, 4");
      return [call("modify_workflow", { workflow_json: JSON.stringify(workflow) })];
    },
    () => [run(id)],
    () => "It runs again.",
  );
  assert.equal((await owner.post("/v1/workflow/get", { id })).enabled, true);
  assert.match(JSON.stringify(await owner.post("/v1/execution/list", { workflowId: id, limit: 1, offset: 0 })), /done/);
});

test("a form for holidays asks the boss", async (t) => {
  const field = (key, label, tag) => ({ __vModel__: key, __config__: { label, tag, required: true } });
  const fields = [field("reason", "Reason", "el-input"), field("days", "Days", "el-input-number")];
  const question = { title: "{{start.output.0.submitList.0.submitData.days}} days off?", members: ["quenrift"] };
  const choice = { attr: "Any", timeout: 0, channel: [], true: "yes", false: "no", timeout_branch: "" };
  const vote = async () => {
    let list;
    await until(
      async () => (({ list } = await owner.post("/v1/approval/list", { status: "todo" })), list?.length),
      "no vote",
    );
    return list;
  };
  let asked;
  await tell(
    t,
    "People shall ask for holidays with a form, and I decide.",
    () => read("form/SKILL.md", "workflow/SKILL.md"),
    () => [
      ...read("workflow/testing.md"),
      ...kinds("form-trigger", "approval", "workflow-output"),
      call("create_form", { name: "Holidays", json_str: JSON.stringify({ fields }) }),
    ],
    (...results) => [
      build(
        "Holidays",
        "standard",
        node("start", "form-trigger", { form: results.at(-1).uid ?? results.at(-1), members: [] }, "ask"),
        node("ask", "approval", { ...question, ...choice }, "yes", "no"),
        node("yes", "workflow-output", { workflow_output: "Have a good time" }),
        node("no", "workflow-output", { workflow_output: "Sorry" }),
      ),
    ],
    ({ id }) => {
      asked = vote().then(async ([{ id: approval, name }]) => {
        assert.deepEqual(await owner.post("/v1/approval/submit", { ids: [approval], status: 1 }), {});
        return name;
      });
      return [run(id, { days: 2, reason: "Sun" })];
    },
    (result) => JSON.stringify(result),
  );
  assert.equal(await asked, "2 days off?");
});

test("new entries of a feed are noted each day", async (t) => {
  const item = "<item><title>First</title><link>http://x/1</link></item>";
  const feed = createServer((_, response) =>
    response.end(`<rss version="2.0"><channel><title>News</title>${item}</channel></rss>`),
  ).listen(0, "127.0.0.1");
  await until(() => feed.listening, "the feed isn't there");
  t.after(() => feed.close());
  const file = { operation: "append", add_newline: true, encoding: "utf8", filename: "news.txt" };
  const feeds = `http://127.0.0.1:${feed.address().port}/`;
  await tell(
    t,
    "Note each morning what is new in this feed: " + feeds,
    () => read("workflow/SKILL.md"),
    () => [...read("workflow/testing.md"), ...kinds("rss-trigger", "write-file")],
    () => [
      build(
        "News",
        "standard",
        node("start", "rss-trigger", { feeds, expr: "0 7 * * *", opml: "", only_today: false }, "note"),
        node("note", "write-file", { ...file, content: "{{start.output.0.0.Title}}" }),
      ),
    ],
    ({ id }) => [run(id)],
    () => "Done.",
  );
  const { fileStoragePath } = await owner.get("/v1/agent/env");
  assert.equal(readFileSync(join(fileStoragePath, "news.txt"), "utf8"), "First\n");
});

test("a goal is reached by all its agents", async (t) => {
  const { list } = await owner.get("/v1/agent/list?includeSubAgents=1");
  const cards = Object.fromEntries(list.map((card) => [card.name, card]));
  const { fileStoragePath } = await owner.get("/v1/agent/env");
  models.questions.length = 0;
  playTeam(models, fileStoragePath, cards);
  const begun = await say(owner, "How long is letters.txt, and how does it end?", { agentUid: cards.Goal.uid });
  const { text } = await say(owner, "Yes", { sessionId: begun.session });
  measure(t);
  assert.match(text, /It has 3 lines and ends in c\.$/);
});
