import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { runWherePublic } from "../support/public_address.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, password, person } from "../api/people.mjs";
import { node, stopNode, tryNode } from "../api/trials.mjs";

let server;
let owner;
let guest;

before(async () => {
  server = await startServer();
  owner = await administrator(server);
  guest = await colleague(server, owner, "guest");
});
after(() => server?.stop());

const ask = (who, route, body) => who.post(`/v1/custom_app/${route}`, body);
const greet = {
  name: "Greet",
  code: "function main_handler(p) { return { greeting: 'Hello ' + p.name } }",
  parameters_schema: '{"type":"object","properties":{"name":{"type":"string"}}}',
  parameters_default: '{"name":"Ada"}',
};
const make = async (who, more) => {
  const made = await ask(who, "create", { ...greet, ...more });
  assert.equal(made.error, undefined);
  return made;
};

// What a project's palette says of a node's maker.
async function originOf({ uid }, who, headers) {
  const { maker, is_foreign } = (await who.get("/v1/custom_app/templates", headers)).find((each) => each.uid === uid);
  return { maker, is_foreign };
}

test("a palette says which nodes are of another project, and whose, though others have their names now", async () => {
  const { uuid } = await owner.post("/v1/project/create", { name: "Tools" });
  const inTools = { Project: uuid };
  const account = { newPassword: password, passwordAgain: password, projectUuids: [uuid] };
  await owner.post("/v1/user/create_account", { ...account, username: "maker" });
  const maker = person(server, { Project: "0" });
  await maker.signIn("maker");
  const atHome = await make(maker, { is_public: 1 });
  const inCompany = await maker.post("/v1/custom_app/create", { ...greet, is_public: 1 }, inTools);

  const made = { maker: "maker", is_foreign: true };
  assert.deepEqual(await originOf(atHome, guest), made);
  assert.deepEqual(await originOf(atHome, maker), { ...made, is_foreign: false });
  assert.deepEqual(await originOf(inCompany, maker), made);
  assert.deepEqual(await originOf(inCompany, owner, inTools), { ...made, is_foreign: false });

  const ids = (await owner.post("/v1/user/search", { keyword: "maker" })).list.map((account) => account.id);
  assert.deepEqual(await owner.post("/v1/user/delete", { ids }), {});
  const namesake = await colleague(server, owner, "maker");
  // The administrator has got both, and wrote neither.
  const left = { maker: "", is_foreign: true };
  for (const somebody of [guest, namesake, owner])
    for (const each of [atHome, inCompany]) assert.deepEqual(await originOf(each, somebody), left, somebody.name);
  assert.deepEqual(await originOf(inCompany, owner, inTools), { ...left, is_foreign: false });
});

test("somebody can still change the nodes of those who have left", async () => {
  const leaver = await colleague(server, owner, "leaver");
  const { uuid } = await owner.post("/v1/project/create", { name: "Shared" });
  const account = { newPassword: password, passwordAgain: password, projectUuids: [uuid] };
  await owner.post("/v1/user/create_account", { ...account, username: "helper" });
  const helper = person(server, { Project: uuid });
  await helper.signIn("helper");

  const shared = await make(helper);
  const forAll = await make(leaver, { is_public: 1 });
  const { list } = await owner.post("/v1/user/search", { keyword: "e" });
  const ids = list.filter(({ name }) => name === "leaver").map(({ id }) => id);
  assert.deepEqual(await owner.post("/v1/user/delete", { ids }), {});
  assert.deepEqual(await ask(owner, "toggle", { id: forAll.id, status: 0 }), {});

  const inShared = { Project: uuid };
  const toggle = () => owner.post("/v1/custom_app/toggle", { id: shared.id, status: 0 }, inShared);
  assert.match((await toggle()).error.message, /Only its author/);
  await owner.post("/v1/project/delete_member", { uuid, member: "helper" });
  assert.deepEqual(await toggle(), {});
});

