/*
 * Opens a dialog with the time one employee spent in each visited zone, a block per day, and adds
 * pay where the figures were made with rates by zone. It sends no request: the employee is looked
 * up in the current `timesheet` by the id on the table row of the button. Small functions turn a
 * day or a summary and a zone into the text of one cell, and `block` lays these cells out for
 * days, average and total alike.
 */
import { html, nothing } from "lit-html";
import { durationText } from "../../runtime/durations.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { trunc } from "../../runtime/text.ts";
import { doorDateText } from "../../runtime/time.ts";
import { drawDialog } from "../../widgets/dialog.ts";
import { REMOVED } from "../../widgets/states.ts";
import type { Row } from "./kinds.ts";
import { globalEntitysChartInfo } from "./lists.ts";
import { rateText } from "./rates.ts";
import { timesheet } from "./timesheet.ts";

type Day = NonNullable<Row["eventsByDate"]>[number];
type Cell = (zone: number) => unknown;

/** How long an employee of the timesheet was in which zone, day by day, and what that pays. */
export function drawEmployeesReportsByEntitys(button: Element): void {
  const { id, name } = button.closest("tr")?.dataset ?? {};
  // The id comes as text from `data-id`. Without one it becomes NaN, which equals no id, so
  // nothing opens.
  const row = timesheet?.report.employees?.find(({ employeeInfo }) => employeeInfo.id === Number(id));
  if (!timesheet || !row) return;
  // These are the parameters of the figures; the filter may have changed since.
  const { report, parameters } = timesheet;
  const title = html`${LANG_FILE.reports.page.timesheet.reportByEntitys} ${name} #${id}`;
  const body = table(row, report.calendar.toReversed(), parameters.tariffSelect === "3");
  const foot = html`<button class="btn j-close" type="button">${LANG_FILE.close}</button>`;
  drawDialog("report-by-entitys", { title, body, foot, isWide: true }).showModal();
}

/** Zones have pay only where they have the rates. */
function table(row: Row, days: readonly number[], hasPay: boolean) {
  const { date, reportType, average, inTotal } = LANG_FILE.reports.page.timesheet;
  const { stricly, tariffStrickly } = LANG_FILE.reports.listOfSheets;
  const { employeesVisitedEntitys, rateForHour } = row.employeeInfo;
  // The same zones in the same order make the head and every line, which keeps the columns
  // aligned. Ids of 0 or less are left out.
  const zones = employeesVisitedEntitys.filter((id) => id > 0).toReversed();

  const line = (name: string, title: string, cell: Cell) => html`
    <tr class=${name}>
      <th class="report-kind-cell" scope="row">${title}</th>
      ${zones.map((zone) => html`<td>${cell(zone)}</td>`)}
    </tr>
  `;
  // The title cell has a row to itself, so it spans one more than the lines: 2 for time alone, 3
  // with pay.
  const block = (title: string, time: Cell, pay: Cell, classes: string) => html`
    <tbody class=${classes}>
      <tr class="j-date">
        <th class="report-name j-date-value" scope="rowgroup" rowspan=${hasPay ? 3 : 2}><div>${title}</div></th>
      </tr>
      ${line("j-stricly", stricly, time)} ${hasPay ? line("j-tariff-stricly", tariffStrickly, pay) : nothing}
    </tbody>
  `;
  const summary = (title: string, { stricklyByEntity, rateByEntitys }: Row["average"], name: string) =>
    block(
      title,
      (zone) => durationText(stricklyByEntity?.[zone] ?? 0),
      (zone) => payOf(rateByEntitys, zone) ?? "0.00",
      `${name} report-summary`,
    );
  // Here `rateForHour` is read by zone id; a zone without a rate shows 0.00.
  const zoneHead = (zone: number) => html`
    <th scope="col">
      ${makeEntityTitle(zone)}
      ${hasPay ? html`<span class="badge j-tariff-box">${rateText((rateForHour as never)?.[zone])}</span>` : nothing}
    </th>
  `;
  return html`
    <div class="report-rows">
      <table class="report-table zone-table j-report-by-entitys-table" style="--zones: ${zones.length}">
        <colgroup>
          <col class="report-name" />
          <col class="report-kind-cell" />
        </colgroup>
        <thead>
          <tr>
            <th class="report-name" scope="col">${date}</th>
            <th class="report-kind-cell" scope="col">${reportType}</th>
            ${zones.map(zoneHead)}
          </tr>
        </thead>
        ${days.map((day, place) => {
          const record = row.eventsByDate?.[day];
          return block(
            doorDateText(day),
            (zone) => timeText(record, zone),
            (zone) => payText(record, zone),
            place % 2 ? "report-table-white" : "report-table-grey",
          );
        })}
        ${summary(average, row.average, "j-average")} ${summary(inTotal, row.inTotal, "j-in-total")}
      </table>
    </div>
  `;
}

function makeEntityTitle(id: number) {
  const zone = globalEntitysChartInfo.find((zone) => zone.id === id);
  // A zone that isn't in the list counts as removed, but an empty list tells nothing, so then no
  // mark is set.
  const isRemoved = zone ? zone.state === REMOVED : globalEntitysChartInfo.length > 0;
  const { entityRemoted } = LANG_FILE;
  const mark = html`<span class="zone-removed" role="img" aria-label=${entityRemoted} data-tip>×</span>`;
  return html`${trunc(zone?.name || "-")} ${isRemoved ? mark : nothing}`;
}

/**
 * A dash means that the day has no record; a day with a record but no time in this zone shows a
 * duration of 0 instead.
 */
function timeText(day: Day | undefined, zone: number): string {
  if (!day) return "-";
  return "isLockMode" in day ? day.abbrev : durationText(day.stricklyByEntity?.[zone] ?? 0);
}

/**
 * A sum of 12.5 shows as 12.50, and no sum for the zone as 0.00.
 */
function payText(day: Day | undefined, zone: number): string {
  if (!day) return "-";
  return "isLockMode" in day ? day.abbrev : (payOf(day.rateByEntitys, zone) ?? 0).toFixed(2);
}

/**
 * `entityId` is turned into a number, since a text "7" would never equal the zone 7. Undefined,
 * for no entry, leaves the fallback to the caller.
 */
function payOf(pay: Row["average"]["rateByEntitys"], zone: number): number | undefined {
  return pay?.find(({ entityId }) => Number(entityId) === zone)?.entityRateSum;
}
