// The files of a project: what people and workflows keep there, and that nobody gets out of it.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "./people.mjs";

let server;
let owner;
let reader;
let space;
before(async () => {
  server = await startServer();
  const admin = await administrator(server);
  owner = await colleague(server, admin, "owner");
  reader = await colleague(server, admin, "reader");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(url).pathname);
  reader.headers = { Project: owner.project };
  space = join(server.folder, "space", owner.project);
});
after(() => server?.stop());

const file = (path, body) => owner.post(`/v1/file/${path}`, body);
const write = (key, content, create = false) =>
  file("update", { filename: key.split("/").at(-1), key, content, create });
const names = async (dir) => (await file("list", { dir })).list.map(({ title }) => title);
const codeOf = ({ error }) => error?.code;
const onDisk = (path) => readFileSync(join(space, path), "utf8");
const png = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");

// Resolves to the bytes as they came.
async function fetched(somebody, path) {
  const answer = await fetch(server.url + path, { headers: { Cookie: somebody.cookie, ...somebody.headers } });
  return { type: answer.headers, body: Buffer.from(await answer.arrayBuffer()) };
}

test("people write, read, list and delete files, and new ones never replace others", async () => {
  assert.equal((await file("list", { dir: "" })).total, 0);
  assert.equal((await write("größe.txt", "first", true)).size, 5);
  await file("delete", { keyList: ["größe.txt"] });
  const { size, modTime } = await write("notes/today.txt", "größe\n", true);
  assert.equal(size, 8);
  assert.match(modTime, /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);
  assert.equal(codeOf(await write("notes/today.txt", "other", true)), "requestError.invalidParams");
  assert.equal((await file("detail", { key: "/notes/today.txt/" })).content, "größe\n");

  chmodSync(join(space, "notes/today.txt"), 0o640);
  await write("notes/today.txt", "new");
  assert.equal(onDisk("notes/today.txt"), "new");
  assert.equal(statSync(join(space, "notes/today.txt")).mode & 0o777, 0o640);

  writeFileSync(join(space, "notes/dot.png"), png);
  assert.equal((await file("detail", { key: "notes/dot.png" })).content, png.toString("base64"));
  await file("mkdir", { dir: "notes/inner/deep" });
  assert.deepEqual(await names("/notes/"), ["dot.png", "inner", "today.txt"]);
  assert.equal(query(server, `select file_count from project where uuid='${owner.project}'`), "1");
  assert.deepEqual(await file("delete", { keyList: ["notes", "never-there"] }), {});
  assert.deepEqual(await names(""), []);
});

test("a file whose name isn't UTF-8 is read, changed and deleted under the name that people see", async () => {
  const at = (byte) => Buffer.concat([Buffer.from(join(space, "old/")), Buffer.from([byte, 0x61])]);
  await file("mkdir", { dir: "old" });
  writeFileSync(at(0xe4), "first");
  const key = `old/${(await names("old"))[0]}`;
  assert.equal((await file("detail", { key })).content, "first");
  await write(key, "changed");
  assert.equal(readFileSync(at(0xe4), "utf8"), "changed");

  // Which of them is meant?
  writeFileSync(at(0xf6), "second");
  assert.equal(codeOf(await file("delete", { keyList: [key] })), "internalError");
  assert.equal((await names("old")).length, 2);
  rmSync(at(0xf6));
  assert.deepEqual(await file("delete", { keyList: [key] }), {});
  assert.deepEqual(await names("old"), []);
  await file("delete", { keyList: ["old"] });
});

test("a name from a Mac, whose accents are characters of their own, means the same file", async () => {
  const fromMac = "Übersicht.csv".normalize("NFD");
  const send = (create) => owner.upload("/v1/file/upload", { dir: "mac", create }, fromMac, "new");
  await send(true);
  assert.deepEqual(await names("mac"), ["Übersicht.csv"]);
  assert.equal(codeOf(await send(true)), "requestError.invalidParams");

  // Files that are there keep their names, and open under both.
  writeFileSync(join(space, "mac", "é.txt".normalize("NFD")), "old");
  await write("mac/é.txt", "changed");
  assert.equal((await file("detail", { key: "mac/é.txt".normalize("NFD") })).content, "changed");
  assert.equal((await names("mac")).length, 2);
  await file("delete", { keyList: ["mac"] });
});

