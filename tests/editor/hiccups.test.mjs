// What people notice when a connection breaks off for a moment, a service is away, or the server was upgraded under an open
// page.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { administrator } from "../api/people.mjs";
import { startService } from "../support/outside.mjs";
import { startServer } from "../support/server.mjs";
import { expectGone, expectVisible, openBrowser, rowAction } from "./browser.mjs";
import { card, start, step, workflowsOf } from "./drawing.mjs";
import { field } from "./panels.mjs";

const template = {
  templateId: 1,
  clone: 0,
  name: "Greeting",
  md5: "1",
  desc: "",
  triggerApp: "start-trigger",
  appTemplates: ["start-trigger"],
  apps: JSON.stringify({ apps: [start()] }),
};

let isServiceAway = false;
let service;
let server;
let browser;

before(async () => {
  service = await startService(({ path }) => {
    if (isServiceAway) return { status: 500 };
    return { response: path.endsWith("/list") ? { total: 1, list: [template] } : { ...template, appTemplates: "" } };
  });
  server = await startServer({ settings: `TemplateServiceUrl = ${service.url}` });
  browser = await openBrowser(server);
});
after(async () => {
  try {
    await browser?.close();
  } finally {
    await Promise.all([server?.stop(), service?.stop()]);
  }
});

// Aborts requests for these addresses as a browser does whose network changes, the first one for each unless `always`.
async function breakOff(page, addresses, always = false) {
  const aborted = [];
  await page.route(addresses, (route) => {
    const url = route.request().url();
    if (!always && aborted.includes(url)) return route.continue();
    aborted.push(url);
    return route.abort("connectionaborted");
  });
  return aborted;
}

test("a page loads although all of its requests break off once, but what changes something is sent only once", async () => {
  const page = await browser.administrator();
  const aborted = await breakOff(page, /\.(js|css)$|\/v1\//);
  await page.goto("/#/env_list");
  await page.getByRole("button", { name: "New variable" }).click();
  const kinds = [/main-.*\.js$/, /Variables-.*\.js$/, /\.css$/, /env_variable\/list$/];
  for (const kind of kinds)
    assert.ok(
      aborted.some((url) => kind.test(url)),
      `nothing like ${kind} was asked for`,
    );
  const isWhole = () => [...document.querySelectorAll("link[rel=stylesheet]")].every(({ sheet }) => sheet);
  assert.ok(await page.evaluate(isWhole), "a style sheet is missing");

  const creations = [];
  page.on("request", (request) => request.url().endsWith("env_variable/create") && creations.push(request));
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Name").fill("KEY");
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog.getByText("The server can’t be reached"));
  await pause(1000);
  assert.equal(creations.length, 1);
});

test("whoever starts a workflow or a test whose answer is lost is told to look at its runs first", async () => {
  const owner = await administrator(server);
  const { id } = await owner.post("/v1/workflow/create", {
    name: "Charge",
    desc: "",
    engine: "standard",
    apps: [start()],
  });
  const page = await browser.administrator();
  const loseAnswer = async (route) => {
    await route.fetch();
    await route.abort();
  };
  const mayHaveStarted = page.getByText("It may have started all the same");
  await page.route("**/v1/workflow/run", loseAnswer);
  await page.goto("/#/workflow_list");
  await rowAction(page, "Charge", "Run now");
  await expectVisible(mayHaveStarted);
  assert.equal((await owner.post("/v1/execution/list", { workflowId: id, limit: 1 })).total, 1);

  await page.route("**/v1/workflow/test", loseAnswer);
  await page.goto(`/#/workflow/${id}`);
  await page.getByRole("button", { name: "Test", exact: true }).click();
  await expectVisible(mayHaveStarted);
});

test("a page that was left no longer asks for its content", async () => {
  const page = await browser.administrator();
  const aborted = await breakOff(page, "**/v1/env_variable/list", true);
  await page.goto("/#/env_list");
  await expectVisible(page.getByRole("heading", { name: "Env Variables" }));
  await page.goto("/#/credential_list");
  await expectVisible(page.getByRole("heading", { name: "Credential" }));
  const before = aborted.length;
  await pause(2500);
  assert.equal(aborted.length, before);
});

test("a page that is left takes no more input while the script of the next one is on its way", async () => {
  const page = await browser.administrator();
  await page.goto("/#/env_list");
  const create = page.getByRole("button", { name: "New variable" });
  await create.focus();
  const { x, y } = await create.boundingBox();
  let arrive;
  const arrival = new Promise((resolve) => (arrive = resolve));
  await page.route(/Snippets-.*\.js$/, async (route) => {
    await arrival;
    await route.continue();
  });
  const asked = page.waitForRequest(/Snippets-.*\.js$/);
  await page.evaluate(() => (location.hash = "#/snippet_list"));
  await asked;
  await page.mouse.click(x + 5, y + 5);
  await page.keyboard.press("Enter");
  assert.equal(await page.getByRole("dialog").count(), 0);

  // Meanwhile one may choose another page.
  await page.getByRole("link", { name: "Credential", exact: true }).click();
  await expectVisible(page.getByRole("button", { name: "New credential" }));
  await page.getByRole("button", { name: "New credential" }).click();
  await expectVisible(page.getByRole("dialog"));
  arrive();
});

test("whoever has a workflow open during an upgrade is offered the new version, and keeps unsaved changes", async () => {
  const page = await browser.administrator();
  const workflows = workflowsOf(await administrator(server));
  const answer = step("Answer", [1, 0], [], "workflow-output", { workflow_output: "Hello" });
  await workflows.open(page, [start("Answer"), answer]);
  await page.getByRole("textbox", { name: "Name", exact: true }).fill("Not saved");

  // The missing script is reported there.
  page.removeAllListeners("console");
  const questions = [];
  page.on("dialog", (question) => questions.push(question.message()) && question.accept());
  await page.route("**/CodeField-*.js", (route) => route.fulfill({ status: 404 }));
  await page.route(`${server.url}/`, async (route) => {
    const response = await route.fetch();
    return route.fulfill({ response, body: (await response.text()).replaceAll("js/main-", "js/main-new-") });
  });
  await card(page, "Answer").click();
  await expectVisible(page.getByText("This part of the page couldn’t be loaded."));
  const offer = page.getByRole("alert").filter({ hasText: "The server has a new version." });
  await expectVisible(offer);

  await page.unrouteAll({ behavior: "wait" });
  await offer.getByRole("button", { name: "Reload" }).click();
  await expectVisible(page.getByText("Here are your changes from last time."));
  assert.equal(await page.getByRole("textbox", { name: "Name", exact: true }).inputValue(), "Not saved");
  await card(page, "Answer").click();
  await expectVisible(field(page, "Answer").getByText("Hello"));
  assert.deepEqual(questions, []);
});

test("templates that can't be taken while their service is away can be taken once it is back", async () => {
  const page = await browser.administrator();
  await page.goto("/#/workflow_list/templates");
  const use = page.getByRole("button", { name: "Use: Greeting" });
  await expectVisible(use);
  isServiceAway = true;
  await page.getByRole("searchbox").fill("greet");
  await expectVisible(page.getByText("The template service can’t be reached right now."));
  assert.ok(await use.isDisabled());
  isServiceAway = false;
  await page.getByRole("button", { name: "Try again" }).click();
  await expectGone(page.getByText("The template service can’t be reached right now."));
  await use.click();
  await expectVisible(page.getByText("Greeting has been added."));
});
