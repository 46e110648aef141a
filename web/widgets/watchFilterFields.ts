/*
 * Builds the markup of the filter that WatchFilter draws into its box, with places for the
 * switches and choices of each page. It only returns templates: values, limits and listeners are
 * added afterwards by scripts, which find the fields by their classes and names. Two smaller
 * templates, for a switch and for a picker, serve the filter itself and are exported too.
 */
import { html } from "lit-html";
import { LANG_FILE } from "../runtime/language.ts";

/** What each page puts into the filter. */
export interface FilterParts {
  /** Switches beside that of the real time. */
  switches?: unknown;
  /** What is chosen, after the persons. */
  choices: unknown;
  /** Stands on the button that lists a period which has ended. */
  applyText: string;
  /** The class by which scripts find that button. */
  applyName?: string;
}

/**
 * Without an applyName the button is found only by j-filter-apply, the class that WatchFilter
 * uses.
 */
export function watchFilterFields({ switches, choices, applyText, applyName = "" }: FilterParts) {
  const texts = LANG_FILE.controllerEventsPage.table;
  // WatchFilter looks up "real-time", "from-date", "to-date" and the classes that begin with
  // j-filter, j-interval and j-to-date here, so a renamed one must change there too. The lower
  // limit of the interval matches its check, which puts the page's own interval in place of
  // anything below 1.
  return html`
    <header class="card-header">
      <h2 class="card-title">${texts.filter}</h2>
      <button
        class="btn btn-icon"
        type="button"
        data-toggle="card-collapse"
        aria-expanded="false"
        aria-label=${texts.toggleFilter}
        data-tip
      >
        <i class="fe fe-chevron-up"></i>
      </button>
    </header>
    <div class="card-body watch-filter">
      <div class="watch-switches">
        ${watchSwitch("real-time", texts.inRealTime, "j-watch-in-real-time", true)} ${switches}
      </div>
      <label class="j-interval-box">
        <span class="form-label">${texts.interval}</span>
        <input class="form-control j-interval-input" type="number" min="1" step="1" name="real-time-interval" />
      </label>
      <div class="j-time-events-logs">
        <label>
          <span class="form-label">${texts.period}</span>
          <select class="form-select j-period-select"></select>
        </label>
        <label>
          <span class="form-label">${texts.fromDate}</span>
          <input class="form-control" name="from-date" placeholder=${LANG_FILE.week.from} />
        </label>
        <label class="j-to-date-box">
          <span class="form-label">${texts.toDate}</span>
          <input class="form-control" name="to-date" placeholder=${LANG_FILE.week.to} />
        </label>
      </div>
      ${watchChoice("employees", texts.persons, "j-employees")} ${choices}
    </div>
    <footer class="card-footer watch-actions">
      <span class="watch-hint">${texts.realTimeHint}</span>
      <button class="btn j-filter-clear" type="button">${texts.clearFilter}</button>
      <button class="btn j-filter-save" type="button">${texts.saveFilter}</button>
      <button class="btn btn-primary j-filter-apply ${applyName}" type="button">${applyText}</button>
    </footer>
  `;
}

/**
 * isOn sets the checked attribute, which is only the state at the start. WatchFilter then sets the
 * real-time switch from its cookie, where anything but "false" leaves it on.
 */
export function watchSwitch(name: string, label: string, box = "", isOn = false) {
  return html`
    <label class="form-check form-switch ${box}">
      <input class="form-check-input" type="checkbox" name=${name} ?checked=${isOn} />
      <span class="form-check-label">${label}</span>
    </label>
  `;
}

/** The place of a picker, off until its list is here. */
export function watchChoice(id: string, label: string, name: string) {
  // For the persons, restoreChoice turns the picker on once the list has come. Until then
  // WatchFilter leaves their cookie alone when saving, so an earlier choice isn't lost. The id
  // ties the label to the select and must be unique on the page.
  return html`
    <div class="watch-choice">
      <label class="form-label" for=${id}>${label}</label>
      <select id=${id} class=${name} multiple disabled></select>
    </div>
  `;
}
