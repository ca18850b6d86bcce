// People leave a conversation at any moment, work in two windows, and stop what they have begun: no word of theirs is lost.
import assert from "node:assert/strict";
import { after, before, beforeEach, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { addKey, messagesOf, say, startChats } from "../agents/chats.mjs";
import { colleague, password } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { expectGone, expectVisible, openBrowser, pick, rowAction, signIn } from "./browser.mjs";

let chats, browser, page;
before(async () => {
  chats = await startChats();
  browser = await openBrowser(chats.server);
  page = await browser.administrator();
});
after(async () => {
  try {
    await browser?.close();
  } finally {
    await chats?.stop();
  }
});
beforeEach(() => (chats.models.answer = ({ messages }) => ({ text: `${messages.at(-1).text}, certainly.` })));

const button = (name, window = page) => window.getByRole("button", { name, exact: true });
const field = (window = page) => window.getByLabel("Write a message");
const send = async (words, window = page) => {
  await field(window).fill(words);
  await window.keyboard.press("Enter");
};
const open = (session, window = page) => window.goto(session ? `/#/agent?session=${session}` : "/#/agent");
const written = () => field().inputValue();

const leave = async () => {
  await page.getByRole("link", { name: "Traces" }).click();
  await expectGone(field());
};

// Holds back what the page sends to `path`. The returned function lets it go on, or has it fail.
async function hold(path) {
  let release;
  const released = new Promise((resolve) => (release = resolve));
  await page.route(path, async (route) => ((await released) ? route.abort() : route.continue()), { times: 1 });
  return { fail: () => release(true), goOn: () => release(false) };
}

test("a message that couldn't be sent waits where it was written, also for somebody who has left", async () => {
  const { session } = await say(chats.owner, "Hello");
  for (const place of [session, ""]) {
    await open(place);
    const request = await hold("**/v1/agent/chat");
    await send("My long letter");
    await leave();
    request.fail();
    await until(() => page.evaluate(() => Object.values(localStorage).includes("My long letter")), "it is kept");
    await open(place);
    assert.equal(await written(), "My long letter");
    await page.reload();
    assert.equal(await written(), "My long letter");
    await field().fill("");
  }
});

test("a server that answers with nothing at all counts as one that can't be reached", async () => {
  const { session } = await say(chats.owner, "Hello");
  await open(session);
  await expectVisible(page.getByText("Hello, certainly."));
  await say(chats.owner, "From another window", { sessionId: session });
  const nothing = { contentType: "text/event-stream", body: "" };
  await page.route("**/v1/agent/chat", (route) => route.fulfill(nothing), { times: 1 });
  await send("Are you there?");
  await expectVisible(page.getByText("can’t be reached"));
  assert.equal(await written(), "Are you there?");
  await field().fill("");
});

test("a message outlives the sign-in of its writer, and nobody else gets to see it", async () => {
  const guest = await colleague(chats.server, chats.owner, "guest");
  await addKey(guest, chats.models);
  const enter = async (name, secret) => {
    await page.getByLabel("User name").fill(name);
    await page.getByLabel("Password", { exact: true }).fill(secret);
    await button("Sign in").click();
    await expectVisible(field());
  };
  // The field of the conversation before would lose what is written in it now.
  await open("");
  await page.reload();
  await expectVisible(field());
  await page.context().clearCookies();
  await send("For my eyes");
  await enter("guest", password);
  assert.equal(await written(), "");
  await page.context().clearCookies();
  await send("Of the guest");
  await enter("quenrift", chats.server.password);
  assert.equal(await written(), "For my eyes");
  await field().fill("");
});

test("whoever has left a new conversation isn't brought back, and finds it in the list", async () => {
  await open("");
  const request = await hold("**/v1/agent/chat");
  await send("Tea");
  await leave();
  const address = page.url();
  request.goOn();
  await until(async () => (await chats.owner.get("/v1/agent/sessions")).list[0].title !== "Hello", "it has begun");
  await pause(300);
  assert.equal(page.url(), address);
});

test("a changed message and the draft both wait while the person is elsewhere", async () => {
  const { session } = await say(chats.owner, "First", { images: [] });
  await open(session);
  await field().fill("My draft");
  await button("Edit").click();
  await field().fill("First, but better");
  await page.getByRole("link", { name: "New conversation" }).click();
  await expectVisible(page.getByText("What should"));
  assert.equal(await written(), "");
  await page.goBack();
  await expectVisible(page.getByText("First, certainly."));
  assert.equal(await written(), "First, but better");
  await page.reload();
  await expectVisible(page.getByText("First, certainly."));
  assert.equal(await written(), "First, but better");
  await page.keyboard.press("Control+Home");
  await field().press("Enter");
  await expectVisible(page.getByText("First, but better, certainly."));
  await expectGone(page.getByText("First, certainly."));
  assert.equal(await written(), "My draft");
  await field().fill("");
});

test("each window keeps what is written in it, and a new one finds what a closed one has left", async () => {
  const { session } = await say(chats.owner, "Hello");
  const newWindow = async () => {
    const window = await page.context().newPage();
    await open(session, window);
    await expectVisible(window.getByText("Hello, certainly."));
    return window;
  };
  const writtenIn = (window) => field(window).inputValue();
  await open(session);
  await field().fill("A long letter");
  const second = await newWindow();
  await field(second).fill("A quick question");
  await page.reload();
  assert.equal(await written(), "A long letter");
  await second.reload();
  assert.equal(await writtenIn(second), "A quick question");
  const idle = await newWindow();
  assert.equal(await writtenIn(idle), "");
  await idle.close();

  await second.close();
  const third = await newWindow();
  assert.equal(await writtenIn(third), "A quick question");
  await field(third).press("Enter");
  await expectVisible(third.getByText("A quick question, certainly."));
  await third.close();
  await page.reload();
  assert.equal(await written(), "A long letter");
  await field().fill("");
  const fourth = await newWindow();
  assert.equal(await writtenIn(fourth), "");
  await fourth.close();
});

async function signOut(name, window) {
  await window.goto("/#/env_list");
  await button(`Account of ${name}`, window).click();
  await pick(window.getByRole("menuitem", { name: "Sign out" }));
}

test("nothing is sent in the name of somebody who has signed in in another window", async () => {
  await colleague(chats.server, chats.owner, "ida");
  const first = await browser.person();
  await signIn(first, "quenrift", chats.server.password, "/#/agent");
  await field(first).fill("My secret plan");
  await chats.owner.post("/v1/env_variable/create", { key: "TEA", type: "string", value: "green" });
  const asking = await first.context().newPage();
  await asking.goto("/#/env_list");
  await rowAction(asking, "TEA", "Delete");
  await expectVisible(asking.getByRole("dialog"));
  await first.context().clearCookies();
  const second = await first.context().newPage();
  await signIn(second, "ida", password);
  await expectVisible(first.getByText("ida has signed in, in another window."));
  await expectVisible(asking.getByLabel("User name"));
  await expectGone(asking.getByRole("dialog"));

  await signOut("ida", second);
  await signIn(second, "quenrift", chats.server.password);
  await expectVisible(field(first));
  assert.equal(await field(first).inputValue(), "My secret plan");
  await first.context().close();
});

test("signing out asks about what isn't saved or sent in any window, and leaves nothing of it", async () => {
  const namesake = await colleague(chats.server, chats.owner, "quenrift.ida");
  await addKey(namesake, chats.models);
  const first = await browser.person();
  await signIn(first, namesake.name, password, "/#/agent");
  await field(first).fill("Of the namesake");
  await first.context().clearCookies();
  await first.reload();
  await signIn(first, "quenrift", chats.server.password, "/#/agent");
  await field(first).fill("My secret plan");
  const drawing = await first.context().newPage();
  await drawing.goto("/#/workflow/new");
  await drawing.getByLabel("Name", { exact: true }).fill("My secret token");
  const second = await first.context().newPage();
  const kept = (window) => window.evaluate(() => [localStorage, sessionStorage].map((place) => Object.entries(place)));
  await until(async () => /secret token/.test(await kept(drawing)), "the workflow is kept");

  await signOut("quenrift", second);
  await button("Cancel", second).click();
  await expectGone(second.getByRole("dialog"));
  assert.match(String(await kept(second)), /secret plan/);
  await signOut("quenrift", second);
  await second.getByRole("dialog").getByRole("button", { name: "Sign out" }).click();
  for (const window of [first, drawing, second]) {
    await expectVisible(window.getByLabel("User name"));
    const [stored, ofWindow] = await kept(window);
    const rest = stored.filter(([, value]) => value).map(([name, value]) => [name.replace(/\d{9,}$/, ""), value]);
    assert.deepEqual(rest.sort(), [
      [`quenrift.message.quenrift.ida.${namesake.project}.`, "Of the namesake"],
      ["quenrift.project.quenrift.ida", namesake.project],
    ]);
    assert.deepEqual(
      ofWindow.filter(([name]) => !name.includes(".quenrift.ida.")),
      [],
    );
  }

  await signIn(second, "quenrift", chats.server.password);
  await expectVisible(field(first));
  assert.equal(await field(first).inputValue(), "");
  await first.context().close();
});

test("a stop that fails can be tried again, and one that comes early is kept", async () => {
  chats.models.answer = () => ({ text: Array(900).fill("word").join(" "), gap: 20 });
  await open("");
  const request = await hold("**/v1/agent/chat");
  await send("Talk");
  await button("Stop").click();
  request.goOn();
  await expectVisible(page.getByText("You stopped the agent."));
  await expectGone(page.getByText("can’t be reached"));

  await send("Talk on");
  await expectVisible(page.getByText("word").last());
  await page.route("**/stop", (route) => route.abort());
  await button("Stop").click();
  await expectVisible(page.getByText("can’t be reached"));
  await page.unroute("**/stop");
  await button("Stop").click();
  await expectGone(button("Stop"));
});

test("a command stays in the conversation when more is said", async () => {
  const { session } = await say(chats.owner, "Hello");
  await open(session);
  await expectVisible(page.getByText("Hello, certainly."));
  await send("/compact");
  const command = page.locator(".said").getByText("/compact");
  await expectVisible(page.locator("summary").filter({ hasText: "summar" }));
  await expectVisible(button("Send"));
  await send("And now?");
  await expectVisible(page.getByText("And now?, certainly."));
  await expectVisible(command);
});

test("also after a command, nothing is taken away that was said in another window meanwhile", async () => {
  const { session } = await say(chats.owner, "Hello");
  await open(session);
  await expectVisible(page.getByText("Hello, certainly."));
  await send("/compact");
  await expectVisible(page.locator("summary").filter({ hasText: "summar" }));
  await expectVisible(button("Send"));
  await button("Edit").first().click();
  await say(chats.owner, "Coffee", { sessionId: session });
  await send("Milk");
  await expectVisible(page.getByText("continued in another window"));
  await expectVisible(page.getByText("Coffee, certainly."));
  await button("Cancel").click();
});

test("what another window has taken away goes here, too, and what was looked up of earlier times stays", async () => {
  const { session } = await say(chats.owner, "Hello");
  for (const word of ["Tea", "Coffee", "Milk"]) await say(chats.owner, word, { sessionId: session });
  const [first] = await messagesOf(chats.owner, session);
  const said = page.locator(".said p");
  // Pages of four rows, as if the conversation were longer.
  await page.route("**/messages?limit=200*", (route) =>
    route.continue({ url: route.request().url().replace("limit=200", "limit=4") }),
  );
  await open(session);
  await button("Show earlier messages").click();
  await expectVisible(page.getByText("Hello, certainly."));
  const comeBack = () => page.evaluate(() => dispatchEvent(new Event("focus")));

  await say(chats.owner, "One more", { sessionId: session });
  await comeBack();
  await expectVisible(page.getByText("One more, certainly."));
  assert.deepEqual(await said.allTextContents(), ["Hello", "Tea", "Coffee", "Milk", "One more"]);

  await say(chats.owner, "Something else", { sessionId: session, fromId: first.id });
  await comeBack();
  await expectVisible(page.getByText("Something else, certainly."));
  assert.deepEqual(await said.allTextContents(), ["Something else"]);
  await page.unroute("**/messages?limit=200*");
});

test("a window that had to wait for another one shows what was said there", async () => {
  const { session } = await say(chats.owner, "Hello");
  await open(session);
  let finish;
  chats.models.answer = ({ messages }) =>
    messages.at(-1).text === "Coffee"
      ? new Promise((resolve) => (finish = () => resolve({ text: "Here is your coffee." })))
      : { text: "Here is your milk." };
  const second = await page.context().newPage();
  await open(session, second);
  await expectVisible(second.getByText("Hello, certainly."));
  const first = say(chats.owner, "Coffee", { sessionId: session });
  await until(() => finish, "the first one works");
  await send("Milk", second);
  await expectVisible(second.getByText("Waits").or(second.getByText("wait")));
  finish();
  await first;
  await expectVisible(second.getByText("Here is your milk."));
  await expectVisible(second.getByText("Here is your coffee."));
  assert.deepEqual(await second.locator(".said p").allInnerTexts(), ["Hello", "Coffee", "Milk"]);
  await second.close();
});

test("the list of conversations shows a name that came while the person was elsewhere", async () => {
  let name;
  chats.models.title = new Promise((resolve) => (name = resolve));
  await open("");
  await send("Which trains go to the sea?");
  await expectVisible(page.getByText("the sea?, certainly."));
  await leave();
  await open("");
  await expectVisible(page.getByRole("navigation").getByText("Which trains go to t"));
  name("Trains to the sea");
  await expectVisible(page.getByRole("navigation").getByText("Trains to the sea"));
  chats.models.title = "A conversation";
});

test("screen readers say each answer once it is whole, and how a run has ended", async () => {
  const { session } = await say(chats.owner, "Hello");
  await open(session);
  await expectVisible(page.getByText("Hello, certainly."));
  await page.evaluate(() => {
    window.said = [];
    window.cutShort = [];
    const since = new Map();
    const note = (records) => {
      for (const { addedNodes, removedNodes } of records) {
        for (const text of addedNodes) window.said.push(text.textContent);
        for (const text of addedNodes) since.set(text, Date.now());
        for (const text of removedNodes)
          if (Date.now() - since.get(text) < 1000) window.cutShort.push(text.textContent);
      }
    };
    new MutationObserver(note).observe(document.querySelector("[role=status]"), { childList: true });
  });
  const said = async (...texts) => {
    await until(() => page.evaluate((text) => window.said.includes(text), texts.at(-1)), texts.at(-1));
    assert.deepEqual(await page.evaluate(() => window.said.splice(0)), texts);
  };
  assert.equal(await page.getByRole("log").getAttribute("aria-live"), "off");

  chats.models.answer = () => ({ text: "Some **bold** words\n\n- and `code`", gap: 30 });
  await send("Write");
  await said("Working…", "Some bold words\n\nand code");

  chats.models.answer = ({ messages }) =>
    messages.at(-1).role === "tool"
      ? { calls: [{ name: "ask_followup_question", args: { question: "Which **one**?", options: ["This", "That"] } }] }
      : { calls: [{ name: "read", args: { path: "nothing.txt" } }] };
  await send("Read and ask");
  await said("Working…", "read: Failed", "Which one?\nThis\nThat");

  chats.models.answer = () => ({ text: Array(500).fill("On and on. ").join(""), gap: 30 });
  await send("Write a lot");
  await expectVisible(page.getByText(/On and on/));
  await button("Stop").click();
  await said("Working…", "You stopped the agent.");
  // What another text replaces at once is never said.
  assert.deepEqual(await page.evaluate(() => window.cutShort), []);
});
