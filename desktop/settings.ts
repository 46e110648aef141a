import { readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "../src/utils/replaceFile.ts";

interface DesktopSettings {
  /** Whether closing the main window tells that the server goes on. */
  warnOnClose: boolean;
}

const defaults: DesktopSettings = { warnOnClose: true };

/** They belong to this user's desktop, not to the server. Fields that other versions know stay in the file. */
export function getDesktopSettings(directory: string): DesktopSettings {
  try {
    return { ...defaults, ...JSON.parse(readFileSync(fileIn(directory), "utf8")) };
  } catch {
    return defaults;
  }
}

export function setDesktopSettings(directory: string, changes: Partial<DesktopSettings>): void {
  try {
    replaceFile(fileIn(directory), JSON.stringify({ ...getDesktopSettings(directory), ...changes }));
  } catch (error) {
    console.error(error);
  }
}

function fileIn(directory: string): string {
  return join(directory, "desktop.json");
}
