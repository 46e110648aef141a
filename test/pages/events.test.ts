/*
 * Drives the event journal in a browser and checks its looks, texts, filter, reloads and the
 * badges that arrive while it is open. Tests usually go through open, which logs in as root and
 * answers the event request with made-up rows wrapped by listed; a test that needs another answer
 * hands in its own replies. The last test gives no replies and has a simulated controller send
 * badges instead. One Pages object is shared by the whole file, and the pages a test has opened
 * are closed after it. What counts requests has to be in place before the load it is to count.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import en from "../../lang/en.json" with { type: "json" };
import { EventType, EventTypeColor } from "../../src/core/vantel_event_info.ts";
import { never, Pages, root } from "../support/pages.ts";

const path = "/controller-events.html";
const EVENTS = "GET /controllers/event";
/**
 * Stands in for a person's or a controller's name. The tests expect it back from innerText letter
 * for letter, which works only if the page writes names as text; parsed as HTML it would become an
 * image and the text would be gone.
 */
const MARKUP = "<img src=x onerror=alert(1)>";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  // Vitest runs a function returned from beforeAll as the teardown, after the last test of the
  // file.
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/** The machine that runs the tests may have much else to do. */
const soon = <T>(value: () => T) => expect.poll(value, { timeout: 10_000 });

/**
 * The lookup function sits on the same object as the codes, so it is taken out first; what is left
 * maps a type's name to its number, and its order decides which row gets which type.
 */
const { getNameByCode, ...eventTypes } = EventType;

/**
 * Four names against three controllers and two directions: the cycles differ in length, so
 * neighbouring rows combine them differently. The empty name stands for a card without an owner,
 * and the empty controller object for an event that has none.
 */
const names = ["Anna Berg", MARKUP, "", "Bertram von Hohenstein-Wittelsbach der Jüngere"];
const controllers = [
  { name: "Main gate", type: "G1", serial: "4682", desc: "Behind the barrier" },
  { name: "", type: "G1", serial: null, desc: null },
  {},
];

/** A record of each type, as the server lists them. */
const rows = Object.keys(eventTypes).map((type, place) => ({
  id: 500 - place,
  time: Date.UTC(2025, 2, 12, 10, 30, 59 - place),
  controller: controllers[place % 3],
  direction: place % 2 ? "OUTSIDE" : "INSIDE",
  passPoint: { name: place % 3 ? "Gate" : "", entityOutsideName: "", entityInsideName: "Y".repeat(41) },
  number: 0xc2448a + place,
  department: "Administration",
  employeeFullName: names[place % 4],
  employeeShortName: place ? "" : "Berg A.",
  type,
  typeColor: EventTypeColor.getColorByType(type),
}));

/**
 * The total of 5000 differs from the filtered count on purpose: a page that told the wrong one of
 * the two would fail the test that expects "of 20 events".
 */
const listed = (data: unknown[]) => ({
  code: 200,
  data: { offset: "0", limit: "100", recordsTotal: 5000, recordsFiltered: data.length, data },
});

test("the journal looks right", async () => {
  const replies = { [EVENTS]: listed(rows.slice(0, 12)) };
  await pages.shoot("events", path, { login: root, replies });
  // The callback brings the page into the state to be shot: filter unfolded, real time off and the
  // last picker's list open.
  await pages.shoot("events-filter", path, { login: root, replies }, async (page) => {
    await unfold(page);
    await page.locator(".j-watch-in-real-time input").uncheck();
    await page.locator(".ts-control").last().click();
  });
  await pages.shoot("events-empty", path, { login: root });
  // An answer that never comes holds the page in its loading state for as long as the shot takes.
  await pages.shoot("events-loading", path, { login: root, replies: { [EVENTS]: never } });
}, 240_000);

/** The filter starts folded, so that the first screen is for the events. */
const unfold = (page: Page) => page.getByRole("button", { name: "Show or hide the filter" }).click();

/**
 * What visit holds replaces the defaults whole, without merging: a test that passes replies must
 * list the event request again if it still wants rows.
 */
const open = (visit = {}) => pages.open(path, { login: root, replies: { [EVENTS]: listed(rows) }, ...visit });

