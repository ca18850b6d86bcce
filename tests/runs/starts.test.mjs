// A workflow with an error trigger may have two starts. The last one in the document is live, and every feature asks
// the same rule which one that is: `workflows::LiveStart`.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";

let server;
let owner;
let form;
const credentials = {};

before(async () => {
  const platforms = ["Telegram", "WeCom"].map((name) => `${name}ApiUrl = http://127.0.0.1:1`).join("\n");
  server = await startServer({ settings: platforms });
  owner = await administrator(server);
  form = (await owner.post("/v1/form/add", { name: "Order", jsonStr: '{"fields":[]}' })).uid;
  for (const [template, parameters] of Object.entries({
    telegram: { access_token: "4711:bot", receive_message: "getUpdates" },
    "weixin-work": { corp_id: "c", corp_secret: "s", agent_id: "1", token: "t", encoding_aes_key: "k".repeat(43) },
  }))
    credentials[template] = await owner.post("/v1/credential/create", { name: template, template, parameters });
});

after(() => server?.stop());

// A start, and a node behind it that says as which of the two it stands in the document: 1 or 2.
function branch(at, kind, parameters = {}) {
  const answer = node(`say-${at}`, "workflow-output", { workflow_output: `branch ${at}` });
  if (kind !== "mcp-trigger") return [node(`${at}`, kind, parameters, answer.instId), answer];
  const about = { name: `tool${at}`, desc: "Tells it", input_schema: '{"properties":{"what":{}}}' };
  const tool = node(`tool-${at}`, "mcp-tool", about, answer.instId);
  return [node(`${at}`, kind, parameters, tool.instId), tool, answer];
}

async function save(first, second, more = {}) {
  const apps = [...first, ...second, node("alarm", "error-trigger", {}, "note"), node("note", "do-nothing")];
  const document = { name: "Two starts", desc: "", engine: "standard", enabled: true, apps, ...more };
  const { id, triggerUrl, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return { id, triggerUrl, document };
}

// What is registered for each kind of start, and the setting from which it comes: `at` the first place or the second.
const registrations = {
  "sync-api": [
    (at) => ({ module: "m", function: `f${at}`, method: "POST", login_verification: "None" }),
    "api.function",
    "f2",
  ],
  "async-api": [
    (at) => ({ module: "n", function: `f${at}`, method: "POST", login_verification: "None" }),
    "api.function",
    "f2",
  ],
  crontab: [(at) => ({ expr: `0 0 0 ${at} 1 *` }), "crontab.cron", "0 0 0 2 1 *"],
  "rss-trigger": [(at) => ({ feeds: [], expr: `0 0 0 ${at} 2 *` }), "crontab.cron", "0 0 0 2 2 *"],
  "form-trigger": [(at) => ({ form, members: [`member${at}`] }), "form_workflow_map.members", "member2"],
  "mcp-trigger": [(at) => ({ name: `server${at}`, type: "streamable_http" }), "mcp.name", "server2"],
  "voice-assistant": [(at) => ({ cmd: `cmd${at}`, pattern: "p" }), "voice_assistant_cmd.cmd", "cmd2"],
  socket: [(at) => ({ type: "tcp", host: `127.0.0.${at}`, port: "7", events: ["data"] }), "socket.host", "127.0.0.2"],
  daemon: [
    (at) => ({ language: "python3", code: "", process_count: at }),
    "daemon.workflow_id",
    (id) => `${id}\n${id}`,
  ],
  "telegram-bot-trigger": [
    (at) => ({ cred: credentials.telegram, msg_type: "text", command: `/c${at}` }),
    "chatbot.keyword",
    "/c2",
  ],
  "weixin-kefu-trigger": [
    (at) => ({ cred: credentials["weixin-work"], open_kfid: `account${at}`, msg_type: ["text"] }),
    "chatbot.bot_id",
    "account2",
  ],
};

const registered = (place, id) => {
  const [table, column] = place.split(".");
  return query(server, `select ${column} from ${table} where workflow_id=${id} order by 1`);
};

for (const [kind, [settings, place, live]] of Object.entries(registrations))
  test(`"${kind}" is registered as the live start says, and only if it is the live start`, async () => {
    const start = (at) => branch(at, kind, settings(at));
    const enabled = kind !== "socket"; // nothing must listen for that
    const both = await save(start(1), start(2), { enabled });
    assert.equal(registered(place, both.id), typeof live === "string" ? live : live(both.id));
    await owner.post("/v1/workflow/delete", { ids: [both.id] });

    const other = await save(start(1), branch(2, "start-trigger"));
    assert.equal(registered(place, other.id), "");
    const { list } = await owner.post("/v1/workflow/list");
    assert.deepEqual([other.triggerUrl, list.find(({ id }) => id === other.id).triggerUrl], ["", ""]);
  });

async function outputOf(uid) {
  await endOfRun(owner, uid);
  return query(server, `select workflow_output from execution where uid='${uid}'`);
}

const call = async (path, body = "{}") => (await owner.send("POST", path, body)).body;

test("whoever starts a run gets the branch of the live start", async () => {
  const api = (at) => branch(at, "sync-api", registrations["sync-api"][0](at));
  const clock = (at, expr, more) => branch(at, "crontab", { expr, ...more });
  const never = "0 0 0 1 1 *";
  const { id, triggerUrl, document } = await save(api(1), api(2));
  const path = new URL(triggerUrl).pathname;
  assert.match(path, /\/m\/f2$/);
  assert.equal(await call(path), "branch 2");
  assert.match(await call(path.replace("f2", "f1")), /requestError.notExist/);
  assert.equal((await owner.post("/v1/workflow/run", { id, data: "{}" })).body, "branch 2");
  const test = async (more) => outputOf((await owner.post("/v1/workflow/test", { ...document, ...more })).uid);
  assert.equal(await test(), "branch 2");
  assert.equal(await test({ startAppInstId: "1" }), "branch 1");
  await owner.post("/v1/workflow/delete", { ids: [id] });

  // Calls of an API run side by side, whatever another start says of its own runs.
  await save(clock(1, never, { allow_repeated: false }), api(2));
  assert.deepEqual(await Promise.all([call(path), call(path), call(path)]), Array(3).fill("branch 2"));

  const clockAfterApi = await save(api(1), clock(2, "* * * * * *"));
  assert.match(await call(path.replace("f2", "f1")), /requestError.notExist/);
  const runs = () => query(server, `select uid from execution where workflow_id=${clockAfterApi.id}`);
  await until(() => runs(), "the schedule starts nothing");
  assert.equal(await outputOf(runs().split("\n")[0]), "branch 2");

  const { id: workflowId } = await save(branch(1, "form-trigger", { form }), clock(2, never));
  const submitted = await owner.post("/v1/form/submit", { uid: form, workflowId, instId: "1", submitData: {} });
  assert.equal(submitted.error.code, "requestError.invalidParams");
});
