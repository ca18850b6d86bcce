// A workflow asks colleagues, and they answer on a page of their own.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator, colleague, password } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { makeCertificate, startMailServer } from "../support/mail_server.mjs";
import { choose, expectGone, expectVisible, signIn, withEditor } from "./browser.mjs";
import { start, step, workflowsOf } from "./drawing.mjs";

let page;
let phone;
let admin;

withEditor(async ({ server, browser }) => {
  admin = await administrator(server);
  await colleague(server, admin, "bob");
  page = await browser.administrator();
  phone = await browser.person({ viewport: { width: 390, height: 800 }, colorScheme: "dark" });
  await signIn(phone, "bob", password);
  await expectVisible(phone.getByRole("heading", { level: 1 }));
});

const content = "Ida asks for <b>one</b> laptop.\nIt costs 1,200 EUR.";

test("a run says whom it waits for, and goes on with the answer", async () => {
  await page.goto("/#/workflow_list");
  await page.getByRole("button", { name: "New workflow" }).click();
  const byHand = page.getByRole("button", { name: /Start by hand/ });
  await byHand.last().click();
  await page.getByTitle("Add the next node").click();
  await page.getByRole("searchbox", { name: "Search" }).fill("approval");
  await page.keyboard.press("Enter");
  const card = page.locator(".node-card", { hasText: "Ask for approval" });
  for (const way of ["If approved", "If rejected", "If nobody answers in time"])
    await expectVisible(card.getByText(way, { exact: true }));

  await page.getByRole("textbox", { name: "Question", exact: true }).fill("New laptop");
  await page.getByRole("textbox", { name: "Details", exact: true }).fill(content);
  await choose(page, page.getByRole("combobox", { name: "Who decides" }), /bob/);
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Test", exact: true }).click();
  await expectVisible(card.getByText("Waits for bob"));
  await expectVisible(page.getByText("“Ask for approval” waits for an answer from bob"));

  // The notice itself takes the answer, and stays unread until then.
  await phone.reload();
  await expectVisible(phone.getByRole("link", { name: "Questions to decide: 1" }));
  await phone.getByRole("button", { name: "Notices, 1 unread" }).click();
  const notice = phone.getByRole("button", { name: /Please decide: New laptop/ });
  await notice.click();
  const dialog = phone.getByRole("dialog", { name: "New laptop" });
  await dialog.getByRole("button", { name: "Cancel" }).click();
  await expectGone(dialog);
  await expectVisible(notice.getByText("New", { exact: true }));
  await notice.click();
  await expectVisible(dialog.getByText("quenrift asks you"));
  await expectVisible(dialog.getByText(content));
  await dialog.getByLabel("Comment").fill("Not this year");
  // The answer to a vote gets lost, and the vote counts all the same.
  const lose = async (route) => {
    await route.fetch();
    await route.abort("connectionaborted");
  };
  await phone.route("**/v1/approval/submit", lose, { times: 1 });
  await dialog.getByRole("button", { name: "Reject" }).click();
  await expectVisible(dialog.getByText("The server can’t be reached"));
  await dialog.getByRole("button", { name: "Reject" }).click();
  await expectVisible(phone.getByText("Your answer was sent."));
  await expectGone(dialog);
  // The page behind the notices knows it, too.
  await expectGone(phone.getByText(/Questions to decide/));
  await phone.goto("/#/approval_list");
  await expectVisible(phone.getByText(/Nothing waits for your decision/));

  await page.getByRole("button", { name: /^Ask for approval .*Done/ }).click();
  await expectVisible(page.getByText("It took the branch “If rejected”."));
  await expectVisible(page.getByText("Not this year"));
});

test("a run that asks by mail says whose answer it waits for", async (t) => {
  const certificate = makeCertificate();
  t.after(() => certificate.remove());
  const post = await startMailServer(certificate);
  t.after(() => post.close());
  const account = { host: "127.0.0.1", port: post.port, password: "right", from: "office@example.com" };
  const cred = await admin.post("/v1/credential/create", { name: "Office", template: "smtp", parameters: account });
  const parameters = { cred, title: "Chairs", type: "and", members: ["ada@example.com", "eli@example.com"] };
  await workflowsOf(admin).open(page, [start("Ask"), step("Ask", [1, 0], [], "email-approval", parameters)]);
  await page.getByRole("button", { name: "Test", exact: true }).click();
  await expectVisible(page.getByText("“Ask” waits for an answer from ada@example.com, eli@example.com"));
  const [approve] = post.mails[0].text.match(/https?:\S+/);
  await phone.goto(approve);
  await phone.getByRole("button", { name: "Approve" }).click();
  await expectVisible(phone.getByText("Your answer: Approve"));
  await expectVisible(page.getByText("“Ask” waits for an answer from eli@example.com"));
});

const ask = (title, more) =>
  admin.post("/v1/workflow/test", {
    name: title,
    desc: "",
    engine: "standard",
    apps: [start("Ask"), step("Ask", [1, 0], [], "approval", { title, members: ["bob"], attr: "Any", ...more })],
  });
