// Whoever gets the name of a deleted account finds nothing of it, while its colleagues keep what they rely on.
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { addKey, callTools, startChats } from "../agents/chats.mjs";
import { colleague, query } from "./people.mjs";
import { endOfRun, node, until } from "./trials.mjs";

let models, server, admin, host, stop;
before(async () => {
  ({ models, server, owner: admin, stop } = await startChats());
  host = await colleague(server, admin, "host");
  await addKey(host, models);
});
after(() => stop?.());

const form = JSON.stringify({ fields: [{ __vModel__: "item", __config__: { label: "item", tag: "el-input" } }] });
const run = async (name, ...apps) =>
  (await host.post("/v1/workflow/test", { name, desc: "", engine: "standard", apps })).uid;
const listOf = async (somebody, what) =>
  (await somebody.post(`/v1/${what}`, { status: "", limit: 100, offset: 0 })).list ?? [];
const firstOf = async (somebody, what) => {
  await until(async () => (await listOf(somebody, what)).length > 0, `${somebody.name} isn't asked: ${what}`);
  return (await listOf(somebody, what))[0];
};
async function admit(name) {
  const guest = await colleague(server, admin, name);
  await guest.get(new URL((await host.post("/v1/project/createInviteUrl", { uuid: host.project })).url).pathname);
  guest.headers.Project = host.project;
  return guest;
}

for (const [name, remove] of [
  [
    "guest",
    async () => {
      const [{ id }] = (await admin.post("/v1/user/list", { keyword: "guest" })).list;
      assert.deepEqual(await admin.post("/v1/user/delete", { ids: [id] }), {});
    },
  ],
  [
    "interrupted",
    async () => {
      await server.kill();
      query(
        server,
        `delete from project_member where member='interrupted'; delete from project where user='interrupted';
         delete from user where name='interrupted'`,
      );
      await server.start();
    },
  ],
])
  test(`whoever gets the name of a deleted account finds nothing of it: ${name}`, async () => {
    const guest = await admit(name);
    const { uid: formUid } = await host.post("/v1/form/add", { name: "Order", jsonStr: form });
    const both = { members: [name, "host"] };
    const out = node("out", "workflow-output", { workflow_output: "{{fill.output.0.submitList}}" });
    const filled = await run(
      "Forms",
      node("start", "start-trigger", {}, "fill"),
      node("fill", "form-task", { form: formUid, ...both }, "out"),
      out,
    );
    const votes = { attr: "All", true: "yes", false: "no", timeout_branch: "late", timeout: 0 };
    await run(
      "Votes",
      node("start", "start-trigger", {}, "ask"),
      node("ask", "approval", { title: "Chairs", content: "5", ...votes, ...both }, "yes"),
      ...["yes", "no", "late"].map((way) => node(way, "do-nothing")),
    );
    const { url } = await firstOf(guest, "form/list_inst");
    const place = new URLSearchParams(url.split("?")[1]);
    const task = { executionUid: place.get("executionUid"), instId: "fill", opId: Number(place.get("opId")) };
    assert.deepEqual(await guest.post("/v1/form/submit", { ...task, submitData: { item: "secret" } }), {});
    const { id } = await firstOf(guest, "approval/list");
    assert.deepEqual(await guest.post("/v1/approval/submit", { ids: [id], status: 1, comment: "secret" }), {});
    await callTools(models, guest, [
      ["write", { path: "notes.txt", content: "secret" }],
      ["bash", { command: "echo secret >~/.history" }],
    ]);
    const space = join(server.folder, "space", host.project);
    assert.ok(existsSync(join(space, "members", name, "notes.txt")));
    const homes = () => readdirSync(join(server.folder, "scratch")).filter((home) => home.endsWith(`@${name}`));
    assert.equal(homes().length, 1);

    guest.headers.Project = guest.project;
    await guest.post("/v1/agent/create", { name: "Diary", systemPrompt: "secret" });

    // As if his workflows had asked.
    for (const table of ["approval", "form_inst_operation"])
      query(server, `update ${table} set workflow_user='${name}'`);
    query(server, `update execution set begun_by='${name}'`);

    await remove();
    const next = await admit(name);
    for (const what of ["form/list_inst", "approval/list"]) {
      const { workflowUser, run } = await firstOf(host, what);
      assert.deepEqual([workflowUser, run.begunBy], ["host", undefined], what);
    }
    assert.equal(query(server, "select count(*) from agent where system_prompt='secret'"), "0");
    assert.equal(query(server, "select count(*) from agent_session where status='deleted' and title<>''"), "0");
    for (const what of ["form/list_inst", "approval/list"]) assert.deepEqual(await listOf(next, what), [], what);
    assert.equal((await next.post("/v1/form/inst", task)).error?.code, "requestError.notExist");
    assert.ok((await next.post("/v1/approval/submit", { ids: [id], status: -1, comment: "" })).error);
    assert.equal((await next.get("/v1/agent/sessions")).list.length, 0);
    assert.ok(!existsSync(join(space, "members", name)));
    assert.deepEqual(homes(), []);

    // What was answered still counts.
    const mine = new URLSearchParams((await firstOf(host, "form/list_inst")).url.split("?")[1]);
    await host.post("/v1/form/submit", { ...task, opId: Number(mine.get("opId")), submitData: { item: "tea" } });
    const result = await endOfRun(host, filled);
    assert.deepEqual(
      JSON.parse(result.output).map(({ user, submitData }) => [user, submitData.item]),
      [
        [name, "secret"],
        ["host", "tea"],
      ],
    );
  });