test("a save that names the version it began with replaces no other one", async () => {
  const save = (content, version) => file("update", { filename: "a.txt", key: "a.txt", content, version });
  await write("a.txt", "first");
  const { version } = await file("detail", { key: "a.txt" });
  // As long as the first one, and written in the same second.
  writeFileSync(join(space, "a.txt"), "other");
  assert.equal(codeOf(await save("mine", version)), "requestError.changed");
  assert.equal(onDisk("a.txt"), "other");

  const present = (await file("detail", { key: "a.txt" })).version;
  const answers = await Promise.all(Array.from({ length: 10 }, (_, at) => save(`mine ${at}`, present)));
  const [won, ...more] = answers.filter((answer) => !answer.error);
  assert.equal(more.length, 0);
  assert.equal(onDisk("a.txt"), `mine ${answers.indexOf(won)}`);
  // Who hasn't heard the answer sends it again.
  assert.equal((await save(onDisk("a.txt"), present)).version, won.version);
  assert.ok(!(await save("next", won.version)).error);
  await write("a.txt", "any");
  assert.equal(onDisk("a.txt"), "any");
  // What somebody has deleted comes back only when it is wanted as a new file.
  await file("delete", { keyList: ["a.txt"] });
  assert.equal((await save("again", version)).error.text.key, "error.not_exist");
  assert.ok(!existsSync(join(space, "a.txt")));
});

test("no path and no link leads out of the project, and nothing but files is read", async () => {
  const secret = join(server.folder, "space", "secret");
  writeFileSync(secret, "top secret");
  mkdirSync(join(space, "folder"), { recursive: true });
  symlinkSync("..", join(space, "up"));
  symlinkSync(secret, join(space, "link"));
  symlinkSync("folder", join(space, "inner"));
  execFileSync("mkfifo", [join(space, "pipe")]);

  for (const key of [
    "../secret",
    "/../secret",
    "a/../b",
    "a..b",
    "a//b",
    "./a",
    "a\\b",
    "a\tb",
    "a\0b",
    "",
    "/",
    "up/secret",
  ]) {
    assert.equal(codeOf(await file("detail", { key })), "permissionDenied", key);
    assert.equal(
      (await fetched(owner, `/v1/file/download?key=${encodeURIComponent(key)}`)).body.includes("top secret"),
      false,
    );
    assert.ok(codeOf(await write(key, "changed")), key);
    assert.ok(codeOf(await file("mkdir", { dir: key })), key);
    assert.ok(codeOf(await file("delete", { keyList: [key] })), key);
  }
  for (const key of ["link", "pipe", "folder", "missing"])
    assert.equal(codeOf(await file("detail", { key })), "permissionDenied", key);
  assert.equal(codeOf(await file("list", { dir: "up" })), "requestError.illegalParams");
  for (const name of ["../../secret", "..\\secret"])
    await owner.upload("/v1/file/upload", { dir: "" }, name, "changed");
  assert.equal(codeOf(await owner.upload("/v1/file/upload", { dir: "up" }, "secret", "changed")), "internalError");
  assert.equal(onDisk("secret"), "changed");
  assert.equal(readFileSync(secret, "utf8"), "top secret");

  assert.ok(codeOf(await write("link", "changed")));
  // A link within the project works. Deleting a link leaves alone what it leads to.
  await write("inner/file", "text");
  assert.equal(onDisk("folder/file"), "text");
  await file("delete", { keyList: ["link", "up", "inner", "pipe"] });
  assert.equal(readFileSync(secret, "utf8"), "top secret");
  assert.equal(onDisk("folder/file"), "text");
});