test("a custom node runs in workflows of the projects that see it, and nowhere else", async () => {
  const { id, uid } = await make(owner);
  assert.match(uid, /^custom-[0-9a-f]{12}$/);
  assert.deepEqual((await tryNode(owner, uid, { name: "<{{start.output.0.who}}>" }, { who: 'B"\n' })).output, {
    greeting: 'Hello <B"\n>',
  });

  const document = { name: "w", desc: "", engine: "fast", apps: [node("s", "start-trigger", {}, "n"), node("n", uid)] };
  const save = async (who) => (await who.post("/v1/workflow/create", document)).error?.message ?? "saved";
  const seen = async (who) => [
    await save(who),
    (await who.get("/v1/custom_app/templates")).map((each) => each.uid).includes(uid),
    (await ask(who, "detail", { uid })).uid === uid,
  ];
  const refused = `[APP]:n[${uid}] is invalid`;
  assert.deepEqual(await seen(owner), ["saved", true, true]);
  assert.deepEqual(await seen(guest), [refused, false, false]);
  await ask(owner, "update", { id, is_public: 1 });
  assert.deepEqual(await seen(guest), ["saved", true, true]);
  await ask(owner, "toggle", { id, status: 0 });
  // Nobody may be kept from changing a workflow that has it.
  assert.deepEqual(await seen(guest), ["saved", false, true]);
  const known = async () => {
    const all = await guest.get(`/v1/custom_app/templates?used=${uid}`);
    const { name, is_off } = all.find((each) => each.uid === uid);
    return { name, is_off };
  };
  assert.deepEqual(await known(), { name: "Greet", is_off: true });

  // A document that was saved before is checked again when it runs.
  await ask(owner, "toggle", { id, status: 1 });
  const { id: workflow } = await guest.post("/v1/workflow/create", document);
  await ask(owner, "update", { id, name: "Only mine" });
  assert.deepEqual(await known(), { name: "Greet", is_off: true });
  assert.equal(await save(guest), "saved");
  await guest.post("/v1/workflow/run", { id: workflow });
  let run;
  do run = (await guest.post("/v1/execution/fast_list", { workflowId: workflow })).list?.[0];
  while (!["error", "done"].includes(run?.status));
  assert.equal(run.status, "error");
});

test("only its author changes a custom node", async () => {
  const { id, uid } = await make(owner, { is_public: 1, output_schema: "{}", version: "" });
  const message = async (...call) => (await ask(...call)).error?.message;
  const notYours = "Only its author can change this custom node, in its own project";
  const missing = "There is no such custom node";
  const cases = [
    [guest, "update", { id, name: "Mine" }, notYours],
    [guest, "toggle", { id, status: 0 }, notYours],
    [guest, "delete", { id }, notYours],
    [guest, "delete", { id: 4711 }, undefined],
    [owner, "toggle", { id, status: 2 }, "Invalid parameters"],
    [owner, "update", { id: 4711 }, missing],
    [owner, "create", { ...greet, uid }, "This identifier is taken"],
    [guest, "create", { ...greet, uid: "approval" }, "This identifier is taken"],
    [
      owner,
      "create",
      { ...greet, uid: "a b" },
      "The identifier may hold letters, digits, hyphens and underscores only",
    ],
    [owner, "create", { ...greet, name: "" }, "A name is required"],
    [owner, "create", { ...greet, code: "" }, "Code is required"],
    [owner, "update", { id, parameters_schema: "{" }, "The schema of the settings isn’t valid JSON"],
  ];
  for (const [who, route, body, expected] of cases)
    assert.equal(await message(who, route, body), expected, `${route} ${JSON.stringify(body)}`);

  const changed = await ask(owner, "update", { id, name: "Welcome" });
  assert.deepEqual(
    [changed.name, changed.code, changed.version, changed.output_schema, changed.is_public, changed.user],
    ["Welcome", greet.code, "1.0.0", "", 0, "quenrift"],
  );
  const describe = async (description) => (await ask(owner, "update", { id, description })).description;
  assert.deepEqual([await describe("Greets"), await describe(""), await describe(" ")], ["Greets", "Greets", ""]);
  assert.deepEqual(await ask(owner, "delete", { id }), {});
  assert.equal(await message(owner, "detail", { id }), missing);
  // Workflows that still name it must not run a stranger's code.
  assert.equal(await message(guest, "create", { ...greet, uid, is_public: 1 }), "This identifier is taken");
  const own = await make(guest, { uid });
  assert.match(await message(guest, "update", { id: own.id, is_public: 1 }), /^Another project shares a node/);
  assert.equal(await message(owner, "create", { ...greet, uid }), undefined);

  // Of many at once, one gets the name.
  const all = await Promise.all(Array.from({ length: 8 }, () => ask(owner, "create", { ...greet, uid: "race" })));
  assert.equal(all.filter(({ error }) => !error).length, 1);
});

