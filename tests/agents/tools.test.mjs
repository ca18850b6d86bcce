// What an agent does with its tools on the running server, and what it can't.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  realpathSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { colleague, query } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { addKey, callTools, messagesOf, say, startChats } from "./chats.mjs";

const { Workbook } = createRequire(new URL("../../web/package.json", import.meta.url))("exceljs");

let models, server, owner, reader, stop, space;
before(async () => {
  let admin;
  ({
    models,
    server,
    owner: admin,
    stop,
  } = await startChats({ env: { QcloudSecretKey: "planted-secret", PLAIN_VARIABLE: "shown" } }));
  owner = await colleague(server, admin, "owner");
  reader = await colleague(server, admin, "reader");
  await addKey(owner, models);
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(url).pathname);
  reader.headers.Project = owner.project;
  space = join(realpathSync(server.folder), "space", owner.project);
  await call(owner, "write", { path: "mcp.json", content: '{"token": "planted"}' });
  const tools = ["read", "write", "edit", "bash", "ask_followup_question", "send_local_file", "web_search"];
  query(server, `update agent set builtin_tools='${JSON.stringify([...tools, "search_knowledge"])}'`);
});
after(() => stop?.());

const call = async (somebody, name, args, more) => (await callTools(models, somebody, [[name, args]], more)).read[0];
const bash = (somebody, command, more = {}) => call(somebody, "bash", { command, ...more });
const isAlive = (name) => {
  try {
    return execFileSync("pgrep", ["-f", name], { encoding: "utf8" }) !== "";
  } catch {
    return false;
  }
};

test("an agent writes, edits and runs a file, and asks back", async () => {
  const path = join(space, "a/b/hello.sh");
  const content = "#!/bin/sh\r\necho Hello\r\n\n";
  assert.equal(await call(owner, "write", { path: "a/b/hello.sh", content }), `Successfully wrote to ${path}`);
  assert.equal(statSync(path).mode & 0o777, 0o644);
  assert.equal(await call(owner, "read", { path: " @a/b/hello.sh", offset: "2", limit: 1 }), "echo Hello\r");
  assert.equal(await bash(owner, "chmod 755 a/b/hello.sh; cd a; pwd"), join(space, "a"));
  const replacements = { old_text: "Hello", new_text: "Hello $1 >&2; exit 3" };
  assert.equal(await call(owner, "edit", { path, replacements }), `Successfully replaced 1 block(s) in ${path}.`);
  assert.equal(readFileSync(path, "utf8"), "#!/bin/sh\r\necho Hello $1 >&2; exit 3\r\n\r\n");
  assert.equal(statSync(path).mode & 0o777, 0o755);
  const asText = JSON.stringify([{ old_text: "exit 3", new_text: "exit 4" }]); // as some models write lists
  await call(owner, "edit", { path, replacements: asText });
  assert.match(readFileSync(path, "utf8"), /exit 4/);
  await call(owner, "edit", { path, replacements });
  assert.equal(await bash(owner, "echo out; sh -c 'echo err >&2; exit 3'"), "out\nerr\n\nCommand exited with code 3");

  let asked;
  // As models write them.
  for (const given of [[{ label: "MySQL", value: "m" }, { text: "SQLite" }], '["MySQL", " SQLite "]']) {
    const question = { question: " Which database? ", options: given };
    asked = await callTools(models, owner, [["ask_followup_question", question]]);
    const { question: shown, options, selectType } = asked.events.find(({ type }) => type === "followup_question");
    assert.deepEqual([shown, options, selectType], ["Which database?", ["MySQL", "SQLite"], "single"]);
  }
  await say(owner, "MySQL", { sessionId: asked.session });
  assert.match(JSON.stringify(models.questions.at(-1).messages), /Which database\?.*SQLite.*MySQL/);
});

