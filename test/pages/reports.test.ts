/*
 * Drives the reports page in a browser against one server that is filled once, with a month of
 * data for 300 people, and shared by the tests. `open` puts a fresh page into the module variable
 * `page`, and the small helpers look that variable up when they are called, so a test has to call
 * `open` before it uses them. Some tests read figures from the server and compare the screen with
 * the downloaded workbook; others replace or hold back answers on the way, to fix the data or the
 * timing. The last test takes screenshots on pages of its own and hands them on explicitly.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { fillMonth } from "../support/month.ts";
import { Pages } from "../support/pages.ts";
import { setUp } from "../support/setUp.ts";
import { timesheetOf } from "../support/timesheet.ts";
import { sheetsOf } from "../support/workbook.ts";
import { openYard } from "../support/yard.ts";

/* What an accountant reads and takes away: a month of 300 people, and somebody who is at work today. */

const PATH = "/reports.html";
const CARD = "C2448A";
const accountant = { login: "accountant", password: "secret" };

const today = new Date();
/**
 * Midnight UTC at the start of last month, the month that the "Last month" button reports. In
 * January the month index becomes -1, which `Date.UTC` turns into December of the year before.
 */
const firstDay = Date.UTC(today.getFullYear(), today.getMonth() - 1, 1);

let pages: Pages;
let page: Page;

// The order matters: the server must run before the month is filled, and root creates the
// accountant, as whom `open` later signs in. The returned function stops what was started here.
setUp(async () => {
  pages = await Pages.start();
  await fillMonth(pages.server, firstDay, 300);
  const browser = await pages.server.asRoot();
  await browser.send("POST", "/user", { ...accountant, role: "accountant" });
  return () => pages.stop();
}, 180_000);

afterEach(() => pages.closeAll());

async function open(visit = {}): Promise<void> {
  // `visit` is spread after the login, so a test can add a width, a time zone or canned replies,
  // and could even replace the login.
  page = await pages.open(PATH, { login: accountant, ...visit });
}

const button = (name: string) => page.getByRole("button", { name, exact: true });
const table = () => page.locator(".j-timesheet table");
const text = (content: string) => page.getByText(content, { exact: true });

/**
 * The keys go to whatever has the focus, so the click on the combobox must come first. `on`
 * defaults to the page of the running test; the screenshot test passes its own.
 */
async function choose(name: string, choice: string, on = page): Promise<void> {
  await on.getByRole("combobox", { name }).click();
  await on.keyboard.type(choice);
  await on.keyboard.press("Enter");
}

/**
 * Returning before the table is there would let `lines` read an empty document, since it evaluates
 * once and does not wait.
 */
async function lastMonth(): Promise<void> {
  await button("Last month").click();
  await button("Report").click();
  await table().waitFor();
}

/** The texts of the shown lines, by the person and the kind. */
const lines = () =>
  page.evaluate<Record<string, string[]>>(`Object.fromEntries(
    [...document.querySelectorAll(".j-timesheet tbody")].flatMap((person) =>
      [...person.querySelectorAll("tr:not(.j-employee-info)")].map((line) => {
        const [kind, ...cells] = [...line.cells].map((cell) => cell.textContent);
        return [person.querySelector("tr").dataset.name + ": " + kind, cells];
      })))`);

/** Each sheet of the workbook that a click on "Download" brings. */
async function download(): Promise<Record<string, unknown[][]>> {
  // A window that becomes a download tells of it in the one that opened it.
  const file = page.waitForEvent("download");
  // The wait for the download is already registered at this point, so the event can't slip by
  // between the click and the listener.
  await button("Download").click();
  // `path()` resolves when the download has finished, so the synchronous read gets the whole file.
  return sheetsOf(readFileSync(await (await file).path()));
}

/** Cells as the screen shows them. */
const asShown = (cells: unknown[] = []) => Array.from(cells, (cell) => String(cell ?? "-"));

/** Holds back the answers to requests of an address, until the returned function is called. */
async function hold(address: string): Promise<() => void> {
  // A placeholder for the type checker: the executor of the promise below runs at once and puts
  // the real `resolve` here before `hold` returns.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route(address, async (route) => {
    // The request reaches the server without delay and just the answer waits. Once `release` has
    // been called the promise stays resolved, so later requests to the address pass straight
    // through.
    const response = await route.fetch();
    await released;
    await route.fulfill({ response });
  });
  return release;
}

