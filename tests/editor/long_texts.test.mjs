// What strangers send and models write is read in the browser of whoever opens it. Nothing in it may hold that up.
import assert from "node:assert/strict";
import { test } from "node:test";
import { administrator } from "../api/people.mjs";
import { expectVisible, openBrowser } from "./browser.mjs";
import { startServer } from "../support/server.mjs";
import { load, quickly } from "./modules.mjs";

test("no text takes longer to read than its length explains", async () => {
  const { absent, evaluate, expressionsIn, partsFor } = await load("workflow/values/expression");
  const { writtenJson } = await load("workflow/values/json");
  const { fillText } = await load("workflow/values/escaping");
  const { preview } = await load("workflow/values/preview");
  const { writeXml } = await load("workflow/values/xml");
  const { parameterProblem } = await load("workflow/values/commandParameters");
  const { findAddresses } = await load("notices/addresses");
  const { titleIn } = await load("pages/toolMarket/skillText");
  const { splitVariables } = await load("pages/toolMarket/commandLine");
  const { describeSchedule } = await load("workflow/values/scheduleWords");
  const { toEntry, inWords } = await load("workflow/forms/answers");
  const { faultOf, rewording } = await load("designer/editing");

  const keys = Array.from({ length: 1000 }, (_, at) => `${"/a".repeat(500)}/${at}`);
  const values = Array.from({ length: 50_000 }, (_, at) => `choice ${at}`);
  const field = { __vModel__: "some", __config__: { label: "Some", tag: "el-checkbox-group", renderKey: "1" } };
  field.__config__.defaultValue = values;
  field.options = values;
  const form = { fields: [field] };
  const cases = {
    "an expression that never ends": [() => expressionsIn(`{{${" ".repeat(200_000)}`), []],
    "keys like patterns": [() => keys.map(partsFor(keys)).every(Boolean), true],
    "accents in the wrong order": [
      () => evaluate("a.output.0.é", new Map([["a", [{ [`a${"\u0301\u0323".repeat(100_000)}`]: 7 }]]])),
      absent,
    ],
    "code that never ends": [() => writtenJson(`\`\`\`${"\n".repeat(5000)}x`), undefined],
    "comments that never end": [() => writeXml("<!--".repeat(100_000), "<a>").length, 700_000],
    "tags that never end": [() => writeXml("1", "<".repeat(200_000)), "1"],
    "quotes that never end": [() => fillText(`"${'\\"'.repeat(100_000)}{{a}}`, ["1"], "lua").text.length, 200_002],
    "thousands of values": [() => preview('"{{a}}"'.repeat(20_000), () => "1").text, "…"],
    "digits without end": [
      () => parameterProblem([{ short: "n", type: "Float", default_value: `${"1".repeat(100_000)}x` }]).length > 0,
      true,
    ],
    "an address of punctuation": [
      () => findAddresses(`http://a${"!".repeat(100_000)}%${"!".repeat(100_000)}`, {}).length,
      2,
    ],
    "a name with a gap": [() => titleIn(`---\nname: x${"\t".repeat(100_000)}y\n---\n`).length, 100_002],
    "a variable with a gap": [() => splitVariables(`A=x${" ".repeat(100_000)}y`).A.length, 100_002],
    "a schedule for centuries": [() => describeSchedule("0 1-30000000 * * *"), ""],
    "thousands of choices": [() => toEntry(field, values).length, 50_000],
    "thousands of answers": [() => inWords(field, values).split("\n").length, 50_000],
    "a field with thousands of choices": [() => faultOf(form, field), undefined],
    "thousands of choices renamed": [
      () => rewording(field)(form, [...values].reverse()).fields[0].__config__.defaultValue.length,
      50_000,
    ],
  };
  for (const [name, [read, expected]] of Object.entries(cases)) assert.deepEqual(quickly(name, read), expected, name);
});

test("neither a stranger's call nor a form with thousands of choices stops the page", async (context) => {
  const server = await startServer();
  context.after(() => server.stop());
  const browser = await openBrowser(server);
  context.after(() => browser.close());
  const admin = await administrator(server);
  const options = Array.from({ length: 50_000 }, (_, at) => ({ label: `Choice ${at}`, value: at }));
  const field = { __vModel__: "one", __config__: { label: "One", tag: "el-select" }, __slot__: { options } };
  const form = await admin.post("/v1/form/add", { name: "Long", jsonStr: JSON.stringify({ fields: [field] }) });
  const node = (instId, template, connections, parameters) => ({
    instId,
    name: instId,
    template,
    connections,
    parameters,
  });
  const { id, triggerUrl } = await admin.post("/v1/workflow/create", {
    name: "Call",
    desc: "",
    engine: "standard",
    enabled: true,
    apps: [
      node("call", "sync-api", ["answer"], { method: "POST", module: "a", function: "b", login_verification: "None" }),
      node("answer", "workflow-output", [], { workflow_output: "ok" }),
    ],
  });
  const accents = "\u0301".repeat(100_000);
  const sent = {
    [`${"/a".repeat(14)}/c`]: 1,
    [`${"a".repeat(80)}b`]: 2,
    [accents]: 3,
    accents,
    links: "[a](".repeat(20_000),
  };
  assert.equal((await fetch(triggerUrl, { method: "POST", body: JSON.stringify(sent) })).status, 200);

  const page = await browser.administrator();
  await page.goto(`/#/workflow/${id}`);
  await page.locator('[data-id="answer"]').click();
  await page.getByRole("button", { name: "Insert a value" }).click();
  await page.getByRole("treeitem", { name: "/a/a" }).click();
  await expectVisible(page.locator(".value-token"));

  const designer = await browser.administrator();
  await designer.goto(`/#/editor?uid=${form.uid}`);
  await designer.getByRole("button", { name: "One (Choice)" }).click();
  await expectVisible(designer.getByLabel("Choices"));
});
