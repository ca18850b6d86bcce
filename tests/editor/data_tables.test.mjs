// Data tables: filled from a file, edited like a spreadsheet, and written by a workflow.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { choose, expectGone, expectVisible, inputMethod, rowAction, withEditor } from "./browser.mjs";

let page;
let others;

withEditor(async ({ server, browser }) => {
  page = await browser.administrator();
  others = await administrator(server);
});

const button = (name) => page.getByRole("button", { name, exact: true });
const dialog = () => page.getByRole("dialog");
const cell = (row, column) => page.locator("tbody tr").nth(row).locator("td").nth(column);
const rowCount = () => page.locator("tbody tr").count();

// The texts of the rows' first columns, once the server has answered.
async function expectCells(column, texts) {
  await page.waitForFunction(
    ([at, wanted]) => {
      const rows = [...document.querySelectorAll("tbody tr")];
      return JSON.stringify(rows.map((row) => row.querySelectorAll("td")[at].innerText.trim())) === wanted;
    },
    [column, JSON.stringify(texts)],
  );
}

async function importFile(name, content, replace = false) {
  await button("Import").click();
  await dialog()
    .locator("input[type=file]")
    .setInputFiles({ name, mimeType: "text/csv", buffer: Buffer.from(content) });
  if (replace) await dialog().getByText("Replace all rows").click();
  await dialog().getByRole("button", { name: "Import" }).click();
}

test("a new table takes its columns from a file, and a broken one changes nothing", async () => {
  await page.goto("/#/data_table_list");
  await expectVisible(page.getByText("There are no data tables yet."));
  await button("New table").first().click();
  await dialog().getByLabel("Name", { exact: true }).fill("Customers <b>");
  await dialog().getByLabel("Column name").fill("email");
  await dialog().getByText("No duplicates").click();
  await dialog().getByRole("button", { name: "Create" }).click();
  await expectVisible(page.getByRole("heading", { name: "Customers <b>" }));
  await expectVisible(page.getByText("This table is still empty."));

  const rows = ["ada@example.com,12.5,yes,2025-03-15", "<i>alan</i>,3,no,2024-01-31 14:30", "grace@example.com,,yes,"];
  const numbered = rows.map((row, at) => `${row},${at + 7}`);
  await importFile("people.csv", ["email,orders,regular,since,id", ...numbered].join("\n"));
  await expectGone(dialog());
  await expectVisible(page.getByText("“id”: every table has a column of its own with this name."));
  await button("Close").click();
  await expectCells(0, ["grace@example.com", "<i>alan</i>", "ada@example.com"]);
  await expectCells(1, ["", "3", "12.5"]);
  await expectCells(3, ["", "Jan 31, 2024, 2:30 PM", "Mar 15, 2025"]);

  await importFile("people.csv", "email,orders\nada,1,2\n", true);
  await expectVisible(dialog().getByText("In line 2 the number of values (3) differs"));
  await page.keyboard.press("Escape");
  await importFile("people.csv", "email\nada\nada\n", true);
  await expectVisible(dialog().getByText("Each value may appear in “email” only once"));
  await page.keyboard.press("Escape");
  await expectGone(dialog());
  await page.reload();
  await expectCells(0, ["grace@example.com", "<i>alan</i>", "ada@example.com"]);
});

test("cells are edited by keyboard, and a value that doesn't fit is explained and kept", async () => {
  await cell(0, 1).click();
  await page.keyboard.type("7");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Space");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.keyboard.type("12312026");
  await page.keyboard.press("Enter");
  await expectCells(3, ["Dec 31, 2026", "Jan 31, 2024, 2:30 PM", "Mar 15, 2025"]);

  // The cursor has gone down a row; back to its number.
  await page.keyboard.press("Home");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.type("many");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByText("“many” isn’t a number."));
  await page.keyboard.press("Escape");
  await expectCells(1, ["7", "3", "12.5"]);

  await page.keyboard.press("ArrowLeft");
  await page.keyboard.type("ada@example.com");
  await page.keyboard.press("Tab");
  await expectVisible(page.getByText("Each value may appear in “email” only once"));
  await page.keyboard.press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.type("!");
  await page.keyboard.press("Enter");
  await expectCells(0, ["grace@example.com", "ada@example.com!", "ada@example.com"]);
  await page.reload();
  await expectCells(0, ["grace@example.com", "ada@example.com!", "ada@example.com"]);
  await expectCells(1, ["7", "3", "12.5"]);
  await expectCells(2, ["No", "No", "Yes"]);
});

