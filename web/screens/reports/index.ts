/*
 * Builds the report page as soon as the language texts are ready, and ties its controls to the
 * code that loads, draws and downloads. One event starts it all: inputs and lists are drawn, dates
 * set, data requested, and handlers attached. The order matters, since later steps read what
 * earlier ones have created.
 */
import "./index.css";
import { html, render } from "lit-html";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { choiceBar } from "../../widgets/choiceBar.ts";
import type { WantedPage } from "../../widgets/pagination.ts";
import { getChartByEntitysOneEmployee, initChartTypeForCreate } from "./charts.ts";
import { InitDatetimepickerReports, lastMonthDate, lastWeekDate, todayDate, yesterdayDate } from "./dates.ts";
import { downloadReport } from "./downloads.ts";
import { openFilter } from "./filter.ts";
import { showOrHideDate } from "./layout.ts";
import { drawLists, getAllEntitys, getDepartments, getEntitys } from "./lists.ts";
import { getReports } from "./results.ts";
import { loadControllers, loadPersons, showOrHideDateReportType, startRules } from "./rules.ts";
import { compareWithFilter } from "./shown.ts";
import { drawTicks } from "./ticks.ts";
import { showOrHideDateInTableReport } from "./timesheet.ts";
import { drawEmployeesReportsByEntitys } from "./zoneDetail.ts";

/*
 * The filter on top is read into `ReportParameters` (filter.ts), with what is chosen out of the lists of the server (lists.ts);
 * rules.ts says which choices go together. From these parameters results.ts shows a page of figures, charts.ts a chart, and
 * downloads.ts opens a workbook. Figures that belong to another filter say so (shown.ts).
 */
document.addEventListener("lang-ready", () => {
  // Comes first because the menu and the yes/no inputs must exist before chosen() can read them.
  drawChoices();
  drawTicks(showOrHideDateInTableReport);
  // Creates the pickers that the loads below fill, so none of these can start sooner. Choosing
  // other zones loads the controllers anew.
  drawLists({ department: showOrHideDateReportType, zones: loadControllers });
  void loadPersons();
  InitDatetimepickerReports();
  // Needs the pickers from the line above, and gives them their first period.
  todayDate();
  // Started side by side without waiting, so a slow answer doesn't keep the controls from being
  // connected.
  for (const load of [getDepartments, getEntitys, getAllEntitys, loadControllers]) void load();
  startRules();
  connectControls();
  // Called once by hand, because the menu itself calls it only on a change.
  showOrHideDate();
});

function drawChoices(): void {
  const { timesheet, movements, traffic, title } = LANG_FILE.reports.page;
  // The keys become the values that chosenReport answers with. They also pick the function in
  // downloads.ts and the box in layout.ts, so they have to agree everywhere.
  const kinds = { timesheet: timesheet.title, movements: movements.title, traffic: traffic.title };
  const menu = choiceBar({ title, name: "menu", choices: kinds, onChange: showOrHideDate });
  render(menu, find(".j-menu-reports"));

  const { workZone, deletedPersons, lunchTime } = timesheet.filter;
  const questions = {
    "work-zone": workZone.title,
    "include-del-persons": deletedPersons,
    "lunch-time": lunchTime,
  };
  const answers = { no: workZone.no, yes: workZone.yes };
  // Each name serves twice: for the inputs, where readFilter looks them up, and for the
  // data-choice of the place they are drawn into.
  for (const [name, title] of Object.entries(questions)) {
    const bar = choiceBar({ title, name, choices: answers });
    render(html`<span class="form-label">${title}</span>${bar}`, find(`[data-choice="${name}"]`));
  }
}

function connectControls(): void {
  const templates = {
    ".j-last-month": lastMonthDate,
    ".j-last-week": lastWeekDate,
    ".j-yesterday": yesterdayDate,
    ".j-today": todayDate,
  };
  for (const [selector, setDates] of Object.entries(templates))
    find(selector).addEventListener("click", () => {
      setDates();
      // Compared by hand, as a value set by script raises no change event of its own.
      compareWithFilter();
    });
  const filter = find(".j-report-filter-box");
  // Change events bubble, so one listener covers the fields of the whole form.
  filter.addEventListener("change", compareWithFilter);
  filter.addEventListener("submit", (event) => {
    // Without this the browser would send the form itself and leave the page.
    event.preventDefault();
    void getReports();
  });
  const toggle = find(".j-btn-filter");
  toggle.addEventListener("click", () => openFilter(!toggle.matches(".active")));
  find('[data-action-type="download-reports"]').addEventListener("click", downloadReport);
  // One listener on the container also serves buttons drawn later. With closest, a click on
  // something inside a button counts as well; a click elsewhere finds null and is ignored.
  find(".j-timesheet").addEventListener("click", ({ target }) => {
    const button = (target as Element).closest(".j-info-by-entitys");
    if (button) drawEmployeesReportsByEntitys(button);
  });
  find(".j-chart-filter-box").addEventListener("change", getChartByEntitysOneEmployee);
  for (const item of document.querySelectorAll<HTMLElement>(".chart-type-buttons [data-type]"))
    item.addEventListener("click", () => {
      // Closes the menu, and gives its button the focus back.
      item.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
      void initChartTypeForCreate(item.dataset.type ?? "");
    });
  // The event says in its detail which page is wanted, while a submit of the form passes none.
  document.addEventListener("page-changing", (event) => {
    void getReports((event as CustomEvent<WantedPage>).detail);
  });
}
