import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Log } from "../utils/logger.ts";
import { serverRoot } from "../utils/runtimeDir.ts";
import { loadCatalogue } from "./systemMessage/catalogue.ts";
import type { MessageKey } from "./systemMessage/keys.ts";

export type { Catalogue, MessageEntry, MessageLog } from "./systemMessage/catalogue.ts";
export type { Facility } from "./systemMessage/grade.ts";
export type { MessageKey };

/** Every message of the system by its key, with the texts in the language of the log. */
export const SystemMessage = loadCatalogue(
  process.env.LOG_LANGUAGE,
  (name) => readFileSync(join(serverRoot, "lang/translation", name), "utf8"),
  new Log("SYSTEM_MESSAGE", process.env.SYSTEM_LOG_CLASS_LOG_LEVEL),
);

/** A message as modules print it themselves, without the logging front. */
export function messageLine(key: MessageKey): string {
  return `[${key}] MESSAGE: [${SystemMessage[key].message}]`;
}
