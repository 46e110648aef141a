/*
 * Opens an Excel workbook for the kind of report chosen in the menu. The filter is read once and
 * handed to one function per kind; if it can't be taken, nothing opens. The timesheet carries its
 * choices in the query, the movements in a cookie.
 */
import { writeCookie } from "../../runtime/cookies.ts";
import { find } from "../../runtime/dom.ts";
import { markField } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { chosenReport, getParamsFromGeneralFilter, openFilter } from "./filter.ts";
import { movementChoices, periodPath, type ReportParameters, timesheetChoices } from "./parameters.ts";

/**
 * Keyed by the value that chosenReport reads from the menu, so each kind of report needs its
 * entry.
 */
const downloads = {
  timesheet: downloadReportsTimesheet,
  movements: downloadReportsMovements,
  traffic: downloadReportsTraffic,
};

/** Opens the workbook of the chosen report, within the click: later the browser wouldn't let it. */
export function downloadReport(): void {
  const parameters = getParamsFromGeneralFilter();
  if (parameters) downloads[chosenReport()](parameters);
}

function downloadReportsTimesheet(parameters: ReportParameters): void {
  const all = timesheetChoices(parameters);
  // An empty list is written out as a word, selectedPersons=null, instead of leaving nothing after
  // the equals sign.
  const listed = (ids: string[]) => (ids.length ? ids : null);
  const choices = {
    ...all,
    selectedPersons: listed(all.selectedPersons),
    selectedCntrlrs: listed(all.selectedCntrlrs),
  };
  // A list becomes comma-separated text here: the ids 4 and 7 give selectedPersons=4,7.
  const query = Object.entries(choices).map(([name, value]) => `${name}=${value}`);
  const path = `department/${parameters.departmentId}/${periodPath(parameters)}`;
  window.open(`reports/xlsx/timesheet/${path}?${query.join("&")}`);
}

/** Their filter travels in a cookie. Where that is too long, the workbook would be that of an earlier one. */
function downloadReportsMovements(parameters: ReportParameters): void {
  if (writeCookie("userData", JSON.stringify(movementChoices(parameters)))) {
    window.open(`reports/xlsx/movements/${periodPath(parameters)}`);
    return;
  }
  openFilter(true);
  markField(find(".j-employees"), LANG_FILE.field.tooMany);
  ShowMessage("error", "ERROR_VLIDATION");
}

/**
 * Only the period is sent; the other choices of the filter play no part.
 */
function downloadReportsTraffic(parameters: ReportParameters): void {
  window.open(`reports/xlsx/traffic/${periodPath(parameters)}`);
}
