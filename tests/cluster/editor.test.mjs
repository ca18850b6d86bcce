// The editor in front of a cluster: each of its requests reaches the next process, so none may rely on its own memory.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { administrator } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { openBrowser, signIn } from "../editor/browser.mjs";
import { drawTestPublishAndCall } from "../editor/story.mjs";
import { startCluster } from "../support/cluster.mjs";
import { startProxy } from "../support/proxy.mjs";

let proxy;
let cluster;
let browser;

before(async () => {
  proxy = await startProxy();
  cluster = await startCluster({ roles: ["crontab", "worker", "both"], settings: proxy.settings, relays: false });
  proxy.servers = cluster.processes;
  browser = await openBrowser(proxy);
});

after(async () => {
  try {
    await browser?.close();
  } finally {
    proxy?.stop();
    await cluster?.stop();
  }
});

test("a newcomer draws, tests, publishes, calls and finds the run through a proxy before three processes", async (t) => {
  const page = await browser.person();
  await signIn(page, "quenrift", cluster.processes[0].password);
  const address = new URL(await drawTestPublishAndCall(t, page));

  assert.equal(address.origin, proxy.url);
  for (const server of cluster.processes) {
    const answer = await fetch(server.url + address.pathname, { method: "POST", body: '{"name": "Ada"}' });
    assert.equal(await answer.text(), "Hello Ada!", server.role);
  }
});

test("people read what a cluster doesn't run, and why it lets nobody in without Redis", async () => {
  const script = { language: "python3", code: "import time; time.sleep(999)", process_count: 1, type: "cmd" };
  const workflow = {
    name: "Watch",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [node("keep", "daemon", script)],
  };
  const { id } = await (await administrator(cluster.processes[0])).post("/v1/workflow/create", workflow);
  const page = await browser.person();
  await signIn(page, "quenrift", cluster.processes[0].password);
  await page.getByRole("link", { name: "Workflows" }).first().waitFor();
  for (const address of ["/#/workflow_list", `/#/workflow/${id}`]) {
    await page.goto(address);
    await page.getByText("where these scripts don’t run").waitFor();
    assert.equal(await page.getByText("fails to start").count(), 0);
  }

  await cluster.redis.kill();
  const stranger = await browser.person();
  await signIn(stranger, "quenrift", cluster.processes[0].password);
  await stranger.getByText("The server can’t check who you are at the moment").waitFor();
});