test("an input method composes a word from its first key on, and Escape gives it up", async () => {
  const { compose, finish } = await inputMethod(page);
  await cell(1, 0).click();
  await compose("n", "ni", "ni h", "ni hao");
  assert.equal(await page.getByRole("textbox", { name: "email" }).inputValue(), "ni hao");
  // The first Escape is the input method's, too.
  await compose("");
  await page.keyboard.press("Escape");
  await expectCells(0, ["grace@example.com", "ada@example.com!", "ada@example.com"]);

  await page.keyboard.press("ArrowUp");
  await compose("n", "ni hao");
  await finish("你好");
  await page.keyboard.press("Enter");
  await expectCells(0, ["你好", "ada@example.com!", "ada@example.com"]);
  await page.keyboard.press("Home");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.type("grace@example.com");
  await page.keyboard.press("Enter");
  await expectCells(0, ["grace@example.com", "ada@example.com!", "ada@example.com"]);
});

test("rows are added, filtered, chosen and deleted, columns added and removed", async () => {
  await button("Row").click();
  await expectVisible(page.locator("tbody tr:first-child td:focus-within"));
  await page.keyboard.type("linus@example.com");
  await page.keyboard.press("Enter");
  await expectCells(0, ["linus@example.com", "grace@example.com", "ada@example.com!", "ada@example.com"]);

  await rowAction(page, "orders", "Filter");
  await choose(page, page.getByRole("combobox", { name: "Comparison" }), "at least");
  await page.getByRole("textbox", { name: "Value" }).fill("7");
  await expectCells(1, ["7", "12.5"]);
  await page.reload();
  await expectCells(1, ["7", "12.5"]);
  await page.getByLabel("Select all rows on this page").check();
  await button("Delete").click();
  await expectVisible(dialog().getByText("Delete the selected rows (2)?"));
  await dialog().getByRole("button", { name: "Delete" }).click();
  await expectVisible(page.getByText("Nothing matches these filters."));
  // What a filter hides is replaced and counted, too.
  await importFile("people.csv", "email,regular\nada@example.com!,no\nlinus@example.com,no", true);
  await expectVisible(page.getByText("Rows before: 2, now: 2."));
  await button("Show all").click();
  await expectCells(0, ["linus@example.com", "ada@example.com!"]);

  await button("Column").click();
  await dialog().getByLabel("Column name").fill("Orders");
  await dialog().getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog().getByText("There is already a column “Orders”."));
  await dialog().getByLabel("Column name").fill("city");
  await dialog().getByRole("button", { name: "Create" }).click();
  await expectVisible(page.getByRole("columnheader", { name: "city" }));
  await rowAction(page, "since", "Delete column");
  await dialog().getByRole("button", { name: "Delete" }).click();
  await expectGone(page.getByRole("columnheader", { name: "since" }));
  assert.equal(await rowCount(), 2);
});

