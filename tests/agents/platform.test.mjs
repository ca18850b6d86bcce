// Agents manage the server on which they run, with the rights of the person who talks with them.
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { colleague } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { addKey, callTools, messagesOf, say, startChats } from "./chats.mjs";
import { path, scheduler } from "./schedules.mjs";

let models, server, owner, reader, stop;
before(async () => {
  let admin;
  ({ models, server, owner: admin, stop } = await startChats());
  owner = await colleague(server, admin, "owner");
  reader = await colleague(server, admin, "reader");
  await addKey(owner, models);
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(url).pathname);
  reader.headers.Project = owner.project;
});
after(() => stop?.());

const call = async (somebody, name, args) => (await callTools(models, somebody, [[name, args]])).read[0];
const ask = async (name, args) => JSON.parse(await call(owner, name, args)).response;

const greeting = (name, text, more) => ({
  name: "Greeting",
  desc: "",
  engine: "fast",
  enabled: false,
  apps: [
    node("api", "sync-api", { method: "POST", module: "shop", function: name }, "tell"),
    node("tell", "workflow-output", { workflow_output: text }),
  ],
  ...more,
});

test("an agent builds, publishes, tests and changes a workflow, which its user then calls", async () => {
  const made = await ask("create_workflow", { workflow_json: greeting("hello", "Hello {{api.output.0.Body}}") });
  assert.equal(made.enabled, false);
  assert.match(await call(owner, "execute_workflow", { workflow_id: made.id }), /workflow is disabled/);
  await ask("enable_workflow", { id: String(made.id), enabled: true });
  assert.match(await call(owner, "execute_workflow", { workflow_id: made.id, params: { a: 1 } }), /Hello .*a.*1/);

  const { read, session } = await callTools(models, owner, [["get_workflow", { id: made.id }]]);
  const document = JSON.parse(read[0]).response;
  document.apps[1].parameters.workflow_output = "Good morning";
  const change = ["modify_workflow", { workflow_json: JSON.stringify(document) }];
  await callTools(models, owner, [change], { sessionId: session });
  const { nodes, toVersion, fromVersion } = await ask("get_workflow_version", { workflow_id: made.id });
  assert.equal(toVersion, fromVersion + 1);
  assert.deepEqual(nodes, [
    {
      action: "changed",
      instId: "tell",
      name: "tell",
      template: "workflow-output",
      changes: [
        {
          field: "parameters",
          from: { workflow_output: "Hello {{api.output.0.Body}}" },
          to: { workflow_output: "Good morning" },
        },
      ],
    },
  ]);
  const { body } = await owner.send("POST", new URL(made.triggerUrl).pathname, "{}");
  assert.match(body, /Good morning/);
});

test("a workflow gets its caller's data however a model writes them, and none that it would lose", async () => {
  for (const kind of ["sync-api", "async-api"]) {
    const workflow_json = greeting(kind, "Booked {{api.output.0.Body.guest}}", { enabled: true });
    workflow_json.apps[0].template = kind;
    const { id } = await ask("create_workflow", { workflow_json });
    const run = (more) => call(owner, "execute_workflow", { workflow_id: id, ...more });
    for (const params of [{ guest: "Ann" }, { Body: { guest: "Ann" } }, { guest: "Ann", Body: "slim" }])
      assert.match(await run({ params }), /Booked Ann/, `${kind} ${JSON.stringify(params)}`);
    assert.match(await run({ input: { guest: "Ann" } }), /has no parameter 'input'.* workflow_id, params\./);
    assert.match(await run({ params: "guest=Ann" }), /is no JSON/);
    assert.match(await run({ workflow_id: `${id} late orders` }), /cannot parse/);
  }
  assert.match(await call(owner, "create_workflow", { workflow_json: "```json\n{}\n```" }), /parameters: .*syntax/);
  assert.match(await call(owner, "modify_workflow", { workflow_json: greeting("a", "b") }), /needs the workflowId/);
});

