import type { Settings } from "../../src/routes/SysytemSettingsController.ts";
import { pause } from "./connection.ts";
import { QueryAjax } from "./requests.ts";

const LONGEST_PAUSE_MS = 30_000;

/** Null on the login page. After a refusal it holds what the refusal carried, so any setting may be missing. */
export let SYSTEM_SETTINGS: Settings | null = null;

/** Loads the runtime settings unless they are here, and doesn't give up. */
export async function getSystemSettings(): Promise<void> {
  for (let wait = 1000; !SYSTEM_SETTINGS; wait = Math.min(wait * 2, LONGEST_PAUSE_MS)) {
    const { reply } = await QueryAjax<typeof SYSTEM_SETTINGS>({
      url: "system-settings",
      method: "GET",
      isPoll: true,
    });
    SYSTEM_SETTINGS = reply?.data ?? null;
    if (!SYSTEM_SETTINGS) await pause(wait);
  }
}
