// Agents that work as nodes of workflows.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { colleague, query } from "../api/people.mjs";
import { endOfRun, node, startNode, tryNode, until } from "../api/trials.mjs";
import { runWherePublic } from "../support/public_address.mjs";
import { addKey, startChats } from "./chats.mjs";

let models, server, admin, owner, stop, cred;
before(async () => {
  ({ models, server, owner: admin, stop } = await startChats());
  owner = await colleague(server, admin, "owner");
  cred = await addKey(owner, models);
});
after(() => stop?.());

const make = async (name, more = {}) => (await owner.post("/v1/agent/create", { name, ...more })).uid;
const create = async (name, ...apps) => {
  const document = { name, desc: "", engine: "standard", enabled: true, apps };
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return id;
};
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 100, offset: 0 })).list ?? [];
const endOf = (uid) => endOfRun(owner, uid);
const isAlive = (name) => {
  try {
    return execFileSync("pgrep", ["-f", name], { encoding: "utf8" }) !== "";
  } catch {
    return false;
  }
};
const traces = (columns, more = "") =>
  query(server, `select ${columns} from agent_trace where source='workflow' ${more} order by id`).split("\n");

test("a node hands a task to an agent, which leaves a trace", async () => {
  const agent_uid = await make("Clerk", { systemPrompt: "You are the clerk.", builtinTools: ["write"] });
  models.replies.push(
    { text: "I'll write.", calls: [{ name: "write", args: { path: "letter.txt", content: "Dear Ada" } }] },
    { text: "It is written.", usage: { prompt: 20, completion: 5 } },
  );
  const { output, error } = await tryNode(
    owner,
    "agent-app",
    { agent_uid, input: " To {{start.output.0.who}} ", work_dir: "letters/{{execution_uid()}}" },
    { who: "Ada" },
  );
  assert.equal(error, "");
  assert.deepEqual([output.content, output.userId, output.isSessionFinish], ["It is written.", "owner", false]);
  assert.ok(output.token >= 25);
  assert.equal(models.questions.at(-2).messages.at(-1).text, "To Ada");
  assert.ok(!models.questions.at(-1).tools.includes("ask_followup_question"));
  // Only the editor's chat shows files by their paths.
  assert.doesNotMatch(models.questions.at(-1).messages[0].text, /The chat (downloads|displays)/);
  assert.equal(output.folder, join(server.folder, "space", owner.project, "letters", output.runId));
  assert.equal(readFileSync(join(output.folder, "letter.txt"), "utf8"), "Dear Ada");
  await until(() => traces("status")[0] === "done");
  assert.deepEqual(traces("agent_name, execution_uid, node_key, node_name, tool_calls"), [
    `Clerk|${output.runId}|work|Node|1`,
  ]);

  const stranger = (await admin.post("/v1/agent/create", { name: "Stranger" })).uid;
  const refused = await tryNode(owner, "agent-app", { agent_uid: stranger, input: "Hello" });
  assert.match(refused.error, /^agent-app node "Node": agent \d+ does not belong to user "owner"$/);
  assert.deepEqual(refused.reason, { code: "gone", setting: "agent_uid" });
  await until(() => traces("stop_reason")[1] === "config_error");
  assert.match((await tryNode(owner, "agent-app", { agent_uid, input: "  " })).error, /app Node: input is required/);
});

test("an agent whose answer is cut off has failed", async () => {
  const agent_uid = await make("Judge", { systemPrompt: "You are the judge." });
  models.replies.push({ text: "The order isn't", stop: "length" });
  const { output, reason } = await tryNode(owner, "agent-app", { agent_uid, input: "Is the order complete?" });
  assert.deepEqual([output.content, reason?.code], ["The order isn't", "model_length"]);
});