/** How many elements can be seen in the table that scrolls. */
const inView = (selector: string) =>
  page.evaluate<number>(`[...document.querySelectorAll(".report-table ${selector}")].filter((element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  }).length`);

test("a month of 300 people is read page by page, and the workbook has the same figures", async () => {
  await open({ width: 1440 });
  await lastMonth();
  // Listening starts after the report has been drawn, so an address with "/reports/" in this list
  // can come only from ticking the two kinds. Their lines must be drawn from figures the page
  // already has.
  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
  for (const kind of ["Strict", "Flexible"]) await page.getByLabel(kind, { exact: true }).check();
  await page.locator(".j-floating").first().waitFor();
  expect(asked.filter((url) => url.includes("/reports/"))).toEqual([]);

  // Scrolled this far right and down, names, kinds, totals and headings stay visible only if they
  // stick to the edges of the table.
  await page.evaluate('document.querySelector(".report-rows").scrollTo(1000, 350)');
  // The selector travels inside the compared pair so that a failure names it, and `expect.soft`
  // lets the remaining selectors be tried after one has failed.
  for (const part of [
    "tbody .report-name > div",
    "tbody .report-kind-cell",
    "tbody .report-total",
    "thead th",
  ])
    expect.soft([part, await inView(part)]).toEqual([part, expect.toSatisfy((seen) => seen > 3)]);
  // Zero means that the document itself has nothing to scroll: the rows scroll within their own
  // box.
  expect(await page.evaluate("document.documentElement.scrollHeight - innerHeight")).toBe(0);

  const release = await hold("**/reports/timesheet/**");
  await button("Next page").click();
  await page.locator(".j-timesheet.active").waitFor();
  // While the answer is held back, the old page of people must stay readable under the loading
  // state.
  expect(Object.keys(await lines())[0]).toMatch("Person 001");
  release();
  await page.locator(".j-timesheet:not(.active)").waitFor();
  // Ten people to a page with three kinds of lines each make 30 entries, so the second page begins
  // with person 11. The entries are keyed by name and kind, so two people of the same name would
  // merge into one.
  expect(Object.keys(await lines())).toHaveLength(30);
  expect(Object.keys(await lines())[0]).toMatch("Person 011");
  const place =
    "(({ scrollLeft, scrollTop }) => [scrollLeft, scrollTop])(document.querySelector('.report-rows'))";
  // Turning the page keeps the columns the reader was looking at, but goes back up to the first
  // row.
  expect(await page.evaluate(place)).toEqual([1000, 0]);
  // The focus has to survive the redraw, or somebody using the keyboard would lose their place
  // after each page.
  expect(await page.evaluate("document.activeElement.textContent")).toBe("Next page");

  // This is the number of the last page: 300 people, ten at a time, make 30 pages.
  await button("30").click();
  await page.getByText("Records from 291 to 300 of 300").waitFor();
  const shown = await lines();
  const sheets = await download();
  // Every sheet is one kind of line, with a heading row that is dropped here. Its last ten rows
  // are the people of page 30. The second column has no counterpart in the lines on the screen and
  // is skipped, and the rest is keyed as in `lines`. The screen goes by person and the workbook by
  // kind, which doesn't matter, as `toEqual` ignores the order of keys.
  const figures = Object.entries(sheets).flatMap(([kind, [, ...people]]) => {
    expect(people).toHaveLength(300);
    return people.slice(-10).map(([name, , ...cells]) => [`${name}: ${kind}`, asShown(cells)]);
  });
  expect(shown).toEqual(Object.fromEntries(figures));
}, 120_000);

test("only the latest answer is drawn, and figures say when the filter isn't theirs", async () => {
  await open();
  // The timesheet is asked for first but answered last: its answer is held until the traffic
  // report, asked for second, has been drawn.
  const release = await hold("**/reports/timesheet/**");
  await button("Last month").click();
  await button("Report").click();
  await text("Traffic").click();
  await button("Report").click();
  const line = page.locator(".number-of-records");
  await page.locator(".traffic-table").waitFor();
  // Registered before `release`, because the response may arrive as soon as the route is let go.
  // Without waiting for it, the checks below could pass before the late answer had a chance to do
  // harm.
  const late = page.waitForResponse("**/reports/timesheet/**");
  release();
  await late;
  expect(await line.textContent()).toBe("Records from 1 to 3 of 3");
  expect(await table().count()).toBe(0);

  const notice = page.getByText("The filter has changed");
  expect(await notice.count()).toBe(0);
  await button("Yesterday").click();
  await notice.waitFor();
  // Choosing the reported period again makes the filter match the figures, so the notice must go
  // without a new report.
  await button("Last month").click();
  await notice.waitFor({ state: "detached" });
});

