// What strangers send may have megabytes.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator, person, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";
import { startServer } from "../support/server.mjs";

let server, owner;
before(async () => {
  server = await startServer();
  owner = await administrator(server);
});
after(() => server?.stop());

async function publish(name, start, ...others) {
  const settings = { method: "POST", module: "m", function: name, login_verification: "None" };
  const apps = [node("call", start, settings, others[0].instId), ...others];
  const made = await owner.post("/v1/workflow/create", { name, desc: "", engine: "standard", enabled: true, apps });
  assert.equal(made.error, undefined);
  return new URL(made.triggerUrl).pathname;
}

const ended = (uid) => endOfRun(owner, uid);

test("a body is stored once, however often nodes hand it on, and is whole wherever it is read", async () => {
  const path = await publish(
    "hold",
    "async-api",
    node("ask", "callback", {}, "part"),
    node("part", "workflow-output", { workflow_output: "{{call.output.0.Body.text}}" }, "all"),
    node("all", "workflow-output", { workflow_output: "{{call.output.0.Body}}" }),
  );
  const lines = Array.from({ length: 20_000 }, (_, line) => `${line}. Anemone "Brötchen" & <b>Käse</b>\n`);
  const sent = { list: lines.map((text, id) => ({ id, text })), text: `\\u003c ${lines.join("")}` };
  const { uid } = await person(server).post(path, sent);
  const outputOf = async (run, instId) => (await owner.post("/v1/execution/output", { uid: run, instId })).output;
  let asked;
  await until(async () => (asked = await outputOf(uid, "ask"))?.callbackUrl, "nothing is asked");

  await server.kill();
  await server.start();
  owner = await administrator(server);
  const address = new URL(asked.callbackUrl).pathname;
  assert.equal((await owner.post(address)).error, undefined);

  const repeated = (await ended(uid)) && (await owner.post("/v1/job/retry", { uid })).uid;
  await until(async () => (await outputOf(repeated, "ask"))?.callbackUrl, "nothing is asked again");
  await owner.post(new URL((await outputOf(repeated, "ask")).callbackUrl).pathname);
  for (const run of [uid, repeated]) {
    assert.deepEqual(JSON.parse((await ended(run)).output), sent);
    assert.deepEqual((await outputOf(run, "call")).Body, sent);
    assert.equal(await outputOf(run, "part"), sent.text);
    assert.deepEqual(await outputOf(run, "all"), sent);
    const { apps, triggerData } = await owner.post("/v1/execution/get", { uid: run });
    assert.deepEqual(JSON.parse(triggerData).Body, sent);
    const { parameters } = apps.find(({ instId }) => instId === "all").runtime;
    assert.deepEqual(JSON.parse(parameters.workflow_output), sent);
    if (server.isCluster) continue;
    const [data, all] = query(
      server,
      `select length(trigger_data), length(trigger_data) + length(workflow_output) +
         (select sum(length(apps)) from app_inst where execution_uid=execution.uid) from execution where uid='${run}'`,
    ).split("|");
    assert.ok(all > 0 && all - data < 10_000, `${all} bytes for ${data}`);
  }
  await until(async () => (await owner.post("/v1/execution/list", { keyword: "anemone" })).total === 2, "not found");
});
