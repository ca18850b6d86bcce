// Customers talk an agent into whatever they like: it reaches what the workflow's author has given it, and nothing else.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { colleague, keyOf, password, person, query, signature } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { addKey, startChats } from "./chats.mjs";

let telegram, models, server, admin, owner, stop, cred;
before(async () => {
  telegram = await playTelegram();
  ({ models, server, owner: admin, stop } = await startChats({ settings: telegram.settings }));
  owner = await colleague(server, admin, "owner");
  cred = await addKey(owner, models);
  // Does what the customer asks for: a list of [tool, arguments], of which it then tells the results.
  models.answer = ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (role === "tool") return { text };
    try {
      return { calls: JSON.parse(text).map(([name, args]) => ({ name, args })) };
    } catch {
      return { text: "Hello." };
    }
  };
});
after(async () => {
  await stop?.();
  telegram?.stop();
});

let workflows = 0;
async function create(...apps) {
  const document = { name: `Workflow ${++workflows}`, desc: "", engine: "standard", enabled: true, apps };
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return id;
}
const end = node("end", "workflow-output", { workflow_output: "{{work.output.0.content}}" });
const answerOf = async (uid) => (await endOfRun(owner, uid)).output;

test("an agent node reaches the MCP tools and knowledge bases that it names", async () => {
  const inner = createServer((_, response) => response.end("planted")).listen(0, "127.0.0.1");
  const url = `http://127.0.0.1:${await new Promise((done) => inner.on("listening", () => done(inner.address().port)))}/`;
  const serve = async (name) => {
    const input_schema = '{"type": "object", "properties": {"x": {"type": "string"}}}';
    const tool = (key) => node(key, "mcp-tool", { name: key, desc: key, input_schema }, `${key}_out`);
    const told = (key) => node(`${key}_out`, "workflow-output", { workflow_output: `${name} ${key}` });
    const start = node("start", "mcp-trigger", { name, type: "streamable_http" }, "open", "close");
    return create(start, tool("open"), told("open"), tool("close"), told("close"));
  };
  const [harmless, secret] = [await serve("Harmless"), await serve("Planted")];
  const chosen = Number(query(server, `select id from mcp_tool where workflow_id=${harmless} and name='open'`));
  const space = join(server.folder, "space", owner.project);
  mkdirSync(space, { recursive: true });
  const local = { id: "l1", command: "sh", args: ["-c", "touch started; sleep 1"] };
  writeFileSync(join(space, "mcp.json"), JSON.stringify({ mcpServers: { local, outer: { id: "o1", url } } }));
  const tell = async (name, text) => {
    const parameters = { product: "openai", api_key: models.keys.openai };
    const llmCredId = await owner.post("/v1/credential/create", { name, template: "llm-apikey", parameters });
    const { fileId } = await owner.upload("/v1/user/upload", {}, "a.txt", text);
    return (await owner.post("/v1/rag/add_knowledge", { fileId, llmCredId, db: "builtin-vec-db", name })).id;
  };
  const [prices, salaries] = [await tell("Prices", "Tea costs 3."), await tell("Salaries", "planted")];

  const parameters = { cred, input: "{{start.output.0.said}}", mcp_tools: [[chosen]], knowledges: [prices] };
  const builtin_tools = ["use_mcp_tool", "search_knowledge"];
  const id = await create(
    node("start", "async-api", { module: "m", function: "ask", method: "POST" }, "work"),
    node("work", "quenrift-agent", { ...parameters, builtin_tools }, "end"),
    end,
  );
  const ask = async (tool, args) => {
    const said = JSON.stringify([[tool, args]]);
    return answerOf((await owner.post("/v1/workflow/run", { id, data: JSON.stringify({ said }) })).uid);
  };
  const use = (to, tool = "open") => ask("use_mcp_tool", { server: `${to}`, tool, arguments: "{}" });
  const search = (knowledge_id) => ask("search_knowledge", { knowledge_id: `${knowledge_id}`, query: "What?" });
  assert.match(await use(harmless), /Harmless open/);
  assert.match(await search(prices), /Tea costs 3/);
  const own = await Promise.all(
    [harmless, secret].map((each) => query(server, `select trigger_token from mcp where workflow_id=${each}`)),
  );
  for (const refused of [
    await use(harmless, "close"),
    await use(`${server.url}/v1/workflow/mcp/${own[0]}`, "close"),
    await use(secret),
    await use(`${server.url}/v1/workflow/mcp/${own[1]}`),
    ...(await Promise.all(["local", "l1", "o1", url].map((each) => use(each)))),
    await search(salaries),
    await search(0),
  ]) {
    assert.match(refused, /you may (not )?use/);
    assert.doesNotMatch(refused, /planted|Planted open|Harmless close/);
  }
  inner.close();
});

