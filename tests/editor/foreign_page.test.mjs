import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import { test } from "node:test";
import { administrator, colleague } from "../api/people.mjs";
import { withEditor } from "./browser.mjs";

let server;
let browser;
withEditor((editor) => ({ server, browser } = editor));

test("a page on another port can't act as the signed-in user, but its link to an invitation works", async (t) => {
  const admin = await administrator(server);
  const ann = await colleague(server, admin, "ann");
  const { url: invitation } = await ann.post("/v1/project/createInviteUrl", { uuid: ann.project });
  const hasJoined = async () => !(await admin.post("/v1/user/info", {}, { Project: ann.project })).error;

  const foreign = createServer((_, response) =>
    response.setHeader("Content-Type", "text/html").end(`<img src="${invitation}"><a href="${invitation}">Join</a>`),
  ).listen(0, "127.0.0.1");
  t.after(() => foreign.close().closeAllConnections());
  await once(foreign, "listening");

  const page = await browser.administrator();
  const ask = () =>
    page.evaluate(async (url) => {
      const answer = await fetch(`${url}/v1/user/info?project=0`, { method: "POST", credentials: "include" });
      const { user, error } = (await answer.json()).response;
      return user ?? error.code;
    }, server.url);

  await page.goto("/");
  assert.equal(await ask(), "quenrift");
  await page.goto(`http://${new URL(server.url).hostname}:${foreign.address().port}/`);
  assert.equal(await ask(), "loginVerificationError");
  assert.equal(await hasJoined(), false, "by an image");
  await page.getByRole("link", { name: "Join" }).click();
  await page.waitForURL(invitation);
  assert.equal(await hasJoined(), true);
});