test("an empty log has no first and no last event", async () => {
  const page = await open({ replies: { [EVENTS]: listed([]) } });
  const count = page.locator(".events-count");
  await soon(() => count.innerText()).toBe("0 events");
});

test("the first screen is for the events, and as many as are listed are told", async () => {
  // Every row gets ordinary short texts, so that the height of the rows, and with it the number
  // that fits on the screen, doesn't hang on the odd names and missing fields of the other rows.
  const plain = rows.slice(0, 20).map((row) => ({
    ...row,
    controller: controllers[0],
    passPoint: { name: "Gate", entityOutsideName: "Yard", entityInsideName: "Office building" },
    employeeShortName: "Berg A.",
  }));
  const page = await open({ replies: { [EVENTS]: listed(plain) } });
  await page.locator(".event-row").first().waitFor();
  const count = page.locator(".events-count");
  await expect.poll(async () => (await count.innerText()).replace(/\s+/g, " ")).toBe("1 - 20 of 20 events");
  for (const [width, height, fewest] of [
    [1440, 900, 8],
    [1024, 768, 4],
  ] as const) {
    await page.setViewportSize({ width, height });
    // The code goes over as a string and runs in the page, so it can use nothing from this file.
    // An overhang above 0 means the page scrolls sideways. A row counts as seen only if its lower
    // edge is above both the end of the window and the end of the table's own box.
    const { overhang, seen } = await page.evaluate<{ overhang: number; seen: number }>(`(() => {
      const end = Math.min(innerHeight, document.querySelector(".table-rows").getBoundingClientRect().bottom);
      const rows = [...document.querySelectorAll(".event-row")];
      return {
        overhang: document.documentElement.scrollWidth - innerWidth,
        seen: rows.filter((row) => row.getBoundingClientRect().bottom <= end).length,
      };
    })()`);
    expect(overhang).toBeLessThanOrEqual(0);
    expect(seen).toBeGreaterThanOrEqual(fewest);
  }
  const head = page.getByRole("columnheader", { name: "Time" });
  const before = await head.boundingBox();
  await page.locator(".event-row").last().scrollIntoViewIfNeeded();
  // Only x is compared: scrolling to the last row must not shift the columns sideways.
  expect((await head.boundingBox())?.x).toBe(before?.x);
  expect(await head.isVisible()).toBe(true);
});

test("a calendar gives way once a day is picked", async () => {
  const page = await open({ width: 1440 });
  await unfold(page);
  await page.locator(".j-watch-in-real-time input").uncheck();
  await page.locator('[name="to-date"]').click();
  await page.locator(".flatpickr-calendar.open .selected").click();
  // A trial click does all the checks of a click without pressing. If the calendar still covered
  // the button, this would wait until it timed out.
  await page.getByRole("button", { name: "Apply" }).click({ trial: true });
});

test("a record shows what is known of it", async () => {
  const page = await open();
  // The locator is looked up anew at each use, so the same function serves for waiting, reading
  // and hovering.
  const cells = (place: number) => page.locator(".event-row").nth(place).locator("td");
  const texts = async (place: number) => {
    await cells(place).first().waitFor();
    return (await cells(place).allInnerTexts()).map((text) => text.replace(/\s+/g, " ").trim());
  };
  // The made-up entity name has 41 letters, one more than is shown, so it is cut to 40 and gets
  // the dots.
  const yard = `${"Y".repeat(40)}...`;
  // Row 0 shows the card number 0xc2448a as "194,17546": the high byte 0xc2 is 194, and the lower
  // two bytes 0x448a are 17546. The short name wins over the full one here; row 1 has an empty
  // short name and falls back to the full one.
  expect(await texts(0)).toEqual([
    "12/03/2025 10:30:59",
    "Main gate ? G1 [4682]",
    "Entry",
    "-",
    "-",
    yard,
    "194,17546",
    "Administration",
    "Berg A.",
    "Opened with the button",
  ]);
  expect((await texts(1))[8]).toBe(MARKUP);
  const unowned = await texts(2);
  expect([unowned[1], unowned[8]]).toEqual(["-", "Card without an owner"]);
  // Row 30 has a type for which the page shows the bare name instead of a text.
  expect((await texts(30))[9]).toBe("EVENT_ENTER_TIMEOUT");
  await cells(0).first().locator("div").hover();
  expect(await page.locator(".bubble").innerText()).toBe("ID: 500");
});

