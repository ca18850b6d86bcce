// What people have written in the way of their country.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";

let page;
let owner;

withEditor(async ({ server, browser }) => {
  owner = await administrator(server);
  page = await browser.administrator({ locale: "de-DE" });
});

const dialog = () => page.getByRole("dialog");
const rowsOf = async (uid) =>
  (await owner.post("/v1/data_table/rows", { uid, limit: 9 })).rows.map(({ id, createdAt, updatedAt, ...row }) => row);

async function open(columns) {
  const { uid } = await owner.post("/v1/data_table/create", { name: "Kunden", columns });
  await page.goto(`/#/data_table_list/${uid}`);
  await expectVisible(page.getByRole("heading", { name: "Kunden" }));
  return uid;
}

test("what a file leaves open is asked once, before anything is stored", async () => {
  const uid = await open([]);
  await page.getByRole("button", { name: "Importieren", exact: true }).click();
  const buffer = Buffer.from("Name;Betrag;Tag\nPère;12.500;2/3/2026\n", "latin1");
  await dialog().locator("input[type=file]").setInputFiles({ name: "kunden.csv", mimeType: "text/csv", buffer });
  const send = () => dialog().getByRole("button", { name: "Importieren" }).click();
  await send();
  const answers = (question) => dialog().getByRole("radiogroup", { name: question }).getByRole("radio");
  const letters = answers("Welcher dieser Texte ist richtig geschrieben?");
  await expectVisible(dialog().getByText("Pčre;12.500;2/3/2026"));
  assert.ok(await letters.first().isChecked());
  assert.ok(await answers("Was heißt „12.500“ in der Spalte „Betrag“?").first().isChecked());
  await dialog().getByText("3. Februar 2026").click();
  assert.deepEqual(await rowsOf(uid), []);
  await send();
  await expectGone(dialog());
  assert.deepEqual(await rowsOf(uid), [{ Name: "Père", Betrag: "12500", Tag: "2026-02-03T00:00:00Z" }]);
});
