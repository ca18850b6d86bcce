// What can't work is refused at once, in words that say why.
import assert from "node:assert/strict";
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, person, query } from "./people.mjs";
import { startNode, until } from "./trials.mjs";

let server;
let admin;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
});
after(() => server?.stop());

const create = (engine, template, parameters, name = "Orders") => {
  const apps = [{ instId: "start", name: "Start", template, positions: [0, 0], parameters, connections: [] }];
  return admin.post("/v1/workflow/create", { name, desc: "", engine, enabled: true, apps });
};

for (const [engine, settings, message] of [
  ["turbo", {}, /invalid engine "turbo"/],
  ["Fast", {}, /invalid engine "Fast"/],
  ["fast", { method: "PUT" }, /GET or POST/],
  ["fast", { module: " " }, /without a slash/],
  ["fast", { module: "a/b" }, /without a slash/],
  ["fast", { function: ".." }, /without a slash/],
  ["fast", { login_verification: "token", header_token: "t" }, /None, Token or Password/],
  ["fast", { header_token: "t" }, /None, Token or Password/],
])
  test(`is not saved: ${engine} ${JSON.stringify(settings)}`, async () => {
    const parameters = { module: "m", function: crypto.randomUUID(), method: "POST", ...settings };
    assert.match((await create(engine, "sync-api", parameters)).error?.message ?? "saved", message);
  });

test("a schedule doesn't retry a stored workflow with an unknown engine", async () => {
  const due = new Date(Date.now() + 3000);
  const { id } = await create("standard", "crontab", { expr: `${due.getSeconds()} * * * * *` });
  query(server, `update workflow set engine='turbo' where id=${id}`);
  const logs = join(server.folder, "logs");
  const failures = () =>
    readdirSync(logs)
      .map((name) => readFileSync(join(logs, name), "utf8"))
      .join("")
      .split(`workflow ${id} can't start`).length - 1;
  await until(failures, "it never falls due");
  await pause(11_500);
  assert.equal(failures(), 1);
  assert.deepEqual(await admin.post("/v1/workflow/enabled", { id }), {});
});

test("a refusal names the text that pages show in place of its message", async () => {
  const smtp = { host: "127.0.0.1", port: 25, password: "p", from: "nobody" };
  const cases = [
    [person(server).post("/v1/user/login", { name: "nobody", password: "wrong" }), "error.sign_in"],
    // Through a handler that gives all failures one code.
    [
      admin.post("/v1/credential/create", { name: "Post", template: "smtp", parameters: smtp }),
      "credentials.no_mail",
      { value: "nobody" },
    ],
    [create("fast", "crontab", { expr: "30-10 * * * *" }), "error.schedule"],
    [
      person(server).post("/v1/user/login", { name: "é".repeat(501) }),
      "error.too_many_bytes",
      { field: "name", max: "1000" },
    ],
    [create("fast", "manual", {}, "a".repeat(1001)), "error.too_many_bytes", { field: "name", max: "1000" }],
    [
      admin.post("/v1/role/list", { keyword: "a".repeat(1001) }),
      "error.too_many_bytes",
      { field: "keyword", max: "1000" },
    ],
    [admin.post("/v1/file/list", { dir: "é/".repeat(1400) }), "error.too_many_bytes", { field: "path", max: "4096" }],
    // As the last part of a stream.
    [admin.post("/v1/user/test_web_search_setting", { provider: "yuanbao" }), "web_search.no_key"],
  ];
  for (const [answer, key, values = {}] of cases) assert.deepEqual((await answer).error?.text, { key, values });
  assert.ok(!("text" in (await admin.post("/v1/approval/submit", { ids: [] })).error));
});

test("small mistakes have their own answers", async () => {
  assert.equal((await admin.get("/v1/snippet/get/abc")).error.code, "requestError.invalidParams");

  const uid = await startNode(admin, "do-nothing", {});
  assert.match((await admin.post("/v1/execution/retry", { uid })).error.message, /never saved/);

  const withoutProject = Object.assign(person(server), { cookie: admin.cookie });
  const { error } = await withoutProject.post("/v1/workflow/variable_list", { workflowId: 4711 });
  assert.equal(error?.code, "permissionDenied");
});

test("only so many snippets are tried at once, and each ends when its caller has gone", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "trials-"));
  chmodSync(folder, 0o777);
  t.after(() => rmSync(folder, { recursive: true }));
  const answers = [];
  const calls = Array.from({ length: 16 }, () =>
    request(`http://127.0.0.1:${new URL(server.url).port}/v1/snippet/debug`, {
      method: "POST",
      headers: { Cookie: admin.cookie, Project: "0" },
    })
      .on("response", (answer) => answer.on("data", (text) => answers.push(`${text}`)).on("error", () => {}))
      .on("error", (error) => answers.push(error.message))
      .end(JSON.stringify({ language: "shell", code: `touch ${folder}/$$; sleep 50` })),
  );
  t.after(() => calls.forEach((call) => call.destroy()));
  await until(() => {
    assert.deepEqual(answers, [], "one has ended already");
    return readdirSync(folder).length === calls.length;
  }, "they don't begin");
  const another = () => admin.post("/v1/snippet/debug", { language: "shell", code: "echo hello" });
  assert.equal((await another()).error?.code, "requestError.tooManyRequest");

  for (const call of calls) call.destroy();
  await until(() => !readdirSync(folder).some((pid) => existsSync(`/proc/${pid}`)), "they go on");
  await until(async () => /hello/.test((await another()).output), "no room again");
});
