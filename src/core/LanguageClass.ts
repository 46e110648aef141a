import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { Log } from "../utils/logger.ts";
import { type BasicResponse, failure, isOk, ok } from "../utils/response.ts";
import { isBuildRun, runtimeDir, serverRoot } from "../utils/runtimeDir.ts";
import { readText } from "../utils/textFile.ts";
import { differenceInPercent } from "./language/difference.ts";
import { messageLine } from "./systemLogMessage.ts";

/** The texts of the pages in one language, in nested records. */
export type LanguagePack = { [key: string]: string | LanguagePack };

export type LanguagePacks = ReadonlyMap<string, LanguagePack>;

const allowedLanguages = ["en", "et", "pl", "ru"];
const maximumPercentage = 30;
const builtInDirectory = join(serverRoot, "lang");
/** Built-in packs as they were before their texts were written anew. Packs of sites may stem from them. */
const formerDirectory = join(builtInDirectory, "former");

const log = new Log("LANGUAGE_CLASS", process.env.ACCESS_GATE_WAY_LOG_LEVEL);

/**
 * Packs in the data directory take the place of the built-in ones, as long as they are recognisably the same. What they
 * lack comes from there: their owners don't know the newest texts.
 */
export function load(external = isBuildRun() ? join(runtimeDir(), "lang") : builtInDirectory): LanguagePacks {
  try {
    const names = external === builtInDirectory ? [] : externalPacks(external);
    if (names.length === 0) return loadPacks(builtInDirectory, packsOf(builtInDirectory));
    for (const name of names) checkSimilarity(external, name);
    const builtIn = loadPacks(builtInDirectory, packsOf(builtInDirectory));
    const own = [...loadPacks(external, names)];
    return new Map(own.map(([code, pack]) => [code, lay(pack, builtIn.get(code) ?? builtIn.get("en"))]));
  } catch (error) {
    log.critical(`[UNEXPTED_ERROR]  MESSAGE: [${(error as Error).message}]`);
    process.exit(1);
  }
}

/** The packs of an external directory that may be offered. */
function externalPacks(directory: string): string[] {
  if (!existsSync(directory)) {
    log.warn(messageLine("LANGUAGE_DIR_ERROR_NOT_FOUND"));
    return [];
  }
  const count = getCountOfFileInDir(directory);
  if (!isOk(count)) {
    log.warn(`${messageLine("LANGUAGE_FILE_ERROR")}  STATUS: [${count.message}]`);
    return [];
  }
  const names = checkAllowedLanguage(readdirSync(directory).sort());
  if (names.length === 0) log.warn(messageLine("LANGUAGE_FILE_ERROR_NOT_FOUND"));
  return names;
}

export function checkAllowedLanguage(names: string[]): string[] {
  return names.filter((name) => name.endsWith(".json") && allowedLanguages.includes(codeOf(name)));
}

export function getCountOfFileInDir(directory: string): BasicResponse<number> {
  try {
    return ok("File count", readdirSync(directory).length);
  } catch (error) {
    return failure("ERROR", (error as Error).message);
  }
}

function checkSimilarity(directory: string, name: string): void {
  const known = [builtInDirectory, formerDirectory].filter((each) => packsOf(each).includes(name));
  if (known.length === 0) return;
  const builtIn = known.map((each) => readPack(each, name));
  if (differenceInPercent(readPack(directory, name), ...builtIn) <= maximumPercentage) return;
  log.error(`${messageLine("LANGUAGE_FILE_ERROR_MANY_CHANGES")} LANGUAGE FILE: [${name}]`);
  process.exit(1);
}

function loadPacks(directory: string, names: string[]): LanguagePacks {
  return new Map(names.map((name) => [codeOf(name), readPack(directory, name)]));
}

/** Puts the texts of a pack over those of a complete one. */
function lay(own: LanguagePack, complete: LanguagePack = {}): LanguagePack {
  const laid = Object.entries(complete).map(([key, text]) => {
    const given = own[key];
    if (typeof text === "string") return [key, typeof given === "string" ? given : text];
    return [key, typeof given === "object" && given ? lay(given, text) : text];
  });
  return { ...own, ...Object.fromEntries(laid) };
}

function readPack(directory: string, name: string): LanguagePack {
  return JSON.parse(readText(join(directory, name)));
}

function packsOf(directory: string): string[] {
  return readdirSync(directory)
    .filter((name) => name.endsWith(".json"))
    .sort();
}

function codeOf(name: string): string {
  return name.split(".")[0] as string;
}