test("the types on offer are those of the server, with its colours", async () => {
  const page = await open();
  await unfold(page);
  await page.locator("#events-types-ts-control").focus();
  await page.locator(".option .picker-colour").first().waitFor();
  const offered = await page.evaluate<[number, string, string][]>(`
    [...document.querySelectorAll(".option:has(.picker-colour)")].map(({ dataset, textContent, firstChild }) =>
      [Number(dataset.value), textContent, firstChild.style.background])`);
  const texts: Record<string, string> = en.vantelEventInfo;
  const expected = Object.entries(eventTypes).map(([name, type]) => {
    // The colour is read as hex bytes, and the fourth is the opacity: 128 / 255 gives "0.50",
    // which Number turns into 0.5, the way the browser writes it back.
    const [red, green, blue, opacity = 0] = Buffer.from(EventTypeColor.getColorByType(name).slice(1), "hex");
    return [type, texts[name], `rgba(${red}, ${green}, ${blue}, ${Number((opacity / 255).toFixed(2))})`];
  });
  // A passage that took too long is listed, but can't be chosen.
  expect(offered.sort(([a], [b]) => a - b)).toEqual(expected.slice(0, 30));
});

describe("the filter", () => {
  const FILTER_COOKIES = ["selectedEmployees", "selectedEventsTypes", "isWatchInRealTime", "inputFromDate"];
  const people = ["Anna Berg", "Bertram Dahl", "Carla Eck"].map((fullName, place) => ({
    id: place + 12,
    fullName,
    imgDist: null,
  }));
  const replies = {
    [EVENTS]: listed(rows.slice(0, 3)),
    "GET /employees/all/short/department/all": { code: 200, data: people },
  };
  const timeZone = "Asia/Yekaterinburg";
  const DAY = 86_400_000;

  /** The fields of the filter in each request of the table, in their order. */
  function queriesOf(page: Page): string[][] {
    // The array is returned empty and filled by the listener later, so callers poll it. Each entry
    // holds raw "name=value" pairs from before "&draw=", undecoded; the filter's fields must
    // therefore come first in the address.
    const queries: string[][] = [];
    page.on("request", (request) => {
      const { pathname, search } = new URL(request.url());
      if (pathname === "/controllers/event")
        queries.push(search.slice(1, search.indexOf("&draw=")).split("&"));
    });
    return queries;
  }

  async function choose(page: Page, field: string, ...texts: string[]): Promise<void> {
    await page.locator(`#${field}-ts-control`).focus();
    // Typing narrows the list and Enter takes the match, so the order of the texts is the order of
    // the choice, which the request and the cookie keep.
    for (const text of texts) {
      await page.keyboard.type(text);
      await page.keyboard.press("Enter");
    }
    await page.keyboard.press("Escape");
  }

  async function cookiesOf(page: Page): Promise<(string | undefined)[]> {
    const cookies = await page.context().cookies();
    return FILTER_COOKIES.map((name) => cookies.find((cookie) => cookie.name === name)?.value);
  }

  const toast = (page: Page) => page.locator(".toast-message").last().innerText();

  test("is sent as it was set, saved, restored and cleared", async () => {
    const page = await open({ replies, timeZone });
    // No reload comes in between.
    const url = pages.server.url;
    await page.context().addCookies([{ name: "eventsRealTimeInterval", value: "3600", url }]);
    // Leaving the journal first keeps requests of the page opened with the old interval out of the
    // count.
    await page.goto("about:blank");
    const queries = queriesOf(page);
    await page.goto(path);
    await soon(() => queries).toHaveLength(1);
    const [today = "", ...others] = queries[0] ?? [];
    // A remainder of 0 means midnight in UTC, although the browser is in Yekaterinburg: the
    // request carries the local date as if it were a UTC one.
    expect(Number(today.split("=")[1]) % DAY).toBe(0);
    expect(others).toEqual([]);
    await unfold(page);

    await page.getByLabel("Live").uncheck();
    await choose(page, "employees", "Carla", "Anna");
    await choose(page, "events-types", "Passage", "Unknown card");
    await page.getByRole("button", { name: "Apply" }).click();
    await soon(() => queries).toHaveLength(3);
    const [from = "", to = "", ...chosen] = queries[2] ?? [];
    // The ids are place + 12, so Carla is 14 and Anna 12, in the order they were picked.
    expect(chosen).toEqual(["selectedPersons=14,12", "selectedEventsTypes=8,1"]);
    // The end date covers its whole day, up to the last millisecond before midnight.
    expect(Number(to.split("=")[1]) % DAY).toBe(DAY - 1);

    await page.getByRole("button", { name: "Save the settings" }).click();
    expect(await toast(page)).toBe("Filter saved");
    const [persons, types, isRealTime, saved] = await cookiesOf(page);
    expect([persons, types, isRealTime]).toEqual(["14,12", "8,1", "false"]);
    // The cookie keeps the true moment of local midnight. At UTC+5 that is 5 hours, or 18,000,000
    // ms, before the UTC midnight sent in the request.
    expect(Number(from.split("=")[1]) - Number(saved)).toBe(DAY * (5 / 24));

    await page.reload();
    await soon(() => queries).toHaveLength(5);
    expect(queries[4]).toEqual([from]);
    await unfold(page);
    expect(await page.locator(".item > span:not(.picker-colour)").allTextContents()).toEqual([
      "Carla Eck",
      "Anna Berg",
      "Passage",
      "Unknown card",
    ]);

    await page.getByRole("button", { name: "Clear the settings" }).click();
    await soon(() => queries).toHaveLength(6);
    expect(queries[5]).toEqual(queries[0]);
    // Cleared settings stay as cookies that hold the word "null"; they aren't removed.
    expect(await cookiesOf(page)).toEqual(["null", "null", "true", "null"]);
  }, 60_000);

  test("is refused without a date, and isn't saved when it is too long for a cookie", async () => {
    // Browsers hold a cookie to about 4096 bytes. One id of 3000 characters fits, but two with a
    // comma make 6001, so the second save is refused and the first value has to survive.
    const ids = ["1", "2"].map((digit) => digit.repeat(3000));
    const people = ids.map((id, place) => ({ id, fullName: `Person ${place}` }));
    const page = await open({
      replies: { ...replies, "GET /employees/all/short/department/all": { code: 200, data: people } },
    });
    await unfold(page);
    await page.getByLabel("Live").uncheck();
    await choose(page, "employees", "Person 0");
    await page.getByRole("button", { name: "Save the settings" }).click();
    await choose(page, "employees", "Person 1");
    await page.getByRole("button", { name: "Save the settings" }).click();
    await page.getByText(en.message.error.ERROR_VLIDATION).waitFor();
    expect((await cookiesOf(page))[0]).toBe(ids[0]);

    await page.getByLabel("From", { exact: true }).fill("");
    await page.getByRole("button", { name: "Apply" }).click();
    await page.getByText("Fill in the required fields").waitFor();
    expect(await page.getByRole("textbox", { name: "From", exact: true }).getAttribute("aria-invalid")).toBe(
      "true",
    );
  });
});

