import assert from "node:assert/strict";
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, keyOf, password, person, signature } from "./people.mjs";

let server;
let admin;
before(async () => {
  server = await startServer({ settings: "TrustedProxies = 127.0.0.200" });
  admin = await administrator(server);
});
after(() => server?.stop());

const userOf = async (somebody) => (await somebody.post("/v1/user/info")).user;

async function expectSignedOut(somebody) {
  assert.equal((await somebody.post("/v1/user/info")).error?.code, "loginVerificationError");
}

test("signing in gives a session of its own, which only the server and the browser know", async () => {
  const ann = person(server);
  ann.cookie = `quenrift_uid=${"a".repeat(64)}`;
  const before = await readdir(join(server.folder, "session"));
  await expectSignedOut(ann);
  assert.deepEqual(await readdir(join(server.folder, "session")), before, "strangers fill the disk");

  const answer = await ann.send("POST", "/v1/user/login", { name: " quenrift ", password: server.password });
  assert.equal(JSON.parse(answer.body).response.user, "quenrift");
  assert.match(
    answer.headers["set-cookie"].join(),
    /^quenrift_uid=[0-9a-f]{64}; Path=\/; Expires=[^;]+ GMT; Max-Age=86400; HttpOnly; SameSite=Lax$/,
  );
  assert.notEqual(ann.cookie, `quenrift_uid=${"a".repeat(64)}`);

  const first = ann.cookie;
  await ann.signIn("quenrift", server.password);
  assert.notEqual(ann.cookie, first);
  ann.cookie = first;
  await expectSignedOut(ann);
});

test("after signing out, a copied cookie is worth nothing", async () => {
  const bob = await colleague(server, admin, "bob");
  const copied = bob.cookie;
  const answer = await bob.send("POST", "/v1/user/logout");
  assert.deepEqual([answer.status, answer.body, bob.cookie], [200, "", "quenrift_uid="]);
  bob.cookie = copied;
  await expectSignedOut(bob);
});

test("a page is served only for the one whom it takes for signed in", async () => {
  const zoe = await colleague(server, admin, "zoë");
  const codeFor = async (user) => (await zoe.post("/v1/user/info", {}, { User: user })).error?.code;
  assert.deepEqual(
    [await codeFor("zo%C3%AB"), await codeFor(""), await codeFor("bob")],
    [undefined, undefined, "loginVerificationError"],
  );
  // A window that still shows somebody else's page may sign in.
  const answer = await zoe.post("/v1/user/login", { name: "zoë", password }, { User: "bob" });
  assert.equal(answer.user, "zoë");
});

test("ten failures close the door to an address, whatever it claims to be", async () => {
  const guesser = person(server);
  const guess = async (word, from) => {
    const headers = { "X-Forwarded-For": from, "X-Real-Ip": from };
    return (await guesser.post("/v1/user/login", { name: "quenrift", password: word }, headers)).error?.message;
  };
  for (let i = 0; i < 10; i++) assert.equal(await guess("wrong", `10.0.0.${i}`), "invalid user or password not right");
  assert.equal(await guess(server.password, "10.0.0.99"), "too many failures, please try again after an hour");
  assert.equal((await person(server).signIn("quenrift", server.password)).user, "quenrift");
});

test("all addresses of one IPv6 network are one caller", async () => {
  const proxy = person(server);
  proxy.address = "127.0.0.200";
  const guess = async (word, from) =>
    (await proxy.post("/v1/user/login", { name: "quenrift", password: word }, { "X-Real-Ip": from })).error?.message;
  for (let i = 1; i <= 10; i++)
    assert.equal(await guess("wrong", `2001:db8:0:1:${i}::1`), "invalid user or password not right");
  assert.equal(await guess(server.password, "2001:db8:0:1::99"), "too many failures, please try again after an hour");
  for (let i = 1; i <= 9; i++) await guess("wrong", `2001:db8:0:1:${i}::2`);
  assert.match(await guess("wrong", "2001:db8:0:1::3"), /too many request/);
  assert.equal(await guess(server.password, "2001:db8:0:2::1"), undefined);
});