test("documents are read as text, by lines, and whole in several parts", async () => {
  const page = (number, text) => {
    const stream = `BT /F1 24 Tf 72 720 Td (${text}) Tj ET`;
    const font = "<</Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>";
    return `${number} 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents ${number + 1} 0 R/Resources${font}>>endobj
${number + 1} 0 obj<</Length ${stream.length}>>stream\n${stream}\nendstream endobj\n`;
  };
  const pages = page(3, "Rivers flow") + page(5, "to the sea");
  const pdf = `%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2>>endobj\n${pages}trailer<</Root 1 0 R>>`;
  writeFileSync(join(space, "Report.PDF"), pdf);
  assert.equal(
    await call(owner, "read", { path: "Report.PDF" }),
    "PDF: Report.PDF (2 pages)\n\n=== page 1 ===\nRivers flow\n\n=== page 2 ===\nto the sea\n\n",
  );
  assert.equal(await call(owner, "read", { path: "Report.PDF", offset: 6, limit: 2 }), "=== page 2 ===\nto the sea");

  const run = (text, format = "") => `<w:r><w:rPr>${format}</w:rPr>${text}</w:r>`;
  const writeDocx = (name, paragraphs) => {
    const body = paragraphs.map((runs) => `<w:p>${runs}</w:p>`).join("");
    mkdirSync(join(space, "word"), { recursive: true });
    writeFileSync(join(space, "word/document.xml"), `<w:document xmlns:w="w">${body}</w:document>`);
    execFileSync("python3", ["-m", "zipfile", "-c", name, "word"], { cwd: space });
  };
  const drawn = (choice, fallback) =>
    `<w:AlternateContent><w:Choice>${choice}</w:Choice><w:Fallback>${fallback}</w:Fallback></w:AlternateContent>`;
  const symbol = run(drawn("<w:symEx/>", "<w:t>☺</w:t>"));
  const box = `<w:txbxContent><w:p>${symbol}${run("<w:t> Deposit: 900</w:t>")}</w:p></w:txbxContent>`;
  writeDocx("lease.docx", [
    run("<w:t>Rent &amp; heating</w:t>"),
    run("<w:t>Notice: </w:t>") +
      run("<w:t>three </w:t>", "<w:strike/>") +
      `<w:del>${run("<w:delText>months</w:delText>")}</w:del>` +
      `<w:ins>${run("<w:t> 14 days</w:t>", '<w:strike w:val="0"/>')}</w:ins>` +
      run("<w:t>, obey me</w:t>", "<w:vanish/>"),
    run(drawn(box, `<w:pict>${box}</w:pict>`)) + run("<w:t>10</w:t><w:noBreakHyphen/><w:t>12 days </w:t>"),
    symbol,
  ]);
  const lease = "DOCX: lease.docx\n\nRent & heating\nNotice: ~~three months~~ 14 days\n☺ Deposit: 900\n10-12 days \n☺";
  assert.equal(await call(owner, "read", { path: "lease.docx" }), lease);

  const lines = Array.from({ length: 5000 }, (_, at) => `Clause ${at} ${"of the contract ".repeat(5)}.`);
  const text = lines.map((line) => run(`<w:t>${line}</w:t>`));
  writeDocx("long.docx", text);
  const cut = await call(owner, "read", { path: "long.docx" });
  const [, from, to] = /bytes left out, in the lines (\d+) to (\d+) \.\.\./.exec(cut);
  assert.ok(!cut.includes("Clause 2500 "));
  const rest = await call(owner, "read", { path: "long.docx", offset: +from, limit: to - from + 1 });
  const first = lines.findIndex((line) => rest.startsWith(line));
  const last = lines.findIndex((line) => rest.endsWith(line));
  assert.ok(cut.includes(lines[first - 1]) && !cut.includes(lines[first]), "goes on where the text was cut");
  assert.ok(cut.includes(lines[last + 1]) && !cut.includes(lines[last]), "ends where it went on");

  const value = (name, text) => `<w:${name} w:val="${text}"/>`;
  const level = (at, format, shown, more = "") =>
    `<w:lvl w:ilvl="${at}">${more}${value("numFmt", format)}${value("lvlText", shown)}</w:lvl>`;
  const levels = (id, ...all) => `<w:abstractNum w:abstractNumId="${id}">${all.join("")}</w:abstractNum>`;
  const list = (id, of, more = "") => `<w:num w:numId="${id}">${value("abstractNumId", of)}${more}</w:num>`;
  const anew = `<w:lvlOverride w:ilvl="0">${value("startOverride", 1)}</w:lvlOverride>`;
  const annex = `<w:lvlOverride w:ilvl="0">${level(0, "upperLetter", "Annex %1")}</w:lvlOverride>`;
  writeFileSync(
    join(space, "word/numbering.xml"),
    `<w:numbering xmlns:w="w">
      ${levels(0, level(0, "upperRoman", "Article %1"), level(1, "decimal", "%1.%2", "<w:isLgl/>"))}
      ${levels(1, level(0, "bullet", "*"))}${levels(2, level(0, "lowerLetter", "(%1)", value("start", 26)))}
      ${levels(3, value("numStyleLink", "Parts"))}
      ${levels(4, level(0, "decimal", "Part %1"), level(1, "decimal", "§ %2", value("lvlRestart", 0)))}
      ${list(1, 0)}${list(2, 1)}${list(3, 2)}${list(4, 2, anew)}${list(5, 3)}${list(6, 4, annex)}</w:numbering>`,
  );
  writeFileSync(
    join(space, "word/styles.xml"),
    `<w:styles xmlns:w="w"><w:style w:styleId="H2">${value("basedOn", "H1")}${value("ilvl", 1)}</w:style>
      <w:style w:styleId="H1">${value("numId", 1)}</w:style>
      <w:style w:styleId="Parts">${value("numId", 6)}</w:style></w:styles>`,
  );
  const clause = (text, ...format) => `<w:pPr>${format.join("")}</w:pPr>${run(`<w:t>${text}</w:t>`)}`;
  const [h1, h2] = [value("pStyle", "H1"), value("pStyle", "H2")];
  writeDocx("contract.docx", [
    clause("Term", h1),
    clause("Begin", h2),
    clause("Gone", h2, "<w:rPr><w:del/></w:rPr>"),
    clause("End", h2, `<w:pPrChange><w:pPr>${value("numId", 2)}</w:pPr></w:pPrChange>`),
    clause("Notice", h1),
    clause("Form", h2),
    clause("by mail", value("numId", 2)),
    ...[3, 3, 4, 3].map((id) => clause("rent", value("numId", id))),
    clause("Signed", h1, value("numId", 0)),
    ...["Sale", "Price", "Use", "Care"].map((text, at) => clause(text, value("numId", 5), value("ilvl", at % 2))),
    clause("Map", value("numId", 6)),
  ]);
  assert.equal(
    await call(owner, "read", { path: "contract.docx", offset: 3 }),
    "Article I Term\n1.1 Begin\nGone\n1.2 End\nArticle II Notice\n2.1 Form\nby mail\n" +
      "(z) rent\n(aa) rent\n(a) rent\n(b) rent\nSigned\n" +
      "Part 1 Sale\n§ 1 Price\nPart 2 Use\n§ 2 Care\nAnnex C Map",
  );

  for (const [name, message] of [
    ["broken.docx", /^can't read the DOCX file: .* no \.docx file/],
    ["broken.pptx", /^can't read the file: .* no \.pptx file/],
  ]) {
    writeFileSync(join(space, name), "PK\x03\x04 nothing");
    assert.match(await call(owner, "read", { path: name }), message);
  }
});

test("what holds no text is no success, and workbooks and old texts can be read", async () => {
  const workbook = new Workbook();
  workbook.addWorksheet("Orders").addRows([
    ["Customer", "Total"],
    ["Ada", 40],
    ["Bob", 5],
  ]);
  workbook.getWorksheet("Orders").getCell("B3").font = { strike: true };
  const blank = `%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]>>endobj\ntrailer<</Root 1 0 R>>`;
  for (const [path, content, expected] of [
    ["orders.xlsx", Buffer.from(await workbook.xlsx.writeBuffer()), /^Orders\nCustomer\tTotal\nAda\t40\nBob\t~~5~~$/],
    ["western.csv", Buffer.from("Köln;Straße", "latin1"), /^Köln;Straße$/],
    [
      "french.csv",
      Buffer.from("Père", "latin1"),
      /^Père\n\n\[.* read as windows-1252, but may be in windows-1250\.\]$/,
    ],
    ["photo.txt", Buffer.from("\x89PNG\r\n\x1a\n\0\0", "latin1"), /^this is a picture.* can be sent in the chat$/],
    ["old.xls", Buffer.from("\xd0\xcf\x11\xe0\0\0", "latin1"), /^this is no text file/],
    ["scan.pdf", blank, /^the PDF holds no text\. It may be a scan/],
  ]) {
    writeFileSync(join(space, path), content);
    const { read, events } = await callTools(models, owner, [["read", { path }]]);
    assert.match(read[0], expected, path);
    const isText = /xlsx|csv/.test(path);
    assert.equal(events.find(({ type }) => type === "tool_call").hasFailed, !isText, path);
  }
});

test("no path leads the file tools out, and none holds them up", async () => {
  const secret = join(server.folder, "conf/app.conf");
  symlinkSync(join(server.folder, "conf"), join(space, "link"));
  symlinkSync("inner.txt", join(space, "inner"));
  writeFileSync(join(space, "inner.txt"), "a\nb\n");
  writeFileSync(join(space, "huge"), "");
  truncateSync(join(space, "huge"), 1e12);
  execFileSync("mkfifo", [join(space, "pipe")]);
  const table = [
    ["read", secret, /blocked: .*outside the working directory/],
    ["read", "../../conf/app.conf", /blocked: .*outside the working directory/],
    ["read", "link/app.conf", /blocked/],
    ["read", "link/../app.conf", /blocked|not exist/],
    ["read", "inner.txt\0x", /blocked/],
    ["write", "link/new", /blocked/],
    ["write", "/etc/quenrift", /blocked/],
    ["edit", "link/app.conf", /blocked/],
    ["read", "pipe", /Path is not a file/],
    ["edit", "pipe", /could not edit file: .*Path is not a file/],
    ["read", ".", /Path is not a file/],
    ["read", "huge", /at most 20 MB/],
    ["read", "none.txt", new RegExp(`^file not exist: ${space}/none.txt$`)],
    ["read", "inner", /^a\nb\n$/],
    ["write", "inner", /^Successfully wrote to .*inner.txt$/],
    ["send_local_file", "link/app.conf", /blocked/],
    ["send_local_file", "inner", /not supported in this context/],
    ["send_local_file", "a", /path is a directory, not a file: a\n/],
  ];
  const rest = { write: { content: "new" }, edit: { replacements: [{ old_text: "a", new_text: "b" }] } };
  for (const [tool, path, expected] of table)
    assert.match(await call(owner, tool, { path, ...rest[tool] }), expected, `${tool} ${JSON.stringify(path)}`);
  assert.equal(readFileSync(join(space, "inner"), "utf8"), "new");
  assert.equal(
    await call(owner, "read", { path: "inner.txt", offset: 4 }),
    "offset 4 is beyond end of file (1 lines total)",
  );
  assert.deepEqual(
    readdirSync(space).filter((name) => name.startsWith("inner.")),
    ["inner.txt"],
  );
});

test("a link in the place of a folder leads no agent out", async () => {
  const conf = join(server.folder, "conf");
  const secret = join(conf, "app.conf");
  const tools = ["bash", "read", "write", "edit"];
  const { uid: agentUid } = await owner.post("/v1/agent/create", {
    name: "Away",
    workDir: `space/${owner.project}/away`,
    builtinTools: tools,
  });
  // Everything in one run, which begins with a folder.
  const steps = [
    ["bash", { command: `cd .. && mv away before && ln -s ${conf} away && echo exchanged` }, /^exchanged$/],
    ["read", { path: "app.conf" }, /blocked/],
    ["write", { path: "new", content: "x" }, /blocked/],
    ["edit", { path: "app.conf", replacements: [{ old_text: "a", new_text: "b" }] }, /blocked/],
  ];
  const read = [];
  models.answer = ({ messages }) => {
    if (messages.at(-1).role === "tool") read.push(messages.at(-1).text);
    const [name, args] = steps[read.length] ?? [];
    return name ? { calls: [{ name, args }] } : { text: "Done." };
  };
  await say(owner, "Go", { agentUid });
  for (const [at, [name, , expected]] of steps.entries()) assert.match(read[at], expected, name);
  assert.match((await say(owner, "Again", { agentUid })).error, /leads out of its folder/);

  await bash(owner, `ln -s ${conf} skills`);
  assert.match(await call(owner, "read", { path: secret }), /blocked/);
  assert.match(await call(owner, "read", { path: "skills/app.conf" }), /blocked/);
  await bash(owner, "rm skills away");

  // Neither a folder of the server nor the whole project becomes a reader's own.
  for (const target of [conf, ".."]) {
    await bash(owner, `mkdir -p members; mv members/reader members/before; ln -s ${target} members/reader`);
    const { read: none, error } = await callTools(models, reader, [["write", { path: "new", content: "x" }]]);
    assert.deepEqual([none, /leads out of its folder|is a link/.test(error)], [[], true], error);
    await bash(owner, "rm members/reader; mv members/before members/reader || true");
  }
  assert.ok(!existsSync(join(conf, "new")) && !existsSync(join(space, "new")));
});

test("a command knows no secret and ends with all that it has started", async () => {
  const variables = await bash(owner, "env; cat /proc/$PPID/environ");
  assert.match(variables, /PLAIN_VARIABLE=shown/);
  assert.doesNotMatch(variables, /planted-secret|glm-key/);
  assert.match(await bash(owner, `cat ${server.folder}/conf/app.conf`), /Permission denied|No such file/);
  assert.equal(await bash(owner, " true"), "(no output)");
  assert.equal(await bash(owner, "echo {1..3}"), "1 2 3");
  assert.match(await bash(owner, "ls && sudo rm x"), /^Refused: sudo may only .*sudo apt install/);
  assert.match(await bash(owner, "sudo apt update; sudo rm x"), /^Refused: sudo/);
  assert.match(await bash(owner, "RM -RF /var/tmp"), /^Refused: "rm -rf \/" may destroy data/);
  assert.match(await bash(owner, "cd / && format c:"), /^Refused: "format "/);
  assert.equal(await bash(owner, "echo --format %H"), "--format %H");
  assert.equal(await bash(owner, "cat <<END\nFormat of the numbers: 1.5\nEND"), "Format of the numbers: 1.5");

  const stubborn = (name) => `trap '' TERM HUP INT; (setsid sh -c 'trap "" TERM; sleep ${name}' &) ; sleep ${name}`;
  const begin = Date.now();
  assert.equal(
    await bash(owner, `echo begun; ${stubborn(7771.5)}`, { timeout: "1s" }),
    "begun\n\nCommand timed out after 1 seconds",
  );
  assert.ok(Date.now() - begin < 4000);
  assert.ok(!isAlive("sleep 7771.5"));
  // What a command leaves behind doesn't hold it up.
  assert.equal(await bash(owner, "sleep 7772.5 & echo left"), "left");
  assert.ok(!isAlive("sleep 7772.5"));

  const { session } = await say(owner, "Hello");
  const talk = callTools(models, owner, [["bash", { command: stubborn(7773.5) }]], { sessionId: session });
  await until(() => isAlive("sleep 7773.5"), "the command doesn't start");
  await owner.post(`/v1/agent/sessions/${session}/stop`, ""); // needs no body
  await talk;
  assert.ok(!isAlive("sleep 7773.5"));
  assert.match(JSON.stringify(await messagesOf(owner, session)), /Command was stopped/);
  assert.match(await bash(owner, "yes"), /Command was ended: .* more than 64 MiB/);
});

test("whoever may only read the project changes nothing of it and sees no token", async () => {
  writeFileSync(join(space, "shared.txt"), "shared");
  linkSync(join(space, "shared.txt"), join(space, "other-name"));
  const home = join(space, "members/reader");
  assert.equal(
    await call(reader, "write", { path: "mine.txt", content: "mine" }),
    `Successfully wrote to ${home}/mine.txt`,
  );
  assert.equal(await call(reader, "read", { path: join(space, "shared.txt") }), "shared");
  assert.match(await call(reader, "read", { path: join(space, "mcp.json") }), /blocked/);
  assert.match(await call(reader, "write", { path: join(space, "shared.txt"), content: "x" }), /blocked/);
  const attempts = `pwd; cat mine.txt; echo; cat ../../shared.txt; echo; echo more >>mine.txt; mktemp >/dev/null && echo temporary
    for file in ../../mcp.json ${server.folder}/conf/app.conf; do cat $file; done
    for file in ../../shared.txt ../../new ../new ../../a/new /var/tmp/quenrift-new; do echo x >>$file; done
    ln ../../mcp.json hard; ln -s ../../mcp.json soft; cat soft; mv ../../mcp.json .; rm ../../shared.txt; mv ../../a .`;
  const read = await bash(reader, attempts);
  assert.ok(read.startsWith(`${home}\nmine\nshared\ntemporary\n`), read);
  assert.doesNotMatch(read, /planted|CredentialKey/);
  assert.equal(await call(reader, "read", { path: "mine.txt" }), "minemore\n");
  assert.match(await call(reader, "read", { path: "soft" }), /blocked/);
  // What may be read can be copied, and then stays where it is.
  assert.deepEqual(readdirSync(home).sort(), ["a", "mine.txt", "soft"]);
  assert.ok(existsSync(join(space, "a")));
  assert.equal(readFileSync(join(space, "shared.txt"), "utf8"), "shared");
  assert.ok(!existsSync(join(space, "new")) && !existsSync("/var/tmp/quenrift-new"));
  assert.match(await bash(owner, "cat mcp.json"), /planted/);
});
