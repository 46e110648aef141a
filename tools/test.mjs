/*
 * Installs, checks types and style, and builds, stopping at the first failure; vitest then gets
 * the command's own arguments.
 */
import { spawnSync } from "node:child_process";
import { build, install, root, run } from "./prepare.mjs";

install();
run("npx", "tsc");
run("npx", "tsc", "-p", "web");
run("npx", "biome", "check", "--error-on-warnings");
build();
const { status } = spawnSync("npx", ["vitest", "run", ...process.argv.slice(2)], {
  cwd: root,
  stdio: "inherit",
  shell: process.platform === "win32",
});
process.exit(status ?? 1);
