// Test runs of one node behind a start that got `data`, which its settings read as {{start.output.0.name}}.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";

export async function until(condition, what) {
  for (const limit = Date.now() + 30_000; !(await condition()); await pause(10)) assert.ok(Date.now() < limit, what);
}

// Waits for all of a project's runs on "standard". The failure names some that stay open, and what `explain()` resolves
// to.
export async function untilRunsEnd(person, explain = () => "") {
  const open = { status: ["todo"], moreStatus: ["doing", "stopping"], limit: 3, offset: 0 };
  for (const limit = Date.now() + 30_000; ; await pause(10)) {
    const { list, total, error } = await person.post("/v1/execution/list", open);
    assert.equal(error, undefined);
    if (total === 0) return;
    if (Date.now() < limit) continue;
    assert.fail(`${total} runs never end: ${JSON.stringify([list, await explain()], null, 1)}`);
  }
}

// Waits for one run, on either engine: a "fast" one is in no list before its end. Resolves to its result.
export async function endOfRun(person, uid) {
  for (const limit = Date.now() + 30_000; ; await pause(10)) {
    const result = await person.post("/v1/execution/result", { uid });
    if (["done", "error", "ignore", "cancel", "stop"].includes(result.status)) return result;
    assert.ok(Date.now() < limit, `${uid} doesn't end: ${JSON.stringify(result)}`);
  }
}

// A node of a document, for tests that don't care where it stands.
export const node = (instId, template, parameters = {}, ...connections) => ({
  instId,
  name: instId,
  template,
  positions: [0, 0],
  parameters,
  connections,
});

// Where the description of a kind of node shows an output, a real one must have the same members.
export function expectLikeExample(kind, output) {
  const file = new URL(`../../src/nodes/${kind}.json`, import.meta.url);
  const { example } = JSON.parse(readFileSync(file, "utf8"));
  assert.deepEqual(Object.keys(output), Object.keys([example].flat()[0]));
}

export async function startNode(person, template, parameters, data = {}, more = {}) {
  const given = { module: "m", function: "f", method: "POST", debug_data: JSON.stringify(data) };
  const work = { ...node("work", template, parameters), name: "Node", ...more };
  const apps = [node("start", "async-api", given, "work"), work];
  const { uid, error } = await person.post("/v1/workflow/test", { name: "Trial", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  return uid;
}

// Begins a real run of one node, in a workflow that is stored.
export async function runNode(person, template, parameters) {
  const address = { module: "m", function: `f${Math.random()}`.slice(0, 12), method: "POST" };
  const apps = [node("start", "async-api", address, "work"), { ...node("work", template, parameters), name: "Node" }];
  const workflow = { name: "Trial", desc: "", engine: "standard", enabled: true, apps };
  const { id, error } = await person.post("/v1/workflow/create", workflow);
  assert.equal(error, undefined);
  return (await person.post("/v1/workflow/run", { id, data: "{}" })).uid;
}

function errorOf(text) {
  try {
    return JSON.parse(text).Error ?? text;
  } catch {
    return text;
  }
}

// Resolves to what became of the node.
export async function tryNode(person, ...wanted) {
  const uid = await startNode(person, ...wanted);
  await endOfRun(person, uid);
  const { runtime } = (await person.post("/v1/execution/get", { uid })).apps.find((app) => app.instId === "work");
  return {
    output: runtime.output?.[0],
    error: errorOf(runtime.error),
    ...(runtime.reason && { reason: runtime.reason }),
  };
}

// Resolves to what each pass of a node gave that repeats itself.
export async function repeatNode(person, times, template, parameters) {
  const loopHandler = { loopType: "for", maxIteration: times };
  const uid = await startNode(person, template, parameters, {}, { loopHandler });
  await endOfRun(person, uid);
  return (await person.post("/v1/execution/get", { uid })).apps.find((app) => app.instId === "work").runtime.output;
}

// Stops the run as soon as the node `isAtWork()`. Give it a time limit of ten seconds or more: it must end long before.
export async function stopNode(person, isAtWork, ...wanted) {
  const uid = await startNode(person, ...wanted);
  await until(isAtWork, "the node doesn't begin");
  const begin = Date.now();
  await person.post("/v1/execution/stop", { uid });
  assert.equal((await endOfRun(person, uid)).status, "stop");
  assert.ok(Date.now() - begin < 7000, "the node works on after the stop");
}
