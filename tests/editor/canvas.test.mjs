import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectGone, expectVisible, withEditor } from "./browser.mjs";
import { card, decision, drag, openMenu, pointOf, start, step, workflowsOf } from "./drawing.mjs";

let browser;
let page;
let workflows;

// The view jumps instead of gliding, so that what was just measured still stands there.
const calm = { reducedMotion: "reduce" };

withEditor(async (given) => {
  browser = given.browser;
  workflows = workflowsOf(await administrator(given.server));
  page = await browser.administrator(calm);
  page.on("dialog", (question) => question.accept());
});

const button = (name) => page.getByRole("button", { name, exact: true });
const chain = () => [start("One"), step("One", [1, 0], ["Two"]), step("Two", [2, 0])];
const outlet = (name, key = "") => card(page, name).locator(`[data-outlet="${key}"]`);
const behind = (name) => pointOf(card(page, name), 1.17);

async function press(...keys) {
  for (const key of keys) await page.keyboard.press(key);
}

// Takes the first kind that the open palette finds.
async function take(kind) {
  await page.getByRole("searchbox", { name: "Search" }).fill(kind);
  await press("Enter");
}

test("connections are drawn from branch to node, into the open, and cut again", async () => {
  await workflows.open(page, [start(), decision("Check", [1, 0], "", ""), step("Yes", [2, 0])]);
  await drag(page, await pointOf(outlet("Begin")), await pointOf(card(page, "Check"), 0.5, 0.2));
  await drag(page, await pointOf(outlet("Check", "true")), await pointOf(card(page, "Yes")));
  // Nothing leads to a start.
  await drag(page, await pointOf(outlet("Yes")), await pointOf(card(page, "Begin")));
  await drag(page, await pointOf(outlet("Check", "false")), await pointOf(card(page, "Yes"), 0, 4.5));
  await take("do nothing");
  let { ways, named } = await workflows.saved(page);
  assert.deepEqual(ways, ["Begin > Check", "Check > Do nothing", "Check > Yes"]);
  assert.deepEqual([named.Check.parameters.true, named.Check.parameters.false], ["Yes", named["Do nothing"].instId]);
  assert.ok(Math.abs(named["Do nothing"].positions[1] - 4 * 64) < 4, "it stands where the line ended");

  await press("Escape", "0");
  await page.mouse.click(...(await pointOf(card(page, "Begin"), 1.17)));
  await button("Remove the connection").click();
  assert.deepEqual((await workflows.saved(page)).ways, ["Check > Do nothing", "Check > Yes"]);
});

test("a node goes into a connection, from the palette or from the line, and the gap closes when it leaves", async () => {
  await workflows.open(page, chain());
  await button("Add a node").click();
  const [x, y] = await behind("One");
  await button("Wait").dragTo(page.locator("body"), { targetPosition: { x, y } });
  const { ways, named } = await workflows.saved(page);
  assert.deepEqual(ways, ["Begin > One", "One > Wait", "Wait > Two"]);
  assert.deepEqual([named.Wait.positions, named.Two.positions].map(String), ["648,0", "972,0"]);
  await press("Delete");
  assert.deepEqual((await workflows.saved(page)).ways, ["Begin > One", "One > Two"]);

  const parallel = step("Both", [1, 0], ["One", "Two"], "parallel");
  await workflows.open(page, [start("Both"), parallel, step("One", [2, 0]), step("Two", [2, 2])]);
  await page.mouse.move(...(await pointOf(card(page, "One"), -0.08)));
  await button("Insert a node here").click();
  await take("wait");
  assert.deepEqual((await workflows.saved(page)).ways, ["Begin > Both", "Both > Two", "Both > Wait", "Wait > One"]);
});

