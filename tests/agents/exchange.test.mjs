// Agents travel as files, with their parts and their own skills.
import assert from "node:assert/strict";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { colleague, query } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { startChats } from "./chats.mjs";

let models, server, owner, friend, stop;
before(async () => {
  const chats = await startChats();
  ({ models, server, stop } = chats);
  owner = await colleague(server, chats.owner, "owner");
  friend = await colleague(server, chats.owner, "friend");
});
after(() => stop?.());

const make = async (card) => (await owner.post("/v1/agent/create", card)).uid;
const take = (agents, somebody = friend, version = 4) => somebody.post("/v1/agent/import", { version, agents });
const change = async (uid, more) => {
  const card = await owner.get(`/v1/agent/${uid}`);
  return owner.send("PUT", `/v1/agent/${uid}`, { ...card, ...more });
};
const skillsOf = (uid, { project } = owner) => join(server.folder, "space", project, "agents", uid, "skills");

test("a colleague gets the same agent from its file", async () => {
  const critic = await make({ name: "Critic" });
  const team = await make({ name: " Team ", systemPrompt: "Work.", subAgents: [critic], enableThinking: false });
  await make({ name: "Writer", parentAgentUid: team, builtinTools: ["read"] });
  const skill = join(skillsOf(team), "report");
  await mkdir(join(skill, "scripts"), { recursive: true });
  const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xff]);
  await writeFile(join(skill, "SKILL.md"), "---\nname: report\ndescription: d\n---\nWrite it.");
  await writeFile(join(skill, "scripts/logo.png"), picture);
  await writeFile(join(skill, "large"), Buffer.alloc(3 << 20));
  await symlink("/etc/passwd", join(skill, "passwords"));
  await change(team, { skills: ["report", "platform"] });

  const document = await owner.get(`/v1/agent/export?agentUid=${team}`);
  assert.deepEqual(document.warnings, [
    'skill "report": file "large" was skipped',
    'skill "report": file "passwords" was skipped',
  ]);
  const [node] = document.agents;
  assert.deepEqual([node.name, node.subAgents, node.enableThinking], ["Team", ["Critic"], false]);

  const [refused] = (await take(document.agents)).failed;
  assert.match(refused.error, /sub-agent "Critic" does not exist/);
  assert.deepEqual(refused.text, { key: "agent_cards.import_helper", values: { name: "Critic" } });
  const { imported, failed, total } = await take([{ name: "Critic" }, ...document.agents]);
  assert.deepEqual([failed, total], [[], 3]);
  assert.deepEqual(
    imported.map(({ name, embedded, warnings }) => [name, embedded, warnings]),
    [
      ["Critic", undefined, undefined],
      ["Team", undefined, undefined],
      ["Writer", true, undefined],
    ],
  );
  const copy = await friend.get(`/v1/agent/${imported[1].uid}`);
  assert.deepEqual(
    [copy.subAgents, copy.skills, copy.systemPrompt],
    [[imported[0].uid], ["report", "platform"], "Work."],
  );
  assert.deepEqual(await readFile(join(skillsOf(copy.uid, friend), "report/scripts/logo.png")), picture);
  assert.equal((await take(document.agents)).failed[0].error, 'agent "Team" already exists');
  assert.equal((await friend.get(`/v1/agent/export?agentUid=${team}`)).error.message, "permission denied");
});

