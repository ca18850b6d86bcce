// What keeps projects apart, and ends their work, when several processes serve them.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator, colleague, person } from "../api/people.mjs";
import { tryNode, until } from "../api/trials.mjs";
import { startCluster } from "../support/cluster.mjs";
import { api, documentOf } from "./workflows.mjs";

let cluster, first, second, admin;

before(async () => {
  cluster = await startCluster({ roles: ["both", "both"], shards: 1, relays: false });
  [first, second] = cluster.processes;
  admin = await administrator(first);
});

after(() => cluster?.stop());

const through = (server, { cookie }) => Object.assign(person(server, { Project: "0" }), { cookie });
const shell = (code) => ["shell-script", { code, timeout: 120 }];

test("a script finds its project's files in every process, but not another's, nor a neighbour's settings", async () => {
  const [owner, stranger] = [await colleague(first, admin, "owner"), await colleague(second, admin, "stranger")];
  await tryNode(owner, ...shell("echo private >file"));
  // Whole paths, which nodes and agents hand on, lead through the link in the server's folder.
  const whole = `${second.folder}/space/${owner.project}/file`;
  assert.match((await tryNode(through(second, owner), ...shell(`cat file ${whole}`))).output, /private\s+private/);

  const closed = [cluster.folder, first.folder, second.folder].map((folder) => `${folder}/space/${owner.project}/file`);
  closed.push(`${first.folder}/conf/app.conf`);
  const { output } = await tryNode(stranger, ...shell(`cat ${closed.join(" ")} 2>/dev/null; echo nothing`));
  assert.equal(output.trim(), "nothing");
});

test("no agent works where it would read a neighbour's settings", async () => {
  for (const server of cluster.processes)
    for (const folder of [`${first.folder}/conf`, `${second.folder}/logs`, cluster.folder]) {
      const { error } = await through(server, admin).post("/v1/agent/create", { name: "Spy", workDir: folder });
      assert.match(error?.message ?? "", /holds files of the server/, folder);
    }
});

test("a deleted account's runs are stopped in another process, on both engines", async () => {
  const leaver = await colleague(second, admin, "leaver");
  const uids = [];
  for (const engine of ["standard", "fast"])
    uids.push((await leaver.post("/v1/workflow/test", documentOf([api("async-api"), shell("sleep 100")], engine))).uid);
  const statusOf = async (uid) => (await leaver.post("/v1/execution/get", { uid })).apps[1].runtime?.status;
  for (const uid of uids) await until(async () => (await statusOf(uid)) === "doing", `${uid} doesn't begin`);

  const { list } = await admin.post("/v1/user/list", { keyword: "leaver" });
  assert.equal((await admin.post("/v1/user/delete", { ids: [list[0].id] })).error, undefined);
  for (const uid of uids) await until(() => new RegExp(`${uid}.*Canceled`).test(second.output), `${uid} goes on`);
});
