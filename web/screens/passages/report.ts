/*
 * Fetches the passage counts for a filter and draws them as a table in which each zone can unfold
 * its pass points. loadReport and refreshReport both end in load, which keeps the answer in the
 * module's `filter` and `zones`. drawReport renders from these, from expandedZones and from the
 * typed start values. Clicks and typing change that state and draw again without a request. An
 * answer that LatestAnswer no longer wants is dropped before it changes anything.
 */
import { html, nothing, render } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { repeat } from "lit-html/directives/repeat.js";
import type { PassagesReport } from "../../../src/routes/reports/passagesController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import { doorTimeOf } from "../../runtime/time.ts";
import { PeriodFilterFollow } from "../../widgets/periodFilter.ts";
import { markRefresh } from "../../widgets/table.ts";
import { beginValues, setBeginValue } from "./beginValues.ts";

type Zone = PassagesReport["result"][number];
type Point = Zone["passPoints"][number];

interface PassagesFilterParams {
  /** Door times. There is no end in real time. */
  fromDate: number;
  toDate?: number;
  /** Missing for all. */
  selectedPersons?: string[];
  selectedZones?: string[];
  confirmedPassages?: true;
}

/** The keys of the zones whose pass points are shown. */
export const expandedZones = new Set<string>();

const box = find(".j-passages-report-box");
const answers = new LatestAnswer();
let filter: PassagesFilterParams = { fromDate: 0 };
/** Null before the first answer, and missing after a failure. */
let zones: readonly Zone[] | null | undefined = null;

/** Counts by another filter from now on. */
export async function loadReport(chosen: PassagesFilterParams): Promise<void> {
  // Stored before the answer comes, so that a refresh in between already asks with the new filter.
  filter = chosen;
  // Only an answer that is still wanted ends this state in load, so an overtaken one can't end it
  // too early.
  box.ariaBusy = "true";
  await load(chosen, answers.open());
}

/** Counts anew. What is shown stays after a failure. */
export async function refreshReport(): Promise<boolean> {
  // Until the filter is complete there is nothing to count.
  if (!filter.fromDate) return true;
  // What was typed belongs to a start, which mustn't change each moment.
  const period = PeriodFilterFollow("days");
  // The start moves along only if PeriodFilterFollow gives a period. Otherwise the chosen one
  // stays.
  const fromDate = period ? doorTimeOf(period.fromDate.getTime()) : filter.fromDate;
  return load({ ...filter, fromDate }, answers.poll(), true);
}

async function load(chosen: PassagesFilterParams, isWanted: () => boolean, isPoll = false): Promise<boolean> {
  // An undefined value would end up in the address as the word "undefined". A list is joined by
  // commas: ["3", "7"] becomes "selectedZones=3,7".
  const fields = Object.entries(chosen).filter(([, value]) => value !== undefined);
  const { ok, reply } = await QueryAjax<PassagesReport>({
    url: `reports/passages?${fields.map(([name, value]) => `${name}=${value}`).join("&")}`,
    method: "GET",
    isPoll,
  });
  if (!isWanted()) return ok;
  if (ok) {
    // Until then the figures, and what was typed, are those of the former day.
    filter = chosen;
    // A good answer without a result counts as an empty list, since null would show the loading
    // notice again.
    zones = reply.data?.result ?? [];
  } else if (!isPoll) zones = undefined;
  box.ariaBusy = null;
  markRefresh(find(".j-refresh"), !ok);
  drawReport();
  return ok;
}

export function drawReport(): void {
  const { noDataAvailableForThisPeriod } = LANG_FILE.reports.page;
  const { sLoadFailed, sLoadingRecords } = LANG_FILE.dataTablesLanguage;
  // An empty list is truthy, so it gives the notice about missing data, while null means loading
  // and undefined a failure.
  const reason = zones ? noDataAvailableForThisPeriod : zones === null ? sLoadingRecords : sLoadFailed;
  const notice = html`<p class="list-notice j-report-empty">${reason}</p>`;
  // Another period has other fields: nothing that was typed for this one stays in them.
  const table = zones?.length ? keyed(beginValues(filter.fromDate), tableOf(zones)) : notice;
  render(table, box);
}

