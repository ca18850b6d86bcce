import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, keyOf, person, query, signature } from "../api/people.mjs";

let server;
let admin;
before(async () => {
  // Ordinary requests are counted in this run mode only, which needs a domain of the hosted service.
  const settings = "RunMode = dev\nDomain = hosted.test\nHostedDomains = hosted.test";
  server = await startServer({ settings, args: ["-d", "localhost"] });
  admin = await administrator(server);
});
after(() => server?.stop());

test("only the exact path and method lead to a route", async () => {
  const unknown = [
    ["POST", "/v1/user/infos"],
    ["POST", "/v1/user/info/"],
    ["POST", "/v1/User/info"],
    ["POST", "/v1//user/info"],
    ["POST", "/v1/user%2Finfo/x"],
    ["POST", "/v1/user/login/../info"],
    ["GET", "/v1/user/info"],
    ["HEAD", "/v1/project/invite_url/a/b/c"],
    ["GET", "/v1/project/invite_url/a//c"],
  ];
  for (const [method, path] of unknown) assert.equal((await admin.send(method, path)).status, 404, `${method} ${path}`);
  assert.equal((await admin.post("/v1/user/%69nfo")).user, "quenrift");
});

test("a body that can't be read is refused in the caller's language, and nothing else happens", async () => {
  const cases = [
    ["/v1/role/create", "", /^Invalid parameters: ./],
    ["/v1/role/create", '{"name":"cl', /^Invalid parameters: ./],
    ["/v1/role/create", '["clerk"]', /^Invalid parameters: ./],
    ["/v1/role/create", '{"name":7}', /^Invalid parameters: name: ./],
    ["/v1/role/create", `{"name":"clerk","x":${"[".repeat(100_000)}`, /^Invalid parameters: ./],
    ["/v1/user/create_account", "{", /^Invalid parameters:./],
  ];
  for (const [path, body, wanted] of cases) {
    const { status, headers, body: text } = await admin.send("POST", path, body);
    const { code, message } = JSON.parse(text).response.error;
    assert.deepEqual([status, code], [200, "requestError.invalidParams"], body.slice(0, 20));
    assert.equal(headers["content-type"], "application/json; charset=utf-8");
    assert.match(message, wanted);
  }
  const german = await admin.post("/v1/role/create", "{", { Lang: "de" });
  assert.doesNotMatch(german.error.message, /^Invalid parameters/);
  assert.match((await admin.post("/v1/role/create", "{", { Lang: "xx" })).error.message, /^Invalid parameters: /);
  assert.equal((await admin.post("/v1/role/list")).total, 3);
});

test("a request works in the project that it names, else in the personal one or in none", async () => {
  const ann = await colleague(server, admin, "ann");
  const { uuid } = await ann.post("/v1/project/create", { name: "Garden" });
  const ownerSeen = async (path, headers) => {
    const { error } = await ann.post(`/v1/project/create${path}`, { name: "Next" }, headers);
    return error ? error.message : "ann";
  };
  assert.equal(await ownerSeen("", { Project: "0" }), "ann");
  assert.equal(await ownerSeen("", { Project: "gone" }), "ann");
  assert.equal(await ownerSeen(`?project=${uuid}`, { Project: "" }), "ann");
  assert.equal(await ownerSeen("", { Project: "" }), "Only project owner() can create project");
  const bob = await colleague(server, admin, "bob");
  const { uuid: lost } = await bob.post("/v1/project/create", { name: "Lost" });
  const [{ id }] = (await admin.post("/v1/user/list", { keyword: "bob" })).list;
  await admin.post("/v1/user/delete", { ids: [id] });
  assert.equal(await ownerSeen("", { Project: lost }), "permissionDenied");
  const home = (await admin.post("/v1/user/info")).defaultProjectUuid;
  assert.equal(await ownerSeen(`?project=${uuid}`, { Project: home }), "permissionDenied");
});

test("a signature counts for its own request, for five minutes", async () => {
  const { defaultProjectUuid } = await admin.post("/v1/user/info");
  const key = keyOf(server, defaultProjectUuid);
  const now = Math.floor(Date.now() / 1000);
  const path = "/v1/user/info";
  const signed = (more) => signature(key, "POST", path, more);
  const cases = [
    ["", signed(), undefined],
    ["?b=2&a=x%20y&a=3", signed({ line: "a=x y&b=2" }), undefined],
    ["", signed({ time: now - 290 }), undefined],
    ["", signed({ time: now - 310 }), "request expired, timestamp out of range"],
    ["", signed({ time: now + 310 }), "request expired, timestamp out of range"],
    ["", signed({ time: "soon" }), "invalid X-Timestamp"],
    ["?a=1", signed(), "signature verification failed"],
    ["", signature(key, "POST", "/v1/user/list"), "signature verification failed"],
    ["", { ...signed(), "X-Signature": signed()["X-Signature"].toUpperCase() }, "signature verification failed"],
    ["", { ...signed(), "X-Secret-Id": "AKID" }, "invalid or disabled secret_id"],
    ["", { "X-Secret-Id": key.id }, "missing required headers: X-Secret-Id, X-Timestamp, X-Signature"],
  ];
  for (const [line, headers, message] of cases) {
    const answer = await person(server).post(path + line, "", headers);
    assert.deepEqual(
      [answer.error?.message, answer.defaultProjectUuid],
      [message, message ? undefined : defaultProjectUuid],
    );
  }
  query(server, "update api_key set enabled=0");
  assert.equal((await person(server).post(path, "", signed())).error.message, "invalid or disabled secret_id");
});

const limitHeaders = ({ headers }) => [headers["x-ratelimit-limit"], headers["x-ratelimit-remaining"]];

test("an address may try to sign in twenty times a minute, whatever else it does", async () => {
  const hasty = person(server);
  await hasty.post("/v1/role/list");
  for (let i = 0; i < 20; i++) {
    const answer = await hasty.send("POST", "/v1/user/login", "{");
    assert.equal(JSON.parse(answer.body).response.error.code, "requestError.invalidParams");
    assert.deepEqual(limitHeaders(answer), [undefined, undefined]);
  }
  const refused = await hasty.send("POST", "/v1/user/login", "{");
  assert.equal(JSON.parse(refused.body).response.error.code, "requestError.tooManyRequest");
  assert.deepEqual(limitHeaders(refused), ["20", "0"]);
  const wait = refused.headers["x-ratelimit-reset"] - Date.now() / 1000;
  assert.ok(wait > 50 && wait <= 61, `${wait}`);
  assert.equal((await hasty.post("/v1/role/list")).error.code, "loginVerificationError");
});

test("sixty requests a second are enough for one address, or what the operator allows for a path", async () => {
  // What the refusals among so many requests at once say.
  const flood = async (path, count) => {
    const somebody = person(server);
    const answers = await Promise.all(Array.from({ length: count }, () => somebody.post(path)));
    const refused = answers.filter((answer) => answer.error.code === "requestError.tooManyRequest");
    return refused.map((answer) => answer.error.message.match(/limit:\d+/)[0]);
  };
  assert.deepEqual(await flood("/v1/role/list", 60), []);
  assert.ok((await flood("/v1/role/list", 200)).includes("limit:60"));

  query(server, "insert into ip_rate_limit (user, api, period, `limit`) values ('', '/v1/menu/list', 60, 5)");
  await server.end();
  await server.start();
  assert.deepEqual(await flood("/v1/menu/list", 4), []);
  assert.deepEqual(await flood("/v1/menu/list", 4), ["limit:5", "limit:5", "limit:5"]);
  assert.deepEqual(await flood("/v1/role/list", 20), []);
});
