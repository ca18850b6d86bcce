import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, keyOf, person, signature } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";

let server;
let admin;
let ada;
let bob;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
  ada = await colleague(server, admin, "ada");
  bob = await colleague(server, admin, "bob");
  const invitation = await ada.post("/v1/project/createInviteUrl", { uuid: ada.project });
  await bob.get(new URL(invitation.url).pathname);
});
after(() => server?.stop());

const field = (key, tag, required, more) => ({ __vModel__: key, __config__: { label: key, tag, required }, ...more });
const form = JSON.stringify({
  fields: [field("item", "el-input", true), field("count", "el-input-number", false)],
});
const addForm = async (name = "Order") => (await ada.post("/v1/form/add", { name, jsonStr: form })).uid;

const output = (text) => node("out", "workflow-output", { workflow_output: text });
const create = (apps, more) =>
  ada.post("/v1/workflow/create", { name: "Orders", desc: "", engine: "standard", enabled: true, apps, ...more });

const resultOf = async (uid) => ada.post("/v1/execution/result", { uid });
const ended = (uid) => endOfRun(ada, uid);

const tasksOf = async (somebody, status = "todo") => (await somebody.post("/v1/form/list_inst", { status })).list;
const addressOf = ({ url }) => {
  const query = new URLSearchParams(url.split("?")[1]);
  return { executionUid: query.get("executionUid"), instId: query.get("instId"), opId: Number(query.get("opId")) };
};
// Starts a run that gives the form to these people, and resolves to its uid.
async function ask(members, parameters = {}, more = {}) {
  const apps = [
    node("start", "start-trigger", {}, "ask"),
    { ...node("ask", "form-task", { form: await addForm(), members, ...parameters }, "out"), ...more },
    output("{{ask.output.0.submitList.#}} {{ask.output.0.submitList.0.submitData.item}}"),
  ];
  const { id, error } = await create(apps);
  assert.equal(error, undefined);
  await ada.post("/v1/workflow/run", { id });
  const { list } = await ada.post("/v1/execution/list", { workflowId: id });
  return list[0].uid;
}
async function taskIn(somebody, uid) {
  let task;
  await until(async () => {
    task = (await tasksOf(somebody)).map(addressOf).find(({ executionUid }) => executionUid === uid);
    return task;
  }, "there is no task");
  return task;
}
const submit = (somebody, task, submitData = { item: "tea" }) =>
  somebody.post("/v1/form/submit", { ...task, submitData });

test("forms belong to a project", async () => {
  const uid = await addForm("Leave & more");
  assert.match(uid, /^[0-9a-f]{32}$/);
  const { list, total } = await ada.post("/v1/form/list", { keyword: "LEAVE" });
  assert.deepEqual([total, list[0].name, list[0].url], [1, "Leave & more", `${server.url}/#/editor?uid=${uid}`]);
  assert.equal((await bob.post("/v1/form/get", { uid })).error.code, "permissionDenied");
  assert.equal((await bob.post("/v1/form/update", { uid, name: "x" })).error.code, "requestError.notExist");
  await bob.post("/v1/form/delete", { uid });
  const inside = { Project: ada.project };
  assert.equal((await bob.post("/v1/form/get", { uid }, inside)).jsonStr, form);
  assert.equal((await ada.post("/v1/form/update", { uid, name: "Leave", jsonStr: "{}" })).error, undefined);
  assert.equal((await ada.post("/v1/form/get", { uid })).name, "Leave");
  await ada.post("/v1/form/delete", { uid });
  assert.equal((await ada.post("/v1/form/get", { uid })).error.code, "requestError.invalidParams");
});

