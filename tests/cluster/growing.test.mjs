// An office that began with one server on SQLite goes by the guides to MySQL, into a cluster, and back to one server.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { addKey, say } from "../agents/chats.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { mysqlSettings, startDatabase, startRedis } from "../support/databases.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startOneServer } from "../support/server.mjs";

const guide = readFileSync(new URL("../../docs/operating.md", import.meta.url), "utf8");
const [, carry] = guide.split("\n### From SQLite to MySQL\n")[1].match(/```sh\n(.*?)```/s);

const post = async (somebody, path, body) => {
  const answer = await somebody.post(`/v1/${path}`, body);
  assert.equal(answer.error, undefined, `${path}: ${answer.error?.message}`);
  return answer;
};

test("all that an office has goes along to MySQL, into a cluster and back", async (t) => {
  const parent = mkdtempSync(join(tmpdir(), "quenrift-growing-"));
  const [models, database, redis] = await Promise.all([startModels(), startDatabase("mariadb"), startRedis()]);
  let server;
  t.after(async () => {
    await server?.stop();
    models.stop();
    await Promise.all([database.stop(), redis.stop()]);
    rmSync(parent, { recursive: true });
  });

  const { host, port, user, password } = database.account;
  const account = Object.entries({ host, port, user, password }).map((pair) => pair.join(" = "));
  writeFileSync(join(parent, ".my.cnf"), ["[client]", ...account].join("\n"));
  const run = (program, args) =>
    execFileSync(program, args, {
      env: { ...process.env, HOME: parent },
      encoding: "utf8",
      maxBuffer: 1e9,
      stdio: "pipe",
    });
  const inMysql = (sql) => run("mariadb", ["--default-character-set=utf8mb4", "-Nr", "quenrift", "-e", sql]);
  const inSqlite = (sql) => run("sqlite3", [join(server.folder, "quenrift.db"), sql]);
  const lines = (text) => text.split("\n").filter(Boolean);
  const move = () => run("bash", ["-c", `systemctl() { :; }\n${carry.replaceAll("/srv/quenrift", server.folder)}`]);
  const restart = async (settings) => {
    await server.end();
    const names = settings.split("\n").map((line) => line.split(" ")[0]);
    const file = join(server.folder, "conf/app.conf");
    const kept = readFileSync(file, "utf8")
      .split("\n")
      .filter((line) => !names.includes(line.split(" ")[0]));
    writeFileSync(file, [...kept, settings, ""].join("\n"));
    await server.start();
  };

  server = await startOneServer({ parent, settings: models.settings });
  const admin = await administrator(server);
  const ann = await colleague(server, admin, "ann");
  await addKey(ann, models);
  models.answer = ({ messages }) => ({ text: `I know ${messages.filter(({ role }) => role === "user").length}` });
  const { session } = await say(ann, "Grüße 🙂\r\n'\\n'");
  const { uid: table } = await post(ann, "data_table/create", {
    name: "Customers",
    columns: [{ name: "name", type: "string", unique: true }],
  });
  const rows = async (uid) => (await post(ann, "data_table/rows", { uid, limit: 9 })).rows.map(({ name }) => name);
  await post(ann, "data_table/add_row", { uid: table, data: { name: "Ada" } });
  const votes = { attr: "All", true: "yes", false: "no", timeout_branch: "no", timeout: 0 };
  const document = {
    name: "Chairs",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("start", "async-api", { module: "m", function: "chairs", method: "POST" }, "ask"),
      node("ask", "approval", { title: "{{start.output.0.for}}", content: "5", members: ["ann"], ...votes }),
      node("yes", "workflow-output", { workflow_output: "{{start.output.0.for}}" }),
      node("no", "do-nothing"),
    ],
  };
  const { id: workflow } = await post(ann, "workflow/create", document);
  const ask = async (name) => {
    const { uid } = await post(ann, "workflow/run", { id: workflow, data: JSON.stringify({ for: name }) });
    const find = async () => (await post(ann, "approval/list", { status: "", limit: 9, offset: 0 })).list ?? [];
    let vote;
    await until(async () => (vote = (await find()).find((one) => one.name === name)), "nobody is asked");
    return { name, uid, vote: vote.id };
  };
  const approve = async ({ name, uid, vote }) => {
    await post(ann, "approval/submit", { ids: [vote], status: 1, comment: "" });
    let result;
    await until(async () => (result = await post(ann, "execution/result", { uid })).status === "done", "it never ends");
    assert.equal(result.output, name);
  };
  await approve(await ask("请假コーヒー 3天"));
  const open = await ask("Bob");
  const script = { language: "python3", code: "import time; time.sleep(999)", process_count: 1, type: "cmd" };
  await post(ann, "workflow/create", { ...document, name: "Watch", apps: [node("keep", "daemon", script)] });
  const isScriptLeftOut = async () => {
    const [{ id, notInCluster }] = (await post(ann, "workflow/list", { keyword: "Watch", limit: 1 })).list;
    assert.equal((await ann.get(`/v1/workflow/start_problem/${id}`)).notInCluster, notInCluster);
    return notInCluster;
  };
  const { id: deleted } = await post(ann, "workflow/create", {
    ...document,
    name: "Gone",
    apps: [node("start", "start-trigger")],
  });
  await post(ann, "workflow/delete", { ids: [deleted] });

  // Every table has a row, with characters that have a meaning in SQL.
  await server.end();
  const described = `select m.name, group_concat(p.name)
    from sqlite_master m left join pragma_table_info(m.name) p on p.type='TEXT' and p."notnull"
    where m.type='table' and m.name not like 'sqlite!_%' escape '!' group by m.name`;
  const textsOf = new Map(lines(inSqlite(described)).map((line) => line.split("|")));
  const tables = [...textsOf.keys()];
  const counts = tables.map((name) => `select '${name}' where not exists (select 1 from \`${name}\`)`);
  const empty = lines(inSqlite(counts.join(" union all ")));
  const filled = empty.flatMap((name) => {
    const texts = textsOf.get(name).split(",").filter(Boolean);
    const values = texts.map((column) => `\`${column}\`='é''\\'||char(13,10)`);
    return [`insert into \`${name}\` default values;`, ...(texts.length ? [`update \`${name}\` set ${values};`] : [])];
  });
  inSqlite(filled.join("\n"));
  // What an earlier version has had, and this one hasn't.
  inSqlite("create table old (id integer primary key autoincrement); insert into old values (1)");
  inSqlite("alter table user add column old text");

  run("mariadb", ["-e", "create database quenrift character set utf8mb4"]);
  await restart(mysqlSettings({ ...database.account, database: "quenrift" }));
  await server.end();
  inSqlite("update workflow set name=printf('%.500c', 'x') where name='Chairs'");
  assert.throws(move, /Data too long for column 'name'/);
  inSqlite("update workflow set name='Chairs' where id=" + workflow);
  assert.equal(inMysql("select count(*) from user").trim(), "1", "a failure has changed something");
  move();
  const columns = `select table_name, group_concat('\`', column_name, '\`') from information_schema.columns
    where table_schema=database() and table_name in (${tables.map((name) => `'${name}'`)}) group by table_name`;
  const all = lines(inMysql(columns)).map((line) => {
    const [name, list] = line.split("\t");
    return `select json_array('${name}', ${list}) from \`${name}\` order by id;`;
  });
  assert.equal(all.length, tables.length);
  const [there, here] = [inMysql, inSqlite].map((read) => lines(read(all.join("\n"))).map((row) => JSON.parse(row)));
  const together = (row) => JSON.parse(JSON.stringify(row).replace(/ ([请假コーヒ天]) /g, "$1"));
  assert.deepEqual(there, here.map(together));
  assert.throws(move, /in use/);
  inMysql(empty.map((name) => `delete from \`${name}\`;`).join("\n"));

  await server.start();
  await ann.signIn("ann");
  assert.equal((await post(ann, "execution/list", { keyword: "请假コーヒー 3天" })).total, 1);
  assert.ok(
    (await post(ann, "workflow/create", { ...document, name: "New", apps: [node("start", "start-trigger")] })).id >
      deleted,
  );
  await approve(open);
  assert.equal((await say(ann, "And now?", { sessionId: session })).text, "I know 2");
  assert.deepEqual(await rows(table), ["Ada"]);

  const { host: RedisIp, port: RedisPort, password: RedisPassword } = redis.account;
  const cluster = Object.entries({ Mode: "cluster", RedisIp, RedisPort, RedisPassword });
  const waiting = await ask("Cid");
  await restart(cluster.map((pair) => pair.join(" = ")).join("\n"));
  await ann.signIn("ann");
  assert.equal(await isScriptLeftOut(), true);
  await post(ann, "data_table/add_row", { uid: table, data: { name: "Bea" } });
  const { uid: later } = await post(ann, "data_table/create", {
    name: "Later",
    columns: [{ name: "name", type: "string" }],
  });
  await post(ann, "data_table/add_row", { uid: later, data: { name: "Cleo" } });
  await approve(waiting);

  const last = await ask("Dan");
  await restart("Mode = standalone");
  await ann.signIn("ann");
  assert.equal(await isScriptLeftOut(), false);
  assert.deepEqual(await rows(table), ["Bea", "Ada"]);
  assert.deepEqual(await rows(later), ["Cleo"]);
  await approve(last);
});
