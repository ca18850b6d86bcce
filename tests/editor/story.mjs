// A newcomer's way from an empty canvas to a published workflow and its run, and the steps that it is made of.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import { choose, expectVisible } from "./browser.mjs";
import { insertValue, setting } from "./panels.mjs";

export const node = (page, name) => page.locator(".node-card", { hasText: name });
const openTest = (page) => page.getByRole("button", { name: "Test", exact: true }).click();
const runTest = (page) => page.getByRole("button", { name: "Run the test" }).click();
export const rename = (page, name) => page.getByRole("textbox", { name: "Name", exact: true }).fill(name);

// Presses "+" at the named way out of a node, and takes the first kind that the search finds.
export async function addAfter(page, name, outlet, kind) {
  await node(page, name).getByTitle("Add the next node").nth(outlet).click();
  await page.getByRole("searchbox", { name: "Search" }).fill(kind);
  await page.keyboard.press("Enter");
  await expectVisible(page.getByRole("textbox", { name: "Name of the node" }));
}

// Somebody else's service, which takes what it gets until the test `t` ends.
async function startService(t) {
  const received = [];
  const listener = createServer(async (request, response) => {
    let body = "";
    for await (const piece of request) body += piece;
    received.push(body);
    response.end('{"stored": true}');
  }).listen(0, "127.0.0.1");
  await once(listener, "listening");
  t.after(() => listener.close());
  return { received, port: listener.address().port };
}

// `page` shows the home page of somebody who has no workflow yet. Resolves to the published address.
export async function drawTestPublishAndCall(t, page) {
  const service = await startService(t);
  await page.getByRole("link", { name: /Build a workflow/ }).click();
  await page
    .getByRole("button", { name: /API with answer/ })
    .last()
    .click();

  await addAfter(page, "API with answer", 0, "if");
  await insertValue(page, setting(page, "condition_list"), "name Ada");
  await page.getByRole("textbox", { name: "Compared with" }).fill("Ada");
  await addAfter(page, /^If/, 1, "raise an error");
  await page.getByRole("textbox", { name: "Message" }).fill("Who is that?");

  // The sample code comes in the chosen language and reads a parameter.
  await addAfter(page, /^If/, 0, "script");
  await choose(page, page.getByRole("combobox", { name: "Language" }), "JavaScript (built in)");
  await expectVisible(page.getByRole("textbox", { name: "Code" }).getByText("function main_handler"));
  await insertValue(page, setting(page, "params"), "name Ada");
  await addAfter(page, "Script", 0, "web service");
  // Nothing goes live unasked while something is missing.
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  await page
    .getByRole("dialog", { name: "Something is still missing" })
    .getByRole("button", { name: /“Address” is missing/ })
    .click();
  await page.getByRole("textbox", { name: "Address" }).fill(`127.0.0.1:${service.port}/greetings`);

  // The test says what is wrong and leads there; earlier results can be picked by then.
  await openTest(page);
  await runTest(page);
  await expectVisible(page.getByRole("alert").filter({ hasText: "It begins with https:// or http://" }));
  await page.getByRole("button", { name: "Go to the setting" }).click();
  await page.getByRole("textbox", { name: "Address" }).fill(`http://127.0.0.1:${service.port}/greetings`);
  await page.getByRole("textbox", { name: "Body" }).fill('{"text": "');
  await page.keyboard.press("End");
  await insertValue(page, setting(page, "body"), "greeting Hello Ada");
  await page.keyboard.type('"}');
  await addAfter(page, "Call a web service", 0, "output");
  await insertValue(page, setting(page, "workflow_output"), "greeting Hello Ada");
  await page.keyboard.type("!");

  // From the second time on, one press is enough.
  await openTest(page);
  await expectVisible(page.locator(".answer", { hasText: "Hello Ada!" }));
  assert.deepEqual(service.received, ['{"text": "Hello Ada"}']);
  await page.getByRole("textbox", { name: "Sample" }).fill('{"Body": {"name": "Bob"}}');
  await runTest(page);
  await expectVisible(page.getByRole("alert").filter({ hasText: "Who is that?" }));
  await page.getByRole("textbox", { name: "Sample" }).fill('{"Body": {"name": "Ada"}}');
  await runTest(page);
  await expectVisible(page.locator(".answer", { hasText: "Hello Ada!" }));
  await node(page, "Script").click();
  await expectVisible(page.getByRole("complementary").getByText("greeting Hello Ada"));

  await rename(page, "Greeting");
  await page.getByRole("switch", { name: "Workflow is on" }).press("Space");
  const live = page.getByRole("dialog", { name: "Your workflow is live" });
  const [method, address] = (await live.locator("code").innerText()).split(/\s+/);
  const answer = await fetch(address, { method, body: '{"name": "Ada"}' });
  assert.equal(await answer.text(), "Hello Ada!");

  await live.getByRole("link", { name: "Show runs" }).click();
  await page
    .getByRole("row", { name: /Greeting.*Done/ })
    .getByRole("link")
    .click();
  await expectVisible(page.locator(".answer", { hasText: "Hello Ada!" }));
  return address;
}