test("a cell that others have changed is replaced only after a question, and a row that they have deleted is told", async () => {
  const post = (path, body) => others.post(`/v1/data_table/${path}`, body);
  const columns = [
    { name: "item", type: "string" },
    { name: "stock", type: "number" },
  ];
  const { uid } = await post("create", { name: "Stock", columns });
  const ids = [];
  for (const [item, stock] of [
    ["Pens", "7"],
    ["Ink", "3"],
  ])
    ids.push((await post("add_row", { uid, data: { item, stock } })).id);
  const [pens, ink] = ids;
  const stockOf = async (id) => (await post("rows", { uid, limit: 9 })).rows.find((row) => row.id === id)?.stock;
  const type = async (row, value) => {
    await cell(row, 1).click();
    await page.keyboard.type(value);
    await page.keyboard.press("Enter");
  };
  await page.goto(`/#/data_table_list/${uid}`);
  await expectCells(1, ["3", "7"]);

  // The newest row comes first.
  await post("update_row", { uid, rowId: ink, data: { stock: "40" } });
  await type(0, "4");
  await expectVisible(dialog().getByText("“stock” has been changed meanwhile and is “40” now. Replace it with “4”?"));
  await dialog().getByRole("button", { name: "Cancel" }).click();
  await expectCells(1, ["40", "7"]);
  assert.equal(await stockOf(ink), "40");
  await post("update_row", { uid, rowId: ink, data: { stock: "41" } });
  await type(0, "5");
  await dialog().getByRole("button", { name: "Save mine" }).click();
  await expectCells(1, ["5", "7"]);
  assert.equal(await stockOf(ink), "5");
  await post("update_row", { uid, rowId: ink, data: { stock: "42" } });
  await cell(0, 1).click();
  await page.keyboard.press("Delete");
  await expectVisible(dialog().getByText("“stock” has been changed meanwhile and is “42” now. Empty it?"));
  await dialog().getByRole("button", { name: "Save mine" }).click();
  await expectCells(1, ["", "7"]);
  await post("update_row", { uid, rowId: ink, data: { stock: "5" } });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expectCells(1, ["5", "7"]);

  await post("delete_row", { uid, rowId: pens });
  await type(1, "8");
  const reason = page.getByRole("alert").filter({ hasText: "This row has been deleted." });
  await expectVisible(reason);
  // Nothing hides it, below the last row either.
  const isOnTop = (shown) => {
    const { left, right, top, bottom } = shown.getBoundingClientRect();
    const middle = (left + right) / 2;
    return [top + 5, bottom - 5].every((y) => document.elementFromPoint(middle, y) === shown);
  };
  assert.ok(await reason.evaluate(isOnTop));

  // Whoever comes back to this window sees what others have done, and stays in the same row.
  await cell(0, 1).click();
  await post("add_row", { uid, data: { item: "Paper", stock: "9" } });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expectCells(1, ["9", "5"]);
  await page.keyboard.type("6");
  await page.keyboard.press("Enter");
  await expectCells(1, ["9", "6"]);
  assert.equal(await stockOf(ink), "6");

  await post("delete_column", { uid, colName: "stock" });
  await type(0, "7");
  await expectVisible(page.getByRole("alert").filter({ hasText: "There is no column “stock” any more." }));
  await post("delete", { uid });
});

test("a table with long texts shows fewer rows on a page, and all of them in the end", async () => {
  const call = async (route, data) => {
    const answer = await page.request.post(`/v1/data_table/${route}`, { data, headers: { Project: "0" } });
    return (await answer.json()).response;
  };
  const { uid } = await call("create", { name: "Letters", columns: [{ name: "text", type: "string" }] });
  for (let number = 1; number <= 50; ++number)
    await call("add_row", { uid, data: { text: `${number}. ${"word ".repeat(300_000)}` } });
  await page.goto(`/#/data_table_list/${uid}`);
  await expectVisible(page.getByText("1–25 of 50"));
  assert.equal(await rowCount(), 25);
  await button("Next page").click();
  await expectVisible(page.getByText("26–50 of 50"));
  assert.equal(await rowCount(), 25);
  await call("delete", { uid });
});

test("a workflow writes into the table that its node has chosen", async () => {
  await page.goto("/#/workflow/new");
  await page
    .getByRole("button", { name: /Start by hand/ })
    .last()
    .click();
  await page.getByTitle("Add the next node").click();
  await page.getByRole("searchbox", { name: "Search" }).fill("Add rows");
  await page.keyboard.press("Enter");
  await expectVisible(page.getByText("Choose a table first."));
  await choose(page, page.getByRole("combobox", { name: "Data table" }), "Customers <b>");
  await page.getByRole("textbox", { name: "email" }).fill("hedy@example.com");
  await page.getByRole("textbox", { name: "regular" }).fill("true");
  await button("Test").click();
  await expectVisible(page.getByRole("button", { name: /^Add rows .*Done/ }));
  await button("Save").click();
  await expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

  await page.goto("/#/data_table_list");
  await page.getByRole("link", { name: "Customers <b>" }).click();
  await expectCells(0, ["hedy@example.com", "linus@example.com", "ada@example.com!"]);
  await expectCells(2, ["Yes", "No", "No"]);

  await page.goto("/#/data_table_list");
  await rowAction(page, "Customers <b>", "Delete");
  await dialog().getByRole("button", { name: "Delete" }).click();
  await expectVisible(page.getByText("There are no data tables yet."));
});