test("the server's own folders stay, and readers see no tokens", async () => {
  await write("knowledge/a.txt", "a");
  await write("mcp.json", '{"token": "t"}');
  const list = (await file("list", { dir: "" })).list;
  assert.deepEqual(
    list.filter((item) => item.protected).map(({ key }) => key),
    ["knowledge"],
  );
  for (const key of ["knowledge", "/knowledge/"])
    assert.equal(codeOf(await file("delete", { keyList: ["mcp.json", key] })), "permissionDenied");
  assert.deepEqual(await file("delete", { keyList: ["knowledge/a.txt"] }), {});

  assert.equal((await file("detail", { key: "mcp.json" })).size, 14);
  assert.equal(codeOf(await reader.post("/v1/file/detail", { key: "/mcp.json" })), "permissionDenied");
  assert.equal(codeOf(await reader.get("/v1/file/download?key=mcp.json/")), "permissionDenied");
  // As a save leaves it that was cut off.
  await write("mcp.json.x7aB2c", '{"token": "t"}');
  assert.equal(codeOf(await reader.post("/v1/file/detail", { key: "mcp.json.x7aB2c" })), "permissionDenied");

  // Agents of readers have a folder of their own, in which they can make links.
  mkdirSync(join(space, "members/reader"), { recursive: true });
  symlinkSync("../../mcp.json", join(space, "members/reader/m"));
  symlinkSync("../..", join(space, "members/reader/up"));
  await write("members/reader/own.txt", "own");
  for (const [key, isShown] of [
    ["members/reader/m", false],
    ["members/reader/up/mcp.json", false],
    ["members/reader/up/members/reader/own.txt", true],
  ]) {
    assert.equal(codeOf(await reader.post("/v1/file/detail", { key })), isShown ? undefined : "permissionDenied", key);
    const { body } = await fetched(reader, `/v1/file/download?key=${key}`);
    assert.equal(body.includes(isShown ? "own" : "permissionDenied"), true, key);
    assert.equal((await fetched(owner, `/v1/file/download?key=${key}`)).body.includes("permissionDenied"), false, key);
  }
});

test("files of any kind go up into a folder and come down again", async () => {
  const bytes = Buffer.from(Array.from({ length: 300_000 }, (_, at) => (at * 7919) % 256));
  const name = 'a "b" größe.bin';
  assert.equal((await owner.upload("/v1/file/upload", { dir: "up/load", create: "true" }, name, bytes)).size, 300_000);
  const again = await owner.upload("/v1/file/upload", { dir: "up/load", create: "true" }, name, "x");
  assert.equal(codeOf(again), "requestError.invalidParams");
  const { type, body } = await fetched(reader, `/v1/file/download?key=${encodeURIComponent(`up/load/${name}`)}`);
  assert.ok(body.equals(bytes));
  assert.equal(type.get("x-content-type-options"), "nosniff");
  assert.match(type.get("content-disposition"), /^attachment; .*filename\*=UTF-8''a%20%22b%22%20gr%C3%B6%C3%9Fe\.bin$/);
});