test("no agent or task is made without what a model has misnamed, and what was read can be sent back", async () => {
  const agent = { name: "Desk", systemPrompt: "Be kind." };
  const { uid: agentUid } = await ask("create_agent", { agent_json: agent });
  const task = { name: "Count", agentUid, taskPrompt: "Count.", scheduleType: "daily", dayTime: "08:00" };
  const made = await ask("create_scheduled_task", { task_json: task });
  for (const [kind, uid, json, content, wrong] of [
    ["agent", agentUid, "agent_json", agent, "system_prompt"],
    ["scheduled_task", made.uid, "task_json", task, "day_time"],
  ]) {
    const refused = { [json]: { ...content, [wrong]: "x" } };
    for (const args of [
      [`create_${kind}`, refused],
      [`modify_${kind}`, { uid, ...refused }],
    ])
      assert.match(await call(owner, ...args), new RegExp(`no member \\\\"${wrong}\\\\", only these: .*name`));
    const talk = await callTools(models, owner, [[`get_${kind}`, { uid }]]);
    const change = [`modify_${kind}`, { uid, [json]: { ...JSON.parse(talk.read[0]).response, name: "New" } }];
    const { read } = await callTools(models, owner, [change], { sessionId: talk.session });
    assert.equal(JSON.parse(read[0]).response.error, undefined);
  }
  await ask("delete_scheduled_task", { uid: made.uid });
  await ask("delete_agent", { uid: agentUid });
});

async function makeSlowWorkflow(seconds = 0.3) {
  const apps = [
    node("start", "start-trigger", {}, "wait"),
    node("wait", "shell-script", { code: `sleep ${seconds}` }, "tell"),
    node("tell", "workflow-output", { workflow_output: "Slept" }),
  ];
  const document = { name: "Slow", desc: "", engine: "standard", enabled: true, apps };
  return (await ask("create_workflow", { workflow_json: document })).id;
}

test("a conversation that remembers an old workflow undoes nothing of a newer one", async () => {
  const made = await callTools(models, owner, [["create_workflow", { workflow_json: greeting("old", "Hello") }]]);
  const { id } = JSON.parse(made.read[0]).response;
  const change = async (sessionId, workflow_json) =>
    JSON.parse((await callTools(models, owner, [["modify_workflow", { workflow_json }]], { sessionId })).read[0])
      .response;
  // A summary takes away what was read, but not what it was read from.
  await say(owner, "/compact", { sessionId: made.session });
  const stored = await owner.post("/v1/workflow/get", { id });
  stored.apps.push(node("mail", "do-nothing"));
  stored.apps[1].connections = ["mail"];
  assert.equal((await owner.post("/v1/workflow/modify", stored)).error, undefined);

  const remembered = greeting("old", "Good morning", { workflowId: id });
  const { error } = await change(made.session, remembered);
  assert.equal(error.code, "requestError.changed");
  assert.ok(error.changes.nodes.some(({ action, instId }) => action === "added" && instId === "mail"));
  assert.equal((await owner.post("/v1/workflow/get", { id })).apps.length, 3);

  // Whoever has read it again may change it, time and again, and leaves the switch as somebody has turned it since.
  const read = await callTools(models, owner, [["get_workflow", { id }]], { sessionId: made.session });
  const document = JSON.parse(read.read[0]).response;
  await owner.post("/v1/workflow/enabled", { id, enabled: true });
  for (const currentVersion of [3, 4]) {
    document.apps[1].parameters.workflow_output += "!";
    const { enabled, ...saved } = await change(made.session, document);
    assert.deepEqual([enabled, saved.currentVersion], [true, currentVersion]);
  }
});

