// A project's chats learn of a failed run: once, also when the server is killed in between.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { shownMarkdown } from "../support/chat/telegram.mjs";
import { startChatPlatforms } from "../support/chat_platforms.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "../api/people.mjs";
import { endOfRun, node, runNode, startNode, until } from "../api/trials.mjs";

let peer, server, owner;
before(async () => {
  peer = await startChatPlatforms();
  server = await startServer({ settings: peer.settings, env: peer.env });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  peer?.stop();
});

async function read(person) {
  const { currentVersion, ...setting } = await person.post("/v1/user/get_alert_setting");
  assert.ok(currentVersion);
  return setting;
}
const store = (person, options) => person.post("/v1/user/set_alert_setting", options);
const tryOut = (changes, person = owner) => person.post("/v1/user/test_alert", { ...peer.options, ...changes });

const fail = (content) => runNode(owner, "throw-exception", { name: "Trouble", content });
const alertsOn = (uid) => peer.messages.filter(({ text }) => text.includes(uid));
const platformsOf = (uid) => alertsOn(uid).map(({ platform }) => platform);
const everywhere = ["dingtalk", "feishu", "telegram", "wecom"];

test("a project's settings begin with nothing on, and keep their secrets", async () => {
  const empty = Object.entries(peer.options).map(([key, value]) => [key, typeof value === "string" ? "" : 0]);
  assert.deepEqual(await read(owner), { ...Object.fromEntries(empty), event_execution_error: 1 });

  const masked = { dingtalk_secret: "SEC****cdef", telegram_bot_token: "471****oken" };
  const shown = { ...peer.options, ...masked };
  assert.deepEqual(await store(owner, peer.options), {});
  assert.deepEqual(await read(owner), shown);
  assert.deepEqual(await store(owner, shown), {});
  assert.deepEqual(await tryOut(masked), Object.fromEntries(everywhere.map((name) => [name, "success"])));
  const [row] = query(server, "select * from alert_setting").split("\n");
  for (const key of Object.keys(masked)) assert.ok(!row.includes(peer.options[key]), `${key} is stored in clear`);

  const off = { ...peer.options, wecom_enabled: "1", feishu_enabled: -1, telegram_enabled: true };
  delete off.event_execution_error;
  await store(owner, off);
  const { wecom_enabled, feishu_enabled, telegram_enabled, event_execution_error } = await read(owner);
  assert.deepEqual([wecom_enabled, feishu_enabled, telegram_enabled, event_execution_error], [0, 0, 1, 0]);

  for (const [address, isRefused] of [
    ["http://127.0.0.1/", true],
    ["nonsense", true],
    [" HTTPS://127.0.0.1/", false],
  ]) {
    const { error } = await store(owner, { ...peer.options, feishu_webhook: address });
    assert.equal(error?.message, isRefused ? "Webhook URL must use https scheme" : undefined, address);
  }
  assert.match((await store(owner, { wecom_webhook: 1 })).error.message, /^Invalid parameters:.*wecom_webhook/);
});

test("whoever may only read a project learns no address that lets them write to its chats", async () => {
  await store(owner, peer.options);
  const reader = await colleague(server, owner, "reader");
  const { defaultProjectUuid: uuid } = await owner.post("/v1/user/info");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid });
  await reader.get(new URL(url).pathname);
  reader.headers = { Project: uuid };
  const text = JSON.stringify(await read(reader));
  for (const key of ["wecom_webhook", "dingtalk_webhook", "feishu_webhook", "dingtalk_secret", "telegram_bot_token"])
    assert.ok(!text.includes(peer.options[key]), key);
  assert.equal((await tryOut({}, reader)).error.code, "permissionDenied");
});

