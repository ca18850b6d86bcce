// Goes wherever the navigation and the tabs lead, so a new page is looked at without a line here.
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { test } from "node:test";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";
import { fillProject } from "./busy_project.mjs";

let server;
let browser;

withEditor((given) => ({ server, browser } = given));

// What a page shows in place of a text that is missing: its key, or the name of a value that wasn't filled in.
const english = new URL("../../src/config/locales/en/", import.meta.url);
const catalogue = readdirSync(english)
  .map((file) => readFileSync(new URL(file, english), "utf8"))
  .join("\n");
const sections = [...catalogue.matchAll(/^\[(\w+)\]$/gm)].map(([, name]) => name);
const untranslated = new RegExp(`\\b(${sections.join("|")})\\.[a-z_]+\\b|\\b[a-z_]+_(menu|list)\\b|\\{[a-z]+\\}`);

async function inspect(page, where) {
  await expectGone(page.locator("[aria-busy=true]"));
  const seen = await page.evaluate(() => {
    const all = (selector) => [...document.querySelectorAll(selector)];
    const labels = ["aria-label", "placeholder", "title"].flatMap((name) =>
      all(`[${name}]`).map((element) => element.getAttribute(name)),
    );
    const boxes = [document.documentElement, ...all("main .card:not(:has(.chart)), .el-dialog__body")];
    return {
      words: [document.title, document.body.innerText, ...labels].join("\n"),
      overflowing: boxes.filter((box) => box.scrollWidth > box.clientWidth + 1).map((box) => box.className || "page"),
      problems: all(".problem, .el-message--error").map((alert) => alert.innerText),
    };
  });
  assert.equal(untranslated.exec(seen.words)?.[0], undefined, `a text is missing on ${where}`);
  assert.deepEqual(seen.overflowing, [], `too wide on ${where}`);
  assert.deepEqual(seen.problems, [], `a failure on ${where}`);
}

// Resolves to the addresses that it has seen.
async function walk({ locale, width, colorScheme }) {
  const options = { locale, colorScheme, viewport: { width, height: 800 }, reducedMotion: "reduce" };
  const page = await browser.administrator(options);
  const missing = [];
  page.on("response", (answer) => answer.status() >= 400 && missing.push(answer.url()));

  const addresses = new Set(["#/", "#/me", "#/nowhere", "#/custom_app_list/edit"]);
  for (const address of addresses) {
    // The page before stays until this one's script has come; its heading must not be taken for the new one.
    await page.evaluate(() => document.querySelector("main h1")?.setAttribute("data-seen", ""));
    await page.goto(`/${address}`);
    await expectVisible(page.locator("main h1:not([data-seen])"));
    await inspect(page, address);
    for (const link of await page.locator("nav a").evaluateAll((links) => links.map((one) => one.hash)))
      addresses.add(link);

    const menu = page.locator("tbody td:last-child button").first();
    if (await menu.count()) {
      await menu.click();
      await expectVisible(page.getByRole("menuitem"));
      await inspect(page, `the menu of ${address}`);
      await page.keyboard.press("Escape");
    }
    // New workflows, custom nodes and scheduled tasks have pages of their own.
    const button = page.locator("main > header button").last();
    if (!/workflow_list$|custom_app_list|agent_scheduled_tasks/.test(address) && (await button.count())) {
      await button.click();
      await expectVisible(page.locator(".el-dialog"));
      await inspect(page, `the dialog of ${address}`);
    }
  }

  // The pages that fill the window are reached from the first row of their lists.
  for (const list of ["#/workflow_list", "#/execution_list"]) {
    await page.goto(`/${list}`);
    await expectVisible(page.locator(`main nav [aria-current][href="${list}"]`));
    await expectGone(page.locator("[aria-busy=true]"));
    const link = page.locator("tbody a").first();
    if ((await link.count()) === 0) continue;
    await link.click();
    await expectVisible(page.getByText("Step 2"));
    await inspect(page, `the first of ${list}`);
  }

  await page.context().clearCookies();
  await page.goto("/");
  await expectVisible(page.locator("input[autocomplete=username]"));
  await inspect(page, "the way in");
  assert.deepEqual(missing, []);
  await page.close();
  return addresses;
}

test("every page of an empty server is in order", async () => {
  const addresses = await walk({ locale: "en-US", width: 1280, colorScheme: "light" });
  for (const far of ["#/run_overview", "#/setting?tab=Role", "#/api_list/mcp"]) assert.ok(addresses.has(far), far);
});

test("every page of a busy server is in order", { concurrency: 2 }, async (t) => {
  await fillProject(server);
  const visitors = [
    { locale: "de-DE", width: 390, colorScheme: "light" },
    { locale: "ru-RU", width: 390, colorScheme: "dark" },
    { locale: "pt-BR", width: 1020, colorScheme: "light" },
    { locale: "zh-CN", width: 1280, colorScheme: "dark" },
  ];
  await Promise.all(visitors.map((visitor) => t.test(Object.values(visitor).join(" "), () => walk(visitor))));
});

test("the first page is light, and brings neither canvas, code editor nor charts", async () => {
  const page = await browser.administrator();
  const requests = [];
  page.on("requestfinished", (request) => requests.push(request));
  await page.goto("/", { waitUntil: "networkidle" });
  await expectVisible(page.getByRole("heading", { name: "Newest workflows" }));

  const sizes = await Promise.all(requests.map((request) => request.sizes()));
  const bytes = sizes.reduce((sum, { responseBodySize }) => sum + responseBodySize, 0);
  assert.ok(bytes < 500_000, `${bytes} bytes`);
  for (const request of requests.filter((one) => one.resourceType() === "script"))
    assert.doesNotMatch(await (await request.response()).text(), /node-card|cm-editor|_echarts_/, request.url());
});

test("an address below the editor's own still opens it", async () => {
  const page = await browser.administrator();
  await page.goto("/workflows/123/edit#/env_list", { waitUntil: "commit" });
  await expectVisible(page.getByRole("heading", { name: "Env Variables" }));
});
