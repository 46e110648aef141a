import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** The folder with package.json, from the sources and from the build alike. */
export const serverRoot = findRoot(dirname(fileURLToPath(import.meta.url)));

/** Where `config.json`, the database, uploads, logs and external language files lie. */
export function runtimeDir(): string {
  if (!isBuildRun()) return serverRoot;
  return process.env.APP_DATA_DIR || dirname(process.execPath);
}

/** An installed system, as opposed to a developer's run out of the sources. */
export function isBuildRun(): boolean {
  return (process.env.ENV_FILE || "build") === "build";
}

function findRoot(folder: string): string {
  return existsSync(join(folder, "package.json")) ? folder : findRoot(dirname(folder));
}
