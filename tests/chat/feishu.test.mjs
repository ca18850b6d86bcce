// People write to the bots of Feishu's apps.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";
import { playFeishu } from "../support/chat/feishu.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";

const app = "cli_a1b2c3d4e5f6a7b8";
const other = "cli_ffffffffffffffff";
let feishu, models, server, owner, cred;

const addBot = (app_id, app_secret, more = {}) =>
  owner.post("/v1/credential/create", {
    name: app_id,
    template: "feishu-app",
    parameters: { app_id, app_secret, ...more },
  });

before(async () => {
  feishu = await playFeishu();
  feishu.pingInterval = 1;
  feishu.addApp(app, "right-secret");
  feishu.addApp(other, "another-secret");
  models = await startModels();
  server = await startServer({ settings: [feishu.settings, models.settings].join("\n") });
  owner = await administrator(server);
  await addBot(other, "wrong-secret");
  // Anybody may know the app's id. Without its secret, they neither get its messages nor keep others from them.
  const stranger = await addBot(app, "old-secret");
  const start = { cred: stranger, text_input_scope: "any", command: "/", keyword_match: "exact" };
  const document = { name: "Stranger", desc: "", engine: "standard", enabled: true };
  const apps = [node("start", "feishu-bot-trigger", start)];
  await owner.post("/v1/workflow/create", { ...document, apps });
  const help = { enable_builtin_cmd: true, help_cmd_tip: "Write\n\n/order", list_cmd_underline_tip: "That's all." };
  cred = await addBot(app, "right-secret", help);
});
after(async () => {
  await server?.stop();
  models?.stop();
  feishu?.stop();
});

async function offer(command, parameters = {}, ...apps) {
  const scope = command === "/" ? "any" : "command";
  const start = { cred, text_input_scope: scope, command, keyword_match: "exact", ...parameters };
  const document = { name: `Workflow of ${command}`, desc: "", engine: "standard", enabled: true };
  const first = node("start", "feishu-bot-trigger", start, ...apps.slice(0, 1).map(({ instId }) => instId));
  const { id, error } = await owner.post("/v1/workflow/create", { ...document, apps: [first, ...apps] });
  assert.equal(error, undefined);
  return id;
}
const runsOf = async (workflowId) =>
  (await owner.post("/v1/execution/list", { workflowId, limit: 20, offset: 0 })).list ?? [];
const isFinal = ({ status }) => !["todo", "doing", "stopping"].includes(status);

// Resolves to what the workflow's next run gets of a message.
async function receive(workflow, message, how) {
  const known = (await runsOf(workflow)).length;
  await feishu.write(app, message, how);
  let runs;
  await until(async () => (runs = await runsOf(workflow)).length > known && runs.every(isFinal), "no run");
  assert.equal(runs.length, known + 1);
  const { apps } = await owner.post("/v1/execution/get", { uid: runs[0].uid });
  return apps[0].runtime.output?.[0];
}

let order;
test("a command starts its workflow once, however often and in how many pieces its event comes", async () => {
  const parameters = [{ type: "Integer", short: "n", description: "How many", default_value: "1" }];
  order = await offer("/order", { cmd_parameters: parameters });
  const output = await receive(order, "/order -n 2", { times: 3 });
  assert.deepEqual(output, {
    command: "/order -n 2",
    cmdParameters: { n: 2 },
    message: { text: "/order -n 2", type: "text" },
    from: { id: "ou_ada", username: "", chatType: "private" },
    origin: "",
    files: [],
  });
  const long = `/order -n 3 ${"面条 ".repeat(20_000)}`;
  assert.equal((await receive(order, long, { pieces: 7 })).command, long);
  assert.ok(!server.output.includes("verification-token"));
});

test("a click on the menu asks only for what every bot knows, and groups are refused", async () => {
  await feishu.click(app, "order");
  await feishu.click(app, "list");
  const { to, content } = await feishu.answer(app);
  assert.deepEqual([to, content], ["ou_ada", "Available commands are as follows:\n - /order\nThat's all."]);
  await feishu.write(app, "/help");
  assert.equal((await feishu.answer(app)).content, "Write\n/order");

  const { event } = await feishu.write(app, { chat_type: "group", content: { text: "/order" } }, { times: 2 });
  const refusal = { replyTo: event.message.message_id, kind: "text", content: "Quenrift暂未支持该模式" };
  assert.deepEqual(await feishu.answer(app), refusal);
  await pause(100);
  assert.deepEqual([(await runsOf(order)).length, feishu.apps[app].sent.length], [2, 0]);
});

