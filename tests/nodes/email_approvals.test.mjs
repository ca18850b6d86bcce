// People approve by a link in a mail, and the run goes on.
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { foreignHost, makeCertificate, startMailServer } from "../support/mail_server.mjs";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, person, query, voteLink } from "../api/people.mjs";
import { endOfRun, node, tryNode, until } from "../api/trials.mjs";

let certificate;
let post;
let server;
let owner;
let visitor;
before(async () => {
  certificate = makeCertificate();
  post = await startMailServer(certificate);
  server = await startServer({ env: { SSL_CERT_FILE: certificate.file } });
  owner = await administrator(server);
  visitor = person(server);
});
after(async () => {
  await server?.stop();
  await post?.close();
  certificate?.remove();
});

let accounts = 0;
const account = (more) =>
  owner.post("/v1/credential/create", {
    name: `Mail ${++accounts}`,
    template: "smtp",
    parameters: { host: foreignHost, port: post.port, password: "right", from: "office@example.com", ...more },
  });

// A run whose output tells which way the approval took.
async function ask(cred, settings, more = {}) {
  const ways = ["true", "false", "terminate"];
  const parameters = {
    cred,
    title: "Order 7",
    type: "any",
    members: ["ada@example.com"],
    ...settings,
    ...Object.fromEntries(ways.map((way) => [way, way])),
  };
  const apps = [
    node("start", "start-trigger", {}, "ask"),
    { ...node("ask", "email-approval", parameters, ...ways), ...more },
    ...ways.map((way) => node(way, "workflow-output", { workflow_output: way })),
  ];
  const { uid, error } = await owner.post("/v1/workflow/test", { name: "Ask", desc: "", engine: "standard", apps });
  assert.equal(error, undefined);
  return uid;
}

const resultOf = (uid) => owner.post("/v1/execution/result", { uid });
async function nodeOf(uid) {
  const { apps } = await owner.post("/v1/execution/get", { uid });
  return apps.find(({ instId }) => instId === "ask");
}
const end = (uid) => endOfRun(owner, uid);
async function mailTo(recipient, count = 1) {
  const own = () => post.mails.filter((mail) => mail.recipient === recipient);
  await until(() => own().length >= count, `no mail to ${recipient}`);
  return own().at(-1);
}
const linksIn = (mail) => [...mail.text.matchAll(/https?:\S+/g)].map(([link]) => new URL(link).pathname);
const open = async (path) => (await visitor.send("GET", path)).body.trim();
// Presses the button on the page behind a link.
const vote = async (path) => (await visitor.send("POST", path)).body.trim();

const wayTaken = async (uid) => {
  await end(uid);
  const { apps } = await owner.post("/v1/execution/get", { uid });
  const taken = apps.filter(({ template, runtime }) => template === "workflow-output" && runtime?.status === "done");
  return taken.map(({ instId }) => instId).join();
};

test("a mail tells that the account behind it is disabled", async () => {
  const cem = await colleague(server, owner, "cem");
  const parameters = { host: foreignHost, port: post.port, password: "right", from: "office@example.com" };
  const cred = await cem.post("/v1/credential/create", { name: "Mail", template: "smtp", parameters });
  const apps = [
    node("start", "async-api", { module: "m", function: "f", method: "POST", login_verification: "None" }, "ask"),
    node("ask", "email-approval", { cred, title: "Pay", type: "any", members: ["zoe@example.com"] }),
  ];
  const workflow = { name: "Pay", desc: "", engine: "standard", enabled: true, apps };
  const { triggerUrl } = await cem.post("/v1/workflow/create", workflow);
  const [{ id }] = (await owner.post("/v1/user/list", { keyword: "cem" })).list;
  await owner.post("/v1/user/enabled", { id, enabled: false });
  await visitor.post(new URL(triggerUrl).pathname);
  const { text, html } = await mailTo("zoe@example.com");
  for (const words of [text, html]) assert.match(words, /a project of cem, whose account is disabled/);
  post.mails.length = 0;
});