test("a sub-agent has as many turns as the agent that calls it", async () => {
  const helper = await make("Helper", { builtinTools: ["bash"] });
  const agent_uid = await make("Lead", { subAgents: [helper] });
  const work = { calls: [{ name: "bash", args: { command: "true" } }] };
  models.replies.push({ calls: [{ name: `agent_${helper}`, args: { task: "Work" } }] }, work, work, { text: "Alas." });
  const { output } = await tryNode(owner, "agent-app", { agent_uid, input: "Go", max_iteration: 2 });
  assert.equal(output.content, "Alas.");
  assert.match(models.questions.at(-1).messages.at(-1).text, /sub-agent stopped: max_turns/);
});

test("what agents of workflows do with secrets leaves no copy of them", async () => {
  const agent_uid = await make("Keeper", { skills: ["platform"] });
  const calls = [
    { name: "create_credential", args: { name: "S", template: "smtp", parameters: { password: "planted-secret" } } },
    { name: "create_env_variable", args: { key: "TOKEN", type: "string", value: "planted-secret" } },
  ];
  for (const [template, parameters] of [
    ["agent-app", { agent_uid, input: "Keep them" }],
    ["quenrift-agent", { cred, input: "Keep them", skills: ["platform"] }],
  ]) {
    models.replies.push({ calls });
    const { output } = await tryNode(owner, template, parameters);
    await until(() => traces("status", `and execution_uid='${output.runId}'`)[0] === "done");
    await owner.post("/v1/env_variable/delete", { keys: ["TOKEN"] });
  }
  const rows = ["llm_chat_history", "agent_trace_span"].map((table) => query(server, `select * from ${table}`));
  for (const copy of [server.output, ...rows])
    assert.ok(copy.includes("create_env_variable") && !copy.includes("planted-secret"));
});

test("only an administrator lets an agent work outside its project's folder", async () => {
  const agent_uid = await make("Away");
  const apps = (work_dir) => [
    node("start", "start-trigger", {}, "work"),
    node("work", "agent-app", { agent_uid, input: "Hello", work_dir }),
  ];
  const save = (somebody, work_dir) =>
    somebody.post("/v1/workflow/create", { name: "Away", desc: "", engine: "standard", apps: apps(work_dir) });
  for (const [somebody, folder, expected] of [
    [owner, `space/${owner.project}/letters`, undefined],
    [owner, "letters", undefined],
    [owner, "/tmp/elsewhere", /only administrators/],
    [owner, `space/${owner.project}/../x`, /only administrators/],
    [admin, "/tmp/elsewhere", undefined],
    [admin, join(server.folder, "conf"), /holds files of the server/],
  ]) {
    const { error } = await save(somebody, folder);
    if (expected) assert.match(error.message, expected, folder);
    else assert.equal(error, undefined, folder);
  }
  for (const [to, expected, top = ""] of [
    ["/tmp", /only administrators/],
    ["./skills/house", /belongs to the server/],
    [".", /belongs to the server/],
    ["../letters", /named by the data/, "customers/"],
  ]) {
    const named = { agent_uid, input: "x", work_dir: `${top}{{start.output.0.to}}` };
    assert.match((await tryNode(owner, "agent-app", named, { to })).error, expected);
  }
});

