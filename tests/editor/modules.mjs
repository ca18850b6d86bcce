// Modules of the editor that need no page, for tests of their functions.
import assert from "node:assert/strict";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";

const { build } = createRequire(new URL("../../web/package.json", import.meta.url))("esbuild");
export const pathTo = (file) => fileURLToPath(new URL(`../../${file}`, import.meta.url));

// Some look at the page as soon as they are loaded.
globalThis.document ??= { querySelectorAll: () => [], createElement: () => ({}) };
globalThis.addEventListener ??= () => {};

// `name` is that of a file in web/src, without its ending.
export async function load(name) {
  const { outputFiles } = await build({
    entryPoints: [pathTo(`web/src/${name}.ts`)],
    bundle: true,
    format: "esm",
    write: false,
  });
  return import(`data:text/javascript,${encodeURIComponent(outputFiles[0].text)}`);
}

// In ms of this process alone, so other work on the machine hardly counts. What is tested with it takes some tens, and took
// many seconds where the time grew faster than what was read.
const most = 1500;

export function quickly(name, read) {
  const before = process.cpuUsage();
  const result = read();
  const { user, system } = process.cpuUsage(before);
  assert.ok(user + system < most * 1000, `${name} took ${Math.round((user + system) / 1000)} ms`);
  return result;
}