test("newer work stays, however a model comes to send an old workflow", async () => {
  const old = (name, id, key = "workflowId") => [
    "modify_workflow",
    { workflow_json: greeting(name, "Good morning", { [key]: id }) },
  ];
  const extend = async (id) => {
    const stored = await owner.post("/v1/workflow/get", { id });
    stored.apps.push(node("mail", "do-nothing"));
    assert.equal((await owner.post("/v1/workflow/modify", stored)).error, undefined);
  };
  const { uid: helper } = await owner.post("/v1/agent/create", { name: "Helper", skills: ["workflow"] });
  const leader = { name: "Leader", subAgents: [helper], skills: ["workflow"] };
  const { uid: agentUid } = await owner.post("/v1/agent/create", leader);
  const attempts = {
    unread: (id) => callTools(models, owner, [old("unread", id)]),
    read: (id, talk) => callTools(models, owner, [["get_workflow", { id }], old("read", id)], talk),
    spelled: (id, talk) => callTools(models, owner, [old("spelled", id, "WorkflowID")], talk),
    helped: async (id, talk) => {
      models.answer = ({ messages, tools }) => {
        if (messages.at(-1).role === "tool") return { text: "Done." };
        const delegate = tools.find((name) => name.startsWith("agent_"));
        const [name, args] = delegate ? [delegate, { task: "Change it." }] : old("helped", id);
        return { calls: [{ name, args }] };
      };
      await say(owner, "Go on.", talk);
    },
  };
  for (const [name, attempt] of Object.entries(attempts)) {
    const create = ["create_workflow", { workflow_json: greeting(name, "Hello") }];
    const { read, session } = await callTools(models, owner, [create], { agentUid });
    const { id } = JSON.parse(read[0]).response;
    await extend(id);
    await attempt(id, { agentUid, sessionId: session });
    assert.equal((await owner.post("/v1/workflow/get", { id })).apps.length, 3, name);
  }

  for (const uid of [agentUid, helper]) await owner.send("DELETE", `/v1/agent/${uid}`);

  // A scheduled task has no page from which it would know the server's address.
  let id;
  models.answer = async ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (role !== "tool") {
      return { calls: [{ name: "create_workflow", args: { workflow_json: greeting("task", "Hello") } }] };
    }
    if (id) return { text: "Done." };
    id = JSON.parse(text).response.id;
    await extend(id);
    const [name, args] = old("task", id);
    return { calls: [{ name, args }] };
  };
  const { make, ended } = scheduler(() => owner);
  const task = await make();
  await owner.post(`${path}/${task.uid}/run`);
  await ended(task);
  assert.equal((await owner.post("/v1/workflow/get", { id })).apps.length, 3);
});

test("an agent replaces nothing that people have saved since it last saw it", async () => {
  const skill = (text) => `---\nname: tea\ndescription: Tea\n---\n${text}`;
  const snippet = (code) => ({ filename: "tea.sh", language: "shell", code });
  const { uid: agentUid } = (await owner.get("/v1/agent/list")).list[0];
  const task = (taskPrompt) => ({ name: "Tea", agentUid, taskPrompt, scheduleType: "daily", dayTime: "08:00" });
  const things = {
    form: [
      ["create_form", { name: "Tea", json_str: "{}" }],
      ({ uid }) => owner.post("/v1/form/update", { uid, name: "Tea", jsonStr: '{"theirs":1}' }),
      ({ uid }) => ["update_form", { uid, json_str: '{"mine":1}' }],
      ({ uid }) => ["get_form", { uid }],
    ],
    agent: [
      ["create_agent", { agent_json: { name: "Tea", systemPrompt: "first" } }],
      ({ uid }) => owner.send("PUT", `/v1/agent/${uid}`, { name: "Tea", systemPrompt: "theirs" }),
      ({ uid }) => ["modify_agent", { uid, agent_json: { name: "Tea", systemPrompt: "mine" } }],
      ({ uid }) => ["get_agent", { uid }],
    ],
    "scheduled task": [
      ["create_scheduled_task", { task_json: task("first") }],
      ({ uid }) => owner.send("PUT", `/v1/agent/scheduled-tasks/${uid}`, task("theirs")),
      ({ uid }) => ["modify_scheduled_task", { uid, task_json: task("mine") }],
      ({ uid }) => ["get_scheduled_task", { uid }],
    ],
    skill: [
      ["create_skill", { content: skill("first") }],
      ({ dir }) => owner.post("/v1/system/save_skill_md", { dir, content: skill("theirs") }),
      ({ dir }) => ["update_skill", { dir, content: skill("mine") }],
      ({ dir }) => ["get_skill", { dir }],
    ],
    snippet: [
      ["create_snippet", snippet("first")],
      ({ id }) => owner.post("/v1/snippet/edit", { id, ...snippet("theirs") }),
      ({ id }) => ["update_snippet", { id, ...snippet("mine") }],
      ({ id }) => ["get_snippet", { id }],
    ],
  };
  for (const [name, [create, save, replace, get]] of Object.entries(things)) {
    const made = await callTools(models, owner, [create]);
    const thing = JSON.parse(made.read[0]).response;
    const does = async (call) => (await callTools(models, owner, [call], { sessionId: made.session })).read[0];
    // Its own changes are no others'.
    for (let time = 0; time < 2; ++time) assert.doesNotMatch(await does(replace(thing)), /error/, name);
    await save(thing);
    assert.match(await does(replace(thing)), /requestError\.changed/, name);
    assert.match(await does(get(thing)), /theirs/, name);
    assert.doesNotMatch(await does(replace(thing)), /error/, name);
    assert.match(await does(get(thing)), /mine/, name);
    if (name === "agent") await owner.send("DELETE", `/v1/agent/${thing.uid}`);
  }
});

