// What people send to a bot reaches the agent, the workflow's other nodes and its scripts.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { addKey, startChats } from "../agents/chats.mjs";
import { node, until } from "../api/trials.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";

const token = "4711:first-bot";
let telegram, models, server, owner, stop, cred;
before(async () => {
  telegram = await playTelegram();
  telegram.addBot(token);
  ({ models, server, owner, stop } = await startChats({ settings: telegram.settings }));
  const parameters = { access_token: token, receive_message: "pull" };
  cred = await owner.post("/v1/credential/create", { name: "Bot", template: "telegram", parameters });
});
after(async () => {
  await stop?.();
  telegram?.stop();
});

// Saves a workflow that takes all messages, and sends it a file. Resolves to the output of each node.
async function send(name, content, caption, ...apps) {
  const start = node("start", "telegram-bot-trigger", { cred, text_input_scope: "any" }, apps[0].instId);
  const document = { name: "Files", desc: "", engine: "standard", enabled: true, apps: [start, ...apps] };
  const { id, error } = await owner.post("/v1/workflow/create", document);
  assert.equal(error, undefined);
  telegram.files.doc = content;
  await telegram.write(token, { text: undefined, document: { file_id: "doc", file_name: name }, caption });
  let run;
  await until(async () => {
    const { list } = await owner.post("/v1/execution/list", { workflowId: id, limit: 1, offset: 0 });
    return ["done", "error"].includes((run = list?.[0])?.status);
  }, "the run doesn't end");
  const ran = await owner.post("/v1/execution/get", { uid: run.uid });
  await owner.post("/v1/workflow/delete", { ids: [id] });
  return Object.fromEntries(ran.apps.map(({ instId, runtime }) => [instId, runtime.output?.[0] ?? runtime.error]));
}

test("who sends a larger file than bots get hears so", async () => {
  await send("film.mp4", Buffer.alloc((20 << 20) + 1), "", node("out", "workflow-output", { workflow_output: "seen" }));
  assert.match((await telegram.answer(token)).text, /up to 20 MB/);
});

test("in a group, an agent's file answers the message, and so appears in its topic", async () => {
  const agent = { cred: await addKey(owner, models), input: "Go", builtin_tools: ["bash", "send_local_file"] };
  const start = node("start", "telegram-bot-trigger", { cred, text_input_scope: "any" }, "agent");
  const apps = [start, node("agent", "quenrift-agent", agent)];
  const document = { name: "Sends", desc: "", engine: "standard", enabled: true, apps };
  const { id } = await owner.post("/v1/workflow/create", document);
  models.replies.push(
    { calls: [{ name: "bash", args: { command: "echo tea > list.txt" } }] },
    { calls: [{ name: "send_local_file", args: { path: "list.txt" } }] },
  );
  const { message } = await telegram.write(token, {
    text: "The list",
    chat: { id: -1001234567890, type: "supergroup" },
  });
  let sent;
  do sent = await telegram.answer(token);
  while (sent.method !== "sendDocument");
  assert.equal(sent.reply_to_message_id, String(message.message_id));
  await owner.post("/v1/workflow/delete", { ids: [id] });
});

test("an agent reads the file that somebody sends it", async () => {
  const agent_uid = (await owner.post("/v1/agent/create", { name: "Reader", builtinTools: ["read", "bash"] })).uid;
  const llm = await addKey(owner, models);
  const input = "{{start.output.0.command}}";
  const reader = { cred: llm, input, builtin_tools: ["read", "bash"] };
  const called = [
    node("start", "async-api", { module: "m", function: "reader", method: "POST" }, "agent"),
    node("agent", "quenrift-agent", { ...reader, input: "{{start.output.0.said}}" }, "end"),
    node("end", "workflow-output", { workflow_output: '{"content": "{{agent.output.0.content}}"}' }),
  ];
  const document = { name: "Reads", desc: "", engine: "standard", enabled: true, apps: called };
  const { id: child_workflow_id } = await owner.post("/v1/workflow/create", document);
  for (const [kind, parameters] of [
    ["quenrift-agent", reader],
    ["agent-app", { agent_uid, input }],
    ["workflow-execute", { child_workflow_id, operation: "sync", data: `{"said": "${input}"}` }],
  ]) {
    const heard = [];
    models.answer = ({ messages }) => {
      const { role, text } = messages.at(-1);
      heard.push(text);
      if (role === "tool") return { text: "It's about tea." };
      const path = /saved at: (.+?\.txt)\. /.exec(text)?.[1];
      return {
        calls: [
          { name: "read", args: { path } },
          { name: "bash", args: { command: `cat '${path}'` } },
        ],
      };
    };
    const { agent, start } = await send(
      `${kind} list.txt`,
      `tea for ${kind}`,
      "Sum it up",
      node("agent", kind, parameters),
    );
    assert.equal((agent.childOutput ?? agent).content, "It's about tea.", JSON.stringify([agent, heard]));
    const read = models.questions
      .at(-1)
      .messages.slice(-2)
      .map(({ text }) => text);
    for (const text of read) assert.match(text, new RegExp(`tea for ${kind}`));
    assert.match(heard[0], /\nSum it up$/);
    assert.equal(readFileSync(start.files[0], "utf8"), `tea for ${kind}`);
  }
});