test("what makes no sense in a file is told", async () => {
  const refused = [
    [[{ name: "x" }], 3, "unsupported import version 3; expected 4"],
    [[], 4, "agents is required"],
    [[{ name: "x", subAgents: [{ name: "y" }] }], 4, /owned agents belong in embeddedSubAgents/],
  ];
  for (const [agents, version, message] of refused)
    assert.match((await take(agents, owner, version)).error.message, new RegExp(message));

  const failing = [
    [{}, "name is required"],
    [{ knowledges: [4711] }, "invalid knowledges"],
    [{ mcpTools: [[4711]] }, /no enabled tool|not \[4711\]/],
    [{ workDir: "/etc" }, /administrator/],
  ];
  for (const [node, message] of failing) {
    const { imported, failed } = await take([{ name: message === "name is required" ? " " : "One", ...node }]);
    assert.equal(imported.length, 0);
    assert.match(failed[0].error, new RegExp(message));
  }

  await take([{ name: "Free" }], owner);
  const part = (name, more) => ({ name, ...more });
  const { imported, total } = await take(
    [
      {
        name: "Odd",
        skills: ["../../..", "missing", "platform"],
        privateSkills: [
          { dir: "../up", files: [] },
          {
            dir: "mine",
            files: [
              { path: "../../../../x", text: "x" },
              { path: "SKILL.md", text: "Mine." },
            ],
          },
        ],
        embeddedSubAgents: [
          part("Odd"),
          part("Free"),
          part("Twin", { description: "1" }),
          part("Twin", { description: "2" }),
          part("Deep", { embeddedSubAgents: [part("Deeper")] }),
        ],
      },
    ],
    owner,
  );
  assert.equal(total, 6);
  const [odd, twin] = imported;
  assert.deepEqual(odd.warnings, [
    'skill "../up" was not restored: invalid skill name',
    'skill "mine": file "../../../../x" was skipped',
    'skill "../../.." was ignored: invalid skill name',
    'skill "missing" was not found in this project and was ignored',
    'sub-agent "Odd" has the name of the agent that it belongs to',
    'sub-agent "Free" already exists as a top-level agent; imported as a reference',
    'sub-agent "Deep" cannot have its own sub-agents; only one level of composition is supported',
  ]);
  assert.deepEqual(
    odd.warningTexts.map(({ key }) => key.split("_").at(-1)),
    ["skill", "skill", "skill", "missing", "part", "reference", "part"],
  );
  const card = await owner.get(`/v1/agent/${odd.uid}`);
  assert.deepEqual([card.skills, card.subAgents.length], [["platform", "mine"], 1]);
  assert.equal((await owner.get(`/v1/agent/${twin.uid}`)).description, "2");
});

test("choices that are numbers are found by their names elsewhere", async () => {
  const addBase = async (somebody, name) => {
    const parameters = { product: "openai", api_key: models.keys.openai };
    const key = { name: `Reads ${name}`, template: "llm-apikey", parameters };
    const llmCredId = await somebody.post("/v1/credential/create", key);
    const { fileId } = await somebody.upload("/v1/user/upload", {}, "a.txt", `All about ${name}.`);
    return (await somebody.post("/v1/rag/add_knowledge", { fileId, llmCredId, db: "builtin-vec-db", name })).id;
  };
  const serve = async (somebody, serverName) => {
    const apps = [
      node("start", "mcp-trigger", { name: serverName, type: "streamable_http" }, "water"),
      node("water", "mcp-tool", {
        name: "water",
        desc: "Waters the plants",
        input_schema: '{"type": "object", "properties": {"bed": {"type": "string"}}}',
      }),
    ];
    const workflow = { name: serverName, desc: "", engine: "standard", enabled: true, apps };
    const { id } = await somebody.post("/v1/workflow/create", workflow);
    return Number(query(server, `select id from mcp_tool where workflow_id=${id}`));
  };
  const knowledges = [await addBase(owner, "Tea guide"), await addBase(owner, "Roses")];
  const addServers = ({ project }, ids) => {
    const servers = Object.entries(ids).map(([name, id]) => [name, { id, url: `http://127.0.0.1:1/${name}` }]);
    const text = JSON.stringify({ mcpServers: Object.fromEntries(servers) });
    return writeFile(join(server.folder, "space", project, "mcp.json"), text);
  };
  await addServers(owner, { Weather: "w1", News: "n1" });
  const mcpTools = [[await serve(owner, "Garden")], [await serve(owner, "Balcony")], ["external#w1"], ["external#n1"]];
  const uid = await make({ name: "Gardener", knowledges, mcpTools });
  const { agents } = await owner.get(`/v1/agent/export?agentUid=${uid}`);

  const theirs = await addBase(friend, "Tea guide");
  const theirGarden = await serve(friend, "Garden");
  await addServers(friend, { Weather: "w2" });
  const [{ uid: copy, warnings }] = (await take(agents)).imported;
  assert.deepEqual(warnings, [
    'tool "water" of "Balcony" is not in this project and was left out',
    'MCP server "News" is not in this project and was left out',
    'knowledge base "Roses" is not in this project and was left out',
  ]);
  const card = await friend.get(`/v1/agent/${copy}`);
  assert.deepEqual([card.knowledges, card.mcpTools], [[theirs], [[theirGarden], ["external#w2"]]]);

  // An older file has no names.
  const [old] = (await take([{ name: "Old", knowledges: [theirs] }])).imported;
  assert.match(old.warnings[0], /only by its number, which is "Tea guide" here/);
});
