import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { drawPagination } from "../../widgets/pagination.ts";
import { chosenReport, openFilter } from "./filter.ts";
import { removeMovements } from "./movements.ts";
import { belongsTo } from "./shown.ts";
import { drawEmployeesReports } from "./timesheet.ts";
import { drawTrafficReports } from "./traffic.ts";
import { dropRequest } from "./waiting.ts";

/** What the chosen kind of report has to show and to choose. Nothing of another one stays. */
export function showOrHideDate(): void {
  dropRequest();
  belongsTo(undefined);
  removeMovements();
  drawEmployeesReports(undefined);
  drawTrafficReports(undefined);
  drawPagination({ recordsTotal: 0 });

  const type = chosenReport();
  find(".j-report-title").textContent = LANG_FILE.reports.page[type].title;
  const show = (selector: string, isShown: boolean) => {
    for (const element of document.querySelectorAll<HTMLElement>(selector)) element.hidden = !isShown;
  };
  show(".j-chart-box, .j-report-result-box", false);
  for (const name of ["timesheet", "movements", "traffic"]) show(`.j-${name}-box`, name === type);
  show(".j-btn-filter", type !== "traffic");
  show(".j-timesheet-param-filter, .j-charts-menu, .j-report-kinds", type === "timesheet");
  show(".j-movement-param-filter", type === "movements");
  openFilter(type !== "traffic");
  // What was typed for another kind of report has no part in this one.
  for (const fields of document.querySelectorAll<HTMLFieldSetElement>(".j-report-filter-box fieldset"))
    fields.disabled = Boolean(fields.hidden);
}
