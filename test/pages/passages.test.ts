/*
 * Checks the page that counts passages by zone: its sums, its filter, its refreshing in real time
 * and its looks. The first test lets a card through a controller, and most others answer the
 * report themselves, either with fixed figures or with a function that also notes what was asked.
 * The shared page has to be set before the helpers for rows and cells are used, and where time
 * matters the clock of the browser is replaced and moved by hand.
 */
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";
import { setUp } from "../support/setUp.ts";
import { openYard } from "../support/yard.ts";

/* How many people are in each zone. */

const PASSAGES = "/passages.html";
const REPORT = "GET /reports/passages";
const CARD = "C2448A";

let pages: Pages;
let page: Page;

setUp(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

const point = (name: string | null, inside: number, outside: number, serial = "4682") => ({
  passPoint: { id: null, name },
  controller: name === "-" ? null : { name: null, serial },
  inside,
  outside,
});
/**
 * The two pass points add up to the zone: for 1240 in and 1105 out, the gate has 1240 and 2, and
 * the nameless one 0 and 1103. The number of those who left must therefore be 2 at least.
 */
const zone = (id: number | null, name: string | null, inside: number, outside: number) => ({
  entity: { id, name },
  inside,
  outside,
  passPoints: [point("Main gate", inside, 2), point(null, 0, outside - 2)],
});
/**
 * The number of records follows from the arguments. Without any, the answer is an empty report.
 */
const counted = (...result: object[]) => ({ code: 200, data: { recordsTotal: result.length, result } });
const hall = zone(3, "Assembly hall", 1240, 1105);

const row = (name: string) => page.getByRole("row", { name });
/**
 * Skips the first three cells, up to the field for those who were there before, and leaves who
 * came, who left and who is there now.
 */
const cells = async (name: string) => (await row(name).locator("td").allInnerTexts()).slice(3);
const unfold = () => page.getByRole("button", { name: "Show or hide the filter" }).click();
/** Opens the page and its filter at a local time. */
const openAt = async (time: string, replies?: Record<string, unknown>) => {
  page = await pages.open(PASSAGES, { login: root, replies });
  // The page is already loaded with the real time, so the reload is needed to start its scripts
  // under the replaced clock.
  await page.clock.install({ time: new Date(time) });
  await page.reload();
  await unfold();
};

test("a passage raises the count while somebody types how many were there before", async () => {
  await openYard(pages, CARD);
  page = await pages.open(PASSAGES, { login: root });
  // Lets the card in once more and fails at once if the controller doesn't admit it.
  const badge = () => expect(pages.site.controller(2).badge(CARD, "in")).toBe("admitted");
  await page.getByText("There is no data for this period").waitFor();
  badge();
  await row("Yard").waitFor();
  await page.getByLabel("Yard: BEFORE").focus();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("12");
  // 12 before, 1 in and 0 out make 13.
  expect(await cells("Yard")).toEqual(["1", "0", "13"]);
  badge();
  await expect.poll(() => cells("Yard"), { timeout: 15_000 }).toEqual(["2", "0", "14"]);
  // The field wasn't touched between the two passages. If the refresh had replaced it or moved the
  // caret, the 5 wouldn't turn 12 into 125, and 125 + 2 wouldn't be 127.
  await page.keyboard.type("5");
  expect(await cells("Yard")).toEqual(["2", "0", "127"]);
  await page.reload();
  await expect.poll(() => cells("Yard"), { timeout: 15_000 }).toEqual(["2", "0", "127"]);
}, 120_000);

test("the filter is sent, kept and cleared, and with it what was typed", async () => {
  const queries: string[] = [];
  // Answers the report and notes its query. The two dates and "_" are taken out, so that what is
  // left can be compared as a fixed text.
  const report = (request: { url(): string }) => {
    const { searchParams } = new URL(request.url());
    for (const name of ["fromDate", "toDate", "_"]) searchParams.delete(name);
    queries.push(searchParams.toString());
    return counted(hall);
  };
  const zones = [{ id: 3, name: "Assembly hall", parentId: 0, color: "rgb(94, 186, 0)" }];
  const replies = { [REPORT]: report, "GET /objectList": { code: 200, data: zones } };
  page = await pages.open(PASSAGES, { login: root, replies });
  await page.getByLabel("Assembly hall: BEFORE").fill("-2.5");
  // -2.5 + 1240 - 1105 is 132.5, so negative numbers and fractions count as typed.
  expect((await cells("Assembly hall")).at(-1)).toBe("132.5");
  await row("Assembly hall").getByRole("button").click();
  expect(await row("Main gate").locator("td").allInnerTexts()).toEqual([
    "",
    "Main gate",
    "",
    "1,240",
    "2",
    "",
  ]);
  await unfold();
  await page.getByLabel("Confirmed passages").check();
  await page.locator("#zones-ts-control").focus();
  await page.keyboard.type("Assembly");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Save the settings" }).click();
  await page.getByText("Filter saved").waitFor();
  await page.reload();
  // Nobody unfolds the zone after the reload, so its gate can show only if the page has kept that
  // it was open.
  await row("Main gate").waitFor();
  expect(queries.at(-1)).toBe("selectedZones=3&confirmedPassages=true");
  expect(await page.getByLabel("Assembly hall: BEFORE").inputValue()).toBe("-2.5");

  await unfold();
  await page.getByRole("button", { name: "Clear the settings" }).click();
  // Clearing takes back more than the filter: the typed number returns to 0, the query is empty
  // and the zone is folded again.
  await expect.poll(() => page.getByLabel("Assembly hall: BEFORE").inputValue()).toBe("0");
  expect(queries.at(-1)).toBe("");
  expect(await row("Main gate").count()).toBe(0);
});

test("today begins anew at midnight, and a period that was chosen doesn't move", async () => {
  const starts: number[] = [];
  const report = (request: { url(): string }) => {
    starts.push(Number(new URL(request.url()).searchParams.get("fromDate")));
    return counted(hall);
  };
  await openAt("2025-03-12T23:59:50", { [REPORT]: report });
  await row("Assembly hall").waitFor();
  expect(starts.at(-1)).toBe(Date.UTC(2025, 2, 12));
  const period = page.locator(".j-period-select");
  // Whoever has chosen it leaves the focus there.
  await period.focus();
  // Goes from 23:59:50 to 00:00:10 and lets the timers on the way fire, so the refresh after
  // midnight has to ask from the 13th on.
  await page.clock.runFor(20_000);
  await expect.poll(() => starts.at(-1)).toBe(Date.UTC(2025, 2, 13));

  await period.selectOption("hour");
  await page.getByLabel("Assembly hall: BEFORE").fill("12");
  const asked = starts.length;
  await page.clock.runFor(20_000);
  await expect.poll(() => starts.length).toBeGreaterThan(asked);
  // Compares the last request before the wait with all that came after it. A single value among
  // them means that the start has stayed put.
  expect(new Set(starts.slice(asked - 1)).size).toBe(1);
  expect(await page.getByLabel("Assembly hall: BEFORE").inputValue()).toBe("12");
});

test("whoever saves today the next morning saves the new day", async () => {
  await openAt("2025-03-12T23:00");
  // Without live refreshing nothing else renews the period overnight, so the saving itself has to
  // do it.
  await page.getByLabel("Live").uncheck();
  const period = page.locator(".j-period-select");
  await period.selectOption("today");
  // Nine hours after 23:00 it is 08:00 on the 13th.
  await page.clock.fastForward("09:00:00");
  await page.getByRole("button", { name: "Save the settings" }).click();
  expect(await page.getByLabel("From").inputValue()).toBe("13/03/2025 00:00");
  await page.reload();
  expect(await period.inputValue()).toBe("today");
});

test("a calendar that somebody looks through stays where it is", async () => {
  await openAt("2025-03-12T12:00");
  await page.getByLabel("From").click();
  await page.locator(".open .flatpickr-prev-month").click();
  // Lets a refresh come in while the calendar shows February. If it threw the calendar back to
  // March, the 14th chosen next would be in the wrong month.
  await Promise.all([page.waitForResponse(/\/reports\/passages/), page.clock.runFor(10_000)]);
  await page.locator(".open .flatpickr-day:not(.prevMonthDay)", { hasText: "14" }).click();
  expect(await page.getByLabel("From").inputValue()).toBe("14/02/2025 00:00");
});

test("a closed filter opens where it holds the figures back", async () => {
  page = await pages.open(PASSAGES, { login: root });
  await unfold();
  await page.locator("#employees-ts-control").click();
  await page.keyboard.type("nobody");
  // Closes the filter again, with a text in it that fits nobody.
  await unfold();
  await page.getByRole("button", { name: "Refresh" }).click();
  await page.getByText("Choose one from the list").waitFor();
  expect(await page.locator("#employees-ts-control:focus").inputValue()).toBe("nobody");
});

test("a failure in real time leaves the figures, and shows that they are old", async () => {
  let isBroken = false;
  // Reads the flag at each request, so the same page can first be given figures and then a
  // failure.
  const report = () => (isBroken ? { code: 500 } : counted(hall));
  page = await pages.open(PASSAGES, { login: root, replies: { [REPORT]: report } });
  await row("Assembly hall").waitFor();
  await page.clock.install();
  await unfold();
  isBroken = true;
  await page.getByLabel("Interval, sec").fill("2");
  // Just past one interval of 2 seconds, enough for a refresh that fails.
  await page.clock.runFor(2500);
  await page.getByRole("button", { name: "The list has stopped refreshing" }).waitFor();
  expect(await row("Assembly hall").isVisible()).toBe(true);
  await page.getByRole("button", { name: "The list has stopped refreshing" }).click();
  await page.getByText("The records could not be loaded").waitFor();
});

test("looks right", async () => {
  // The zone without id and name puts passages that belong to no zone into the picture.
  const others = [zone(4, "Warehouse", 312, 300), zone(null, null, 17, 4)];
  const visit = { login: root, replies: { [REPORT]: counted(hall, ...others) } };
  const expand = (page: Page) => page.getByRole("button", { name: "Assembly hall" }).click();
  await pages.shoot("passages", PASSAGES, visit, expand);
  await pages.shoot("passages-filter", PASSAGES, { login: root, replies: { [REPORT]: counted() } }, (page) =>
    page.getByRole("button", { name: "Show or hide the filter" }).click(),
  );
}, 120_000);
