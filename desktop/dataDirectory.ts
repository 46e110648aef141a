import { existsSync, mkdirSync, mkdtempSync, rmdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { runtimeDir } from "../src/utils/runtimeDir.ts";
import type { Runtime } from "./runtime.ts";

type Place = Pick<Runtime, "platform" | "isPackaged" | "executable" | "homeDirectory">;

/**
 * Chooses the directory in which the server keeps everything, and makes it the working directory. Throws when it can't
 * be used; `runtimeDir` names it then, too.
 */
export function prepareEnvironment(place: Place): void {
  const { env } = process;
  env.ENV_FILE ||= place.isPackaged ? "build" : "develop";
  if (env.ENV_FILE === "build") {
    env.APP_DATA_DIR = resolve(env.APP_DATA_DIR || getAppDir(place));
    mkdirSync(env.APP_DATA_DIR, { recursive: true });
  }
  tryWriting(runtimeDir());
  process.chdir(runtimeDir());
}

function getAppDir(place: Place): string {
  // The program itself runs from a read-only mount.
  if (process.env.APPIMAGE) return dirname(process.env.APPIMAGE);
  return place.platform === "darwin" ? getMacDataDir(place) : dirname(place.executable);
}

/** Programs may not write beside themselves there. Only earlier versions have left data beside the bundle. */
function getMacDataDir({ executable, homeDirectory }: Place): string {
  const besideBundle = resolve(dirname(executable), "../../..");
  return isLegacyDataDir(besideBundle) ? besideBundle : join(homeDirectory, "Tessaro");
}

function isLegacyDataDir(directory: string): boolean {
  // A bundle that was downloaded and not moved runs from a random place.
  if (directory.includes("/AppTranslocation/")) return false;
  if (!["config.json", "db"].some((name) => existsSync(join(directory, name)))) return false;
  try {
    tryWriting(directory);
    return true;
  } catch {
    return false;
  }
}

/** Permissions alone don't tell it on every system. */
function tryWriting(directory: string): void {
  rmdirSync(mkdtempSync(join(directory, ".writable-")));
}