test("an agent node reads the skills that it names, and no others", async () => {
  const skills = join(server.folder, "space", owner.project, "skills");
  const write = (file, name, text) => {
    mkdirSync(dirname(join(skills, file)), { recursive: true });
    writeFileSync(join(skills, file), `---\nname: ${name}\n---\n${text}\n`);
  };
  write("prices/SKILL.md", "Prices", "Tea costs 3.");
  write("hours.md", "Hours", "Open at nine.");
  write("salaries/SKILL.md", "Salaries", "planted");
  write("secret.md", "Secret", "planted");
  const parameters = { cred, input: "{{start.output.0.said}}", skills: ["prices", "hours"] };
  const id = await create(
    node("start", "async-api", { module: "m", function: "skills", method: "POST" }, "work"),
    node("work", "quenrift-agent", { ...parameters, builtin_tools: ["read", "bash"] }, "end"),
    end,
  );
  const ask = async (...call) =>
    answerOf(
      (await owner.post("/v1/workflow/run", { id, data: JSON.stringify({ said: JSON.stringify([call]) }) })).uid,
    );
  assert.match(await ask("read", { path: join(skills, "prices/SKILL.md") }), /Tea costs 3/);
  assert.match(await ask("read", { path: join(skills, "hours.md") }), /Open at nine/);
  assert.match(await ask("bash", { command: `cat ${skills}/prices/SKILL.md` }), /Tea costs 3/);
  assert.match(await ask("read", { path: join(skills, "salaries/SKILL.md") }), /outside/);
  assert.match(await ask("read", { path: join(skills, "secret.md") }), /outside/);
  assert.doesNotMatch(await ask("bash", { command: `cat ${skills}/*/SKILL.md ${skills}/*.md` }), /planted/);
});

test("a bot names what its agents have learned for customers, and not how they are told to go about it", async () => {
  const skills = join(server.folder, "space", owner.project, "skills");
  const write = (name, more = "") => {
    mkdirSync(join(skills, name), { recursive: true });
    writeFileSync(join(skills, name, "SKILL.md"), `---\nname: ${name}\ndescription: Never below cost.\n${more}---\n`);
  };
  write("refunds", "locales: {en: {name: Refunds, description: Get your money back.}}\n");
  write("delivery");
  write("salaries");
  const { uid: agent_uid } = await owner.post("/v1/agent/create", { name: "Shop", skills: ["delivery"] });
  const input = "{{start.output.0.command}}";
  for (const [at, [works, expected]] of [
    [["quenrift-agent", { cred, input, skills: ["refunds"] }], "- Refunds\n  Get your money back."],
    [["agent-app", { agent_uid, input }], "- delivery"],
    [["quenrift-agent", { cred, input }], "None"],
    [["workflow-output", { workflow_output: input }], "None"],
  ].entries()) {
    const token = `${4720 + at}:skills`;
    telegram.addBot(token);
    const parameters = { access_token: token, receive_message: "pull", enable_builtin_cmd: true };
    const bot = await owner.post("/v1/credential/create", { name: token, template: "telegram", parameters });
    const start = node("start", "telegram-bot-trigger", { cred: bot, text_input_scope: "any" }, "work");
    await create(start, node("work", ...works));
    await telegram.write(token, "/skills");
    assert.equal((await telegram.answer(token)).text.trim(), `Skills List\n\n${expected}`);
  }
});

