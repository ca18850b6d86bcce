// The editor in front of a cluster: each of its requests reaches the next process, so none may rely on its own memory.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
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
