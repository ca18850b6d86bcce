// What one process of a cluster changes, counts or schedules, as the others see it.
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { after, before, describe, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import { administrator, keyOf, person, signature } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { cityDatabase } from "../support/city_database.mjs";
import { startCluster } from "../support/cluster.mjs";

// Two scheduling processes and a worker, and the administrator signed in at each.
async function start(settings) {
  const cluster = await startCluster({ roles: ["both", "both", "worker"], leaseSeconds: 5, settings });
  cluster.owners = await Promise.all(cluster.processes.map(administrator));
  return cluster;
}

// A workflow of these nodes in a row, each [kind, settings, further members].
const chain = (engine, ...nodes) => ({
  name: "Chain",
  desc: "",
  engine,
  enabled: true,
  apps: nodes.map(([template, parameters = {}, more], place) => ({
    instId: `n${place}`,
    name: template,
    template,
    positions: [0, 0],
    parameters,
    connections: place + 1 < nodes.length ? [`n${place + 1}`] : [],
    ...more,
  })),
});
const receive = (name) => ["sync-api", { method: "POST", module: "m", function: name, login_verification: "None" }];
const output = (text) => ["workflow-output", { workflow_output: text }];
const api = (name, text) => chain("fast", receive(name), output(text));

async function post(owner, path, body) {
  const answer = await owner.post(`/v1/${path}`, body);
  assert.equal(answer.error, undefined);
  return answer;
}

// `call(server)` resolves to the answer's text.
async function publish(owner, document) {
  const { id, triggerUrl } = await post(owner, "workflow/create", document);
  const call = async (server) => (await person(server).send("POST", new URL(triggerUrl).pathname, "{}")).body;
  return { id, call };
}

async function within(milliseconds, condition, what) {
  const begin = Date.now();
  await until(condition, what);
  assert.ok(Date.now() - begin < milliseconds, `${what}: it took ${Date.now() - begin} ms`);
}

const isRefusal = (text) => text.includes('"error"');

describe("while all is well", () => {
  let cluster, processes, owners;
  let sendCities;
  const cities = createServer((_, answer) => (sendCities = answer));
  before(async () => {
    await once(cities.listen(0, "127.0.0.1"), "listening");
    const settings = { GeoDatabaseUrl: `http://127.0.0.1:${cities.address().port}/` };
    ({ processes, owners } = cluster = await start(settings));
  });
  after(async () => {
    await cluster?.stop();
    cities.close();
  });

  test("all processes know how far the download of the city database is, and use it", async () => {
    const progress = async () => {
      const all = await Promise.all(owners.map((owner) => post(owner, "workflow/geo_download_progress")));
      return all.map(({ status, percent }) => `${status} ${percent}`);
    };
    const packed = gzipSync(cityDatabase([{ network: "81.0.0.0/8", country: "DE" }]));
    const download = post(owners[0], "workflow/geo_download_mmdb");
    await until(() => sendCities, "nobody asks for it");
    sendCities.writeHead(200, { "Content-Length": packed.length });
    sendCities.write(packed.subarray(0, packed.length / 2));
    await until(async () => /^downloading [45]/.test((await progress())[0]), "no progress");
    assert.equal(new Set(await progress()).size, 1);
    assert.equal((await post(owners[1], "workflow/geo_download_mmdb")).success, false);
    sendCities.end(packed.subarray(packed.length / 2));
    assert.equal((await download).success, true);
    assert.deepEqual(await progress(), Array(3).fill("done 100"));
    for (const owner of owners) assert.equal((await post(owner, "workflow/geo_country_count", {})).notice, "");
  });

  test("other programs find a workflow's latest chart in Redis, where its output says", async () => {
    const chart = ["json-to-echarts", { json: '{"series": [{"type": "pie", "data": [1]}]}', format: "html" }];
    const document = chain("standard", receive("chart"), chart, output("{{n1.output.0.FileRedisKey}}"));
    const { id, call } = await publish(owners[0], document);
    const key = await call(processes[2]);
    assert.equal(key, `json_to_echarts#${id}`);
    const begin = await cluster.redis.command("getrange", key, 0, 399);
    assert.match(Buffer.from(begin, "base64").toString(), /<html/i);
  });

  test("each due time starts one run, also of a schedule that a worker has saved", async () => {
    const document = chain("standard", ["crontab", { expr: "* * * * * *", allow_repeated: true }], output("x"));
    const { id } = await post(owners[2], "workflow/create", document);
    const log = () =>
      cluster.rows(`select due, execution_uid uid from crontab_log where workflow_id=${id} order by due`);
    await within(3000, async () => (await log()).length > 0, "the schedule isn't followed");
    await until(async () => (await log()).length >= 4, "the schedule stops");
    await post(owners[2], "workflow/enabled", { id });
    const off = Date.now() / 1000;
    await pause(1500);

    const rows = await log();
    const dues = rows.map((row) => Number(row.due));
    assert.deepEqual(
      dues,
      dues.map((_, place) => dues[0] + place),
    );
    assert.ok(dues.at(-1) <= off);
    const runs = await cluster.rows(`select uid from execution where workflow_id=${id}`);
    assert.deepEqual(runs.map((run) => run.uid).sort(), rows.map((row) => row.uid).sort());
  });

  test("a workflow that is changed or switched off on one process is so on the other at once", async () => {
    const { id, call } = await publish(owners[0], api("changed", "old"));
    assert.equal(await call(processes[1]), "old");
    await post(owners[0], "workflow/modify", { ...api("changed", "new"), workflowId: id });
    await within(1000, async () => (await call(processes[1])) === "new", "the old version answers");
    await post(owners[0], "workflow/enabled", { id });
    await within(1000, async () => isRefusal(await call(processes[1])), "it is still on");
  });

  test("of processes that publish one address together, one gets it", async () => {
    for (let round = 0; round < 5; ++round) {
      const answers = await Promise.all(owners.map((owner) => owner.post("/v1/workflow/create", api(`a${round}`, ""))));
      assert.equal(answers.filter((answer) => !answer.error).length, 1);
    }
  });

  test("a locked script works in one process at a time", async () => {
    const script = { language: "shell", type: "cmd", code: "mkdir busy && sleep 0.1 && rmdir busy" };
    const nodes = [receive("locked"), ["script-task", script, { enableDistributedLock: true }], output("alone")];
    const { call } = await publish(owners[0], chain("fast", ...nodes));
    assert.deepEqual(await Promise.all([...processes, ...processes].map(call)), Array(6).fill("alone"));
  });

  test("a variable that is changed on one process is so on the others at once", async () => {
    await cluster.mariadb.query(
      "insert into env_variable (project, `key`, type, value) select uuid, 'TOKEN', 'string', 'old' from project",
      "quenrift",
    );
    const { call } = await publish(owners[0], api("variable", "is {{var.env.TOKEN}}."));
    assert.equal(await call(processes[1]), "is old.");
    const { defaultProjectUuid } = await post(owners[0], "user/info");
    const life = Number(await cluster.redis.command("ttl", `env_var_${defaultProjectUuid}_TOKEN`));
    assert.ok(life > 0 && life <= 60, `it is cached for ${life} s`);

    await post(owners[0], "env_variable/modify", { key: "TOKEN", value: "new" });
    assert.equal(await call(processes[1]), "is new.");
    await post(owners[2], "env_variable/delete", { keys: ["TOKEN"] });
    assert.equal(await call(processes[1]), "is .");
  });

  test("the log names each request, and tells nothing of its answer", async () => {
    const document = chain("standard", receive("secrets"), ["throw-exception", { name: "No", content: "planted-pin" }]);
    const { id } = await post(owners[0], "workflow/create", { ...document, desc: "planted-pin" });
    await post(owners[1], "workflow/get", { id });
    const long = { ...document, name: "planted-pin".repeat(20), workflowId: id };
    assert.match((await owners[1].post("/v1/workflow/modify", long)).error.message, /"name" is too long: at most 200/);
    await until(() => /request:\/v1\/workflow\/get, status:ok, time:\d+ ms/.test(processes[1].output), "no line");
    for (const { output } of processes) assert.ok(!output.includes("planted-pin"));
  });

  test("fast runs of all processes are listed and counted once, also when a commit's answer is lost", async () => {
    const document = api("counted", "x");
    document.apps[0].instId = "counted";
    const { id, call } = await publish(owners[0], document);
    // A node's count is stored under the digest of its id.
    const lost = processes[0].lines.main.loseCommitAnswer(createHash("md5").update("counted").digest("hex"));
    await Promise.all([0, 0, 0, 1, 1].map((number) => call(processes[number])));
    await lost;
    await call(processes[0]);

    const listed = async (workflowId) => {
      const { list } = await post(owners[2], "execution/fast_list", { workflowId, limit: 100 });
      return list.filter((run) => run.workflowId === id).length;
    };
    await until(async () => (await listed(id)) === 6, "runs are missing");
    assert.equal(await listed(0), 6);
    await pause(2500);
    const { workflowSuccess, appInsts } = await owners[2].get(`/v1/workflow/statistic/${id}`);
    assert.deepEqual([workflowSuccess, ...appInsts.map((node) => node.count)], [6, 6, 6]);
  });
});

describe("when something fails", () => {
  let cluster, processes, owners;
  before(async () => ({ processes, owners } = cluster = await start()));
  after(() => cluster?.stop());

  test("a process that is cut off from Redis serves calls and follows changes, but signs nobody in", async (t) => {
    const [, server] = processes;
    await post(owners[0], "env_variable/create", { key: "WORD", type: "string", value: "a" });
    const reading = await publish(owners[0], api("reading", "{{var.env.WORD}}".repeat(10)));
    const switched = await publish(owners[0], api("switched", "on"));
    assert.equal(await switched.call(server), "on");

    server.lines.redis.silence();
    t.after(() => server.lines.redis.up());
    await post(owners[0], "workflow/enabled", { id: switched.id });
    const isOff = within(11_000, async () => isRefusal(await switched.call(server)), "it is still on");
    await within(2500, async () => (await reading.call(server)) === "a".repeat(10), "the variable isn't read");
    await post(owners[0], "env_variable/modify", { key: "WORD", value: "b" });
    assert.equal(await reading.call(server), "b".repeat(10));
    // Programs sign their calls, and need no session.
    const credential = { name: "Cache", template: "redis-auth", parameters: { host: "first", port: 1, auth: "" } };
    const id = await post(owners[0], "credential/create", credential);
    const { currentVersion } = await post(owners[0], "credential/get", { id });
    const { defaultProjectUuid } = await post(owners[0], "user/info");
    const sql = `select concat(secret_id, '|', secret_key) found from api_key where project='${defaultProjectUuid}'`;
    const [{ found }] = await cluster.rows(sql);
    const key = keyOf({ isCluster: true, folder: server.folder, query: () => found });
    const save = (version, host) => {
      const path = "/v1/credential/modify";
      const change = { ...credential, id, version, parameters: { ...credential.parameters, host } };
      return person(server, signature(key, "POST", path)).post(path, change);
    };
    assert.equal((await save(currentVersion, "second")).error, undefined);
    assert.equal((await save(currentVersion, "third")).error.code, "requestError.changed");
    for (const word of ["a guess", server.password]) {
      const { code, text } = (await person(server).signIn("quenrift", word)).error;
      assert.deepEqual([code, text.key], ["internalError", "error.identity"]);
    }
    await isOff;

    server.lines.redis.up();
    const list = () => post(owners[0], "execution/fast_list", { workflowId: reading.id });
    await until(async () => (await list()).total === 2, "its runs never arrive");
  });

  test("a variable that is changed just as Redis goes away doesn't stay cached", async (t) => {
    const [writer, , reader] = processes;
    await post(owners[0], "env_variable/create", { key: "KEY", type: "string", value: "old" });
    const { defaultProjectUuid } = await post(owners[0], "user/info");
    await cluster.redis.command("del", `env_var_${defaultProjectUuid}_KEY`);
    const { call } = await publish(owners[0], api("rotated", "{{var.env.KEY}}"));
    assert.equal(await call(reader), "old");

    writer.lines.main.whenSent("ChangeEnvVariable", () => writer.lines.redis.down());
    t.after(() => writer.lines.redis.up());
    await post(owners[0], "env_variable/modify", { key: "KEY", value: "new" });
    assert.equal(await call(reader), "old", "the writer has reached Redis after all");
    writer.lines.redis.up();
    await within(3000, async () => (await call(reader)) === "new", "the old value stays");
  });

  test("duties and schedules move on when their process is killed", async () => {
    const duties = "'Purge', 'CleanCrontabLog', 'UpdateFileAndSnippetInfoMng', 'Summarise#0'";
    const holders = async () =>
      (await cluster.rows(`select member from database_lock where resource in (${duties})`)).map((row) => row.member);
    await until(async () => (await holders()).length === 4, "a duty has no holder");
    const before = await holders();

    const heir = await cluster.add("both");
    const document = chain("standard", ["crontab", { expr: "* * * * * *", allow_repeated: true }], output("x"));
    const { id } = await post(owners[2], "workflow/create", document);
    await Promise.all(processes.filter((server) => server !== heir).map((server) => server.kill()));
    const killed = Math.ceil(Date.now() / 1000);
    await until(
      async () => (await holders()).filter((id) => !before.includes(id)).length === 4,
      "a duty is left undone",
    );
    const dueSince = `select id from crontab_log where workflow_id=${id} and due>${killed}`;
    await within(3000, async () => (await cluster.rows(dueSince)).length > 0, "the schedule rests");
  });
});
