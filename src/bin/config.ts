/*
 * Builds the settings from the built-in defaults and `config.json`, and keeps that file complete.
 * Values from the file win over the defaults, and as soon as a key was lacking the whole table is
 * written back; a complete file only gets its access rights set. Trouble with reading leaves the
 * defaults in force and the file as it is, and trouble with writing is only logged, so the caller
 * gets a table in either case.
 */
import { randomBytes } from "node:crypto";
import { chmodSync, existsSync } from "node:fs";
import { join } from "node:path";
import type { Log } from "../utils/logger.ts";
import { OWNER_ONLY, replaceFile } from "../utils/replaceFile.ts";
import { readText } from "../utils/textFile.ts";

/**
 * The keys of `config.json` in the order of the file. They go from there into the process environment, where
 * their readers look.
 */
const defaults = {
  PORT: 5870,
  PROTOCOL: "http",
  PATH_HTTPS_KEY: "-",
  PATH_HTTPS_CERTIFICATE: "-",
  DB_DIR: "./db",
  DB_TYPE: "sqlite",
  DB_HOST: "localhost",
  DB_PORT: 5432,
  DB_NAME: "user",
  DB_USER: "user",
  DB_PASSWORD: "hbzt",
  LOG_LANGUAGE: "ru",
  SYS_LANGUAGE: "ru",
  DEVICE_MNG_LOG_LEVEL: 2,
  CONVERTER_LOG_LEVEL: 2,
  CONTROLLER_LOG_LEVEL: 2,
  CONTROLLER_ROUTE_LOG_LEVEL: 2,
  CONTROLLER_MANAGER_LOG_LEVEL: 2,
  VANTEL_PROTOCOL_LOG_LEVEL: 2,
  EMPLOYEE_MANGEMENT_HANDLER_LOG_LEVEL: 2,
  ROUTES_LOG_LEVEL: 2,
  MODELS_LOG_LEVEL: 2,
  SYSTEM_SETTINGS_LOG_LEVEL: 2,
  ACCESS_GATE_WAY_LOG_LEVEL: 3,
  SYSTEM_LOG_CLASS_LOG_LEVEL: 5,
  UDP_CLINET_LOG_LEVEL: 2,
  SYS_LOG_TO_FILE: true,
  LOG_CLASS_LOG_LEVEL: 2,
  WS_PORT_START: 3000,
  WS_PORT_END: 3010,
  FOTOVERIFICATION_RECONECT_FRONT_TIME: 2,
  CLOSE_TERMINATE_OFF: true,
  DEF_RTU_TIMER_MS: 250,
  MIGRATION_DIRECTION: "up",
  MIGRATION_VERSION: "last",
  CONVERTER_POLLING_INERVAL: 101,
  TCP_CLIENT_WRITE_TIME_OUT: 3001,
  TCP_SERVER_WRITE_TIME_OUT: 3001,
  DEF_GET_SERIAL_CONTROLLER_TIMOUT_MS: 3001,
  UPLOAD_MAX_FILE_SIZE_MB: 32,
  JSON_BODY_LIMIT_MB: 16,
  LOGIN_RATE_WINDOW_MS: 900_000,
  SESSION_SECRET: "",
};

/** Written to the file for the reader's sake, but taken from the environment alone. */
const environmentOnly = new Set(["SYS_LOG_TO_FILE", "LOG_CLASS_LOG_LEVEL"]);

type Config = Record<string, unknown>;

/** Reads `config.json` of the data directory, completes it where keys are missing, and answers what counts. */
export function loadConfig(directory: string, log: Log): Config {
  const path = join(directory, "config.json");
  const config: Config = { ...defaults };
  try {
    // A missing file gives undefined and is created below, while broken JSON throws into the
    // catch, so a typing mistake doesn't cost the owner the other entries.
    const stored = readStored(path);
    if (!stored) log.warn("System configuration file not found , create file");
    if (mergeInto(config, stored, log)) save(path, config, log);
    else protect(path, log);
  } catch {
    log.warn("System configuration file not valid , fix file");
    log.warn(`Until [${path}] is mended, the default settings count, the default database among them`);
  }
  // These keys are dropped only after saving: the file shows their defaults, but the caller never
  // receives them.
  return Object.fromEntries(Object.entries(config).filter(([key]) => !environmentOnly.has(key)));
}

function readStored(path: string): Config | undefined {
  if (!existsSync(path)) return undefined;
  const stored = JSON.parse(readText(path));
  // Valid JSON may also be `null`, a number or a list. For `[]` the constructor is Array, so it is
  // refused just like broken text.
  if (stored?.constructor !== Object) throw new Error("It holds no record.");
  return stored;
}

/** Answers whether the stored table lacked anything. */
function mergeInto(config: Config, stored: Config | undefined, log: Log): boolean {
  // A copy, so the new secret doesn't change the caller's record. Spreading undefined gives an
  // empty one, which makes a missing file count as incomplete.
  const given = { ...stored };
  let isIncomplete = !given.SESSION_SECRET;
  if (isIncomplete) {
    given.SESSION_SECRET = randomBytes(32).toString("hex");
    if (stored) log.info("Session secret was generated and saved to config file");
  }
  for (const key of Object.keys(config)) {
    if (environmentOnly.has(key)) continue;
    // Presence decides here, not truth: a stored `false`, 0 or null replaces the default. Keys
    // that the defaults don't have are not taken over.
    if (key in given) config[key] = given[key];
    else if (stored) {
      log.warn(`File does not have [${key}] got from default setting and update in file`);
      isIncomplete = true;
    }
  }
  return isIncomplete;
}

function save(path: string, config: Config, log: Log): void {
  try {
    replaceFile(path, JSON.stringify(config, null, "\t"), { flush: true });
  } catch (error) {
    log.warn(`System configuration file can't be written: ${(error as Error).message}`);
  }
}

/** The file holds passwords, and older programs left it readable for everybody. */
function protect(path: string, log: Log): void {
  try {
    chmodSync(path, OWNER_ONLY);
  } catch (error) {
    log.warn(`System configuration file can't be protected: ${(error as Error).message}`);
  }
}