test("in real time the journal opens on its first page, and goes on after midnight", async () => {
  const page = await open({
    replies: { [EVENTS]: { ...listed(rows), data: { ...listed(rows).data, recordsFiltered: 500 } } },
  });
  await page.locator(".pager-button", { hasText: "3" }).click();
  // The clock is set before the reload, so that the journal starts ten seconds before midnight.
  // The time names no zone and is read in that of the test process.
  await page.clock.install({ time: new Date("2025-03-12T23:59:50") });
  const requests: URLSearchParams[] = [];
  page.on("request", (request) => {
    const { pathname, searchParams } = new URL(request.url());
    if (pathname === "/controllers/event") requests.push(searchParams);
  });
  await page.reload();
  await soon(() => requests.length).toBe(1);
  expect(requests[0]?.get("start")).toBe("0");
  // The first answer must be on the screen before time moves on, since no reload is sent while one
  // is unanswered. Running 20 s then ends at 00:00:10 on the 13th.
  await page.locator(".event-row").first().waitFor();
  await page.clock.runFor(20_000);
  await soon(() => Number(requests.at(-1)?.get("fromDate"))).toBe(Date.UTC(2025, 2, 13));
  expect(Number(requests[0]?.get("fromDate"))).toBe(Date.UTC(2025, 2, 12));
});

