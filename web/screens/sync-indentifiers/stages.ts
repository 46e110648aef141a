import type { SyncProcess } from "../../../src/routes/controllerSynchronisation.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";

export type Stage = SyncProcess["syncIdentifiers"]["map"][number];

/** What a write of all cards consists of, in its order, and the names of that. */
export function stages() {
  const { syncSchedule, preparation, cleared, write } = LANG_FILE.syncPage;
  return { schedule: syncSchedule, preparation, clear: cleared, write };
}

export function modeText(mode: string): string {
  return textUnder(LANG_FILE.syncPage.syncHistory.mode, mode) ?? mode;
}