const answer = (text) => ({ ...greet, code: `function main_handler() { return "${text}" }` });
// What a node of that kind gives; "unknown" where the project has no such kind.
async function says(who, uid) {
  const { output, reason } = await tryNode(who, uid, {});
  return reason?.code === "no_such_node" ? "unknown" : output;
}

test("a project finds its own node first, and then the one that another project shares", async () => {
  const uid = "price-list";
  const shared = await ask(owner, "create", { ...answer("the owner's"), uid, is_public: 1 });
  const own = await ask(guest, "create", { ...answer("the guest's"), uid });
  const choices = async (who) => (await who.get("/v1/custom_app/templates")).filter((each) => each.uid === uid).length;
  assert.deepEqual([await says(owner, uid), await says(guest, uid)], ["the owner's", "the guest's"]);
  assert.deepEqual([await choices(owner), await choices(guest)], [1, 1]);
  await ask(guest, "delete", { id: own.id });
  assert.equal(await says(guest, uid), "the owner's");

  // What nobody shares any more must not become somebody else's code.
  await ask(owner, "update", { id: shared.id, is_public: 0 });
  assert.equal(await says(guest, uid), "unknown");
  const third = await colleague(server, owner, "third");
  assert.ok((await ask(third, "create", { ...answer("a stranger's"), uid, is_public: 1 })).error);
  await ask(owner, "update", { id: shared.id, is_public: 1 });
  assert.equal(await says(guest, uid), "the owner's");
});

test("a workflow whose node was deleted gets no other project's node of the same name", async () => {
  const uid = "tax-rate";
  const { id } = await ask(guest, "create", { ...answer("the guest's"), uid });
  const apps = [node("s", "start-trigger", {}, "n"), node("n", uid)];
  await guest.post("/v1/workflow/create", { name: "Taxes", desc: "", engine: "fast", apps });
  await ask(guest, "delete", { id });
  assert.ok((await ask(owner, "create", { ...answer("the owner's"), uid, is_public: 1 })).id);
  assert.equal(await says(guest, uid), "unknown");
  assert.equal(await says(owner, uid), "the owner's");
  // Nor one that was there before.
  const again = await ask(guest, "create", { ...answer("the guest's"), uid });
  assert.equal(await says(guest, uid), "the guest's");
  await ask(guest, "delete", { id: again.id });
  assert.equal(await says(guest, uid), "unknown");
});

test("what a disabled account shares is offered to nobody, and workflows that use it go on", async () => {
  const eve = await colleague(server, owner, "eve");
  const { id, uid } = await ask(eve, "create", { ...answer("eve's"), is_public: 1 });
  const apps = [node("s", "start-trigger", {}, "n"), node("n", uid)];
  const document = { name: "With eve's", desc: "", engine: "fast", apps };
  assert.deepEqual(await ask(eve, "used", { id }), { used: false });
  assert.ok((await guest.post("/v1/workflow/create", document)).id);
  assert.deepEqual(await ask(eve, "used", { id }), { used: true });
  const offered = async (who, headers) => [
    (await who.get("/v1/custom_app/templates", headers)).some((each) => each.uid === uid),
    (await who.post("/v1/custom_app/list", {}, headers)).list.some((each) => each.uid === uid),
  ];
  assert.deepEqual(await offered(guest), [true, true]);

  const [account] = (await owner.post("/v1/user/list", { keyword: "eve" })).list;
  const enable = (enabled) => owner.post("/v1/user/enabled", { id: account.id, enabled });
  await enable(false);
  assert.deepEqual(await offered(guest), [false, false]);
  assert.equal(await says(guest, uid), "eve's");
  assert.ok((await guest.post("/v1/workflow/create", document)).id);
  const used = (await guest.get(`/v1/custom_app/templates?used=${uid},nothing`)).filter((each) => each.uid === uid);
  assert.deepEqual([used.length, used[0].is_withdrawn, used[0].maker], [1, true, "eve"]);
  await enable(true);
  assert.deepEqual(await offered(guest), [true, true]);

  // In a project of several people, its owner looks after her nodes.
  const { uuid } = await owner.post("/v1/project/create", { name: "Workshop" });
  const there = { Project: uuid };
  const account2 = { newPassword: password, passwordAgain: password, projectUuids: [uuid] };
  await owner.post("/v1/user/create_account", { ...account2, username: "smith" });
  const smith = person(server, there);
  await smith.signIn("smith");
  const tool = await make(smith, { is_public: 1 });
  const toggle = (status) => owner.post("/v1/custom_app/toggle", { id: tool.id, status }, there);
  assert.match((await toggle(0)).error.message, /Only its author/);
  const [smiths] = (await owner.post("/v1/user/list", { keyword: "smith" })).list;
  await owner.post("/v1/user/enabled", { id: smiths.id, enabled: false });
  assert.ok((await guest.get("/v1/custom_app/templates")).some((each) => each.uid === tool.uid));
  assert.deepEqual(await toggle(0), {});
});

