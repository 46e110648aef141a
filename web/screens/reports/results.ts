import { find } from "../../runtime/dom.ts";
import { drawPagination, type WantedPage } from "../../widgets/pagination.ts";
import { chosenReport, getParamsFromGeneralFilter, openFilter } from "./filter.ts";
import { getReportsMovements } from "./movements.ts";
import { firstPage, type ReportParameters, type ReportType } from "./parameters.ts";
import { belongsTo, isShown } from "./shown.ts";
import { getReportsTimesheet } from "./timesheet.ts";
import { getReportsTraffic } from "./traffic.ts";
import { latest } from "./waiting.ts";

/**
 * Asks for a page of a report. What comes back draws it, and tells how many records all pages have; a table with a bar
 * of its own says -1.
 */
type Report = (parameters: ReportParameters, page: WantedPage) => Promise<() => number>;

const reports: Record<ReportType, Report> = {
  timesheet: getReportsTimesheet,
  movements: getReportsMovements,
  traffic: getReportsTraffic,
};

let shown = { ...firstPage, recordsTotal: 0 };

/** Shows a page of the chosen report, by the filter as it is now. */
export async function getReports(wanted: WantedPage = firstPage): Promise<void> {
  const parameters = getParamsFromGeneralFilter();
  // The button that asked for another page is free again.
  if (!parameters) return drawPagination(shown);
  // With another filter there are other people, who may fill fewer pages.
  const page = isShown(parameters) ? wanted : firstPage;
  const type = chosenReport();
  find(".j-report-result-box").hidden = false;
  find(".j-chart-box").hidden = true;
  openFilter(false);
  const request = reports[type](parameters, page);
  const draw = await latest(request, find('[data-action-type="get-reports"]'), find(`.j-${type}-box`));
  if (!draw) return;
  shown = { ...page, recordsTotal: draw() };
  drawPagination(shown);
  belongsTo(shown.recordsTotal === 0 ? undefined : parameters);
  // On a phone it begins below the filter.
  find(".j-report-result-box").scrollIntoView({ block: "nearest" });
}
