import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, person } from "./people.mjs";
import { node, until } from "./trials.mjs";

let server;
let admin;
let olga;
let rita;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
  olga = await colleague(server, admin, "olga");
  rita = await colleague(server, admin, "rita & co?");
});
after(() => server?.stop());

async function invite(somebody, uuid) {
  const { url } = await somebody.post("/v1/project/createInviteUrl", { uuid });
  assert.match(url, /\/v1\/project\/invite_url\/[^/]+\/[^/]+\/[0-9a-f]{32}$/);
  return new URL(url).pathname;
}
// The three parts of a link, as the editor's page reads them.
function partsOf(link) {
  const [user, project, token] = link.split("/").slice(-3).map(decodeURIComponent);
  return { user, project, token };
}
const projectsOf = async (somebody) => (await somebody.post("/v1/project/list")).list;
const rowOf = async (somebody, uuid) => (await projectsOf(somebody)).find((project) => project.uuid === uuid);

test("a link lets a colleague in once, as a reader, until the owner shows them out", async () => {
  const { uuid } = await olga.post("/v1/project/create", { name: "  Garden " });
  assert.match(uuid, /^[a-z]{3}[a-z0-9]{7}$/);
  assert.equal((await rita.post("/v1/user/info", {}, { Project: uuid })).error.code, "permissionDenied");

  const link = await invite(olga, uuid);
  const joined = { msg: "Joined the project successfully" };
  assert.deepEqual(await Promise.all([rita.get(link), rita.get(link)]), [joined, joined]);
  assert.deepEqual(await rita.get(link), joined);
  assert.deepEqual(await olga.get(link), joined);
  const { name, user, members } = await rowOf(olga, uuid);
  assert.deepEqual([name, user, members], ["Garden", "olga", [rita.name]]);
  assert.deepEqual(
    (await projectsOf(rita)).map((project) => project.uuid),
    [rita.project, uuid],
  );

  assert.equal((await rita.post("/v1/user/info", {}, { Project: uuid })).defaultProjectName, "Garden");
  const refused = await rita.post("/v1/project/create", { name: "Mine" }, { Project: uuid });
  assert.equal(refused.error.message, "Only project owner(olga) can create project");

  assert.deepEqual(await olga.post("/v1/project/delete_member", { uuid, member: rita.name }), {});
  assert.equal((await rita.post("/v1/user/info", {}, { Project: uuid })).error.code, "permissionDenied");
  assert.equal((await rita.get(link)).error.message, "The link has expired");
  assert.equal(await rowOf(rita, uuid), undefined);
  assert.deepEqual(await rita.get(await invite(olga, uuid)), joined);
});

test("whoever only follows a link joins nothing, but is asked by the editor", async () => {
  const link = await invite(rita, rita.project);
  const page = server.url + link.replace("/v1/project/invite_url", "/#/invite");
  for (const cookie of [olga.cookie, ""]) {
    const { status, headers } = await Object.assign(person(server), { cookie }).send("GET", link);
    assert.deepEqual([status, headers.location, headers["cache-control"]], [301, page, "no-store"]);
  }
  const names = { user: rita.name, name: "Personal Project", isUnnamed: true };
  assert.deepEqual(await olga.post("/v1/project/invitation", partsOf(link)), names);
  assert.equal(await rowOf(olga, rita.project), undefined);
});

test("a link works for its own project and owner only, and not for ever", async () => {
  const link = await invite(rita, rita.project);
  const [, , , , user, , token] = link.split("/");
  const messageOf = async (path) => {
    const { error } = await olga.post("/v1/project/invitation", partsOf(path));
    assert.deepEqual((await olga.get(path)).error, error);
    return error?.message;
  };
  assert.equal(decodeURIComponent(user), rita.name);
  assert.equal(await messageOf(`/v1/project/invite_url/${user}/${olga.project}/${token}`), "Invalid link");
  assert.equal(await messageOf(`/v1/project/invite_url/olga/${rita.project}/${token}`), "requestError.notExist");
  const unknown = `/v1/project/invite_url/${user}/${rita.project}/${"0".repeat(32)}`;
  assert.equal(await messageOf(unknown), "The link has expired");
  assert.equal(await rowOf(olga, rita.project), undefined);
  assert.equal(await messageOf(link), undefined);
});

test("nobody leaves their personal project", async () => {
  const refused = await olga.post("/v1/project/delete_member", { uuid: olga.project, member: "olga" });
  assert.equal(refused.error.message, "Personal projects cannot delete themselves");
  assert.equal(
    (await olga.post("/v1/project/modify_name", { uuid: olga.project, name: "  " })).error.message,
    "Invalid parameters",
  );
  assert.deepEqual(await olga.post("/v1/project/modify_name", { uuid: olga.project, name: " Home " }), {});
  assert.equal((await rowOf(olga, olga.project)).name, "Home");
});

test("administrators hear once for whom the runs of a project wait that nobody can change any more", async () => {
  const cem = await colleague(server, admin, "cem");
  const asked = node("ask", "approval", { title: "Pay", attr: "Any", members: ["olga"] });
  const document = {
    name: "Pay",
    desc: "",
    engine: "standard",
    apps: [node("start", "start-trigger", {}, "ask"), asked],
  };
  const workflow = await cem.post("/v1/workflow/create", { ...document, enabled: true });
  for (let runs = 0; runs < 2; ++runs) await cem.post("/v1/workflow/run", { id: workflow.id });
  const open = async () => (await olga.post("/v1/approval/list", { status: "todo" })).list.length;
  await until(async () => (await open()) === 2, "nobody is asked");
  const [{ id }] = (await admin.post("/v1/user/list", { keyword: "cem" })).list;
  await admin.post("/v1/user/enabled", { id, enabled: false });
  assert.equal(await open(), 0);
  const notices = async () => (await admin.post("/v1/message/list", {})).list.map(({ title }) => title);
  await until(async () => (await notices()).length > 0, "nobody hears of it");
  assert.deepEqual(await notices(), ["olga can’t answer, so runs of cem wait"]);
});
