import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { readFilter } from "./filter.ts";
import type { ReportParameters } from "./parameters.ts";

/** What the figures on the page were made from. */
let shown: string | undefined;

/** From now on the page shows figures for these parameters, or none. */
export function belongsTo(parameters?: ReportParameters): void {
  shown = parameters && JSON.stringify(parameters);
  compareWithFilter();
}

export function isShown(parameters: ReportParameters): boolean {
  return shown === JSON.stringify(parameters);
}

/** People are paid by these figures: they say so when the filter above them isn't theirs. */
export function compareWithFilter(): void {
  const isOther = shown !== undefined && !isShown(readFilter());
  find(".j-filter-changed").textContent = isOther ? LANG_FILE.reports.page.filterChanged : "";
  find(".j-results").classList.toggle("is-outdated", isOther);
}
