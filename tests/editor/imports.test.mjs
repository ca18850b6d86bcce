// What people have written in the way of their country: in a file, in a cell, or copied from a spreadsheet.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { choose, expectGone, expectVisible, withEditor } from "./browser.mjs";
import { decision, start, step, workflowsOf } from "./drawing.mjs";
import { load } from "./modules.mjs";

let page;
let owner;

withEditor(async ({ server, browser }) => {
  owner = await administrator(server);
  page = await browser.administrator({ locale: "de-DE", permissions: ["clipboard-read", "clipboard-write"] });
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

test("a cell reads what was typed or pasted as its author meant it, or says why not", async () => {
  const uid = await open([
    { name: "amount", type: "number" },
    { name: "day", type: "datetime" },
  ]);
  await owner.post("/v1/data_table/add_row", { uid, data: { day: "2026-03-02 09:05" } });
  await owner.post("/v1/data_table/add_row", { uid, data: {} });
  await page.reload();
  const cell = (row, column) => page.locator("tbody tr").nth(row).locator("td").nth(column);
  const paste = async (text) => {
    await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
    await page.keyboard.press("Control+V");
  };
  await cell(0, 0).click();
  await page.keyboard.type("1.234");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByText("„1.234“ kann 1234 oder 1,234 heißen."));
  await paste("1.234,50\n");
  await expectVisible(page.getByRole("gridcell", { name: "1234,5" }));
  await cell(0, 1).click();
  await paste("31.12.2026 14:30");
  await expectVisible(page.getByRole("gridcell", { name: "31.12.2026, 14:30" }));
  await paste("2/3/2026");
  await expectVisible(page.getByText("„2/3/2026“ kann 02.03.2026 oder 03.02.2026 heißen."));
  await page.keyboard.press("Escape");

  await cell(1, 1).click();
  await page.keyboard.press("Control+C");
  await cell(0, 1).click();
  await page.keyboard.press("Control+V");
  await expectVisible(page.getByRole("gridcell", { name: "02.03.2026, 09:05" }).nth(1));
  const day = "2026-03-02T09:05:00Z";
  assert.deepEqual(await rowsOf(uid), [
    { amount: "1234.5", day },
    { amount: null, day },
  ]);
});

test("cells that a spreadsheet has copied go to cells of their own", async () => {
  const columns = ["number", "string", "datetime", "boolean"].map((type) => ({ name: type, type }));
  const uid = await open(columns);
  for (const number of [1, 2]) await owner.post("/v1/data_table/add_row", { uid, data: { number } });
  await page.reload();
  const paste = async (text) => {
    await page.evaluate(async (copied) => {
      const kinds = { "text/plain": copied, "text/html": "<table><tr><td>x</td></tr></table>" };
      const blobs = Object.entries(kinds).map(([type, content]) => [type, new Blob([content], { type })]);
      await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
    }, text);
    await page.keyboard.press("Control+V");
  };
  await page.getByRole("gridcell", { name: "2", exact: true }).click();
  await paste("1\n2\n3\n");
  await expectVisible(page.getByText("Hier ist kein Platz für 3 × 1 Zellen."));
  await paste('7,5\t"two\n""lines"""\t31.12.2026\tJa\n1.234\t\t1.2.2026\tnein\n');
  await expectVisible(page.getByText("„1.234“ kann 1234 oder 1,234 heißen."));
  assert.deepEqual(await rowsOf(uid), [
    { number: "7.5", string: 'two\n"lines"', datetime: "2026-12-31T00:00:00Z", boolean: "1" },
    { number: "1", string: null, datetime: "2026-02-01T00:00:00Z", boolean: "0" },
  ]);
  await page.keyboard.press("Escape");
  await paste("-1.000,50 €\t10 €\n");
  await expectVisible(page.getByRole("gridcell", { name: "-1000,5" }));
  await until(async () => (await rowsOf(uid))[1].string === "10 €", "the text has lost its currency");
});

test("a column in one currency is pasted as numbers", async () => {
  const { withoutCurrency } = await load("state/entered");
  for (const [copied, numbers] of [
    [
      ["¥2,560.00", "", " -¥12.00 ", "¥ - "],
      ["2,560.00", "", "-12.00", "0"],
    ],
    [
      ["(1.200,50 €)", "3 €"],
      ["-1.200,50", "3"],
    ],
    [["USD 5"], ["5"]],
    [
      ["$0.125", "$1.250"],
      ["0.125", "1.250"],
    ],
    [
      ["-$1,000", "$20.50"],
      ["-1000", "20.50"],
    ],
    [
      ["$1,000", "-$20"],
      ["1000", "-20"],
    ],
  ])
    assert.deepEqual(withoutCurrency(copied), numbers);
  for (const copied of [["$100", "€100"], ["$100", "100"], ["$"], ["5", "6"], ["TOP 10"], ["($5"], ["CAD-1001", ""]])
    assert.deepEqual(withoutCurrency(copied), copied);
});

test("a date is read as the spreadsheets of each country copy it", async () => {
  const { readCell } = await load("dataTables/cells");
  const cases = {
    "2026/3/2": "2026-03-02 00:00:00",
    "2026年3月2日 9:05": "2026-03-02 09:05:00",
    "٣١/١٢/٢٠٢٦": "2026-12-31 00:00:00",
    "31.12.2026": "2026-12-31 00:00:00",
    "12/31/2026 2:30 PM": "2026-12-31 14:30:00",
    "12/31/2026, 12:05:07\u202fAM": "2026-12-31 00:05:07",
  };
  for (const [copied, stored] of Object.entries(cases)) assert.equal(readCell("datetime", copied), stored, copied);
  for (const copied of ["2/3/2026 2:30 PM", "2026/13/1", "2026.3.2"])
    assert.throws(() => readCell("datetime", copied), copied);
});

test("digits of any keyboard make a number", async () => {
  const { numbersMeant } = await load("state/entered");
  const cases = { "١٬٢٣٤٫٥": "1234.5", "-۷": "-7", "１２.５": "12.5" };
  for (const [entered, number] of Object.entries(cases)) assert.deepEqual(numbersMeant(entered), [number], entered);
  for (const entered of ["5²", "٫", "½"]) assert.deepEqual(numbersMeant(entered), [], entered);
});

test("a variable's number is read in the page's language", async () => {
  await page.goto("/#/env_list");
  await page.getByRole("button", { name: "Neue Variable" }).first().click();
  await dialog().getByLabel("Name").fill("limit");
  await choose(page, dialog().getByLabel("Art"), "Zahl");
  const save = async (value, action) => {
    await dialog().getByLabel("Wert").fill(value);
    await dialog().getByRole("button", { name: action }).click();
  };
  await save("1.234", "Anlegen");
  await expectVisible(dialog().getByText("„1.234“ kann 1234 oder 1,234 heißen."));
  await save("1,234", "Anlegen");
  await expectGone(dialog());
  await page.getByRole("button", { name: "limit", exact: true }).click();
  assert.equal(await dialog().getByLabel("Wert").inputValue(), "1,234");
  await save("1.234,5", "Speichern");
  await expectGone(dialog());
  assert.equal((await owner.post("/v1/env_variable/list", { limit: 1 })).list[0].value, "1234.5");
});

test("whoever parts thousands by a point reads that a workflow doesn't", async () => {
  const question = decision("Teuer", [1, 0], "Ja", "Nein");
  question.parameters.condition_list = [{ type: "Number", value1: "500", operation: "gt", value2: "1.000" }];
  const apps = [start("Teuer"), question, step("Ja", [2, 0]), step("Nein", [2, 1])];
  await workflowsOf(owner).open(page, apps);
  await page.locator(".node-card", { hasText: "Teuer" }).click();
  await expectVisible(page.getByText("„1.000“ bedeutet hier 1. Wenn Sie 1000 meinen, lassen Sie den Punkt weg."));
});

test("a filter reads a number in the page's language, whatever the browser's own is", async () => {
  const uid = await open([{ name: "amount", type: "number" }]);
  for (const amount of [1.5, 15, 1234]) await owner.post("/v1/data_table/add_row", { uid, data: { amount } });
  const where = JSON.stringify([{ column: "amount", operator: "equals" }]);
  await page.goto(`/#/data_table_list/${uid}?where=${encodeURIComponent(where)}`);
  const shown = (number) => page.getByRole("gridcell", { name: number, exact: true });
  await expectVisible(shown("15"));
  await page.getByLabel("Wert", { exact: true }).pressSequentially("1,5");
  await expectGone(shown("15"));
  await expectVisible(shown("1,5"));
  await page.getByLabel("Wert", { exact: true }).fill("1.234");
  await expectVisible(page.getByText("„1.234“ kann 1234 oder 1,234 heißen."));
});
