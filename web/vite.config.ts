import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import vue from "@vitejs/plugin-vue";
import { defineConfig, type Plugin } from "vite";

// Loads the style sheet of each Element component beside the module that imports the component.
function elementStyles(): Plugin {
  const imports = /import\s*\{([^}]*)\}\s*from\s*["']element-plus["']/g;
  return {
    name: "element-styles",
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
      return { code: `${code}\n${styles.join("\n")}`, map: null };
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
      for (const sub of ["js", "css"]) {
        for (const name of readdirSync(join(folder, sub))) {
          const file = join(folder, sub, name);
          writeFileSync(`${file}.gz`, gzipSync(readFileSync(file), { level: 9 }));
        }
      }
    },
  };
}

const server = process.env.QUENRIFT_URL ?? "http://127.0.0.1:9981";

export default defineConfig({
  base: "./",
  plugins: [vue(), elementStyles(), gzipTwins()],
  build: {
    target: "es2022",
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rollupOptions: {
      output: {
        entryFileNames: "js/[name]-[hash].js",
        chunkFileNames: ({ name }) => `js/${name.split(".")[0]}-[hash].js`,
        // Each file is a round trip, also for a browser that has it already. So what everybody sees first comes in one
        // piece, with all that it needs, and what most other pages share in a second one.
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
