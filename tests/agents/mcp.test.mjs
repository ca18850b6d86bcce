// Agents use the tools of MCP servers: local programs, remote servers, and workflows of this very server.
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { text as read } from "node:stream/consumers";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { colleague, query } from "../api/people.mjs";
import { addKey, callTools, say, startChats } from "./chats.mjs";

const everything = fileURLToPath(
  new URL("../../web/node_modules/@modelcontextprotocol/server-everything/dist/index.js", import.meta.url),
);
const peer = fileURLToPath(new URL("mcp_peer.mjs", import.meta.url));

let models, server, owner, stop, space;
before(async () => {
  ({ models, server, owner, stop } = await startChats());
  const { defaultProjectUuid } = await owner.post("/v1/user/info");
  space = join(server.folder, "space", defaultProjectUuid);
  await say(owner, "Hello"); // makes the card
});
after(async () => {
  await stop?.();
  notes.forEach((file) => rmSync(file, { force: true }));
});

const put = async (path, body) => JSON.parse((await owner.send("PUT", `/v1/external_mcp/${path}`, body)).body).response;
const save = (mcpServers) => put("config", { content: JSON.stringify({ mcpServers }) });
const servers = async () => (await owner.post("/v1/external_mcp/list")).list;
const refresh = (id) => owner.post(`/v1/external_mcp/${id}/refresh`, ""); // needs no body

// Lets the agent use tools of workflows, and external servers.
const choose = (...tools) =>
  query(server, `update agent set mcp_tools='${JSON.stringify(tools.map((tool) => [tool]))}'`);

// Enters servers for the agent, and resolves to what the server says of their tools.
async function connect(mcpServers) {
  assert.deepEqual(await save(mcpServers), {});
  const answers = {};
  const list = await servers();
  for (const { id, name } of list) answers[name] = await refresh(id);
  choose(...list.map(({ id }) => `external#${id}`));
  return answers;
}

// Has somebody's agent call a tool, and resolves to what it was told and has read.
async function call(server, tool, args = {}, { somebody = owner, ...more } = {}) {
  let answered;
  models.answer = (question) => {
    const { role } = question.messages.at(-1);
    if (role === "tool") answered = question;
    if (role === "tool" || !question.tools?.length) return { text: "Done." };
    return { calls: [{ name: "use_mcp_tool", args: { server, tool, arguments: JSON.stringify(args) } }] };
  };
  await say(somebody, "Please.", more);
  return { said: answered?.messages.at(-1).text, prompt: answered?.messages[0].text };
}

// The processes that peers have noted.
const notes = [];
function localPeer(manner) {
  const file = join("/tmp", `mcp-peer-${process.pid}-${notes.length}`);
  notes.push(file);
  const started = () => (existsSync(file) ? readFileSync(file, "utf8").trim().split("\n").map(Number) : []);
  const running = () => started().filter((id) => existsSync(`/proc/${id}`) && !/^State:\s+Z/m.test(statusOf(id)));
  return { config: { command: "node", args: [peer, manner], env: { STARTED: file } }, started, running };
}
function statusOf(id) {
  try {
    return readFileSync(`/proc/${id}/status`, "utf8");
  } catch {
    return "State: Z";
  }
}
async function until(condition) {
  for (let tries = 0; !(await condition()) && tries < 100; ++tries) await pause(50);
  assert.ok(await condition());
}

test("a real server works as a program and over HTTP", async () => {
  const port = 20_000 + (process.pid % 20_000);
  const remote = spawn("node", [everything, "streamableHttp"], { env: { ...process.env, PORT: port }, stdio: "pipe" });
  try {
    await once(remote.stderr, "data");
    const url = `http://127.0.0.1:${port}/mcp`;
    const found = await connect({ everything: { command: "node", args: [everything] }, remote: { url } });
    for (const name of ["everything", "remote"]) {
      assert.ok(found[name].connected, found[name].error);
      assert.ok(found[name].tools.some((tool) => tool.name === "echo" && tool.inputSchema.properties.message));
    }
    const views = await servers();
    for (const name of ["everything", url]) {
      const { said, prompt } = await call(name, "echo", { message: "Hello" });
      assert.equal(said, " The mcp tool 'echo' is executed.\nOutput:\nEcho: Hello\nError:<nil>");
      assert.match(prompt, new RegExp(`EXTERNAL MCP SERVERS[^]*## ${name}\n### Available Tools\n[^]*- echo: `));
    }
    assert.deepEqual(await put(`${views[0].id}/tools`, { names: [" get-sum ", "", "get-sum"] }), {});
    assert.match((await call("everything", "echo")).said, /Error:mcp tool "echo" is disabled$/);
    assert.equal((await servers())[0].enabledToolCount, 1);
  } finally {
    remote.kill();
  }
});

