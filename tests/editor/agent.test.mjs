// A newcomer talks with an agent, which builds something for them.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { until } from "../api/trials.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { choose, expectGone, expectVisible, openBrowser } from "./browser.mjs";

let models, server, browser, page;
before(async () => {
  models = await startModels();
  server = await startServer({ settings: models.settings });
  browser = await openBrowser(server);
  page = await browser.administrator();
});
after(async () => {
  await browser?.close();
  await server?.stop();
  models?.stop();
});

const dot = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

const button = (name) => page.getByRole("button", { name, exact: true });
const text = (words) => page.getByText(words).last();
// The field of the conversation before is there for a moment longer.
const beginAnew = async () => {
  await page.getByRole("link", { name: "New conversation" }).click();
  await expectVisible(page.getByText("What should"));
};
const say = async (words) => {
  await page.getByLabel("Write a message").fill(words);
  await page.keyboard.press("Enter");
};

// Does as its skills tell it: looks up how a workflow is written, and builds the one that stands there.
function build({ messages }) {
  const { role, text } = messages.at(-1);
  const call = (name, args) => ({ calls: [{ name, args }] });
  if (role === "user")
    return {
      reasoning: "How are they written?",
      ...call("read", { path: /[^\s`]+\/workflow\/SKILL\.md/.exec(messages[0].text)[0] }),
    };
  const [, example] = /```json create_workflow\n(.*?)```/s.exec(text) ?? [];
  if (example) return call("create_workflow", { workflow_json: example });
  return {
    text: [
      "Your workflow **works**. Call it so:",
      "```js",
      'fetch("/greeting"); // with a name',
      "```",
      '<img src="/v1/sign" onerror="document.title = `taken`"><script>document.title = "taken"</script>',
      "[Look](javascript:alert(1)) ![dot](https://example.com/dot.png)",
    ].join("\n"),
    gap: 5,
  };
}

test("a newcomer enters a key, has a workflow built, and calls it", async () => {
  await page.goto("/#/agent");
  await choose(page, page.getByRole("combobox", { name: "Provider" }), "GLM");
  await page.getByLabel("API key", { exact: true }).fill("wrong");
  await button("Start").click();
  await expectVisible(text("The provider refuses this key."));
  await page.getByLabel("API key", { exact: true }).fill(models.keys.glm);
  await button("Start").click();
  // The server asks the model whether the key works.
  await expectVisible(page.getByLabel("Write a message"));

  models.answer = build;
  models.title = "A greeting";
  await say("Build a workflow that greets people");
  await expectVisible(page.getByRole("strong").filter({ hasText: "works" }));
  await expectVisible(page.getByRole("img", { name: "Greeting" }));
  await expectVisible(page.getByRole("link", { name: "Open the workflow" }));
  await expectVisible(page.locator("article pre span"));
  assert.equal(await page.locator("article img, article a[href^=javascript]").count(), 0);
  assert.notEqual(await page.title(), "taken");

  const owner = await administrator(server);
  const { list } = await owner.post("/v1/workflow/list", { keyword: "Greeting", limit: 1 });
  const answer = await owner.send("POST", new URL(list[0].triggerUrl).pathname, { name: "Ada" });
  assert.match(answer.body, /Ada/);
});

test("the agent asks back, is stopped, and all is there after a reload", async () => {
  models.answer = ({ messages }) => {
    const { text } = messages.at(-1);
    if (text === "Paint it") {
      const args = { question: "**Which** colour?", options: ["Red", "Blue"] };
      return { calls: [{ name: "ask_followup_question", args }] };
    }
    return { text: Array(500).fill(`${text} it is. `).join(""), gap: 30 };
  };
  await say("Paint it");
  await expectVisible(page.getByRole("strong").filter({ hasText: "Which" }));
  await button("Blue").click();
  await expectVisible(text(/Blue it is/));
  await button("Stop").click();
  await expectVisible(text("You stopped the agent."));
  assert.equal(await text(/^0 tokens/).count(), 0);

  await page.reload();
  for (const words of ["Build a workflow that greets people", "Which colour?", "You stopped the agent."])
    await expectVisible(text(words));
  await expectVisible(page.getByRole("navigation").getByText("A greeting"));
  await expectGone(button("Stop"));
  models.answer = () => ({ text: "All is well." });
  await say("Go on");
  await expectVisible(text("All is well."));
  assert.ok(await text("All is well.").evaluate((end) => end.getBoundingClientRect().bottom < innerHeight - 100));
});

test("questions can be answered that come with a picture or with another question", async () => {
  const ask = (question, options) => ({ name: "ask_followup_question", args: { question, options } });
  models.answer = ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (text === "Draw") return { calls: [{ name: "bash", args: { command: `echo ${dot} | base64 -d > dot.png` } }] };
    if (role === "tool") return { text: "Here is dot.png", calls: [ask("Large?", ["Huge", "Tiny"])] };
    if (text === "Tiny")
      return { calls: [ask("Which ink?", ["Green", "Grey"]), ask("Which paper?", ["Thick", "Thin"])] };
    return { text: `${text} it is, as in dot.png.` };
  };
  await say("Draw");
  await expectVisible(page.locator("article img").last());
  await button("Tiny").click();
  await button("Thin").waitFor();
  await button("Green").click();
  await expectVisible(page.locator("article", { hasText: "Green it is" }).locator("img"));
  assert.ok(await button("Thin").isDisabled());
});

test("an earlier message is changed without losing anything before it is sent", async () => {
  models.answer = ({ messages }) => ({ text: `${messages.at(-1).text}, certainly.` });
  await beginAnew();
  for (const words of ["First", "Second"]) {
    await say(words);
    await expectVisible(text(`${words}, certainly.`));
    await expectVisible(button("Send"));
  }
  const field = page.getByLabel("Write a message");
  await field.fill("My draft");
  await button("Edit").first().click();
  assert.equal(await field.inputValue(), "First");
  await button("Cancel").click();
  assert.equal(await field.inputValue(), "My draft");
  await page.reload();
  await expectVisible(text("Second, certainly."));

  // The Enter that ends a word of an input method comes with this code in Safari.
  await field.fill("かな");
  await field.dispatchEvent("keydown", { key: "Enter", keyCode: 229 });
  assert.equal(await field.inputValue(), "かな");
  await button("Edit").first().click();
  await say("Third");
  await expectVisible(text("Third, certainly."));
  await expectGone(page.getByText("Second, certainly."));
  assert.equal(await field.inputValue(), "かな");
  await page.reload();
  await expectVisible(text("Third, certainly."));
  assert.equal(await page.locator(".said").count(), 1);
});

test("what a sub-agent does unfolds while it works, and is there after a reload", async () => {
  const owner = await administrator(server);
  const [{ uid }] = (await owner.get("/v1/agent/list")).list;
  const clerk = {
    name: "Clerk",
    description: "Sorts letters",
    systemPrompt: "You are the clerk.",
    builtinTools: ["bash"],
  };
  const part = await owner.post("/v1/agent/create", { ...clerk, parentAgentUid: uid });
  let finish;
  const finished = new Promise((resolve) => (finish = resolve));
  models.answer = async ({ messages }) => {
    const isClerk = messages[0].text.startsWith("You are the clerk.");
    const { role, text } = messages.at(-1);
    if (role === "tool" && isClerk) await finished;
    if (role === "tool") return { text: isClerk ? "Sorted." : "The clerk is done." };
    if (isClerk) return { calls: [{ name: "bash", args: { command: "echo letters" } }] };
    return text === "Sort" ? { calls: [{ name: `agent_${part.uid}`, args: { task: "Sort the letters" } }] } : { text };
  };
  await say("Sort");
  const step = page.locator(".steps").getByText("echo letters").first();
  await expectVisible(step);
  finish();
  await expectVisible(text("The clerk is done."));
  await expectGone(step);
  await page.reload();
  await page.locator("summary").filter({ hasText: "Clerk" }).click();
  await expectVisible(step);
});

test("an answer keeps its figures when the next question fails", async () => {
  models.answer = () => ({ text: "All is well." });
  await say("How are you?");
  const cost = () => text(/\d tokens/).innerText();
  await expectVisible(text("All is well."));
  await expectGone(button("Stop"));
  const before = await cost();
  models.answer = () => ({ status: 400, error: "no" });
  await say("And now?");
  const words = text("The provider refused the request: no");
  await expectVisible(words);
  assert.equal(await cost(), before);

  await page.reload();
  await expectVisible(words);
  models.answer = ({ messages }) => ({ text: `${messages.at(-1).text} Fine.` });
  await button("Try again").click();
  await expectVisible(text("And now? Fine."));
  await expectGone(words);
});

test("an answer that the model had no room for can go on, and files in it are no addresses", async () => {
  models.answer = ({ messages }) =>
    messages.at(-1).text === "Report"
      ? { text: "I wrote report.md, as https://example.com/ says, and", stop: "length" }
      : { text: "a table." };
  await say("Report");
  await expectVisible(text("it reached the model’s maximum length"));
  assert.deepEqual(
    await page.locator("article").last().getByRole("link").first().getAttribute("href"),
    "https://example.com/",
  );
  await page.reload();
  await button("Continue").click();
  await expectVisible(text("a table."));
  await expectVisible(text("as https"));
});

test("an answer that is being written shows in every window, and stays whole when it is stopped", async () => {
  const count = Array.from({ length: 9000 }, (_, at) => `${at}${at % 50 ? "" : "\n\n"}`).join(" ");
  models.answer = () => ({ text: count, gap: 10 });
  await beginAnew();
  await say("Count");
  const answer = (window) => window.locator(".markdown").last();
  const reaches = (window, number) => expectVisible(answer(window).getByText(new RegExp(`\\b${number}\\b`)));
  await reaches(page, 60);
  // What stands there already isn't drawn again for each word: a long answer would freeze the page.
  await answer(page).evaluate((text) => (text.querySelector("p").isFirst = true));
  const second = await page.context().newPage();
  await second.goto(page.url());
  await reaches(second, 60);
  await reaches(second, 260);
  assert.ok(await answer(page).evaluate((text) => text.querySelector("p").isFirst));

  await second.getByRole("button", { name: "Stop" }).click();
  for (const window of [page, second]) await expectVisible(window.getByText("You stopped the agent."));
  const shown = () => Promise.all([page, second].map((window) => answer(window).evaluate((text) => text.textContent)));
  const isSame = async () => {
    const [here, there] = await shown();
    return here === there && /\b260\b/.test(here);
  };
  await until(isSame, "both windows show the same");
  await second.close();
});

test("addresses that nothing separates don't hold up the page", async () => {
  models.answer = () => ({ text: "http://a.b/(".repeat(4000) + "\n\nThe end of it." });
  await beginAnew();
  await page.evaluate(() => {
    globalThis.longest = 0;
    const note = (list) => list.getEntries().forEach(({ duration }) => (longest = Math.max(longest, duration)));
    new PerformanceObserver(note).observe({ type: "longtask" });
  });
  await say("Addresses");
  await expectVisible(text("The end of it."));
  const longest = await page.evaluate(() => globalThis.longest);
  assert.ok(longest < 1500, `${longest} ms`);
});

test("each conversation has a draft of its own, which outlives the page", async () => {
  const field = page.getByLabel("Write a message");
  const conversation = page.getByRole("navigation", { name: "Conversations" }).getByRole("link").nth(1);
  await field.fill("For this one");
  await beginAnew();
  assert.equal(await field.inputValue(), "");
  await field.fill("For a new one");
  await page.reload();
  assert.equal(await field.inputValue(), "For a new one");
  await field.fill("");
  await conversation.click();
  await expectGone(page.getByText("What should"));
  assert.equal(await field.inputValue(), "For this one");
  await field.fill("");
});

test("on a phone, the message field stays in sight, and a failed command shows as such", async () => {
  models.answer = ({ messages }) =>
    messages.at(-1).role === "tool"
      ? { text: Array(200).fill("A line.").join("\n\n") + "\n\nThe end." }
      : { calls: [{ name: "bash", args: { command: "exit 3" } }] };
  await page.setViewportSize({ width: 390, height: 780 });
  await page.getByLabel("Write a message").fill("Go on");
  await page.keyboard.press("Enter");
  for (const place of [page.getByRole("log").getByText("The end."), page.getByLabel("Write a message")]) {
    await expectVisible(place);
    await page.waitForFunction(
      (end) => end.getBoundingClientRect().top > 0 && end.getBoundingClientRect().bottom < innerHeight,
      await place.elementHandle(),
    );
  }
  await expectVisible(page.locator("summary").filter({ hasText: "exit 3" }).getByText("Failed"));
  await page.setViewportSize({ width: 1280, height: 720 });
});

test("a picture that is still being read goes with its message, in a form that models can read", async () => {
  models.answer = ({ messages }) => ({ text: `Seen: ${messages.at(-1).images.map((image) => image.slice(5, 14))}.` });
  await beginAnew();
  await page.getByLabel("Write a message").fill("What is this?");
  await page.evaluate(() => {
    const files = new DataTransfer();
    const drawing = '<svg xmlns="http://www.w3.org/2000/svg"><circle r="9"/></svg>';
    files.items.add(new File([drawing], "dot.svg", { type: "image/svg+xml" }));
    const picker = document.querySelector(".composer input[type=file]");
    picker.files = files.files;
    picker.dispatchEvent(new Event("change"));
    document.querySelector(".composer textarea").dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  });
  await expectVisible(text("Seen: image/png."));
});

test("what is pasted or dropped arrives as what it is", async () => {
  models.answer = ({ messages }) => ({ text: `Pictures: ${messages.at(-1).images.length}.` });
  await beginAnew();
  // Whether the page takes it for a picture. Else the browser inserts the text.
  const isTaken = (kind, place, texts, name) =>
    page.evaluate(
      ([kind, place, texts, name, dot]) => {
        const data = new DataTransfer();
        for (const [type, text] of Object.entries(texts)) data.setData(type, text);
        const bytes = Uint8Array.from(atob(dot), (letter) => letter.charCodeAt(0));
        if (name) data.items.add(new File([bytes], name, { type: "image/png" }));
        const common = { bubbles: true, cancelable: true };
        const event =
          kind === "paste"
            ? new ClipboardEvent(kind, { ...common, clipboardData: data })
            : new DragEvent(kind, { ...common, dataTransfer: data });
        return !document.querySelector(place).dispatchEvent(event);
      },
      [kind, place, texts, name, dot],
    );
  const words = (text, html = "") => ({ "text/plain": text, "text/html": html });
  for (const [kind, place, texts, name, expected] of [
    ["paste", "textarea", words("Month\tTotal\r\nMay\t40\r\n"), "image.png", false],
    ["paste", "textarea", words("40\r\n", "<table><td>40</td></table>"), "image.png", false],
    ["paste", "textarea", words("my photo.png"), "my photo.png", true],
    ["paste", "textarea", words("", '<img src="x">'), "image.png", true],
    ["drop", "textarea", words("A dragged word"), "", false],
    ["drop", ".scroller", {}, "image.png", true],
  ])
    assert.equal(await isTaken(kind, place, texts, name), expected, `${kind}: ${JSON.stringify(texts)} ${name}`);
  await say("How many?");
  await expectVisible(text("Pictures: 3."));
});

test("a touch screen has a way to a second line", async () => {
  models.answer = ({ messages }) => ({ text: `Lines: ${messages.at(-1).text.split("\n").length}.` });
  const phone = await browser.administrator({ viewport: { width: 390, height: 780 }, hasTouch: true, isMobile: true });
  await phone.goto("/#/agent");
  const field = phone.getByLabel("Write a message");
  await field.fill("One");
  await field.press("Enter");
  await field.pressSequentially("two");
  await phone.getByRole("button", { name: "Send", exact: true }).tap();
  await expectVisible(phone.getByRole("log").getByText("Lines: 2."));
  await phone.context().close();
});

test("an agent offers only what it can do", async () => {
  const owner = await administrator(server);
  const { uid } = await owner.post("/v1/agent/create", { name: "Reader", builtinTools: ["read"], skills: [] });
  const window = await browser.administrator();
  await window.goto(`/#/agent?agent=${uid}`);
  await expectVisible(window.getByText("What should Reader do?"));
  const offers = await window.locator(".welcome :is(p, button)").allInnerTexts();
  assert.deepEqual(offers, ["Which files are in this project?"]);
  await window.context().close();
});

test("a photo that is too large is sent smaller", async () => {
  models.answer = ({ messages }) => ({
    text: messages
      .at(-1)
      .images.map((image) => image.slice(5, 15))
      .join(),
  });
  await beginAnew();
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(2000, 1500);
    const noise = new ImageData(2000, 1500);
    for (let at = 0; at < noise.data.length; at += 4)
      noise.data.set(
        [0, 0, 0].map(() => Math.random() * 256),
        at,
      );
    for (let at = 3; at < noise.data.length; at += 4) noise.data[at] = 255;
    canvas.getContext("2d").putImageData(noise, 0, 0);
    const files = new DataTransfer();
    files.items.add(new File([await canvas.convertToBlob()], "photo.png", { type: "image/png" }));
    const picker = document.querySelector(".composer input[type=file]");
    picker.files = files.files;
    picker.dispatchEvent(new Event("change"));
  });
  await say("What is this?");
  await expectVisible(text("image/jpeg"));
});