test("addresses lead people where they have opened the server", async () => {
  const Referer = "https://flow.example.com/office/?x=/1#/agent";
  const far = { send: (method, path, body) => owner.send(method, path, body, { Referer }) };
  const made = JSON.parse(await call(far, "create_workflow", { workflow_json: greeting("far", "Hi") })).response;
  assert.match(made.triggerUrl, /^https:\/\/flow\.example\.com\/office\/v1\/api\/.*\/shop\/far$/);
  const { list } = JSON.parse(await call(far, "list_workflows", { limit: 1 })).response;
  assert.equal(list[0].triggerUrl, made.triggerUrl);
  assert.ok((await ask("list_workflows", { limit: 1 })).list[0].triggerUrl.startsWith("http://127.0.0.1:"));
});

test("an agent hears of steps that failed in a workflow that went on", async () => {
  const failing = (name, start) => {
    const broken = { ...node("mail", "shell-script", { code: "echo no mail server >&2; exit 1" }, "tell") };
    const apps = [start, { ...broken, errorHandler: { operation: "ignore" } }];
    apps.push(node("tell", "workflow-output", { workflow_output: "Sent" }));
    return { name, desc: "", engine: "fast", enabled: true, storeInDb: false, apps };
  };
  const api = { method: "POST", module: "shop", function: "mail" };
  for (const start of [node("start", "sync-api", api, "mail"), node("start", "start-trigger", {}, "mail")]) {
    const { id } = await ask("create_workflow", { workflow_json: failing(start.template, start) });
    const { status, output, failed } = await ask("execute_workflow", { workflow_id: id });
    assert.deepEqual([status, output, failed?.length], ["done", "Sent", 1], start.template);
    assert.equal(failed[0].instId, "mail");
    assert.match(failed[0].error, /no mail server/);
  }
});

test("an agent hears of passes that failed before the last one", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mails-"));
  for (const engine of ["fast", "standard"]) {
    const code = `cd ${folder}; [ -e ${engine} ] || { touch ${engine}; echo no mail server >&2; exit 1; }`;
    const mail = {
      ...node("mail", "shell-script", { code }, "end"),
      loopHandler: { loopType: "for", maxIteration: 3 },
      errorHandler: { operation: "ignore" },
    };
    const apps = [node("start", "start-trigger", {}, "mail"), mail, node("end", "do-nothing")];
    const { id } = await ask("create_workflow", {
      workflow_json: { name: "Mails", desc: "", engine, enabled: true, apps },
    });
    const { status, failed } = await ask("execute_workflow", { workflow_id: id });
    assert.deepEqual([status, failed?.map(({ instId }) => instId)], ["done", ["mail"]], engine);
    assert.match(failed[0].error, /no mail server/);
  }
  rmSync(folder, { recursive: true });
});

