// Whatever a node's form calls needed may come from an expression, and then be missing in a run. No kind of node is done
// without it.
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startDropbox } from "../support/dropbox.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { tryNode } from "../api/trials.mjs";

const closed = "http://127.0.0.1:1";
const token = "4711:bot";
const peers = [];
let server, owner;
before(async () => {
  const telegram = await playTelegram();
  telegram.addBot(token);
  peers.push(telegram, await startDropbox(), await startModels());
  const settings = [...peers.map((peer) => peer.settings), `AsrApiUrl = ${closed}`].join("\n");
  server = await startServer({ settings });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  for (const peer of peers) await peer.stop();
});

const sources = fileURLToPath(new URL("../../src/", import.meta.url));
const read = (file) => JSON.parse(readFileSync(join(sources, file), "utf8"));
const files = readdirSync(join(sources, "nodes"), { recursive: true }).filter((file) => file.endsWith(".json"));
const isShared = (file) => basename(file) === "shared_settings.json";
const shared = Object.assign({}, ...files.filter(isShared).map((file) => read(`nodes/${file}`)));
const kinds = files.filter((file) => !isShared(file)).map((file) => read(`nodes/${file}`));
const settingsOf = ({ settings = [] }) => settings.map(({ use, ...own }) => ({ ...shared[use], ...own }));

const missing = "{{start.output.0.gone}}";
const typed = ["text", "long-text", "url", "sql", "records", "chart", "code", "number"];
// By the kind of a setting, what fills the others.
const samples = {
  ...{ text: "7", "long-text": "7", url: closed, lua: "true", records: '[{"a":1}]', chart: "{}", code: "true" },
  ...{ sql: "select 1 limit 1", rules: '{"a":{"css":"a","value":"."}}', number: 1, list: ["7"], people: ["quenrift"] },
  ...{ variable: "none", workflow: 1, knowledge: 1, agent: "7", "data-table": "7", form: "7" },
  ...{ "data-rows": [{ a: 1 }], "data-rows-by-id": [{ id: 1, a: 1 }], conditions: [], nodes: [] },
};
// The choices under which a setting counts, where its description doesn't name them all.
const choices = {
  "send-telegram-bot-msg.text": { chatid_type: "ChatId" },
  "send-telegram-bot-msg.uri": { chatid_type: "ChatId", msg_type: "image" },
};
// These have a meaning for nothing, or are only tried where others call them.
const takesNothing = [
  ...["de-duplicate.data", "for-loop.loop", "approval.title", "download-telegram-file-to-local.file_id"],
  ...["mcp-tool.name", "mcp-tool.desc"],
];
const onlyInChats = ["send-weixin-kefu-message"];

const { shared: sharedFields, kinds: credentialKinds } = read("accounts/credentials/kinds.json");
const keysIn = (field) => (typeof field === "string" ? sharedFields[field].flatMap(keysIn) : [field.key]);
const credentials = new Map();
async function credentialOf(template) {
  if (!credentials.has(template)) {
    const addresses = { host: "127.0.0.1", port: 1, server_url: closed, webhook_url: closed };
    const known = { ...addresses, from: "u@example.com", access_token: token, product: "qwen" };
    const keys = credentialKinds.find(({ key }) => key === template).fields.flatMap(keysIn);
    const parameters = Object.fromEntries(keys.map((key) => [key, known[key] ?? "7"]));
    const id = await owner.post("/v1/credential/create", { name: template, template, parameters });
    assert.equal(typeof id, "number", `${template}: ${JSON.stringify(id)}`);
    credentials.set(template, id);
  }
  return credentials.get(template);
}

async function parametersOf(kind) {
  const parameters = {};
  for (const { key, kind: type, required, initial, choices } of settingsOf(kind))
    if (type === "credential") parameters[key] = await credentialOf(choices[0]);
    else parameters[key] = required ? samples[type] : initial;
  return parameters;
}

test("a node fails, and names the setting, when a value that it needs is missing", async (t) => {
  for (const kind of kinds.filter(({ key, starts, custom }) => !starts && !custom && !onlyInChats.includes(key)))
    for (const { key, kind: type, required, when } of settingsOf(kind)) {
      const name = `${kind.key}.${key}`;
      if (!required || !typed.includes(type) || takesNothing.includes(name)) continue;
      await t.test(name, async () => {
        const parameters = { ...(await parametersOf(kind)), ...when, ...choices[name], [key]: missing };
        const { output, error, reason } = await tryNode(owner, kind.key, parameters);
        assert.deepEqual([reason?.code, reason?.setting], ["empty", key], error || `done: ${JSON.stringify(output)}`);
      });
    }
});
