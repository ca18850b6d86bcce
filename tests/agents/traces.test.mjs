// What an agent did and what it has cost: for all who share its project, also after a crash.
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { colleague, query } from "../api/people.mjs";
import { tryNode, until } from "../api/trials.mjs";
import { addKey, say, startChats } from "./chats.mjs";

let models, server, owner, stop;
before(async () => ({ models, server, owner, stop } = await startChats()));
after(() => stop?.());

async function traceOf({ events }, somebody = owner) {
  const { traceUid } = events.find(({ type }) => type === "usage");
  for (let tries = 0; tries < 100; ++tries) {
    const trace = await somebody.get(`/v1/agent_trace/${traceUid}`);
    if (trace.status && trace.status !== "running") return trace;
    await pause(50);
  }
  throw new Error(`the trace ${traceUid} doesn't end`);
}

test("a trace shows each step, what the model was sent, and what it has answered", async () => {
  models.replies.push(
    { text: "I'll look.", calls: [{ name: "read", args: { path: "missing.txt" } }] },
    { text: "There is no such file." },
  );
  const { uid: agentUid } = await owner.post("/v1/agent/create", { name: "Lead" });
  const { uid: clerk } = await owner.post("/v1/agent/create", { name: "Clerk", parentAgentUid: agentUid });
  const trace = await traceOf(await say(owner, "What does missing.txt say?\nPlease look.", { agentUid }));
  assert.deepEqual(
    [trace.status, trace.prompt, trace.turns, trace.llmCalls, trace.toolCalls, trace.source, "tools" in trace],
    ["done", "What does missing.txt say?", 2, 2, 1, "chat", false],
  );
  assert.ok(trace.sessionTitle);

  const { list: spans, hasPayloadMap } = await owner.get(`/v1/agent_trace/${trace.uid}/spans`);
  const typeOf = Object.fromEntries(spans.map(({ uid, type }) => [uid, type]));
  assert.deepEqual(
    spans.map(({ type, turn, status, parentUid }) => [type, turn, status, typeOf[parentUid] ?? ""].join(" ")),
    ["turn 1 done ", "llm 1 done turn", "tool 1 error turn", "turn 2 done ", "llm 2 done turn"],
  );
  const calls = spans.filter(({ type }) => type === "llm");
  assert.deepEqual(
    Object.keys(hasPayloadMap),
    calls.map(({ uid }) => uid),
  );
  const payload = await owner.get(`/v1/agent_trace/span/${calls[1].uid}/payload`);
  const request = JSON.parse(payload.request);
  assert.equal(request.messageCount, request.messages.length);
  assert.deepEqual(
    request.messages.map(({ role }) => role),
    ["system", "user", "assistant", "tool"],
  );
  assert.ok(request.tools.some(({ name, parameters }) => name === `agent_${clerk}` && parameters));
  assert.equal(JSON.parse(payload.response).text, "There is no such file.");

  const of = async (path) => (await owner.get(`/v1/agent_trace/${path}`)).list.map(({ uid }) => uid);
  assert.deepEqual(await of(`session/${trace.sessionId}`), [trace.uid]);
  assert.deepEqual(await of("list?toolKey=read&status=done&startFrom=2020-01-01&keyword=MISSING"), [trace.uid]);
  assert.deepEqual(await of("list?startTo=2020-01-01"), []);
  const { stats, failTools } = await owner.get("/v1/agent_trace/stats");
  assert.equal(stats.total, 1);
  assert.deepEqual(failTools, [{ toolKey: "read", name: "read", calls: 1, fails: 1 }]);

  const exported = await owner.post("/v1/agent_trace/export", { traceUid: ` ${trace.uid} ` });
  const file = JSON.parse(await readFile(exported.path, "utf8"));
  assert.deepEqual([file.trace.uid, file.spans.length, file.llmCalls.length], [trace.uid, 5, 2]);
  assert.equal(file.llmCalls[1].response, payload.response);
  assert.match(exported.relPath, /^agent_traces\/agent-trace-\d+\.json$/);
  assert.equal((await owner.post("/v1/agent_trace/export", {})).error.message, "traceUid is required");
});

test("a call counts as failed also where its result doesn't begin with an error", async () => {
  const edit = { path: "missing.txt", replacements: [{ old_text: "a", new_text: "b" }] };
  const calls = [
    { name: "bash", args: { command: "exit 3" } },
    { name: "edit", args: edit },
    { name: "bash", args: { command: "true" } },
  ];
  models.replies.push({ calls }, { text: "Done." });
  const { uid } = await traceOf(await say(owner, "Try this."));
  const { list } = await owner.get(`/v1/agent_trace/${uid}/spans`);
  const tools = list.filter(({ type }) => type === "tool").map(({ name, status }) => `${name} ${status}`);
  assert.deepEqual(tools.sort(), ["bash done", "bash error", "edit error"]);
});

