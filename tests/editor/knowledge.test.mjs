// Documents that agents look things up in: reading them again, replacing and deleting them.
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { startModels } from "../support/models/peer.mjs";
import { expectVisible, withEditor } from "./browser.mjs";

const models = await startModels();
after(() => models.stop());
let owner, page, folder;
withEditor(
  async ({ server, browser }) => {
    owner = await administrator(server);
    page = await browser.administrator();
    folder = server.folder;
  },
  { settings: models.settings },
);

const row = (name) => page.getByRole("row").filter({ hasText: name });
const choose = async (name, action) => {
  await page.getByRole("button", { name: `Actions for ${name}` }).click();
  await page.getByRole("menuitem", { name: action }).click();
};

test("a price list is read again with one click, replaced, and deleted after a warning", async () => {
  const parameters = { product: "openai", api_key: models.keys.openai };
  const llmCredId = await owner.post("/v1/credential/create", { name: "Ours", template: "llm-apikey", parameters });
  const bases = [];
  for (const name of ["spring.csv", "autumn.csv"]) {
    const { fileId } = await owner.upload("/v1/user/upload", {}, name, `Article;Price\nBK-1;${name.length}`);
    const { id } = await owner.post("/v1/rag/add_knowledge", { fileId, llmCredId });
    bases.push({ id, fileId });
    // As the former version has left it.
    const file = join(folder, (await owner.get(`/v1/rag/knowledge/${id}`)).filePath, "meta.json");
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, "utf8")), reading: undefined }));
  }
  await page.goto("/#/knowledge_list");
  await expectVisible(row("spring.csv").getByText("To be read again"));
  // A colleague replaces one meanwhile, whose former document another base still has.
  const [{ id, fileId }] = bases;
  await owner.post("/v1/rag/add_knowledge", { fileId, llmCredId, name: "Archive" });
  const newest = await owner.upload("/v1/user/upload", {}, "spring.csv", "Article;Price\nBK-1;77");
  await owner.post("/v1/rag/update_knowledge", { id, fileId: newest.fileId, llmCredId, db: "builtin-vec-db" });
  await page.getByRole("button", { name: "Read them again" }).click();
  await page.getByText("To be read again").first().waitFor({ state: "detached" });
  assert.deepEqual(await owner.post("/v1/rag/outdated_knowledge"), []);
  assert.equal((await owner.get(`/v1/rag/knowledge/${id}`)).fileId, newest.fileId);

  await choose("spring.csv", "Replace or read again");
  const dialog = page.getByRole("dialog");
  await expectVisible(dialog.getByRole("button", { name: "Read it again" }));
  const newer = { name: "summer.csv", mimeType: "text/csv", buffer: Buffer.from("Article;Price\nBK-1;99") };
  await dialog.locator("input[type=file]").setInputFiles(newer);
  // Only those are offered that can read it.
  await dialog.getByRole("button", { name: "New", exact: true }).click();
  const other = page.getByRole("dialog").last();
  await other.getByRole("combobox").first().click({ force: true });
  const offered = page.getByRole("option").filter({ visible: true });
  await expectVisible(offered.getByText("OpenAI", { exact: true }));
  assert.equal(await offered.count(), 3);
  await page.keyboard.press("Escape");
  await other.getByRole("button", { name: "Cancel" }).click();
  await dialog.getByRole("button", { name: "Replace", exact: true }).click();
  await expectVisible(row("summer.csv"));

  await choose("autumn.csv", "Delete");
  await expectVisible(page.getByText("These look things up in it"));
  await expectVisible(page.getByRole("dialog").getByRole("listitem"));
});