test("a workflow is drawn, arranged and saved by keyboard alone", async () => {
  await page.goto("about:blank");
  await page.goto("/#/workflow/new");
  await page.getByRole("button", { name: /^Start by hand/ }).press("Enter");
  const add = async (kind) => {
    await press("+");
    await page.keyboard.type(kind);
    await press("Enter");
  };
  await add("condition in lua");
  await press("Enter");
  await page.keyboard.press("Control+A");
  await page.keyboard.type("Check");
  await press("Enter", "Escape", "Space");
  await add("wait");
  // The branch that is still free comes next.
  await press("Shift+Tab");
  await add("do nothing");
  await press("ArrowDown", "Shift+ArrowDown", "n");
  await page.keyboard.type("None of these keys adds a node: n + /");
  await press("Escape");

  const { named, stickyNotes } = await workflows.saved(page);
  const { true: ifSo, false: otherwise } = named.Check.parameters;
  assert.deepEqual([ifSo, otherwise], [named.Wait.instId, named["Do nothing"].instId]);
  assert.equal(named["Do nothing"].positions[1] - named.Wait.positions[1], 108 + 60);
  assert.equal(stickyNotes[0].content, "None of these keys adds a node: n + /");

  const report = page.getByRole("status").filter({ hasText: "Notes were changed" });
  await report.waitFor({ state: "attached" });
  await press("Delete");
  await expectGone(card(page, "Note"));
  await report.waitFor({ state: "attached" });
  // The same key on a Russian keyboard.
  await page.dispatchEvent("body", "keydown", { key: "я", code: "KeyZ", ctrlKey: true, bubbles: true });
  await expectVisible(card(page, "Note"));

  // Nor do words that are spoken to a dictation program while the focus is elsewhere.
  await button("Actions").focus();
  await page.keyboard.type("n+t");
  assert.equal((await workflows.saved(page)).stickyNotes.length, 1);

  // A name that is still being typed is saved too.
  await card(page, "Wait").press("Enter");
  await press("End", "s");
  assert.ok("Waits" in (await workflows.saved(page)).named);
});

test("nodes are framed, moved together, lined up and tidied, each in one step of undoing", async () => {
  const apps = [start("One"), step("One", [1, 0.5], ["Two"]), step("Two", [2, 1], ["One"])];
  await workflows.open(page, apps);
  const places = async () => (await workflows.saved(page)).apps.map(({ positions }) => String(positions));
  await page.keyboard.down("Shift");
  await drag(page, await pointOf(card(page, "One"), 0.5, -1), await pointOf(card(page, "Two"), 0.5, 2));
  await page.keyboard.up("Shift");
  await expectVisible(page.getByText("2 selected"));
  // Three pixels from the height of the start are near enough.
  const [x, y] = await pointOf(card(page, "One"));
  await drag(page, [x, y], [x + 30, y - 77]);
  assert.deepEqual(await places(), ["0,0", "354,0", "678,80"]);
  await button("Line up in a column").click();
  assert.deepEqual(await places(), ["0,0", "354,0", "354,80"]);
  await button("Line up in a row").click();
  assert.deepEqual(await places(), ["0,0", "354,0", "634,0"]);
  await button("Tidy up").click();
  assert.deepEqual(await places(), ["0,0", "324,0", "648,0"]);
  await press("Control+Z", "Control+Z", "Control+Z", "Control+Z", "Control+Shift+Z");
  assert.deepEqual(await places(), ["0,0", "354,0", "678,80"]);
});

test("whoever comes upon a decision by keyboard hears where each of its ways leads", async () => {
  await workflows.open(page, [
    start("Check"),
    decision("Check", [1, 0], "Yes", "No"),
    step("Yes", [2, 0]),
    step("No", [2, 1]),
  ]);
  await card(page, "Check").focus();
  assert.match(await card(page, "Check").evaluate((node) => node.ariaDescription), /If so: Yes; Otherwise: No$/);
});

test("copies in another workflow speak of each other, not of their originals", async () => {
  const output = step("Say", [2, 0], [], "workflow-output", {
    workflow_output: "{{Check.output.0}} {{Begin.output.0}}",
  });
  await workflows.open(page, [
    start("Check"),
    decision("Check", [1, 0], "Say", "Other"),
    output,
    step("Other", [2, 1]),
  ]);
  await card(page, "Say").click({ modifiers: ["Shift"] });
  await card(page, "Check").click({ modifiers: ["Shift"] });
  await press("Control+C");

  await workflows.open(page, [start()]);
  await press("Control+V", "Control+V");
  const { named, ways } = await workflows.saved(page);
  assert.deepEqual(ways, ["Check 2 > Say 2", "Check > Say"]);
  assert.deepEqual([named.Check.parameters.true, named.Check.parameters.false], [named.Say.instId, ""]);
  assert.equal(named["Say 2"].parameters.workflow_output, `{{${named["Check 2"].instId}.output.0}} {{Begin.output.0}}`);
  assert.ok(named["Check 2"].positions[1] > named.Check.positions[1] + 120, "the second copy covers the first");
});

