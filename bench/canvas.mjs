// The editor's canvas with 500 nodes in real Chromium: how long the page is blocked while somebody moves things.
//     node bench/canvas.mjs [NODES] [SLOWDOWN]        after scripts/build; SLOWDOWN 4: a processor four times slower
// "task" is the longest piece of work on the page's thread (script, layout and painting); none may take 50 ms. "work"
// is the same without the time in which other programs had the processor. "frame" is the longest time between two
// pictures, which without a graphics card includes filling in the pixels.
import { administrator } from "../tests/api/people.mjs";
import { openBrowser } from "../tests/editor/browser.mjs";
import { decision, start, step } from "../tests/editor/drawing.mjs";
import { startServer } from "../tests/support/server.mjs";

const count = Number(process.argv[2] ?? 500);
const slowdown = Number(process.argv[3] ?? 1);

// One long way in rows of 20, with a decision at every fifth node. The last node waits near the first, so a run stays
// open and is followed all the time.
function bigWorkflow() {
  const name = (at) => (at < count ? `n${at}` : "");
  const apps = Array.from({ length: count }, (_, at) => {
    const place = [at % 20, Math.floor(at / 20)];
    if (at === 0) return start(name(1));
    if (at === count - 1) return step(name(at), [3, 0.5], [], "interval", { interval: 600 });
    if (at % 5 === 2) return decision(name(at), place, name(at + 1), name(at + 2));
    return step(name(at), place, [name(at + 1)].filter(Boolean));
  });
  return { name: "Big", desc: "", engine: "standard", apps };
}

async function measure(page, name, action) {
  await page.waitForTimeout(300);
  await page.evaluate(() => {
    const frames = (window.frameTimes = []);
    const note = (time) => window.frameTimes === frames && frames.push(time) && requestAnimationFrame(note);
    requestAnimationFrame(note);
  });
  const chromium = page.context().browser();
  await chromium.startTracing(page, { categories: ["toplevel", "disabled-by-default-devtools.timeline"] });
  await action();
  await page.waitForTimeout(300);
  const frames = await page.evaluate(() => window.frameTimes.splice(0));
  const { traceEvents } = JSON.parse(await chromium.stopTracing());
  const pageThreads = traceEvents.filter(({ args }) => args?.name === "CrRendererMain");
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => name === "RunTask" && pageThreads.some((one) => one.pid === pid && one.tid === tid),
  );
  const figures = [
    Math.max(...tasks.map(({ dur = 0 }) => dur / 1000)),
    Math.max(...tasks.map(({ tdur = 0 }) => tdur / 1000)),
    Math.max(...frames.slice(1).map((time, at) => time - frames[at])),
  ];
  console.log(name.padEnd(44), ...figures.map((figure) => figure.toFixed(0).padStart(8)));
}

async function drag(page, [x, y], [byX, byY]) {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + byX, y + byY, { steps: 12 });
  await page.mouse.move(x + byX / 10, y + byY / 10, { steps: 12 });
  await page.mouse.up();
}

async function moveThings(page, title) {
  const box = () => page.locator('[data-id="n21"]').boundingBox();
  // A gesture that moves nothing would be fast, too.
  const moving = async (name, gesture) => {
    const before = await box();
    await measure(page, `${title}: ${name}`, () => gesture(before));
    const after = await box();
    if (before.x === after.x && before.width === after.width) throw new Error(`${name} has moved nothing`);
  };
  const middle = ({ x, y, width, height }) => [x + width / 2, y + height / 2];
  const below = ({ x, y, width, height }) => [x + width / 2, y + height * 1.9];
  await moving("panning", (node) => drag(page, below(node), [-300, -200]));
  await moving("zooming", async () => {
    for (const by of [-100, -100, -100, -100, 100, 100, 100, 90]) await page.mouse.wheel(0, by);
  });
  await moving("dragging one", (node) => drag(page, middle(node), [200, 40]));
  // More than these move as outlines.
  await page.locator("[data-id]").evaluateAll((all) => {
    for (const node of all.slice(0, 80)) node.dispatchEvent(new KeyboardEvent("keydown", { key: " " }));
  });
  await page.getByText("80 selected").waitFor();
  await moving("dragging 80", (node) => drag(page, middle(node), [200, 100]));
  await measure(page, `${title}: selecting all`, () => page.keyboard.press("Control+A"));
  await moving("dragging all", (node) => drag(page, middle(node), [200, 100]));
  await page.mouse.click(...below(await box()));
  for (let steps = 0; steps < 3; ++steps) await page.keyboard.press("Control+Z");
}

const server = await startServer();
const browser = await openBrowser(server);
try {
  const { id } = await (await administrator(server)).post("/v1/workflow/create", bigWorkflow());
  const page = await browser.administrator({ viewport: { width: 1280, height: 800 } });
  await page.goto("/");
  await page.getByRole("heading", { name: "Hello, quenrift" }).waitFor();
  await (await page.context().newCDPSession(page)).send("Emulation.setCPUThrottlingRate", { rate: slowdown });

  const begun = performance.now();
  await page.goto(`/#/workflow/${id}`);
  await page.locator('[data-id="n21"]').waitFor();
  console.log(`${count} nodes open after ${(performance.now() - begun).toFixed(0)} ms`);
  console.log("".padEnd(44), ...["task ms", "work ms", "frame ms"].map((title) => title.padStart(8)));

  const showAll = async () => {
    await page.getByRole("button", { name: "Show everything" }).click();
    await page.waitForTimeout(500);
  };
  await moveThings(page, "near");
  await showAll();
  await moveThings(page, "all in view");

  await page.reload();
  await page.getByRole("button", { name: "Test", exact: true }).click();
  await page.locator(`[data-id="n${count - 1}"] .spinner`).waitFor();
  await moveThings(page, "during a run, near");
  await showAll();
  await moveThings(page, "during a run, all in view");
} finally {
  await browser.close();
  await server.stop();
}