test("a test tells how each platform has answered", async () => {
  const url = new URL(peer.options.wecom_webhook).origin;
  const results = await tryOut({
    wecom_webhook: `${url}/cgi-bin/webhook/send?key=wrong`,
    dingtalk_secret: "wrong",
    feishu_webhook: "https://127.0.0.1:1/",
    telegram_chat_id: "7",
  });
  assert.equal(results.wecom, "failed: sendWecomAlert error: 93000 invalid webhook url");
  assert.equal(results.dingtalk, "failed: sendDingtalkAlert error: 310000 sign not match");
  assert.match(results.feishu, /^failed: sendFeishuAlert error: POST https:\/\/127\.0\.0\.1:1: .*connect/);
  assert.equal(results.telegram, "failed: sendTelegramAlert status: 400 Bad Request: chat not found");

  assert.equal((await tryOut({ wecom_webhook: `${url}/other` })).wecom, "failed: sendWecomAlert status: 404");
  const off = { wecom_enabled: 0, dingtalk_enabled: 0, feishu_webhook: "", telegram_chat_id: "" };
  assert.deepEqual(await tryOut(off), { info: "no enabled alert channel configured" });
});

test("a failed run is told once on each channel, whatever its error holds", async () => {
  await store(owner, peer.options);
  const contents = ["an odd_file_name and an odd *, in a[0]", `long ${"ä".repeat(5000)}`];
  const uids = await Promise.all(contents.map(fail));
  const fine = await runNode(owner, "workflow-output", { workflow_output: "x" });
  for (const uid of uids) await until(() => alertsOn(uid).length >= 4, "an alert is missing");
  await pause(1500);
  for (const uid of uids) assert.deepEqual(platformsOf(uid).sort(), everywhere);
  assert.deepEqual(alertsOn(fine), []);
  const { defaultProjectUuid: project } = await owner.post("/v1/user/info");
  const inWecom = (uid) => alertsOn(uid).find(({ platform }) => platform === "wecom").text;
  const head = `### Workflow Execution Error\n> Execution UID: ${uids[0]}\nProject: ${project}\nError: `;
  const address = new RegExp(`\nhttp://[^/]+/#/execution/${uids[0]}$`);
  const text = inWecom(uids[0]);
  assert.equal(text.slice(0, head.length), head);
  assert.match(text, address);
  assert.equal(text.slice(head.length).replace(address, ""), `Trial: “Node” failed\nTrouble: ${contents[0]}`);
  assert.match(inWecom(uids[1]), /…\nhttp/);

  await owner.post("/v1/user/modify_language", { lang: "de" });
  const unheard = await runNode(owner, "api-request", { method: "GET", url: "http://127.0.0.1:1/", timeout: 5 });
  await until(() => alertsOn(unheard).length >= 4, "an alert is missing");
  assert.match(inWecom(unheard), /Error: Trial: „Node“ .*\nUnter dieser Adresse/);
  await owner.post("/v1/user/modify_language", { lang: "en" });
  const inTelegram = alertsOn(uids[0]).find(({ platform }) => platform === "telegram").text;
  assert.ok(shownMarkdown(inTelegram).includes(contents[0]), inTelegram);

  await store(owner, { ...peer.options, event_execution_error: 0 });
  const untold = await fail("nobody wants to know");
  await endOfRun(owner, untold);
  await store(owner, peer.options);
  const tried = await startNode(owner, "throw-exception", { name: "Trouble", content: "only a test" });
  await pause(2500);
  assert.deepEqual(alertsOn(untold), []);
  assert.deepEqual(alertsOn(tried), []);
});

test("an alert names the value that was empty, as the run's page does", async () => {
  await store(owner, peer.options);
  const condition = { type: "Number", value1: "{{start.output.0.Body.amount}}", operation: "gt", value2: "1" };
  const uid = await runNode(owner, "IF", { relation: "and", condition_list: [condition] });
  await until(() => alertsOn(uid).length === everywhere.length, "nobody hears of the failure");
  for (const { text } of alertsOn(uid)) assert.match(text, /“start › amount” was empty/);
});

