// A person gives an agent what belongs to it alone.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";

let owner;
let page;

withEditor(async ({ server, browser }) => {
  owner = await administrator(server);
  page = await browser.administrator();
});

const button = (name) => page.getByRole("button", { name, exact: true });
const create = async (name) => (await owner.post("/v1/agent/create", { name })).uid;
const save = async () => {
  await button("Save").click();
  await expectVisible(page.getByText("Saved."));
};

const redDot = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==",
  "base64",
);

test("an agent's picture is chosen, shown in the list, and removed", async () => {
  const uid = await create("Painter");
  await page.goto(`/#/agent/card?uid=${uid}`);
  const picture = page.getByRole("group", { name: "Picture" });
  const file = picture.locator("input[type=file]");
  await file.setInputFiles({ name: "notes.png", mimeType: "image/png", buffer: Buffer.from("no picture") });
  await expectVisible(page.getByText("can’t read this file as a picture"));
  const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"><circle r="9"/></svg>');
  await file.setInputFiles({ name: "dot.svg", mimeType: "image/svg+xml", buffer: drawing });
  await expectVisible(picture.locator("img"));
  await button("Remove the picture").click();
  await file.setInputFiles({ name: "dot.png", mimeType: "image/png", buffer: redDot });
  await expectVisible(picture.locator("img"));
  await save();

  await page.goto("/#/agent/cards");
  const shown = page.getByRole("row", { name: "Painter" }).locator("img");
  await expectVisible(shown);
  assert.equal(await shown.evaluate((image) => image.decode().then(() => image.naturalWidth)), 128);

  await page.goto(`/#/agent/card?uid=${uid}`);
  await button("Remove the picture").click();
  await expectGone(picture.locator("img"));
  await save();
  assert.equal((await owner.get(`/v1/agent/${uid}`)).avatar, "");
});

test("an agent's own skills are written, uploaded, changed and deleted, and the others never have them", async () => {
  const uid = await create("Specialist");
  await page.goto(`/#/agent/card?uid=${uid}`);
  const own = page.getByRole("group", { name: "Own skills" });
  const dialog = page.getByRole("dialog");
  const skills = async () => (await owner.get(`/v1/agent/${uid}`)).skills;

  await own.getByRole("button", { name: "New skill" }).click();
  await dialog.getByLabel("Name").fill("Secret sauce");
  await dialog.getByLabel("When agents need it").fill("For every dish.");
  await dialog.getByLabel("Instructions").fill("Stir.");
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(own.getByText("For every dish."));
  await expectGone(dialog);
  // The second one hides a general skill.
  for (const name of ["notes", "workflow"]) {
    const buffer = Buffer.from(`---\nname: My ${name}\ndescription: For ${name}.\n---\nWrite.`);
    const file = { name: `${name}.md`, mimeType: "text/markdown", buffer };
    await own.locator("input[type=file]").setInputFiles(file);
    await expectVisible(own.getByText(`For ${name}.`));
  }
  assert.deepEqual(await skills(), ["secret-sauce", "notes", "workflow"]);
  const { list } = await owner.get("/v1/system/skills");
  assert.ok(list.every(({ dir }) => dir !== "secret-sauce" && dir !== "notes"));

  await own.getByRole("button", { name: "Secret sauce" }).click();
  await dialog.getByRole("button", { name: "Edit" }).click();
  await expectVisible(page.locator(".cm-focused"));
  await page.keyboard.press("Control+End");
  await page.keyboard.type("Taste.");
  await dialog.getByRole("button", { name: "Save" }).click();
  await expectGone(dialog);
  const { content } = await owner.get(`/v1/system/skill_md?dir=secret-sauce&agentUid=${uid}`);
  assert.match(content, /Stir\.\nTaste\.$/);

  for (const name of ["notes", "workflow"]) {
    const listed = own.getByRole("listitem").filter({ hasText: `My ${name}` });
    await listed.getByRole("button", { name: "Delete" }).click();
    await dialog.getByRole("button", { name: "Delete" }).click();
    await expectGone(own.getByText(`For ${name}.`));
  }
  // The rest of the card is saved with what the server has added to it.
  await page.getByLabel("Description").fill("Cooks.");
  await save();
  assert.deepEqual((await skills()).sort(), ["secret-sauce", "workflow"]);
});

test("a person sees in which folders and with which programs an agent works", async () => {
  const { fileStoragePath, codeSnippetPath, runtimes } = await owner.get("/v1/agent/env");
  await page.goto(`/#/agent/card?uid=${await create("Worker")}`);
  await page.getByText("Folders and programs on the server").click();
  const value = (name) => page.locator("dt", { hasText: new RegExp(`^${name}$`) }).locator("+ dd");
  assert.equal(await value("Project’s files").textContent(), fileStoragePath);
  assert.equal(await value("Code snippets").textContent(), codeSnippetPath);
  const node = runtimes.find(({ language }) => language === "javascript");
  assert.equal(await value("JavaScript").textContent(), `${node.version}, ${node.path}`);
  assert.equal(await value("JavaScript, built in").textContent(), "ES5");
});