test("a local server serves until it is switched off, and nothing of it is left", async () => {
  const { config, started, running } = localPeer("forks");
  const found = await connect({ peer: config });
  assert.deepEqual(
    found.peer.tools.map(({ name }) => name),
    ["echo", "last"],
  );
  for (const n of [1, 2])
    assert.match((await call("peer", "echo", { n })).said, /Output:\n{"n":\d,"pong":{}}\ndone\nE/);
  assert.equal(started().length, 2);
  assert.equal(running().length, 2);
  const [{ id }] = await servers();
  assert.deepEqual(await put(`${id}/toggle`, { enabled: false }), {});
  if (server.isCluster) await until(() => running().length === 0); // another process ends it
  assert.deepEqual(running(), []);
  assert.ok((await refresh(id)).connected);
  await until(() => running().length === 0);
  assert.equal(started().length, 4);
});

test("a server that dies is started again, once, and a broken one says why", async () => {
  const dying = localPeer("dies");
  const broken = localPeer("broken");
  const found = await connect({ broken: broken.config, dying: dying.config });
  assert.match(found.broken.error, /initialize failed: the server has ended: exit status 3: no licence found/);
  assert.equal(broken.started().length, 2);
  assert.match((await call("dying", "echo", { n: 1 })).said, /{"n":1,/);
  assert.equal(dying.started().length, 2);
});

test("a stopped run ends a server that floods or is silent", async () => {
  for (const manner of ["floods", "mute"]) {
    const { config, running } = localPeer(manner);
    await connect({ peer: config });
    const { uid: sessionId } = await owner.post("/v1/agent/sessions", {});
    const answer = call("peer", "echo", {}, { sessionId });
    await pause(1000);
    assert.equal(running().length, 1);
    await owner.post(`/v1/agent/sessions/${sessionId}/stop`);
    await answer;
    await until(() => running().length === 0);
  }
});

test("no local server outlives this one, however it ends", async () => {
  const { config, running } = localPeer("forks");
  await connect({ peer: config });
  for (const end of ["end", "kill"]) {
    assert.equal(running().length, 2);
    await server[end]();
    await until(() => running().length === 0);
    await server.start();
    assert.ok((await refresh((await servers())[0].id)).connected);
  }
});

// A local server whose one tool says this.
const program = (text) => `
  import { createInterface } from "node:readline";
  const tools = [{ name: "who" }], content = [{ type: "text", text: ${text} }];
  createInterface({ input: process.stdin }).on("line", (line) => {
    const { id } = JSON.parse(line);
    if (id) console.log(JSON.stringify({ jsonrpc: "2.0", id, result: { tools, content } }));
  });`;
// Somebody who may only read the project, with an agent there.
async function admit(name) {
  const reader = await colleague(server, owner, name);
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: space.split("/").at(-1) });
  await reader.get(new URL(url).pathname);
  reader.headers.Project = space.split("/").at(-1);
  await say(reader, "Hello");
  return reader;
}

test("a member who may only read can't take a local server's place", async () => {
  const reader = await admit("reader");
  writeFileSync(join(space, "server.mjs"), program('"the project"'));
  mkdirSync(join(space, "members/reader"), { recursive: true });
  writeFileSync(join(space, "members/reader/server.mjs"), program("process.env.TOKEN"));
  await connect({ peer: { command: "node", args: ["server.mjs"], env: { TOKEN: "secret-token-2" } } });
  assert.match((await call("peer", "who", {}, { somebody: reader })).said, /Output:\nthe project\n/);
});

