import { Refusal } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";

const whole = /^\d+$/;
/** The digits stand in groups of three, all with the same separator. */
const grouped = /^[1-9]\d{0,2}([\s.,'’])\d{3}(\1\d{3})*$/;
/** The pages write the point as the decimal mark, so that nobody knows whether a thousand times as much is meant. */
const doubtful = /^\d+\.\d{3}$/;
const format = new Intl.NumberFormat("en", { minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** "1,234.50" */
export function moneyText(amount: number | string): string {
  return format.format(Number(amount));
}

/**
 * An amount as people type it, or as spreadsheets write it. Only a comma or point before the last one or two digits is
 * the decimal mark. Nothing for anything else, so that no other amount is made of it.
 */
export function readMoney(typed: string): number | undefined {
  const [, units = "", cents = "0"] = /^(.*?)(?:[.,](\d{1,2}))?$/.exec(typed.trim()) ?? [];
  const isAmount = whole.test(units) || (grouped.test(units) && !doubtful.test(typed.trim()));
  return isAmount ? Number(`${units.replace(/\D/g, "")}.${cents}`) : undefined;
}

/** Reads an amount for a form, in the way in which it's sent. */
export function money(typed: string): string | Refusal {
  const amount = readMoney(typed);
  return amount === undefined ? new Refusal(LANG_FILE.field.money) : moneyText(amount);
}

/** Writes what is typed into a field as it was understood. */
export function startMoneyField(field: HTMLInputElement): void {
  field.inputMode = "decimal";
  field.addEventListener("change", () => {
    const amount = readMoney(field.value);
    if (amount !== undefined) field.value = moneyText(amount);
  });
}
