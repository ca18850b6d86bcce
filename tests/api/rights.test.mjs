import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, keyOf, person, signature } from "./people.mjs";

let server;
before(async () => (server = await startServer()));
after(() => server?.stop());

// Every route has a line here. All but the administrator, who works at home, name the owner's project, which is $P.
const table = `
                                 admin    owner    reader   key      stranger nobody
/v1/user/login                   invalid  invalid  invalid  invalid  invalid  invalid  {"name":"x","password":"y"}
/v1/user/info                    ok       ok       ok       ok       denied   sign-in
/v1/user/modify_language         ok       ok       ok       ok       denied   sign-in  {"lang":"de"}
/v1/user/modify_password         invalid  invalid  denied   invalid  denied   sign-in  {"newPassword":"differs"}
/v1/user/create_account          ok       denied   denied   denied   denied   sign-in  {"username":"new","newPassword":"Friendly#1","passwordAgain":"Friendly#1"}
/v1/user/list                    ok       ok       ok       ok       denied   sign-in
/v1/user/search                  ok       ok       ok       ok       denied   sign-in
/v1/user/delete                  ok       denied   denied   denied   denied   sign-in  {"ids":[]}
/v1/user/enabled                 missing  denied   denied   denied   denied   sign-in  {"id":4711}
/v1/user/assign_role             invalid  denied   denied   denied   denied   sign-in  {"userId":0}
/v1/user/modify_user_password    ok       denied   denied   denied   denied   sign-in  {"username":"new","newPassword":"Friendly#2"}
/v1/role/list                    ok       ok       ok       ok       denied   sign-in
/v1/role/create                  ok       denied   denied   denied   denied   sign-in  {"name":"clerk"}
/v1/role/update                  invalid  denied   denied   denied   denied   sign-in
/v1/role/delete                  invalid  denied   denied   denied   denied   sign-in
/v1/role/menus                   ok       ok       ok       ok       denied   sign-in  {"roleId":1}
/v1/role/assign_menus            invalid  denied   denied   denied   denied   sign-in
/v1/menu/list                    ok       ok       ok       ok       denied   sign-in
/v1/menu/user_menus              ok       ok       ok       ok       denied   sign-in
/v1/project/list                 ok       ok       ok       ok       denied   sign-in
/v1/project/create               ok       ok       invalid  ok       denied   sign-in  {"name":"Next"}
/v1/project/createInviteUrl      missing  ok       invalid  ok       denied   sign-in  {"uuid":"$P"}
/v1/project/modify_name          missing  ok       missing  ok       denied   sign-in  {"uuid":"$P","name":"Home"}
/v1/project/delete_member        missing  ok       missing  ok       denied   sign-in  {"uuid":"$P","member":"x"}
GET:/v1/project/invite_url/a/b/c invalid  invalid  invalid  invalid  denied   sign-in
/v1/user/logout                  ok       ok       ok       ok       denied   sign-in
`;

const words = {
  "requestError.invalidParams": "invalid",
  "requestError.notExist": "missing",
  permissionDenied: "denied",
  loginVerificationError: "sign-in",
};

test("every route gives everybody what they may have, and no more", async () => {
  const admin = await administrator(server);
  const owner = await colleague(server, admin, "owner");
  const reader = await colleague(server, admin, "reader");
  const stranger = await colleague(server, admin, "stranger");
  const invitation = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(invitation.url).pathname);
  const home = { Project: owner.project };
  for (const somebody of [owner, reader, stranger]) somebody.headers = home;
  const everybody = [admin, owner, reader, person(server), stranger, person(server, home)];
  const key = keyOf(server, owner.project);

  const [titles, ...rows] = table.trim().split("\n");
  const wanted = [];
  const got = [];
  for (const row of rows) {
    const [route, ...cells] = row.split(/ +/);
    const results = cells.slice(0, everybody.length);
    const body = (cells[everybody.length] ?? "{}").replace("$P", owner.project);
    const [method, path] = route.startsWith("GET:") ? ["GET", route.slice(4)] : ["POST", route];
    const answers = [];
    for (const [at, somebody] of everybody.entries()) {
      const signed = at === 3 ? signature(key, method, path) : {};
      const answer = await somebody.send(method, path, method === "GET" ? "" : body, signed);
      const code = answer.body && JSON.parse(answer.body).response.error?.code;
      answers.push(answer.status !== 200 ? answer.status : code ? (words[code] ?? code) : "ok");
    }
    wanted.push([route, ...results].join(" "));
    got.push([route, ...answers].join(" "));
  }
  assert.deepEqual(got, wanted, titles);
});
