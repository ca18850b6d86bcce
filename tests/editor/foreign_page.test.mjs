import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import { test } from "node:test";
import { administrator, colleague, password } from "../api/people.mjs";
import { node } from "../api/trials.mjs";
import { withEditor } from "./browser.mjs";

let server;
let browser;
withEditor((editor) => ({ server, browser } = editor));

// Serves one page on another port of the server's host. Resolves to its address.
async function serve(t, html) {
  const foreign = createServer((_, response) => response.setHeader("Content-Type", "text/html").end(html));
  foreign.listen(0, "127.0.0.1");
  t.after(() => foreign.close().closeAllConnections());
  await once(foreign, "listening");
  return `http://${new URL(server.url).hostname}:${foreign.address().port}/`;
}

test("a page on another port can't act as the signed-in user, and its link to an invitation only asks", async (t) => {
  const admin = await administrator(server);
  const ann = await colleague(server, admin, "ann");
  const { url: invitation } = await ann.post("/v1/project/createInviteUrl", { uuid: ann.project });
  const hasJoined = async () => !(await admin.post("/v1/user/info", {}, { Project: ann.project })).error;

  const address = await serve(t, `<img src="${invitation}"><a href="${invitation}">Join</a>`);
  const page = await browser.administrator();
  const ask = () =>
    page.evaluate(async (url) => {
      const answer = await fetch(`${url}/v1/user/info?project=0`, { method: "POST", credentials: "include" });
      const { user, error } = (await answer.json()).response;
      return user ?? error.code;
    }, server.url);

  await page.goto("/");
  assert.equal(await ask(), "quenrift");
  await page.goto(address);
  assert.equal(await ask(), "loginVerificationError");
  assert.equal(await hasJoined(), false, "by an image");
  await page.getByRole("link", { name: "Join" }).click();
  await page.getByRole("heading", { name: "ann invites you to Personal project of ann" }).waitFor();
  assert.equal(await hasJoined(), false, "by a link");
  await page.getByRole("button", { name: "Join" }).click();
  await page.getByRole("heading", { name: "Welcome to Personal project of ann" }).waitFor();
  assert.equal(await hasJoined(), true);
});

test("a page on another port can't sign its visitor in as somebody else", async (t) => {
  const admin = await administrator(server);
  await colleague(server, admin, "mallory");
  // A form sends JSON as plain text, when the "=" between name and value falls into a text.
  const name = JSON.stringify({ name: "mallory", password, lang: "" }).slice(0, -2);
  const address = await serve(
    t,
    `<form method="post" enctype="text/plain" action="${server.url}/v1/user/login">
       <input name='${name}' value='"}'><button>Win a prize</button>
     </form>`,
  );
  const page = await browser.administrator();
  await page.goto(address);
  await page.getByRole("button").click();
  await page.waitForURL(`${server.url}/v1/user/login`);
  assert.match(await page.textContent("body"), /permissionDenied/);
  await page.goto("/");
  await page.getByRole("button", { name: "quenrift" }).first().waitFor();
});

test("a page on another port can't frame the editor", async (t) => {
  const address = await serve(t, `<iframe src="${server.url}/"></iframe>`);
  const owner = await browser.administrator();
  const page = await owner.context().newPage(); // the refusal is no fault of the editor
  const refused = page.waitForEvent("console", { predicate: (message) => /frame-ancestors/.test(message.text()) });
  await page.goto(address);
  await refused;
  const editor = page.frames()[1];
  assert.equal(await editor.getByRole("main").count(), 0);
});

test("a stranger's markup in the editor runs no script and asks no other server", async (t) => {
  const admin = await administrator(server);
  const call = { method: "GET", module: "web", function: "script", login_verification: "None" };
  const { triggerUrl } = await admin.post("/v1/workflow/create", {
    name: "Script",
    desc: "",
    engine: "fast",
    enabled: true,
    apps: [
      node("call", "sync-api", call, "answer"),
      node("answer", "workflow-output", { workflow_output: "parent.taken.push('by an answer of this server')" }),
    ],
  });
  const path = new URL(triggerUrl).pathname;
  assert.match((await admin.send("GET", path)).body, /^parent/);

  const address = await serve(t, "");
  const page = await (await browser.administrator()).context().newPage(); // the refusals are no fault of the editor
  const answers = [];
  page.on("response", (answer) => answers.push(answer.url()));
  await page.goto("/");
  const taken = await page.evaluate(
    async (markup) => {
      window.taken = [];
      const box = document.body.appendChild(document.createElement("div"));
      box.innerHTML = markup;
      const seen = ([name, element]) => new Promise((resolve) => element.addEventListener(name, resolve));
      await Promise.all(
        Object.entries({ error: box.querySelector("img"), load: box.querySelector("iframe") }).map(seen),
      );
      return window.taken;
    },
    `<img src="${address}" onerror="taken.push('by a handler')">
     <iframe srcdoc="<script>parent.taken.push('by a script')</script><script src='${path}'></script>"></iframe>`,
  );
  assert.deepEqual(taken, []);
  assert.ok(!answers.includes(address));
});
