// The examples that need something first do their work once it is there.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "./people.mjs";
import { endOfRun, until } from "./trials.mjs";

const token = "4711:orders";
let telegram, server, owner;

before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  server = await startServer({ settings: telegram.settings });
  owner = await administrator(server);
  const bot = {
    name: "Orders",
    desc: "",
    template: "telegram",
    default: true,
    parameters: { access_token: token, receive_message: "pull" },
  };
  assert.equal((await owner.post("/v1/credential/create", bot)).error, undefined);
});
after(async () => {
  await server?.stop();
  telegram?.stop();
});

// The example with these settings filled in, by the ids of its nodes.
function filledIn(name, settings) {
  const file = new URL(`../../web/public/examples/${name}.json`, import.meta.url);
  const example = JSON.parse(readFileSync(file, "utf8"));
  for (const [id, filled] of Object.entries(settings))
    Object.assign(example.apps.find(({ instId }) => instId === id).parameters, filled);
  return example;
}
async function makeTable(...columns) {
  const described = columns.map((name) => ({ name, type: name === "amount" ? "number" : "string", unique: false }));
  return (await owner.post("/v1/data_table/create", { name: columns.join(), columns: described })).uid;
}
const rowsOf = async (uid) => (await owner.post("/v1/data_table/rows", { uid, limit: 20 })).rows;
async function ended({ uid, error }) {
  assert.equal(error, undefined);
  return endOfRun(owner, uid);
}
const tryOut = (example) => owner.post("/v1/workflow/test", example);

test("the answers of a form are kept once somebody has approved them", async () => {
  const fields = [{ __vModel__: "item", __config__: { label: "Item", tag: "el-input" } }];
  const { uid: form } = await owner.post("/v1/form/add", { name: "Order", jsonStr: JSON.stringify({ fields }) });
  const table_uid = await makeTable("item");
  const run = await tryOut(
    filledIn("Form To Table", {
      answers: { form, debug_data: '{"item": "tea"}' },
      approval: { members: ["quenrift"] },
      keep: { table_uid, rows: [{ item: "{{answers.output.-1.submitList.0.submitData.item}}" }] },
    }),
  );
  let task;
  await until(async () => {
    [task] = (await owner.post("/v1/approval/list", { status: "todo", limit: 9, offset: 0 })).list ?? [];
    return task;
  }, "nobody is asked");
  assert.match(task.content, /tea/);
  assert.deepEqual(await rowsOf(table_uid), []);
  await owner.post("/v1/approval/submit", { ids: [task.id], status: 1, comment: "" });
  assert.equal((await ended(run)).status, "done");
  assert.equal((await rowsOf(table_uid))[0].item, "tea");
});

test("a bot keeps what a customer orders, and answers him", async () => {
  const table_uid = await makeTable("customer", "chat", "wish");
  const example = { ...filledIn("Bot Order", { keep: { table_uid } }), enabled: true };
  assert.equal((await owner.post("/v1/workflow/create", example)).error, undefined);
  await telegram.write(token, "two cups, please");
  assert.equal((await telegram.answer(token)).text, "Thank you! Your order has number 1.");
  // Not everybody has a user name.
  await telegram.write(token, { text: "tea", from: { id: 43, is_bot: false, first_name: "Bob" } });
  assert.equal((await telegram.answer(token)).text, "Thank you! Your order has number 2.");
  const rows = (await rowsOf(table_uid)).map(({ customer, chat, wish }) => [customer, chat, wish]);
  assert.deepEqual(rows.sort(), [
    ["", "43", "tea"],
    ["ada", "42", "two cups, please"],
  ]);
});

test("a chat gets the exact sum of the day", async () => {
  const table_uid = await makeTable("amount");
  for (const amount of ["0.1", "0.2", "", "1200"])
    await owner.post("/v1/data_table/add_row", { uid: table_uid, data: { amount } });
  await ended(await tryOut(filledIn("Daily Sum", { rows: { table_uid }, tell: { chat_id: "42" } })));
  assert.equal((await telegram.answer(token)).text, "Today’s sum: 1200.30");

  const other = await makeTable("Amount");
  await owner.post("/v1/data_table/add_row", { uid: other, data: { Amount: "3" } });
  const run = await tryOut(filledIn("Daily Sum", { rows: { table_uid: other }, tell: { chat_id: "42" } }));
  assert.equal((await ended(run)).status, "error");
});

test("a chat hears of all new entries of a feed, as they are written", async () => {
  const titles = ["Tea_of_the *day*", "Closed on Friday"];
  const entries = titles.map((title, at) => ({ id: `${at}`, title, url: `http://shop.example/a_b_${at}` }));
  const feed = { version: "https://jsonfeed.org/version/1.1", title: "Shop", items: entries };
  const site = createServer((_, answer) => answer.end(JSON.stringify(feed)));
  await new Promise((done) => site.listen(0, "127.0.0.1", done));
  const feeds = `http://127.0.0.1:${site.address().port}/`;
  await ended(await tryOut(filledIn("Feed To Chat", { feed: { feeds }, tell: { chat_id: "42" } })));
  site.close();
  const { text, parse_mode } = await telegram.answer(token);
  assert.equal(text, entries.map(({ title, url }) => `${title}\n${url}`).join("\n\n"));
  assert.equal(parse_mode, undefined);
});

test("a web service is asked again until it gives a good answer, and not for ever", async () => {
  let calls = 0;
  const service = createServer((_, answer) => {
    // Whoever creates something often answers so, and a repetition would create it again.
    answer.statusCode = ++calls === 3 ? 201 : 503;
    answer.end(`call ${calls}`);
  });
  await new Promise((done) => service.listen(0, "127.0.0.1", done));
  const url = `http://127.0.0.1:${service.address().port}/`;
  const example = filledIn("Web Service", { ask: { url }, pause: { interval: 0 } });
  assert.equal((await ended(await tryOut(example))).output, "call 3");
  assert.equal((await ended(await tryOut(example))).status, "error");
  assert.equal(calls, 8);
  service.close();
});
