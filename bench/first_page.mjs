// How long a browser that has nothing in its cache takes to show a page, and how much it fetches for it.
import { openBrowser } from "../tests/editor/browser.mjs";
import { fillProject } from "../tests/editor/busy_project.mjs";
import { startServer } from "../tests/support/server.mjs";

const pages = [
  ["sign-in", "person", "/", "input[type=password]"],
  ["home", "administrator", "/", "main h1"],
  ["workflows", "administrator", "/#/workflow_list", ".rows tbody tr"],
  ["executions", "administrator", "/#/execution_list", ".rows tbody tr"],
  ["overview", "administrator", "/#/run_overview", ".chart svg"],
];

// Runs in the page: notes when the first frame with the element has been drawn.
function watchFor(selector) {
  const look = () =>
    requestAnimationFrame(() =>
      document.querySelector(selector) ? setTimeout(() => (window.shown = performance.now())) : look(),
    );
  look();
}

const server = await startServer();
const browser = await openBrowser(server);
try {
  await fillProject(server);
  for (const [name, who, address, selector] of pages) {
    const times = [];
    let files;
    for (let round = 0; round < 5; ++round) {
      const page = await browser[who]();
      await page.addInitScript(watchFor, selector);
      await page.goto(address, { waitUntil: "networkidle" });
      times.push(await (await page.waitForFunction("window.shown")).jsonValue());
      files = await page.evaluate(() => performance.getEntries().flatMap((entry) => entry.transferSize ?? []));
      await page.context().close();
    }
    const kilobytes = Math.round(files.reduce((sum, bytes) => sum + bytes) / 1000);
    const median = Math.round(times.sort((one, other) => one - other)[2]);
    console.log(`${name}: shown after ${median} ms, ${kilobytes} KB in ${files.length} requests`);
  }
} finally {
  await browser.close();
  await server.stop();
}
