import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { person, query } from "./people.mjs";

let github;
let server;
// The number of each account at GitHub, by its name there.
const numbers = {};
let lastNumber = 1000;
const numberOf = (login) => (numbers[login] ??= ++lastNumber);

before(async () => {
  github = await startService(({ path, query: given, headers }) => {
    if (path === "/login/oauth/access_token") {
      const known = given.get("client_id") === "app&1" && given.get("client_secret") === "s#cret";
      return known && given.get("code") !== "bad" ? { access_token: given.get("code") } : { error: "bad_verification" };
    }
    const login = headers.authorization?.replace("token ", "");
    const shown = { email: null, avatar_url: "https://a/1", html_url: "https://b" };
    return login ? { id: numberOf(login), login, ...shown } : { message: "who?" };
  });
  const settings = [
    "GithubClientID = app&1",
    "GithubSecrets = s#cret",
    "GithubCallback = http://here/v1/auth/github/callback",
    `GithubUrl = ${github.url}`,
    `GithubApiUrl = ${github.url}`,
  ].join("\n");
  server = await startServer({ settings });
});
after(() => Promise.all([server?.stop(), github?.stop()]));

// Goes to GitHub and comes back with `code`; `state` replaces the one that the server gave.
async function comeBack(somebody, code, state) {
  const away = await somebody.send("GET", "/v1/auth/github/login");
  assert.equal(away.status, 301);
  assert.equal(away.headers["cache-control"], "no-store");
  const address = new URL(away.headers.location);
  assert.equal(address.searchParams.get("client_id"), "app&1");
  assert.equal(address.searchParams.get("redirect_uri"), "http://here/v1/auth/github/callback");
  const answer = new URLSearchParams({ code, state: state ?? address.searchParams.get("state") });
  return somebody.send("GET", `/v1/auth/github/callback?${answer}`);
}
const errorOf = ({ body }) => JSON.parse(body).response.error;
const userOf = async (somebody) => (await somebody.post("/v1/user/info")).user;

test("a person from GitHub gets an account, once, and is signed in", async () => {
  for (const visit of [1, 2]) {
    const ada = person(server, { Project: "0" });
    const back = await comeBack(ada, "ada");
    assert.deepEqual([back.status, back.headers.location], [301, server.url]);
    assert.equal(await userOf(ada), "gh_ada", `visit ${visit}`);
  }
  assert.equal(
    query(server, "select name, nickname, email, github_id, enabled from user where name like 'gh%'"),
    "gh_ada|ada||ada|1",
  );
  assert.equal(query(server, "select count(*) from project where user='gh_ada'"), "1");
});

// Somebody else takes over the former name.
function rename(login, to) {
  numbers[to] = numbers[login];
  numbers[login] = ++lastNumber;
}
// Which account here opens to somebody with this name at GitHub, or the refusal.
async function accountOf(login) {
  const somebody = person(server, { Project: "0" });
  const back = await comeBack(somebody, login);
  return back.status === 301 ? userOf(somebody) : errorOf(back).code;
}

test("an account follows its owner through a renaming, and isn't for whoever takes over the name", async () => {
  assert.equal(await accountOf("cleo"), "gh_cleo");
  rename("cleo", "cleopatra");
  assert.equal(await accountOf("cleo"), "permissionDenied");
  assert.equal(await accountOf("cleopatra"), "gh_cleo");
  assert.equal(query(server, "select count(*) from user where name like 'gh_cleo%'"), "1");
});

test("an account without a number belongs to the first who signs in to it", async () => {
  await accountOf("dora");
  query(server, "update user set github_number=0 where name='gh_dora'");
  assert.equal(await accountOf("dora"), "gh_dora");
  rename("dora", "dorothea");
  assert.equal(await accountOf("dora"), "permissionDenied");
  assert.equal(await accountOf("dorothea"), "gh_dora");
});

test("the name of a deleted account is free for somebody new", async () => {
  const admin = person(server, { Project: "0" });
  await comeBack(admin, "quenrift");
  query(server, "update user set role='administrator' where name='gh_quenrift'");
  admin.headers.Project = query(server, "select project from user where name='gh_quenrift'");
  await accountOf("emil");
  const id = Number(query(server, "select id from user where name='gh_emil'"));
  assert.deepEqual(await admin.post("/v1/user/delete", { ids: [id] }), {});
  rename("emil", "emilio");
  assert.equal(await accountOf("emil"), "gh_emil");
  assert.equal(await accountOf("emilio"), "gh_emilio");
});

test("another tab may open the sign-in page meanwhile", async () => {
  const ada = person(server, { Project: "0" });
  const away = await ada.send("GET", "/v1/auth/github/login");
  const state = new URL(away.headers.location).searchParams.get("state");
  assert.equal((await comeBack(ada, "ada", state)).status, 301);
});

test("a refused code, a foreign state and a disabled account sign nobody in", async () => {
  const eve = person(server, { Project: "0" });
  assert.equal(errorOf(await comeBack(eve, "bad")).code, "requestError.invalidParams");
  assert.equal(errorOf(await comeBack(eve, "eve;bob")).message, "fail to get github name");
  assert.equal(errorOf(await comeBack(eve, "mallory", "0".repeat(32))).message, "github oauth error");
  assert.equal(query(server, "select count(*) from user where name='gh_mallory'"), "0");

  await comeBack(person(server, { Project: "0" }), "bob");
  query(server, "update user set enabled=0 where name='gh_bob'");
  assert.equal(errorOf(await comeBack(eve, "bob")).code, "permissionDenied");
  assert.equal((await eve.post("/v1/user/info")).error.code, "loginVerificationError");
  assert.doesNotMatch(server.output, /s#cret|token ada/);
});

test("without both settings GitHub lets nobody in", async (t) => {
  const settings = [`GithubUrl = ${github.url}`, `GithubApiUrl = ${github.url}`, "GithubClientID = app&1"].join("\n");
  const closed = await startServer({ settings });
  t.after(closed.stop);
  const eve = person(closed, { Project: "0" });
  eve.cookie = "quenrift_github=mine";
  const before = github.requests.length;
  for (const path of ["login", "callback?code=eve&state=mine"])
    assert.equal(errorOf(await eve.send("GET", `/v1/auth/github/${path}`)).message, "NOT ENABLE");
  assert.equal(github.requests.length, before);
});
