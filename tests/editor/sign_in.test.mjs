import assert from "node:assert/strict";
import { test } from "node:test";
import { choose, expectGone, expectVisible, pick, signIn, withEditor } from "./browser.mjs";

let server;
let browser;

withEditor((given) => ({ server, browser } = given));

test("while the page is on its way there is a sign of it", async () => {
  const page = await browser.person();
  const sign = page.getByRole("progressbar", { name: "Quenrift" });
  let arrive;
  const isThere = new Promise((resolve) => (arrive = resolve));
  await page.route(/\/(js|css)\/main-/, async (route) => {
    await isThere;
    await route.continue();
  });
  await page.goto("/", { waitUntil: "commit" });
  await expectVisible(sign);
  // What stands behind a style sheet isn't painted before that has come.
  await page.waitForFunction(() => performance.getEntriesByName("first-paint").length > 0);
  arrive();
  await expectVisible(page.getByRole("heading", { name: "Sign in" }));
  await expectGone(sign);
});

test("a wrong password is refused in words, the right one leads to the page that was asked for", async () => {
  const page = await browser.person();
  await signIn(page, "quenrift", "wrong", "/#/project_list");
  await expectVisible(page.getByRole("alert").filter({ hasText: "User name or password is wrong." }));

  await page.getByLabel("Password", { exact: true }).fill(server.password);
  await page.keyboard.press("Enter");
  await expectVisible(page.getByRole("heading", { name: "Projects", level: 1 }));
  await page.reload();
  await expectVisible(page.getByRole("heading", { name: "Projects", level: 1 }));
});

test("signing out asks about an unsaved page, and then the session is worth nothing", async () => {
  const page = await browser.person();
  await signIn(page, "quenrift", server.password, "/#/custom_app_list/edit");
  await page.getByLabel("Name", { exact: true }).first().fill("Unsaved");
  await page.getByRole("button", { name: "Account of quenrift" }).click();
  await pick(page.getByRole("menuitem", { name: "Sign out" }));
  await page
    .getByRole("dialog", { name: "Sign out without saving?" })
    .getByRole("button", { name: "Sign out" })
    .click();
  await expectVisible(page.getByRole("heading", { name: "Sign in" }));

  await page.goto("/#/setting");
  await expectVisible(page.getByRole("heading", { name: "Sign in" }));
});

test("a browser is greeted in its own language, and a chosen language stays", async () => {
  const page = await browser.person({ locale: "de-DE" });
  await page.goto("/");
  await expectVisible(page.getByRole("heading", { name: "Anmelden" }));

  await choose(page, page.getByRole("combobox", { name: "Sprache" }), "简体中文");
  await expectVisible(page.getByRole("heading", { name: "登录" }));
  await page.reload();
  await expectVisible(page.getByRole("heading", { name: "登录" }));
  assert.equal(await page.locator("html").getAttribute("lang"), "zh-Hans");
});

test("the first password is pointed out until the administrator has chosen another", async () => {
  const newPassword = "Better#2026";
  const page = await browser.person();
  await signIn(page, "quenrift", server.password);
  await page.getByRole("link", { name: "Choose your own" }).click();

  await page.getByLabel("Current password").fill("wrong");
  await page.getByLabel("New password", { exact: true }).fill(newPassword);
  await page.getByLabel("Repeat new password").fill(newPassword);
  await page.getByRole("button", { name: "Change password" }).click();
  await expectVisible(page.getByRole("alert").filter({ hasText: "Check your current password" }));

  await page.getByLabel("Current password").fill(server.password);
  await page.getByRole("button", { name: "Change password" }).click();
  await expectVisible(page.getByText("Your password has been changed."));
  await page.getByRole("link", { name: "Home" }).click();
  await expectGone(page.getByRole("link", { name: "Choose your own" }));

  const again = await browser.person();
  await signIn(again, "quenrift", newPassword);
  await expectVisible(again.getByRole("heading", { name: "Hello, quenrift" }));
  await expectGone(again.getByRole("link", { name: "Choose your own" }));
});