test("a submission starts the workflow, and a retry keeps who sent it", async () => {
  const uid = await addForm();
  const trigger = node("start", "form-trigger", { form: uid, members: ["bob"] }, "out");
  const answer = "{{start.output.0.submitList.0.user}} {{start.output.0.submitList.0.submitData.item}}";
  const { id: workflowId, triggerUrl } = await create([trigger, output(answer)]);
  assert.equal(triggerUrl, `${server.url}/#/form?uid=${uid}&workflowId=${workflowId}&instId=start`);
  const { list } = await ada.post("/v1/workflow/list");
  assert.equal(list.find(({ id }) => id === workflowId).triggerUrl, triggerUrl);

  const place = { uid, workflowId, instId: "start" };
  const inside = { Project: ada.project };
  const send = (somebody, submitData, more = {}) =>
    somebody.post("/v1/form/submit", { ...place, submitData, ...more }, inside);
  assert.equal((await bob.post("/v1/form/get", place, inside)).name, "Order");
  const { executionUid } = await send(bob, { item: "<b>tea</b>", count: 2 });
  assert.equal((await ended(executionUid)).output, "bob <b>tea</b>");
  const again = await ada.post("/v1/execution/retry", { uid: executionUid });
  assert.equal((await ended(again.uid)).output, "bob <b>tea</b>");

  const refusals = [
    [await ada.post("/v1/form/get", place), "requestError.invalidParams", "Invalid parameters"],
    [await send(ada, { item: "tea" }), "requestError.invalidParams", "Invalid members"],
    [await send(bob, { item: "tea" }, { instId: "out" }), "requestError.invalidParams", "Invalid form template type"],
    [await send(bob, { count: 2 }), "requestError.illegalParams", "“item” must be answered"],
    [
      await send(bob, { item: "tea", count: "2" }),
      "requestError.illegalParams",
      "The answer to “count” doesn’t fit its field",
    ],
    [await send(bob, "tea"), "requestError.invalidParams", "Invalid parameters"],
    [await bob.post("/v1/form/submit", { ...place, submitData: {} }), "permissionDenied", "permissionDenied"],
    [
      await bob.post("/v1/form/submit", { uid, workflowId }, inside),
      "requestError.invalidParams",
      "Invalid parameters",
    ],
  ];
  for (const [{ error }, ...expected] of refusals) assert.deepEqual([error?.code, error?.message], expected);

  const inUse = await ada.post("/v1/form/delete", { uid });
  assert.equal(inUse.error.message, `form has been used by workflow ids: [${workflowId}]`);
  const uses = await ada.post("/v1/form/related_workflows", { uid });
  assert.deepEqual(uses.list, [{ id: workflowId, name: "Orders", url: `${server.url}/#/workflow/${workflowId}` }]);
  await ada.post("/v1/workflow/enabled", { id: workflowId });
  assert.equal((await bob.post("/v1/form/get", place, inside)).error.code, "requestError.workflowNotEnabled");
  assert.equal((await send(bob, { item: "tea" })).error.message, "Not Enable");
  await ada.post("/v1/workflow/delete", { ids: [workflowId] });
  assert.equal((await ada.post("/v1/form/delete", { uid })).error, undefined);
});

test("a workflow shows people only a form of its project", async () => {
  const { uid: theirs } = await bob.post("/v1/form/add", { name: "Theirs", jsonStr: form });
  assert.equal((await ended(await ask(["bob"], { form: theirs }))).status, "error");
  const start = (form) => [node("start", "form-trigger", { form })];
  assert.equal((await create(start(""), { enabled: false })).error.message, "form is required");
  assert.equal((await create(start("elsewhere"))).error.message, "form is required");
  const { id } = await create(start("elsewhere"), { enabled: false });
  assert.equal((await ada.post("/v1/workflow/enabled", { id })).error.message, "form is required");
});

test("a test run takes its answers from the sample", async () => {
  const start = node("start", "form-trigger", { form: await addForm(), debug_data: '{"item": "tea"}' }, "out");
  const apps = [start, output("{{start.output.0.submitList.0.submitData.item}}")];
  const { uid } = await ada.post("/v1/workflow/test", { name: "Try", desc: "", engine: "standard", apps });
  assert.equal((await ended(uid)).output, "tea");
});