test("an upload is found by its id, whatever else is uploaded under its name", async () => {
  const upload = (somebody, name, content) => somebody.upload("/v1/user/upload", {}, name, content);
  const first = await upload(owner, "C:\\docs\\a.pdf", "one");
  const second = await upload(owner, "a.pdf", "two");
  assert.equal(first.fileId, "f97c5d29941bfb1b2fdab0874906ab82");
  assert.deepEqual(await upload(owner, "a.pdf", "one"), first);
  assert.equal(query(server, "select count(*) from upload_file"), "2");
  for (const [id, content] of [
    [first.fileId, "one"],
    [second.fileId, "two"],
  ]) {
    const { type, body } = await fetched(owner, `/v1/user/download/${id}?project=${owner.project}`);
    assert.deepEqual([String(body), type.get("content-disposition")], [content, 'attachment; filename="a.pdf"']);
  }

  // The same content in another project is a file of its own. Members see a preview of either, strangers of none.
  const stranger = await colleague(server, await administrator(server), "stranger");
  const seen = async (somebody, id) => String((await fetched(somebody, `/v1/user/preview/${id}`)).body);
  assert.equal(await seen(stranger, second.fileId), "fileId not found");
  await upload(stranger, "mine.txt", "two");
  assert.equal(await seen(stranger, second.fileId), "two");
  assert.equal(await seen(owner, second.fileId), "two");
  const { body } = await fetched(stranger, `/v1/user/download/${first.fileId}`);
  assert.equal(String(body), "permissionDenied");

  const limit = 20 << 20;
  assert.ok((await upload(owner, "large", Buffer.alloc(limit, ","))).fileId);
  assert.match((await upload(owner, "larger", Buffer.alloc(limit + 1))).error.message, /20MB/);
  for (const name of ["", "..", "a/.."])
    assert.equal(codeOf(await upload(owner, name, "x")), "requestError.invalidParams");
});

test("workflows write files in turn, and other programs read their CSV", async () => {
  const run = async (template, parameters, data = {}) => {
    const apps = [
      { instId: "in", name: "In", template: "sync-api", positions: [0, 0], connections: ["write"] },
      { instId: "write", name: "Write", template, positions: [0, 0], connections: ["out"], parameters },
      { instId: "out", name: "Out", template: "workflow-output", positions: [0, 0], connections: [] },
    ];
    const function_ = `f${Math.random().toString(36).slice(2)}`;
    apps[0].parameters = { method: "POST", module: "files", function: function_, login_verification: "None" };
    apps[2].parameters = { workflow_output: "{{write.output.0}}" };
    const { triggerUrl } = await owner.post("/v1/workflow/create", {
      name: function_,
      desc: "",
      engine: "standard",
      enabled: true,
      apps,
    });
    const call = (body) => owner.post(new URL(triggerUrl).pathname, body);
    return { first: await call(data), call };
  };

  const rows = [
    { name: 'Ann "A", B', price: 1.5, when: null, at: { city: "Köln\nSüd" } },
    { name: " x", price: 12345678901234567890n.toString(), extra: true, at: {} },
  ];
  const csv = { filename: "out/rows", operation: "append", content: "{{in.output.0.Body.rows}}" };
  const { call } = await run("json-to-csv", csv, { rows });
  await call({ rows: [{ price: 3 }] });
  const python =
    "import csv, json, sys; print(json.dumps(list(csv.DictReader(open(sys.argv[1], encoding='utf-8-sig', newline='')))))";
  const read = JSON.parse(execFileSync("python3", ["-c", python, join(space, "out/rows.csv")], { encoding: "utf8" }));
  const empty = { extra: "", name: "", price: "", when: "", "at/city": "" };
  assert.deepEqual(read, [
    { ...empty, name: 'Ann "A", B', price: "1.5", "at/city": "Köln\nSüd" },
    { ...empty, name: " x", price: "12345678901234567890", extra: "true" },
    { ...empty, price: "3" },
  ]);

  const line = {
    filename: "log.txt",
    operation: "append",
    content: "{{in.output.0.Body.line}}",
    encoding: "utf8",
    add_newline: true,
  };
  const log = await run("write-file", line, { line: "0" });
  await Promise.all(Array.from({ length: 20 }, (_, at) => log.call({ line: `${at + 1}`.repeat(50) })));
  // The run's record keeps only the beginning of what was written.
  const recorded = query(server, "select apps from app_inst where apps like '%add_newline%' order by id desc limit 1");
  assert.match(JSON.parse(recorded).runtime.parameters.content, /^\d{30}\.{6}$/);
  const lines = onDisk("log.txt").split("\n");
  assert.deepEqual(
    [lines.length, lines.every((text) => text === "0" || /^(\d\d?)\1*$/.test(text) || text === "")],
    [22, true],
  );
});
