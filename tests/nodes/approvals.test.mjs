// People are asked to approve something, and a run waits for them.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, keyOf, query, signature } from "../api/people.mjs";
import { endOfRun, node, tryNode, until } from "../api/trials.mjs";

let server;
let admin, ida, bob;

before(async () => {
  server = await startServer();
  admin = await administrator(server);
  ida = await colleague(server, admin, "ida");
  bob = await colleague(server, admin, "bob");
});
after(() => server?.stop());

const question = (title, more) => ({
  name: title,
  desc: "",
  engine: "standard",
  apps: [
    node("start", "start-trigger", {}, "ask"),
    node(
      "ask",
      "approval",
      { title, content: "<b>5 chairs</b>", true: "yes", false: "no", timeout_branch: "late", timeout: 0, ...more },
      ...["yes", "no", "late"],
    ),
    node("yes", "workflow-output", {
      workflow_output: "{{ask.output.0.operationList.0.comment}} {{ask.output.0.approval.isTimeout}}",
    }),
    node("no", "workflow-output", { workflow_output: "rejected" }),
    node("late", "workflow-output", { workflow_output: "late {{ask.output.0.approval.isTimeout}}" }),
  ],
});

const ask = async (title, more) => (await ida.post("/v1/workflow/test", question(title, more))).uid;
const tasksOf = async (person, status = "todo", keyword = "") =>
  (await person.post("/v1/approval/list", { status, keyword })).list;
const findTask = async (person, name) => {
  let task;
  await until(async () => (task = (await tasksOf(person)).find((each) => each.name === name)), `${name} isn't asked`);
  return task;
};
const vote = (person, ids, status, comment = "") => person.post("/v1/approval/submit", { ids, status, comment });
const endOf = async (uid) => (await endOfRun(ida, uid)).output;

test("one of two colleagues decides, whatever project is open", async () => {
  const uid = await ask("Chairs", { attr: "Any", members: ["bob\n", "quenrift"], yes: "Buy", no: "Don't" });
  const task = await findTask(bob, "Chairs");
  const other = await findTask(admin, "Chairs");
  const { id, approvalId, createAt, updateAt, run, ...told } = task;
  assert.deepEqual(told, {
    name: "Chairs",
    users: "bob,quenrift",
    content: "<b>5 chairs</b>",
    attr: "Any",
    operation: 0,
    comment: "",
    finalStatus: "doing",
    status: 0,
    yesLabel: "Buy",
    noLabel: "Don't",
    expireAt: 0,
    workflowName: "",
    workflowUser: "ida",
  });
  assert.match(createAt, /:\d\d\.000/);
  assert.deepEqual([run.begunBy, run.uid], ["ida", undefined]);

  // Ida asked, but isn't asked. The approval itself belongs to her project.
  assert.match((await vote(ida, [id], 1)).error.message, /submit error:no row/);
  assert.equal((await ida.get(`/v1/approval/get/${approvalId}`)).name, "Chairs");
  assert.equal((await bob.get(`/v1/approval/get/${approvalId}`)).error.code, "requestError.notExist");

  assert.deepEqual(await vote(bob, [id], 1, "for the hall"), {});
  assert.equal(await endOf(uid), "for the hall false");
  assert.match((await vote(bob, [id], -1)).error.message, /Chairs is finished$/);
  assert.match((await vote(admin, [other.id], -1)).error.message, /submit error:no row$/);
  assert.equal((await tasksOf(bob, "done", "CHAIR"))[0].finalStatus, "agree");
  assert.deepEqual(await tasksOf(admin, "all", "chairs"), []);

  // Whoever was asked can look up what has become of it.
  for (const [person, id] of [
    [bob, task.id],
    [admin, other.id],
  ]) {
    const [record] = (await person.post("/v1/approval/list", { id })).list;
    assert.deepEqual(
      record.votes.map(({ user, status, comment }) => [user, status, comment]),
      [["bob", 1, "for the hall"]],
    );
  }
});

test("a notice stays unread until its question is decided", async () => {
  const unread = async (person) => (await person.get("/v1/user/new_message")).unRead;
  await bob.post("/v1/message/read", { isAll: true });
  await admin.post("/v1/message/read", { isAll: true });
  const uid = await ask("Carpets", { attr: "Any", members: ["bob", "quenrift"] });
  const { id } = await findTask(bob, "Carpets");
  assert.deepEqual([await unread(bob), await unread(admin)], [1, 1]);
  await vote(bob, [id], 1);
  await endOf(uid);
  assert.deepEqual([await unread(bob), await unread(admin)], [0, 0]);
});

test("several are answered at once, and all must agree where all are asked", async () => {
  const runs = [];
  for (const title of ["Lamps", "Desks"]) runs.push(await ask(title, { attr: "All", members: ["bob", "quenrift"] }));
  for (const person of [bob, admin]) {
    const ids = [(await findTask(person, "Lamps")).id, (await findTask(person, "Desks")).id];
    assert.deepEqual(await vote(person, ids, person === bob ? -1 : 1), {});
  }
  for (const uid of runs) assert.equal(await endOf(uid), "rejected");
});