test("an agent neither waits for people nor starts what runs by itself", async () => {
  const waiting = [
    node("start", "start-trigger", {}, "ask"),
    node("ask", "approval", { title: "Holidays", content: "", members: [owner.name], attr: "Any", timeout: 60 }, "end"),
    node("end", "do-nothing"),
  ];
  const document = { name: "Waits", desc: "", engine: "standard", enabled: true };
  const asks = await ask("create_workflow", { workflow_json: { ...document, apps: waiting } });
  const began = Date.now();
  const { uid, status, note } = await ask("execute_workflow", { workflow_id: asks.id });
  assert.deepEqual([status, /waits for people at "ask"/.test(note)], ["doing", true], note);
  assert.ok(Date.now() - began < 10_000);
  await ask("stop_execution", { uid });

  const script = { language: "python3", type: "cmd", code: "import time; time.sleep(60)", process_count: 1 };
  const apps = [node("keep", "daemon", script, "end"), node("end", "do-nothing")];
  const keeps = await ask("create_workflow", { workflow_json: { ...document, apps } });
  assert.match(
    (await ask("execute_workflow", { workflow_id: keeps.id })).error.message,
    /as long as it is switched on/,
  );
  await ask("delete_workflow", { id: keeps.id });
});

test("a workflow runs wherever its nodes are drawn", async () => {
  const document = greeting("anywhere", "Hi", { enabled: true });
  for (const app of document.apps) delete app.positions;
  const { id } = await ask("create_workflow", { workflow_json: document });
  assert.match(await call(owner, "execute_workflow", { workflow_id: id }), /Hi/);
});

test("a workflow that takes its time is awaited", async () => {
  const workflow_id = await makeSlowWorkflow();
  const { uid, status, output } = await ask("execute_workflow", { workflow_id });
  assert.deepEqual([status, output], ["done", "Slept"]);
  const { list } = await ask("list_executions", { workflow_id });
  assert.deepEqual([list.length, list[0].uid], [1, uid]);
  assert.equal((await ask("get_execution", { uid })).status, "done");
});

test("an agent that is stopped waits no longer, and the workflow goes on", async () => {
  const workflow_id = await makeSlowWorkflow(60);
  const { uid: session } = await owner.post("/v1/agent/sessions");
  const talk = callTools(models, owner, [["execute_workflow", { workflow_id }]], { sessionId: session });
  const runs = async () => (await owner.post("/v1/execution/list", { workflowId: workflow_id })).list;
  await until(async () => (await runs()).length === 1);
  const began = Date.now();
  await owner.post(`/v1/agent/sessions/${session}/stop`);
  await talk;
  assert.ok(Date.now() - began < 5000);
  const [{ uid, status }] = await runs();
  assert.equal(status, "doing");
  await ask("stop_execution", { uid });
});

test("a credential's secret reaches only its tool", async () => {
  const parameters = { host: "example.invalid", port: 25, password: "planted-secret" };
  const form = { name: "Mail", template: "smtp" };
  const talk = await callTools(models, owner, [
    ["create_credential", { ...form, parameters }],
    ["create_credential", { ...form, Parameters: parameters }], // a model's slip
  ]);
  const id = JSON.parse(talk.read[0]).response;
  assert.equal((await owner.post("/v1/credential/get", { id })).parameters.password, "planted-secret");
  const rows = await messagesOf(owner, talk.session);
  assert.ok(!JSON.stringify([talk.events, rows, await ask("list_credentials", {})]).includes("planted-secret"));

  // The next turn reads the call again, without the secret.
  const again = { id, name: "Mail", template: "smtp", parameters: "[redacted]" };
  assert.match(await call(owner, "modify_credential", again), /ask the user/);
  assert.equal((await owner.post("/v1/credential/get", { id })).parameters.password, "planted-secret");
});

