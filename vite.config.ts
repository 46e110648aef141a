import { readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { defineConfig, type Plugin } from "vite";

const web = fileURLToPath(new URL("web", import.meta.url));
const screens = readdirSync(join(web, "screens"));

/** Pages that nobody is signed in on have neither header nor menu. */
const withoutHeader = ["login"];

/**
 * Each folder of `web/screens` is one page: `screens/login` becomes `/login.html`. Its `index.html` holds only what
 * is the page's own, its `index.ts` is the script.
 */
function pages(): Plugin {
  return {
    name: "pages",
    enforce: "post",
    transformIndexHtml: {
      order: "pre",
      handler(content, { filename }) {
        const body = withoutHeader.includes(nameOf(filename)) ? content : frame("page", { content });
        return frame("document", { body });
      },
    },
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle))
        if (file.fileName.endsWith(".html")) file.fileName = `${nameOf(file.fileName)}.html`;
    },
  };
}

function nameOf(file: string): string {
  return basename(dirname(file));
}

function frame(name: string, parts: Record<string, string>): string {
  return readFileSync(join(web, "frame", `${name}.html`), "utf8").replace(
    /%(\w+)%/g,
    (_place, part) => parts[part] ?? "",
  );
}

export default defineConfig({
  root: web,
  publicDir: "static",
  // The login leads back to a page of ours, and to nothing else.
  define: { PAGES: JSON.stringify(screens.map((name) => `/${name}.html`)) },
  build: {
    outDir: "../public",
    emptyOutDir: true,
    rolldownOptions: { input: screens.map((name) => join(web, "screens", name, "index.html")) },
  },
  plugins: [pages()],
});