test("who turns the page after a change of the filter sees the first of its people", async () => {
  await open();
  await lastMonth();
  await button("30").click();
  await page.getByText("Records from 291 to 300 of 300").waitFor();
  await button("Filter").click();
  await choose("Employees", "Person 005");
  await page.keyboard.press("Tab");
  // From page 30 this would lead to page 29, which starts at person 281. The changed filter leaves
  // a single person, so the page must start again from record 1.
  await button("Previous page").click();
  await page.getByText("Records from 1 to 1 of 1").waitFor();
});

test("the last day of a period is meant whole, and a refused date gives way to the next click", async () => {
  await open();
  const upTo = page.locator('[name="to-date"]');
  await upTo.fill("01/01/2999");
  await button("Report").click();
  await page.getByText("This date is too early or too late here").waitFor();
  // The refused date is still in the field here. The button must overwrite it rather than be
  // blocked by it.
  await button("Last month").click();
  expect(await upTo.inputValue()).toMatch(/ 23:59$/);
  await upTo.click();
  await page.locator(".flatpickr-calendar.open").getByText("15", { exact: true }).click();
  expect(await upTo.inputValue()).toMatch(/^15.* 23:59$/);
  // The sample date serves only for its length: ten characters keep the day and cut off the time,
  // so the page itself has to supply the end of the day.
  await upTo.fill((await upTo.inputValue()).slice(0, "15/11/2026".length));
  const [request] = await Promise.all([page.waitForRequest("**/reports/timesheet/**"), upTo.press("Enter")]);
  const { pathname } = new URL(request.url());
  // The end of the period is the last part of the path. Fifteen whole days after the first of the
  // month is midnight at the start of the 16th, and one millisecond less is the last moment of the
  // 15th.
  expect(Number(pathname.split("/").at(-1))).toBe(firstDay + 15 * 86_400_000 - 1);
});

test("a filter that no cookie can hold opens no window", async () => {
  // The ids run from 1000 to 1699, so 600 of them take 2400 digits even before separators.
  const data = Array.from({ length: 700 }, (_, place) => ({ id: place + 1000, fullName: `Person ${place}` }));
  await open({ replies: { "GET /employees/allNotRemoved/short/department/0": { code: 200, data } } });
  await text("Movements").click();
  const chooseFirst = (count: number) =>
    page.evaluate(
      `document.querySelector("select.j-employees").tomselect.setValue([${data.slice(0, count).map(({ id }) => id)}])`,
    );
  await chooseFirst(600);
  let windows = 0;
  page.on("popup", () => windows++);
  await button("Download").click();
  await page.locator(".toast-message.is-error").waitFor();
  await page.locator(".field-problem", { hasText: "Too many" }).waitFor();
  // Checked after both messages have appeared, when the click has had its effect; checked right
  // after the click, a zero would prove little.
  expect(windows).toBe(0);
  // The same page with one person must download normally. The count of windows carries on from
  // zero, so the 1 below also shows that the listener does notice a window.
  await chooseFirst(1);
  expect(Object.keys(await download())).toEqual(["Movements"]);
  expect(windows).toBe(1);
});

