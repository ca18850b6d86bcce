// What names a file of the project means the same file to every node, script and mail.
import assert from "node:assert/strict";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { endOfRun, node, tryNode } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startDropbox } from "../support/dropbox.mjs";
import { foreignHost, makeCertificate, startMailServer } from "../support/mail_server.mjs";
import { startServer } from "../support/server.mjs";

const token = "4711:first-bot";
let certificate, post, dropbox, telegram, server, owner, space;
const creds = {};
before(async () => {
  certificate = makeCertificate();
  post = await startMailServer(certificate);
  dropbox = await startDropbox();
  telegram = await playTelegram();
  telegram.addBot(token);
  const settings = [dropbox.settings, telegram.settings].join("\n");
  server = await startServer({ settings, env: { SSL_CERT_FILE: certificate.file } });
  owner = await administrator(server);
  space = join(server.folder, "space", (await owner.post("/v1/user/info")).defaultProjectUuid);
  const account = (template, parameters) =>
    owner.post("/v1/credential/create", { name: template, template, parameters });
  const mail = { host: foreignHost, port: post.port, password: "right", from: "office@example.com" };
  creds.smtp = await account("smtp", mail);
  creds.dropbox = await account("dropbox-access-token", { access_token: dropbox.token });
  creds.telegram = await account("telegram", { access_token: token, receive_message: "webhook" });
});
after(async () => {
  await server?.stop();
  telegram?.stop();
  dropbox?.stop();
  await post?.close();
  certificate?.remove();
});