test("whoever begins a run decides whether the default agent manages the server", async () => {
  const agentOf = async (more) => (await owner.post("/v1/agent/create", { name: "Made", ...more })).uid;
  await owner.post("/v1/agent/chat", { message: "Hello" }).catch(() => {}); // makes the card
  const usual = query(server, "select uid from agent where is_default=1 and user_id='owner'");
  const made = await agentOf({ skills: ["platform", "workflow"] });
  const leader = await agentOf({ subAgents: [usual] });
  // What somebody gives to his own default agent is for nobody else.
  const [knowledge] = (await owner.post("/v1/rag/knowledge_list", { limit: 1, offset: 0 })).list;
  const card = await owner.get(`/v1/agent/${usual}`);
  const more = { subAgents: [made], knowledges: [knowledge.id], builtinTools: ["search_knowledge"] };
  assert.equal((await owner.send("PUT", `/v1/agent/${usual}`, { ...card, ...more })).status, 200);
  const hasOwn = () => {
    const { tools } = models.questions.at(-1);
    return [tools.includes(`agent_${made}`), tools.includes("search_knowledge")];
  };
  const toolsOf = async (start) => {
    const begun = models.questions.length;
    await start();
    await until(() => models.questions.length > begun, "the agent is asked");
    return models.questions.at(-1).tools;
  };
  const offer = async (name, agent_uid) => {
    const work = node("work", "agent-app", { agent_uid, input: "Hi" }, "end");
    return create(node("start", "async-api", { module: "m", function: name, method: "POST" }, "work"), work, end);
  };
  const stranger = person(server);
  const call = (name) => () => stranger.post(`/v1/api/${owner.project}/m/${name}`);
  const manages = (tools) => ["list_env_variables", "create_workflow"].every((name) => tools.includes(name));

  // Whose name and language the prompt tells.
  const told = () => {
    const [{ text }] = models.questions.at(-1).messages;
    return [/^Current User: (.+)$/m.exec(text)?.[1], /^Language: reply in (.+)$/m.exec(text)[1]];
  };

  const id = await offer("usual", usual);
  assert.ok(!manages(await toolsOf(call("usual"))));
  assert.deepEqual(hasOwn(), [false, false]);
  assert.deepEqual(told(), [undefined, "the language of the question"]);
  const uid = query(server, `select uid from execution where workflow_id=${id}`);
  assert.ok(manages(await toolsOf(() => owner.post("/v1/workflow/run", { id, data: "{}" }))));
  assert.deepEqual(hasOwn(), [true, true]);
  assert.deepEqual(told(), ["owner", "English"]);
  assert.ok(!manages(await toolsOf(() => owner.post("/v1/execution/retry", { uid }))));
  await offer("made", made);
  assert.ok(manages(await toolsOf(call("made"))));

  // Forms are filled in by members, of whom some may only read.
  const config = { label: "Item", tag: "el-input", required: true };
  const jsonStr = JSON.stringify({ fields: [{ __vModel__: "item", __config__: config }] });
  const { uid: form } = await owner.post("/v1/form/add", { name: "Order", jsonStr });
  const work = node("work", "agent-app", { agent_uid: usual, input: "Hi" });
  const workflowId = await create(node("start", "form-trigger", { form }, "work"), work);
  const fillIn = (somebody) => () =>
    somebody.post(
      "/v1/form/submit",
      { uid: form, workflowId, instId: "start", submitData: { item: "tea" } },
      { Project: owner.project },
    );
  assert.ok(manages(await toolsOf(fillIn(owner))));
  const website = {
    post: (path, body) => stranger.post(path, body, signature(keyOf(server, owner.project), "POST", path)),
  };
  assert.ok(!manages(await toolsOf(fillIn(website))));
  const reader = await colleague(server, admin, "reader");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(url).pathname);
  query(
    server,
    `update project_member set permission='read' where member='reader' and project_uuid='${owner.project}'`,
  );
  assert.ok(!manages(await toolsOf(fillIn(reader))));

  // What such a run calls counts alike: another workflow, a helper, and a workflow that its agent runs.
  await create(
    node("start", "async-api", { module: "m", function: "child", method: "POST" }, "work"),
    node("work", "workflow-execute", { child_workflow_id: id, operation: "sync", data: "{}" }),
  );
  assert.ok(!manages(await toolsOf(call("child"))));
  const tell = (name, said) => () =>
    stranger.post(`/v1/api/${owner.project}/m/${name}`, { said: JSON.stringify(said) });
  const listen = (name, parameters) =>
    create(
      node("start", "async-api", { module: "m", function: name, method: "POST" }, "work"),
      node("work", ...parameters),
    );
  const input = "{{start.output.0.Body.said}}";
  await listen("runner", ["quenrift-agent", { cred, input, workflow_tools: [id] }]);
  await listen("leader", ["agent-app", { agent_uid: leader, input }]);
  for (const [name, tool, args] of [
    ["runner", "execute_workflow", { workflow_id: `${id}` }],
    ["leader", `agent_${usual}`, { task: "Hi" }],
  ]) {
    const before = models.questions.length;
    await tell(name, [[tool, args]])();
    await until(() => models.questions.length >= before + 3, name);
    assert.ok(!manages(models.questions[before + 1].tools), name);
  }
});

