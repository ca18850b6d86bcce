import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, query } from "../api/people.mjs";
import { endOfRun, node, tryNode } from "../api/trials.mjs";

let server;
let owner;
before(async () => {
  server = await startServer();
  owner = await administrator(server);
});
after(() => server?.stop());

test("a voice assistant finds the commands, and starts their workflows with what it heard", async () => {
  const document = (cmd) => ({
    name: "Gate",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("hear", "voice-assistant", { cmd, pattern: "exactly_match" }, "tell"),
      node("tell", "workflow-output", { workflow_output: "{{hear.output.0.heard}}" }),
    ],
  });
  await owner.post("/v1/workflow/create", document("open the gate"));
  const find = async () => (await owner.post("/v1/workflow/list")).list.find(({ name }) => name === "Gate");
  const { id, triggerToken, triggerUrl } = await find();
  assert.deepEqual([triggerToken, triggerUrl], ["open the gate", ""]);
  await owner.post("/v1/workflow/modify", { ...document("close the gate"), workflowId: id });
  assert.equal((await find()).triggerToken, "close the gate");

  const { uid } = await owner.post("/v1/workflow/run", { id, data: '{"heard": "close it"}' });
  assert.equal((await endOfRun(owner, uid)).output, "close it");

  const rows = () => query(server, "select workflow_id, user, pattern, cmd from voice_assistant_cmd");
  assert.equal(rows(), `${id}|quenrift|exactly_match|close the gate`);
  await owner.post("/v1/workflow/delete", { ids: [id] });
  assert.equal(rows(), "");
});

test("a text to speak needs a voice service, and gives nothing", async () => {
  const speak = (cred) => tryNode(owner, "voice-playback", { cred, content: "Hello" });
  assert.match((await speak(-1)).error, /invalid credential id in \+ app\[Node\]$/);
  const create = (template, parameters) =>
    owner.post("/v1/credential/create", { name: template, template, parameters });
  const wrong = await create("dropbox-access-token", { access_token: "t" });
  assert.match((await speak(wrong)).error, /voice-secret credential is required, not dropbox-access-token/);
  const { output, error } = await speak(await create("voice-secret", { secret_id: "i", secret_key: "k" }));
  assert.deepEqual([output ?? null, error], [null, ""]);
});

test("the settings of voice assistant and keyboard hold for the server, and hide the key", async () => {
  const none = { enabled: false, apiKey: "", secretId: "", secretKey: "", envRequirements: null, envResult: false };
  const read = async () => {
    const { currentVersion, ...config } = await owner.post("/v1/user/get_va_config");
    assert.ok(currentVersion);
    return config;
  };
  assert.deepEqual(await read(), none);
  const given = { enabled: true, apiKey: "kind", secretId: "id", secretKey: "0123456789" };
  assert.deepEqual(await owner.post("/v1/user/set_va_config", given), {});
  assert.deepEqual(await read(), { ...none, ...given, secretKey: "012****6789" });

  for (const enabled of [true, false]) {
    await owner.post("/v1/user/set_keyboard_rpa_config", { enabled });
    assert.deepEqual(await owner.post("/v1/user/get_keyboard_rpa_config"), { enabled });
  }
  assert.equal(query(server, "select user, enabled from config where key='keyboard_rpa'"), "system|0");
  const { status, body } = await owner.send("POST", "/v1/user/enable_keyboard_rpa", { id: 1 });
  assert.deepEqual([status, body], [200, ""]);
});
