import assert from "node:assert/strict";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startDatabase } from "../support/databases.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "./people.mjs";

let server;
let owner;
let database;
before(async () => {
  server = await startServer({ env: { EnableDebugLog: "true" } });
  owner = await administrator(server);
});
after(() => Promise.all([server?.stop(), database?.stop()]));

const ask = (path, body, who = owner) => who.post(`/v1/credential/${path}`, body);
const smtp = { host: "mail", port: 25, password: "word" };

test("credentials are kept, changed and deleted", async () => {
  const id = await ask("create", { name: "Mail", desc: "ours", template: "smtp", default: true, parameters: smtp });
  const other = await ask("create", { name: "Other", template: "smtp", default: true, parameters: smtp });
  const { total, list, user } = await ask("list", { templates: ["smtp"] });
  assert.deepEqual(
    [total, user, list.map((entry) => [entry.id, entry.default])],
    [
      2,
      "quenrift",
      [
        [other, true],
        [id, false],
      ],
    ],
  );
  assert.deepEqual(Object.keys(list[0]).sort(), [
    "createAt",
    "default",
    "desc",
    "id",
    "name",
    "others",
    "template",
    "templateName",
    "updateAt",
  ]);
  assert.equal(list[0].templateName, "SMTP Config");

  const changed = { ...smtp, host: "post" };
  assert.deepEqual(await ask("modify", { id, name: "Post", template: "smtp", parameters: changed }), {});
  const { name, parameters, createAt } = await ask("get", { id });
  assert.deepEqual([name, parameters], ["Post", changed]);
  assert.match(createAt, /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);
  assert.deepEqual(await ask("modify_default", { id }), {});
  assert.equal((await ask("get", { id: other })).default, false);

  const failure = async (path, body) => Object.values((await ask(path, body)).error).join(": ");
  assert.equal(
    await failure("create", { name: "x", template: "smtp", parameters: {} }),
    "internalError: Host/Password should be set",
  );
  assert.equal(await failure("create", { name: "x", template: "smtp" }), "internalError: invalid input");
  assert.equal(await failure("create", "{"), "requestError.invalidParams: Invalid parameters");
  const missing = "requestError.notExist: requestError.notExist";
  assert.equal(await failure("get", { id: 4711 }), missing);
  assert.equal(await failure("modify", { id: 4711, template: "smtp", parameters: smtp }), missing);
  assert.equal(await failure("modify_default", { id: 4711 }), missing);
  assert.equal(await failure("delete", { ids: [other, 4711, id] }), missing);
  assert.deepEqual(await ask("delete", { ids: [id] }), { successNum: 1, failedNum: 0 });
  assert.equal((await ask("list", {})).total, 0);
  assert.deepEqual(await ask("embedding_list", {}), { total: 0, list: [], user: "quenrift" });
});

test("who may only read a project sees that there are credentials, not what they hold", async () => {
  const id = await ask("create", { name: "Bot", template: "telegram", parameters: { access_token: "token-1" } });
  assert.equal((await ask("list", {})).list[0].others, "");
  const reader = await colleague(server, owner, "rita");
  const project = (await owner.post("/v1/user/info")).defaultProjectUuid;
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: project });
  await reader.get(new URL(url).pathname);
  assert.equal((await ask("get", { id }, reader)).error.code, "requestError.notExist");
  reader.headers = { Project: project };
  assert.equal((await ask("list", {}, reader)).total, 1);
  const form = { id, name: "Mine", template: "smtp", parameters: smtp };
  for (const [path, body] of Object.entries({
    create: form,
    modify: form,
    get: { id },
    modify_default: { id },
    delete: { ids: [id] },
  }))
    assert.equal((await ask(path, body, reader)).error.code, "permissionDenied", path);
  await ask("delete", { ids: [id] });
});

// The names of the files below a folder that hold a text.
function filesWith(folder, word) {
  return readdirSync(folder).flatMap((name) => {
    const path = join(folder, name);
    if (statSync(path).isDirectory()) return filesWith(path, word);
    return readFileSync(path).includes(word) ? [path] : [];
  });
}

test("a secret is found in no file, log, run or answer", async () => {
  database = await startDatabase("postgres");
  const secret = database.account.password;
  const answers = [];
  const post = async (path, body) => {
    const { body: text } = await owner.send("POST", path, body);
    answers.push(text);
    return JSON.parse(text).response;
  };
  const parameters = { ...database.account, "connect-timeout": 1 };
  const good = await post("/v1/credential/create", { name: "Good", template: "database-config", parameters });
  const unreachable = { ...parameters, port: 1 };
  const bad = await post("/v1/credential/create", {
    name: "Bad",
    template: "database-config",
    parameters: unreachable,
  });
  const broken = { ...parameters, host: "" };
  await post("/v1/credential/create", { name: "No", template: "database-config", parameters: broken });
  await post("/v1/credential/modify", { id: bad, name: "No", template: "database-config", parameters: broken });
  await post("/v1/credential/modify", { id: good, name: "Best", template: "database-config", parameters });
  await post("/v1/credential/list", {});

  const statuses = [];
  for (const settings of [
    { cred: good, db_type: "postgres" },
    { cred: bad, db_type: "postgres" },
    { cred: good, db_type: "mysql" },
    { cred: good, db_type: "mssql" },
    { cred: -1 },
  ]) {
    const node = (instId, template, settings_, ...connections) => ({
      instId,
      name: instId,
      template,
      positions: [0, 0],
      parameters: settings_,
      connections,
    });
    const apps = [
      node("start", "start-trigger", {}, "work"),
      node("work", "database", { ...settings, sql: "select 1 as one limit 1", timeout: 2 }),
    ];
    const { uid } = await post("/v1/workflow/test", { name: "Trial", desc: "", engine: "standard", apps });
    let status;
    for (let tries = 0; tries < 400 && [undefined, "todo", "doing"].includes(status); ++tries) {
      await pause(25);
      ({ status } = await post("/v1/execution/result", { uid }));
    }
    await post("/v1/execution/get", { uid });
    statuses.push(status);
  }
  assert.deepEqual(statuses, ["done", "error", "error", "error", "error"]);

  assert.equal((await ask("get", { id: good })).parameters.password, secret);
  assert.deepEqual(
    answers.filter((text) => text.includes(secret)),
    [],
  );
  assert.ok(!server.output.includes(secret));
  await server.end();
  assert.ok(filesWith(server.folder, "select 1 as one").length > 0);
  assert.deepEqual(filesWith(server.folder, secret), []);
});