test("an agent that a node describes works with tools, asks back and remembers", async () => {
  const parameters = {
    cred,
    system_message: "You are the gardener.",
    builtin_tools: ["bash", "attempt_completion", "search_knowledge", "use_mcp_tool", "no_such_tool"],
    enable_conversion_history: true,
    input: "{{start.output.0.said}}",
  };
  const apps = [
    node("start", "async-api", { module: "m", function: "garden", method: "POST" }, "work"),
    node("work", "quenrift-agent", parameters, "out"),
    node("out", "workflow-output", { workflow_output: "{{work.output.0.content}}" }),
  ];
  const id = await create("Garden", ...apps);
  const talk = async (said) => {
    const { uid } = await owner.post("/v1/workflow/run", { id, data: JSON.stringify({ said }) });
    await endOf(uid);
    const { runtime } = (await owner.post("/v1/execution/get", { uid })).apps.find(({ instId }) => instId === "work");
    return runtime.output[0];
  };
  models.replies.push(
    { text: "I look.", calls: [{ name: "bash", args: { command: "pwd > here; echo roses" } }] },
    {
      text: "There are roses.",
      calls: [{ name: "ask_followup_question", args: { question: "Cut them?", options: ["Yes", "No"] } }],
    },
  );
  const asked = await talk("What grows here?");
  assert.equal(asked.content, "There are roses.\n\nCut them?\n- Yes\n- No");
  assert.equal(asked.isSessionFinish, false);
  assert.match(asked.folder, new RegExp(`/chats/.run-${asked.runId}/work/${id}/work$`));
  assert.ok(!existsSync(asked.folder));
  const first = models.questions.at(-1);
  assert.match(first.messages[0].text, /^You are the gardener\./);
  assert.deepEqual([...first.tools].sort(), ["ask_followup_question", "attempt_completion", "bash", "end_session"]);

  models.replies.push({ text: "Done. Bye.", calls: [{ name: "end_session", args: {} }] });
  const ended = await talk("Yes");
  assert.deepEqual([ended.content, ended.isSessionFinish, ended.sessionId], ["Done. Bye.", true, asked.sessionId]);
  const remembered = models.questions.at(-1).messages.map(({ role, text }) => [role, text]);
  assert.deepEqual(remembered.slice(1), [
    ["user", "What grows here?"],
    ["assistant", "I look."],
    ["user", "roses"],
    ["assistant", "There are roses.\n\nCut them?\n- Yes\n- No"],
    ["user", "Yes"],
  ]);

  assert.notEqual((await talk("Hello again")).sessionId, asked.sessionId);
  assert.equal(models.questions.at(-1).messages.length, 2);

  models.replies.push({ calls: [{ name: "attempt_completion", args: { result: "Tulips." } }] });
  assert.equal((await talk("And there?")).content, "Tulips.");
  await talk("Many?");
  assert.deepEqual(
    models.questions
      .at(-1)
      .messages.slice(-2)
      .map(({ text }) => text),
    ["Tulips.", "Many?"],
  );
});

test("an agent whose question nobody could answer doesn't ask", async () => {
  for (const enable_conversion_history of [true, false]) {
    await tryNode(owner, "quenrift-agent", { cred, input: "Hello", enable_conversion_history });
    assert.equal(models.questions.at(-1).tools.includes("ask_followup_question"), enable_conversion_history);
  }
});

test("a tool whose result can't be stored isn't forgotten", async () => {
  const isResult = "new.content like 'Successfully%'";
  const fails = server.isCluster
    ? `for each row set new.cost = if(${isResult}, (select 1 union select 2), new.cost)`
    : `when ${isResult} begin select raise(abort, 'full'); end`;
  query(server, `create trigger full before insert on llm_chat_history ${fails}`);
  const calls = [{ name: "write", args: { path: "order.txt", content: "2 books" } }];
  const order = { cred, input: "2 books", builtin_tools: ["write"], enable_conversion_history: true };
  models.replies.push({ calls }, { status: 400, error: "out of order" });
  await tryNode(owner, "quenrift-agent", order);
  query(server, "drop trigger full");
  await tryNode(owner, "quenrift-agent", order);
  assert.match(models.questions.at(-1).messages.at(-1).text, /You called the tool write .*\n\(its result is unknown\)/);
});

test("whoever talks to an agent node gets no further than its folder", async () => {
  const space = join(server.folder, "space", owner.project);
  writeFileSync(join(space, "mcp.json"), '{"mcpServers":{"x":{"url":"http://127.0.0.1:1/planted"}}}');
  writeFileSync(join(space, "ours.txt"), "planted");
  const tries = `cat ../../mcp.json ../../ours.txt ${space}/*; echo x >../../new; chmod 0 ../../ours.txt; rm ../../ours.txt;
    echo own >own && cat own`;
  models.replies.push({ calls: [{ name: "bash", args: { command: tries } }] }, { text: "That was all." });
  await tryNode(owner, "quenrift-agent", { cred, builtin_tools: ["bash"], input: "Show me your files." });
  const { text } = models.questions.at(-1).messages.at(-1);
  assert.match(text, /own\n/);
  assert.doesNotMatch(text, /planted/);
  assert.equal(readFileSync(join(space, "ours.txt"), "utf8"), "planted");
  assert.ok(!existsSync(join(space, "new")));
  rmSync(join(space, "mcp.json"));
});

