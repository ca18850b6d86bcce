// Colleagues work through a workflow together: a form starts it, a table keeps the answers, somebody decides, a file
// holds the result, and the project's chat hears of failures.
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { password } from "../api/people.mjs";
import { startChatPlatforms } from "../support/chat_platforms.mjs";
import { choose, createAccount, expectGone, expectVisible, signIn, withEditor } from "./browser.mjs";
import { card } from "./drawing.mjs";
import { addNext, field, insertValue, panel, press, setting } from "./panels.mjs";

const chats = await startChatPlatforms();
after(() => chats.stop());

let ida;
let bob;

const prepare = async ({ browser }) => {
  ida = await browser.administrator();
  bob = await browser.person({ viewport: { width: 390, height: 780 }, colorScheme: "dark" });
};
withEditor(prepare, { settings: chats.settings, env: chats.env });

const dialog = (page) => page.getByRole("dialog");

async function shareProject() {
  await createAccount(ida, "bob", password);
  await ida.goto("/#/project_list");
  await press(ida, "New project");
  await dialog(ida).getByLabel("Name").fill("Office");
  await press(dialog(ida), "Create");
  await press(ida.getByRole("row", { name: /Office/ }), "Invite");
  await signIn(bob, "bob", password, await ida.getByLabel("Invitation link").inputValue());
  await press(bob, "Join");
  await expectVisible(bob.getByRole("heading", { name: "Welcome to Office" }));

  await ida.goto("/");
  await press(ida.getByRole("main"), "Office");
}

async function setAlerts() {
  await ida.goto("/#/project_list/alerts");
  await ida.getByRole("switch", { name: "WeCom" }).press("Space");
  await ida.getByLabel("Address (webhook)").fill(chats.options.wecom_webhook);
  await press(ida, "Save");
  await expectVisible(ida.getByText("Saved."));
}

async function makeTable() {
  await ida.goto("/#/data_table_list");
  await ida.getByRole("button", { name: "New table" }).first().click();
  await dialog(ida).getByLabel("Name", { exact: true }).fill("Laptops");
  await dialog(ida).getByLabel("Column name").fill("person");
  await press(dialog(ida), "Add a column");
  await dialog(ida).getByLabel("Column name").last().fill("price");
  await choose(ida, dialog(ida).getByRole("combobox", { name: "Kind" }).last(), "Number");
  await press(dialog(ida), "Create");
  await expectVisible(ida.getByRole("heading", { name: "Laptops" }));
}

async function designForm() {
  await ida.goto("/#/form_list");
  await ida.getByRole("link", { name: "New form" }).first().click();
  await ida.getByLabel("Title of the form").fill("New laptop");
  await press(ida, "Short text");
  await ida.keyboard.type("For whom?");
  await press(ida, "Number");
  await ida.keyboard.type("Price");
  await press(ida, "Save");
}

// Resolves to the address of the form.
async function drawWorkflow() {
  await ida.getByRole("link", { name: "Build a workflow that starts with it" }).click();
  await card(ida, "Form").click();

  await addNext(ida, "Add rows");
  await choose(ida, ida.getByRole("combobox", { name: "Data table" }), "Laptops");
  const cell = (name) => ida.locator(".value-field", { has: ida.getByRole("textbox", { name }) });
  await insertValue(ida, cell("person"), /^For whom/);
  await insertValue(ida, cell("price"), /^Price/);

  await addNext(ida, "Ask for approval");
  await field(ida, "Question").fill("A laptop for ");
  await ida.keyboard.press("End");
  await insertValue(ida, setting(ida, "title"), /^For whom/);
  await choose(ida, ida.getByRole("combobox", { name: "Who decides" }), "bob");
  await ida.keyboard.press("Escape");

  await addNext(ida, "Raise an error", "If rejected");
  await field(ida, "Message").fill("Too expensive");

  await card(ida, "Ask for approval").click();
  await addNext(ida, "Find rows", "If approved");
  await choose(ida, ida.getByRole("combobox", { name: "Data table" }), "Laptops");
  await addNext(ida, "Write a CSV file");
  await field(ida, "File").fill("laptops");
  await insertValue(ida, setting(ida, "content"), /^rows \[/);

  await ida.getByRole("textbox", { name: "Name", exact: true }).fill("Laptops");
  await ida.getByRole("switch", { name: "Workflow is on" }).press("Space");
  return (await dialog(ida).locator("code").innerText()).trim();
}

async function fillIn(address, name, price) {
  await ida.goto(address);
  await ida.getByLabel("For whom?").fill(name);
  await ida.getByLabel("Price").fill(price);
  await press(ida, "Send");
  await expectVisible(ida.getByText("Your answers have been sent"));
}

async function decide(question, answer) {
  await bob.reload();
  await press(bob, "Notices, 1 unread");
  await dialog(bob).getByRole("button", { name: question }).click();
  const vote = bob.getByRole("dialog", { name: question });
  await press(vote, answer);
  await expectGone(vote);
}

test("a form asks, a colleague decides on the phone, a file and an alert tell how it ended", async () => {
  await shareProject();
  await setAlerts();
  await makeTable();
  await designForm();
  const address = await drawWorkflow();

  await fillIn(address, "Ada <b>", "1299.5");
  await decide("A laptop for Ada <b>", "Approve");
  await ida.goto("/#/local_file");
  await press(ida, "laptops.csv");
  const content = dialog(ida).getByLabel("Content");
  await expectVisible(content);
  assert.match(await content.innerText(), /person.*price.*\n+.*Ada <b>.*1299\.5/);

  await fillIn(address, "Bob", "9000");
  await decide("A laptop for Bob", "Reject");
  await ida.goto("/#/execution_list");
  await expectVisible(ida.getByRole("row", { name: /Laptops.*Failed/ }));
  for (const wait = Date.now(); !chats.messages.length && Date.now() < wait + 10_000;) await ida.waitForTimeout(50);
  assert.match(chats.messages[0].text, /Too expensive/);
});
