/*
 * Prepares and builds the desktop program, runs it in the foreground, and ends with its exit
 * status.
 */
import { spawnSync } from "node:child_process";
import { createRequire } from "node:module";
import { join } from "node:path";
import { build, fetchRuntime, install, root } from "./prepare.mjs";

install("desktop");
fetchRuntime();
build();
// Values that the caller has set are kept.
process.env.ENV_FILE ||= "build";
process.env.APP_DATA_DIR ||= join(root, "data");
/**
 * Outside of Electron, this package exports the path of its executable.
 */
const program = createRequire(import.meta.url)("electron");
const { status } = spawnSync(program, [root], { stdio: "inherit" });
// The status is null when a signal ended the program, or when it couldn't start.
process.exit(status ?? 1);