test("a journal that is open for weeks keeps nothing of the events that have left it", async () => {
  let latest = 500;
  const page = await open({
    replies: {
      // A function as a reply is called for each request, so it sees the current value of latest.
      // Raising that by 5 gives all five rows new ids, 505 to 501 after 500 to 496, and none of
      // the old events stays.
      [EVENTS]: () => listed(rows.slice(0, 5).map((row, place) => ({ ...row, id: latest - place }))),
    },
  });
  // From 3.3.1 on lit-html leaves a comment in the place of each event that has gone.
  const count = () =>
    page.evaluate("document.querySelector('tbody').innerHTML.match(/<!--/g).length") as Promise<number>;
  const reload = async () => {
    latest += 5;
    await page.getByRole("button", { name: "Refresh" }).click();
    await page.locator(`[data-tip="ID: ${latest}"]`).waitFor();
  };
  // The baseline is taken after one full exchange of rows, so that both counts describe a table
  // whose events have already been replaced.
  await reload();
  const before = await count();
  await reload();
  expect(await count()).toBe(before);
});

test("no reload is sent while one is unanswered", async () => {
  let requests = 0;
  // Only the first request is answered; the second stays open, and a third would show in the
  // counter.
  const events = () => (++requests > 1 ? never() : listed(rows));
  const page = await open({ replies: { [EVENTS]: events } });
  await page.locator(".event-row").first().waitFor();
  await page.clock.install();
  await unfold(page);
  await page.getByLabel("Interval, sec").fill("2");
  // At an interval of 2 s, 9 s leave room for four reloads. Just one may go out, which makes two
  // requests with the first load.
  await page.clock.runFor(9000);
  // Once this is answered, all before it have been counted.
  await page.evaluate('fetch("/version")');
  expect(requests).toBe(2);
});

/** Brings one controller of the simulated site into the system. */
async function addGate(name: string): Promise<void> {
  const browser = await pages.server.asRoot();
  const line = { type: "TCP", address: "127.0.0.1", port: pages.site.port };
  const added = await browser.send("POST", "/converter", { info: {}, line });
  const { id } = (added.body as { data: { id: number } }).data;
  // The controller isn't listed at once after its converter is added, so the list is polled until
  // serial 4682 turns up. Number allows for a serial given as text or as a number.
  const gate = async () => {
    const { body } = await browser.get("/controllers?draw=1&start=0&length=10");
    return (body as { data: { serial: unknown }[] }).data.find(({ serial }) => Number(serial) === 4682);
  };
  await soon(gate).toBeDefined();
  // The record goes back with all its fields; name comes last so that it overrides the listed one.
  await browser.send("POST", `/converter/${id}/controller`, { ...(await gate()), name });
}

test("a badge is on top of the open journal within 10 s, for a guard too", async () => {
  await addGate(MARKUP);
  const guard = { login: "guard", password: "secret" };
  // The guard has to exist before the journals are opened, as one of them logs in with this
  // account.
  await (await pages.server.asRoot()).send("POST", "/user", { ...guard, role: "security" });
  const journals = await Promise.all([root, guard].map((login) => pages.open(path, { login })));
  const top = (page: Page) => page.locator("tbody tr").first().innerText();
  // The second badge shows that a journal goes on updating after its first event. Card 1A2B3C
  // reads as 026,11068: 0x1A is 26, padded to three digits, and 0x2B3C is 11068.
  for (const [card, number] of [
    ["1A2B3C", "026,11068"],
    ["1A2B3D", "026,11069"],
  ] as const) {
    pages.site.controller(2).badge(card, "in");
    for (const page of journals) {
      // The 10 s of the test's title are the timeout inside soon; a longer one there would loosen
      // this check too.
      await soon(() => top(page)).toContain(number);
      expect(await top(page)).toContain(MARKUP);
      expect(await page.locator(".toast-message").count()).toBe(0);
    }
  }
}, 60_000);
