import { find } from "../../runtime/dom.ts";
import { MILLISECONDS_IN_DAY } from "../../runtime/time.ts";
import { DateTimePicker } from "../../widgets/datePicker.ts";
import { type Period, PeriodFilterZeroTimeDate, periodOf } from "../../widgets/periods.ts";

const FIVE_MINUTES = 5 * 60_000;
/** The days of reports end at 23:59:59.059. */
const LAST_MILLISECONDS = 59;

export let from: DateTimePicker;
export let to: DateTimePicker;

/** What they accept counts from now: the page may stay open overnight. */
export function InitDatetimepickerReports(): void {
  const field = (name: string) => find<HTMLInputElement>(`.j-time-to-reports [name="${name}"]`);
  from = new DateTimePicker(field("from-date"), { latest: Date.now });
  to = new DateTimePicker(field("to-date"), {
    earliest: () => from.time,
    latest: () => Date.now() + MILLISECONDS_IN_DAY,
  });
}

/** What has happened in the last minutes may still be on its way from the doors. */
export function todayDateTime(now = new Date()): Required<Period> {
  const toDate = new Date(now.getTime() - FIVE_MINUTES);
  return { fromDate: PeriodFilterZeroTimeDate(toDate), toDate };
}

export const todayDate = () => setDateInDatetimepickerReports(todayDateTime());
export const yesterdayDate = () => setDateInDatetimepickerReports(wholeDays("yesterday"));
export const lastWeekDate = () => setDateInDatetimepickerReports(wholeDays("lastWeek"));
export const lastMonthDate = () => setDateInDatetimepickerReports(wholeDays("lastMonth"));

export function wholeDays(key: "yesterday" | "lastWeek" | "lastMonth", now = new Date()): Period {
  const { fromDate, toDate } = periodOf(key, false, now) ?? todayDateTime(now);
  toDate?.setMilliseconds(LAST_MILLISECONDS);
  return { fromDate, toDate };
}

function setDateInDatetimepickerReports({ fromDate, toDate }: Period): void {
  from.time = fromDate.getTime();
  to.time = toDate?.getTime();
}
