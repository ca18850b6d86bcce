// What a person does in the panels beside the canvas.
import { expectGone, expectVisible, pick } from "./browser.mjs";

export const panel = (page) => page.getByRole("complementary");
export const field = (page, name) => panel(page).getByRole("textbox", { name, exact: true });
export const press = (within, name) => within.getByRole("button", { name, exact: true }).click();

// A field with all that is said about it.
export const setting = (page, key) => page.locator(`[data-setting="${key}"]`);

// Adds a node behind the one whose form is open, and waits for its own.
export async function addNext(page, kind, outlet = "Next") {
  await press(panel(page), `${outlet}: new node`);
  await page.getByRole("searchbox").fill(kind);
  await page.keyboard.press("Enter");
  await expectVisible(page.getByRole("complementary", { name: kind }));
}

// Puts a value of an earlier node into a field, where the cursor stands in it.
export async function insertValue(page, within, value) {
  await within.getByRole("button", { name: "Insert a value" }).first().click();
  const picker = page.getByRole("dialog", { name: "Insert a value" });
  await pick(picker.getByRole("treeitem", { name: value }).first());
  await expectGone(picker);
}

// Runs the test from wherever the editor stands, and waits until it has this state.
export async function runTest(page, state = "Done") {
  const started = page.waitForResponse("**/workflow/test");
  await page.keyboard.press("Control+Enter");
  await started;
  await expectVisible(panel(page).locator(".status").getByText(state));
}

// From the result of a test to that of one of its nodes.
export const openStep = (page, name) => panel(page).getByRole("listitem").getByText(name, { exact: true }).click();
