/*
 * Puts an hourly rate into words, a missing one as 0.00.
 */
import { LANG_FILE } from "../../runtime/language.ts";

/** "Rate: 150.00 / hour" */
export function rateText(rate: unknown): string {
  return `${LANG_FILE.rate}: ${Number(rate ?? 0).toFixed(2)} / ${LANG_FILE.forHour}`;
}