test("two people are asked by mail, and one approval is not enough for both", async () => {
  const project = query(server, "select uuid from project where user='quenrift'");
  const folder = join(server.folder, "space", project);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "Übersicht.csv"), "a;b\n");
  symlinkSync("../../conf/app.conf", join(folder, "innocent.txt"));
  const title = "Bücher <b>für</b> das ganze Jahr, mit einem langen Titel\r\nBcc: eve@example.com";
  const uid = await ask(await account(), {
    title,
    text_content: "Line 1 & <script>alert(1)</script>\nLine 2",
    type: "and",
    members: ["ada@example.com", "bob@example.com, ada@example.com"],
    followers: ["eva@example.com"],
    true_text: "Ja",
    false_text: "<i>Nein</i>",
    attachments: [
      "Übersicht.csv",
      `space/${project}/Übersicht.csv`,
      "missing.txt",
      "innocent.txt",
      join(server.folder, "quenrift.db"),
      "/proc/self/environ",
    ],
  });
  const [ada, bob, eva] = await Promise.all(["ada", "bob", "eva"].map((name) => mailTo(`${name}@example.com`)));
  assert.equal(post.mails.length, 3);
  assert.deepEqual(post.logins.at(-1), { username: "office@example.com", password: "right", secure: true });
  assert.equal(ada.subject, title.replace("\r\n", "  "));
  assert.deepEqual(ada.from.value, [{ name: "Quenrift approvals", address: "office@example.com" }]);
  assert.equal(ada.headers.has("bcc"), false);
  assert.deepEqual(
    ada.attachments.map(({ filename, content }) => [filename, String(content)]),
    Array(2).fill(["Übersicht.csv", "a;b\n"]),
  );
  assert.match(ada.html, /Line 1 &amp; &lt;script&gt;alert\(1\)&lt;\/script&gt;<br>Line 2/);
  assert.match(ada.text, /Line 2\s+quenrift asks you, while testing a workflow\./);
  assert.ok(!ada.html.includes("<i>") && !ada.html.includes("<b>"));

  const [approve, reject, info] = linksIn(ada);
  assert.deepEqual(linksIn(eva), [info]);
  assert.match(await open(info), /still open.*Nobody has answered yet/s);
  // As scanners do, which open all links of a mail.
  for (const mail of [ada, bob]) for (const link of linksIn(mail).slice(0, 2)) await open(link);
  const question = await visitor.send("GET", approve);
  assert.equal(question.headers["content-type"], "text/html; charset=UTF-8");
  assert.match(question.body, /Line 1 &amp; &lt;script.*<form method="post">.*<button class="approve">Ja</s);
  assert.ok(question.body.includes("B&uuml;cher") || question.body.includes("Bücher &lt;b&gt;"));
  assert.match(await open(info), /Nobody has answered yet/);

  assert.match(await vote(approve), /Your answer: <strong>Ja<\/strong>/);
  for (const answer of [await vote(approve), await vote(reject), await open(reject)])
    assert.match(answer, /first answer counts.*repeat operation.*still open.*ada@example.com: <strong>Ja</s);
  assert.equal((await resultOf(uid)).status, "doing");

  await vote(linksIn(bob)[0]);
  assert.equal(await wayTaken(uid), "true");
  const { parameters, runtime } = await nodeOf(uid);
  const [output] = runtime.output;
  assert.equal(output.Status, 1);
  const members = ["ApprovalId", "Operations", "Status", "StartAt", "EndAt", "Type", "MissingAttachments"];
  assert.deepEqual(Object.keys(output), members);
  assert.equal(output.MissingAttachments.length, 4);
  assert.deepEqual(
    output.Operations.map(({ User, Status }) => [User, Status]),
    [["ada@example.com", 1], ["bob@example.com", 1]], // prettier-ignore
  );
  assert.ok(info.endsWith(`/${output.ApprovalId}`));
  assert.equal(parameters.approval_id, output.ApprovalId);
  assert.match(await open(info), /decided: <strong>Ja<\/strong>/);

  // Another node may go by the same decision; it mails nobody.
  const again = await ask(await account(), { approval_id: output.ApprovalId });
  assert.equal(await wayTaken(again), "true");
  assert.equal(post.mails.length, 3);
});