test("a note is written, resized and moved", async () => {
  const note = { id: "note", x: 0, y: 120, width: 200, height: 100, content: "Ask", color: "" };
  await workflows.open(page, chain(), { stickyNotes: [note] });
  await card(page, "Note").dblclick();
  await press("End");
  await page.keyboard.type(" Ida");
  const [x, y] = await pointOf(card(page, "Note"), 0.95, 0.9);
  await drag(page, [x, y], [x + 50, y + 20]);
  await drag(page, [x - 50, y - 20], [x, y]);
  const { stickyNotes } = await workflows.saved(page);
  assert.deepEqual(stickyNotes, [{ ...note, content: "Ask Ida", x: 50, y: 140, width: 250, height: 120 }]);
});

test("a start is exchanged for another one, which leads on and is read as the old one was", async () => {
  const reads = step("Two", [2, 0], ["One"], "workflow-output", { workflow_output: "{{Begin.output.0}}" });
  await workflows.open(page, [start("One"), step("One", [1, 0], ["Two"]), reads]);
  await button("Add a node").click();
  await page.getByRole("searchbox", { name: "Search" }).fill("schedule");
  await expectVisible(page.getByText("this one begins with “Begin”").and(page.locator(".soft")));
  await card(page, "Begin").click();
  await press("Delete");
  await button("Choose a start").click();
  await take("schedule");
  const { ways, named } = await workflows.saved(page);
  assert.deepEqual(ways, ["One > Two", "Schedule > One", "Two > One"]);
  assert.deepEqual([named.Schedule.instId, named.Schedule.positions], ["Begin", [0, 0]]);
});

test("a node follows the start that was chosen with a double click", async () => {
  await page.goto("about:blank");
  await page.goto("/#/workflow/new");
  await page.getByRole("button", { name: /^Start by hand/ }).dblclick();
  await press("+");
  await take("do nothing");
  assert.deepEqual((await workflows.saved(page)).ways, ["Start by hand > Do nothing"]);
});

test("of 500 nodes only those in view are drawn whole, and all can be reached and moved", async () => {
  const apps = Array.from({ length: 499 }, (_, at) =>
    step(`N${at + 1}`, [(at + 1) % 20, Math.floor((at + 1) / 20)], at < 498 ? [`N${at + 2}`] : []),
  );
  await workflows.open(page, [start("N1"), ...apps]);
  await expectVisible(card(page, "N1").getByText("N1"));
  assert.ok((await page.locator(".node-card b").count()) < 100);
  await page.getByRole("img", { name: "Overview map" }).click({ position: { x: 160, y: 100 } });
  await expectVisible(card(page, "N499").getByText("N499"));
  await expectGone(card(page, "N1").getByText("N1"));

  await press("0", "Control+A");
  const [x, y] = await pointOf(card(page, "N250"));
  await drag(page, [x, y], [x + 40, y]);
  const moved = (await workflows.saved(page)).named;
  const [way] = moved.Begin.positions;
  assert.ok(way > 100);
  assert.deepEqual(moved.N499.positions, [19 * 324 + way, 24 * 160]);
});

test("a run colours the lines that it took, and stored runs colour the slow nodes", async () => {
  const wait = step("Slow", [2, -0.5], ["End"], "interval", { interval: 1 });
  const id = await workflows.open(page, [
    start("Check"),
    decision("Check", [1, 0], "Slow", "End"),
    wait,
    step("End", [3, 1]),
  ]);
  await button("Test").click();
  await expectVisible(card(page, "End").getByRole("img", { name: "Done" }));
  // Both ends of "Otherwise" have run.
  assert.deepEqual([await page.locator(".lines path").count(), await page.locator(".lines .taken").count()], [4, 3]);

  await workflows.post("run", { id });
  await page.goto(`/#/execution_list?workflow=${id}`);
  // The list follows the second run to its end.
  await expectVisible(page.getByRole("row", { name: /Done/ }).nth(1));
  await page.getByRole("row", { name: /Done/ }).getByRole("link").first().click();
  await button("Open the workflow").click();
  await openMenu(page, "Show slow nodes");
  await expectVisible(card(page, "Slow").getByText(/^⌀ \d+\.\d s$/));
  await button("Slowest: Slow").click();
  await expectVisible(page.getByRole("complementary", { name: "Slow" }));
  await expectVisible(page.getByText(/^Slow · Done: 2 · Failed: 0 · Running: 0 · 1\.\d s – 1\.\d s$/));
});