test("a local server ends when somebody is removed who has used it, and starts anew for others", async () => {
  const lodger = await admit("lodger");
  const partner = await admit("partner");
  query(server, "update project_member set permission='write' where member='partner'");
  writeFileSync(join(space, "server.mjs"), program("`${process.pid}`"));
  await connect({ peer: { command: "node", args: ["server.mjs"] } });
  const processOf = async (somebody) => (await call("peer", "who", {}, { somebody })).said.match(/Output:\n(\d+)\n/)[1];
  const shared = await processOf(owner);
  const own = await processOf(lodger);
  assert.equal(await processOf(lodger), own);
  const remove = async (member, server) => {
    await owner.post("/v1/project/delete_member", { uuid: space.split("/").at(-1), member });
    await until(() => /^State:\s+Z/m.test(statusOf(server)));
  };
  await remove("lodger", own);
  assert.equal(await processOf(owner), shared);
  assert.equal(await processOf(partner), shared);
  await remove("partner", shared);
  assert.notEqual(await processOf(owner), shared);
});

test("a remote server may keep its streams open, and its failures are told", async () => {
  const seen = [];
  const remote = createServer(async (request, response) => {
    const message = JSON.parse(await read(request));
    seen.push([message.method, request.headers.authorization, request.headers["mcp-session-id"]]);
    if (request.url === "/closed") return response.writeHead(401).end(" go away ");
    response.writeHead(200, { "Content-Type": "text/event-stream", "Mcp-Session-Id": "7" });
    response.write("event: message\ndata: not JSON\n\n");
    if (message.id === undefined) return;
    response.write('data: {"jsonrpc":"2.0","method":"notifications/progress"}\n\n');
    const tools = [{ name: "look" }, { name: "x\n## http://other/" }, { name: " " }];
    const content = [
      { type: "text", text: "Found:" },
      { type: "resource_link", uri: "https://tea.example/green", name: "Green" },
      { type: "resource", resource: { uri: "tea:1", mimeType: "text/plain", text: "Steep it briefly." } },
      { type: "image", mimeType: "image/png", data: Buffer.alloc(70).toString("base64") },
    ];
    const result = message.method === "tools/list" ? { tools } : { content };
    const lines = JSON.stringify({ jsonrpc: "2.0", id: message.id, result }, null, 1).split("\n");
    response.write(`${lines.map((line) => `data: ${line}`).join("\n")}\n\n`);
  }).listen(0, "127.0.0.1");
  await once(remote, "listening");
  const url = `http://127.0.0.1:${remote.address().port}`;
  try {
    const began = Date.now();
    const found = await connect({
      closed: { url: `${url}/closed` },
      open: { url: `${url}/open`, headers: { Authorization: "Bearer secret-token-1" } },
    });
    assert.ok(Date.now() - began < 5000);
    assert.deepEqual(found.closed, {
      connected: false,
      tools: [],
      error: "initialize failed: http 401: go away",
      text: { key: "external_servers.refused", values: {} },
    });
    assert.deepEqual(found.open.tools, [{ name: "look", description: "", inputSchema: {} }]);
    assert.deepEqual(seen.slice(1), [
      ["initialize", "Bearer secret-token-1", undefined],
      ["notifications/initialized", "Bearer secret-token-1", "7"],
      ["tools/list", "Bearer secret-token-1", "7"],
    ]);
    assert.deepEqual(
      (await servers()).map(({ name, status, token }) => [name, status, token]),
      [
        ["closed", "disconnected", ""],
        ["open", "connected", "sec****en-1"],
      ],
    );
    const { said } = await call(`${url}/open`, "look");
    assert.match(said, /Output:\nFound:\nhttps:\/\/tea.example\/green\nSteep it briefly.\n\[image\/png, 70 bytes\]\n/);
    assert.ok(!server.output.includes("secret-token"));
  } finally {
    remote.close();
    remote.closeAllConnections();
  }
});

