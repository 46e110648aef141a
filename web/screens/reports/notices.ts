import { html } from "lit-html";
import { LANG_FILE } from "../../runtime/language.ts";
import { withNumbers } from "../../runtime/text.ts";

/* What stands in the place of a table that isn't there. */

export function loading() {
  const { sLoadingRecords } = LANG_FILE.dataTablesLanguage;
  return html`
    <p class="list-notice"><span class="spinner-border spinner-border-sm"></span> ${sLoadingRecords}</p>
  `;
}

export function empty() {
  const { noDataAvailableForThisPeriod } = LANG_FILE.reports.page;
  return html`<h3 class="list-notice j-report-empty">${noDataAvailableForThisPeriod}</h3>`;
}

/** Stands above a table that lacks the rows of some people: nobody would miss them among hundreds. */
export function missing(people: number) {
  const text = withNumbers(LANG_FILE.reports.page.leftOut, { TOTAL: people });
  return html`<p class="notice report-missing" role="status">${text}</p>`;
}
