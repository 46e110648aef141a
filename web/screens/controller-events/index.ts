import "./index.css";
import { whileBusy } from "../../runtime/busy.ts";
import { find } from "../../runtime/dom.ts";
import { doorTimeOf } from "../../runtime/time.ts";
import {
  DrawPeriodFilter,
  PeriodFilterDetectKey,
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
  DrawPeriodFilter(PeriodFilterDetectKey());
  void getEmployees();
  DarwEventsTypes();
  connectControls();
  // Whatever else was saved, the first page lists everything since the start.
  void GetSystemLog({ fromDate: doorTimeOf(from.time ?? 0) });
  ScheduleEventsLogUpdate();
});

function connectControls(): void {
  // On a small screen the events come before the filter.
  if (matchMedia("(width < 768px)").matches) find('[data-toggle="card-collapse"]').click();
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
