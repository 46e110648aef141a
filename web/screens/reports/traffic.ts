/*
 * Fetches one page of figures per zone and draws them as a table. Asking and drawing are apart:
 * the request resolves to a function that draws when the caller runs it, so an answer that came
 * too late can be dropped. No figures are kept here between drawings.
 */
import { html, render } from "lit-html";
import type { TrafficReport } from "../../../src/routes/reports/trafficController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { trunc } from "../../runtime/text.ts";
import type { WantedPage } from "../../widgets/pagination.ts";
import { empty, loading } from "./notices.ts";
import { periodPath, type ReportParameters } from "./parameters.ts";

type ZoneTraffic = TrafficReport["result"][number];

export async function getReportsTraffic(
  parameters: ReportParameters,
  { start, length }: WantedPage,
): Promise<() => number> {
  const url = `reports/traffic/${periodPath(parameters)}?offset=${start}&limit=${length}`;
  const { ok, reply } = await QueryAjax<TrafficReport>({ url, method: "GET" });
  const report = ok ? reply.data : undefined;
  return () => {
    // A failed request gives null and so a notice. A good reply without `result` gives an empty
    // list, and thus a table with its head alone.
    drawTrafficReports(report ? (report.result ?? []) : null);
    return report?.recordsTotal ?? 0;
  };
}

/** Null when there are no figures, nothing before the first ones. */
export function drawTrafficReports(zones: readonly ZoneTraffic[] | null | undefined): void {
  const { entity, inside, outside, button } = LANG_FILE.reports.page.traffic;
  // A zone without a name goes by its id, such as #12.
  const row = (zone: ZoneTraffic) => html`
    <tr class="j-traffic-reports">
      <th class="j-entity" scope="row">${zone.entity.name ? trunc(zone.entity.name) : `#${zone.entity.id}`}</th>
      <td class="j-inside">${zone.inside}</td>
      <td class="j-outside">${zone.outside}</td>
      <td class="j-button">${zone.button}</td>
    </tr>
  `;
  // As a function it is built only when there is a list to show.
  const table = () => html`
    <div class="report-rows">
      <table class="traffic-table j-report-table">
        <thead>
          <tr>${[entity, inside, outside, button].map((title) => html`<th scope="col">${title}</th>`)}</tr>
        </thead>
        <tbody>${zones?.map(row)}</tbody>
      </table>
    </div>
  `;
  const notice = zones === null ? empty() : loading();
  render(zones ? table() : notice, find(".j-traffic"));
}
