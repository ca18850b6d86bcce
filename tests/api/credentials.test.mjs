import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { startDatabase } from "../support/databases.mjs";
import { startServer } from "../support/server.mjs";
import { startSqlServer } from "../support/sql_server.mjs";
import { administrator, colleague } from "./people.mjs";
import { tryNode } from "./trials.mjs";

let server;
let owner;
before(async () => {
  server = await startServer();
  owner = await administrator(server);
});
after(() => server?.stop());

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
  assert.equal(await failure("create", "{"), "requestError.invalidParams: Invalid parameters: incomplete JSON");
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

// All that a MySQL database holds, as text.
function dump({ host, port, user, password, database }) {
  const ask = (sql) =>
    execFileSync("mariadb", ["--no-defaults", "-N", `-h${host}`, `-P${port}`, `-u${user}`, "-e", sql, database], {
      env: { ...process.env, MYSQL_PWD: password },
      encoding: "utf8",
    });
  return ask(ask("show tables").replace(/.+/g, "select * from `$&`;"));
}

// On MySQL the server also writes every answer into its log.
for (const home of ["sqlite3", "mysql"])
  test(`a secret is found in no table, file, log, run or answer (${home})`, async (t) => {
    const [postgres, mariadb] = await Promise.all([startDatabase("postgres"), startDatabase("mariadb")]);
    const secret = postgres.account.password;
    const sqlServer = await startSqlServer(postgres.account);
    const { host, port, user, password, database } = mariadb.account;
    const env = { MysqlHost: host, MysqlPort: port, MysqlUser: user, MysqlPassword: password, MysqlDb: database };
    const server = await startServer({ env: { ...env, DbDriver: home, EnableDebugLog: "true" } });
    t.after(async () => {
      await server.stop();
      await Promise.all([postgres.stop(), mariadb.stop(), sqlServer.stop()]);
    });

    const owner = await administrator(server);
    const answers = [];
    const watched = {
      async post(path, body) {
        answers.push(await owner.post(path, body));
        return answers.at(-1);
      },
    };
    const create = (template, parameters) => ask("create", { name: template, template, parameters }, watched);
    const ids = [];
    const failures = [];
    for (const [type, account] of [
      ["postgres", postgres.account],
      ["mssql", sqlServer.account],
      ...["postgres", "mssql", "mysql"].map((type) => [type, { ...postgres.account, port: 1 }]),
      ["postgres", { ...postgres.account, user: "stranger" }],
      ["mssql", { ...sqlServer.account, user: "stranger" }],
      ["mysql", { ...mariadb.account, password: secret }],
    ]) {
      ids.push(await create("database-config", account));
      const settings = { cred: ids.at(-1), db_type: type, sql: "select 1 as one /* top 1 */ limit 1" };
      failures.push((await tryNode(watched, "database", settings)).error !== "");
    }
    assert.deepEqual(failures, [false, false, true, true, true, true, true, true]);

    // Kinds that are told apart by their secret, and the refusal of a second one.
    for (const [template, parameters] of [
      ["telegram", { access_token: secret }],
      ["wechat-work-bot", { webhook_url: `https://example.com/send?key=${secret}` }],
      ["mysql-config", postgres.account],
    ]) {
      ids.push(await create(template, parameters));
      assert.match((await create(template, parameters)).error.message, /^duplicated/);
    }
    const form = { id: ids[0], name: "Best", template: "database-config" };
    for (const parameters of [postgres.account, { ...postgres.account, host: "" }, JSON.stringify(postgres.account)])
      await ask("modify", { ...form, parameters }, watched);
    await ask("create", `{"parameters": {"password": "${secret}"`, watched);
    await ask("list", {}, watched);
    for (const id of ids) assert.ok(JSON.stringify(await ask("get", { id }, owner)).includes(secret));

    assert.ok(!JSON.stringify(answers).includes(secret));
    await server.end();
    assert.ok(!server.output.includes(secret));
    assert.deepEqual(filesWith(server.folder, secret), []);
    const tables = dump(mariadb.account);
    assert.ok(!tables.includes(secret));
    // The search has looked where the runs and the answers are.
    if (home === "sqlite3") assert.ok(filesWith(server.folder, "select 1 as one").some((file) => file.endsWith(".db")));
    else assert.ok(tables.includes("select 1 as one") && /credential\/get, status:ok/.test(server.output));
  });
