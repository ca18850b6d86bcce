// A browser for the tests of the editor, and the things that a person does in it again and again.
import assert from "node:assert/strict";
import { accessSync } from "node:fs";
import { createRequire } from "node:module";
import { delimiter, join } from "node:path";
import { after, before } from "node:test";
import { administrator } from "../api/people.mjs";
import { startServer } from "../support/server.mjs";

const { chromium } = createRequire(new URL("../../web/package.json", import.meta.url))("playwright-core");

function findChromium() {
  for (const folder of process.env.PATH.split(delimiter)) {
    const file = join(folder, "chromium");
    try {
      accessSync(file);
      return file;
    } catch {
      // Perhaps in the next folder.
    }
  }
  throw new Error("chromium is not on the PATH");
}

export async function openBrowser(server) {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const faults = [];
  return {
    // One person with cookies and settings of their own. Options are those of a browser context.
    async person(options = {}) {
      const context = await browser.newContext({ locale: "en-US", baseURL: server.url, ...options });
      context.setDefaultTimeout(30_000);
      const page = await context.newPage();
      page.on("pageerror", (error) => faults.push(error));
      page.on("console", (message) => {
        // A lost connection is part of some tests. An icon may come when its page has been left, which Chromium refuses.
        if (message.type() === "error" && !/^Failed to load resource|^Access to .*\/favicon\./.test(message.text()))
          faults.push(message.text());
      });
      return page;
    },
    // The same, signed in as the administrator already: the server limits the sign-ins from one address.
    async administrator(options) {
      const page = await this.person(options);
      const [name, value] = (await administrator(server)).cookie.split("=");
      await page.context().addCookies([{ name, value, url: server.url }]);
      return page;
    },
    async close() {
      await browser.close();
      assert.deepEqual(faults, [], "scripts of the editor failed");
    },
  };
}

// A server and a browser for all tests of a file. `prepare` gets both before the first one. `options` are those of
// startServer.
export function withEditor(prepare, options) {
  let server;
  let browser;
  before(async () => {
    server = await startServer(options);
    browser = await openBrowser(server);
    await prepare({ server, browser });
  });
  after(async () => {
    try {
      await browser?.close();
    } finally {
      await server?.stop();
    }
  });
}

export async function signIn(page, name, password, address = "/") {
  await page.goto(address);
  await page.getByLabel("User name").fill(name);
  await page.getByLabel("Password", { exact: true }).fill(password);
  await page.getByRole("button", { name: "Sign in" }).click();
}

// Clicks an entry of a list or menu that is just opening. Playwright scrolls the page in order to reach an entry that still
// moves. The list follows the page a frame later, which on a busy machine may be between press and release of the button:
// then nothing is chosen.
export async function pick(entry) {
  await expectVisible(entry);
  await expectGone(entry.page().locator('.el-popper[class*="-enter-active"]'));
  await entry.click();
}

// Opens a field with a list by keyboard and takes one of its entries.
export async function choose(page, field, option) {
  await field.focus();
  await page.keyboard.press("Enter");
  await pick(page.getByRole("option", { name: option }));
}

// Picks an entry of the menu that a row of a list hides behind its three dots.
export async function rowAction(page, row, action) {
  await page.getByRole("button", { name: `Actions for ${row}`, exact: true }).click();
  await pick(page.getByRole("menuitem", { name: action, exact: true }));
}

export async function createAccount(page, name, password, role) {
  await page.goto("/#/setting");
  await page.getByRole("button", { name: "New account" }).click();
  const dialog = page.getByRole("dialog", { name: "New account" });
  await dialog.getByLabel("User name").fill(name);
  if (role) {
    await choose(page, dialog.getByLabel("Role"), role);
  }
  await dialog.getByLabel("New password").fill(password);
  await dialog.getByRole("button", { name: "Create" }).click();
  await dialog.waitFor({ state: "hidden" });
}

// Types by an input method, which composes a word before it goes into the field.
export async function inputMethod(page) {
  const keyboard = await page.context().newCDPSession(page);
  return {
    async compose(...steps) {
      for (const text of steps) {
        await keyboard.send("Input.dispatchKeyEvent", {
          type: "rawKeyDown",
          key: "Process",
          windowsVirtualKeyCode: 229,
        });
        await keyboard.send("Input.imeSetComposition", {
          text,
          selectionStart: text.length,
          selectionEnd: text.length,
        });
      }
    },
    finish: (text) => keyboard.send("Input.insertText", { text }),
  };
}

export async function expectVisible(locator) {
  await locator.first().waitFor({ state: "visible" });
}

export async function expectGone(locator) {
  await locator.first().waitFor({ state: "hidden" });
}