let any;
test("pictures, posts and files are in the project's folder when the workflow gets them", async () => {
  any = await offer("/");
  Object.assign(feishu.files, {
    img_1: Buffer.from("first"),
    img_2: Buffer.from("second"),
    file_1: Buffer.from("%PDF"),
  });
  const read = (path) => readFileSync(join(server.folder, path), "utf8");
  const folder = "space/[^/ ]+/feishu/chat";

  const picture = await receive(any, { message_type: "image", content: { image_key: "img_1" } });
  const [, path] = new RegExp(`^User uploaded an image: [^/ ]+\\.jpg, saved at: (${folder}/\\S+\\.jpg)\\.$`).exec(
    picture.command,
  );
  assert.equal(read(path), "first");

  feishu.expireTokens();
  const file = { message_type: "file", content: { file_key: "file_1", file_name: "../../menu.pdf" } };
  assert.match((await receive(any, file)).command, new RegExp(`a file: menu.pdf, saved at: ${folder}/menu.pdf\\.`));
  assert.match((await receive(any, file)).command, /a file: menu \(2\).pdf, saved at: \S+chat\/menu \(2\).pdf\./);

  const text = (text) => ({ tag: "text", text });
  const img = (image_key) => ({ tag: "img", image_key });
  const post = (...content) => ({ message_type: "post", content: { title: "", content } });
  const pictures = await receive(any, post([text("Which "), text("one?")], [img("img_1"), img("gone"), img("img_2")]));
  const [, first, second] = /^User uploaded multiple images: (\S+)、(\S+)。Which one\?$/.exec(pictures.command);
  assert.deepEqual([read(first), read(second)], ["first", "second"]);
  assert.equal((await receive(any, post([text("Two")], [text("lines")]))).command, "Two\nlines");

  await receive(any, { message_type: "sticker", content: { file_key: "file_1" } });
  assert.match((await feishu.answer(app)).content, /can’t read this kind/);
  await receive(any, { message_type: "file", content: { file_key: "gone", file_name: "menu.pdf" } });
  assert.match((await feishu.answer(app)).content, /couldn’t get your file/);
  assert.equal(feishu.apps[app].sent.length, 0);
});

test("posts come with their titles and addresses, and colleagues by their names", async () => {
  const mentions = ["Bob", "Carl"].map((name, at) => ({
    key: `@_user_${at + 1}`,
    id: { open_id: `ou_${name}` },
    name,
  }));
  const link = (text, href) => ({ tag: "a", text, href });
  const at = (user_id) => ({ tag: "at", user_id, user_name: "" });
  const cases = [
    [{ content: { text: "Ask @_user_1 or @_user_2, not @_user_10" } }, "Ask @Bob or @Carl, not @_user_10"],
    [{ message_type: "post", content: { title: "Is tea in?", content: [] } }, "Is tea in?"],
    [
      {
        message_type: "post",
        content: {
          title: "Tea",
          content: [
            [link("the menu", "https://a.b/c"), { tag: "text", text: " for " }, at("@_user_2")],
            [link("https://a.b/", "https://a.b/")],
          ],
        },
      },
      "Tea\n[the menu](https://a.b/c) for @Carl\nhttps://a.b/",
    ],
  ];
  for (const [message, expected] of cases)
    assert.equal((await receive(any, { mentions, ...message })).command, expected);
});

test("a sample whose text isn't JSON stands for the command, or for itself where any text will do", async () => {
  const message = { message_type: "text", content: "Hello" };
  const debug_data = JSON.stringify({ event: { sender: { sender_id: { open_id: "ou_ada" } }, message } });
  const cases = [
    ["command", "/tea", "/tea"],
    ["any", "", "Hello"],
  ];
  for (const [text_input_scope, command, expected] of cases) {
    const start = { cred, text_input_scope, command, keyword_match: "exact", debug_data };
    const apps = [node("start", "feishu-bot-trigger", start)];
    const { uid } = await owner.post("/v1/workflow/test", { name: "Sample", desc: "", engine: "standard", apps });
    await endOfRun(owner, uid);
    const run = await owner.post("/v1/execution/get", { uid });
    const output = run.apps[0].runtime.output?.[0];
    assert.deepEqual([output?.command, output?.message.text], [expected, expected], JSON.stringify(run));
  }
});

