// The places for nodes that work outside: one project's runs hold up no other's, and end together when they are stopped.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { endOfRun, node, runNode, until } from "../api/trials.mjs";

let server;
let owner;
before(async () => {
  server = await startServer();
  owner = await administrator(server);
});
after(() => server?.stop());

const script = (code) => ({ language: "shell", code, type: "cmd", timeout: 60 });

test("a project whose scripts hang holds up no other, and stopping its workflow ends them all", async () => {
  const { id, error } = await owner.post("/v1/workflow/create", {
    name: "Silence",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("start", "async-api", { module: "m", function: "silence", method: "POST" }, "wait"),
      node("wait", "script-task", script("sleep 50")),
    ],
  });
  assert.equal(error, undefined);
  for (let run = 0; run < 70; ++run) await owner.post("/v1/workflow/run", { id, data: "{}" });
  const count = async (...status) =>
    (await owner.post("/v1/execution/list", { workflowId: id, status, moreStatus: status.slice(1), limit: 1 })).total;

  const other = await colleague(server, owner, "other");
  const begun = Date.now();
  for (let run = 0; run < 3; ++run) {
    const uid = await runNode(other, "script-task", script("echo hello"));
    assert.equal((await endOfRun(other, uid)).status, "done", "another project's run waits");
  }
  assert.ok(Date.now() - begun < 30_000);
  assert.equal(await count("todo", "doing"), 70);

  await owner.post("/v1/execution/stop", { workflowId: id });
  await until(async () => (await count("stop")) === 70, "some of its runs go on");
});
