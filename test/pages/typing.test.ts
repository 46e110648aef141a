/*
 * Types into the fields for times, dates and rates as a person would, and compares the result with
 * what the server stores or is sent. Most of it is the table of places: for each form it says how
 * to reach the field, how to save, where to read the result and which steps lead to which value,
 * and one test runs them all. The tests after it look at clicks, focus and keys around such
 * fields. They share the page variable, which has to be set before the helpers are used, and the
 * records saved at the start.
 */
import type { Page, Request } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { answer, controllerRecord, tableOf } from "../support/deviceRecords.ts";
import { Pages, root } from "../support/pages.ts";
import { newDepartment, newPerson, newZone, send } from "../support/places.ts";
import { setUp } from "../support/setUp.ts";

/* What people type is what is stored: with pointer and keys alone, and with "Save" at once. */

const HOUR = 3_600_000;
const MINUTE = 60_000;

let pages: Pages;
let page: Page;
/** The last request that has changed something, or asked for a report. */
let sent: Request | undefined;

// The results below are read by fixed ids, so the order counts: the guest's card is saved first
// and read as identifier 1, the other as 2. The person has to come before both, since the cards
// name employee 1.
setUp(async () => {
  pages = await Pages.start();
  page = await pages.open("/profile.html", { login: root });
  const card = { identifierTypeId: 1, modeType: 5, active: true, employeeId: 1 };
  await send(page, "POST", "/object", newZone("Office", { rate: "100.00" }));
  await send(page, "POST", "/department", newDepartment("Sales"));
  await send(page, "POST", "/reason-lock", { fullTitel: "Vacation", abbreviation: "V" });
  await send(page, "POST", "/worker", newPerson("Anna Berg", { personalRate: "100.00" }));
  await send(page, "POST", "/identifier", { ...card, number: "1A2E3A", isGuest: true });
  await send(page, "POST", "/identifier", { ...card, number: "1A2E3B" });
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

/**
 * A label can also lead to hidden elements. The first visible one is what somebody could click.
 */
const field = (label: string) => page.getByLabel(label, { exact: true }).locator("visible=true").first();

/** Clicks on buttons, and on what else leads on. */
async function click(...names: string[]): Promise<void> {
  for (const name of names) {
    // Without the exact match "Add" would also find "Add an absence".
    const named = { name, exact: true };
    await page.getByRole("button", named).or(page.getByRole("radio", named)).first().click();
  }
}

/**
 * What somebody does with a field: "type 18:00" clicks into it and types, "Hour 17" does so in its window, where "next" turns
 * to the next month and "day 15" is clicked.
 */
async function act(label: string, ...steps: string[]): Promise<void> {
  // Looked up anew at each use, so it means whichever window is open at that step.
  const window = page.locator(".flatpickr-calendar.open");
  for (const step of steps) {
    // Splits at the first blank only: "type 05/03/2999 18:00" gives "type" and "05/03/2999 18:00".
    // A bare "type" gives an empty text, which opens the window and types nothing.
    const [verb = "", text = ""] = step.split(/ (.*)/);
    if (verb === "type") await field(label).click();
    else if (verb === "day") await window.getByText(text, { exact: true }).first().click();
    else if (verb === "next") await window.locator(".flatpickr-next-month").click();
    else await window.getByLabel(verb).click();
    // A day is clicked, so its number must not be typed as well. For "next" the text is empty and
    // nothing happens.
    if (verb !== "day") await page.keyboard.type(text);
  }
}

// biome-ignore lint/suspicious/noExplicitAny: these records have nothing in common
const get = (path: string) => send<any>(page, "GET", path);

const periods = [1, 2].map((number) => ({
  number,
  days: 127,
  from: 0,
  to: 86_340_000,
  active: true,
  mode: 0,
}));
/**
 * The door exists only in these answers. What was saved is therefore read from the request itself
 * and not from the server.
 */
const door = {
  "GET /controllers": tableOf([controllerRecord(1)]),
  "GET /controller/1/params": answer(controllerRecord(1), "CONTROLLER_GET_OK"),
  "GET /controller/1/modeZones": answer(periods),
  "PUT /controller/1/modeZones": answer(null, "UPDATE_MODE_TIME_ZONES_OK"),
};

/**
 * One form and its fields. Open runs before each case on the same loaded page, so after a save the
 * page has to be where open can begin again. Without a save of its own, a place uses the button
 * "Save".
 */
interface Place {
  path: string;
  open: () => Promise<unknown>;
  save?: () => Promise<unknown>;
  /** What is stored or asked for in the end, by the labels of the fields. */
  result: () => Promise<Record<string, unknown>>;
  /** What is done with a field, and what has to come of it. */
  cases: [label: string, steps: string[], expected: unknown][];
}

const now = new Date();
/**
 * Midnight UTC on the 15th of next month, which is what "next" and "day 15" reach from an empty
 * field. In December the month becomes 12, and Date.UTC carries that over into January.
 */
const next = Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 15);

const places: Record<string, Place> = {
  "a zone": {
    path: "/entity.html",
    open: () => click("Edit", "Hours"),
    // Kept as text and not in milliseconds. After "8.15" the window's hour 19 must keep the typed
    // minutes, which gives 19:15.
    result: async () => ({ "1: To": (await get("/object/1/params")).periods[0].to }),
    cases: [
      ["1: To", ["type 18:00"], "18:00"],
      ["1: To", ["type", "Hour 17", "Minute 30"], "17:30"],
      ["1: To", ["type 8.15", "Hour 19"], "19:15"],
    ],
  },
  "the rate of a zone": {
    path: "/entity.html",
    open: () => click("Edit"),
    // Goes straight from the rate to another step of the editor, so the typed text has to survive
    // that too.
    save: () => click("Hours", "Save"),
    result: async () => ({ "Hourly rate": (await get("/object/1/params")).rate }),
    cases: [["Hourly rate", ["type 1.234,50"], 1234.5]],
  },
  "a new zone": {
    path: "/entity.html",
    open: async () => {
      await click("Add a zone");
      await act("Name", "type Hall");
      await click("Hours");
    },
    result: async () => {
      const periods: { active: boolean; from: number }[] = sent?.postDataJSON().timeZones;
      // Only active periods count. The expected list of one number thus also says that no second
      // period has become active.
      return { "1: From": periods.flatMap(({ active, from }) => (active ? from : [])) };
    },
    cases: [
      ["1: From", ["type 07:30"], [7.5 * HOUR]],
      ["1: From", ["type", "Hour 8"], [8 * HOUR]],
    ],
  },
  "a department": {
    path: "/departments.html",
    open: () => click("Edit", "Working hours"),
    save: () => click("Access", "Save"),
    // Both are milliseconds: "730" is read as 07:30, 27,000,000, and 20 minutes of lateness are
    // 1,200,000.
    result: async () => {
      const { dayStartTime, startLate } = (await get("/department/1")).schedule;
      return { "Start of work": dayStartTime, "Late arrival": startLate };
    },
    cases: [
      ["Start of work", ["type 730"], 7.5 * HOUR],
      ["Start of work", ["type", "Minute 45", "Hour 6"], 6.75 * HOUR],
      ["Late arrival", ["type 20"], 20 * MINUTE],
      ["Late arrival", ["type", "Minute 25"], 25 * MINUTE],
    ],
  },
  "a door": {
    path: "/device-management.html",
    open: () => click("Controllers", "Show the controller"),
    save: () => page.locator(".j-save-zones").click(),
    result: async () => ({ From: sent?.postDataJSON()[0].from }),
    cases: [["From", ["type 09:30", "Minute 45"], 9.75 * HOUR]],
  },
  "a card": {
    path: "/identifiers-management.html",
    // The second card: 1A is 26 and 2E3B is 11835.
    open: () => page.getByRole("row", { name: "026,11835" }).getByRole("button", { name: "Edit" }).click(),
    // A date typed without a time means the whole day here, so 08/03/2999 ends one millisecond
    // before the 9th. For the start of a guest's visit the same kind of entry means midnight at
    // its beginning. A day clicked after "08:30" was typed keeps that time.
    result: async () => {
      const { validFrom, validTo } = await get("/identifier/2");
      return { "Valid from": validFrom, "Valid to": validTo };
    },
    cases: [
      ["Valid from", ["type", "next", "day 15"], next],
      ["Valid to", ["type 05/03/2999 18:00"], Date.UTC(2999, 2, 5, 18)],
      ["Valid to", ["type 06/03/2999 08:30", "Hour 17"], Date.UTC(2999, 2, 6, 17, 30)],
      ["Valid to", ["type 07/03/2999 08:30", "day 15"], Date.UTC(2999, 2, 15, 8, 30)],
      ["Valid to", ["type 08/03/2999"], Date.UTC(2999, 2, 9) - 1],
      ["Valid to", ["type", "day 15", "type 09/03/2999 18.30"], Date.UTC(2999, 2, 9, 18, 30)],
    ],
  },
  "a guest card": {
    path: "/guests-management.html",
    open: () => click("Edit the visit"),
    result: async () => ({ "Valid from": (await get("/identifier/1")).validFrom }),
    cases: [
      ["Valid from", ["type", "next", "day 15"], next],
      ["Valid from", ["type 05/03/2999"], Date.UTC(2999, 2, 5)],
    ],
  },
  "a person": {
    path: "/employees.html",
    open: () => click("Edit the employee"),
    // Birthdays are stored as noon, not midnight.
    result: async () => {
      const { birthday, personalRate } = await get("/worker/1");
      return { Birthday: birthday, "Personal hourly rate": personalRate };
    },
    cases: [
      ["Birthday", ["type 5.7.1995"], Date.UTC(1995, 6, 5, 12)],
      ["Birthday", ["type 6.7.1995", "day 15"], Date.UTC(1995, 6, 15, 12)],
      ["Personal hourly rate", ["type 12.50"], 12.5],
    ],
  },
  "a leave": {
    path: "/employees.html",
    open: async () => {
      await click("Edit the employee", "View the absences", "Add an absence");
      // The end lies far ahead, so a beginning in the next month comes before it.
      await act("Valid to", "type 20/12/2999");
    },
    save: () => click("Add"),
    // Before the absence is stored there may be nothing to read. The result is then undefined, and
    // the poll tries again.
    result: async () => ({
      "Valid from": (await get("/reasons-lock-employee/1")).absenceTime?.[0]?.dateFrom,
    }),
    cases: [["Valid from", ["type", "Hour 7", "Minute 5", "next", "day 15"], next + 7 * HOUR + 5 * MINUTE]],
  },
  "a report": {
    path: "/reports.html",
    open: async () => {},
    save: () => click("Report"),
    // The beginning stands in the address of the report. As long as no request has gone out this
    // gives NaN, which equals none of the expected values.
    result: async () => ({ From: Number(/from.(\d+)/.exec(sent?.url() ?? "")?.[1]) }),
    cases: [["From", ["type 05/12/2025 08:00", "Hour 9"], Date.UTC(2025, 11, 5, 9)]],
  },
  "the rate of a report": {
    path: "/reports.html",
    // The general rate is filled in only after pay has been chosen for the report.
    open: () => page.getByLabel("Pay", { exact: true }).selectOption("1"),
    save: () => click("Report"),
    result: async () => ({ "General hourly rate": sent?.postDataJSON().generalRate }),
    cases: [["General hourly rate", ["type 250"], "250.00"]],
  },
};

test.each(Object.entries(places))("%s keeps what is typed", async (name, place) => {
  const { path, open, save = () => click("Save"), result, cases } = place;
  // The expected moments are built with Date.UTC, so the browser has to count in UTC as well.
  page = await pages.open(path, { login: root, timeZone: "UTC", replies: name === "a door" ? door : {} });
  // Set after the page has loaded, so requests made while loading don't count.
  page.on("request", (request) => {
    if (request.method() !== "GET") sent = request;
  });
  // The cases run one after the other on the same page, and a later one finds what the earlier one
  // has saved.
  for (const [label, steps, expected] of cases) {
    await open();
    await act(label, ...steps);
    // Nothing is waited for between typing and saving; a field that takes its text over too late
    // would lose it here.
    await save();
    await expect
      .poll(async () => (await result())[label], { message: `${label}: ${steps}` })
      .toEqual(expected);
  }
});

// Each case is wrapped once more, because test.each spreads an inner array over the parameters and
// the steps have to arrive as one list.
test.each([[["type 25:00"]], [["type 18:00:59"]], [["type", "Hour 25"]]])(
  "%j gives no time, and is refused",
  async (steps) => {
    page = await pages.open("/entity.html", { login: root });
    await click("Edit", "Hours");
    await act("1: To", ...steps);
    await click("Save");
    await page.getByText("A time such as 08:30").waitFor();
  },
);

test("the next field takes the click that follows at once, and not the window of the one before", async () => {
  page = await pages.open("/reports.html", { login: root });
  const browser = await page.context().newCDPSession(page);
  // Whatever moves takes its time.
  await browser.send("Animation.enable");
  // A hundredth of the normal speed, so the first field's window is still closing when the second
  // field is clicked.
  await browser.send("Animation.setPlaybackRate", { playbackRate: 0.01 });
  for (const [label, text] of [
    ["From", "01/12/2025 08:00"],
    ["To", "05/12/2025 18:00"],
  ] as const) {
    const place = await field(label).boundingBox();
    if (!place) throw new Error("There is no field");
    // A bare mouse click at the lower left of the field. The click of a locator would wait until
    // nothing covers the field, and so hide what is tested.
    await page.mouse.click(place.x + 9, place.y + place.height - 9);
    await page.keyboard.type(text);
  }
  expect(await field("To").inputValue()).toBe("05/12/2025 18:00");
});

test.each([
  ["gets the click", 1],
  ["gets no second click of a double click", 2],
])("what the field that is left pushes away %s", async (_, clickCount) => {
  page = await pages.open("/identifiers-management.html", { login: root });
  await click("Add a card");
  // No such owner exists. Leaving the field brings up a message, which pushes the box below it
  // away.
  await act("Owner", "type Nobody");
  const isActive = page.getByRole("dialog").getByLabel("The card is active");
  const place = await isActive.boundingBox();
  if (!place) throw new Error("There is no box to tick");
  await page.mouse.move(place.x + 9, place.y + 5);
  // Pressing takes the focus from the owner and brings the message. The button is released only
  // after that, where the box used to be.
  await page.mouse.down({ clickCount });
  await page.getByText("Choose one from the list").waitFor();
  await page.mouse.up({ clickCount });
  // A single click must still tick the box, though it has moved. A press that counts as the second
  // of a double click must not.
  expect(await isActive.isChecked()).toBe(clickCount === 1);
});

test("Escape closes the window of a field, and leaves the dialog with what was typed", async () => {
  page = await pages.open("/identifiers-management.html", { login: root });
  await click("Add a card");
  await act("Valid to", "type 05/03/2999 18:00");
  await page.keyboard.press("Escape");
  // The locator asks for the class "open", so it counts as detached as soon as the window loses
  // that class.
  await page.locator(".flatpickr-calendar.open").waitFor({ state: "detached" });
  expect(await field("Valid to").inputValue()).toBe("05/03/2999 18:00");
});

test("whoever has looked something up in another window types on", async () => {
  page = await pages.open("/identifiers-management.html", { login: root });
  await click("Add a card");
  // Stops in the middle of a date, which isn't valid yet and must survive the loss of focus.
  await act("Valid to", "type 05/03/");
  const browser = await page.context().newCDPSession(page);
  // Otherwise each page of the browser believes that it has the focus.
  await browser.send("Emulation.setFocusEmulationEnabled", { enabled: false });
  const { windowId } = await browser.send("Browser.getWindowForTarget");
  for (const windowState of ["minimized", "normal"] as const) {
    await browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
    // The focus follows the window with a delay. Typing before it is back would lose the first
    // digits.
    await expect.poll(() => page.evaluate("document.hasFocus()")).toBe(windowState === "normal");
  }
  await page.keyboard.type("2999");
  expect(await field("Valid to").inputValue()).toBe("05/03/2999");
});

test("a password with a blank at its end lets its owner in", async () => {
  const clerk = { login: "clerk", password: "secret" };
  page = await pages.open("/system-users.html", { login: root });
  await send(page, "POST", "/user", { ...clerk, role: "accountant" });
  // The administrator's session ends here, before the clerk logs in with a page of its own.
  await page.context().close();
  page = await pages.open("/profile.html", { login: clerk });
  // The second round gives the first new password as the current one, so it passes only if the
  // blank at the end was stored. It then sets one with a blank in front.
  for (const [old, changed] of [
    ["secret", "with a blank "],
    ["with a blank ", " another"],
  ] as const) {
    await page.getByLabel("Current password").click();
    // Current, new and repeated password, each left with Tab. After the last Tab the focus stands
    // behind the three fields, where Enter sends them.
    for (const password of [old, changed, changed]) {
      await page.keyboard.type(password);
      await page.keyboard.press("Tab");
    }
    await page.keyboard.press("Enter");
    // The emptied field is the sign that the change was accepted.
    await expect.poll(() => page.getByLabel("Current password").inputValue()).toBe("");
  }
  await page.goto("/logout");
  await page.locator("[name=login]").click();
  await page.keyboard.type("clerk");
  await page.keyboard.press("Tab");
  await page.keyboard.type(" another");
  await page.keyboard.press("Enter");
  await page.waitForURL("**/index.html");
});