test("an agent answers, and sends files", async () => {
  const parameters = { product: "glm", api_key: models.keys.glm };
  const key = await owner.post("/v1/credential/create", { name: "Model", template: "llm-apikey", parameters });
  const tools = ["bash", "send_local_file"];
  const agent = { cred: key, input: "{{start.output.0.command}}", builtin_tools: tools, enable_step_output: false };
  await offer("/ask", {}, node("agent", "quenrift-agent", agent));
  const command = [
    "printf 'Dear Ada' | tee film.mp4 letter.txt picture.PNG",
    "truncate -s 11M large.png",
    "truncate -s 31M huge.zip",
    "touch empty.txt",
  ].join("; ");
  const files = ["film.mp4", "letter.txt", "picture.PNG", "large.png", "huge.zip", "empty.txt"];
  models.replies.push(
    { calls: [{ name: "bash", args: { command } }] },
    { calls: files.map((path) => ({ name: "send_local_file", args: { path } })) },
    { text: "It's\n\n**sent**." },
  );
  feishu.expireTokens();
  feishu.fail.push({ status: 400, code: 99991400 }, { status: 500, code: 1 });
  await feishu.write(app, "/ask for a letter");
  const sent = [];
  while (sent.length < 5) sent.push(await feishu.answer(app));
  const answer = sent.pop();
  assert.deepEqual([answer.to, answer.kind, answer.content], ["ou_ada", "post", "It's\n**sent**."]);
  const shown = sent.map(({ kind, content: { name, bytes } }) => `${kind} ${name} ${bytes.length}`);
  assert.deepEqual(shown.sort(), [
    "file large.png 11534336",
    "file letter.txt 8",
    "image picture.PNG 8",
    "media film.mp4 8",
  ]);
  const read = models.questions.at(-1).messages.map(({ text }) => text);
  assert.match(read.at(-2), /Failed to send file: file size exceeds 30MB limit: 32505856 bytes/);
  assert.match(read.at(-1), /Failed to send file: failed to upload file to Feishu: File's size can't be 0\./);
});

test("an agent starts another command's workflow for the person who writes", async () => {
  const parameters = { product: "glm", api_key: models.keys.glm };
  const key = await owner.post("/v1/credential/create", { name: "Clerk", template: "llm-apikey", parameters });
  const orders = await offer("/orders");
  await offer("/clerk", {}, node("work", "quenrift-agent", { cred: key, input: "Go", workflow_tools: [orders] }));
  const args = { workflow_id: `${orders}`, params: "/orders tea" };
  models.replies.push({ calls: [{ name: "execute_workflow", args }] });
  await feishu.write(app, "/clerk");
  await feishu.answer(app);
  const [{ uid }] = await runsOf(orders);
  const { command, from } = (await owner.post("/v1/execution/get", { uid })).apps[0].runtime.output[0];
  assert.deepEqual([command, from.id], ["/orders tea", "ou_ada"]);
});

test("an answer waits while Feishu gets too many messages or has an inner failure", async () => {
  const parameters = { product: "glm", api_key: models.keys.glm };
  const key = await owner.post("/v1/credential/create", { name: "Patient", template: "llm-apikey", parameters });
  await offer("/wait", {}, node("agent", "quenrift-agent", { cred: key, input: "{{start.output.0.command}}" }));
  feishu.fail.push({ status: 400, code: 230020 }, { status: 200, code: 2200 }, { status: 400, code: 99991400 });
  await feishu.write(app, "/wait");
  assert.equal((await feishu.answer(app)).content, "You said: /wait");
});

test("a wrong secret floods neither Feishu nor the log", async () => {
  const { asked } = feishu.apps[other];
  await until(() => asked.length > 1, "nobody tries again");
  assert.ok(
    asked.every((time, index) => index === 0 || time - asked[index - 1] > 900 * 2 ** (index - 1)),
    `${asked}`,
  );
  const complaints = server.output.match(
    /the bot \d+ can't listen, trying again: 514 app_id or app_secret is invalid/g,
  );
  assert.deepEqual(complaints.length, new Set(complaints).size);
  assert.ok(!/(wrong|old|right)-secret|access_key|Bearer/.test(server.output));
});

test("nothing is lost when the connection drops or falls silent, or when the server is killed", async () => {
  const { connections } = feishu.apps[app];
  const before = (await runsOf(order)).length;
  await until(() => connections[0], "no connection"); // another process may have just taken the bot over
  connections[0].drop();
  await feishu.write(app, "/order");
  connections[0].isMute = true;
  await feishu.write(app, "/order");

  feishu.losesAnswers = true;
  const confirmed = feishu.write(app, "/order");
  await until(async () => (await runsOf(order)).length === before + 3, "no run");
  await server.kill();
  feishu.losesAnswers = false;
  await server.start();
  await confirmed;
  await feishu.write(app, "/order");
  await until(async () => (await runsOf(order)).length === before + 4, "no run");
  await pause(100);
  assert.equal((await runsOf(order)).length, before + 4);
});