test("another node may name people and files as a list, in place of one entry or of all", async () => {
  writeFileSync(
    join(server.folder, "space", query(server, "select uuid from project where user='quenrift'"), "a, b.txt"),
    "text",
  );
  const data = { people: ["ann@example.com", "ned@example.com"], all: ["roy@example.com"], files: ["a, b.txt"] };
  const settings = {
    cred: await account(),
    title: "Order 8",
    type: "any",
    timeout: 1,
    members: ["{{start.output.0.people}}", "pam@example.com"],
    followers: "{{start.output.0.all}}",
    attachments: ["{{start.output.0.files}}"],
  };
  assert.equal((await tryNode(owner, "email-approval", settings, data)).error, "");
  for (const name of ["ann", "ned", "pam", "roy"])
    assert.equal((await mailTo(`${name}@example.com`)).attachments[0].filename, "a, b.txt");
});

test("an open question survives the server, and is decided once", async () => {
  const uid = await ask(await account(), { members: ["ben@example.com", "cyd@example.com"] });
  const [, reject] = linksIn(await mailTo("ben@example.com"));
  const [late] = linksIn(await mailTo("cyd@example.com"));
  // A mail that isn't noted as sent goes out again.
  await until(
    () => query(server, `select is_sent from email_approval where execution_uid='${uid}'`) === "1",
    "not noted",
  );
  await server.kill();
  await server.start();
  const count = post.mails.length;
  const answers = await Promise.all([vote(reject), vote(reject), vote(late)]);
  assert.ok(answers.some((text) => /repeat operation|has been decided/.test(text)));
  const way = await wayTaken(uid);
  assert.equal(way, answers[2].includes("Your answer") ? "true" : "false");
  assert.equal(post.mails.length, count);
});

test("a server that ends among the mails goes on with the next one", async () => {
  let hasBegun = false;
  const never = new Promise(() => {});
  post.refuse = (address) => (address === "jim@example.com" && (hasBegun = true) ? never : undefined);
  const uid = await ask(await account(), { members: ["ida@example.com", "jim@example.com"] });
  await until(() => hasBegun, "the second mail doesn't begin");
  await server.kill();
  post.refuse = () => undefined;
  await server.start();
  await vote(linksIn(await mailTo("jim@example.com"))[1]);
  assert.equal(await wayTaken(uid), "false");
  assert.equal(post.mails.filter(({ recipient }) => recipient === "ida@example.com").length, 1);
});

test("after a stop or the time limit the links say that nobody waits", async () => {
  const cred = await account();
  const stopped = await ask(cred, { members: ["dan@example.com"] });
  const [approve, , info] = linksIn(await mailTo("dan@example.com"));
  await owner.post("/v1/execution/stop", { uid: stopped });
  assert.equal((await end(stopped)).status, "stop");
  for (const link of [approve, info]) assert.match(await open(link), /closed without a decision/);
  assert.match(await vote(approve), /closed without a decision/);

  const late = await ask(cred, { members: ["dan@example.com"], timeout: 1 });
  assert.equal(await wayTaken(late), "terminate");
  assert.equal((await nodeOf(late)).runtime.output[0].Status, 99);
  assert.match(await open(linksIn(await mailTo("dan@example.com", 2))[1]), /closed without a decision/);

  // One approval would have been enough, but there is only a rejection.
  const silent = await ask(cred, { members: ["dan@example.com", "eve@example.com"], type: "or", timeout: 3 });
  await vote(linksIn(await mailTo("dan@example.com", 3))[1]);
  assert.equal(await wayTaken(silent), "false");
});

