// Bundles the shell into build/desktop/, beside the server that it loads.
import { dirname, join, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

const root = fileURLToPath(new URL(".", import.meta.url));
const server = join(root, "../src");
const outDir = join(root, "../build/desktop");

/** What the shell imports of the server stays the server's own: both run in one process. */
const builtServer = {
  name: "built-server",
  enforce: "pre",
  resolveId(name, importer) {
    if (!importer || !name.startsWith(".")) return null;
    const path = relative(server, resolve(dirname(importer), name));
    if (path.startsWith("..")) return null;
    return { id: `../${path.replaceAll("\\", "/").replace(/\.ts$/, ".js")}`, external: true };
  },
};

const shared = { root, configFile: false, logLevel: "warn" };
/** The runtime brings itself along, and where only the server runs, it isn't installed. */
const rolldownOptions = { external: ["electron"] };

await build({
  ...shared,
  publicDir: "static",
  plugins: [builtServer],
  build: { outDir, emptyOutDir: true, ssr: "main.ts", target: "node22", sourcemap: true, rolldownOptions },
});

// Sandboxed pages load a single CommonJS file, which can ask for nothing but the runtime.
for (const bridge of ["login", "console"])
  await build({
    ...shared,
    publicDir: false,
    build: {
      outDir,
      emptyOutDir: false,
      minify: false,
      lib: { entry: `bridges/${bridge}.ts`, formats: ["cjs"], fileName: () => `${bridge}Bridge.cjs` },
      rolldownOptions,
    },
  });