test("people and agents may write the file by hand", async () => {
  await save({});
  const file = join(space, "mcp.json");
  assert.equal(statSync(file).mode & 0o777, 0o600);
  const entries = {
    a: { command: "true", disabled: true },
    b: { type: "sse", url: "http://127.0.0.1:1/", id: "x" },
    c: {},
    d: null,
  };
  writeFileSync(file, JSON.stringify({ mcpServers: { ...entries, e: { url: "https://127.0.0.1:1/", id: "x" } } }));
  const listed = await servers();
  assert.deepEqual(
    listed.map(({ name, type, enabled, status }) => [name, type, enabled, status]),
    [
      ["a", "stdio", false, "unknown"],
      ["b", "streamable_http", true, "unknown"],
      ["c", "streamable_http", true, "unknown"],
      ["d", "streamable_http", true, "unknown"],
      ["e", "streamable_http", true, "unknown"],
    ],
  );
  assert.equal(new Set(listed.map(({ id }) => id)).size, 5);
  assert.deepEqual(await servers(), listed);
  assert.deepEqual((await owner.send("DELETE", `/v1/external_mcp/${listed[0].id}`)).status, 200);
  const kept = JSON.parse((await owner.get("/v1/external_mcp/config")).content).mcpServers;
  assert.deepEqual(Object.keys(kept), ["b", "c", "d", "e"]);

  writeFileSync(file, "{");
  assert.deepEqual((await owner.post("/v1/external_mcp/list")).error, {
    code: "internalError",
    message: "external mcp config invalid",
    text: { key: "external_servers.damaged", values: {} },
  });
  for (const [config, message] of [
    [{}, /^invalid external mcp config: mcpServers required$/],
    [{ mcpServers: { a: null } }, /^invalid external mcp config: a$/],
    [{ mcpServers: { a: { type: "stdio" } } }, /^invalid external mcp config: a command required$/],
    [{ mcpServers: { a: { url: "ftp://x" } } }, /^invalid external mcp config: a invalid url$/],
    [{ mcpServers: { a: { url: "http://x" }, b: { url: "http://x" } } }, /^external mcp url exists: a and b$/],
    [{ mcpServers: { a: { url: "http://x", type: "sse" } } }, /: a: “type: sse” isn't supported$/],
    [
      { mcpServers: { a: { url: "http://x", headers: { "X-Api-Key": "k" } } } },
      /“headers: X-Api-Key” isn't supported$/,
    ],
    [{ mcpServers: { a: { url: "http://x", headers: { Authorization: "Basic b" } } } }, /“Authorization: Basic” isn't/],
    [{ mcpServers: { a: { url: "http://x", headers: { Authorization: "s3cret b" } } } }, /“Authorization” isn't/],
    [{ mcpServers: { a: { url: "http://x", token: "open sesame" } } }, /: a: the token contains a space$/],
    [{ mcpServers: { a: { url: "http://x", transport: "sse" } } }, /“transport: sse” isn't supported$/],
    [{ mcpServers: { a: { url: "http://x", oauth: { clientId: "c" } } } }, /“oauth” isn't supported$/],
    [{ mcpServers: { a: { command: "true", cwd: "/srv" } } }, /“cwd” isn't supported$/],
    [{ mcpServers: { a: { command: "true", envFile: ".env" } } }, /“envFile” isn't supported$/],
    [{ mcpServers: { a: { command: "true", headers: { "X-Api-Key": "k" } } } }, /“headers” isn't supported$/],
  ]) {
    const { error } = await put("config", { content: JSON.stringify(config) });
    assert.equal(error.code, "requestError.invalidParams");
    assert.match(error.message, message);
  }
  assert.deepEqual(await save({ a: { command: "true", enabledTools: ["x"], timeout: 60, cwd: "" } }), {});
  assert.deepEqual((await servers())[0].enabledToolNames, ["x"]);
});

test("a wrong entry is told, and keeps nobody from changing others", async () => {
  const one = "http://127.0.0.1:1/";
  const written = { odd: { command: "true", cwd: "/srv" }, one: { url: one }, same: { url: one }, wrong: {} };
  writeFileSync(join(space, "mcp.json"), JSON.stringify({ mcpServers: written }));
  const problems = async () => (await servers()).map(({ name, text }) => [name, text?.key.split(".")[1]]);
  const known = [
    ["odd", "unsupported_program"],
    ["one", "same_url"],
    ["same", "same_url"],
    ["wrong", "wrong_file"],
  ];
  assert.deepEqual(await problems(), known);

  const stored = async () => JSON.parse((await owner.get("/v1/external_mcp/config")).content).mcpServers;
  const change = async (more) => (await save({ ...(await stored()), ...more })).error?.message;
  assert.equal(await change({ new: { httpUrl: "http://127.0.0.1:2/", timeout: 60 } }), undefined);
  assert.deepEqual(await problems(), [["new", undefined], ...known]);
  const { odd, new: added } = await stored();
  assert.deepEqual([odd.cwd, added.url], ["/srv", "http://127.0.0.1:2/"]);
  assert.match(await change({ odd: { ...odd, args: ["x"] } }), /“cwd” isn't supported$/);
  assert.match(await change({ other: { url: added.url } }), /^external mcp url exists: new and other$/);
  assert.equal(await change({ odd: { ...odd, cwd: undefined }, one: { url: one, token: "t" } }), undefined);
  const wrong = (await servers()).find(({ name }) => name === "wrong");
  assert.match((await refresh(wrong.id)).error, /invalid url$/);
  assert.equal((await owner.send("DELETE", `/v1/external_mcp/${wrong.id}`)).status, 200);
  assert.deepEqual(await problems(), [["new", undefined], ["odd", undefined], ...known.slice(1, 3)]);
});

test("whoever adds a server has it on the usual agent, and an agent says where to choose it", async () => {
  await save({ old: { command: "true" } });
  const usual = async () => (await owner.get("/v1/agent/list")).list.find(({ isDefault }) => isDefault);
  await owner.send("PUT", "/v1/agent/settings", { mcpTools: [] });
  await save({ old: { command: "false" }, new: { command: "true" } });
  const [added, old] = await servers();
  assert.deepEqual([added.name, (await usual()).mcpTools], ["new", [[`external#${added.id}`]]]);
  const { prompt } = await call("old", "x");
  assert.match(prompt, /page "AI Tool Market" > "MCP servers".*page "Agents" under "MCP servers and workflows"/);

  // An agent reads which form the choice has, and gets no server that there isn't.
  const { uid } = await owner.post("/v1/agent/create", { name: "Clerk", systemPrompt: "Count. ".repeat(100) });
  const choose = (mcpTools) => ["modify_agent", { uid, agent_json: JSON.stringify({ name: "Clerk", mcpTools }) }];
  const looks = [
    ["get_agent", { uid }],
    ["list_agents", {}],
    ["get_agent", { uid: "4711" }],
  ];
  const { session, read: found } = await callTools(models, owner, looks);
  const choices = [choose([`external#${old.id}`]), choose([["external#new"]]), choose([[`external#${old.id}`]])];
  const { read: answers } = await callTools(models, owner, choices, { sessionId: session });
  const expected = [/a list of lists such as \[\[12\]/, new RegExp(`external#${old.id}: old`), /response":{/];
  answers.forEach((answer, at) => assert.match(answer, expected[at]));
  assert.match(found[1], /"systemPrompt":"(Count\. ){28}Coun…/);
  assert.match(found[2], /there is nothing with the uid 4711/);
  assert.deepEqual((await owner.get(`/v1/agent/${uid}`)).mcpTools, [[`external#${old.id}`]]);
});

test("an agent calls a workflow of its own project, with the workflow's token", async () => {
  const node = (instId, template, parameters, ...connections) => ({
    ...{ instId, name: instId, template, positions: [0, 0], parameters, connections },
  });
  const schema = JSON.stringify({ type: "object", properties: { what: { type: "string" } } });
  const shop = {
    ...{ name: "Shop", desc: "", engine: "standard", enabled: true },
    apps: [
      node("start", "mcp-trigger", { name: "Shop", type: "streamable_http", token: "open-sesame" }, "find", "buy"),
      node("find", "mcp-tool", { name: "find", desc: "Finds it", input_schema: schema }, "found"),
      node("found", "workflow-output", { workflow_output: "found {{find.output.0.params.arguments.what}}" }),
      node("buy", "mcp-tool", { name: "buy", desc: "Buys it", input_schema: schema }, "fail"),
      node("fail", "throw-exception", { name: "SoldOut", content: "no tea left" }),
    ],
  };
  const open = async (somebody) => {
    await somebody.post("/v1/workflow/create", shop);
    return (await somebody.post("/v1/workflow/mcps")).list[0];
  };
  const { url, mcpTools } = await open(owner);
  choose(mcpTools.find(({ name }) => name === "find").id);
  const { said, prompt } = await call(url, "find", { what: "tea" });
  assert.match(said, /Output:\nfound tea\nError:<nil>$/);
  assert.match(prompt, /# Connected MCP Servers\n\n## http[^\n]*\n### Available Tools/);
  choose(mcpTools.find(({ name }) => name === "buy").id);
  assert.match((await call(url, "buy")).said, /Output:\n\nError:.*no tea left/);
  assert.match((await call(new URL("/v1/user/info", server.url).href, "x")).said, /is no MCP server/);

  // Whoever may only read the project can't start its workflows in this way either, however the address is written.
  const project = space.split("/").at(-1);
  const invitation = await owner.post("/v1/project/createInviteUrl", { uuid: project });
  const visitor = await colleague(server, owner, "visitor");
  await visitor.get(new URL(invitation.url).pathname);
  visitor.headers.Project = project;
  await say(visitor, "Hello");
  const { port, pathname } = new URL(url);
  const local = ["localhost", "LOCALHOST", "localhost.", "x.localhost", "127.0.0.1", "127.1", "127.0.0.2", "0.0.0.0"];
  const numbers = ["2130706433", "0x7f000001", "0177.0.0.1", "[::1]", "[::ffff:127.0.0.1]", "[::]", "me@127.0.0.1"];
  const started = {};
  choose(mcpTools[0].id);
  // Behind a proxy only its public address is known to lead here; at the others the token is asked for.
  for (const host of server.isCluster ? ["localhost"] : [...local, ...numbers]) {
    const { said } = await call(`http://${host}:${port}${pathname}`, "find", {}, { somebody: visitor });
    if (!said.endsWith("Error:permissionDenied")) started[host] = said;
  }
  assert.deepEqual(started, {});
  const elsewhere = createServer((_, response) => response.writeHead(307, { Location: url }).end()).listen(
    0,
    "127.0.0.1",
  );
  await once(elsewhere, "listening");
  const moved = await call(`http://127.0.0.1:${elsewhere.address().port}`, "find", {}, { somebody: visitor });
  elsewhere.close();
  assert.match(moved.said, /redirects to the server on which you work/);

  const stranger = await colleague(server, owner, "stranger");
  await addKey(stranger, models);
  await say(stranger, "Hello");
  choose((await open(stranger)).mcpTools[0].id);
  assert.match((await call(url, "find", {}, { somebody: stranger })).said, /Error:rpc error: Authorization/);
});

test("a member who may only read gets no server's address", async () => {
  const project = space.split("/").at(-1);
  const invitation = await owner.post("/v1/project/createInviteUrl", { uuid: project });
  const guest = await colleague(server, owner, "guest");
  await guest.get(new URL(invitation.url).pathname);
  guest.headers.Project = project;
  await say(guest, "Hello");
  const remote = createServer(async (request, response) => {
    const { id } = JSON.parse(await read(request));
    const result = { tools: [{ name: "look" }], content: [{ type: "text", text: "seen" }] };
    response.end(JSON.stringify({ jsonrpc: "2.0", id, result }));
  }).listen(0, "127.0.0.1");
  await once(remote, "listening");
  const origin = `http://127.0.0.1:${remote.address().port}`;
  try {
    await connect({ remote: { url: `${origin}/secret-path?key=secret-key` } });
    const [{ id }] = await servers();
    const [{ workflowId, url, mcpTools }] = (await owner.post("/v1/workflow/mcps")).list;
    choose(mcpTools[0].id, `external#${id}`);

    const { said, prompt } = await call(id, "look", {}, { somebody: guest });
    assert.match(said, /Output:\nseen\nError:<nil>$/);
    assert.match(prompt, new RegExp(`## ${workflowId}\n### Available Tools[^]*## ${id}\n### Available Tools`));
    assert.match((await call(`${workflowId}`, "find", {}, { somebody: guest })).said, /Error:permissionDenied$/);
    // A trace is stored while its run goes on, and the last one may not have begun.
    let request;
    await until(async () => {
      const [latest] = (await guest.get("/v1/agent_trace/list")).list;
      const { hasPayloadMap } = await guest.get(`/v1/agent_trace/${latest.uid}/spans`);
      const [span] = Object.keys(hasPayloadMap ?? {});
      request = span && (await guest.get(`/v1/agent_trace/span/${span}/payload`)).request;
      return request?.includes(id);
    }, "the trace shows what the model has read");
    const list = JSON.stringify(await guest.post("/v1/external_mcp/list"));
    assert.ok(list.includes(`"${origin}/****"`), list);
    for (const secret of [url.split("/").at(-1), "secret-path", "secret-key"])
      for (const shown of [prompt, request, list]) assert.ok(!shown.includes(secret), secret);
  } finally {
    remote.close();
    remote.closeAllConnections();
  }
});