test("kinds of lines, lunch, zones and rates are on offer where they make sense", async () => {
  // Three departments that differ in two properties: flexible hours or not, and night shift or
  // not. The expectations below show which combination brings which kinds of lines.
  const schedule = { isNightShift: false };
  const data = {
    0: [
      { id: 1, name: "By day", isFlexitime: false, schedule },
      { id: 2, name: "By night", isFlexitime: false, schedule: { isNightShift: true } },
      { id: 3, name: "Flexible", isFlexitime: true, schedule },
    ],
  };
  await open({ replies: { "GET /departments": { code: 200, data } } });
  await button("Report").click();
  await button("Filter").click();
  const tariff = page.getByLabel("Pay", { exact: true });
  // Only visible kinds are read, so a kind that is in the page but hidden counts as not offered.
  const offered = async (department: string, rate: string) => {
    await choose("Departments", department);
    await tariff.selectOption(rate);
    const kinds = await page.locator(".report-kind:visible").allTextContents();
    return kinds.map((kind) => kind.trim()).join(", ");
  };
  const always = "Arrivals & Departures, Strict";
  const violations = "Undertime, Overtime, Late, Early departures";
  const [strict, free] = ["Pay, strict", "Pay, flexible"];
  // With rate "0" there are no pay lines, and for all departments together no violations. By day,
  // everything is offered. The night shift loses both flexible kinds, and the flexible department
  // loses the violations and the flexible pay but keeps the strict pay.
  expect(await offered("All", "0")).toBe(`${always}, Flexible`);
  expect(await offered("By day", "1")).toBe(`${always}, Flexible, ${violations}, ${strict}, ${free}`);
  expect(await offered("By night", "2")).toBe(`${always}, ${violations}, ${strict}`);
  expect(await offered("Flexible", "1")).toBe(`${always}, Flexible, ${strict}`);

  const answer = (question: string, yesOrNo: string) =>
    page.getByRole("radiogroup", { name: question }).getByLabel(yesOrNo);
  const [zones, lunch] = ["Count the time in work zones only", "Deduct lunch"];
  const zoneRates = tariff.locator("option[value='3']");
  // Rate "3" depends on counting work zones only: it is disabled until that is answered "Yes", and
  // going back to "No" must also reset a rate already chosen to "0".
  expect(await zoneRates.isDisabled()).toBe(true);
  await answer(zones, "Yes").check();
  // Work zones and lunch exclude each other: a "Yes" to either disables the "Yes" of the other,
  // which is checked here in one direction and at the end in the other.
  expect(await answer(lunch, "Yes").isDisabled()).toBe(true);
  await tariff.selectOption("3");
  await answer(zones, "No").check();
  expect([await tariff.inputValue(), await zoneRates.isDisabled()]).toEqual(["0", true]);
  await answer(lunch, "Yes").check();
  expect(await answer(zones, "Yes").isDisabled()).toBe(true);
});