const choice = (title) => phone.getByLabel(`Select “${title}”`).first();

test("several questions get one answer, also when somebody else was faster with one of them", async () => {
  for (const title of ["Chairs", "Lamps"]) {
    await ask(title, { members: ["bob", "quenrift"], yes: "Buy", no: "Leave it" });
    const open = { status: "todo", keyword: title };
    await until(async () => (await admin.post("/v1/approval/list", open)).list?.length > 0, `${title} is asked`);
  }
  await phone.goto("/#/approval_list");
  for (const title of ["Chairs", "Lamps"]) await choice(title).check({ force: true });
  await phone.getByRole("button", { name: "Decide the selected ones (2)" }).click();
  const { list } = await admin.post("/v1/approval/list", { status: "todo", keyword: "Lamps" });
  await admin.post("/v1/approval/submit", { ids: [list[0].id], status: -1 });
  await phone.getByRole("dialog", { name: "2 questions" }).getByRole("button", { name: "Buy" }).click();
  await expectVisible(phone.getByText(/Your answer came too late/));
  await choose(phone, phone.getByRole("combobox", { name: "State" }), "Answered");
  await expectVisible(phone.getByRole("row", { name: /Chairs/ }).getByText("Approved"));
  assert.equal(await phone.getByRole("row", { name: /Lamps/ }).count(), 0);

  // Whoever was too late reads who has decided, and how.
  await phone.getByRole("button", { name: /^Notices/ }).click();
  await phone.getByRole("button", { name: /Please decide: Lamps/ }).click();
  const record = phone.getByRole("dialog", { name: "Lamps" });
  await expectVisible(record.getByText("Rejected"));
  await expectVisible(record.getByText("quenrift: Leave it"));
});

test("the bell and the list tell the same, and a comment outlives a reload and a late answer", async () => {
  await phone.clock.install();
  await phone.goto("/#/approval_list");
  await phone.reload();
  await expectVisible(phone.getByText(/Nothing waits for your decision/));
  const bell = (name) => phone.getByRole("button", { name, exact: true }).waitFor({ timeout: 10_000 });
  await bell("Notices");
  await ask("Fence", { members: ["bob", "quenrift"] });
  const asked = async () => (await admin.post("/v1/approval/list", { status: "todo", keyword: "Fence" })).list;
  await until(async () => (await asked())?.length, "nobody is asked");
  await phone.clock.fastForward(31_000);
  await bell("Notices, 1 unread");
  const open = phone.getByRole("button", { name: /^Fence/ });
  await expectVisible(open.getByText(/^quenrift asks you/));
  const dialog = phone.getByRole("dialog", { name: "Fence" });
  await open.click();
  await dialog.getByLabel("Comment").fill("Too high");
  await phone.clock.fastForward(1000);
  phone.once("dialog", (leave) => leave.accept());
  await phone.reload();
  await open.click();
  await expectVisible(dialog.getByText("Here are your changes from last time."));

  const [{ id }] = await asked();
  await admin.post("/v1/approval/submit", { ids: [id], status: -1 });
  await dialog.getByRole("button", { name: "Approve" }).click();
  await expectVisible(dialog.getByText(/Your answer came too late/));
  await expectVisible(dialog.getByText("Rejected", { exact: true }));
  assert.equal(await dialog.getByLabel("What you had written").inputValue(), "Too high");
  await bell("Notices");
  await dialog.getByRole("button", { name: "Close", exact: true }).last().click();
  await phone.getByRole("button", { name: "Leave", exact: true }).click();
  await expectVisible(phone.getByText(/Nothing waits for your decision/));
});

test("only questions with the same answers are decided together, and a run tells who can't answer", async () => {
  const no = "Replace it, and tell the customer when the new one comes";
  const { uid } = await ask("Vase", { yes: "Refund", no });
  await ask("Holiday");
  await until(async () => (await admin.post("/v1/execution/get", { uid })).apps[1].runtime?.output, "nobody is asked");
  await phone.goto("/#/");
  await phone.reload();
  await phone.getByRole("link", { name: /Questions to decide/ }).click();
  await choice("Vase").check({ force: true });
  await expectVisible(phone.getByText("This question has other answers."));
  assert.ok(await choice("Holiday").isDisabled());
  // All of an answer's words can be read.
  await phone.getByRole("button", { name: /^Vase/ }).click();
  const words = phone.getByRole("dialog").getByRole("button", { name: no }).locator("span");
  assert.ok(await words.evaluate((box) => box.scrollWidth <= box.clientWidth));

  const { list } = await admin.post("/v1/user/list", { keyword: "bob" });
  await admin.post("/v1/user/enabled", { id: list[0].id, enabled: false });
  await page.goto(`/#/execution/${uid}`);
  await expectVisible(page.getByText("Can’t answer, because disabled or no longer in this project: bob"));
  await page.goto("/#/");
  await page.getByRole("button", { name: /^Notices/ }).click();
  await page
    .getByRole("button", { name: /bob can’t answer/ })
    .first()
    .click();
  await expectVisible(page.getByText(/waits for somebody whose account is disabled/));
});
