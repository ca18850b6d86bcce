// A change of a workflow may ask somebody outside, who may never answer. Nobody else waits for that.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:net";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "./people.mjs";
import { node, until } from "./trials.mjs";

let silent, server, owner;
const calls = [];
before(async () => {
  silent = createServer((socket) => calls.push(socket.on("error", () => {}))).listen(0, "127.0.0.1");
  await once(silent, "listening");
  server = await startServer({ settings: `WeComApiUrl = http://127.0.0.1:${silent.address().port}` });
  owner = await administrator(server);
});
after(async () => {
  await server?.stop();
  for (const socket of calls) socket.destroy();
  silent?.close();
});

const peers = [
  {
    template: "weixin-work",
    parameters: { corp_id: "ww1", corp_secret: "s", agent_id: "1", token: "t", encoding_aes_key: "Z".repeat(43) },
    trigger: "weixin-kefu-trigger",
    settings: { create_new_open_kfid: true, open_kf_name: "New", msg_type: ["text"] },
  },
  {
    template: "redis-auth",
    parameters: () => ({ host: "127.0.0.1", port: silent.address().port, auth: "" }),
    trigger: "redis-trigger",
    settings: { method: "lpush", key: "orders", select: 0 },
  },
  {
    template: "kafka-auth",
    parameters: () => ({
      brokers: `127.0.0.1:${silent.address().port}`,
      username: "",
      password: "",
      topic: "orders",
      group_id: "g",
    }),
    trigger: "kafka-trigger",
    settings: { topic: "orders", group_id: "g" },
  },
];

for (const { template, parameters, trigger, settings } of peers)
  test(`while a ${trigger} waits for its peer, others change their workflows`, async () => {
    const given = typeof parameters === "function" ? parameters() : parameters;
    const cred = await owner.post("/v1/credential/create", { name: template, template, parameters: given });
    assert.equal(cred.error, undefined);
    const { fileId } = await owner.upload("/v1/user/upload", {}, "face.png", Buffer.from("89504e470d0a1a0a00", "hex"));
    const start = { cred, open_kf_avatar: `/v1/user/preview/${fileId}`, ...settings };
    const document = { name: trigger, desc: "", engine: "standard", enabled: true, apps: [node("a", trigger, start)] };

    const other = await colleague(server, owner, template);
    const mine = { ...document, name: "Runaway", apps: [node("a", "crontab", { expr: "* * * * *" })] };
    const { id, error } = await other.post("/v1/workflow/create", mine);
    assert.equal(error, undefined);

    const before = calls.length;
    let isOver = false;
    const saving = owner.post("/v1/workflow/create", document).finally(() => (isOver = true));
    await until(() => calls.length > before, "nobody asks the peer");
    await other.post("/v1/workflow/enabled", { id });
    assert.equal((await other.post("/v1/workflow/get", { id })).enabled, false);
    await other.post("/v1/workflow/delete", { ids: [id] });
    assert.ok(!isOver, "others had to wait until the peer was given up");

    // What is on can be switched off whatever its peer does.
    const saved = await saving;
    if (saved.error) return;
    const off = Date.now();
    await owner.post("/v1/workflow/enabled", { id: saved.id });
    assert.equal((await owner.post("/v1/workflow/get", { id: saved.id })).enabled, false);
    assert.ok(Date.now() - off < 5000, `switching off took ${Date.now() - off} ms`);
  });