test("a retry mails only those who have no mail yet", async () => {
  let refusals = 0;
  post.refuse = (address) => (address === "fay@example.com" && ++refusals < 3 ? new Error("mailbox busy") : undefined);
  const errorHandler = { operation: "retry", retryCount: 5, retryInterval: 0 };
  const uid = await ask(await account(), { members: ["eli@example.com", "fay@example.com"] }, { errorHandler });
  const [approve] = linksIn(await mailTo("fay@example.com"));
  assert.equal(post.mails.filter(({ recipient }) => recipient === "eli@example.com").length, 1);
  await vote(approve);
  assert.equal(await wayTaken(uid), "true");

  post.refuse = () => new Error("no such user");
  const failed = await ask(await account(), { members: ["gil@example.com", "una@example.com"] });
  assert.equal((await end(failed)).status, "error");
  const { runtime } = await nodeOf(failed);
  assert.match(runtime.error, /refused the mail: 550 no such user/);
  assert.deepEqual([runtime.reason.code, runtime.reason.setting], ["mail_refused", "members"]);
  assert.match(runtime.reason.detail, /^gil@example.com: 550 no such user/);
  assert.match(await open(`/v1/webhook/email_approval_info/${runtime.output[0].ApprovalId}`), /without a decision/);
  post.refuse = () => undefined;
});

test("where the login isn't the sender's address, the user name opens the server", async (t) => {
  const logins = [];
  const strict = await startMailServer(certificate, {
    onAuth({ username, password }, session, done) {
      logins.push(username);
      done(username === "u4711" && password === "right" ? null : new Error("unknown login"), { user: username });
    },
  });
  t.after(() => strict.close());
  const cred = await account({ port: strict.port, username: "u4711" });
  await ask(cred, { members: ["ada@example.com", "bob@example.com"] });
  await until(() => strict.mails.length === 2, "the mails don't arrive");
  assert.deepEqual(logins, ["office@example.com", "u4711"]);
  assert.equal(strict.mails[0].from.value[0].address, "office@example.com");

  const uid = await ask(await account({ port: strict.port, username: "u0815" }), {});
  assert.equal((await end(uid)).status, "error");
  assert.equal((await nodeOf(uid)).runtime.reason.code, "mail_login");
});

