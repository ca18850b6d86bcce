import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator, colleague, person } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { createAccount, expectGone, expectVisible, rowAction, signIn, withEditor } from "./browser.mjs";

const password = "Friendly#1";

let server;
let browser;
let admin;

withEditor(async (editor) => {
  ({ server, browser } = editor);
  admin = await browser.administrator();
});

const navigation = (page) => page.getByRole("navigation", { name: "Navigation" });

test("a viewer sees the pages of that role, and new ones when the role is changed", async () => {
  await createAccount(admin, "vera", password, "viewer");
  await expectVisible(admin.getByRole("row", { name: /vera/ }));
  await expectVisible(navigation(admin).getByRole("link", { name: "Account" }));

  const vera = await browser.person();
  await signIn(vera, "vera", password);
  await expectVisible(vera.getByRole("heading", { name: "Hello, vera" }));
  await expectVisible(navigation(vera).getByRole("link", { name: "Workflow List" }));
  assert.equal(
    await navigation(vera)
      .getByRole("link", { name: /Account|Roles|Projects/ })
      .count(),
    0,
  );

  await admin.goto("/#/setting?tab=Role");
  await rowAction(admin, "viewer", "Edit");
  const dialog = admin.getByRole("dialog");
  await dialog.getByRole("checkbox", { name: "Projects" }).press("Space");
  await dialog.getByRole("button", { name: "Save" }).click();
  await expectGone(dialog);

  await vera.reload();
  await expectVisible(navigation(vera).getByRole("link", { name: "Projects" }));
  assert.equal(
    await navigation(vera)
      .getByRole("link", { name: /Account|Roles/ })
      .count(),
    0,
  );
});

test("a person without the right finds no way to change accounts", async () => {
  await createAccount(admin, "paul", password);
  const paul = await browser.person();
  await signIn(paul, "paul", password, "/#/setting");
  await expectVisible(paul.getByRole("row", { name: /paul/ }));
  assert.equal(await paul.getByRole("row", { name: /quenrift/ }).count(), 0);
  assert.equal(await paul.getByRole("button", { name: /New account|Actions for/ }).count(), 0);
});

test("what was refused before the sign-in ends no session, and a project joined elsewhere is found", async () => {
  const api = await administrator(server);
  await colleague(server, api, "rosa");
  const apps = [{ instId: "a", name: "Begin", template: "start-trigger", positions: [0, 0] }];
  const { id } = await api.post("/v1/workflow/create", { name: "For all", desc: "", engine: "standard", apps });
  const rosa = await browser.person();
  let release;
  const isIn = new Promise((resolve) => (release = resolve));
  const delay = async (route) => {
    const response = await route.fetch();
    await isIn;
    await route.fulfill({ response });
  };
  await rosa.route("**/v1/project/list", delay, { times: 1 });
  await signIn(rosa, "rosa", password);
  await expectVisible(rosa.getByRole("heading", { name: "Hello, rosa" }));
  const refusal = rosa.waitForResponse("**/v1/project/list");
  release();
  await refusal;

  const { list } = await api.post("/v1/project/list");
  const { url } = await api.post("/v1/project/createInviteUrl", { uuid: list[0].uuid });
  await rosa.evaluate((path) => fetch(path, { headers: { Project: "0" } }), new URL(url).pathname);
  await rosa.goto(`/#/workflow/${id}`);
  await expectVisible(rosa.getByText("You can look, not change"));
});

test("an account that exists is not made twice, and the form keeps what was typed", async () => {
  await createAccount(admin, "tina", password);
  await admin.getByRole("button", { name: "New account" }).click();
  const dialog = admin.getByRole("dialog");
  await dialog.getByLabel("User name").fill("tina");
  await dialog.getByLabel("New password").fill("weak");
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog.getByRole("alert").filter({ hasText: "rules" }));
  await dialog.getByRole("button", { name: "Suggest" }).click();
  await dialog.getByRole("button", { name: "Create" }).click();
  await expectVisible(dialog.getByRole("alert").filter({ hasText: "Username already exists" }));
  assert.equal(await dialog.getByLabel("User name").inputValue(), "tina");

  await admin.keyboard.press("Escape");
  await expectGone(dialog);
});

test("a disabled colleague cannot sign in until enabled again", async () => {
  await createAccount(admin, "dora", password);
  await rowAction(admin, "dora", "Disable");
  await admin.getByRole("dialog").getByRole("button", { name: "Disable" }).click();
  await expectVisible(admin.getByRole("row", { name: /dora.*Disabled/ }));

  const dora = await browser.person();
  await signIn(dora, "dora", password);
  await expectVisible(dora.getByRole("alert"));

  await admin.reload();
  await rowAction(admin, "dora", "Enable");
  await expectGone(admin.getByRole("row", { name: /dora.*Disabled/ }));
  await dora.getByRole("button", { name: "Sign in" }).click();
  await expectVisible(dora.getByRole("heading", { name: "Hello, dora" }));
});