test("another node may name the people as a list", async () => {
  const settings = { title: "Beds", attr: "Any", members: ["{{start.output.0.people}}"], timeout: 1 };
  const { output, error } = await tryNode(ida, "approval", settings, { people: ["bob", "quenrift"] });
  assert.equal(error, "");
  assert.deepEqual(output.operationList.map(({ user }) => user).sort(), ["bob", "quenrift"]);
});

test("a stop withdraws the question, and a time-out closes it", async () => {
  const uid = await ask("Plants", { attr: "Any", members: ["bob"] });
  await findTask(bob, "Plants");
  await ida.post("/v1/execution/stop", { uid });
  await until(async () => (await tasksOf(bob, "all", "Plants"))[0].status === -100, "it stays open");
  const late = await ask("Clocks", { attr: "Any", members: ["bob"], timeout: 1 });
  assert.equal(await endOf(late), "late true");
  assert.equal((await tasksOf(bob, "all", "Clocks"))[0].finalStatus, "timeout");
});

test("wrong votes are refused, and a project's key doesn't vote for a person", async () => {
  const uid = await ask("Stools", { attr: "Any", members: ["ida"] });
  const { id } = await findTask(ida, "Stools");
  assert.equal((await vote(ida, [], 1)).error.message, "Ids is required");
  for (const status of [0, 7, -99])
    assert.equal((await vote(ida, [id], status)).error.code, "requestError.invalidParams");
  assert.match((await ida.get("/v1/approval/get/abc")).error.message, /^Invalid parameters: id /);
  const path = "/v1/approval/submit";
  const signed = signature(keyOf(server, ida.project), "POST", path);
  assert.equal((await ida.post(path, { ids: [id], status: 1 }, signed)).error.code, "permissionDenied");
  await vote(ida, [id], -1);
  assert.equal(await endOf(uid), "rejected");
});

test("a deleted account is no longer asked, and its name brings nobody its tasks", async () => {
  const cem = await colleague(server, admin, "cem");
  const uid = await ask("Sofas", { attr: "All", members: ["bob", "cem"] });
  await findTask(cem, "Sofas");
  const { list } = await admin.post("/v1/user/list", { keyword: "cem" });
  assert.deepEqual(await admin.post("/v1/user/delete", { ids: [list[0].id] }), {});
  await endOf(uid);
  const run = await ida.post("/v1/execution/get", { uid });
  const { reason } = run.apps.find(({ instId }) => instId === "ask").runtime;
  assert.deepEqual([reason.code, reason.setting, reason.values], ["no_account", "members", { name: "cem" }]);
  // Nobody is told that the run waits for the account.
  const { list: notices } = await ida.post("/v1/message/list", {});
  assert.ok(!notices.some(({ title }) => title === "cem can’t answer"));
  assert.deepEqual(await tasksOf(await colleague(server, admin, "cem")), []);
  assert.deepEqual(
    (await tasksOf(bob)).filter(({ name }) => name === "Sofas"),
    [],
  );
});

test("whoever was removed from a project decides nothing there until they join again", async () => {
  const uuid = ida.project;
  const join = async () => bob.get(new URL((await ida.post("/v1/project/createInviteUrl", { uuid })).url).pathname);
  await join();
  const asked = await ask("Shelves", { attr: "All", members: ["bob"] });
  const { id } = await findTask(bob, "Shelves");
  const { id: workflow } = await ida.post("/v1/workflow/create", question("Hooks", { attr: "Any", members: [" bob"] }));
  const naming = (name) => ida.post("/v1/workflow/naming_person", { name });
  assert.deepEqual([(await naming("bob")).list, (await naming("cem")).list], [[{ id: workflow, name: "Hooks" }], []]);

  assert.deepEqual(await ida.post("/v1/project/delete_member", { uuid, member: "bob" }), {});
  // The run waits on, and its author hears of it.
  const notice = (await ida.post("/v1/message/list", {})).list.find(({ title }) => title === "bob can’t answer");
  const { content } = await ida.get(`/v1/message/detail/${notice.id}`);
  assert.match(content, new RegExp(`“Shelves” waits for .*/#/execution/${asked}$`));
  assert.deepEqual(await tasksOf(bob, "all", "Shelves"), []);
  assert.deepEqual((await bob.post("/v1/approval/list", { id })).list, []);
  assert.match((await vote(bob, [id], 1)).error.message, /submit error:no row/);
  const found = async (somebody) => (await somebody.post("/v1/user/search", { keyword: "bob" })).list.length;
  assert.deepEqual([await found(ida), await found(admin)], [0, 1]);

  const alone = await tryNode(ida, "approval", { title: "Hooks", attr: "Any", members: ["bob"] });
  assert.match(alone.error, /"bob" has no account that could approve this/);
  const other = { title: "Hooks", attr: "Any", members: ["bob", "quenrift"], timeout: 1 };
  const people = async (asking) =>
    (await tryNode(asking, "approval", other)).output.operationList.map(({ user }) => user);
  assert.deepEqual(await people(ida), ["quenrift"]);
  assert.deepEqual(await people(admin), ["bob", "quenrift"]);

  await join();
  assert.deepEqual(await vote(bob, [id], 1, "welcome back"), {});
  assert.equal(await endOf(asked), "welcome back false");
});

