import { readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { defineConfig, type Plugin } from "vite";

const web = fileURLToPath(new URL("web", import.meta.url));
const screens = readdirSync(join(web, "screens"));

/** Each folder of `web/screens` is one page: `screens/login/index.html` becomes `/login.html`. */
function pagesAtTop(): Plugin {
  return {
    name: "pages-at-top",
    enforce: "post",
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle))
        if (file.fileName.endsWith(".html")) file.fileName = `${basename(dirname(file.fileName))}.html`;
    },
  };
}

export default defineConfig({
  root: web,
  publicDir: false,
  build: {
    outDir: "../public",
    emptyOutDir: true,
    rolldownOptions: { input: screens.map((name) => join(web, "screens", name, "index.html")) },
  },
  plugins: [pagesAtTop()],
});
