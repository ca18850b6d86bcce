// Workflows go on when their author is gone, and with them their agents.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { colleague, person, query } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";
import { addKey, say, startChats } from "./chats.mjs";

let models, server, admin, owner, stop, shared, cred;
before(async () => {
  ({ models, server, owner: admin, stop } = await startChats());
  owner = await colleague(server, admin, "owner");
  shared = (await owner.post("/v1/project/create", { name: "Shared" })).uuid;
  owner.headers.Project = shared;
  cred = await addKey(owner, models);
});
after(() => stop?.());

const document = { desc: "", engine: "standard", enabled: true };
const create = async (somebody, name, ...apps) => {
  const { id, error } = await somebody.post("/v1/workflow/create", { ...document, name, apps });
  assert.equal(error, undefined);
  return id;
};
const make = async (somebody, name, more = {}) => (await somebody.post("/v1/agent/create", { name, ...more })).uid;
const admit = (name, permission) =>
  query(
    server,
    `delete from project_member where project_uuid='${shared}' and member='${name}';
     insert into project_member (project_uuid, member, permission) values ('${shared}', '${name}', '${permission}')`,
  );
const join = async (name) => {
  const member = await colleague(server, admin, name);
  admit(name, "write");
  member.headers.Project = shared;
  return member;
};
const idOf = async (name) => (await admin.post("/v1/user/list", { keyword: name, withDisabled: true })).list[0].id;
const leave = {
  stays: () => {},
  reads: (name) => admit(name, "read"),
  left: (name) => owner.post("/v1/project/delete_member", { uuid: shared, member: name }),
  disabled: async (name) => admin.post("/v1/user/enabled", { id: await idOf(name) }),
  deleted: async (name) => admin.post("/v1/user/delete", { ids: [await idOf(name)] }),
};

// An agent that has a workflow run by its helper, or runs it if it has none.
const work = ({ messages, tools }) => {
  const { role, text } = messages.at(-1);
  if (role === "tool") return { text };
  const helper = tools.find((name) => name.startsWith("agent_"));
  if (helper) return { calls: [{ name: helper, args: { task: text } }] };
  return { calls: [{ name: "execute_workflow", args: { workflow_id: text.match(/Run (\d+)/)[1] } }] };
};
const start = (name) => node("start", "async-api", { module: "m", function: name, method: "POST" }, "work");
const end = node("end", "workflow-output", { workflow_output: "{{work.output.0.content}}" });
// Calls the workflow as an outside program does.
async function run(name, meanwhile = () => {}) {
  const { uid } = await person(server).post(`/v1/api/${shared}/m/${name}`);
  assert.ok(uid, name);
  await until(() => /done|error/.test(query(server, `select status from execution where uid='${uid}'`)), "it goes on");
  await meanwhile();
  const { output } = await owner.post("/v1/execution/result", { uid });
  return { output, user: query(server, `select user from execution where uid='${uid}'`) };
}
const createChild = () =>
  create(
    owner,
    "Child",
    node("start", "start-trigger", {}, "out"),
    node("out", "workflow-output", { workflow_output: "Hi" }),
  );

test("a workflow's agents go on with the rights of the one to whom the project belongs", async () => {
  models.answer = work;
  const input = `Run ${await createChild()}`;
  for (const [name, change] of Object.entries(leave)) {
    const author = await join(name);
    const helper = await make(author, "Helper", { skills: ["workflow"] });
    const agent_uid = await make(author, "Lead", { subAgents: [helper] });
    await create(author, name, start(`${name}1`), node("work", "agent-app", { agent_uid, input }, "end"), end);
    const described = { cred, input, sub_agents: [helper] };
    await create(author, name, start(`${name}2`), node("work", "quenrift-agent", described, "end"), end);
    await change(name);
    for (const at of [1, 2]) {
      const { output, user } = await run(`${name}${at}`);
      assert.match(output, /"output":"Hi"/, `${name}${at}: ${output}`);
      assert.equal(user, ["left", "deleted"].includes(name) ? "owner" : name);
    }
  }

  const agent_uid = await make(owner, "Mine", { skills: ["workflow"] });
  await create(owner, "Own", start("own"), node("work", "agent-app", { agent_uid, input }, "end"), end);
  await leave.disabled("owner");
  const enable = async () => {
    await leave.disabled("owner");
    await owner.signIn("owner");
  };
  assert.match((await run("own", enable)).output, /"output":"Hi"/);
});

test("an agent goes on with its workflow when the author is shut out in between", async () => {
  const child = await createChild();
  const author = await join("midway");
  const agent_uid = await make(author, "Lead", { skills: ["workflow"] });
  const node2 = node("work", "agent-app", { agent_uid, input: `Run ${child}` }, "end");
  await create(author, "Midway", start("midway"), node2, end);
  models.answer = async (question) => {
    if (question.messages.at(-1).role === "user") await leave.disabled("midway");
    return work(question);
  };
  assert.match((await run("midway")).output, /"output":"Hi"/);
});

test("a colleague sees which agents a workflow can use, and tests it with them", async () => {
  const colleagues = await join("colleague");
  const mine = await make(colleagues, "Mine");
  const helper = await make(owner, "Helper");
  const usable = async (workflowId) =>
    (await colleagues.get(`/v1/agent/list?workflowId=${workflowId}`)).list?.map(({ uid }) => uid);
  models.answer = () => ({ text: "Done." });
  const apps = (agent_uid) => [
    node("start", "start-trigger", {}, "work"),
    node("work", "agent-app", { agent_uid, input: "Go" }, "help"),
    node("help", "quenrift-agent", { cred, input: "Go", sub_agents: [mine] }),
  ];
  const id = await create(owner, "Ours", ...apps(helper));
  assert.ok((await usable(id)).includes(helper) && !(await usable(id)).includes(mine));
  const tested = async (agent_uid) => {
    const { uid } = await colleagues.post("/v1/workflow/test", {
      ...document,
      name: "Ours",
      workflowId: id,
      apps: apps(agent_uid),
    });
    await endOfRun(owner, uid);
    const run = await owner.post("/v1/execution/get", { uid });
    return Object.fromEntries(run.apps.map(({ instId, runtime }) => [instId, runtime]));
  };
  const good = await tested(helper);
  assert.equal(good.work.output[0].content, "Done.");
  await until(() => server.output.includes(`the agent ${mine} can't help`), "the log tells who can't help");
  assert.match((await tested(mine)).work.error, /does not belong to user/);
  const foreign = (await admin.post("/v1/workflow/create", { ...document, name: "Far", apps: apps("") })).id;
  assert.equal(await usable(foreign), undefined);
});

test("helpers stop when their person is shut out or has left", async () => {
  for (const name of ["left", "disabled"]) {
    const member = await join(`${name}2`);
    const clerk = await make(member, "Clerk", { builtinTools: ["bash"] });
    const lead = await make(member, "Lead", { subAgents: [clerk] });
    let turns = 0;
    let leaving;
    models.answer = async ({ messages, tools }) => {
      const helper = tools.find((tool) => tool.startsWith("agent_"));
      if (helper && messages.at(-1).role === "user") return { calls: [{ name: helper, args: { task: "Work" } }] };
      if (helper || !tools.includes("bash")) return { text: "Done." };
      if (++turns === 2) await (leaving = leave[name](`${name}2`));
      return turns < 9 ? { calls: [{ name: "bash", args: { command: "true" } }] } : { text: "Done." };
    };
    await say(member, "Work for ever.", { agentUid: lead });
    await leaving; // the agent may have ended first
    assert.equal(turns, 2, name);
  }
});