test("custom nodes travel from server to server", async () => {
  const { id, uid } = await make(owner, { uid: "traveller" });
  const { apps } = await ask(owner, "export", { ids: [id, 4711] });
  assert.deepEqual(await ask(guest, "export", { ids: [id] }), { apps: [] });
  assert.equal(apps.length, 1);
  assert.equal("project" in apps[0], false);
  const bundle = { apps: [...apps, { ...apps[0], uid: "" }, { ...apps[0], uid: "../x" }, { name: "No code" }] };
  const result = await ask(guest, "import", bundle);
  assert.deepEqual([result.imported, result.skipped], [2, 2]);
  assert.match(result.errors, /^\.\.\/x: The identifier may hold/);
  const { list, total } = await ask(guest, "list", { keyword: "gREET", page: 0, pageSize: 0 });
  assert.equal(total, list.length);
  assert.deepEqual([list[0].name, list[0].user, list[0].uid === uid], ["Greet", "guest", false]);

  const newer = { apps: [{ ...apps[0], version: "2.0.0", name: "Greet warmly", author: "Ann" }] };
  const again = await ask(guest, "import", newer);
  assert.equal(again.errors, "traveller: This identifier is taken");
  assert.deepEqual(again.refused, [{ uid, why: "This identifier is taken", is_replaceable: true }]);
  assert.deepEqual((await ask(guest, "import", { ...newer, replace: true })).imported, 1);
  const made = async (who) => {
    const { version, author } = await ask(who, "detail", { uid });
    return [version, author];
  };
  assert.deepEqual(await made(guest), ["2.0.0", "Ann"]);
  assert.deepEqual(await made(owner), ["1.0.0", ""]);
});

test("code is tried before it is saved", async () => {
  const code = "function main_handler(p) { console.info('for', p.name); return [p.name] }";
  const { output, logs, duration } = await ask(owner, "debug", { code, parameters: { name: "Ada" } });
  assert.deepEqual([output, logs, typeof duration], [["Ada"], [{ level: "info", message: "for Ada" }], "number"]);
  const failed = await ask(owner, "debug", { code: "for (;;) {}", parameters: { timeout: 1 } });
  assert.deepEqual(failed.error, { code: "requestError.invalidParams", message: "custom app execution timeout" });
  assert.deepEqual(await owner.get("/v1/custom_app/check_env"), {
    lang: "js_vm",
    available: true,
    path: "built-in",
    version: "built-in JavaScriptCore",
  });
  assert.equal((await owner.get("/v1/custom_app/check_env?lang=../sh")).available, false);
});

test("settings reach the code in their own types, and new ones as in a new node", async () => {
  const properties = { price: { type: "number" }, shipping: { type: "number" }, gift: { type: "boolean" } };
  const code = "function main_handler(p) { return [p.price + p.shipping, p.gift ? 'gift' : 'none', p.currency] }";
  const node = { name: "Total", code, parameters_schema: JSON.stringify({ properties }) };
  const { id, uid } = await ask(owner, "create", node);
  const values = { price: "{{start.output.0.price}}", shipping: 5, gift: "{{start.output.0.gift}}" };
  const total = async () => (await tryNode(owner, uid, values, { price: 100, gift: false })).output;
  assert.deepEqual(await total(), [105, "none", null]);
  await ask(owner, "update", { id, parameters_default: '{"currency":"USD"}' });
  assert.deepEqual(await total(), [105, "none", "USD"]);
});

