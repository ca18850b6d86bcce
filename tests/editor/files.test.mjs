// The files of a project, as people browse, change and exchange them.
import assert from "node:assert/strict";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { administrator, colleague } from "../api/people.mjs";
import { expectGone, expectVisible, rowAction, withEditor } from "./browser.mjs";

let page;
let reader;
let space;

withEditor(async ({ server, browser }) => {
  const admin = await administrator(server);
  const { defaultProjectUuid: project } = await admin.post("/v1/user/info");
  space = join(server.folder, "space", project);
  await admin.post("/v1/file/update", { filename: "a.txt", key: "knowledge/a.txt", content: "a" });
  const guest = await colleague(server, admin, "guest");
  const { url } = await admin.post("/v1/project/createInviteUrl", { uuid: project });
  await guest.get(new URL(url).pathname);
  reader = await browser.person();
  const [name, value] = guest.cookie.split("=");
  await reader.context().addCookies([{ name, value, url: server.url }]);
  await reader.addInitScript((uuid) => localStorage.setItem("quenrift.project.guest", uuid), project);
  page = await browser.administrator();
});

const row = (name, on = page) => on.getByRole("row", { name });
const button = (name) => page.getByRole("button", { name, exact: true });
const dialog = (name) => page.getByRole("dialog", { name });
const file = (name, content) => ({ name, mimeType: "text/plain", buffer: Buffer.from(content) });

test("a person makes a folder, writes a text there, uploads, replaces, downloads and deletes", async () => {
  await page.goto("/#/local_file");
  await button("New folder").click();
  await page.keyboard.type("re/ports");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByText("Enter a name without slashes"));
  await dialog("New folder").getByLabel("Name").fill("reports");
  await page.keyboard.press("Enter");
  await page.getByRole("link", { name: "reports" }).click();
  await expectVisible(page.getByText("This folder is empty."));

  await button("New text file").click();
  await page.keyboard.type("<b>notes<b>.txt");
  await page.keyboard.press("Enter");
  await button("<b>notes<b>.txt").click();
  await dialog("notes").getByLabel("Content").fill("one\ntwo");
  await page.goBack();
  await button("Keep editing").click();
  await dialog("notes").getByRole("button", { name: "Save" }).click();
  await expectGone(dialog("notes"));
  assert.equal(readFileSync(join(space, "reports/<b>notes<b>.txt"), "utf8"), "one\ntwo");

  const chooser = page.locator("input[type=file]");
  await chooser.setInputFiles([file("a.csv", "1,2"), file("b.csv", "3,4")]);
  await expectVisible(page.getByText("Uploaded: 2"));
  await chooser.setInputFiles([file("a.csv", "5,6")]);
  await dialog("Replace a.csv?").getByRole("button", { name: "Replace" }).click();
  await expectVisible(page.getByText("Uploaded: 1"));
  const [download] = await Promise.all([page.waitForEvent("download"), rowAction(page, "a.csv", "Download")]);
  assert.equal(readFileSync(await download.path(), "utf8"), "5,6");
  // A refusal is shown, not saved under the file's name.
  rmSync(join(space, "reports/a.csv"));
  page.once("download", () => assert.fail("there is nothing to download"));
  await rowAction(page, "a.csv", "Download");
  await expectVisible(page.getByText("This no longer exists."));
  page.removeAllListeners("download");
  writeFileSync(join(space, "reports/a.csv"), "5,6");

  const data = await page.evaluateHandle(() => {
    const transfer = new DataTransfer();
    transfer.items.add(new File(["dropped"], "c.txt"));
    return transfer;
  });
  await page.locator(".files").dispatchEvent("dragover", { dataTransfer: data });
  await expectVisible(page.getByText("Drop the files"));
  await page.locator(".files").dispatchEvent("drop", { dataTransfer: data });
  await expectVisible(row("c.txt"));

  await page.getByRole("link", { name: "All files" }).click();
  await rowAction(page, "reports", "Delete");
  await expectVisible(page.getByText("Everything in this folder"));
  await dialog("Delete reports?").getByRole("button", { name: "Delete" }).click();
  await expectGone(row("reports"));
});

test("pictures are shown, other files are handed on, and the server's folders explain themselves", async () => {
  const picture = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  writeFileSync(join(space, "dot.png"), Buffer.from(picture, "base64"));
  writeFileSync(join(space, "data.bin"), Buffer.from([1, 0, 255]));
  await page.goto("/#/local_file");
  await page.reload();
  await button("dot.png").click();
  const image = page.getByRole("img", { name: "dot.png" });
  await expectVisible(image);
  assert.equal(await image.evaluate((shown) => shown.naturalWidth), 1);
  await page.keyboard.press("Escape");
  await button("data.bin").click();
  await expectVisible(page.getByText("neither a text nor a picture"));
  await page.keyboard.press("Escape");
  writeFileSync(join(space, "invoice.txt"), Buffer.from([0xb7, 0xa2, 0xc6, 0xb1, 0x0a])); // in GBK
  await page.reload();
  await button("invoice.txt").click();
  await expectVisible(page.getByText("发票"));
  await expectVisible(page.getByText("stored in gb18030"));
  assert.equal(await button("Save").count(), 0);
  await page.keyboard.press("Escape");

  await expectVisible(row("knowledge").getByText("Managed by the server."));
  await page.getByRole("button", { name: "Actions for knowledge" }).click();
  await expectVisible(page.getByRole("menuitem"));
  assert.equal(await page.getByRole("menuitem", { name: "Delete" }).count(), 0);
});

test("members who may only read see the files and change nothing", async () => {
  await reader.goto("/#/local_file?folder=knowledge");
  await expectVisible(row("a.txt", reader));
  assert.equal(await reader.getByRole("button", { name: /Upload|New/ }).count(), 0);
  await reader.getByRole("button", { name: "a.txt", exact: true }).click();
  await expectVisible(reader.getByRole("dialog", { name: "a.txt" }).getByText("a", { exact: true }));
  assert.equal(await reader.getByRole("button", { name: "Save" }).count(), 0);
});