const isHalfSize = (page) =>
  page.waitForFunction(() => Math.round(document.querySelector(".node-card").getBoundingClientRect().width) === 120);

test("on a telephone a finger taps and moves, and two of them zoom", async () => {
  const phone = await browser.administrator({ ...calm, viewport: { width: 390, height: 780 }, hasTouch: true });
  await workflows.open(phone, [start()]);
  const screen = await phone.context().newCDPSession(phone);
  async function touch(...moments) {
    for (const [at, points] of [...moments, []].entries()) {
      const type = at === 0 ? "touchStart" : points.length > 0 ? "touchMove" : "touchEnd";
      await screen.send("Input.dispatchTouchEvent", { type, touchPoints: points.map(([x, y], id) => ({ x, y, id })) });
    }
  }
  // The palette opens under the finger, and the same tap chooses nothing in it.
  await phone.getByTitle("Add the next node").tap();
  await phone.getByRole("button", { name: "Wait", exact: true }).tap();
  await phone.getByRole("complementary").getByRole("button", { name: "Close" }).tap();

  const [x, y] = await pointOf(card(phone, "Wait"));
  await touch([[x, y]], [[x, y + 100]]);
  const { ways, named } = await workflows.saved(phone);
  assert.deepEqual([ways, named.Wait.positions], [["Begin > Wait"], [324, 100]]);
  const fingers = (apart) => [200 - apart, 200 + apart].map((x) => [x, 600]);
  await touch(fingers(100), fingers(50));
  await isHalfSize(phone);
  await phone.close();
});

test("Safari's press after a drop, and its pinch on a touchpad, work as those of others", async () => {
  await workflows.open(page, [start()]);
  await page.evaluate(() => {
    const asMove = (event) => {
      event.stopImmediatePropagation();
      event.target.dispatchEvent(new PointerEvent("pointermove", event));
    };
    addEventListener("pointerdown", asMove, { capture: true, once: true });
  });
  const [x, y] = await pointOf(card(page, "Begin"));
  await drag(page, [x, y], [x, y + 100]);
  assert.deepEqual((await workflows.saved(page)).named.Begin.positions, [0, 100]);

  await card(page, "Begin").evaluate((node) => {
    for (const [type, scale] of Object.entries({ gesturestart: 1, gesturechange: 0.5 }))
      node.dispatchEvent(Object.assign(new MouseEvent(type, { bubbles: true }), { scale }));
  });
  await isHalfSize(page);
});

test("the examples open whole, and mark only what people have to make first", async () => {
  const needed = {
    "Approval.json": ["May we order?"],
    "Daily Sum.json": ["Find the newest rows", "Tell the chat"],
    "Feed To Chat.json": ["New entries", "Tell the chat"],
    "Form To Table.json": ["Fill in the form", "Is it all right?", "Keep the answers"],
    "Web Service.json": ["Ask the service"],
  };
  const folder = new URL("../../web/public/examples/", import.meta.url);
  for (const file of readdirSync(folder)) {
    const example = JSON.parse(readFileSync(new URL(encodeURIComponent(file), folder), "utf8"));
    // Without a bot it can't be stored: lists.test.mjs has it.
    if (file === "Bot Order.json") continue;
    if (file === "Form To Table.json") example.apps[0].parameters.form = "not-here";
    await workflows.open(page, example.apps, example);
    const cards = await page.locator(".node-card").evaluateAll((all) =>
      all.map((card) => ({
        ...card.getBoundingClientRect().toJSON(),
        text: card.innerText,
        name: card.querySelector("b")?.textContent,
        lacks: card.querySelector(".warning")?.title,
      })),
    );
    assert.equal(cards.length, example.apps.length, file);
    const marked = cards.filter(({ lacks }) => lacks).map(({ name }) => name);
    assert.deepEqual(marked.sort(), (needed[file] ?? []).sort(), file);
    for (const one of cards) {
      assert.doesNotMatch(one.text, /\b(canvas|condition|cron)\.\w|\{\{|undefined/, file);
      assert.ok(one.left >= 0 && one.right <= 1280 && one.top >= 58 && one.bottom <= 720, file);
      const meets = (other) =>
        one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
      assert.equal(cards.filter(meets).length, 1, file);
    }
  }
});
