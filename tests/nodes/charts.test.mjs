// Charts, and the files that a run sends away.
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { startDropbox } from "../support/dropbox.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { endOfRun, node, tryNode, until } from "../api/trials.mjs";

let dropbox;
let server;
let owner;
let cred;
let space;

before(async () => {
  dropbox = await startDropbox();
  server = await startServer({ settings: dropbox.settings });
  owner = await administrator(server);
  cred = await newCredential(dropbox.token);
  space = join(server.folder, "space", (await owner.post("/v1/user/info")).defaultProjectUuid);
});
after(async () => {
  dropbox?.stop();
  await server?.stop();
});

const newCredential = (access_token) => {
  const account = { name: access_token, template: "dropbox-access-token", parameters: { access_token } };
  return owner.post("/v1/credential/create", account);
};

const word = `</script><script>alert("ö")</script>`;
const options = '{"title": {"text": "{{start.output.0.word}}"}, "series": [{"type": "pie", "data": [1, 2]}]}';

async function runThrough(engine, apps) {
  const start = node("start", "async-api", { module: "m", function: "f", method: "POST" }, apps[0].instId);
  start.parameters.debug_data = JSON.stringify({ word });
  const document = { name: "Chart", desc: "", engine, apps: [start, ...apps] };
  const { uid } = await owner.post("/v1/workflow/test", document);
  return endOfRun(owner, uid);
}

for (const engine of ["standard", "fast"])
  test(`a chart reaches Dropbox, and its file ends with the run on "${engine}"`, async () => {
    dropbox.files.clear();
    const upload = { cred, local_filepath: "{{draw.output.0.FilePath}}", dropbox_folder_path: "/Größen/" };
    const { status } = await runThrough(engine, [
      node("draw", "json-to-echarts", { json: options, format: "html" }, "send"),
      node("send", "upload-file-to-dropbox", upload),
    ]);
    assert.equal(status, "done");
    const [[path, bytes]] = dropbox.files;
    assert.match(path, /^\/Größen\/[0-9a-f-]{36}\.html$/);
    const page = bytes.toString();
    assert.ok(page.includes("Apache Software Foundation") && !page.includes("<script src"), "it brings no library");
    assert.ok(!page.includes(word), "a text of the chart became markup");
    await until(() => !readdirSync(space).some((name) => name.startsWith(".run-")), "files of the run are left");
    assert.deepEqual(readdirSync(join(server.folder, "scratch", space.split("/").at(-1))), []);
  });

test("a chart stays while another workflow needs it that has got it, or has asked for it", async () => {
  const draw = (...next) => node("draw", "json-to-echarts", { json: '{"series": []}', format: "html" }, ...next);
  const send = (local_filepath) => node("send", "upload-file-to-dropbox", { cred, local_filepath });
  const offer = async (name, ...apps) => {
    const start = node("start", "async-api", { module: "m", function: name, method: "POST" }, apps[0].instId);
    const engine = name.startsWith("fast") ? "fast" : "standard";
    const document = { name, desc: "", engine, enabled: true, apps: [start, ...apps] };
    return (await owner.post("/v1/workflow/create", document)).id;
  };
  const call = (child_workflow_id, operation, ...next) =>
    node(
      "call",
      "workflow-execute",
      { child_workflow_id, operation, data: '{"file": "{{draw.output.0.FilePath}}"}' },
      ...next,
    );

  const draws = await offer(
    "draws",
    draw("out"),
    node("out", "workflow-output", { workflow_output: '{"file": "{{draw.output.0.FilePath}}"}' }),
  );
  const asks = await offer("asks", call(draws, "sync", "send"), send("{{call.output.0.childOutput.file}}"));
  const waits = await offer(
    "waits",
    node("wait", "interval", { interval: 1 }, "send"),
    send("{{start.output.0.file}}"),
  );
  const works = await offer(
    "fast works",
    node("work", "shell-script", { code: "sleep 1" }, "send"),
    send("{{start.output.0.file}}"),
  );
  const hands = await offer("hands", draw("call"), call(waits, "async"));
  const handsToFast = await offer("hands to fast", draw("call"), call(works, "async"));
  const cases = { "asked for": asks, "handed on": hands, "handed on to fast": handsToFast };
  for (const [what, id] of Object.entries(cases)) {
    dropbox.files.clear();
    await owner.post("/v1/workflow/run", { id, data: "{}" });
    await until(() => query(server, "select count(*) from open_run") === "0", "a run doesn't end");
    assert.match([...dropbox.files.values()].join(), /Apache/, what);
  }
});