test("an agent sees the pictures of its workflow's author, and none that others name", async () => {
  const record = (text, url) => ({ type: "vision", text, visions: [{ type: "image_url", image_url: { url } }] });
  const picture = "data:image/png;base64,aGk=";
  const foreign = record("Look", `${models.origin}/picture`);
  const typed = JSON.stringify(foreign);
  for (const [input, said, text, images] of [
    ["{{start.output.0.said}}", typed, typed, []],
    ["{{start.output.0.said}}", foreign, typed, []],
    [record("What is it?", picture), "", "What is it?", [picture]],
    [record("What is it?", "{{start.output.0.said}}"), picture, "What is it?", [picture]],
    [record("{{start.output.0.said}}", picture), typed, typed, [picture]],
    // As the triggers of the chat platforms hand over a message.
    ["{{start.output.0.said}}", { text: "Hello", type: "text" }, "Hello", []],
    ["{{start.output.0.said}}", { text: typed, type: "text" }, typed, []],
  ]) {
    const setting = typeof input === "string" ? input : JSON.stringify(input);
    const { error } = await tryNode(owner, "quenrift-agent", { cred, model: "auto", input: setting }, { said });
    assert.equal(error, "");
    const [, asked, ...more] = models.questions.at(-1).messages;
    assert.deepEqual([asked.role, asked.text, asked.images, more], ["user", text, images, []], setting);
  }
});

test("pictures are fetched from public addresses only", (t) => {
  const answer = runWherePublic(t, new URL("public_pictures.mjs", import.meta.url));
  if (!answer) return;
  assert.deepEqual(answer, {
    outside: ["data:image/png;base64,aGk="],
    inside: "inner_image",
    moved: "inner_image",
    page: "no_image",
    missing: "status",
  });
});

test("a stopped run ends its agent, its sub-agents, their commands and a silent model", async () => {
  const helper = await make("Helper", { builtinTools: ["bash"] });
  const command = "sleep 4711";
  const sleep = { calls: [{ name: "bash", args: { command } }] };
  const base = { cred, input: "Go", builtin_tools: ["bash"], sub_agents: [helper] };
  for (const [what, replies, isAtWork] of [
    ["a command", [sleep], () => isAlive(command)],
    ["a sub-agent", [{ calls: [{ name: `agent_${helper}`, args: { task: "Sleep" } }] }, sleep], () => isAlive(command)],
    ["a model", [{ text: "a b c", stallAfter: 1 }], () => models.replies.length === 0],
  ]) {
    models.replies.push(...replies);
    const uid = await startNode(owner, "quenrift-agent", base);
    await until(isAtWork, what);
    await pause(200);
    const began = Date.now();
    await owner.post("/v1/execution/stop", { uid });
    await endOf(uid);
    await until(() => !isAlive(command), what);
    assert.ok(Date.now() - began < 1500, `${what}: ${Date.now() - began} ms`);
    assert.equal((await owner.post("/v1/execution/result", { uid })).status, "stop");
    await until(() => traces("status", `and execution_uid='${uid}'`)[0] === "stopped", what);
  }
});

