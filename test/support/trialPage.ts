import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";

/** Builds the page that tries the widgets, and gives the folder with its files. */
export async function buildTrialPage(): Promise<string> {
  const outDir = join(tmpdir(), `tessaro-trial-${process.pid}`);
  await build({
    logLevel: "error",
    build: { outDir, rolldownOptions: { input: "web/widgets/trial/index.html" } },
  });
  return outDir;
}
