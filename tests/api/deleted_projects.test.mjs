// With an account go its projects, and with a project all that people, runs and agents have kept there.
import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey, callTools, startChats } from "../agents/chats.mjs";
import { colleague, query } from "./people.mjs";
import { node } from "./trials.mjs";

let models, server, admin, stop;
before(async () => ({ models, server, owner: admin, stop } = await startChats()));
after(() => stop?.());

const filesIn = (folder) =>
  readdirSync(folder, { recursive: true })
    .map((name) => join(folder, name))
    .filter((name) => statSync(name, { throwIfNoEntry: false })?.isFile());
const read = (name) => {
  try {
    return readFileSync(name, "latin1");
  } catch {
    return ""; // it has just gone
  }
};
const tablesWith = (words) => [
  ...new Set(
    query(server, ".dump")
      .split("\n")
      .filter((line) => words.test(line))
      .map((line) => line.match(/INSERT INTO ["`]?(\w+)/)?.[1]),
  ),
];
// Everything in which somebody could still find a word of the person, but for the log, and for what databases leave in
// their files until something else takes its place.
const traces = () => {
  const folders = new Set([server, ...(server.processes ?? [])].map(({ folder }) => folder));
  const files = [...folders].flatMap((folder) =>
    ["space", "scratch", "snippet"]
      .map((name) => join(folder, name))
      .filter(existsSync)
      .flatMap(filesIn),
  );
  return [...tablesWith(/lanted/), ...files.filter((name) => /lanted/.test(name + read(name)))];
};
const form = JSON.stringify({ fields: [{ __vModel__: "item", __config__: { label: "Planted", tag: "el-input" } }] });

async function fill(somebody) {
  const post = async (path, body) => {
    const answer = await somebody.post(`/v1/${path}`, body);
    assert.equal(answer?.error, undefined, path);
    return answer;
  };
  await addKey(somebody, models);
  const llmCredId = await addKey(somebody, models, "openai");
  const { fileId } = await somebody.upload("/v1/user/upload", {}, "planted.txt", "A planted manual");
  await post("rag/add_knowledge", { fileId, llmCredId, db: "builtin-vec-db", chunkSize: 150, chunkOverlap: 10 });
  const { uid } = await post("data_table/create", { name: "Planted", columns: [{ name: "who", type: "string" }] });
  await post("data_table/add_row", { uid, data: { who: "Planted" } });
  const { uid: formUid } = await post("form/add", { name: "Planted", jsonStr: form });
  await post("env_variable/create", { key: "planted", value: "Planted", type: "string" });
  await post("file/update", { filename: "planted.txt", key: "planted.txt", content: "Planted" });
  await post("snippet/edit", { filename: "planted.py", language: "python3", code: "print('Planted')" });
  await post("custom_app/create", { name: "Planted", code: "let planted" });
  const apps = [
    node("start", "start-trigger", {}, "note"),
    node("note", "shell-script", { code: "echo Planted" }, "ask"),
    node("ask", "form-task", { form: formUid, members: ["quenrift"] }),
  ];
  const document = { name: "Planted", desc: "", engine: "standard", apps };
  const { id } = await post("workflow/create", document);
  await post("workflow/modify", { ...document, workflowId: id, desc: "Planted anew" });
  await post("workflow/run", { id });
  await post("workflow/delete", { ids: [(await post("workflow/create", { ...document, name: "Planted too" })).id] });
  await callTools(models, somebody, [["bash", { command: "echo planted >~/.history" }]]);
}

test("nothing of a deleted account's projects is left, also when the server is killed meanwhile", async () => {
  const leaver = await colleague(server, admin, "leaver");
  await fill(leaver);
  const { uid: shared } = await leaver.post("/v1/custom_app/create", { name: "Sum", code: "let a", is_public: 1 });
  const before = traces();
  for (const table of ["workflow_history", "app_inst", "knowledge", "message", "agent_message"])
    assert.ok(before.includes(table), `nothing is in ${table}`);

  const [{ id }] = (await admin.post("/v1/user/list", { keyword: "leaver" })).list;
  assert.deepEqual(await admin.post("/v1/user/delete", { ids: [id] }), {});
  await server.kill();
  await server.start();
  for (const limit = Date.now() + 90_000; traces().length && Date.now() < limit;) await pause(300);
  assert.deepEqual(traces(), []);
  const staying = [
    "api_key", // tells that the project was deleted
    "custom_app", // the shared one, which has another owner now
    "deleted_project",
    "linux_user_namespace", // its number is never given again
    "project_shard",
  ];
  const left = tablesWith(new RegExp(`${leaver.project}|leaver`));
  assert.deepEqual(
    left.filter((table) => !staying.includes(table)),
    [],
  );
  await admin.signIn("quenrift", server.password);
  assert.ok((await admin.post("/v1/custom_app/list", {})).list.some(({ uid }) => uid === shared));
});