test("an agent reads why a run failed, not all the data that went through it", async () => {
  const prices = Array.from({ length: 5000 }, (_, at) => ({ article: `A-${at}`, name: "Screw", price: at }));
  const given = { module: "m", function: "f", method: "POST", debug_data: JSON.stringify({ prices }) };
  const code = "cat <<END >/dev/null\n{{start.output.0.prices}}\nEND\necho no scales >&2; exit 1";
  const apps = [node("start", "async-api", given, "sum"), node("sum", "shell-script", { code })];
  const { uid } = await owner.post("/v1/workflow/test", { name: "Prices", desc: "", engine: "standard", apps });
  await until(async () => (await owner.post("/v1/execution/result", { uid })).status === "error");
  const answer = await call(owner, "get_execution", { uid });
  const [start, sum] = JSON.parse(answer).response.apps;
  assert.deepEqual(start.runtime.output[0].prices[1], prices[1]);
  assert.equal(sum.parameters.code, code);
  assert.match(sum.runtime.error, /no scales/);
  assert.ok(answer.length < 8000, `${answer.length} characters`);
});

test("an agent finds out why a run failed without reading the password in a variable", async () => {
  await owner.post("/v1/env_variable/create", { key: "MAIL_PASSWORD", value: "planted-secret", type: "string" });
  const code = 'password="{{var.env.MAIL_PASSWORD}}"; echo "no mail server" >&2; exit 1';
  const apps = [node("start", "start-trigger", {}, "mail"), node("mail", "shell-script", { code })];
  const { uid } = await owner.post("/v1/workflow/test", { name: "Mail", desc: "", engine: "standard", apps });
  await until(async () => (await owner.post("/v1/execution/result", { uid })).status === "error");
  assert.match(JSON.stringify(await owner.post("/v1/execution/get", { uid })), /planted-secret/);

  const { apps: nodes } = await ask("get_execution", { uid });
  assert.equal(nodes[1].parameters.code, code);
  assert.match(nodes[1].runtime.error, /no mail server/);
  const { list } = await ask("list_env_variables", { keyword: "MAIL" });
  assert.deepEqual([list[0].key, list[0].value], ["MAIL_PASSWORD", "[redacted]"]);
  assert.doesNotMatch(JSON.stringify([nodes, list]), /planted-secret/);
});

test("people's agents see and change only their own cards", async () => {
  const own = { [owner.name]: owner, [reader.name]: reader };
  const uids = {};
  const errorOf = async (somebody, name, args) => JSON.parse(await call(somebody, name, args)).response.error?.code;
  for (const [name, somebody] of Object.entries(own))
    uids[name] = JSON.parse(await call(somebody, "create_agent", { agent_json: { name } })).response.uid;
  for (const [name, somebody] of Object.entries(own)) {
    const { list } = JSON.parse(await call(somebody, "list_agents", {})).response;
    assert.deepEqual(
      list.filter(({ isDefault }) => !isDefault).map((card) => card.name),
      [name, "Goal"],
    );
    for (const [other, uid] of Object.entries(uids)) {
      const code = other === name ? undefined : "permissionDenied";
      assert.equal(await errorOf(somebody, "get_agent", { uid }), code);
      assert.equal(await errorOf(somebody, "modify_agent", { uid, agent_json: { name: other } }), code);
    }
  }
  assert.equal(await errorOf(reader, "delete_agent", { uid: uids.owner }), "permissionDenied");
  assert.equal(await errorOf(reader, "delete_agent", { uid: uids.reader }), undefined);
});