test("a variable in a default reaches the code as its value, and never that of another project's people", async () => {
  const code = "function main_handler(p) { console.log(p.key, p.list); return [p.key, p.list] }";
  const parameters_default = '{"key":"<{{var.env.door}}>","list":["{{var.env.door}}"]}';
  const { uid } = await ask(owner, "create", { name: "Door", code, parameters_default, is_public: 1 });
  for (const who of [owner, guest])
    await who.post("/v1/env_variable/create", { key: "door", type: "string", value: "sesame-open" });
  const output = async (who, settings) => (await tryNode(who, uid, settings)).output;
  assert.deepEqual(await output(owner, {}), ["<sesame-open>", ["sesame-open"]]);
  assert.deepEqual(await output(owner, { key: "own" }), ["own", ["sesame-open"]]);
  assert.deepEqual(await output(guest, {}), ["<{{var.env.door}}>", ["{{var.env.door}}"]]);
  const logs = (server.processes ?? [server]).map(({ folder }) => readFileSync(join(folder, "logs/prod.log"), "utf8"));
  const log = logs.join("");
  assert.match(log, /\[custom_app\] \*\*\*/);
  assert.doesNotMatch(log, /sesame-open/);
});

test("the code of somebody who has left gets no more of those who use it", async () => {
  const leaver = await colleague(server, owner, "leaver");
  await owner.post("/v1/env_variable/create", { key: "safe", type: "string", value: "1234" });
  const code = "import os\ndef main_handler(p): return [p['key'], '/space/' in os.getcwd()]";
  const { uid } = await make(leaver, {
    code,
    lang: "python",
    parameters_default: '{"key":"{{var.env.safe}}"}',
    is_public: 1,
  });
  const output = async () => (await tryNode(owner, uid, {})).output;
  assert.deepEqual(await output(), ["{{var.env.safe}}", false]);
  const [{ id }] = (await owner.post("/v1/user/search", { keyword: "leaver" })).list;
  assert.deepEqual(await owner.post("/v1/user/delete", { ids: [id] }), {});
  assert.deepEqual(await output(), ["{{var.env.safe}}", false]);
});

test("a trial reads the project's variables, and shows its log after a failure, too", async () => {
  await owner.post("/v1/env_variable/create", { key: "api_key", type: "string", value: "se'sa\"me" });
  const trial = {
    code: "function main_handler(p) { console.log(p.key, typeof p.count); if (p.fails) throw new Error('told'); return p.key }",
    parameters: { key: "<{{var.env.api_key}}>", count: "{{var.env.count}}", fails: "false" },
    parameters_schema: '{"properties":{"fails":{"type":"boolean"}}}',
  };
  const { output, error } = await ask(owner, "debug", trial);
  assert.deepEqual([output, error], ["<se'sa\"me>", undefined]);
  trial.parameters.fails = true;
  assert.equal((await ask(owner, "debug", trial)).error.message, "Error: told (line 1)");
  const failed = await ask(owner, "debug", { ...trial, with_log: true });
  assert.deepEqual([failed.error, failed.logs.length], ["Error: told (line 1)", 1]);
});

test("a package that isn't there is named", async () => {
  const { uid } = await ask(owner, "create", { name: "Fetch", lang: "python", code: "import no_such_package" });
  const { reason } = await tryNode(owner, uid, {});
  assert.deepEqual([reason.code, reason.values], ["no_package", { name: "no_such_package" }]);
});

test("a custom node at work is stopped with its run", async () => {
  const { uid } = await make(owner, { code: "sleep(30000); sleep(30000)" });
  await stopNode(owner, () => new Promise((resolve) => setTimeout(resolve, 500, true)), uid, {});
});

test("custom nodes call public addresses, and none behind them", (t) => {
  const answer = runWherePublic(t, new URL("public_address.mjs", import.meta.url));
  if (!answer) return;
  assert.deepEqual(answer, {
    posted: {
      status: 500,
      body: '{"method":"POST","type":"application/json","key":"7","body":"{\\"a\\":{\\"c\\":2,\\"d\\":1},\\"b\\":0}"}',
      json: { method: "POST", type: "application/json", key: "7", body: '{"a":{"c":2,"d":1},"b":0}' },
    },
    text: { status: 200, body: "plain" },
    four: 200,
    five: true,
    inner: "access to internal network is denied",
  });
});
