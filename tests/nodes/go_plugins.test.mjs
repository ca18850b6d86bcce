import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { node, stopNode, tryNode } from "../api/trials.mjs";

let server;
let owner;
before(async () => {
  server = await startServer();
  owner = await administrator(server);
});
after(() => server?.stop());

const plugin = (body, imports = '"fmt"') =>
  `package main\nimport (${imports})\nfunc Run(params []string) (string, error) {\n${body}\n}\n`;
const greeting = plugin('fmt.Println("called")\nreturn "Hello " + params[0], nil');

test("a Go function gets its parameters, and its failures are told", async () => {
  const params = ["{{start.output.0.name}}"];
  const run = (code, more) => tryNode(owner, "go-plugin", { code, params, ...more }, { name: 'Ada "$x\n' });
  assert.deepEqual(await run(greeting), { output: 'Hello Ada "$x\n', error: "" });
  // Go's own templates look like our expressions.
  assert.equal(
    (await run(plugin('return fmt.Sprint("{{start.output.0.name}}"), nil'))).output,
    "{{start.output.0.name}}",
  );

  const failures = [
    [plugin('return "partly", fmt.Errorf("no %s", "paper")'), "no paper", "code", "partly"],
    [plugin("return fmt.Sprint(missing), nil"), "undefined: missing", "code_line", null],
    [plugin("return fmt.Sprint(params[7]), nil"), "index out of range [7]", "code_line", null],
    ["package main", "symbol Run not found", "no_run", null],
  ];
  for (const [code, words, reason, output] of failures) {
    const result = await run(code);
    assert.ok(result.error.includes(words), result.error);
    assert.deepEqual([result.reason.code, result.output], [reason, output]);
  }
  const slow = await run(plugin("time.Sleep(time.Minute)\nreturn fmt.Sprint(), nil", '"fmt"; "time"'), { timeout: 1 });
  assert.deepEqual([slow.error, slow.reason.setting], ["execute command timeout", "timeout"]);
});

test("saving compiles the code, and says what doesn't compile", async () => {
  const document = (...codes) => ({
    name: "Plug-ins",
    desc: "",
    engine: "standard",
    apps: [
      node("start", "start-trigger", {}, "go0"),
      ...codes.map((code, at) => node(`go${at}`, "go-plugin", { code }, ...(codes[at + 1] ? [`go${at + 1}`] : []))),
    ],
  });
  const { id } = await owner.post("/v1/workflow/create", document(greeting));
  const save = (...codes) => owner.post("/v1/workflow/modify", { ...document(...codes), workflowId: id });
  assert.deepEqual(await save(greeting, plugin('return fmt.Sprint("b"), nil')), {});
  const broken = [greeting, plugin("return fmt.Sprint(first), nil"), plugin("return fmt.Sprint(second), nil")];
  const { message } = (await save(...broken)).error;
  assert.match(
    message,
    /^The workflow is saved, but the Go code of “go1” can’t be compiled:\n\S*script\.go:4: undefined: first/,
  );
  assert.equal((await owner.post("/v1/workflow/get", { id })).apps.length, 4);
});

test("the code can be tried out before it is saved", async () => {
  const run = (code, nodeId = "go") => owner.post("/v1/workflow/debug_go_plugin", { workflowId: 0, nodeId, code });
  assert.deepEqual(await run(plugin('fmt.Print("log")\nreturn fmt.Sprint(len(params)), nil')), {
    output: "0",
    log: "log",
  });
  assert.match((await run(greeting)).error.message, /^called\npanic: runtime error: index out of range/);
  assert.equal((await run(greeting, "../x")).error.code, "requestError.invalidParams");
});
