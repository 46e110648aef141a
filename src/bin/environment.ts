import { join } from "node:path";
import { parseEnv } from "node:util";
import type { Log } from "../utils/logger.ts";
import { runtimeDir, serverRoot } from "../utils/runtimeDir.ts";
import { readText } from "../utils/textFile.ts";
import { loadConfig } from "./config.ts";

/**
 * Builds the process environment from its three layers. `config.json` wins over the environment and over the
 * environment file; only `DB_DIR` is the other way round.
 */
export function loadEnvironment(log: Log): void {
  const env = process.env;
  const ownDirectory = env.DB_DIR;
  env.ENV_FILE ||= "build";
  readEnvironmentFile(env.ENV_FILE, log);
  const directory = env.DB_DIR;

  for (const [key, value] of Object.entries(loadConfig(runtimeDir(), log))) env[key] = String(value);

  if (!directory) return;
  env.DB_DIR = directory;
  log.info(`DB_DIR is taken from ${ownDirectory ? "process environment" : "env file"}: [${directory}]`);
}

/** The variables of the file replace none that are set already. */
function readEnvironmentFile(name: string, log: Log): void {
  try {
    const assignments = parseEnv(readText(join(serverRoot, "env", `${name}.env`)));
    for (const [key, value] of Object.entries(assignments)) process.env[key] ??= value;
    log.debug(`Load env file: [${name}]`);
  } catch (error) {
    log.warn(`Env file [${name}] is not read: ${(error as Error).message}`);
  }
}
