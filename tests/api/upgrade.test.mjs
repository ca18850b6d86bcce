// The server replaces itself by another build, which a peer on this machine offers.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startPublisher } from "../support/publisher.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, person, query } from "./people.mjs";
import { node, until } from "./trials.mjs";

let publisher;
before(async () => (publisher = await startPublisher()));
after(() => publisher?.stop());

async function start(t) {
  publisher.offered = publisher.release;
  const server = await startServer(await publisher.options());
  t.after(() => server.stop());
  return server;
}

const versionOf = async (admin) => (await admin.get("/v1/system/changelog")).currentVersion;

const workflow = {
  name: "Order",
  desc: "",
  engine: "standard",
  enabled: true,
  apps: [
    node("call", "async-api", { method: "POST", module: "m", function: "order", login_verification: "None" }, "wait"),
    node("wait", "interval", { interval: 1 }, "answer"),
    node("answer", "workflow-output", { workflow_output: "{{call.output.0.Body}}" }),
  ],
};

test("an upgrade under load loses no run, and the new version serves", async (t) => {
  const server = await start(t);
  const admin = await administrator(server);
  const { triggerUrl } = await admin.post("/v1/workflow/create", workflow);
  await admin.post("/v1/data_table/create", { name: "Prices", columns: [{ name: "price", type: "number" }] });
  const { pathname } = new URL(triggerUrl);
  const offer = await admin.get("/v1/system/check_version");
  assert.deepEqual(
    [offer.upgrade, offer.latestVersion, offer.currentVersion],
    [true, publisher.version, await versionOf(admin)],
  );

  const accepted = [];
  let calling = true;
  t.after(() => (calling = false));
  const callers = Array.from({ length: 8 }, async () => {
    const caller = person(server);
    while (calling)
      await caller.post(pathname, { call: accepted.length }).then(
        ({ uid }) => uid && accepted.push(uid),
        () => pause(20), // nobody listens during the restart
      );
  });
  await until(() => accepted.length > 100, "nobody is served before the upgrade");

  assert.deepEqual(await admin.get("/v1/system/upgrade"), { data: "", isUpgradeSuccess: false });
  await admin.get("/v1/system/upgrade"); // starts no second one
  let lines;
  await until(async () => {
    const progress = await admin.get("/v1/system/upgrade_progress");
    lines = progress.list.map(({ type, content }) => `${type} ${content}`);
    return progress.tryToRestartAfterUpgrade || !progress.isUpgrading;
  }, "the upgrade doesn't end");
  assert.equal(lines.at(-1), "warning Restarting automatically, please wait...", lines.join("\n"));
  await until(
    async () => (await versionOf(admin).catch(() => "")) === publisher.version,
    "the new version doesn't serve",
  );
  const before = accepted.length;
  await until(() => accepted.length > before + 100, "nobody is served after the upgrade");
  calling = false;
  await Promise.all(callers);

  const done = () => Number(query(server, "select count(*) from execution where status='done'"));
  await until(() => done() === accepted.length, "runs are lost");
  assert.equal(query(server, "select count(*) from execution"), String(accepted.length));

  // The old program and its data, as they were.
  const [backup] = readdirSync(join(server.folder, "bak")).filter((name) => /^\d{14}_old$/.test(name));
  const old = join(server.folder, "bak", backup);
  assert.match(
    execFileSync(join(old, "quenrift"), ["--version"], { encoding: "utf8" }),
    /^v2\.4\.2 \S+\ncommit \S+\n$/,
  );
  for (const [file, table, name] of [
    ["quenrift.db", "workflow", "Order"],
    ["data_tables.db", "data_table_meta", "Prices"],
  ]) {
    const copy = execFileSync("sqlite3", [join(old, file), `pragma integrity_check; select name from ${table}`]);
    assert.equal(String(copy), `ok\n${name}\n`);
  }
});

test("the administrator hears of a new version once, not each day", async (t) => {
  const server = await start(t);
  const notices = () => query(server, "select title, date from message");
  await until(notices, "there is no notice");
  assert.equal(notices(), `New version:${publisher.version}|`);
});