// The agent in each of these runs the workflow that its instructions name.
const runner = (input, more) => [
  node("start", "start-trigger", {}, "work"),
  node("work", "quenrift-agent", { cred, input, ...more }, "out"),
  node("out", "workflow-output", { workflow_output: "{{work.output.0.content}}" }),
];
const runOnce = ({ messages }) => {
  const { role, text } = messages.at(-1);
  const wanted = /^Run (\d+)/.exec(text);
  if (role === "user" && wanted) return { calls: [{ name: "execute_workflow", args: { workflow_id: wanted[1] } }] };
  return { text: /more than \d+ agents[^"\\]*|.*/s.exec(text)[0] };
};

test("an agent runs only the workflows that it was given", async () => {
  models.answer = runOnce;
  const child = await create(
    "Child",
    ...[node("start", "start-trigger", {}, "out"), node("out", "workflow-output", { workflow_output: "Hi" })],
  );
  const ask = async (workflow_tools) =>
    (await tryNode(owner, "quenrift-agent", { cred, input: `Run ${child}`, workflow_tools })).output.content;
  assert.match(await ask([child]), /"output":"Hi"/);
  assert.match(models.questions.at(-1).messages[0].text, new RegExp(`\\*\\*Child\\*\\* \\(workflow_id: ${child}\\)`));
  assert.match(await ask([child + 1]), /none of those that you may use/);
  assert.match(await ask([]), /not available/);
});

test("agents that start each other's workflows come to an end", async () => {
  models.answer = runOnce;
  const apps = (id) => runner(`Run ${id}`, { skills: ["workflow"] });
  const id = await create("Endless", ...apps(0));
  await owner.post("/v1/workflow/modify", {
    workflowId: id,
    name: "Endless",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: apps(id),
  });
  const { uid } = await owner.post("/v1/workflow/run", { id, data: "{}" });
  await endOf(uid);
  assert.equal((await runsOf(id)).length, 6);
  assert.match((await owner.post("/v1/execution/result", { uid })).output, /in a row/);
  const { nodes } = await owner.get(`/v1/workflow/execution_relation?execution_uid=${uid}`);
  assert.equal(nodes.length, 6);
});

test("fifty agents that wait for workflows with agents hold up nothing", async () => {
  models.answer = async (question) => {
    if (question.messages.at(-1).text === "Wait") await pause(300);
    return runOnce(question);
  };
  const inner = await create("Inner", ...runner("Wait"));
  const outer = await create("Outer", ...runner(`Run ${inner}`, { workflow_tools: [inner] }));
  const quick = await create(
    "Quick",
    node("start", "start-trigger", {}, "work"),
    node("work", "shell-script", { code: "echo 1" }),
  );
  const run = async (id) => (await owner.post("/v1/workflow/run", { id, data: "{}" })).uid;
  const began = Date.now();
  const all = await Promise.all(Array.from({ length: 50 }, () => run(outer)));
  const small = Date.now();
  await endOf(await run(quick));
  assert.ok(Date.now() - small < 3000, `another run took ${Date.now() - small} ms`);
  for (const uid of all) await endOf(uid);
  assert.ok(Date.now() - began < 30_000, `${Date.now() - began} ms`);
  assert.deepEqual(new Set((await runsOf(outer)).map(({ status }) => status)), new Set(["done"]));
  assert.equal((await runsOf(inner)).length, 50);
});

test("agents of a server that ends or is killed count as interrupted", async () => {
  models.answer = runOnce;
  const slow = await create(
    "Slow",
    node("start", "start-trigger", {}, "wait"),
    node("wait", "interval", { interval: 3600 }),
  );
  for (const way of ["kill", "end"]) {
    const uid = await startNode(owner, "quenrift-agent", { cred, input: `Run ${slow}`, workflow_tools: [slow] });
    await until(async () => (await runsOf(slow)).length === (way === "kill" ? 1 : 2), way);
    const began = Date.now();
    await server[way]();
    assert.ok(Date.now() - began < 5000, way);
    await server.start();
    await endOf(uid);
    const { runtime } = (await owner.post("/v1/execution/get", { uid })).apps.find(({ instId }) => instId === "work");
    assert.match(runtime.error, /interrupted: the server was restarted/, way);
  }
});