test("an agent can do no more than its user", async () => {
  const workflow = (await owner.post("/v1/workflow/create", greeting("hi", "Hi"))).id;
  const form = (await owner.post("/v1/form/add", { name: "Form", jsonStr: "{}" })).uid;
  const table = (await owner.post("/v1/data_table/create", { name: "Things", columns: [] })).uid;
  const code = { language: "shell", code: "echo hi" };
  const snippet = (await owner.post("/v1/snippet/edit", { id: 0, filename: "hi.sh", ...code })).id;
  const secret = { name: "Mail", template: "smtp", parameters: { host: "example.invalid", port: 25, password: "x" } };
  const credential = await owner.post("/v1/credential/create", secret);
  await owner.post("/v1/env_variable/create", { key: "KEY", value: "1", type: "number" });
  const run = (await ask("execute_workflow", { workflow_id: await makeSlowWorkflow() })).uid;
  const workflow_json = JSON.stringify(greeting("hi", "Ho", { workflowId: workflow }));

  // What everybody may see, and what only the owner may do.
  const seen = [
    ["list_workflows", {}],
    ["get_workflow", { id: workflow }],
    ["get_workflow_version", { workflow_id: workflow }],
    ["list_executions", {}],
    ["get_execution", { uid: run }],
    ["retry_execution", { uid: run }],
    ["get_data_table", { table_uid: table }],
    ["list_data_tables", {}],
    ["query_data_table", { table_uid: table }],
    ["list_credentials", {}],
    ["list_snippets", {}],
    ["get_snippet", { id: snippet }],
    ["list_env_variables", {}],
    ["get_form", { uid: form }],
    ["list_forms", {}],
  ];
  const done = [
    ["create_workflow", { workflow_json: greeting("ho", "Ho") }],
    ["modify_workflow", { workflow_json }],
    ["enable_workflow", { id: workflow, enabled: true }],
    ["execute_workflow", { workflow_id: workflow }],
    ["retry_execution", { uid: run, confirmed: true }],
    ["stop_execution", { uid: run }],
    ["create_data_table", { name: "More" }],
    ["create_credential", secret],
    ["modify_credential", { id: credential, ...secret }],
    ["create_snippet", { filename: "more.sh", ...code }],
    ["update_snippet", { id: snippet, filename: "ho.sh", ...code }],
    ["debug_snippet", { id: snippet, language: "shell" }],
    ["create_env_variable", { key: "MORE", value: "1", type: "number" }],
    ["modify_env_variable", { key: "KEY", value: "2" }],
    ["create_form", { name: "More", json_str: "{}" }],
    ["update_form", { uid: form, name: "Other" }],
    ["delete_workflow", { id: workflow }],
    ["delete_data_table", { table_uid: table }],
    ["delete_credential", { ids: credential }],
    ["delete_snippet", { ids: snippet }],
    ["delete_env_variables", { keys: ["KEY"] }],
    ["delete_form", { uid: form }],
  ];
  const content = "---\nname: tea\ndescription: How to make tea\n---\nBoil water.";
  await owner.post("/v1/system/save_skill_md", { content });
  seen.push(["list_skills", {}], ["get_skill", { dir: "tea" }]);
  done.push(
    ["create_skill", { content: content.replace("tea", "more") }],
    ["update_skill", { dir: "tea", content }],
    ["delete_skill", { dir: "tea" }],
  );
  // In a cluster each process has data tables of its own.
  for (const calls of server.isCluster ? [seen, done] : [])
    calls.splice(0, calls.length, ...calls.filter(([name]) => !name.includes("data_table")));
  const refusal = (text) => text.match(/^\{"(?:response":\{")?error": ?(?:\{"code":)?"([^"]+)/)?.[1];
  const refusals = async (somebody, calls, more) =>
    (await callTools(models, somebody, calls, more)).read.map((text, at) => [calls[at][0], refusal(text)]);
  const all = (calls, code) => calls.map(([name]) => [name, code]);
  const state = () => Promise.all(seen.map(async ([name, args]) => call(owner, name, args)));

  const before = await state();
  assert.deepEqual(await refusals(reader, seen), all(seen, undefined));
  assert.deepEqual(await refusals(reader, done), all(done, "permissionDenied"));
  assert.deepEqual(await state(), before);
  // Who has read all that may change it.
  const { session: sessionId } = await say(owner, "Hello");
  for (const one of [...seen, ...done])
    assert.deepEqual(await refusals(owner, [one], { sessionId }), all([one], undefined));
});
