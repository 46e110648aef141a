import { Refusal } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";

/** The controller keeps tenths of a second in one byte. */
const LONGEST_SECONDS = 25.5;

/** The seconds of a lock time as they are sent. */
export function lockTime(typed: string): string | Refusal {
  const seconds = typed.trim().replace(",", ".");
  const isTime = /^\d+(\.\d)?$/.test(seconds) && Number(seconds) <= LONGEST_SECONDS;
  return isTime ? seconds : new Refusal(LANG_FILE.controllers.lockTimeHint);
}
