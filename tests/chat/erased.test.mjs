// What people have said and sent goes with the runs that it has started, but nothing that is still remembered.
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey, startChats } from "../agents/chats.mjs";
import { query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";

const token = "4711:first-bot";
let telegram, models, server, owner, stop, key, bot;
before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  ({ models, server, owner, stop } = await startChats({
    settings: telegram.settings,
  }));
  key = await addKey(owner, models);
  const parameters = { access_token: token, receive_message: "pull" };
  bot = await owner.post("/v1/credential/create", {
    name: "Bot",
    template: "telegram",
    parameters,
  });
});
after(async () => {
  await stop?.();
  telegram?.stop();
});

const from = { id: 42, first_name: "Planted" };
const rows = (sql) => query(server, sql);
let project;
const space = () => join(server.folder, "space", (project ??= rows("select project from workflow limit 1")));
const filesIn = (folder) =>
  readdirSync(folder, { recursive: true })
    .map((name) => join(folder, name))
    .filter((name) => statSync(name, { throwIfNoEntry: false })?.isFile());
// Everything in which somebody could still find a word of a person.
const traces = () => [
  ...new Set(
    rows(".dump")
      .split("\n")
      .filter((line) => /planted|Planted/.test(line))
      .map((line) => line.match(/INSERT INTO ["`]?(\w+)/)?.[1]),
  ),
  ...filesIn(space()).filter((name) => readFileSync(name).includes("lanted")),
];

async function talk(more) {
  const start = node("start", "telegram-bot-trigger", { cred: bot, text_input_scope: "any" }, "work");
  const parameters = {
    cred: key,
    input: "{{start.output.0.command}}",
    builtin_tools: ["bash"],
    ...more,
  };
  const apps = [start, node("work", "quenrift-agent", parameters)];
  const document = {
    name: "Talks",
    desc: "",
    engine: "standard",
    enabled: true,
    apps,
  };
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  return id;
}
let asked = 0;
async function ask(text, more) {
  asked++;
  const said = telegram.bots[token].sent.length;
  await telegram.write(token, { text, from, ...more });
  await until(() => telegram.bots[token].sent.slice(said).some(({ text }) => text === "Noted."), "no answer");
  // What an agent did is written down a little later.
  const open = "select (select count(*) from open_run), (select count(*) from agent_trace where status='done')";
  await until(() => rows(open) === `0|${asked}`, "the run goes on");
}
const shortened = (names) => names.map((name) => name.replace(space(), "").replace(/[0-9a-f]{32}/, "*"));
// As if nobody had written for 40 days.
function age() {
  const then = new Date(Date.now() - 40 * 86_400_000);
  for (const chat of readdirSync(join(space(), "chats"))) utimesSync(join(space(), "chats", chat), then, then);
}
async function runAnything() {
  const document = { name: "Anything", desc: "", engine: "standard", apps: [node("start", "start-trigger")] };
  await owner.post("/v1/workflow/run", { id: (await owner.post("/v1/workflow/create", document)).id });
  await until(() => rows("select count(*) from execution where status='done'") === "1", "the run goes on");
}
const clean = () => owner.post("/v1/execution/delete_all", {});

test("with the runs and the workflow goes all that a customer has said and sent", async () => {
  const id = await talk({ enable_conversion_history: true });
  telegram.files.photo = "a planted picture";
  models.answer = ({ messages }) =>
    messages.at(-1).role === "tool" || !messages.at(-1).text.includes("letter")
      ? { text: "Noted." }
      : {
          calls: [
            {
              name: "bash",
              args: { command: "echo planted >note; echo planted >$HOME/note" },
            },
          ],
        };
  await ask(undefined, {
    document: { file_id: "photo", file_name: "letter.txt" },
    caption: "My planted letter",
  });
  const before = shortened(traces());
  for (const place of ["telegram_msg", "llm_chat_history", "/telegram/chat/letter.txt", "/chats/*/letter.txt"])
    assert.ok(before.includes(place), `${place} isn't in ${before}`);

  // The agent still remembers it.
  age();
  await clean();
  const note = join("/chats/*", "work", `${id}`, "work", "note");
  assert.deepEqual(shortened(traces()), ["llm_chat_history", "/chats/*/letter.txt", note]);
  await ask("And now?");
  assert.match(JSON.stringify(models.questions.at(-1).messages), /planted letter/);
  const chats = readdirSync(join(space(), "chats")).map((name) => statSync(join(space(), "chats", name)).mtimeMs);
  assert.ok(chats[0] > Date.now() - 60_000, "the folder doesn't tell that somebody was there");

  // Where the project keeps its runs, what agents have noted stays, too, and people's own folders always do.
  await owner.post("/v1/workflow/delete", { ids: [id] });
  const own = ["2025", "run-20250131"].map((name) => join(space(), "chats", name, "january.txt"));
  for (const file of own) {
    mkdirSync(dirname(file));
    writeFileSync(file, "Ours");
  }
  age();
  await clean();
  await until(() => traces().length === 2, "the agent still remembers");
  assert.deepEqual(shortened(traces()), ["/chats/*/letter.txt", note]);
  await owner.post("/v1/user/set_log_config", { days: "30", enabled: true });
  await runAnything(); // old runs are looked for at once where there are some
  for (const limit = Date.now() + 20_000; traces().length && Date.now() < limit;) await clean();
  assert.deepEqual(traces(), []);
  assert.ok(own.every(existsSync));
  const homes = () =>
    (server.processes ?? [server])
      .map(({ folder }) => join(folder, "scratch"))
      .filter(existsSync)
      .flatMap((scratch) => readdirSync(scratch))
      .filter((name) => name.startsWith("@agent@"));
  // Each process of a cluster looks for its own ones every minute.
  for (const limit = Date.now() + 90_000; homes().length && Date.now() < limit;) await pause(100);
  assert.deepEqual(homes(), []);
  const counted = "select count(*), sum(is_first), count(distinct user_id), min(length(user_id)) from telegram_msg";
  assert.equal(rows(counted), "2|1|1|64"); // figures, without his number
});

test("what somebody has sent stays while a run that came from his message is open", async () => {
  const api = { module: "m", function: "forward", method: "POST" };
  const forward = { cred: bot, chat_id: "7", filepath: "{{start.output.0.file}}" };
  const { id: child_workflow_id } = await owner.post("/v1/workflow/create", {
    name: "Forwards",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("start", "async-api", api, "ask"),
      node("ask", "approval", { title: "Forward it", true: "send", attr: "Any", members: ["quenrift"] }, "send"),
      node("send", "upload-local-file-to-telegram", forward),
    ],
  });
  const data = '{"file": "{{start.output.0.files.0}}"}';
  const { id } = await owner.post("/v1/workflow/create", {
    name: "Hands on",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("start", "telegram-bot-trigger", { cred: bot, text_input_scope: "any" }, "work"),
      node("work", "workflow-execute", { child_workflow_id, operation: "async", data }),
    ],
  });
  telegram.files.letter = "a planted letter";
  await telegram.write(token, { document: { file_id: "letter", file_name: "letter.txt" }, from });
  const task = () => rows("select id from approval_operation where status=0");
  await until(task, "nobody is asked");
  await until(() => rows("select count(*) from open_run") === "1", "the first run goes on");
  await clean();
  await owner.post("/v1/approval/submit", { ids: [Number(task())], status: 1 });
  await until(() => rows("select count(*) from open_run") === "0", "the run goes on");
  const sent = telegram.bots[token].sent.at(-1);
  assert.equal(sent.document?.content.toString(), "a planted letter");
  await owner.post("/v1/workflow/delete", { ids: [id] });
  await clean();
  assert.deepEqual(traces(), []);
});

test("what a model reads of a conversation doesn't depend on whether its runs are still there", async () => {
  const call = { method: "POST", module: "m", function: "story", login_verification: "None" };
  const tell = { cred: key, input: "{{start.output.0.Body.text}}", builtin_tools: ["bash"] };
  const apps = [
    node("start", "sync-api", call, "work"),
    node("work", "quenrift-agent", { ...tell, enable_conversion_history: true }),
  ];
  const document = { name: "Tells", desc: "", engine: "standard", enabled: true, apps };
  const { triggerUrl, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  const ask = async (text) => {
    const address = new URL(new URL(triggerUrl).pathname, server.url);
    await (await fetch(address, { method: "POST", body: JSON.stringify({ text }) })).text();
    await until(() => rows("select count(*) from open_run") === "0", "the run goes on");
  };
  for (const chapter of [1, 2]) {
    const calls = [{ name: "bash", args: { command: "true" } }];
    models.replies.push({ text: `Chapter ${chapter}`, calls }, { status: 400 });
    await ask("Go on");
  }
  await clean();
  assert.equal(rows("select count(*) from llm_chat_history where execution_uid>''"), "0");
  models.answer = () => ({ text: "The end" });
  await ask("And then?");
  assert.match(JSON.stringify(models.questions.at(-1).messages), /Chapter 1.*Chapter 2/);
});