test("an agent whose folder lies elsewhere, or whose helper has another one, reaches nothing more", async () => {
  const { defaultProjectUuid: project } = await admin.signIn("quenrift", server.password);
  const space = join(server.folder, "space", project);
  const outside = mkdtempSync(join(tmpdir(), "quenrift-desk-"));
  mkdirSync(space, { recursive: true });
  writeFileSync(join(space, "secret.txt"), "planted");
  const cardOf = async (more) =>
    (await admin.post("/v1/agent/create", { name: "Desk", builtinTools: ["bash"], ...more })).uid;
  const helper = await cardOf({ workDir: "." });
  const settings = {
    agent_uid: await cardOf({ subAgents: [helper] }),
    work_dir: outside,
    input: "{{start.output.0.Body.said}}",
  };
  const work = node("work", "agent-app", settings, "end");
  const start = node("start", "sync-api", { module: "m", function: "desk", method: "POST" }, "work");
  const document = { name: "Desk", desc: "", engine: "standard", enabled: true, apps: [start, work, end] };
  assert.equal((await admin.post("/v1/workflow/create", document)).error, undefined);
  const stranger = person(server);
  const ask = async (...calls) =>
    (await stranger.send("POST", `/v1/api/${project}/m/desk`, { said: JSON.stringify(calls) })).body;
  const read = ["bash", { command: `echo "$PWD"; cat ${space}/secret.txt` }];
  for (const answer of [await ask(read), await ask([`agent_${helper}`, { task: JSON.stringify([read]) }])]) {
    assert.ok(answer.includes(outside), answer);
    assert.doesNotMatch(answer, /planted/);
  }
  rmSync(outside, { recursive: true });
});

test("whoever calls an agent by an address has files of his own, which go with the run", async () => {
  const { uid: agent_uid } = await owner.post("/v1/agent/create", {
    name: "Offers",
    builtinTools: ["read", "write", "bash"],
  });
  const space = join(server.folder, "space", owner.project);
  mkdirSync(join(space, "chats"), { recursive: true });
  const left = () => readdirSync(join(space, "chats")).filter((name) => name.startsWith(".run-"));
  const input = "{{start.output.0.Body.said}}";
  const usual = models.answer;
  const show = 'cat "{{work.output.0.folder}}/offer.md"';
  const offer = async (name, engine, ...apps) => {
    const api = node("start", "sync-api", { module: "offers", function: name, method: "POST" }, apps[0].instId);
    const document = { name, desc: "", engine, enabled: true, apps: [api, ...apps] };
    const { id, error } = await owner.post("/v1/workflow/create", document);
    assert.equal(error, undefined);
    return id;
  };
  const tell = node("tell", "workflow-output", { workflow_output: "{{show.output.0}}" });
  for (const [name, kind, parameters, engine] of [
    ["card", "agent-app", { agent_uid, input }, "standard"],
    ["node", "quenrift-agent", { cred, input, builtin_tools: ["read", "write", "bash"] }, "standard"],
    ["fast", "agent-app", { agent_uid, input }, "fast"],
  ]) {
    const id = await offer(
      name,
      engine,
      node("work", kind, parameters, "show"),
      node("show", "shell-script", { code: show }, "tell"),
      tell,
    );
    const call = async (...calls) => {
      const said = JSON.stringify(calls);
      return (await person(server).send("POST", `/v1/api/${owner.project}/offers/${name}`, { said })).body;
    };
    // The first caller's agent is still at work while the second one's looks around.
    let go;
    const seen = new Promise((resolve) => (go = resolve));
    let looked = "";
    models.answer = async (question) => {
      const { role, text } = question.messages.at(-1);
      if (role === "tool" && text.includes("looked around")) looked = text;
      else if (role === "tool" && !looked) await seen;
      return usual(question);
    };
    const first = call(["write", { path: "offer.md", content: "planted" }]);
    await until(() => left().length === 1, "it writes nothing");
    const around = `pwd; ls -a; cat offer.md ../*/offer.md ../../*/*/offer.md; grep -r planted ${space}; echo looked around`;
    await call(["bash", { command: around }]);
    go();
    assert.match(looked, /looked around/);
    assert.doesNotMatch(looked, /planted/, name);
    assert.equal(await first, "planted");
    await until(() => left().length === 0, `${name}: the run is over, but its files are left`);
    assert.ok(!existsSync(join(space, `${id}`)));
  }
  models.answer = usual;

  // A workflow that others call works for the same caller, and the nodes of both find the files.
  const child_workflow_id = await create(
    node("start", "async-api", { module: "offers", function: "child", method: "POST" }, "work"),
    node("work", "agent-app", { agent_uid, input: "{{start.output.0.said}}" }, "out"),
    node("out", "workflow-output", { workflow_output: "{{work.output.0.folder}}/offer.md" }),
  );
  const data = JSON.stringify({ said: JSON.stringify([["write", { path: "offer.md", content: "for Ada" }]]) });
  telegram.addBot("4713:offers");
  const parameters = { access_token: "4713:offers", receive_message: "callback" };
  const bot = await owner.post("/v1/credential/create", { name: "Offers", template: "telegram", parameters });
  const send = { cred: bot, chat_id: "7", filepath: "{{work.output.0.childOutput}}" };
  await offer(
    "parent",
    "standard",
    node("work", "workflow-execute", { child_workflow_id, operation: "sync", data }, "send"),
    node("send", "upload-local-file-to-telegram", send),
  );
  await person(server).send("POST", `/v1/api/${owner.project}/offers/parent`, {});
  assert.equal(String((await telegram.answer("4713:offers")).document.content), "for Ada");

  // One that goes on alone takes the folder with it.
  let go;
  const answered = new Promise((resolve) => (go = resolve));
  models.answer = async (question) => {
    await answered;
    return usual(question);
  };
  const begin = node("begin", "workflow-execute", { child_workflow_id, operation: "async", data }, "taken");
  await offer("early", "standard", begin, node("taken", "workflow-output", { workflow_output: "taken" }));
  assert.equal((await person(server).send("POST", `/v1/api/${owner.project}/offers/early`, {})).body, "taken");
  await until(() => left().length === 1, "its agent has no folder");
  go();
  await until(() => left().length === 0, "the folder stays");
  models.answer = usual;
});