test("a long list is searched and paged", async () => {
  const names = Array.from({ length: 21 }, (_, index) => `guest${String(index).padStart(2, "0")}`);
  await admin.evaluate(
    async ([names, password]) => {
      for (const username of names) {
        await fetch("v1/user/create_account", {
          method: "POST",
          headers: { Project: "0" },
          body: JSON.stringify({
            username,
            role: "",
            projectUuids: [],
            newPassword: password,
            passwordAgain: password,
          }),
        });
      }
    },
    [names, password],
  );
  await admin.goto("/#/setting");
  await admin.getByRole("searchbox", { name: "Search accounts" }).fill("guest");
  await expectVisible(admin.getByText("1–20 of 21"));
  await admin.getByRole("button", { name: "Next page" }).click();
  await expectVisible(admin.getByText("21–21 of 21"));

  // With its last entry the last page goes too.
  const [last] = await admin.getByRole("row", { name: /guest/ }).allInnerTexts();
  await rowAction(admin, /guest\d+/.exec(last)[0], "Delete");
  await admin.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expectVisible(admin.getByRole("row", { name: /guest/ }).nth(19));

  await admin.getByRole("searchbox", { name: "Search accounts" }).fill("nobody of this name");
  await admin.getByRole("button", { name: "Clear search" }).click();
  await expectVisible(admin.getByRole("row", { name: /quenrift/ }));
});

test("whoever deletes an account is told what goes with it, and who loses or gets something", async () => {
  const api = await administrator(server);
  const [ann, ben] = [await colleague(server, api, "ann"), await colleague(server, api, "ben")];
  const join = (newcomer, { url }) => newcomer.get(new URL(url).pathname);
  const { uuid } = await ann.post("/v1/project/create", { name: "Support" });
  await join(ben, await ann.post("/v1/project/createInviteUrl", { uuid }));
  const apps = [{ instId: "a", name: "Begin", template: "start-trigger", positions: [0, 0] }];
  const workflow = { name: "Tea", desc: "", engine: "standard", apps };
  for (const headers of [{ Project: "0" }, { Project: uuid }]) await ann.post("/v1/workflow/create", workflow, headers);
  const account = { username: "cleo", newPassword: password, passwordAgain: password, projectUuids: [ben.project] };
  await api.post("/v1/user/create_account", account);
  const cleo = person(server, { Project: ben.project });
  await cleo.signIn("cleo");
  await cleo.post("/v1/workflow/create", workflow);
  const asking = [{ ...apps[0], connections: ["b"] }, node("b", "approval", { members: ["dan"] })];
  await colleague(server, api, "dan");
  for (const owner of [ben, api]) await owner.post("/v1/workflow/create", { ...workflow, name: "Ask", apps: asking });

  const dialog = admin.getByRole("dialog");
  for (const [name, words, action = "Delete"] of [
    ["ann", [/Workflows: 2$/, /^Other members lose these projects, too: Support \(ben\)\./]],
    ["cleo", [/^Workflows in projects of other people pass to ben\.$/]],
    ["dan", [/fail at once/, /: Ask, 1 in projects to which you don’t belong$/]],
    ["dan", [/waits until the account is enabled again/, /: Ask, 1 in projects/], "Disable"],
  ]) {
    await admin.goto(`/#/setting?search=${name}`);
    await rowAction(admin, name, action);
    await expectVisible(dialog);
    const lines = await dialog.getByRole("listitem").allInnerTexts();
    assert.equal(lines.length, words.length);
    words.forEach((expected, at) => assert.match(lines[at], expected));
    await dialog.getByRole("button", { name: "Cancel" }).click();
    await expectGone(dialog);
  }
});

test("whoever decides several questions at once reads which come from somebody whose account is disabled", async () => {
  const api = await administrator(server);
  const [olga, max] = [await colleague(server, api, "olga"), await colleague(server, api, "max")];
  const { url } = await olga.post("/v1/project/createInviteUrl", { uuid: olga.project });
  await max.get(new URL(url).pathname);
  for (const title of ["Bonus", "Advance"]) {
    const apps = [
      node("start", "start-trigger", {}, "ask"),
      node("ask", "approval", { title, members: ["max"], attr: "Any" }),
    ];
    const workflow = { name: title, desc: "", engine: "standard", enabled: true, apps };
    const { id } = await olga.post("/v1/workflow/create", workflow);
    await olga.post("/v1/workflow/run", { id });
  }
  const [{ id }] = (await api.post("/v1/user/list", { keyword: "olga" })).list;
  await api.post("/v1/user/enabled", { id, enabled: false });

  const page = await browser.person();
  await signIn(page, "max", password, "/#/approval_list");
  for (const title of ["Bonus", "Advance"]) await page.getByLabel(`Select “${title}”`).first().check({ force: true });
  await page.getByRole("button", { name: "Decide the selected ones (2)" }).click();
  const dialog = page.getByRole("dialog", { name: "2 questions" });
  await expectVisible(dialog.getByText(/a project of olga, whose account is disabled/).first());
});
