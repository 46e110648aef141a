/*
 * Fetches one page of the timesheet and draws it as a table, with a block of lines per employee
 * and a column per day. The request resolves to a function that draws, so the table doesn't change
 * until the caller runs it. The figures then stay in `timesheet`, from which the table can be
 * drawn again without a request when ticks or choices about zones change. Whether rates can be
 * shown depends on the parameters kept with the figures, and the lines depend on the ticks at that
 * moment.
 */
import { html, nothing, render } from "lit-html";
import type { TimesheetReport } from "../../../src/routes/reports/timesheetController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { doorDateText } from "../../runtime/time.ts";
import { iconButton } from "../../widgets/cells.ts";
import type { WantedPage } from "../../widgets/pagination.ts";
import { chosen } from "./filter.ts";
import type { Kind, Row } from "./kinds.ts";
import { empty, loading, missing } from "./notices.ts";
import { periodPath, type ReportParameters, timesheetChoices } from "./parameters.ts";
import { rateText } from "./rates.ts";
import { getTimesheetFilterParameter } from "./ticks.ts";

const TIMEOUT_MS = 120_000;

/** The figures with what they were made from. */
interface Timesheet {
  report: TimesheetReport;
  parameters: ReportParameters;
  /** How many people of the page have no row, because their work couldn't be worked out. */
  leftOut: number;
}

/** Null when there are no figures, nothing before the first ones. */
export let timesheet: Timesheet | null | undefined;

const box = find(".j-timesheet");

export async function getReportsTimesheet(
  parameters: ReportParameters,
  { start, length }: WantedPage,
): Promise<() => number> {
  const { ok, reply } = await QueryAjax<TimesheetReport>({
    url: `reports/timesheet/department/${parameters.departmentId}/${periodPath(parameters)}`,
    method: "POST",
    data: { ...timesheetChoices(parameters), offset: start, limit: length },
    timeout: TIMEOUT_MS,
  });
  // A failed request leaves this undefined; the drawing then gets null, which shows the notice for
  // no data, and the total is 0.
  const report = ok ? reply.data : undefined;
  const { recordsTotal = 0, employees = [] } = report ?? {};
  // With 23 people in all, a start of 20 and 10 to a page, 3 should come; if 2 have rows, 1 is
  // left out. For a start beyond the last record the result is negative.
  const leftOut = Math.min(recordsTotal - start, length) - employees.length;
  return () => {
    drawEmployeesReports(report ? { report, parameters, leftOut } : null);
    return recordsTotal;
  };
}

/** The view goes to its top. It stays at the same days, unless there are others. */
export function drawEmployeesReports(fresh: typeof timesheet): void {
  // This has to be compared before `timesheet` is overwritten. The lists of days are compared as
  // joined text, and the first figures count as other days.
  const hasOtherDays = String(fresh?.report.calendar) !== String(timesheet?.report.calendar);
  timesheet = fresh;
  showOrHideDateInTableReport();
  // Only a drawn table has this element; a notice has nothing to scroll. Without `left` the
  // sideways position stays.
  box.querySelector(".report-rows")?.scrollTo({ top: 0, ...(hasOtherDays && { left: 0 }) });
}

/** Shows the ticked kinds of lines. */
export function showOrHideDateInTableReport(): void {
  if (!timesheet) render(timesheet === null ? empty() : loading(), box);
  else render(table(timesheet, getTimesheetFilterParameter().active), box);
}

function table({ report, parameters, leftOut }: Timesheet, active: readonly Kind[]) {
  const { nameEmployee, Department, reportType, zoneReport, average, inTotal } =
    LANG_FILE.reports.page.timesheet;
  // This is a reversed copy: turning the list itself round would upset the comparison of days at
  // the next drawing.
  const days = report.calendar.toReversed();
  // With "3" the rates differ by zone, so no single one can stand beside the name.
  const hasRates = parameters.tariffSelect !== "3" && active.some(({ type }) => type.startsWith("tariff-"));
  // Zones can be told apart only where the figures do.
  const hasZones = parameters.workZoneState === "yes" && chosen("work-zone") === "yes";

  // The first row holds only name and department, which reach over the lines below it: with 3
  // ticked kinds they span 4 rows.
  const block = (row: Row, place: number) => {
    const { id, fullName, department, rateForHour } = row.employeeInfo;
    const name = trunc(fullName);
    const records = row.eventsByDate ?? {};
    // A day without a record gets a dash, one with `isLockMode` its abbreviation, and others what
    // the kind makes of them.
    const line = (kind: Kind) => html`
      <tr class="j-${kind.type}">
        <th class="report-kind-cell" scope="row">${LANG_FILE.reports.listOfSheets[kind.title]}</th>
        ${days.map((day) => {
          const record = records[day];
          const text = !record ? "-" : "isLockMode" in record ? record.abbrev : kind.day(record);
          return html`<td>${text}</td>`;
        })}
        <td class="report-average">${kind.average(row.average)}</td>
        <td class="report-total">${kind.total(row.inTotal)}</td>
      </tr>
    `;
    return html`
      <tbody class="j-employee-reports ${place % 2 ? "report-table-white" : "report-table-grey"}">
        <tr class="j-employee-info" data-id=${id} data-name=${name}>
          <th class="report-name" scope="rowgroup" rowspan=${active.length + 1}>
            <div>
              ${name}
              ${hasRates ? html`<span class="badge j-tariff-box">${rateText(rateForHour)}</span>` : nothing}
              ${
                hasZones
                  ? iconButton("j-info-by-entitys", "eye", zoneReport, !Object.keys(records).length)
                  : nothing
              }
            </div>
          </th>
          <td class="report-department" rowspan=${active.length + 1}><div>${trunc(department)}</div></td>
        </tr>
        ${active.map(line)}
      </tbody>
    `;
  };

  // The number left out can be negative, so the notice asks for more than 0.
  return html`
    ${leftOut > 0 ? missing(leftOut) : nothing}
    <div class="report-rows" style="--days: ${days.length}">
      <table class="report-table j-report-table">
        <colgroup>
          <col class="report-name" />
          <col class="report-department" />
          <col class="report-kind-cell" />
          <col span=${days.length + 2} />
        </colgroup>
        <thead>
          <tr>
            <th class="report-name" scope="col">${nameEmployee}</th>
            <th scope="col">${Department}</th>
            <th class="report-kind-cell" scope="col">${reportType}</th>
            ${days.map((day) => html`<th scope="col">${doorDateText(day)}</th>`)}
            <th class="report-average" scope="col">${average}</th>
            <th class="report-total" scope="col">${inTotal}</th>
          </tr>
        </thead>
        ${report.employees?.map(block)}
      </table>
    </div>
  `;
}