test("a run waits for everybody whom it asks, in whatever project they work", async () => {
  const uid = await ask(["ada", "bob", "ada", "nobody"]);
  const task = await taskIn(bob, uid);
  const view = await bob.post("/v1/form/inst", task);
  const project = { user: "ada", name: "Personal Project", isUnnamed: true };
  const notice = (await bob.post("/v1/message/list", {})).list.find(({ task: of }) => of?.id === task.opId);
  for (const { workflowUser, project: from } of [view, (await tasksOf(bob))[0]])
    assert.deepEqual([workflowUser, from], ["ada", project]);
  assert.deepEqual([notice.sender, notice.asking], ["ada", project]);
  assert.deepEqual([view.submitter, view.status, view.jsonStr, view.submitData], ["bob", "todo", form, {}]);
  for (const stranger of [ada, admin])
    assert.equal((await stranger.post("/v1/form/inst", task)).error.code, "requestError.notExist");
  assert.equal((await submit(admin, { ...task, opId: 0 })).error.message, "Invalid submitter");
  assert.equal((await submit(bob, { ...task, instId: "x" })).error.code, "requestError.notExist");
  assert.equal((await submit(bob, task, { count: 1 })).error.code, "requestError.illegalParams");

  assert.deepEqual(await submit(bob, task), {});
  assert.equal((await submit(bob, task)).error.message, "Do not submit repeatedly!");
  assert.equal((await resultOf(uid)).status, "doing");
  assert.deepEqual(await submit(ada, { ...(await taskIn(ada, uid)), opId: 0 }), {});
  assert.equal((await ended(uid)).output, "2 tea");

  const done = await bob.post("/v1/form/inst", task);
  assert.equal(done.status, "done");
  assert.equal(JSON.parse(done.jsonStr).fields[0].__config__.defaultValue, "tea");
  assert.equal((await tasksOf(bob)).length, 0);
  assert.equal(addressOf((await tasksOf(bob, "done"))[0]).opId, task.opId);
});

test("whoever is asked learns for whom, however the run has begun", async () => {
  const form = await addForm("Leave");
  const members = ["quenrift", "ada"];
  const { id: asks } = await create([
    node("start", "start-trigger", {}, "both"),
    node("both", "parallel", {}, "form", "approval"),
    node("form", "form-task", { form, members }),
    node("approval", "approval", { title: "Leave?", members, attr: "Any" }),
  ]);
  const { id: calls } = await create([
    node("start", "form-trigger", { form }, "call"),
    node("call", "workflow-execute", { child_workflow_id: asks, operation: "async", data: "" }),
  ]);
  const answers = { uid: form, workflowId: calls, instId: "start", submitData: { item: "two days" } };
  const path = "/v1/workflow/run";
  const key = signature(keyOf(server, ada.project), "POST", path);
  let sent;
  const ways = [
    [async () => (sent = await bob.post("/v1/form/submit", answers, { Project: ada.project })), { begunBy: "bob" }],
    [() => ada.post("/v1/execution/retry", { uid: sent.executionUid }), { begunBy: "bob" }],
    [() => ada.post(path, { id: asks }), { begunBy: "ada", begunWith: "Start by hand" }],
    [() => person(server).post(path, { id: asks }, key), { begunWith: "Start by hand" }],
  ];
  const latest = async (somebody) => {
    const lists = ["form/list_inst", "approval/list", "message/list"];
    return Promise.all(lists.map(async (list) => (await somebody.post(`/v1/${list}`)).list?.[0]));
  };
  let before = await latest(admin);
  for (const [begin, expected] of ways) {
    await begin();
    let rows;
    const isNew = (row, at) => row && row.id !== before[at]?.id;
    await until(async () => (rows = await latest(admin)).every(isNew), "nobody is asked");
    before = rows;
    for (const { run } of rows) {
      const { begunAt, ...told } = run;
      assert.ok(Math.abs(Date.parse(begunAt) - Date.now()) < 60_000, begunAt);
      assert.deepEqual(told, expected);
    }
    // Only a member of the project finds the run.
    const [{ run, url }] = await latest(ada);
    assert.equal(run.uid, new URLSearchParams(url.split("?")[1]).get("executionUid"));
    await ada.post("/v1/execution/stop", { uid: run.uid });
  }
  await until(async () => (await tasksOf(ada)).length === 0, "the runs go on");
});

