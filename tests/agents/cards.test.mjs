// The cards that describe agents: whose they are, and how one may be a part of another.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { colleague, query } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { callTools, say, startChats } from "./chats.mjs";

let models, server, owner, stop;
before(async () => ({ models, server, owner, stop } = await startChats()));
after(() => stop?.());

const call = async (method, path, body = "", somebody = owner) =>
  JSON.parse((await somebody.send(method, `/v1/agent/${path}`, body)).body).response;
const make = async (name, more = {}) => {
  const answer = await owner.post("/v1/agent/create", { name, ...more });
  return answer.uid ?? answer.error.message;
};
const list = async (query = "") => (await owner.get(`/v1/agent/list${query}`)).list;
const change = async (uid, more) => {
  const card = await owner.get(`/v1/agent/${uid}`);
  return (await call("PUT", uid, { ...card, ...more })).error?.message;
};

test("everybody has a default card that can't go", async () => {
  const [first] = await Promise.all([list(), list(), list()]);
  const [card, goal] = first;
  assert.deepEqual([first.length, goal.name, goal.componentCount], [2, "Goal", 2]);
  assert.deepEqual(
    [card.isDefault, card.sortOrder, card.name, card.skills],
    [true, -1, "Default Agent", ["platform", "workflow"]],
  );
  const skills = ["platform", "workflow", "form"];
  await change(card.uid, { skills });
  assert.deepEqual((await list())[0].skills, skills);
  assert.equal((await call("DELETE", card.uid)).error.message, "cannot delete default agent");
  assert.match(await change(card.uid, { parentAgentUid: await make("Owner") }), /default agent cannot become/);
});

test("cards are composed in one level", async () => {
  const team = await make("Team");
  const writer = await make("Writer", { parentAgentUid: team, systemPrompt: "Write." });
  const critic = await make("Critic");
  const cases = [
    [() => make("x", { parentAgentUid: writer }), /parent agent "Writer" is itself embedded/],
    [() => make("x", { parentAgentUid: team, subAgents: [critic] }), /cannot have its own sub-agents/],
    [() => make("x", { subAgents: [writer] }), /"Writer" is embedded in another agent/],
    [() => make("x", { subAgents: ["4711"] }), /^invalid sub-agents$/],
    [() => make("x", { workDir: "space" }), /holds files of the server/],
    [() => make("x", { knowledges: [4711] }), /^invalid knowledges$/],
    [() => make(" "), /^name is required$/],
    [() => change(team, { parentAgentUid: critic }), /owns 1 sub-agent\(s\)/],
    [() => change(writer, { parentAgentUid: critic }), /cannot be moved/],
    [() => change(team, { subAgents: [team] }), /cannot include itself/],
  ];
  for (const [attempt, refusal] of cases) assert.match(await attempt(), refusal);

  assert.equal(await change(team, { subAgents: [critic, ` ${critic} `, ""] }), undefined);
  assert.match(await change(critic, { parentAgentUid: team }), /referenced by Team; detach it first/);
  const shown = (await list()).find(({ uid }) => uid === team);
  assert.deepEqual([shown.componentCount, shown.subAgents], [1, [critic]]);
  assert.ok((await list()).every(({ uid }) => uid !== writer));
  assert.ok((await list("?includeSubAgents=1")).some(({ uid }) => uid === writer));
  assert.equal((await call("POST", "sessions", { agentUid: writer })).error.code, "permissionDenied");

  assert.deepEqual(await call("DELETE", critic), {});
  assert.deepEqual((await owner.get(`/v1/agent/${team}`)).subAgents, []);
  await call("DELETE", team);
  assert.equal((await owner.get(`/v1/agent/${writer}`)).error.code, "permissionDenied");
});

test("a card can be changed when something that it has chosen is gone", async () => {
  const uid = await make("Librarian");
  query(server, `update agent set knowledges='[4711]', mcp_tools='[[4711]]' where uid='${uid}'`);
  assert.equal(await change(uid, { name: "Archivist" }), undefined);
  assert.equal(await change(uid, { knowledges: [4711, 4712] }), "invalid knowledges");
  assert.equal(await change(uid, { mcpTools: [[4712]] }), "invalid mcp tools");
});

test("a card is its owner's alone, and speaks with its own words", async () => {
  const poet = await make("Poet", { systemPrompt: "Answer in verse.", builtinTools: [] });
  const other = await colleague(server, owner, "other");
  for (const [method, body] of [["GET"], ["PUT", { name: "Mine" }], ["DELETE"]])
    assert.equal((await call(method, poet, body, other)).error.code, "permissionDenied", method);
  const { session } = await say(owner, "Hello", { agentUid: poet });
  const system = () =>
    models.questions.findLast(({ messages }) => messages[0].text.includes("# Rules")).messages[0].text;
  assert.match(system(), /^Answer in verse\./);
  await call("DELETE", poet);
  assert.equal((await say(owner, "Still there?", { sessionId: session })).error, "");
  assert.ok(!system().includes("verse"));
});

test("an agent is told of downloads where the chat has them", async () => {
  for (const [name, workDir, expected] of [
    ["Inside", "", true],
    ["Outside", "/var/tmp", false],
  ]) {
    await say(owner, "Make a table", { agentUid: await make(name, { workDir }) });
    const { text } = models.questions.findLast(({ tools }) => tools.length > 0).messages[0];
    assert.equal(/The chat downloads it/.test(text), expected, name);
  }
});

test("only a person uses an administrator's right to other folders, and no agent", async () => {
  const workDir = "/tmp/elsewhere";
  assert.match(await make("Mine", { workDir }), /^\d+$/);
  const work = node("work", "agent-app", { work_dir: workDir, agent: "", input: "x" });
  const document = { name: "x", desc: "", engine: "standard", enabled: false };
  const calls = [
    ["create_agent", { agent_json: JSON.stringify({ name: "Its", workDir }) }],
    ["create_workflow", { workflow_json: { ...document, apps: [node("start", "start-trigger", {}, "work"), work] } }],
  ];
  for (const refusal of (await callTools(models, owner, calls)).read) assert.match(refusal, /only administrators may/);
});
