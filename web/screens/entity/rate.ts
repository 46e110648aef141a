import { Refusal } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { money, readMoney } from "../../widgets/money.ts";

/** The most that an hour can be worth. The server takes no more either. */
const MAX_ENTITY_RATE = 1_000_000_000;

export function isRateTooLarge(typed: string): boolean {
  return (readMoney(typed) ?? 0) > MAX_ENTITY_RATE;
}

/** Reads what an hour in a zone is worth. Nothing is 0. */
export function hourlyRate(typed: string): string | Refusal {
  if (!typed.trim()) return "";
  return isRateTooLarge(typed) ? new Refusal(LANG_FILE.objects.added.objectRateTooLarge) : money(typed);
}