test("a mail that can't be sent is told in plain words, and no password travels unencrypted", async (t) => {
  const plain = await startMailServer(certificate, { hideSTARTTLS: true, allowInsecureAuth: true });
  t.after(() => plain.close());
  const relay = await startMailServer(certificate, { hideSTARTTLS: true, authOptional: true });
  t.after(() => relay.close());
  const silent = createServer((socket) => socket.on("error", () => {}));
  await once(silent.listen(0, "127.0.0.1"), "listening");
  t.after(() => silent.close());
  for (const [more, settings, code, words] of [
    [{ password: "wrong" }, {}, "mail_login", /refused the login: 535/],
    [{ port: plain.port }, {}, "mail_unencrypted", /password was not sent/],
    [{ host: "other.localhost" }, {}, "certificate", /certificate/],
    [{ port: 1 }, {}, "no_connection", /connect/i],
    [{ host: "a b" }, {}, "unknown_host", /name can't be read/],
    [{ port: silent.address().port }, {}, "mail_slow", /timeout/],
    [{}, { cred: 4711 }, "no_credential", /invalid credential id in \+ app\[/],
    [{}, { members: ["ada@example.com", "x\r\nRCPT TO:<eve@example.com>"] }, "mail_address", /no mail address/],
  ]) {
    const uid = await ask(await account(more), settings);
    assert.equal((await end(uid)).status, "error", code);
    const { runtime } = await nodeOf(uid);
    assert.equal(runtime.reason.code, code, runtime.error);
    assert.match(runtime.error, words);
  }
  assert.deepEqual(plain.logins, []);

  await ask(await account({ port: relay.port }), {});
  await until(() => relay.mails.length === 1, "a relay without encryption gets no mail");
  await ask(await account({ port: plain.port, host: "127.0.0.1" }), {});
  await until(() => plain.mails.length === 1, "the local mail server gets no mail");
  assert.equal(plain.logins.length, 1);
});

test("mails and pages are in the language of the workflow's owner", async (t) => {
  t.after(() => owner.post("/v1/user/modify_language", { lang: "en" }));
  await owner.post("/v1/user/modify_language", { lang: "de" });
  const uid = await ask(await account(), { members: ["kai@example.com", "lea@example.com"] });
  const mail = await mailTo("kai@example.com");
  assert.match(
    mail.html,
    /lang="de".*Genehmigen.*Bitte antworten Sie vor \d\d\.\d\d\.20\d\d, \d\d:\d\d \(UTC\S*\)\..*Die erste Antwort entscheidet/s,
  );
  assert.match(mail.text, /Ablehnen:\nhttp/);
  const [approve, , info] = linksIn(mail);
  assert.match(await vote(approve), /Ihre Antwort: <strong>Genehmigen/);
  await end(uid);
  assert.match(await open(info), /Das ist entschieden:.*lea@example.com: keine Antwort/s);
});

test("a forged link changes nothing", async () => {
  const link = (text) => voteLink(server, text);
  await ask(await account(), { members: ["hal@example.com"] });
  const [approve, , info] = linksIn(await mailTo("hal@example.com"));
  const id = query(server, "select id from email_approval_operation where user='hal@example.com'");
  assert.ok(approve.endsWith(`/${link(`${id}#true`)}`));
  for (const [data, answer] of [
    ["0123", "Invalid Data"],
    ["zz".repeat(8), "Invalid Data"],
    [link(`${id}#true`).toUpperCase().replace(/^\d+$/, "X"), "Invalid Data"],
    [link("true"), '{"response":{}}'],
    [link("1#2#true"), '{"response":{}}'],
    [link("one#true"), "Invalid Id"],
    [link("999999#true"), "This question no longer exists."],
  ])
    for (const send of [open, vote]) assert.equal(await send(`/v1/webhook/email_approval/${data}`), answer, data);
  for (const send of [open, vote])
    assert.match(await send(`/v1/webhook/email_approval/${link(`${id}#perhaps`)}`), /<strong>ignore</);
  assert.equal(await open("/v1/webhook/email_approval_info/x"), "Not Exist");
  assert.match(await open(info), /still open.*Nobody has answered/s);
});

test("an approval goes with its run", async () => {
  const uid = await ask(await account(), { members: ["ida@example.com"] });
  const [, , info] = linksIn(await mailTo("ida@example.com"));
  await owner.post("/v1/execution/stop", { uid });
  await until(async () => (await resultOf(uid)).status === "stop", "it goes on");
  assert.match(await open(info), /Order 7/);
  await owner.post("/v1/execution/delete_all");
  assert.equal(await open(info), "Not Exist");
  const rows = `select count(*) from email_approval_operation where user='ida@example.com'`;
  assert.equal(query(server, rows), "0");
});

test('the folder "views" replaces a page', async () => {
  mkdirSync(join(server.folder, "views"));
  const page = join(server.folder, "views/approval_info.tpl");
  const id = query(server, "select approval_id from email_approval where status=0 order by id desc limit 1");
  writeFileSync(page, "{{Title}}: {{Result}}, {{#Members}}[{{.}}]{{/Members}}");
  assert.equal(await open(`/v1/webhook/email_approval_info/${id}`), "Order 7: running, [hal@example.com]");
  writeFileSync(page, "{{#Broken}}");
  assert.match(await open(`/v1/webhook/email_approval_info/${id}`), /still open/);
});
