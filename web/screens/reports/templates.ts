import { MILLISECONDS_IN_MINUTE } from "../../runtime/time.ts";
import { type Period, PeriodFilterZeroTimeDate, periodOf } from "../../widgets/periods.ts";

const FIVE_MINUTES = 5 * MILLISECONDS_IN_MINUTE;
/** The days of reports end at 23:59:59.059. */
const LAST_MILLISECONDS = 59;

/** What has happened in the last minutes may still be on its way from the doors. */
export function todayDateTime(now = new Date()): Required<Period> {
  const toDate = new Date(now.getTime() - FIVE_MINUTES);
  return { fromDate: PeriodFilterZeroTimeDate(toDate), toDate };
}

export function wholeDays(key: "yesterday" | "lastWeek" | "lastMonth", now = new Date()): Required<Period> {
  const period = { ...todayDateTime(now), ...periodOf(key, false, now) };
  period.toDate.setMilliseconds(LAST_MILLISECONDS);
  return period;
}