test("what can't be drawn is told", async () => {
  const cases = [
    [{ json: "{}", format: "png" }, /^charts can only be made in the format "html" here, not "png"$/],
    [{ json: "{}", format: "../a" }, /format may only have letters and digits$/],
    [{ json: '{"a": }', format: "html" }, /^the chart is no valid JSON: Expecting value: line 1 column 7/],
    [{ json: '{"a": NaN}', format: "html" }, /^the chart is no valid JSON: NaN is no number$/],
    [{ json: "[]", format: "html" }, /^the chart must be a JSON object/],
    [{ json: "[".repeat(100_000), format: "html" }, /nested too deeply$/],
  ];
  for (const [settings, error] of cases) assert.match((await tryNode(owner, "json-to-echarts", settings)).error, error);
});

test("whoever runs the server may draw charts with a program of their own", async () => {
  const program = join(server.folder, "json_to_echarts.py");
  const draw = async (code) => {
    writeFileSync(program, `import sys\n${code}`);
    return tryNode(owner, "json-to-echarts", { json: "{}", format: "png" });
  };
  const write = 'open(sys.argv[1], "w").write(open(sys.argv[2]).read())\n';
  const { output, error } = await draw(`${write}print("ok", end="")`);
  assert.equal(error, "");
  assert.match(output.FilePath, /\.png$/);
  assert.equal((await draw(`${write}print("ok")`)).error, "ok\n");
  assert.equal((await draw('sys.stderr.write("no ink")\nsys.exit(1)')).error, "no ink");
  assert.deepEqual((await draw('print("ok", end="")')).output, { FilePath: "", FileFormat: "png", FileRedisKey: "" });
});

test("Dropbox gets files of the project, and nothing else", async () => {
  const large = randomBytes(9 << 20);
  await owner.post("/v1/file/update", { filename: "a,b.txt", key: "a,b.txt", content: "one" });
  writeFileSync(join(space, "large.bin"), large);
  writeFileSync(join(server.folder, "conf/secret.txt"), "secret");
  const send = (local_filepath, more) =>
    tryNode(owner, "upload-file-to-dropbox", { cred, local_filepath, dropbox_folder_path: "", ...more });

  const sent = await send("a,b.txt\nlarge.bin\n");
  assert.deepEqual([sent.error, sent.output], ["", ["a,b.txt success", "large.bin success"]]);
  assert.equal(dropbox.files.get("/a,b.txt").toString(), "one");
  assert.ok(large.equals(dropbox.files.get("/large.bin")));
  assert.ok(readdirSync(space).includes("large.bin"), "the project's own file is gone");

  assert.deepEqual((await send("a,b.txt")).output, ["a,b.txt success"]);
  assert.deepEqual((await send("a,large.bin")).output, ["a not exist", "large.bin success"]);

  const outside = ["../../conf/secret.txt", join(server.folder, "quenrift.db"), "/proc/self/environ"];
  const refused = outside.map((path) => `${path} not exist`);
  const none = await send(outside.join(","));
  assert.deepEqual([none.output, JSON.parse(none.error)], [refused, refused]);
  assert.equal(none.reason.setting, "local_filepath");

  const wrong = await send("large.bin", { cred: await newCredential("old") });
  assert.deepEqual([wrong.output, wrong.error], [["large.bin fail"], '["invalid_access_token/..."]']);
  assert.deepEqual([wrong.reason.code, wrong.reason.setting], ["token_refused", "cred"]);
  assert.match((await send("a", { cred: -1 })).error, /invalid credential id:-1 in app name:Node $/);
  dropbox.hasPortal = true;
  assert.deepEqual((await send("large.bin")).output, ["large.bin fail"]);
});