test("each question of the filter asks for what it says", async () => {
  const data = [{ id: 8, name: "Front door", serial: 1 }];
  await open({ replies: { "GET /controllers/shortList/3": { code: 200, data } } });
  await button("Last month").click();
  // Empty at first, so the first call of `change` returns everything the report asks for. Each
  // later call is measured against the one before, which makes the order of the calls below part
  // of the test.
  let before: Record<string, unknown> = {};
  /** What the report asks for after the change, where it differs from what it asked for before. */
  const change = async (work: () => Promise<unknown>): Promise<Record<string, unknown>> => {
    await button("Filter").click();
    await work();
    const [request] = await Promise.all([
      page.waitForRequest("**/reports/timesheet/**"),
      button("Report").click(),
    ]);
    // The department is in the address and not in the body, so it is merged with the body to be
    // compared like the other fields.
    const [, department] = request.url().match(/department\/(\d+)\//) ?? [];
    const now = { department, ...request.postDataJSON() };
    // Comparing as JSON treats arrays with the same contents as equal. The loop goes over the new
    // request, so a field that disappeared from it would not show up as news.
    const news = Object.entries(now).filter(
      ([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name]),
    );
    before = now;
    return Object.fromEntries(news);
  };
  // Returns a function instead of acting at once, because `change` has to press "Filter" before
  // the answer is given.
  const answer = (question: string, yesOrNo: string) => () =>
    page.getByRole("radiogroup", { name: question }).getByLabel(yesOrNo).check();
  const tariff = page.getByLabel("Pay", { exact: true });

  // The first request may hold more than is listed, hence the loose match. The later ones use
  // `toEqual`, which also proves that a change to one question leaves the others alone.
  expect(await change(async () => {})).toMatchObject({
    department: "0",
    includeSubDepartments: false,
    groupByDepartments: false,
    includeDelPersons: false,
    zone: false,
    lunchTime: false,
    rateFlag: "0",
    selectedPersons: [],
    selectedEntitys: [],
    selectedCntrlrs: [],
  });
  expect(await change(() => choose("Departments", "Department 2"))).toEqual({ department: "2" });
  expect(await change(() => page.getByLabel("Include sub-departments").check())).toEqual({
    includeSubDepartments: true,
  });
  expect(await change(() => page.getByLabel("Group by departments").check())).toEqual({
    groupByDepartments: true,
  });
  expect(await change(answer("Show deleted employees", "Yes"))).toEqual({ includeDelPersons: true });
  expect(await change(answer("Deduct lunch", "Yes"))).toEqual({ lunchTime: true });
  expect(await change(answer("Deduct lunch", "No"))).toEqual({ lunchTime: false });
  expect(await change(answer("Count the time in work zones only", "Yes"))).toEqual({ zone: true });
  const setRate = async () => {
    await tariff.selectOption("1");
    await page.getByLabel("General hourly rate").fill("19.99");
  };
  expect(await change(setRate)).toEqual({ rateFlag: "1", generalRate: "19.99" });
  expect(await change(() => choose("Employees", "Person 004"))).toEqual({ selectedPersons: ["4"] });
  expect(await change(() => choose("Zones", "Zone 3"))).toEqual({ selectedEntitys: ["3"] });
  expect(await change(() => choose("Controllers", "Front door"))).toEqual({ selectedCntrlrs: ["8"] });
  // Employee, zone and controller were chosen before this. As nothing but the sub-departments is
  // reported, those choices have survived.
  expect(await change(() => page.getByLabel("Include sub-departments").uncheck())).toEqual({
    includeSubDepartments: false,
  });
});

test("a table says how many people have no row in it", async () => {
  await open();
  const { data } = timesheetOf(2);
  // Three employees are cut from the list while the rest of the answer stays as it was, so the
  // page has to find the gap by itself.
  const json = { code: 200, data: { ...data, employees: data.employees.slice(3) } };
  await page.route("**/reports/timesheet/**", (route) => route.fulfill({ json }));
  await button("Report").click();
  await page.getByText("People missing here and in the workbook: 3.").waitFor();
});

test("the dialog of an employee has a column for each zone, and marks the removed ones", async () => {
  // State 2 is the removed zone, which gets a "×" in its heading, while state 1 gets none. Its
  // name contains markup that must appear as plain text and not turn bold.
  const data = [
    { id: 1, name: "Hall", state: 1 },
    { id: 2, name: "Old <b>yard</b>", state: 2 },
  ];
  await open({ replies: { "GET /full/objectList": { code: 200, data } } });
  await page.route("**/reports/timesheet/**", (route) => route.fulfill({ json: timesheetOf(2) }));
  // The zones have to be switched on first, since rate "3" can't be selected before.
  await page.getByRole("radiogroup", { name: "zones only" }).getByLabel("Yes").check();
  await page.getByLabel("Pay", { exact: true }).selectOption("3");
  await button("Report").click();
  await button("Time in the zones").first().click();
  // Rows with a date are left out, so the indexes used below count just the remaining ones, with
  // the heading at 0.
  const rows = page.locator("#report-by-entitys tr:not(.j-date)");
  const texts = async (row: number) =>
    (await rows.nth(row).locator("th, td").allTextContents()).map((cell) => cell.replace(/\s+/g, " ").trim());
  const zones = ["- × Rate: 0.00 / hour", "Old <b>yard</b> × Rate: 50.50 / hour", "Hall Rate: 50.00 / hour"];
  expect(await texts(0)).toEqual(["Date", "Type of report", ...zones]);
  expect(await texts(2)).toEqual(["Pay, strict", "150.25", "150.25", "150.25"]);
  expect(await texts(7)).toEqual(["Strict", "06:00:00", "06:00:00", "06:00:00"]);
});

const HOUR = 3_600_000;

/** Anna was in the hall from eight on, and all day in the yard. */
function dayChart(day: number) {
  // The yard's bar spans the whole day and serves as the ruler by which the start of the hall's
  // bar is measured. The two colours are pure so that `extent` can tell them apart by pixel.
  return {
    params: { fromDate: day, toDate: day + 24 * HOUR },
    schedule: {},
    entitysInfo: {
      1: { name: "Hall", color: "rgb(255, 0, 0)" },
      2: { name: "Yard", color: "rgb(0, 255, 0)" },
    },
    historyByEvents: {
      periodsByEntity: { 1: [[day + 8 * HOUR, day + 12 * HOUR]], 2: [[day, day + 24 * HOUR]] },
      firstEventInsideTime: null,
      lastEventOutsideTime: null,
    },
  };
}

/** A script for the page, which tells where the bars of a pure colour begin and end on the canvas. */
const extent = (channel: number) => `(() => {
  const canvas = document.querySelector("canvas");
  const { data, width } = canvas.getContext("2d").getImageData(0, 0, canvas.width, canvas.height);
  const places = [];
  for (let place = 0; place < data.length; place += 4)
    if (data[place + ${channel}] === 255 && data[place + ${1 - channel}] === 0) places.push((place / 4) % width);
  return [places.reduce((a, b) => Math.min(a, b)), places.reduce((a, b) => Math.max(a, b))];
})()`;

test.each(["Europe/London", "Europe/Berlin"])(
  "in %s eight o'clock stands at eight in a chart",
  async (timeZone) => {
    await open({ timeZone });
    // One day in winter and one in summer: London is then at UTC and an hour ahead, Berlin one and
    // two hours ahead, so a chart that shifted by the local offset would fail.
    const days = [Date.UTC(2026, 0, 15), Date.UTC(2026, 6, 15)];
    const choices = {
      chartParams: { zone: false, type: "BY_ENTITYS_ONE_EMPLOYEE" },
      prepared: { employeesList: [{ id: 1, fullName: "Anna" }], calendar: days },
    };
    await page.route("**/reports/charts/**", (route) =>
      route.fulfill({ json: { code: 200, data: choices } }),
    );
    await page.route("**/reports/chart/by/**", (route) => {
      const day = Number(route.request().url().split("/").at(-1));
      return route.fulfill({ json: { code: 200, data: dayChart(day) } });
    });
    await button("Charts").click();
    await button("By zones").click();
    await page.locator("canvas").waitFor();
    for (const day of days) {
      await page.getByLabel("Date").selectOption(String(day));
      // A new day is loaded after the selection, and reading the canvas before the dimmer has gone
      // could measure the day before.
      await page.locator(".j-chart-box .dimmer:not(.active)").waitFor();
      // `extent(0)` looks for pixels with full red and no green, `extent(1)` for the reverse.
      // Blended pixels at the edges match neither. If no pixel matches, the reduction of an empty
      // list throws and the test fails.
      const [from = 0] = (await page.evaluate(extent(0))) as number[];
      const [start = 0, end = 0] = (await page.evaluate(extent(1))) as number[];
      // With the day drawn from column 100 to 1300 and the hall starting at 500, this gives 24 *
      // 400 / 1200 = 8. One decimal of precision allows less than 0.05 hours, or three minutes.
      expect((24 * (from - start)) / (end - start)).toBeCloseTo(8, 1);
    }
  },
);

/** Everybody comes between eight and nine, and leaves after five. */
function rangesChart(people: number) {
  // These times are counted from zero, unlike the absolute timestamps in `dayChart`.
  const strickly = {
    enters: [8 * HOUR, 9 * HOUR],
    work: [9 * HOUR, 17 * HOUR],
    exits: [17 * HOUR, 18 * HOUR],
  };
  const rows = Array.from({ length: people }, (_, place) => ({
    id: place,
    fullName: `Person ${place + 1}`,
    periodRanges: { strickly },
  }));
  // Spreading the array makes an object with the keys "0", "1" and so on, which match the ids of
  // the people.
  return { code: 200, data: { department: { shedule: {} }, employeesInfo: { ...rows }, prms: {} } };
}

test("each of 300 people has a row of a readable height in the chart of a department", async () => {
  await open();
  await page.route("**/reports/chart/ranges/**", (route) => route.fulfill({ json: rangesChart(300) }));
  await choose("Departments", "Department 2");
  await button("Charts").click();
  await button("By arrivals and departures").click();
  // More than 6000 pixels for 300 people is over 20 for each. A canvas without a box gives
  // undefined, which fails the comparison too.
  expect((await page.locator("canvas").boundingBox())?.height).toBeGreaterThan(6000);
});

test("whoever came in and went out today is in the timesheet, in its workbook and among the movements", async () => {
  const browser = await openYard(pages, CARD);
  const door = pages.site.controller(2);
  // One row is asked for because just the total is wanted.
  const recorded = async () => {
    const { body } = await browser.get("/controllers/event?draw=1&start=0&length=1");
    return (body as { data: { recordsFiltered: number } }).data.recordsFiltered;
  };
  // Other events may already be recorded, so the two passes are awaited as a rise over this count.
  const before = await recorded();
  // The British form is day, month and year with slashes, as the date fields expect. It hides the
  // `today` of the module inside this test.
  const today = new Date().toLocaleDateString("en-GB");
  expect([door.badge(CARD, "in"), door.badge(CARD, "out")]).toEqual(["admitted", "admitted"]);
  // A report tells only what is recorded by then.
  await expect.poll(recorded).toBe(before + 2);
  await open();
  // In the first minutes of a day the page offers the day before.
  await page.locator('[name="from-date"]').fill(`${today} 00:00`);
  const upTo = page.locator('[name="to-date"]');
  await upTo.fill(`${today} 23:59`);
  await upTo.press("Enter");
  // Read anew at each poll, and undefined as long as the report hasn't been drawn.
  const line = async () => (await lines())["Anna Berg: Arrivals & Departures"];
  await expect.poll(async () => (await line())?.[0]).toMatch(/^\d\d:\d\d:\d\d - \d\d:\d\d:\d\d$/);
  const shown = await line();
  const sheet = (await download())["Arrivals & Departures"];
  // The first two cells are dropped for the same reason as in the comparison of the whole month:
  // the screen's line has neither the name nor the second column.
  expect(asShown(sheet?.find(([name]) => name === "Anna Berg")).slice(2)).toEqual(shown);

  await text("Movements").click();
  await choose("Events", "All");
  await button("Report").click();
  // A longer list, so that both passes fit on one page among other movements.
  await page.locator(".table-length select").selectOption("50");
  const passes = page.locator("#movement-table tbody tr", { hasText: "Card accepted" });
  await expect.poll(() => passes.filter({ hasText: "Anna Berg" }).count()).toBe(2);
}, 120_000);

test("reports, charts and the dialog look right", async () => {
  const visit = { login: accountant };
  // The `page` here is the parameter, not the module's variable, so `button` and `text` would act
  // on the wrong page. Names are pressed in order, and the first match is taken because some
  // buttons, such as "Time in the zones", occur once per person.
  const press = async (page: Page, ...names: string[]) => {
    for (const name of names) await page.getByRole("button", { name, exact: true }).first().click();
  };
  await pages.shoot("reports", PATH, visit);
  await pages.shoot("reports-timesheet", PATH, visit, async (page) => {
    await press(page, "Last month", "Report");
    for (const kind of ["Strict", "Flexible"]) await page.getByLabel(kind, { exact: true }).check();
  });
  await pages.shoot("reports-movements", PATH, visit, async (page) => {
    await page.getByText("Movements", { exact: true }).click();
    await choose("Events", "All", page);
    await press(page, "Last month", "Report");
    // Waits for a row with a person in it, as the table can exist before its rows do.
    await page
      .locator("#movement-table")
      .getByText(/^Person/)
      .first()
      .waitFor();
  });
  await pages.shoot("reports-traffic", PATH, visit, async (page) => {
    await page.getByText("Traffic", { exact: true }).click();
    await press(page, "Last month", "Report");
    await page.locator(".traffic-table").getByText("Zone 3").waitFor();
  });
  await pages.shoot("reports-zones", PATH, visit, async (page) => {
    // The route must be in place before "Report" is pressed, or the request would go to the
    // server.
    await page.route("**/reports/timesheet/**", (route) => route.fulfill({ json: timesheetOf(31) }));
    await page.getByRole("radiogroup", { name: "zones only" }).getByLabel("Yes").check();
    await page.getByLabel("Pay", { exact: true }).selectOption("3");
    await press(page, "Report", "Time in the zones");
  });
  await pages.shoot("reports-day-chart", PATH, visit, async (page) => {
    await press(page, "Last month", "Charts", "By zones");
    await page.locator("canvas").waitFor();
  });
  await pages.shoot("reports-ranges-chart", PATH, visit, async (page) => {
    await page.route("**/reports/chart/ranges/**", (route) => route.fulfill({ json: rangesChart(40) }));
    await choose("Departments", "Department 2", page);
    await press(page, "Charts", "By arrivals and departures");
    await page.locator("canvas").waitFor();
  });
}, 300_000);
