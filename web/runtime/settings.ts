import type { Settings } from "../../src/routes/SysytemSettingsController.ts";
import { askUntilAnswered } from "./polls.ts";

/** Null on the login page. After a refusal it holds what the refusal carried, so any setting may be missing. */
export let SYSTEM_SETTINGS: Settings | null = null;

/** Loads the runtime settings unless they are here, and doesn't give up. */
export async function getSystemSettings(): Promise<void> {
  SYSTEM_SETTINGS ??= await askUntilAnswered<Settings>("system-settings");
}