test("an alert of a run that isn't stored leads to its workflow", async () => {
  await store(owner, peer.options);
  for (const storeInDb of [false, true]) {
    const name = `stored: ${storeInDb}`;
    const receive = { method: "POST", module: "stored", function: `${storeInDb}`, login_verification: "None" };
    const start = node("start", "sync-api", receive, "fail");
    const apps = [start, node("fail", "throw-exception", { name: "Trouble", content: name })];
    const document = { name, desc: "", engine: "fast", storeInDb, enabled: true, apps };
    const { id, triggerUrl } = await owner.post("/v1/workflow/create", document);
    await owner.send("POST", new URL(triggerUrl).pathname, "{}");
    await until(() => alertsOn(name).length === everywhere.length, "nobody hears of the failure");
    const page = storeInDb ? /#\/execution\/\d+$/ : new RegExp(`#/workflow/${id}$`);
    for (const { text } of alertsOn(name)) assert.match(text, page);
  }
});

test("a call that is cut off after its time limit is told like a failure, but not one that was answered", async () => {
  await store(owner, peer.options);
  const call = async (name, ...apps) => {
    const receive = { method: "POST", module: "slow", function: name, login_verification: "None" };
    const start = node("start", "sync-api", receive, apps[0].instId);
    const { triggerUrl } = await owner.post("/v1/workflow/create", {
      name,
      desc: "",
      engine: "standard",
      enabled: true,
      apps: [start, ...apps],
    });
    return (await owner.send("POST", new URL(triggerUrl).pathname, "{}")).body;
  };
  const wait = { interval: 60 };
  const [late, answered] = await Promise.all([
    call("late", node("wait", "interval", wait)),
    call(
      "answered",
      node("tell", "workflow-output", { workflow_output: '{"is": "there"}' }, "wait"),
      node("wait", "interval", wait),
    ),
  ]);
  assert.match(late, /execute timeout/);
  assert.equal(answered, '{"is": "there"}');
  const [cut, open] = ["late", "answered"].map((name) =>
    query(server, `select uid from execution where name='${name}'`),
  );
  await until(() => alertsOn(cut).length >= 4, "an alert is missing");
  const { status, failure } = await owner.post("/v1/execution/get", { uid: cut });
  assert.deepEqual([status, failure], ["stop", "the run was stopped: its caller had no more time to wait for it"]);
  const stopped = await runNode(owner, "interval", wait);
  await owner.post("/v1/execution/stop", { uid: stopped });
  await pause(1500);
  assert.deepEqual([alertsOn(stopped), alertsOn(open)], [[], []]);
  assert.equal((await owner.post("/v1/execution/result", { uid: open })).status, "doing");
});

test("an alert that a platform can't take arrives later, and holds up no other", async () => {
  await store(owner, { ...peer.options, telegram_enabled: 0 });
  peer.breaksOn = "a stumbling block";
  const [first, second] = [await fail("a stumbling block"), await fail("another failure")];
  await until(() => alertsOn(second).length >= 3, "the others wait for it");
  assert.deepEqual(alertsOn(first), []);
  peer.breaksOn = undefined;
  await until(() => alertsOn(first).length >= 3, "the alert is lost");
  await pause(1500);
  for (const uid of [first, second]) assert.deepEqual(platformsOf(uid).sort(), ["dingtalk", "feishu", "wecom"]);
});

test("a silent platform holds up no other, and a kill between a failure and its alert loses nothing", async () => {
  await store(owner, peer.options);
  const countPending = () => Number(query(server, "select count(*) from pending_alert"));
  peer.silent.add("telegram");
  const early = await fail("before the kill");
  await until(() => countPending() === 1, "the others wait for it");
  for (const name of everywhere) peer.silent.add(name);
  const late = await fail("at the kill");
  assert.equal((await endOfRun(owner, late)).status, "error");
  await server.kill();

  peer.silent.clear();
  await server.start();
  for (const uid of [early, late]) await until(() => alertsOn(uid).length >= 4, "an alert is lost");
  await until(() => countPending() === 0, "an alert stays");
  for (const uid of [early, late]) assert.deepEqual(platformsOf(uid).sort(), everywhere);
});
