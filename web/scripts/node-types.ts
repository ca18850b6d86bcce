import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";

const folder = fileURLToPath(new URL("../../src/nodes", import.meta.url));
const name = "virtual:node-types";

const read = (file: string) => JSON.parse(readFileSync(join(folder, file), "utf8"));
const isShared = (file: string) => file.endsWith("shared_settings.json");

// With the shared settings filled in, as src/workflows/document/node_types.cpp does it.
function readTypes(files: string[]) {
  const shared = Object.assign({}, ...files.filter(isShared).map(read));
  const resolve = ({ use, ...own }: { use?: string }) => {
    if (use && !shared[use]) throw new Error(`unknown shared setting "${use}"`);
    return use ? { ...shared[use], ...own } : own;
  };
  return files
    .filter((file) => !isShared(file))
    .map(read)
    .map((type) => ({ ...type, settings: type.settings?.map(resolve) }));
}

// The descriptions that stand beside the nodes' sources, as one module: "types", and "icons" with the icons they name.
// The server is built from the same files, so both sides check the same.
export function nodeTypes(): Plugin {
  return {
    name: "node-types",
    resolveId: (id) => (id === name ? `\0${name}` : undefined),
    load(id) {
      if (id !== `\0${name}`) return;
      const files = (readdirSync(folder, { recursive: true }) as string[]).filter((file) => file.endsWith(".json"));
      for (const file of files) this.addWatchFile(join(folder, file));
      const types = readTypes(files.sort());
      const icons = [...new Set(types.map((type) => type.ico))].sort().join(", ");
      return `
        import { ${icons} } from "@element-plus/icons-vue";
        export const icons = { ${icons} };
        export const types = JSON.parse(${JSON.stringify(JSON.stringify(types))});`;
    },
  };
}
