import { type Pages, root } from "../../test/support/pages.ts";
import { timesheetOf } from "../../test/support/timesheet.ts";
import { type Figure, median } from "../figure.ts";
import { workOf } from "./work.ts";

const ROUNDS = 7;

/** A year costs what its days do: nobody searches the whole table for the place of each value. */
export async function measureReports(pages: Pages): Promise<Figure> {
  const page = await pages.open("/reports.html", { login: root });
  let days = 31;
  await page.route("**/reports/timesheet/**", (route) => route.fulfill({ json: timesheetOf(days) }));
  await page.evaluate(
    'for (const kind of document.querySelectorAll("[name=report-type]")) kind.checked = true',
  );
  const work = await workOf(page);
  const workFor = async (wanted: number) => {
    days = wanted;
    // Another kind of report in between leaves nothing of the table.
    for (const kind of ["traffic", "timesheet"]) await page.locator(`[name=menu][value=${kind}]`).check();
    return work(() => page.evaluate(drawing(days)));
  };
  const months: number[] = [];
  const years: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    months.push(await workFor(31));
    years.push(await workFor(366));
  }
  await page.context().close();
  return {
    name: "ten people over 366 days",
    value: median(years) / median(months),
    limit: 10,
    unit: "times the work of drawing 31",
  };
}

/** In the page: asks for the timesheet, and waits until it's painted with a column for each day. */
const drawing = (days: number) => `new Promise((resolve) => {
  const look = () => {
    const isDrawn = document.querySelectorAll(".j-timesheet thead th").length === ${days} + 5;
    requestAnimationFrame(isDrawn ? () => setTimeout(resolve) : look);
  };
  document.querySelector('[data-action-type="get-reports"]').click();
  look();
})`;