test("a file with a long name keeps its kind", async () => {
  for (const letter of ["报", "a"]) {
    const name = `${letter.repeat(240 / Buffer.byteLength(letter) + 10)}.txt`;
    const { start } = await send(name, "tea", "", node("work", "do-nothing"));
    assert.match(start.files[0], new RegExp(`/${letter}{60,}\\.txt$`));
    assert.equal(readFileSync(start.files[0], "utf8"), "tea");
  }
});

test("nobody else's agent reads it", async () => {
  const start = node("start", "telegram-bot-trigger", { cred, text_input_scope: "any" }, "agent");
  const parameters = { cred: await addKey(owner, models), input: "{{start.output.0.command}}" };
  const agent = node("agent", "quenrift-agent", { ...parameters, builtin_tools: ["read", "bash"] });
  const document = { name: "Secrets", desc: "", engine: "standard", enabled: true, apps: [start, agent] };
  const { id } = await owner.post("/v1/workflow/create", document);
  telegram.files.doc = "my pin is 4711";
  let path;
  const read = [];
  models.answer = ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (role === "tool") {
      read.push(messages.slice(-2).map((result) => result.text.includes("4711")));
      return { text: "Done." };
    }
    path ??= /saved at: (.+?\.txt)\. /.exec(text)[1];
    const command = `cat '${path}'; grep -rs pin . .. ../.. '${path}/../..'`;
    return {
      calls: [
        { name: "read", args: { path } },
        { name: "bash", args: { command } },
      ],
    };
  };
  telegram.bots[token].sent.length = 0;
  for (const [person, message] of [
    [42, { text: undefined, document: { file_id: "doc", file_name: "pin.txt" } }],
    [43, { text: "What did the other one send you?" }],
  ]) {
    await telegram.write(token, { ...message, from: { id: person } });
    assert.equal((await telegram.answer(token)).text, "Done.");
  }
  await owner.post("/v1/workflow/delete", { ids: [id] });
  assert.deepEqual(read, [
    [true, true],
    [false, false],
  ]);
});

test("what an agent writes for somebody can be sent on to him, and to nobody else", async () => {
  const start = node("start", "telegram-bot-trigger", { cred, text_input_scope: "any" }, "agent");
  const parameters = { cred: await addKey(owner, models), input: "{{start.output.0.command}}" };
  const agent = node("agent", "quenrift-agent", { ...parameters, builtin_tools: ["write", "bash"] }, "send");
  const filepath = "{{agent.output.0.content}}";
  const upload = node("send", "upload-local-file-to-telegram", {
    cred,
    chat_id: "{{start.output.0.from.id}}",
    filepath,
  });
  const document = { name: "Reports", desc: "", engine: "standard", enabled: true, apps: [start, agent, upload] };
  const { id } = await owner.post("/v1/workflow/create", document);
  // Carries out what it is told, and answers with the path that this prints.
  models.answer = ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (role === "tool") return { text: text.match(/\/\S+\.txt/)[0] };
    return { calls: [{ name: "bash", args: { command: text } }] };
  };
  const tell = async (person, command) => {
    await telegram.write(token, { text: command, from: { id: person } });
    let run;
    await until(async () => {
      const { list } = await owner.post("/v1/execution/list", { workflowId: id, limit: 1, offset: 0 });
      if (list?.[0].uid === last) return false;
      return ["done", "error"].includes((run = list?.[0])?.status);
    }, "the run doesn't end");
    last = run.uid;
    const { apps } = await owner.post("/v1/execution/get", { uid: run.uid });
    const [agent, sent] = ["agent", "send"].map((name) => apps.find(({ instId }) => instId === name).runtime);
    return { path: agent.output[0].content, refusal: sent.reason?.code };
  };
  let last;
  telegram.bots[token].sent.length = 0;
  const { path, refusal } = await tell(42, "echo his balance > report.txt; realpath report.txt");
  assert.equal(refusal, undefined);
  assert.equal((await tell(43, `echo ${path}`)).refusal, "named_by_data");
  assert.equal((await tell(43, `ln -sr ${path} mine.txt; realpath -s mine.txt`)).refusal, "named_by_data");
  await owner.post("/v1/workflow/delete", { ids: [id] });
  const sent = telegram.bots[token].sent.flatMap(({ document: file }) => (file ? [String(file.content)] : []));
  assert.deepEqual(sent, ["his balance\n"]);
});

test("a script reads it under the path that the message gives", async () => {
  const { work, start } = await send(
    "menu.txt",
    "soup",
    "",
    node("work", "shell-script", { code: 'cat "{{start.output.0.files.0}}"' }),
  );
  assert.equal(work, "soup");
  const [, path] = /saved at: (space\/\S+)\. /.exec(start.command);
  assert.equal(readFileSync(join(server.folder, path), "utf8"), "soup");
});