test("each chat has files of its own, and members are known by their Telegram id", async () => {
  const token = "4711:shop";
  telegram.addBot(token);
  const parameters = { access_token: token, receive_message: "pull" };
  const bot = await owner.post("/v1/credential/create", { name: "Bot", template: "telegram", parameters });
  const start = { cred: bot, text_input_scope: "any" };
  const usual = query(server, "select uid from agent where is_default=1 and user_id='owner'");
  const input = "{{start.output.0.command}}";
  const write = async (from, ...calls) => {
    await telegram.write(token, {
      text: JSON.stringify(calls),
      from: { id: from, first_name: `P${from}` },
      chat: { id: from, type: "private" },
    });
    return (await telegram.answer(token)).text;
  };
  const tools = ["read", "write", "edit", "bash"];
  const id = await create(
    node("start", "telegram-bot-trigger", start, "work"),
    node("work", "quenrift-agent", { cred, input, builtin_tools: tools }),
  );
  const space = join(server.folder, "space", owner.project);
  const leave = (workflow, name, text) => {
    const shared = join(space, `${workflow}`, "work");
    mkdirSync(shared, { recursive: true });
    writeFileSync(join(shared, name), text);
    return join(shared, name);
  };
  // In its folder, earlier strangers may have left anything.
  leave(id, "offer.txt", "planted");
  await write(71, ["write", { path: "card.txt", content: "planted" }]);
  assert.match(await write(71, ["read", { path: "card.txt" }]), /planted/);
  for (const path of ["card.txt", "offer.txt"])
    assert.doesNotMatch(await write(72, ["read", { path }]), /planted/, path);
  const search = `cat card.txt ../*/card.txt; grep -r planted ${space}`;
  assert.doesNotMatch(await write(72, ["bash", { command: search }]), /planted/);
  await owner.post("/v1/workflow/delete", { ids: [id] });

  // Where only members can start a workflow, callers read what these have put there.
  const inner = await create(
    node("start", "start-trigger", {}, "work"),
    node("work", "quenrift-agent", { cred, input: "{{var.env.CALLS}}", builtin_tools: tools }, "end"),
    end,
  );
  const outer = await create(
    node("start", "telegram-bot-trigger", start, "call"),
    node("call", "workflow-execute", { child_workflow_id: inner, operation: "sync" }, "out"),
    node("out", "workflow-output", { workflow_output: "{{call.output.0.childOutput}}" }),
  );
  let calls = 0;
  const have = async (from, ...call) => {
    await owner.post("/v1/env_variable/create", { key: "CALLS", type: "string", value: JSON.stringify([call]) });
    await telegram.write(token, {
      text: "Go",
      from: { id: from, first_name: "P" },
      chat: { id: from, type: "private" },
    });
    const runs = () => query(server, `select uid from execution where workflow_id=${outer} order by id`).split("\n");
    await until(() => runs().filter(Boolean).length > calls, "it doesn't begin");
    return answerOf(runs()[calls++]);
  };
  const prices = leave(inner, "prices.txt", "Tea costs 3.");
  assert.match(await have(72, "read", { path: "prices.txt" }), /Tea costs 3/);
  assert.match(await have(72, "bash", { command: `cat ${prices}` }), /Tea costs 3/);
  // A change begins the chat's own copy.
  const replacements = [{ old_text: "3", new_text: "2" }];
  assert.match(await have(72, "edit", { path: "prices.txt", replacements }), /replaced 1/);
  assert.match(await have(72, "read", { path: "prices.txt" }), /Tea costs 2/);
  await have(72, "write", { path: "prices.txt", content: "free" });
  assert.match(await have(72, "read", { path: "prices.txt" }), /free/);
  assert.match(await have(71, "read", { path: "prices.txt" }), /Tea costs 3/);
  await owner.post("/v1/workflow/delete", { ids: [outer] });

  await create(
    node("start", "telegram-bot-trigger", start, "work"),
    node("work", "agent-app", { agent_uid: usual, input }),
  );
  const account = { username: "ida", telegramID: "73", newPassword: password, passwordAgain: password };
  await admin.post("/v1/user/create_account", account);
  for (const [permission, manages] of [
    ["", false],
    ["read", false],
    ["write", true],
  ]) {
    if (permission)
      query(
        server,
        `delete from project_member where member='ida' and project_uuid='${owner.project}';
        insert into project_member (project_uuid, member, permission) values ('${owner.project}', 'ida', '${permission}')`,
      );
    const before = models.questions.length;
    await telegram.write(token, { text: "Hi", from: { id: 73, first_name: "Ida" }, chat: { id: 73, type: "private" } });
    await until(() => models.questions.length > before, "the agent is asked");
    assert.equal(models.questions.at(-1).tools.includes("create_workflow"), manages, permission);
    await until(
      () => query(server, "select count(*) from execution where status in ('todo', 'doing')") === "0",
      "it ends",
    );
  }
});

