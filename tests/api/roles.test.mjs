import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "./people.mjs";

let server;
let admin;
let ann;
let annId;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
  ann = await colleague(server, admin, "ann");
  annId = (await admin.post("/v1/user/list", { keyword: "ANN" })).list[0].id;
});
after(() => server?.stop());

const keysOf = (tree) => tree?.map(({ key, children }) => (children ? { [key]: keysOf(children) } : key)) ?? null;
const menusOf = async (somebody) => keysOf((await somebody.post("/v1/menu/user_menus")).list);

test("holders keep their role and its menus under a new name, and hold it against deletion", async () => {
  assert.equal(await menusOf(ann), null);
  const clerk = await admin.post("/v1/role/create", { name: "clerk", description: "keeps books" });
  assert.deepEqual([clerk.name, clerk.isSystem, clerk.createdBy], ["clerk", false, "quenrift"]);
  const menuKeys = ["workflow_group", "workflow_list", "agent"];
  assert.deepEqual(await admin.post("/v1/role/assign_menus", { roleId: clerk.id, menuKeys }), {});
  assert.deepEqual((await admin.post("/v1/role/menus", { roleId: clerk.id })).menuKeys, ["workflow_list", "agent"]);
  await admin.post("/v1/user/assign_role", { userId: annId, roleName: "clerk" });

  assert.deepEqual(await admin.post("/v1/role/update", { id: clerk.id, name: "accountant" }), {});
  assert.equal((await ann.post("/v1/user/info")).role, "accountant");
  assert.deepEqual(await menusOf(ann), ["agent", { workflow_group: ["workflow_list"] }]);
  assert.deepEqual((await ann.post("/v1/role/list", { keyword: "account" })).list[0].users, ["ann"]);

  const refused = await admin.post("/v1/role/delete", { id: clerk.id });
  assert.equal(refused.error.message, "role is in use by 1 user(s), cannot delete");
  await admin.post("/v1/user/assign_role", { userId: annId, roleName: "" });
  assert.deepEqual(await admin.post("/v1/role/delete", { id: clerk.id }), {});
});

test("what the system relies on can't be taken away", async () => {
  const { list, total } = await admin.post("/v1/role/list", { limit: 1 });
  assert.deepEqual([total, list.length, list[0].name], [3, 1, "administrator"]);
  const builtIn = (await admin.post("/v1/user/list", { keyword: "quenrift" })).list[0].id;
  const refused = [
    ["/v1/role/update", { id: list[0].id, name: "boss" }, "system role name cannot be changed"],
    ["/v1/role/delete", { id: list[0].id }, "system role cannot be deleted"],
    ["/v1/role/create", { name: "editor" }, "create role failed: duplicate key"],
    ["/v1/role/create", { name: " " }, "role name is required"],
    ["/v1/user/assign_role", { userId: annId, roleName: "pilot" }, "role not found: pilot"],
    ["/v1/user/assign_role", { userId: builtIn, roleName: "" }, "Cannot change the role of built-in admin account"],
    ["/v1/user/delete", { ids: [annId, builtIn] }, "Can not delete yourself"],
    ["/v1/user/enabled", { id: builtIn }, "Can not operate on yourself"],
  ];
  for (const [path, body, message] of refused)
    assert.equal((await admin.post(path, body)).error?.message, message, path);
  for (const [path, body] of [
    ["/v1/role/update", { id: 4711, name: "pilot" }],
    ["/v1/role/assign_menus", { roleId: 4711, menuKeys: [] }],
    ["/v1/user/assign_role", { userId: annId, roleName: "pilot" }],
  ])
    assert.equal((await admin.post(path, body)).error.text.key, "error.not_exist", path);
  assert.equal((await ann.post("/v1/user/info")).user, "ann");
});