test("colleagues see a trace, but only those who may write read its steps, and whoever has run it deletes it", async () => {
  const member = await colleague(server, owner, "member");
  const reader = await colleague(server, owner, "reader");
  await addKey(member, models);
  const { url } = await member.post("/v1/project/createInviteUrl", { uuid: member.project });
  await reader.get(new URL(url).pathname);
  const trace = await traceOf(await say(member, "Hello"), member);
  const ask = async (somebody, method, project) => {
    const { body } = await somebody.send(method, `/v1/agent_trace/${trace.uid}`, "", { Project: project });
    const { uid, error } = JSON.parse(body).response;
    return error?.message ?? uid;
  };
  assert.equal(await ask(reader, "GET", member.project), trace.uid);
  assert.equal(await ask(reader, "GET", "0"), "trace not found");
  assert.equal(await ask(reader, "GET", ""), "trace not found", "without a project");
  assert.equal(await ask(reader, "DELETE", member.project), "permission_denied");
  const { hasPayloadMap } = await member.get(`/v1/agent_trace/${trace.uid}/spans`);
  const { relPath } = await member.post("/v1/agent_trace/export", { traceUid: trace.uid });
  // The conversation's title is made of what was said there.
  const titles = async (somebody) => {
    const read = (path) => somebody.get(path, { Project: member.project });
    const { list } = await read("/v1/agent_trace/sessions");
    return [(await read(`/v1/agent_trace/${trace.uid}`)).sessionTitle, list[0].title];
  };
  assert.ok((await titles(member)).every(Boolean));
  assert.deepEqual(await titles(reader), ["", ""]);
  for (const [path, body] of [
    [`/v1/agent_trace/${trace.uid}/spans`],
    [`/v1/agent_trace/span/${Object.keys(hasPayloadMap)[0]}/payload`],
    ["/v1/file/detail", { key: relPath }],
    [`/v1/file/download?key=${relPath}`],
  ]) {
    const read = (somebody) =>
      somebody.send(body ? "POST" : "GET", path, body, { Project: member.project }).then((answer) => answer.body);
    assert.match(await read(member), /Hello/, path);
    assert.match(await read(reader), /"code":"permissionDenied"/, path);
  }
  assert.equal(await ask(member, "DELETE", member.project), trace.uid);
  assert.equal(await ask(member, "GET", member.project), "trace not found");
});

test("a member who may only read learns no secret from the trace of a run", async () => {
  const member = await colleague(server, owner, "writer");
  const reader = await colleague(server, owner, "onlooker");
  await addKey(member, models);
  const { url } = await member.post("/v1/project/createInviteUrl", { uuid: member.project });
  await reader.get(new URL(url).pathname);
  reader.headers.Project = member.project;
  await member.post("/v1/env_variable/create", { key: "KEY", type: "string", value: "envsecret" });
  const { output } = await tryNode(member, "quenrift-agent", { input: "Use {{var.env.KEY}}" });
  const path = `/v1/agent_trace/execution/${output.runId}`;
  await until(async () => (await member.get(path)).list[0]?.status === "done");
  const [{ uid, prompt }] = (await member.get(path)).list;
  assert.equal(prompt, "Use envsecret");
  const found = async (somebody) => (await somebody.get("/v1/agent_trace/list?keyword=envs")).list.length;
  // The second time the reader has drawn the workflow, and then lost the right to write.
  for (const user of ["writer", "onlooker"]) {
    query(server, `update agent_trace set user='${user}' where uid='${uid}'`);
    for (const shown of [path, "/v1/agent_trace/list", `/v1/agent_trace/${uid}`]) {
      const { body } = await reader.send("GET", shown);
      assert.ok(body.includes(uid) && !body.includes("envsecret"), body);
    }
    assert.match((await reader.send("GET", `/v1/agent_trace/${uid}/spans`)).body, /"code":"permissionDenied"/);
    assert.deepEqual([await found(member), await found(reader)], [1, 0]);
  }
});

test("after a crash no trace stays open, and a deleted conversation takes its traces along", async () => {
  models.replies.push({ calls: [{ name: "read", args: { path: "a" } }] }, { text: "slow answer", gap: 20_000 });
  const said = owner.send("POST", "/v1/agent/chat", { message: "Take your time" }).catch(() => {});
  const latest = async () => (await owner.get("/v1/agent_trace/list")).list[0];
  const latestThat = async (fits) => {
    for (let tries = 0; tries < 200; ++tries) {
      const trace = await latest();
      if (trace && (await fits(trace))) return trace;
      await pause(50);
    }
    throw new Error("the trace doesn't come to that");
  };
  const { uid } = await latestThat(async (trace) => {
    const { list } = await owner.get(`/v1/agent_trace/${trace.uid}/spans`);
    return trace.status === "running" && list.filter(({ type }) => type === "llm").length === 2;
  });
  await server.kill();
  await said;
  await server.start();
  const trace = await latestThat(({ status }) => status !== "running");
  assert.deepEqual(
    [trace.uid, trace.status, trace.stopReason, trace.turns, trace.toolCalls],
    [uid, "error", "interrupted", 2, 1],
  );

  await owner.send("DELETE", `/v1/agent/sessions/${trace.sessionId}`);
  assert.equal((await owner.get(`/v1/agent_trace/${uid}`)).error.message, "trace not found");
});
