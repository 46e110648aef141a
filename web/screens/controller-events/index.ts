import "./index.css";
import { whileBusy } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { doorTimeOf } from "../../runtime/time.ts";
import {
  DrawPeriodFilter,
  PeriodFilterDetectKey,
  PeriodFilterIsRealTime,
  PeriodFilterRestoreDates,
  usePeriodFilter,
} from "../../widgets/periodFilter.ts";
import { defaultTimeToPage, from, InitDatetimepickerEventsLog, to } from "./dates.ts";
import {
  clearFilteCookie,
  GetEventsInRealTime,
  GetParamsForFilter,
  getFilterFromCockie,
  saveFilterInCookie,
} from "./filter.ts";
import { drawTable, GetSystemLog, refresh } from "./journal.ts";
import { DarwEventsTypes, getEmployees } from "./pickers.ts";
import { changeInterval, ScheduleEventsLogUpdate } from "./realTime.ts";

document.addEventListener("lang-ready", () => {
  drawTable();
  InitDatetimepickerEventsLog();
  getFilterFromCockie();
  defaultTimeToPage();
  usePeriodFilter({ from, to, GetParamsForFilter });
  PeriodFilterRestoreDates("inputFromDate", "inputToDate");
  // In real time nothing was restored; and just before midnight, today could be taken for the last 24 hours.
  DrawPeriodFilter(PeriodFilterIsRealTime() ? undefined : PeriodFilterDetectKey());
  void getEmployees();
  DarwEventsTypes();
  connectControls();
  // Whatever else was saved, everything since the start is listed. What happens now stands on the first page.
  void GetSystemLog({ fromDate: doorTimeOf(from.time ?? 0) }, PeriodFilterIsRealTime());
  ScheduleEventsLogUpdate();
});

function connectControls(): void {
  find('[name="real-time"]').addEventListener("change", () => void GetEventsInRealTime());
  find(".j-interval-input").addEventListener("input", changeInterval);
  const actions = {
    ".j-filter-clear": clearFilteCookie,
    ".j-filter-save": saveFilterInCookie,
    ".j-filter-apply": GetParamsForFilter,
    ".j-refresh": refresh,
  };
  for (const [selector, action] of Object.entries(actions)) {
    const button = find(selector);
    button.addEventListener("click", () => void whileBusy<unknown>(button, action));
  }
}
