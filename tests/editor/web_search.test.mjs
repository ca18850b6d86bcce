// A person says how the agents of a project search the web.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { choose, expectVisible, withEditor } from "./browser.mjs";

let owner;
let page;

withEditor(async ({ server, browser }) => {
  owner = await administrator(server);
  page = await browser.administrator();
});

const stored = () => owner.post("/v1/user/get_web_search_setting");
async function save() {
  // The page shows then what is stored.
  const shown = page.waitForResponse(/get_web_search_setting/);
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await shown;
  await expectVisible(page.locator("form[aria-busy=false]"));
}

test("each provider's options are changed, and those of the others stay", async () => {
  const usual = await stored();
  await page.goto("/#/project_list/search");
  await page.getByText("More settings").click();
  await page.getByText("Skip engines that can’t be reached").click();
  await page.getByLabel("Longest wait for one engine").fill("45");
  await save();

  await page.getByRole("radio", { name: /DeepSeek/ }).click({ force: true });
  await page.getByLabel("Number of results").fill("7");
  await page.getByText("Read the whole text").click();
  await page.getByLabel("Longest wait").fill("30");
  await save();

  await page.getByRole("radio", { name: /Yuanbao/ }).click({ force: true });
  await choose(page, page.getByLabel("What to find"), "Both");
  await choose(page, page.getByLabel("Subject"), "News");
  await page.getByLabel("Only on this website").fill("example.com");
  await page.getByLabel("Number of results").fill("20");
  await page.getByLabel("Longest wait").fill("40");
  await page.getByLabel("Published").fill("last week");
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await expectVisible(page.getByText("“Published” can’t be read"));
  await page.getByLabel("Published").fill("d7");
  await save();
  // What is wrong there and hidden keeps nobody from saving another provider.
  await page.getByLabel("Published").fill("last week");
  await page.getByRole("radio", { name: /DeepSeek/ }).click({ force: true });
  await save();

  const { browser, deepseek, yuanbao } = await stored();
  assert.deepEqual(browser, { ...usual.browser, auto_skip_intl: false, engine_timeout_sec: 45 });
  assert.deepEqual(deepseek, { count: 7, need_content: true, timeout_sec: 30 });
  assert.deepEqual(yuanbao, {
    mode: 2,
    freshness: "d7",
    cnt: 20,
    site: "example.com",
    industry: "news",
    timeout_sec: 40,
  });
});