test("a file that the agent has made is downloaded, and its letter keeps its lines", async () => {
  models.answer = ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (role !== "tool")
      return { calls: [{ name: "write", args: { path: "out/my chart #1 (new).svg", content: "<svg/>" } }] };
    const [path] = /\/.*/.exec(text);
    const links = `[Your chart](<${path}>), [once more](out/my chart #1 (new).svg), [and again](sandbox:${path})`;
    const pictures = `![as a picture](<${path}>), ![with blanks](out/my chart #1 (new).svg)`;
    return { text: `${links}\n\n${pictures}\n\nKind regards\nAda` };
  };
  await beginAnew();
  await say("Make a chart");
  for (const name of ["Your chart", "once more", "and again", "as a picture", "with blanks"]) {
    const [file] = await Promise.all([
      page.waitForEvent("download"),
      page.getByRole("link", { name, exact: true }).click(),
    ]);
    assert.equal(file.suggestedFilename(), "my chart #1 (new).svg");
  }
  assert.equal(await page.locator("article p").nth(-2).innerText(), "as a picture, with blanks");
  assert.equal(await page.locator("article p").last().innerText(), "Kind regards\nAda");
});

test("nobody takes away what was said in another window without having seen it", async () => {
  models.answer = ({ messages }) => ({ text: `${messages.at(-1).text}, certainly.` });
  await beginAnew();
  await say("Tea");
  await expectVisible(text("Tea, certainly."));
  const second = await page.context().newPage();
  await second.goto(page.url());
  await expectVisible(second.getByText("Tea, certainly."));
  await say("Coffee");
  await expectVisible(text("Coffee, certainly."));

  await second.getByRole("button", { name: "Edit", exact: true }).click();
  await second.getByLabel("Write a message").fill("Milk");
  await second.keyboard.press("Enter");
  await expectVisible(second.getByText("continued in another window"));
  await expectVisible(second.getByText("Coffee, certainly."));
  await second.keyboard.press("Enter");
  await expectVisible(second.getByText("Milk, certainly."));
  await expectGone(second.getByText("Coffee, certainly."));
  await second.close();
});

