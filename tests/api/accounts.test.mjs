// What becomes of a deleted account's work, and how passwords are kept.
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, password, person, query } from "./people.mjs";
import { node, until } from "./trials.mjs";

let server;
let admin;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
});
after(() => server?.stop());

const create = (somebody, ...apps) =>
  somebody.post("/v1/workflow/create", { name: "Orders", desc: "", engine: "standard", enabled: true, apps });
const api = { module: "m", function: "f", method: "POST" };
const call = (project) => person(server).post(`/v1/api/${project}/m/f`);
const idOf = async (keyword) => (await admin.post("/v1/user/list", { keyword })).list[0].id;

for (const [name, remove] of [
  ["deleted", async (name) => assert.deepEqual(await admin.post("/v1/user/delete", { ids: [await idOf(name)] }), {})],
  [
    "deleted-before-a-crash",
    async (name) => {
      await server.kill();
      query(server, `delete from user where name='${name}'; delete from project where user='${name}'`);
      await server.start();
    },
  ],
])
  test(`the projects of an account stop working: ${name}`, async () => {
    const leaver = await colleague(server, admin, name);
    const { uuid: shared } = await admin.post("/v1/project/create", { name: "Shared" });
    query(
      server,
      `insert into project_member (project_uuid, member, permission) values ('${shared}', '${name}', 'write')`,
    );
    await create(leaver, node("start", "async-api", api, "wait"), node("wait", "callback", {}));
    const { id } = await create(leaver, node("start", "crontab", { expr: "* * * * * *" }));
    leaver.headers.Project = shared;
    await create(leaver, node("start", "async-api", api, "wait"), node("wait", "callback", {}));
    const own = await call(leaver.project);
    const foreign = await call(shared);
    const status = ({ uid }) => query(server, `select status from execution where uid='${uid}'`);
    const fired = () => Number(query(server, `select count(*) from crontab_log where workflow_id=${id}`));
    await until(() => fired() > 0, "the schedule doesn't fire");

    await remove(name);
    await colleague(server, admin, name);

    const count = fired();
    assert.equal((await call(leaver.project)).error?.code, "requestError.workflowNotEnabled");
    await until(() => status(own) === "stop", "the open run goes on");
    await pause(1500);
    assert.equal(fired(), count);
    assert.ok((await call(shared)).uid);
    assert.equal(status(foreign), "doing");
  });

test("an account that stays is not reported as deleted", async () => {
  await colleague(server, admin, "admin");
  const { error } = await admin.post("/v1/user/delete", { ids: [await idOf("admin")] });
  assert.equal(error?.code, "permissionDenied");
});

test("an MD5 digest signs in and is replaced; a new password ends the other sessions", async () => {
  await colleague(server, admin, "old");
  const salt = readFileSync(join(server.folder, "conf/app.conf"), "utf8").match(/^Salt = (.*)$/m)[1];
  const md5 = createHash("md5").update(salt + password);
  query(server, `update user set password='${md5.digest("hex")}' where name='old'`);
  const [home, office] = [person(server, { Project: "0" }), person(server, { Project: "0" })];
  await Promise.all([home.signIn("old"), office.signIn("old")]);
  assert.match(query(server, "select password from user where name='old'"), /^scrypt\$/);
  for (const somebody of [home, office]) assert.equal((await somebody.post("/v1/user/info")).user, "old");

  const next = "Friendly#2";
  await home.post("/v1/user/modify_password", { oldPassword: password, newPassword: next, passwordAgain: next });
  assert.equal((await home.post("/v1/user/info")).user, "old");
  if (server.isCluster) await pause(3000); // so long the other processes may remember the account
  assert.equal((await office.post("/v1/user/info")).error?.code, "loginVerificationError");
});

test("the time of a refusal doesn't tell whether the account exists", async () => {
  const fastest = async (name) => {
    const stranger = person(server);
    const times = [];
    for (let turn = 0; turn < 5; ++turn) {
      const begin = performance.now();
      await stranger.signIn(name, "wrong");
      times.push(performance.now() - begin);
    }
    return Math.min(...times);
  };
  const [known, unknown] = await Promise.all([fastest("quenrift"), fastest("nobody")]);
  assert.ok(unknown > known / 3, `${unknown} ms against ${known} ms`);
});

test("sign-ins at once share a little memory", async (t) => {
  if (server.isCluster) return t.skip("it measures one process");
  const peak = () => Number(readFileSync(`/proc/${server.process.pid}/status`, "utf8").match(/VmHWM:\s+(\d+)/)[1]);
  const earlier = peak();
  const answers = await Promise.all(
    Array.from({ length: 24 }, () => person(server).signIn("quenrift", server.password)),
  );
  assert.deepEqual(new Set(answers.map(({ user }) => user)), new Set(["quenrift"]));
  assert.ok(peak() - earlier < 100 << 10, `${peak() - earlier} KB more`);
});
