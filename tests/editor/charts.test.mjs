import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { endOfRun, node, until } from "../api/trials.mjs";
import { startDropbox } from "../support/dropbox.mjs";
import { startServer } from "../support/server.mjs";
import { expectVisible, openBrowser } from "./browser.mjs";

let dropbox;
let server;
let browser;
let owner;
let cred;
before(async () => {
  dropbox = await startDropbox();
  server = await startServer({ settings: dropbox.settings });
  browser = await openBrowser(server);
  owner = await administrator(server);
  const account = { name: "d", template: "dropbox-access-token", parameters: { access_token: dropbox.token } };
  cred = await owner.post("/v1/credential/create", account);
});
after(async () => {
  dropbox?.stop();
  await browser?.close();
  await server?.stop();
});

test("a chart that was sent away opens without a connection, and its texts stay texts", async () => {
  const title = '</script><img src=x onerror="alert(1)"> größer 📈';
  const series = [{ type: "bar", data: [3, 7] }];
  const options = { title: { text: title }, xAxis: { data: ["a", "b"] }, yAxis: {}, series };
  const apps = [
    node("start", "start-trigger", {}, "draw"),
    node("draw", "json-to-echarts", { json: JSON.stringify(options), format: "html" }, "send"),
    node("send", "upload-file-to-dropbox", { cred, local_filepath: "{{draw.output.0.FilePath}}" }),
  ];
  await owner.post("/v1/workflow/test", { name: "Chart", desc: "", engine: "standard", apps });
  await until(() => dropbox.files.size === 1, "nothing arrives");

  const page = await browser.person({ offline: true, viewport: { width: 390, height: 600 } });
  await page.setContent([...dropbox.files.values()][0].toString());
  const drawn = await page.evaluate(() => {
    const chart = echarts.getInstanceByDom(document.getElementById("chart"));
    const paper = document.querySelector("canvas");
    const colours = new Uint32Array(paper.getContext("2d").getImageData(0, 0, paper.width, paper.height).data.buffer);
    return { title: chart.getOption().title[0].text, colours: new Set(colours).size, width: chart.getWidth() };
  });
  assert.deepEqual([drawn.title, await page.title(), drawn.width], [title, title, 390]);
  assert.ok(drawn.colours > 10, "the page is empty");
});

test("a run names the files that it couldn't send", async () => {
  await owner.post("/v1/file/update", { filename: "sales.csv", key: "sales.csv", content: "a\n1\n" });
  const apps = [
    node("start", "start-trigger", {}, "send"),
    node("send", "upload-file-to-dropbox", { cred, local_filepath: "sales.csv\ngone.csv" }),
  ];
  const { uid } = await owner.post("/v1/workflow/test", { name: "Sales", desc: "", engine: "standard", apps });
  assert.equal((await endOfRun(owner, uid)).status, "done");
  assert.ok([...dropbox.files.keys()].includes("/sales.csv"));
  const page = await browser.administrator();
  await page.goto(`/#/execution/${uid}`);
  await expectVisible(page.getByText("“gone.csv” wasn’t uploaded: there is no such file"));
});
