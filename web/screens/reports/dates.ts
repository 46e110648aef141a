/*
 * Holds the two date pickers of the report filter and sets them to ready-made periods.
 * InitDatetimepickerReports has to run before from or to is used, as both are unset until then.
 */
import { find } from "../../runtime/dom.ts";
import { DateTimePicker } from "../../widgets/datePicker.ts";
import { endOfTomorrow, type Period } from "../../widgets/periods.ts";
import { todayDateTime, wholeDays } from "./templates.ts";

export let from: DateTimePicker;
export let to: DateTimePicker;

/** What they accept counts from now: the page may stay open overnight. */
export function InitDatetimepickerReports(): void {
  const field = (name: string) => find<HTMLInputElement>(`.j-time-to-reports [name="${name}"]`);
  from = new DateTimePicker(field("from-date"), { latest: Date.now });
  to = new DateTimePicker(field("to-date"), {
    // A function, so the limit follows whatever start is chosen at that moment.
    earliest: () => from.time,
    latest: endOfTomorrow,
    isEnd: true,
  });
}

export const todayDate = () => setDateInDatetimepickerReports(todayDateTime());
export const yesterdayDate = () => setDateInDatetimepickerReports(wholeDays("yesterday"));
export const lastWeekDate = () => setDateInDatetimepickerReports(wholeDays("lastWeek"));
export const lastMonthDate = () => setDateInDatetimepickerReports(wholeDays("lastMonth"));

function setDateInDatetimepickerReports({ fromDate, toDate }: Required<Period>): void {
  // The start goes first, because the earliest end is read from it.
  from.time = fromDate.getTime();
  to.time = toDate.getTime();
}