function tableOf(zones: readonly Zone[]) {
  const { entity, passPoint, start, inside, outside, end } = LANG_FILE.passagesPage.report;
  // Each zone has a body of its own, keyed by its id, so its input moves along with it when the
  // order of the zones changes.
  return html`
    <table class="table paged-table passages j-report-table">
      <thead><tr>${[entity, passPoint, start, inside, outside, end].map((title) => html`<th>${title}</th>`)}</tr></thead>
      ${repeat(zones, keyOf, (zone) => html`<tbody>${zoneRows(zone)}</tbody>`)}
    </table>
  `;
}

function zoneRows(zone: Zone) {
  const { entity, start, inside, outside, end } = LANG_FILE.passagesPage.report;
  const key = keyOf(zone);
  const isExpanded = expandedZones.has(key);
  // Nothing typed counts as 0. With 5 at the start, 12 in and 9 out, the last cell shows 8.
  const before = beginValues(filter.fromDate)[key] ?? 0;
  const name = zoneName(zone);
  const toggle = ({ target }: Event) => {
    // The whole row reacts to clicks, so one into the number field must not fold the zone.
    if ((target as Element).closest("input")) return;
    // `delete` returns false if the key wasn't there, and then the zone is opened instead.
    if (!expandedZones.delete(key)) expandedZones.add(key);
    drawReport();
  };
  const type = ({ currentTarget }: Event) => {
    // An emptied field gives 0, because Number("") is 0.
    setBeginValue(filter.fromDate, key, Number((currentTarget as HTMLInputElement).value));
    drawReport();
  };
  // `value` is set as an attribute, which no longer changes the shown text once somebody has
  // typed. So the redraw after each keystroke leaves the field as it was typed.
  return html`
    <tr class="passages-zone" @click=${toggle}>
      <td data-title=${entity}>
        <button class="zone-toggle" type="button" aria-expanded=${isExpanded}>
          <i class="fe fe-chevron-${isExpanded ? "down" : "right"}"></i>${name}
        </button>
      </td>
      <td></td>
      <td data-title=${start}>
        <input
          class="form-control form-control-sm"
          type="number"
          step="any"
          aria-label="${name}: ${start}"
          value=${before}
          @input=${type}
        />
      </td>
      <td data-title=${inside}>${zone.inside.toLocaleString()}</td>
      <td data-title=${outside}>${zone.outside.toLocaleString()}</td>
      <td data-title=${end}>${(before + zone.inside - zone.outside).toLocaleString()}</td>
    </tr>
    ${isExpanded ? zone.passPoints.map(pointRow) : nothing}
  `;
}

/**
 * The first, third and last cells stay empty: start and end values exist only for a whole zone.
 */
function pointRow(point: Point) {
  const { passPoint, inside, outside } = LANG_FILE.passagesPage.report;
  return html`
    <tr>
      <td></td>
      <td data-title=${passPoint}>${pointName(point)}</td>
      <td></td>
      <td data-title=${inside}>${point.inside.toLocaleString()}</td>
      <td data-title=${outside}>${point.outside.toLocaleString()}</td>
      <td></td>
    </tr>
  `;
}

/** "null" for what was recorded without a zone. */
function keyOf({ entity }: Zone): string {
  return String(entity.id);
}

function zoneName({ entity: { id, name } }: Zone): string {
  if (id === null) return LANG_FILE.passagesPage.report.unknownZone;
  return name ? trunc(name) : `#${id}`;
}

function pointName({ passPoint: { id, name }, controller }: Point): string {
  // The first text that isn't empty wins: own name, controller name, serial number. If there is
  // none, an id of 12 gives "#12" and a missing id a dash.
  const known = name ? trunc(name) : controller?.name || controller?.serial;
  return String(known || (id === null ? "-" : `#${id}`));
}