// A manifest for these bytes, signed by `key`.
function offer(bytes, key, latest_version = publisher.version) {
  const platform = Object.keys(JSON.parse(publisher.release["/manifest.json"]).download)[0];
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const signature = sign(null, Buffer.from([latest_version, platform, sha256].join("\n")), key).toString("base64");
  const of = (value) => ({ [platform]: value });
  const download = of(`${publisher.url}/package`);
  const manifest = { latest_version, download, sha256: of(sha256), signature: of(signature) };
  publisher.offered = { "/manifest.json": JSON.stringify(manifest), "/package": bytes };
}

function pack(...names) {
  const inside = mkdtempSync(join(publisher.folder, "pack-"));
  mkdirSync(join(inside, "deep"));
  for (const name of names) writeFileSync(join(inside, "deep", name), "#!/bin/sh\necho v7", { mode: 0o755 });
  return execFileSync("tar", ["-cPzf", "-", ...names], { cwd: join(inside, "deep") });
}

test("a package that can't be trusted or doesn't work changes nothing", async (t) => {
  const server = await start(t);
  const admin = await administrator(server);
  const key = readFileSync(publisher.key);
  const good = publisher.release[Object.keys(publisher.release).find((name) => name.endsWith(".gz"))];
  const cut = (response) => {
    response.writeHead(200, { "Content-Length": good.length });
    response.write(good.subarray(0, good.length / 2), () => response.destroy());
  };
  const cases = [
    [() => offer(good, generateKeyPairSync("ed25519").privateKey), /isn’t signed by the publisher/],
    [() => offer(good, key) || (publisher.offered["/package"] = good.subarray(1)), /isn’t signed by the publisher/],
    [() => offer(good, key) || (publisher.offered["/package"] = cut), /^The download failed/],
    [() => offer(good, key) || delete publisher.offered["/package"], /HTTP 404/],
    [() => offer(pack("../outside", "quenrift"), key), /reaches outside/],
    [() => offer(pack("other"), key), /holds no program/],
    [() => offer(good.subarray(0, good.length / 2), key), /^Decompression failed:quenrift\.tar\.gz, err:/],
    [() => offer(pack("quenrift"), key), /holds v7/],
    [() => offer(good, key, "v3.0.0"), /holds v2\.10\.0/],
    [() => (publisher.offered = {}), /404/],
    [() => (publisher.offered = { "/manifest.json": "<html>" }), /no version manifest/],
  ];
  // Nor does a link on another page. Over plain HTTP, browsers don't say where they found it.
  const { error } = await admin.get("/v1/system/upgrade", { Project: "" });
  assert.equal(error.code, "permissionDenied");
  assert.deepEqual((await admin.get("/v1/system/upgrade_progress")).list, []);

  const program = readFileSync(join(server.folder, "quenrift"));
  for (const [prepare, reason] of cases) {
    prepare();
    await admin.get("/v1/system/upgrade");
    let progress;
    await until(async () => !(progress = await admin.get("/v1/system/upgrade_progress")).isUpgrading, "it goes on");
    const { type, content } = progress.list.at(-1);
    assert.equal(type, "danger");
    assert.match(content, reason);
    assert.ok(program.equals(readFileSync(join(server.folder, "quenrift"))));
    assert.ok(!existsSync(join(server.folder, "bak/outside")) && !existsSync(join(server.folder, "outside")));
    // A failure leaves nothing that would fill the disk.
    if (existsSync(join(server.folder, "bak"))) assert.deepEqual(readdirSync(join(server.folder, "bak")), []);
  }
});

test("a server that is killed at any step of an upgrade starts again with its data", async (t) => {
  const server = await start(t);
  const admin = await administrator(server);
  const { id } = await admin.post("/v1/workflow/create", workflow);
  let version;
  for (let step = 1; version !== publisher.version; ++step) {
    await admin.get("/v1/system/upgrade");
    await until(async () => {
      const { list } = await admin.get("/v1/system/upgrade_progress");
      assert.notEqual(list.at(-1)?.type, "danger", list.at(-1)?.content);
      return list.length >= step;
    }, `there is no step ${step}`);
    await server.kill();
    await server.start();
    assert.equal((await admin.post("/v1/workflow/get", { id })).name, "Order");
    version = await versionOf(admin);
    assert.ok(step < 12, "the new version never starts");
  }
});
