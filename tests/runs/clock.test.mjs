// Somebody sets the machine's clock back while runs wait: that must not make any wait longer.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { testMachine } from "../support/machine.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";

const hour = 3600;
let machine, server, owner;

before(async () => {
  machine = testMachine();
  // With so short a lease, runs that wait leave the memory after two seconds.
  server = await startServer({ env: machine.env, settings: "LeaseSeconds = 1" });
  owner = await administrator(server);
});

after(async () => {
  await server?.stop();
  machine?.remove();
});

async function start(...wait) {
  const apps = [
    node("start", "start-trigger", {}, "wait"),
    node("wait", ...wait, "tell"),
    node("tell", "workflow-output", { workflow_output: "over" }),
  ];
  const begin = Date.now();
  const { uid, error } = await owner.post("/v1/workflow/test", { name: "Wait", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  return { uid, begin };
}

const waitFor = (seconds) => start("interval", { interval: seconds });

// Resolves to the seconds from the run's start to its end.
async function length({ uid, begin }) {
  assert.equal((await endOfRun(owner, uid)).status, "done");
  return (Date.now() - begin) / 1000;
}

const isInMemory = ({ uid }) => query(server, `select owner<>0 from open_run where uid='${uid}'`) === "1";

test("waits and the limits of callers keep their length", async () => {
  const caller = node("call", "sync-api", { method: "POST", module: "m", function: "slow" }, "wait");
  caller.parameters.login_verification = "None";
  const { triggerUrl } = await owner.post("/v1/workflow/create", {
    name: "Slow",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      caller,
      node("wait", "interval", { interval: 600 }, "tell"),
      node("tell", "workflow-output", { workflow_output: "late" }),
    ],
  });
  const approval = {
    attr: "Any",
    members: ["quenrift"],
    title: "t",
    content: "c",
    timeout: 12,
    timeout_branch: "tell",
  };
  const long = [await waitFor(12), await start("approval", approval)];
  await until(() => !long.some(isInMemory), "they stay in memory");
  const short = await waitFor(4);
  const begin = Date.now();
  const answer = fetch(triggerUrl, { method: "POST", body: "{}" });
  await pause(500);
  assert.ok(isInMemory(short));

  machine.setClock(-hour);
  const later = await waitFor(2);
  for (const [run, seconds] of [
    [later, 2],
    [short, 4],
    [long[0], 12],
    [long[1], 12],
  ]) {
    const took = await length(run);
    assert.ok(took >= seconds && took < seconds + 3, `${took} s instead of ${seconds}`);
  }
  assert.equal((await (await answer).json()).response.msg, "execute timeout(more than 10s)");
  assert.ok(Date.now() - begin < 14_000);
});

// What is left of a wait is known until the machine starts anew; then it lasts as long as the whole wait at most.
for (const [how, stop, boots] of [
  ["ends", "end", false],
  ["is killed", "kill", false],
  ["ends with its machine", "end", true],
])
  test(`a wait lasts no longer when the server ${how} and the clock is set back before the next start`, async () => {
    const runs = [await waitFor(5), await waitFor(9)];
    await until(() => !isInMemory(runs[1]), "it stays in memory");
    await server[stop]();
    if (boots) query(server, "update delay_appinst_queue set boot='the last one'");
    machine.setClock(-hour * (boots ? 4 : stop === "end" ? 2 : 3));
    const begin = Date.now();
    await server.start();
    owner = await administrator(server);
    for (const [at, seconds] of [5, 9].entries()) {
      if (boots) runs[at].begin = begin;
      const took = await length(runs[at]);
      assert.ok(took < seconds + 4, `${took} s instead of ${seconds}`);
    }
  });
