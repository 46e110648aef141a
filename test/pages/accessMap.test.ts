/*
 * Opens the access map in a browser with prepared replies and checks its look, the hours shown for
 * each person, the paging and the button that builds the map anew. The replies are computed: a
 * person's place modulo 3 decides their cards and rules, and `listed` cuts out the ten that a
 * request asks for. Expected texts and counts can therefore be worked out from the places. The
 * tests share one server, and their pages are closed after each.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";

const PATH = "/access-map.html";
const RULES = "GET /workersManagment/workers/rules";
const BUSY = "GET /controller/all/sync/status/busy";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

const soon = <T>(value: () => T) => expect.poll(value, { timeout: 10_000 });

/**
 * The days are a bit mask with the first day in the lowest bit: 31 sets the first five, 96 the
 * last two and 127 all seven.
 */
const period = (number: number, days: number, active: boolean) => ({
  id: number,
  number,
  days,
  active,
  from: "08:00",
  to: "17:30",
});
const entities = {
  1: { id: 1, name: "Plant", periods: [period(1, 31, true), period(2, 96, true), period(3, 127, false)] },
  2: { id: 2, name: "Office building of the administration, second floor", periods: [period(1, 127, true)] },
};
/**
 * The id is that of a zone in `entities`. The mask picks periods by their bits, so 5, binary 101,
 * lets the first and third count and not the second.
 */
const rule = (id: number, accessTypeSource: string, activePeriodMask = 0) => ({
  id,
  accessTypeSource,
  activePeriodMask,
});
/**
 * Zone 77 is missing from `entities`, so the first kind of person has a rule for a zone the page
 * doesn't know. The third kind has no rules at all.
 */
const rules = [[rule(1, "ever"), rule(2, "never"), rule(77, "ever")], [rule(1, "schedule", 5)], []];

const employee = (place: number) => ({
  props: {
    id: place,
    fullName: `Employee ${place}`,
    shortName: `E. ${place}`,
    position: "Mechanic",
    imgDist: null,
    accessTypeSource: ["department", "entity", "allow"][place % 3],
    identifiers: [{ active: 1 }, { active: 0 }, { active: 0 }].slice(place % 3),
  },
  accessRules: rules[place % 3],
});

/** Answers as the server does: from 1 on, and from where a page begins. */
const listed = (total: number) => (request: { url(): string }) => {
  const { searchParams } = new URL(request.url());
  // The first page is asked for with start=1 and later ones with a true offset. So 1 becomes 0,
  // while 20 stays and leaves 3 of 23 people.
  const start = Number(searchParams.get("start")) === 1 ? 0 : Number(searchParams.get("start"));
  const accessRules = Array.from({ length: total }, (_, place) => employee(place)).slice(start, start + 10);
  return { code: 200, data: { accessRules, entities, recordsFiltered: total, recordsTotal: total } };
};

const cards = (page: Page) => page.locator(".employee-box");
const build = (page: Page) => page.locator("#j-build-rules-map");

test("the access map looks right", async () => {
  const visit = { login: root, replies: { [RULES]: listed(23) } };
  await pages.shoot("access-map", PATH, visit, async (page) => {
    await cards(page).first().locator("summary").click();
    await page.getByText("Office building").waitFor();
  });
  await pages.shoot("access-map-empty", PATH, { login: root });
}, 240_000);

test("everybody stands with the hours that count for them", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [RULES]: listed(23) } });
  // The text matches as a substring, which is unique among places 0 to 9 of the first page; with a
  // place 10 beside it, "Employee 1" would find two.
  const head = (place: number) =>
    cards(page)
      .filter({ hasText: `Employee ${place}` })
      .locator("summary")
      .innerText();
  // Place 0 keeps all three cards, one of them active. Zone 1 is open to them, zone 2 is not, and
  // zone 77 isn't counted.
  expect((await head(0)).replace(/\s+/g, " ")).toContain("Cards: 3 / 1 Access: In 1 of 2 zones");
  // Whatever was chosen for them: "the same in all zones" may be "never".
  expect(await head(2)).toContain("Access: Nowhere");
  expect(await page.locator(".zone-access").count()).toBe(0);
  // Places 0, 3, 6 and 9 give two tables each, and 1, 4 and 7 give one: 4 × 2 + 3 = 11. Before
  // this click there are none.
  await page.getByRole("button", { name: "Expand all" }).click();
  // Seven of ten have rules, four of them for two known zones.
  await soon(() => page.locator(".zone-access").count()).toBe(11);
  const table = async (place: number, zone: number) => {
    const periods = cards(page)
      .filter({ hasText: `Employee ${place}` })
      .locator(".zone-access")
      .nth(zone);
    return (await periods.locator(".j-period").allInnerTexts()).map((text) => text.replace(/\s+/g, ""));
  };
  // Each text is the period's number, a mark for whether it counts, seven marks for the days, and
  // the hours. Under "ever" the third counts although it is not active.
  expect(await table(0, 0)).toEqual(["1✓✓✓✓✓✓✕✕08:0017:30", "2✓✕✕✕✕✕✓✓08:0017:30", "3✓✓✓✓✓✓✓✓08:0017:30"]);
  expect((await table(0, 1))[0]).toMatch(/^1✕✓/);
  expect((await table(1, 0)).map((text) => text[1])).toEqual(["✓", "✕", "✓"]);
  await page.getByRole("button", { name: "Collapse all" }).click();
  expect(await page.locator(".employee-box[open]").count()).toBe(0);

  // The wait is set up before the click, or a quick request could be missed.
  const asked = page.waitForRequest(/rules\?start=20&length=10/);
  await page.getByRole("button", { name: "3", exact: true }).click();
  await asked;
  await soon(() => cards(page).count()).toBe(3);
  expect(await page.locator(".j-num-col-1 > details").count()).toBe(2);
  expect(await page.locator(".number-of-records").innerText()).toContain("21 to 23 of 23");
});

test("the map is built anew on request, but not while cards are being written", async () => {
  // Both variables are read when a reply is made, so a change here reaches the next request
  // without opening the page again.
  let busy = true;
  let built: object = { code: 500, messageCode: "ACCESS_RULES_BUILD_ERROR" };
  const replies = {
    [RULES]: listed(3),
    [BUSY]: () => ({ code: 200, data: { busy } }),
    "GET /workersManagment/workers/build": () => built,
  };
  const page = await pages.open(PATH, { login: root, replies });
  await build(page).getByText("Synchronizing").waitFor();
  expect(await build(page).isDisabled()).toBe(true);
  busy = false;
  await build(page).getByText("Generate the access map").waitFor();
  // A failed build shows its message and leaves the count at 0; one that succeeds loads the page
  // anew.
  let loads = 0;
  page.on("load", () => loads++);
  await build(page).click();
  await page.locator(".toast-message").waitFor();
  expect(loads).toBe(0);
  built = { code: 200, messageCode: "ACCESS_RULES_BUILD_OK" };
  await build(page).click();
  await soon(() => loads).toBe(1);
});