test("authors hear of workflows whose runs fail because somebody has left", async () => {
  const kim = await colleague(server, admin, "kim");
  const publish = async (name) => {
    const document = { ...question(name, { attr: "All", members: ["kim"] }), enabled: true };
    const { id, error } = await ida.post("/v1/workflow/create", document);
    assert.equal(error, undefined);
    return id;
  };
  const statusOf = async (uid) => (await ida.post("/v1/execution/result", { uid })).status;
  const run = async (id) => (await ida.post("/v1/workflow/run", { id, data: "{}" })).uid;
  const failures = async () => {
    const { list } = await ida.post("/v1/message/list", {});
    const about = list.filter(({ title }) => title === "kim can’t answer");
    const texts = await Promise.all(about.map(({ id }) => ida.get(`/v1/message/detail/${id}`)));
    return texts.map(({ content }) => content).filter((content) => content.includes("fails because"));
  };
  const [hire, dismiss] = [await publish("Hire"), await publish("Dismiss")];
  const open = await run(dismiss);
  await findTask(kim, "Dismiss");

  const [{ id }] = (await admin.post("/v1/user/list", { keyword: "kim" })).list;
  await admin.post("/v1/user/enabled", { id, enabled: false });
  for (const uid of [await run(hire), await run(hire)])
    await until(async () => (await statusOf(uid)) === "error", "it asks nobody, but goes on");
  await endOf(await ask("Tried out", { attr: "All", members: ["kim"] }));
  const [first, ...others] = await failures();
  assert.match(first, new RegExp(`^“Hire” fails because .*/#/workflow/${hire}$`));
  assert.deepEqual([others, await statusOf(open)], [[], "doing"]);

  await admin.post("/v1/user/delete", { ids: [id] });
  await until(async () => (await statusOf(open)) === "error", "it waits for nobody");
  assert.deepEqual((await failures()).map((text) => text.split(" ")[0]).sort(), ["“Dismiss”", "“Hire”"]);
});

test("names that callers make up reach nobody's notices", async () => {
  const boss = "{{start.output.0.boss}}";
  const document = { ...question("Expenses", { attr: "Any", members: [boss] }), enabled: true };
  const { id } = await ida.post("/v1/workflow/create", document);
  for (const name of ["Buy now", "Call me"]) {
    const { uid } = await ida.post("/v1/workflow/run", { id, data: JSON.stringify({ boss: name }) });
    assert.equal((await endOfRun(ida, uid)).status, "error");
  }
  const { list } = await ida.post("/v1/message/list", {});
  const titles = list.map(({ title }) => title).filter((title) => /boss|Buy|Call/.test(title));
  assert.deepEqual(titles, [`${boss} can’t answer`]);
});

test("an approval goes with its run, as do its notices, and stays while that is open", async () => {
  const notices = async () =>
    (await bob.post("/v1/message/list", { limit: -1 })).list.map(({ task }) => task?.name).filter(Boolean);
  const uid = await ask("Lamps", { attr: "Any", members: ["bob"] });
  await vote(bob, [(await findTask(bob, "Lamps")).id], 1, "fine");
  await endOf(uid);
  const open = await ask("Rugs", { attr: "Any", members: ["bob"] });
  await findTask(bob, "Rugs");
  assert.deepEqual(await admin.post("/v1/execution/delete_all"), {});
  assert.deepEqual(
    (await tasksOf(bob, "all")).map(({ name }) => name),
    ["Rugs"],
  );
  assert.equal(query(server, "select count(*) from approval"), "1");
  assert.deepEqual(await notices(), ["Rugs"]);

  // Earlier versions deleted the run alone, and their notices named none.
  await vote(bob, [(await findTask(bob, "Rugs")).id], 1);
  await endOf(open);
  await server.end();
  query(server, "delete from execution; delete from config where `key`='lost_runs'");
  query(server, "update message set execution_uid=''");
  await server.start();
  await until(async () => (await tasksOf(bob, "all")).length === 0, "it stays in the list");
  assert.deepEqual(await notices(), []);
});

test("the example is answered after the server was killed", async () => {
  const file = new URL("../../web/public/examples/Approval.json", import.meta.url);
  const example = JSON.parse(readFileSync(file, "utf8"));
  example.apps[1].parameters.members = ["quenrift"];
  const { uid } = await admin.post("/v1/workflow/test", example);
  const { id } = await findTask(admin, "New laptop");
  await server.kill();
  await server.start();
  assert.deepEqual(await vote(admin, [id], 1), {});
  await until(async () => (await admin.post("/v1/execution/result", { uid })).output === "ordered", "it isn't ordered");
});
