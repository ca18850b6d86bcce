// What reaches people: notices behind the bell, and alerts in their chats.
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { query } from "../api/people.mjs";
import { startChatPlatforms } from "../support/chat_platforms.mjs";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";

const peer = await startChatPlatforms();
after(() => peer.stop());

let server;
let page;
const prepare = async (editor) => {
  server = editor.server;
  page = await editor.browser.administrator();
};
withEditor(prepare, { settings: peer.settings, env: peer.env });

function notify(title, content) {
  const now = new Date().toISOString().slice(0, 23).replace("T", " ");
  const values = ["quenrift", "p", title, title, "User Task", "20260302", content, 1, -1, now, now];
  query(
    server,
    `insert into message (user, project, title, md5, msg_type, date, content, count, status, create_at, update_at)
     values (${values.map((value) => `'${value}'`).join(",")})`,
  );
}

const button = (name) => page.getByRole("button", { name, exact: true });

test("the bell counts notices, and their addresses lead where they should", async () => {
  // The server names itself as its settings say, not as the browser reaches it.
  notify("A form for you", "https://flow.example/#/run_overview?tab=1");
  notify(
    "Please approval",
    "Site：https://flow.example/#/execution_list  <img src=x onerror=alert(1)> see https://example.com/a?b=1.",
  );
  await page.goto("/");
  await button("Notices, 2 unread").click();
  const panel = page.getByRole("dialog", { name: "Notices" });
  await panel.getByRole("button", { name: /A form for you/ }).click();
  await expectVisible(page.getByRole("heading", { name: "Run Overview" }));
  await expectGone(panel);

  await button("Notices, 1 unread").click();
  await panel.getByRole("button", { name: /Please approval/ }).click();
  await expectVisible(panel.getByText("<img src=x onerror=alert(1)> see"));
  const outside = panel.getByRole("link", { name: "https://example.com/a?b=1" });
  assert.equal(await outside.getAttribute("href"), "https://example.com/a?b=1");
  await panel.getByRole("link", { name: "Execution" }).click();
  await expectVisible(page.getByRole("heading", { name: "Execution" }));
  await expectGone(panel);

  notify("One more", "Only words");
  await page.reload();
  await button("Notices, 1 unread").click();
  await panel.getByRole("button", { name: "Mark all as read" }).click();
  await expectVisible(
    page.locator("header").getByRole("button", { name: "Notices", exact: true, includeHidden: true }),
  );
  await panel.getByRole("button", { name: "Delete all" }).click();
  await page.getByRole("dialog", { name: "Delete all notices?" }).getByRole("button", { name: "Delete" }).click();
  await expectVisible(panel.getByText("Nothing here yet."));
  await page.keyboard.press("Escape");
  await expectGone(panel);
});

test("alerts are tried out before they are saved, and keep their secrets", async () => {
  await page.goto("/#/project_list");
  await page.getByRole("link", { name: "Alerts" }).click();
  const flip = (name) => page.getByRole("switch", { name }).press("Space");
  await flip("WeCom");
  await button("Send a test").click();
  await expectVisible(page.getByRole("alert").filter({ hasText: "“Address (webhook)” is missing." }));
  const address = page.getByLabel("Address (webhook)");
  await address.fill(`${peer.options.wecom_webhook}x`);
  await button("Send a test").click();
  await expectVisible(page.getByText("93000 invalid webhook url"));
  await address.fill(peer.options.wecom_webhook);
  await button("Send a test").click();
  await expectVisible(page.getByText("The test was delivered."));

  await flip("Telegram");
  await page.getByLabel("Bot token").fill(peer.options.telegram_bot_token);
  await page.getByLabel("Chat ID").fill(peer.options.telegram_chat_id);
  await button("Save").click();
  await expectVisible(page.getByText("Saved."));
  await page.reload();
  const token = page.getByLabel("Bot token");
  await expectVisible(token);
  assert.equal(await token.inputValue(), "471****oken");
  await button("Send a test").click();
  await expectVisible(page.getByText("The test was delivered.").nth(1));
  assert.equal(peer.messages.at(-1).platform, "telegram");
});
