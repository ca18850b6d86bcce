// What nodes write into the project's files, and delete there.
import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { endOfRun, node, tryNode } from "../api/trials.mjs";
import { startServer } from "../support/server.mjs";

const picture = Buffer.from("89504e470d0a1a0a00ff", "hex");
const site = createServer((_, response) => response.setHeader("Content-Type", "image/png").end(picture));
let server, owner, space;

before(async () => {
  await new Promise((resolve) => site.listen(0, "127.0.0.1", resolve));
  server = await startServer();
  owner = await administrator(server);
  space = join(server.folder, "space", (await owner.post("/v1/user/info")).defaultProjectUuid);
});
after(async () => {
  await server?.stop();
  site.close().closeAllConnections();
});

test("a file that a web service gave is stored as it was, and texts as their author wrote them", async () => {
  const body = "{{get.output.0.body}}";
  const encoded = picture.toString("base64");
  const cases = [
    [{ content: body, add_newline: true, encoding: "utf8" }, picture],
    [{ content: ` ${body}\n`, encoding: "base64" }, picture],
    [{ content: `data:image/png;base64,${body}`, encoding: "utf8" }, `data:image/png;base64,${encoded}`],
    [{ content: "{{get.output.0.encoding}}", encoding: "utf8" }, "base64"],
    [{ content: encoded, encoding: "utf8" }, encoded],
    [{ content: "ab", encoding: "base64" }, "YWI"],
  ];
  const write = cases.map(([settings], at) =>
    node(`write${at}`, "write-file", { filename: `file${at}`, operation: "overwrite", ...settings }, `write${at + 1}`),
  );
  write.at(-1).connections = [];
  const get = { method: "GET", url: `http://127.0.0.1:${site.address().port}`, timeout: 5 };
  const apps = [node("start", "start-trigger", {}, "get"), node("get", "api-request", get, "write0"), ...write];
  const { uid } = await owner.post("/v1/workflow/test", { name: "Files", desc: "", engine: "standard", apps });
  assert.equal((await endOfRun(owner, uid)).status, "done");
  for (const [at, [settings, wanted]] of cases.entries())
    assert.deepEqual(readFileSync(join(space, `file${at}`)), Buffer.from(wanted), JSON.stringify(settings));
});

test("a CSV file is deleted without any records", async () => {
  writeFileSync(join(space, "old.csv"), "a\n1\n");
  const { error } = await tryNode(owner, "json-to-csv", { filename: "old", operation: "delete", content: "" });
  assert.deepEqual([error, existsSync(join(space, "old.csv"))], ["", false]);
});
