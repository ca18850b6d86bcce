// The preview of a text shows what a run makes of it: both sides follow one table.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { load, pathTo } from "./modules.mjs";

const cases = JSON.parse(readFileSync(pathTo("src/engine/parameters/escaping_cases.json"), "utf8"));

test("a value enters the preview as it enters the text", async () => {
  const { fillText, escapingFor } = await load("workflow/values/escaping");
  const contentTypes = Object.keys(cases).filter((kind) => kind.includes("/"));
  for (const kind of ["json", "none", "url", ...contentTypes])
    for (const [text, value, result] of cases[kind]) {
      const escaping = kind.includes("/") ? escapingFor(kind) : kind === "json" ? "" : kind;
      const filled = fillText(text, Array(3).fill(value), escaping);
      assert.equal(filled.leadsUp ? null : filled.text, result, `${text} with ${value}`);
    }
});

test("the preview of a request's body follows the headers", async () => {
  const { escapingOf } = await load("workflow/values/preview");
  const headers = '{"Accept": "text/xml", "content-type": "application/{{a.output.0}}; charset=utf-8"}';
  const of = (setting) => escapingOf(setting, { headers }, () => "soap+xml");
  assert.deepEqual([of({ typedBy: "headers" }), of({ escaping: "url" })], ["xml", "url"]);
});

test("a script's author reads how to get lists and numbers out of texts", async () => {
  const { unreadValue } = await load("workflow/values/unread");
  const hint = (code, value, language = "javascript") => {
    const { reader, toNumber } = unreadValue(code, language, () => value) ?? {};
    return [reader, toNumber];
  };
  const code = "const rows = `{{find.output.0.rows}}`;";
  assert.deepEqual(hint(code, [{ amount: "-12.5" }]), ["JSON.parse", "Number"]);
  assert.deepEqual(hint(code, [{ amount: 12.5, due: "2026-03-02" }]), ["JSON.parse", undefined]);
  assert.deepEqual(hint('rows = "{{find.output.0.rows}}"', [{ amount: "7" }], "python"), ["json.loads", "float"]);
  assert.deepEqual(hint("JSON.parse(`{{find.output.0.rows}}`)", [{ amount: "7" }]), [undefined, undefined]);
});

test("the editor finds the expressions that the server does", async () => {
  const { expressionsIn } = await load("workflow/values/expression");
  const cases = JSON.parse(readFileSync(pathTo("src/workflows/document/expression_cases.json"), "utf8"));
  for (const [text, pieces] of Object.entries(cases))
    assert.deepEqual(
      expressionsIn(text),
      [...pieces.matchAll(/<(.*?)>/g)].map(([, expression]) => expression),
      text,
    );
});

test("names in any script are picked as they are, and read whichever way their accents are written", async () => {
  const { evaluate, maybePart, partsFor } = await load("workflow/values/expression");
  const names = ["Grundfläche", "Größe", "姓名", "مُحَمَّد", "Telefax", "Tel.", "金额（万元）", "金额（元）", "A/B", "A&B"];
  const parts = names.map(partsFor(names));
  assert.deepEqual(parts, [...names.slice(0, 5), "Tel*", "金额*万元*", "金额*元*", "", ""]);
  assert.ok(parts.slice(0, 8).every(maybePart));
  const value = { [names[1].normalize("NFD")]: 7 };
  assert.equal(evaluate("a.output.0.Größe", new Map([["a", [value]]])), 7);
});

test("blanks around an expression don't count", async () => {
  const { evaluate, expressionsIn, sourceOf } = await load("workflow/values/expression");
  const [number, price, ...others] = expressionsIn("{{ a }} {{a.output.0.Price }} {{\n}} {{ node_id() }} {{a/b}}");
  assert.deepEqual(others, ["", "node_id()"]);
  assert.equal(sourceOf(number), "a");
  assert.equal(evaluate(price, new Map([["a", [{ "Price ": 7 }]]])), 7);
  assert.deepEqual(expressionsIn(`{{${" a".repeat(50_000)}`), []);
});