test("a forgotten password locks nobody else out behind the same address, and a new one begins anew", async () => {
  const [iris, jan] = [await colleague(server, admin, "iris"), person(server)];
  jan.address = iris.address;
  const setPassword = (username, newPassword) =>
    admin.post("/v1/user/modify_user_password", { username, newPassword, telegramID: null });
  const expectIn = async (somebody, name, word) => assert.equal((await somebody.signIn(name, word)).user, name);
  await admin.post("/v1/user/create_account", { username: "jan", newPassword: password, passwordAgain: password });

  // As a program does that still has the old one.
  for (let i = 0; i < 25; i++) assert.ok((await iris.signIn("iris", "forgotten")).error);
  assert.match((await iris.signIn("iris")).error.message, /too many request/);
  await expectIn(jan, "jan");
  await setPassword("iris", "Better#2");
  await expectIn(iris, "iris", "Better#2");

  // A newcomer, whom the server doesn't know from there yet.
  await admin.post("/v1/user/create_account", { username: "kim", newPassword: password, passwordAgain: password });
  for (let i = 0; i < 11; i++) assert.ok((await jan.signIn("kim", "mistyped")).error);
  assert.match((await jan.signIn("kim")).error.message, /after an hour/);
  await expectIn(jan, "jan");
  await setPassword("kim", "Better#2");
  await expectIn(jan, "kim", "Better#2");
});

test("strangers who guess from everywhere keep nobody out who has signed in before", async () => {
  const hana = await colleague(server, admin, "hana");
  await server.end();
  await server.start();

  const refusals = [];
  let over = false;
  const strangers = Array.from({ length: 300 }, async () => {
    const stranger = person(server);
    while (!over) {
      const { error } = await stranger.post("/v1/user/login", { name: "hana", password: "guess" });
      if (error.code === "requestError.tooManyRequest") refusals.push(error.message);
      await pause(500);
    }
  });
  try {
    while (!refusals.length) await pause(10);
    for (let i = 0; i < 10; i++) assert.equal((await hana.signIn("hana")).user, "hana", `sign-in ${i}`);
    const change = { oldPassword: password, newPassword: "Better#2", passwordAgain: "Better#2" };
    assert.deepEqual(await hana.post("/v1/user/modify_password", change), {});
  } finally {
    over = true;
    await Promise.all(strangers);
  }
});

test("a new password ends the account's other sessions, but not the one that set it", async () => {
  const cora = await colleague(server, admin, "cora");
  const elsewhere = person(server);
  await elsewhere.signIn("cora");
  const change = { oldPassword: "wrong", newPassword: "Better#2", passwordAgain: "Better#2" };
  assert.equal((await cora.post("/v1/user/modify_password", change)).error.code, "internalError");
  assert.equal(await userOf(elsewhere), "cora");

  assert.deepEqual(await cora.post("/v1/user/modify_password", { ...change, oldPassword: password }), {});
  await expectSignedOut(elsewhere);
  assert.equal(await userOf(cora), "cora");
  assert.ok((await elsewhere.signIn("cora")).error);
  assert.equal((await elsewhere.signIn("cora", "Better#2")).user, "cora");
});

test("who is disabled or deleted is out, and a namesake inherits nothing", async () => {
  const dora = await colleague(server, admin, "dora");
  const emil = await colleague(server, admin, "emil");
  const key = keyOf(server, emil.project);
  const callSigned = () => person(server).post("/v1/user/info", "", signature(key, "POST", "/v1/user/info"));
  assert.equal((await callSigned()).user, "emil");

  const { list } = await admin.post("/v1/user/list", { limit: 100 });
  const idOf = (name) => list.find((account) => account.name === name).id;
  assert.deepEqual(await admin.post("/v1/user/enabled", { id: idOf("dora") }), {});
  assert.deepEqual(await admin.post("/v1/user/delete", { ids: [idOf("emil")] }), {});
  await expectSignedOut(dora);
  await expectSignedOut(emil);
  assert.equal((await dora.signIn("dora")).error.message, "invalid user or password not right");

  await colleague(server, admin, "emil");
  await expectSignedOut(emil);
  assert.equal((await callSigned()).error.message, "invalid or disabled secret_id");

  await admin.post("/v1/user/enabled", { id: idOf("dora") });
  assert.equal((await dora.signIn("dora")).user, "dora");
});

test("sessions outlive a power cut, and who lost theirs can sign in again", async () => {
  const fred = await colleague(server, admin, "fred");
  const others = await readdir(join(server.folder, "session"));
  const gina = await colleague(server, admin, "gina");
  await server.kill();
  const hers = (await readdir(join(server.folder, "session"))).find((name) => !others.includes(name));
  await writeFile(join(server.folder, "session", hers), "{");
  await server.start();
  assert.equal(await userOf(fred), "fred");
  assert.equal(await userOf(admin), "quenrift");
  await expectSignedOut(gina);
  assert.equal((await gina.signIn("gina")).user, "gina");
});