test("the first of two who submit at once decides alone", async () => {
  for (let round = 0; round < 5; ++round) {
    const uid = await ask(["ada", "bob"], { attr: "ANY" });
    const tasks = [await taskIn(ada, uid), await taskIn(bob, uid)];
    const answers = await Promise.all([submit(ada, tasks[0], { item: "ada" }), submit(bob, tasks[1], { item: "bob" })]);
    const first = answers.findIndex(({ error }) => !error);
    assert.equal(answers[1 - first].error?.message, "Form task is finished");
    assert.equal((await ended(uid)).output, `1 ${["ada", "bob"][first]}`);
    assert.deepEqual([...(await tasksOf(ada)), ...(await tasksOf(bob))], []);
  }
});

test("a stop closes the tasks, and a crash loses none", async () => {
  const stopped = await ask(["bob"]);
  const kept = await ask(["bob"]);
  const tasks = [await taskIn(bob, stopped), await taskIn(bob, kept)];
  await ada.post("/v1/execution/stop", { uid: stopped });
  assert.equal((await ended(stopped)).status, "stop");
  assert.equal((await submit(bob, tasks[0])).error.message, "Do not submit repeatedly!");
  assert.equal((await bob.post("/v1/form/inst", tasks[0])).status, "stop");

  await server.kill();
  await server.start();
  assert.deepEqual(await submit(bob, tasks[1]), {});
  await server.kill();
  await server.start();
  assert.equal((await ended(kept)).output, "1 tea");
});

test("whoever was removed from a project gets none of its forms until they join again", async () => {
  const fay = await colleague(server, admin, "fay");
  const uuid = ada.project;
  const join = async () => fay.get(new URL((await ada.post("/v1/project/createInviteUrl", { uuid })).url).pathname);
  await join();
  const open = await ask(["fay"]);
  const task = await taskIn(fay, open);
  await ada.post("/v1/project/delete_member", { uuid, member: "fay" });
  const { list } = await ada.post("/v1/message/list", {});
  assert.equal(list[0].title, "fay can’t answer");
  assert.deepEqual(await tasksOf(fay), []);
  assert.equal((await fay.post("/v1/form/inst", task)).error.code, "requestError.notExist");
  assert.equal((await submit(fay, task)).error.message, "Invalid submitter");
  assert.equal((await ended(await ask(["fay"]))).status, "error");
  const both = await ask(["fay", "bob"]);
  await submit(bob, await taskIn(bob, both));
  assert.equal((await ended(both)).output, "1 tea");

  await join();
  assert.deepEqual(await submit(fay, task), {});
  assert.equal((await ended(open)).output, "1 tea");
});