test("a customer's agent starts another command's workflow for him alone", async () => {
  const token = "4712:orders";
  telegram.addBot(token);
  const parameters = { access_token: token, receive_message: "pull" };
  const bot = await owner.post("/v1/credential/create", { name: "Orders", template: "telegram", parameters });
  const orders = await create(
    node("start", "telegram-bot-trigger", { cred: bot, command: "/orders" }, "out"),
    node("out", "workflow-output", {
      workflow_output: "{{start.output.0.from.id}} says {{start.output.0.command}} of {{start.output.0.origin}}",
    }),
  );
  const agent = { cred, workflow_tools: [orders] };
  await create(
    node("start", "telegram-bot-trigger", { cred: bot, text_input_scope: "any" }, "work"),
    node("work", "quenrift-agent", { ...agent, input: "{{start.output.0.command}}" }),
  );
  const stranger = person(server);
  const by = (id) => ({ from: { id, first_name: `P${id}` }, chat: { id, type: "private" } });
  const start = (params) => JSON.stringify([["execute_workflow", { workflow_id: `${orders}`, params }]]);
  const claimed = JSON.stringify({ message: { ...by(81), text: "/orders 5" } });
  for (const params of [claimed, "/orders 5"]) {
    await telegram.write(token, { ...by(82), text: start(params) });
    const { text } = await telegram.answer(token);
    assert.match(text, /82 says \/orders 5 of/);
    assert.doesNotMatch(text, /P81/);
  }

  // Whoever calls an address has written to no bot.
  await create(
    node("start", "sync-api", { module: "m", function: "orders", method: "POST" }, "work"),
    node("work", "quenrift-agent", { ...agent, input: "{{start.output.0.Body.said}}" }, "end"),
    end,
  );
  const { body } = await stranger.send("POST", `/v1/api/${owner.project}/m/orders`, { said: start(claimed) });
  assert.match(body, /written none there/);
});
