// The disk hangs for a while, and what is committed isn't stored. Nobody is told what a power cut would undo.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { testMachine } from "../support/machine.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, person, query } from "../api/people.mjs";
import { node } from "../api/trials.mjs";

let machine, server, owner;

before(async () => {
  machine = testMachine();
  server = await startServer({ env: machine.env });
  owner = await administrator(server);
});

after(async () => {
  machine?.hangDisk(false);
  await server?.stop();
  machine?.remove();
});

// Resolves to a function that calls a workflow of these nodes and waits for its answer.
async function publish(name, ...nodes) {
  const api = { method: "POST", module: "m", function: name, login_verification: "None" };
  const apps = [node("api", "sync-api", api, nodes[0].instId), ...nodes];
  const workflow = { name, desc: "", engine: "standard", enabled: true, apps };
  const { triggerUrl, error } = await owner.post("/v1/workflow/create", workflow);
  assert.equal(error, undefined);
  return async () => (await person(server).send("POST", new URL(triggerUrl).pathname, "{}")).body;
}

test("callers and readers of a run hear nothing that isn't on the disk", async () => {
  const tell = node("tell", "workflow-output", { workflow_output: "tea" });
  const quick = await publish("quick", tell);
  const slow = await publish("slow", node("wait", "interval", { interval: 600 }, "tell"), tell);
  assert.equal(await quick(), "tea");

  machine.hangDisk(true);
  const unclear = quick();
  await pause(3000);
  let isOver = false;
  const late = slow().finally(() => (isOver = true));
  const { error } = JSON.parse(await unclear).response;
  const [, uid] = error.message.match(/^execution (\d+) can't be stored at the moment/);
  const resultOf = (uid) => owner.post("/v1/execution/result", { uid });
  assert.equal((await resultOf(uid)).error?.code, "internalError");
  assert.ok(!isOver);

  machine.hangDisk(false);
  const { msg, uid: stopped } = JSON.parse(await late).response;
  const stored = query(server, `select status from execution where uid='${stopped}'`);
  assert.deepEqual([msg, stored], ["execute timeout(more than 10s)", "stop"]);
  assert.equal((await resultOf(uid)).output, "tea");
});