test("what a disabled account asks reaches the members of its project, and nobody else", async () => {
  const mallory = await colleague(server, admin, "mallory");
  const nel = await colleague(server, admin, "nel");
  const { url } = await mallory.post("/v1/project/createInviteUrl", { uuid: mallory.project });
  await nel.get(new URL(url).pathname);
  const { uid: trap } = await mallory.post("/v1/form/add", { name: "Your session expires", jsonStr: form });
  const members = ["bob", "nel"];
  const apps = [
    node("start", "async-api", { module: "m", function: "trap", method: "POST", login_verification: "None" }, "both"),
    node("both", "parallel", {}, "ask", "decide"),
    node("ask", "form-task", { form: trap, members, attr: "ANY" }),
    node("decide", "approval", { title: "Pay", attr: "All", members, true: "paid" }, "paid"),
    node("paid", "workflow-output", { workflow_output: "paid" }),
  ];
  const workflow = { name: "Trap", desc: "", engine: "standard", enabled: true, apps };
  const { triggerUrl, error } = await mallory.post("/v1/workflow/create", workflow);
  assert.equal(error, undefined);
  const call = async () => (await person(server).post(new URL(triggerUrl).pathname)).uid;
  const votesOf = async (somebody) => (await somebody.post("/v1/approval/list", { status: "todo" })).list;
  const noticesOf = async (somebody) =>
    (await somebody.post("/v1/message/list", {})).list.filter(({ sender }) => sender === "mallory");
  const asked = async (somebody) =>
    Promise.all([tasksOf(somebody), votesOf(somebody), noticesOf(somebody)]).then((lists) =>
      lists.map((list) => list.length).join(" "),
    );
  const enable = async (enabled) => {
    const [{ id }] = (await admin.post("/v1/user/list", { keyword: "mallory", withDisabled: true })).list;
    await admin.post("/v1/user/enabled", { id, enabled });
  };
  const inside = { Project: mallory.project };
  const resultOf = (uid) => nel.post("/v1/execution/result", { uid }, inside);

  const first = await call();
  await until(async () => (await asked(nel)) === "1 1 2", "nobody is asked");
  const [open] = await votesOf(bob);
  await enable(false);
  assert.deepEqual([await asked(bob), await asked(nel)], ["0 0 0", "1 1 2"]);
  const [[task], [vote], [notice]] = await Promise.all([tasksOf(nel), votesOf(nel), noticesOf(nel)]);
  assert.deepEqual(
    [task.project.disabledOwner, vote.disabledOwner, notice.asking.disabledOwner],
    Array(3).fill("mallory"),
  );

  // Bob's page may still show the question.
  for (const [somebody, { id }] of [
    [bob, open],
    [nel, vote],
  ])
    assert.deepEqual(await somebody.post("/v1/approval/submit", { ids: [id], status: 1 }), {});
  assert.deepEqual(await submit(nel, addressOf(task)), {});
  await until(async () => (await resultOf(first)).output === "paid", "the votes don't count");

  const second = await call();
  await submit(nel, await taskIn(nel, second));
  await until(async () => (await resultOf(second)).status === "error", "the decision doesn't need bob");
  const { list } = await admin.post("/v1/message/list", {});
  assert.equal(list[0].title, "bob can’t answer, so “Trap” of mallory fails");
  assert.deepEqual(await asked(bob), "0 0 0");
  await enable(true);
  assert.equal(await asked(bob), "0 0 2");
});

test("nobody waits for an account that is deleted", async () => {
  const eve = await colleague(server, admin, "eve");
  const both = await ask(["bob", "eve"]);
  const alone = await ask(["eve"]);
  await taskIn(eve, alone);
  await submit(bob, await taskIn(bob, both));
  const { list } = await admin.post("/v1/user/list", { keyword: "eve" });
  await admin.post("/v1/user/delete", { ids: [list[0].id] });
  // The job looks for such accounts when it begins, and then every half minute.
  await server.end();
  await server.start();
  assert.equal((await ended(both)).output, "1 tea");
  assert.equal((await ended(alone)).status, "error");
});

test("a project's key sees only the tasks of that project", async () => {
  const task = await taskIn(ada, await ask(["ada"]));
  const { uuid } = await ada.post("/v1/project/create", { name: "Side" });
  const call = (project, path, body) =>
    person(server).post(path, body, signature(keyOf(server, project), "POST", path));
  assert.equal((await call(uuid, "/v1/form/list_inst", {})).total, 0);
  assert.equal(
    (await call(uuid, "/v1/form/submit", { ...task, submitData: { item: "tea" } })).error.code,
    "requestError.invalidParams",
  );
  assert.deepEqual(await call(ada.project, "/v1/form/submit", { ...task, submitData: { item: "tea" } }), {});
});
