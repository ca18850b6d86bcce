// Agents hand work to others, and leave a trace of what they did.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { query } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { messagesOf, say, startChats } from "./chats.mjs";

let models, server, owner, stop;
before(async () => ({ models, server, owner, stop } = await startChats()));
after(() => stop?.());

const make = async (name, more = {}) => (await owner.post("/v1/agent/create", { name, ...more })).uid;

test("a sub-agent works on a task by itself, and its steps show", async () => {
  const lead = await make("Lead", { description: "Leads" });
  const clerk = await make("Clerk", { parentAgentUid: lead, systemPrompt: "You are the clerk.", description: "Files" });
  const task = { task: "Sort the letters." };
  models.replies.push(
    { text: "I'll ask.", calls: [{ name: `agent_${clerk}`, args: task }] },
    { calls: [{ name: "no_such_tool", args: { path: "letters" } }] },
    { text: "All sorted." },
    { text: "The clerk has sorted them." },
  );
  const said = await say(owner, "Have my letters sorted.", { agentUid: lead });
  assert.equal(said.text, "I'll ask.The clerk has sorted them.");

  const [asked, , clerks] = models.questions.slice(-5).filter(({ messages }) => messages[0].role === "system");
  assert.match(asked.messages[0].text, /# SUB-AGENTS/);
  assert.ok(asked.tools.includes(`agent_${clerk}`));
  assert.match(clerks.messages[0].text, /^You are the clerk\./);
  assert.ok(!clerks.tools.some((name) => name.startsWith("agent_") || name === "ask_followup_question"));
  assert.ok(!clerks.messages.some(({ text }) => text.includes("Have my letters sorted")));

  const steps = said.events.filter(({ type }) => type.startsWith("subagent_tool"));
  assert.deepEqual(
    steps.map(({ type, agent, toolKey }) => [type, agent, toolKey]),
    [
      ["subagent_tool_start", "Clerk", "no_such_tool"],
      ["subagent_tool_call", "Clerk", "no_such_tool"],
    ],
  );
  const row = (await messagesOf(owner, said.session)).find(({ role }) => role === "tool");
  assert.deepEqual([row.toolName, row.toolResult], ["Clerk", "All sorted."]);
  assert.equal(JSON.parse(row.metadata).children.length, 2);

  const { traceUid } = said.events.find(({ type }) => type === "usage");
  const select = (columns, table, by) => query(server, `select ${columns} from ${table} where ${by}='${traceUid}'`);
  await until(() => select("status", "agent_trace", "uid") === "done", "the trace ends");
  assert.equal(
    select("status, turns, llm_calls, tool_calls, prompt", "agent_trace", "uid"),
    "done|2|4|2|Have my letters sorted.",
  );
  const spans = select("type || ' ' || status", "agent_trace_span", "trace_uid").split("\n").sort();
  assert.deepEqual(spans, [
    ...Array(4).fill("llm done"),
    "subagent done",
    "tool done",
    "tool error",
    ...Array(4).fill("turn done"),
  ]);
  assert.equal(select("count(*)", "agent_trace_llm_call", "trace_uid"), "4");
});

test("a leader hears what its helper had done when the server restarted", async () => {
  const clerk = await make("Sorter", { builtinTools: ["bash"] });
  const lead = await make("Head", { subAgents: [clerk] });
  models.replies.push(
    { calls: [{ name: `agent_${clerk}`, args: { task: "Sort." } }] },
    { calls: [{ name: "bash", args: { command: "echo A to K are sorted" } }] },
    { calls: [{ name: "bash", args: { command: "sleep 60" } }] },
  );
  const asked = models.questions.length;
  const said = owner.send("POST", "/v1/agent/chat", { message: "Sort my letters", agentUid: lead }).catch(() => {});
  await until(() => models.questions.length >= asked + 3, "the helper is at work");
  await server.end();
  await said;
  await server.start();
  const { uid } = (await owner.get("/v1/agent/sessions")).list[0];
  const { toolResult } = (await messagesOf(owner, uid)).find(({ role }) => role === "tool");
  assert.match(toolResult, /the server restarted.*A to K are sorted/s);
});
