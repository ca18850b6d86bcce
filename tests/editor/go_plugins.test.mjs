import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";
import { card, isSaved, start, step, workflowsOf } from "./drawing.mjs";
import { panel, press, setting } from "./panels.mjs";

let page;
let workflows;

withEditor(async ({ server, browser }) => {
  workflows = workflowsOf(await administrator(server));
  page = await browser.administrator();
});

test("Go code is tried out in its form, and saved whether it compiles or not", async () => {
  const code =
    'package main\n\nimport "fmt"\n\nfunc Run(params []string) (string, error) {\n\tfmt.Print("a log")\n\treturn "an output", nil\n}\n';
  await workflows.open(page, [start("Go"), step("Go", [1, 0], [], "go-plugin", { code, params: [], timeout: 60 })]);
  await card(page, "Go").press("Enter");
  await press(panel(page), "Try it");
  for (const result of ["an output", "a log"]) await expectVisible(panel(page).locator("pre").getByText(result));

  await setting(page, "code").getByRole("textbox").click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("var x int = nothing");
  await press(panel(page), "Try it");
  await expectVisible(panel(page).getByRole("alert").getByText("script.go:9: undefined: nothing"));
  await page.keyboard.press("Control+S");
  const notice = page.getByText("The workflow is saved, but the Go code of “Go” can’t be compiled");
  await expectVisible(notice);
  await isSaved(page);

  // The next save doesn't take this one for somebody else's.
  await setting(page, "code").getByRole("textbox").click();
  await page.keyboard.press("Control+End");
  for (let letter = 0; letter < "nothing".length; ++letter) await page.keyboard.press("Backspace");
  await page.keyboard.type("1");
  await expectGone(notice);
  await page.keyboard.press("Control+S");
  await isSaved(page);
});
