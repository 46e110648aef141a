import { spawnSync } from "node:child_process";
import { createRequire } from "node:module";
import { join } from "node:path";
import { build, install, root } from "./prepare.mjs";

install();
fetchRuntime();
build();
process.env.ENV_FILE ||= "build";
process.env.APP_DATA_DIR ||= join(root, "data");
const program = createRequire(import.meta.url)("electron");
const { status } = spawnSync(program, [root], { stdio: "inherit" });
process.exit(status ?? 1);

/** The package installs without its program, and brings a step that fetches it unless it is there already. */
function fetchRuntime() {
  const step = join(root, "node_modules/electron/install.js");
  const { status, stderr } = spawnSync(process.execPath, [step], { encoding: "utf8" });
  if (status === 0) return;
  const [reason] = stderr.match(/^.*Error.*$/m) ?? ["no reason is given"];
  console.error(`The runtime of the desktop program can't be fetched (${reason}).`);
  process.exit(1);
}
