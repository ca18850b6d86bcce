import { createHash } from "node:crypto";
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { gzipSync } from "node:zlib";
import vue from "@vitejs/plugin-vue";
import { defineConfig, type Plugin } from "vite";
import { nodeTypes } from "./scripts/node-types";

// Element's parts by the folders of their sources, where a folder holds more than one.
const parts: Record<string, string> = {
  "dropdown-item": "dropdown",
  "dropdown-menu": "dropdown",
  option: "select",
  "option-group": "select",
  "radio-group": "radio",
};

// Loads the style sheet of each Element component beside the module that imports the component, and the component from
// its own folder: then each page brings what it uses, and no more.
function elementParts(): Plugin {
  const imports = /import\s*\{([^}]*)\}\s*from\s*["']element-plus["'];?/g;
  let building = false;
  return {
    name: "element-parts",
    configResolved: ({ command }) => {
      building = command === "build";
    },
    transform(code, id) {
      if (id.includes("node_modules")) return;
      const names = [...code.matchAll(imports)].flatMap((match) => match[1].match(/\bEl[A-Z]\w*/g) ?? []);
      if (names.length === 0) return;
      const folders = names.map((name) =>
        name
          .slice(2)
          .replace(/(?!^)[A-Z]/g, "-$&")
          .toLowerCase(),
      );
      const styles = [...new Set(folders)].map((folder) => `import 'element-plus/es/components/${folder}/style/css';`);
      const components = names.map(
        (name, at) =>
          `import { ${name} } from 'element-plus/es/components/${parts[folders[at]] ?? folders[at]}/index.mjs';`,
      );
      const rest = building ? [code.replace(imports, ""), ...components] : [code];
      return { code: [...rest, ...styles].join("\n"), map: null };
    },
  };
}

// The server sends these twins as they are, so it never compresses a script or a style sheet itself.
function gzipTwins(): Plugin {
  let folder = "";
  return {
    name: "gzip-twins",
    apply: "build",
    configResolved(config) {
      folder = join(config.root, config.build.outDir);
    },
    closeBundle() {
      for (const sub of ["js", "css", "libs"]) {
        for (const name of readdirSync(join(folder, sub))) {
          const file = join(folder, sub, name);
          writeFileSync(`${file}.gz`, gzipSync(readFileSync(file), { level: 9 }));
        }
      }
    },
  };
}

// Markup from a stranger's text that gets into a page, past the sanitiser, runs no script and loads nothing from elsewhere.
// This stands in the page itself, so it holds behind every proxy, too.
function contentPolicy(): Plugin {
  const hashOf = (script: string) => `'sha256-${createHash("sha256").update(script).digest("base64")}'`;
  return {
    name: "content-policy",
    transformIndexHtml: {
      order: "post",
      handler(html) {
        const inline = [...html.matchAll(/<script>(.*?)<\/script>/gs)].map(([, script]) => hashOf(script));
        const policy = [
          "default-src 'self'",
          `script-src 'self' ${inline.join(" ")}`,
          "style-src 'self' 'unsafe-inline'",
          "img-src 'self' data: blob:",
          "object-src 'none'",
          "base-uri 'none'",
          "form-action 'self'",
        ];
        const attrs = { "http-equiv": "Content-Security-Policy", content: policy.join("; ") };
        return [{ tag: "meta", attrs, injectTo: "head-prepend" }];
      },
    },
  };
}

// Browsers show nothing of what stands behind a style sheet that is on its way. So the sign that the page is opening comes
// first. The scripts wait for the style sheet all the same.
function signFirst(): Plugin {
  return {
    name: "sign-first",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler(html) {
        const [sheet] = html.match(/ *<link rel="stylesheet"[^>]*>\n/)!;
        return html.replace(sheet, "").replace("  </body>", `${sheet}  </body>`);
      },
    },
  };
}

// The bundle has a second entrance, which shows the same editor.
function previewPage(): Plugin {
  return {
    name: "preview-page",
    writeBundle: ({ dir }) => copyFileSync(join(dir!, "index.html"), join(dir!, "preview.html")),
  };
}

// Each file is a round trip, also for a browser that has it already. So what everybody sees first comes in one piece,
// and what most other pages are made of in a second one.
function largePieces() {
  let first: Set<string> | undefined;
  return (
    id: string,
    { getModuleInfo }: { getModuleInfo: (id: string) => { importedIds: readonly string[] } | null },
  ) => {
    if (!first) {
      first = new Set([fileURLToPath(new URL("src/main.ts", import.meta.url))]);
      for (const module of first) for (const imported of getModuleInfo(module)?.importedIds ?? []) first.add(imported);
    }
    if (first.has(id)) return "main";
    return /\/web\/src\/(api|forms|lists)\//.test(id) ? "parts" : undefined;
  };
}

// The large libraries, which come only when a page needs them.
const libraries = /node_modules\/(@codemirror|@lezer|echarts)\//;

const server = process.env.QUENRIFT_URL ?? "http://127.0.0.1:9981";

export default defineConfig({
  base: "./",
  plugins: [vue(), elementParts(), nodeTypes(), contentPolicy(), signFirst(), gzipTwins(), previewPage()],
  build: {
    target: "es2022",
    // Safari knows some properties only by a name of its own, which the build adds for it.
    cssTarget: ["es2022", "safari16.4"],
    assetsInlineLimit: 0,
    // The charts, which only the pages that draw some load.
    chunkSizeWarningLimit: 600,
    modulePreload: { polyfill: false },
    rollupOptions: {
      output: {
        entryFileNames: "js/[name]-[hash].js",
        chunkFileNames: ({ name, moduleIds }) =>
          `${moduleIds.some((id) => libraries.test(id)) ? "libs" : "js"}/${name.split(".")[0]}-[hash].js`,
        manualChunks: largePieces(),
        assetFileNames: ({ names }) => {
          const folder = { css: "css", woff2: "fonts" }[names[0].split(".").pop()!] ?? "img";
          return `${folder}/[name]-[hash][extname]`;
        },
      },
    },
  },
  server: {
    // The message catalogues lie beside the server's sources.
    fs: { allow: [".."] },
    proxy: { "/v1": server },
  },
});