// Runs these nodes one after another. Resolves to what became of each.
async function runAll(...nodes) {
  const apps = [["start", "start-trigger", {}], ...nodes].map(([instId, template, parameters], at, all) =>
    node(instId, template, parameters, ...all.slice(at + 1, at + 2).map(([next]) => next)),
  );
  const { uid, error } = await owner.post("/v1/workflow/test", { name: "Paths", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  await endOfRun(owner, uid);
  const found = await owner.post("/v1/execution/get", { uid });
  return Object.fromEntries(found.apps.map(({ instId, runtime }) => [instId, runtime]));
}

let mails = 0;
// How each node that reads a file gets at what this setting names, with `name` among the run's data.
const readers = {
  mail: async (path) => {
    const to = `reader${++mails}@example.com`;
    const ask = { cred: creds.smtp, title: "Read", type: "any", members: [to], attachments: [path], timeout: 1 };
    await tryNode(owner, "email-approval", ask);
    const mail = post.mails.find(({ recipient }) => recipient === to);
    return String(mail?.attachments[0]?.content);
  },
  dropbox: async (path, name) => {
    dropbox.files.clear();
    const upload = { cred: creds.dropbox, local_filepath: path, dropbox_folder_path: "" };
    await tryNode(owner, "upload-file-to-dropbox", upload, { name });
    return String([...dropbox.files.values()][0]);
  },
  telegram: async (path, name) => {
    const upload = { cred: creds.telegram, chat_id: "7", filepath: path };
    const { error } = await tryNode(owner, "upload-local-file-to-telegram", upload, { name });
    return error || String((await telegram.answer(token)).document.content);
  },
  script: async (path) => {
    const { output, error } = await tryNode(owner, "shell-script", { code: `cat '${path}'` });
    return error || output;
  },
};

const text = { content: "text", add_newline: false, encoding: "utf8" };

test("what a node gives as a path leads every other one to its file", async () => {
  const wrong = [];
  for (const [file, ...made] of [
    ["reports/a.txt", "write-file", { ...text, filename: "/reports/a.txt", operation: "overwrite" }],
    ["reports/b.csv", "json-to-csv", { filename: "/reports/b", content: '[{"name": "Ada"}]', operation: "overwrite" }],
  ]) {
    const { output } = await tryNode(owner, ...made);
    assert.deepEqual([output.path, output.filepath], [join(space, file), `space/${basename(space)}/${file}`]);
    const content = readFileSync(join(space, file), "utf8");
    const anywhere = [output.path, file];
    for (const path of [...anywhere, output.filepath, output.filepath.replaceAll("/", "//")])
      for (const [reader, read] of Object.entries(readers)) {
        if (reader === "script" && !anywhere.includes(path)) continue;
        const got = await read(path);
        if (got !== content) wrong.push([reader, path, got]);
      }
  }
  assert.deepEqual(wrong, []);
});

test("nodes find a file from a Mac, whose accents are characters of their own, by the name that people type", async () => {
  mkdirSync(join(space, "mac"));
  writeFileSync(join(space, "mac", "Übersicht.csv".normalize("NFD")), "a,b");
  for (const reader of ["mail", "dropbox", "telegram"])
    assert.equal(await readers[reader]("mac/Übersicht.csv"), "a,b", reader);
});

test("a path that is too long for any file leaves no folders behind", async () => {
  const filename = `${"é/".repeat(1500)}a.txt`;
  const { error } = await tryNode(owner, "write-file", { ...text, filename, operation: "overwrite" });
  assert.match(error, /invalid filepath$/);
  assert.equal(existsSync(join(space, "é")), false);
});

test("nodes write to a file again under what an earlier one gave, and scripts find charts", async () => {
  const more = (filename) => ["write-file", { ...text, filename, operation: "append" }];
  const { draw, read, last } = await runAll(
    ["first", "write-file", { ...text, filename: "log/c.txt", operation: "overwrite" }],
    ["second", ...more("{{first.output.0.path}}")],
    ["last", ...more("{{second.output.0.filepath}}")],
    ["draw", "json-to-echarts", { json: "{}", format: "html" }],
    ["read", "shell-script", { code: 'head -c 15 "{{draw.output.0.Path}}"' }],
  );
  assert.equal(last.output[0].path, join(space, "log/c.txt"));
  assert.equal(readFileSync(join(space, "log/c.txt"), "utf8"), "texttexttext");
  assert.match(String(read.output?.[0]), /^<!doctype html>/i, JSON.stringify([draw, read]));
});

test("nobody gets what the project's scripts can't read, and a mail's run says what it lacks", async () => {
  mkdirSync(join(server.folder, "space/other"), { mode: 0o755 });
  writeFileSync(join(server.folder, "space/other/plan.txt"), "secret");
  symlinkSync("../other/plan.txt", join(space, "link.txt"));
  const closed = [
    "/etc/shadow",
    "link.txt",
    "../other/plan.txt",
    "space/other/plan.txt",
    join(server.folder, "space/other/plan.txt"),
    join(server.folder, "conf/app.conf"),
    "gone.txt",
  ];
  for (const path of closed) {
    assert.equal(await readers.dropbox(path), "undefined", path);
    assert.match(await readers.telegram(path), /not among|leads out|is not exist/, path);
  }
  const members = ["reader@example.com"];
  const ask = { cred: creds.smtp, title: "Read", type: "any", members, attachments: closed, timeout: 1 };
  const { output } = await tryNode(owner, "email-approval", ask);
  assert.deepEqual(output.MissingAttachments, closed);
  assert.deepEqual(post.mails.find(({ recipient }) => recipient === members[0]).attachments, []);
});

const data = "{{start.output.0.name}}";

test("data name files of the project, but neither the server's own nor somebody else's chat", async () => {
  const outside = mkdtempSync(join(tmpdir(), "shared-"));
  after(() => rmSync(outside, { recursive: true }));
  chmodSync(outside, 0o755);
  const note = `chats/${"ab".repeat(16)}/work/1/agent/note.txt`;
  const sent = "telegram/chat/pass.txt";
  const offer = "chats/.run-123456789012345678/work/1/offer.md";
  const made = [
    offer,
    "docs/a.txt",
    "docs/letter-1.txt",
    "members/2026.txt",
    "members/ada/a.txt",
    "mcp.json",
    note,
    sent,
  ];
  for (const file of made) {
    mkdirSync(dirname(join(space, file)), { recursive: true });
    writeFileSync(join(space, file), file);
  }
  writeFileSync(join(outside, "a.txt"), "shared");
  symlinkSync("../mcp.json", join(space, "docs/latest.txt"));
  const closed = [
    ["docs/{}", "../mcp.json"],
    ["docs/{}", "latest.txt"],
    ["docs/letter-{}", "/../a.txt"],
    ["docs/.{}/members/2026.txt", "."],
    ["{}", "mcp.json"],
    ["{}", "MCP.json"],
    ["{}", "docs/../mcp.json"],
    ["{}", join(space, "mcp.json")],
    ["{}", `space/${basename(space)}/${note}`],
    ["chats/{}", note.slice("chats/".length)],
    ["{}", join(space, offer)],
    ["members/{}", "ada/a.txt"],
    ["telegram/{}", "chat/pass.txt"],
    ["{}", join(outside, "a.txt")],
    ["/{}", join(outside, "a.txt").slice(1)],
    ["mcp.json", ""],
    ["docs/latest.txt", ""],
  ];
  const open = [
    ["docs/{}", "a.txt", "docs/a.txt"],
    ["docs/letter-{}.txt", "1\n", "docs/letter-1.txt"],
    ["{}", " docs/a.txt\n", "docs/a.txt"],
    ["{}", join(space, "docs/a.txt"), "docs/a.txt"],
    ["{}", [join(space, "docs/a.txt")], "docs/a.txt"],
    ["members/{}.txt", "2026", "members/2026.txt"],
    ["members/ada/a.txt", "", "members/ada/a.txt"],
    [note, "", note],
    ["{}", join(space, sent), sent],
    ["telegram/chat/{}", "pass.txt", sent],
  ];
  const wrong = [];
  const cases = [...closed, ...open];
  for (const [written, name, content] of cases)
    for (const reader of ["dropbox", "telegram"]) {
      const got = await readers[reader](written.replace("{}", data), name);
      const isRight = content ? got === content : /^undefined$|named by the data|belongs to the server/.test(got);
      if (!isRight) wrong.push([reader, written, name, got]);
    }
  assert.deepEqual(wrong, []);

  const attachments = cases.map(([written], at) => written.replace("{}", `{{start.output.0.name.${at}}}`));
  const ask = { cred: creds.smtp, title: "Read", type: "any", members: ["all@example.com"], attachments, timeout: 3 };
  const { output } = await tryNode(owner, "email-approval", ask, { name: cases.map(([, name]) => name) });
  assert.equal(output.MissingAttachments.length, closed.length);
  const mail = post.mails.find(({ recipient }) => recipient === "all@example.com");
  assert.deepEqual(
    mail.attachments.map(({ content }) => String(content)),
    open.map(([, , content]) => content),
  );

  for (const [written, name] of [
    [join(outside, "a.txt"), ""],
    [`${outside}/${data}`, "a.txt"],
  ])
    assert.equal(await readers.dropbox(written, name), "shared", written);
});

test("a list of one counts as its file, Dropbox takes all, and others say what to choose", async () => {
  const files = ["one.txt", "two.txt"];
  for (const file of files) writeFileSync(join(space, file), file);
  const send = (kind, settings, name = files) => tryNode(owner, kind, settings, { name });
  const upload = { cred: creds.dropbox, dropbox_folder_path: "" };
  const sent = async (local_filepath) => (await send("upload-file-to-dropbox", { ...upload, local_filepath })).output;
  assert.deepEqual(await sent(data), ["one.txt success", "two.txt success"]);
  assert.deepEqual(await sent(`docs/a.txt\n${data}\n`), ["docs/a.txt success", "one.txt success", "two.txt success"]);
  const write = { ...text, filename: data, operation: "append" };
  assert.equal((await send("write-file", write, ["one.txt"])).output.path, join(space, "one.txt"));
  for (const [kind, settings] of [
    ["upload-local-file-to-telegram", { cred: creds.telegram, chat_id: "7", filepath: data }],
    ["write-file", write],
  ]) {
    const { reason } = await send(kind, settings);
    assert.deepEqual([reason.code, reason.values], ["several_files", { count: "2" }]);
  }
});

test("data make no node write over what the server runs or has agents follow, however its place is spelled", async () => {
  mkdirSync(join(space, "skills/house"), { recursive: true });
  symlinkSync("skills", join(space, "texts"));
  symlinkSync("mcp.json", join(space, "list.json"));
  telegram.files.letter = "text";
  const write = async (filename, name, operation = "overwrite") => {
    const { error, output } = await tryNode(owner, "write-file", { ...text, filename, operation }, { name });
    return error || output.written;
  };
  const refused = /belongs to the server|named by the data/;
  for (const secret of ["mcp.json", `space/${basename(space)}/mcp-probe-cache.json`, "list.json", "agent_traces/x"]) {
    assert.match(await write(secret), /belongs to the server/, secret);
    assert.match(await write(data, secret, "delete"), refused, secret);
  }
  for (const [filename, name, operation] of [
    [data, join(space, "skills/house/SKILL.md"), "append"],
    [data, "SKILLS/house/SKILL.md"],
    ["texts/{}", "house/SKILL.md"],
    ["snippet/{}.py", "daily"],
    ["members/{}", "ada/notes.txt"],
    [data, "agents"],
    [data, ".local/lib/python3.11/site-packages/usercustomize.py"],
    [data, "node_modules/x/index.js"],
  ])
    assert.match(await write(filename.replace("{}", data), name, operation), refused, `${filename} ${name}`);
  const table = { filename: data, content: '[{"name": "Ada"}]', operation: "overwrite" };
  assert.match((await tryNode(owner, "json-to-csv", table, { name: "knowledge/prices" })).error, refused);
  const letter = { cred: creds.telegram, file_id: "letter", level: "high" };
  for (const storage_path of ["skills/", data])
    assert.match(
      (await tryNode(owner, "download-telegram-file-to-local", { ...letter, storage_path }, { name: "agents" })).error,
      refused,
    );
  assert.deepEqual(readdirSync(join(space, "skills/house")), []);
  for (const [filename, name] of [
    [data, "agents.txt"],
    [data, "reports/skills/a.txt"],
    ["members/{}.csv", "2026"],
    ["members/2026.csv", ""],
    ["skills/house/prices.md", ""],
  ])
    assert.equal(await write(filename.replace("{}", data), name), text.content.length, filename);
});

test("data alone can't name a file that scripts load or run, but an author can", async () => {
  const write = async (filename, name) => {
    const settings = { ...text, filename, operation: "overwrite" };
    const { output, reason } = await tryNode(owner, "write-file", settings, { name });
    return reason?.code ?? output.path.slice(space.length + 1);
  };
  const refused = [
    [data, "json.py"],
    [`/${data}`, "JSON.PY"],
    [`space/${basename(space)}/${data}`, "json.py"],
    [`space/${data}`, `${basename(space)}/json.py`],
    [`${space}/${data}`, "json.py"],
    [`${data}.py`, "json"],
    [`calendar.${data}`, "py"],
    [data, "json/__init__.py"],
    [data, "tools/json.so"],
    [data, "package.json"],
    [data, "tools/node_modules/left-pad/notes.txt"],
    [data, "site/.git/config"],
  ];
  for (const [filename, name] of refused)
    assert.equal(await write(filename, name), "named_code", `${filename} ${name}`);
  const allowed = [
    [data, "letter.txt", "letter.txt"],
    [data, "json.json", "json.json"],
    ["json.py", "", "json.py"],
    [`files/${data}`, "json.py", "files/json.py"],
    [`${space}/files/${data}`, "json.py", "files/json.py"],
    [`job-${data}.py`, "7", "job-7.py"],
  ];
  for (const [filename, name, path] of allowed) assert.equal(await write(filename, name), path);
});