test("a lost connection costs neither the answer nor what was written", async () => {
  let finish;
  models.answer = () => new Promise((resolve) => (finish = resolve));
  await say("Take your time");
  await expectVisible(text("Working"));
  await page.reload();
  await expectVisible(button("Stop"));
  await page.context().setOffline(true);
  await expectVisible(text("can’t be reached"));
  finish({ text: "Here I am." });
  await page.context().setOffline(false);
  await expectVisible(text("Here I am."));

  const field = page.getByLabel("Write a message");
  await page.context().setOffline(true);
  await say("My long letter");
  await expectVisible(text("can’t be reached"));
  await page.context().setOffline(false);
  await expectVisible(button("Send"));
  assert.equal(await field.inputValue(), "My long letter");
  const owner = await administrator(server);
  const { list } = await owner.post("/v1/credential/list", { limit: 10 });
  await owner.post("/v1/credential/delete", { ids: list.map(({ id }) => id) });
  await page.keyboard.press("Enter");
  await expectVisible(text("no key for a language model"));
  assert.equal(await field.inputValue(), "My long letter");
});

test("instructions that are being written survive the end of a helper, and aren't left unasked", async () => {
  const api = await administrator(server);
  const { uid } = await api.post("/v1/agent/create", { name: "Lawyer" });
  await api.post("/v1/agent/create", { name: "Scribe", parentAgentUid: uid });
  await page.goto(`/#/agent/card?uid=${uid}`);
  await page.getByLabel("Instructions").fill("Read every line.");
  await button("Delete").click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expectGone(page.getByText("Scribe"));
  await page.getByRole("link", { name: "Traces" }).click();
  await button("Keep editing").click();
  assert.equal(await page.getByLabel("Instructions").inputValue(), "Read every line.");
  await button("Save").click();
  await expectVisible(page.getByText("Saved."));
  await page.getByRole("link", { name: "Traces" }).click();
  await expectGone(page.getByLabel("Instructions"));
});
