/*
 * Draws one of two charts from the report filter: a single day of one person, or the ranges of a
 * whole department. The filter is read first, then a loader sends its request through ask, turns
 * the reply into bars and hands them to draw. The chart of one person takes two requests: the
 * first fills the selects and keeps chartParams, the second sends these back for the selected
 * person and day. So getChartByEntitysOneEmployee relies on an earlier run of getFilterToCharts. A
 * loader answers true only once its chart is drawn.
 */
import type { ChartChoices, DayChart, RangesChart } from "../../../src/routes/reports/chartController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { QueryAjax, type RequestResult } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { doorClockText, doorDateText, MILLISECONDS_IN_DAY } from "../../runtime/time.ts";
import {
  type Bars,
  prepContractStructureForEntitysChart,
  prepContractStructureForRangesChart,
} from "./bars.ts";
import { getParamsFromGeneralFilter, openFilter } from "./filter.ts";
import { periodPath, type ReportParameters, timesheetChoices } from "./parameters.ts";
import { belongsTo } from "./shown.ts";
import { drawTimeChart } from "./timeChart.ts";
import { latest } from "./waiting.ts";

const TIMEOUT_MS = 120_000;
/**
 * Takes the place of a time where a bar reaches the edge of the day, unless the bars are those of
 * a night.
 */
const NO_TIME = "****";

const card = find(".j-chart-box");
const filter = find(".j-chart-filter-box");
const employees = find<HTMLSelectElement>('[name="employees"]', filter);
const date = find<HTMLSelectElement>('[name="date"]', filter);

/** What the chart of each person and day is made from. */
let chartParams: ChartChoices["chartParams"] | undefined;
/** The person and the day that are shown. */
let shown = { employee: "", day: "" };

/** Makes the chart that was chosen in the menu. Until it's drawn there is none. */
export async function initChartTypeForCreate(type: string): Promise<void> {
  // Read before anything is hidden: with a filter that can't be taken, the figures on the page
  // stay.
  const parameters = getParamsFromGeneralFilter();
  if (!parameters) return;
  for (const box of [card, find(".j-report-result-box")]) box.hidden = true;
  // Cleared before the request and set again only after a chart is drawn, so a failed request
  // leaves no parameters behind.
  belongsTo(undefined);
  openFilter(false);
  // Every type other than "chart-by-entity" falls to the ranges chart, an empty one included.
  const make = type === "chart-by-entity" ? getFilterToCharts : getChartByPeriodRanges;
  if (await make(parameters)) belongsTo(parameters);
}

/** Offers everybody whose days can be shown, and shows the first one of the first person. */
async function getFilterToCharts(parameters: ReportParameters): Promise<boolean> {
  const url = `reports/charts/department/${parameters.departmentId}/${periodPath(parameters)}`;
  const choices = { ...timesheetChoices(parameters), chartType: "BY_ENTITYS_ONE_EMPLOYEE" };
  const answer = await ask<ChartChoices>(url, choices);
  if (!answer?.ok || !answer.reply.data) return false;
  const { prepared } = answer.reply.data;
  // Without people it ends here, before chartParams and the selects are touched.
  if (!prepared.employeesList.length) {
    ShowMessage("error", "GET_DATA_TO_CHART_NOT_FOUND");
    return false;
  }
  // Kept because each later change of person or day sends them again.
  chartParams = answer.reply.data.chartParams;
  const people = prepared.employeesList.map(({ id, fullName }) => new Option(trunc(fullName), String(id)));
  // No option is marked as selected, so a drop-down falls back to its first one, and the call
  // below reads that through value.
  employees.replaceChildren(...people);
  date.replaceChildren(...prepared.calendar.map((day) => new Option(doorDateText(day), String(day))));
  return getChartByEntitysOneEmployee();
}

/** Draws the chosen day of the chosen person. After a failure the selects tell again what is shown. */
export async function getChartByEntitysOneEmployee(): Promise<boolean> {
  // With an empty calendar the select has no value; the 0 keeps that part of the address from
  // being empty.
  const wanted = { employee: employees.value, day: date.value || "0" };
  const url = `reports/chart/by/entitys/byEmployee/${wanted.employee}/byDate/${wanted.day}`;
  const answer = await ask<DayChart>(url, chartParams);
  // No answer leaves the selects as they stand; only a failed one goes on to put them back.
  if (!answer) return false;
  if (!answer.ok || !answer.reply.data) {
    employees.value = shown.employee;
    date.value = shown.day;
    return false;
  }
  // Set only when data has arrived, so a later failure can return to this pair.
  shown = wanted;
  const bars = prepContractStructureForEntitysChart(answer.reply.data);
  const timesText = (from: number, to: number) => {
    // From 0 to 30_600_000 on an ordinary day reads "**** - 08:30:00"; with isNight the 0 is
    // printed as a real time, "00:00:00".
    const start = from === 0 && !bars.isNight ? NO_TIME : doorClockText(from);
    const end = to === MILLISECONDS_IN_DAY && !bars.isNight ? NO_TIME : doorClockText(to);
    return `${start} - ${end}`;
  };
  draw("entitys", bars, timesText);
  return true;
}

/** When the members of a department come and leave. */
async function getChartByPeriodRanges(parameters: ReportParameters): Promise<boolean> {
  const url = `reports/chart/ranges/department/${parameters.departmentId}/${periodPath(parameters)}`;
  const answer = await ask<RangesChart>(url, { ...parameters, type: "BY_EVENTS_RANGES_CHART" });
  if (!answer) return false;
  const chart = answer.ok ? answer.reply.data : undefined;
  // A failed answer and a chart without people end in the same message; a missing answer stays
  // silent.
  if (!chart || !Object.keys(chart.employeesInfo).length) {
    ShowMessage("error", "GET_DATA_TO_CHART_NOT_FOUND");
    return false;
  }
  // The set drops a repeated time: from and to both at 30_600_000 give "08:30:00" once, not a
  // span.
  const timesText = (from: number, to: number) => [...new Set([from, to])].map(doorClockText).join(" - ");
  draw("ranges", prepContractStructureForRangesChart(chart), timesText);
  return true;
}

/**
 * The result can be undefined as well as a failed answer, so callers have to allow for both before
 * they read the reply.
 */
function ask<T>(url: string, data: unknown): Promise<RequestResult<T> | undefined> {
  const request = QueryAjax<T>({ url, method: "POST", data, timeout: TIMEOUT_MS });
  return latest(request, find('[data-action-type="get-charts"]'), card);
}

/**
 * Both charts share one card and one title, so the visibility of both layouts is set on every
 * call. Otherwise the boxes of the chart drawn before would stay open beside the new one.
 */
function draw(kind: "entitys" | "ranges", bars: Bars, timesText: (from: number, to: number) => string): void {
  const hasFilter = kind === "entitys";
  const { chartByEntitys, chartByRanges } = LANG_FILE.reports.page.charts.titles;
  find(".chart-title").textContent = hasFilter ? chartByEntitys : chartByRanges;
  card.hidden = false;
  filter.hidden = !hasFilter;
  find(".j-chart-entitys-result-box").hidden = !hasFilter;
  find(".j-chart-ranges-result-box").hidden = hasFilter;
  const box = hasFilter ? ".chart-by-entitys-one-employee" : ".chart-by-period-ranges";
  drawTimeChart(find(box), bars, { hasLegend: !hasFilter, timesText });
}
