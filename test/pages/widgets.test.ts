/*
 * Tests the widgets on a trial page that is built for this purpose and opened with invented
 * records. The page and the Pages instance are prepared once, and each test opens a fresh copy, so
 * no choice carries over. The pickers for persons and zones come first, then paging, dialogs,
 * fields, the editor in steps and the rules of access. Many tests work by keyboard alone or with
 * double clicks, and check that one action has one effect and that the focus stays where it is
 * expected.
 */
import { rmSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";
import { buildTrialPage } from "../support/trialPage.ts";

let pages: Pages;
let files: string;

beforeAll(async () => {
  // Neither needs the other, so both are prepared at the same time.
  [pages, files] = await Promise.all([Pages.start(), buildTrialPage()]);
  return async () => {
    // The pages are stopped first, since they are served from the directory that is deleted next.
    await pages.stop();
    rmSync(files, { recursive: true });
  };
});

afterEach(() => pages.closeAll());

/**
 * The second name contains markup, which the table has to show as plain text.
 */
const people = [
  { id: 1, name: "Anna Berg" },
  { id: 2, name: "<b>Carla</b>" },
];
/**
 * A function, so that two tests never share one object of replies.
 */
const visit = () => ({
  login: root,
  files,
  replies: {
    "GET /people": { recordsTotal: 2, recordsFiltered: 2, data: people },
    "GET /objects": {
      data: { 0: [{ id: 1, name: "Hall" }], 1: [{ id: 2, name: "Office", periods: [{}, {}] }] },
    },
  },
});
const open = () => pages.open("/trial.html", visit());

test("the widgets look right", async () => {
  await pages.shoot("widgets", "/trial.html", visit(), async (page) => {
    await page.locator(".ts-control").first().click();
  });
  await pages.shoot("date-picker", "/trial.html", visit(), async (page) => {
    await page.getByLabel("Moment").click();
  });
  await pages.shoot("dialog", "/trial.html", visit(), async (page) => {
    await page.locator("#remove").click();
  });
}, 240_000);

describe("a picker", () => {
  let page: Page;
  // Names only, from the picker at that place on the page: 0 is the one for persons, 1 the tree of
  // zones.
  const chosen = (place: number) =>
    page.locator(".ts-wrapper").nth(place).locator(".item > span").allTextContents();

  beforeEach(async () => {
    page = await open();
    // Vitest runs the returned function after each test of this group.
    return () => page.context().close();
  });

  test("keeps the choice of all exclusive, by keyboard alone", async () => {
    expect(await chosen(0)).toEqual(["All"]);
    await page.locator("#persons-ts-control").focus();
    await page.keyboard.type("00042");
    await page.keyboard.press("Enter");
    expect(await chosen(0)).toEqual(["Person 00042"]);
    await page.keyboard.press("Backspace");
    // The choice is never empty: with the last person gone, "All" comes back.
    expect(await chosen(0)).toEqual(["All"]);
  });

  test("takes with Enter only what was typed, or reached with the arrows", async () => {
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
      return (await chosen(0)).map((name) => name.replace("Person ", ""));
    };
    await page.locator("#persons-ts-control").click();
    // The list is open, but nothing was typed and no arrow pressed, so Enter takes nothing.
    expect(await press("Enter")).toEqual(["All"]);
    await page.keyboard.type("00042");
    // The first Enter takes the match, the second must not take whatever option comes next.
    expect(await press("Enter", "Enter")).toEqual(["00042"]);
    await page.locator("#persons-ts-control").click();
    await page.getByRole("option", { name: "Person 00003" }).click();
    await page.getByRole("option", { name: "Person 00001" }).hover();
    // The pointer rests on 00001, yet the arrow goes on from 00003, the one clicked last, and
    // reaches 00004. Merely pointing at an option doesn't count as reaching it.
    expect(await press("ArrowDown", "Enter", "Enter")).toEqual(["00042", "00003", "00004"]);
    // The second one has closed the list.
    expect(await press("ArrowDown", "Enter")).toEqual(["00042", "00003", "00004", "00005"]);
  });

  test("stays open at a second click, and takes what is typed next", async () => {
    // The third click hits the chosen item itself, which must not keep the typing from the search.
    for (const place of [".ts-control", ".ts-control", ".item"]) await page.locator(place).first().click();
    await page.keyboard.type("00042");
    await page.keyboard.press("Enter");
    expect(await chosen(0)).toEqual(["Person 00042"]);
  });

  test("takes one, or lets go of one, at a double click", async () => {
    await page.locator("#persons-ts-control").click();
    // Once taken, an option may leave the list and the next one move under the pointer. The second
    // click must not take that one.
    for (const name of ["Person 00003", "Person 00005"]) await page.getByRole("option", { name }).dblclick();
    expect(await chosen(0)).toEqual(["Person 00003", "Person 00005"]);
    // In the same way the second click could land on the cross of the person who moves up.
    await page.locator(".remove").first().dblclick();
    expect(await chosen(0)).toEqual(["Person 00005"]);
  });

  test("draws few options, and fetches only the photos in view", async () => {
    const photos: string[] = [];
    page.on("request", (request) => {
      if (request.url().includes("/employees-avatar/")) photos.push(request.url());
    });
    await page.locator(".ts-control").first().click();
    // Waits until photos are being fetched at all; otherwise the upper limit below would hold for
    // a page that loads none.
    await expect.poll(() => photos.length).toBeGreaterThan(3);
    await expect.poll(() => page.locator(".ts-dropdown").first().locator(".option").count()).toBe(50);
    expect(photos.length).toBeLessThan(25);
  });

  test("says at the end of the options that there are more, in a line that can't be chosen", async () => {
    await page.locator("#persons-ts-control").click();
    await page.getByText("There are more").click();
    expect(await chosen(0)).toEqual(["All"]);
    // Sixty steps over fifty options: the arrows have to stop at the last one, and neither start
    // over nor reach the line about more.
    for (let row = 0; row < 60; row++) await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    expect(await chosen(0)).toEqual(["Person 00050"]);
    // Leaves so few matches that nothing remains to be announced.
    await page.keyboard.type("0004");
    expect(await page.getByText("There are more").count()).toBe(0);
  });

  test("of a tree offers nothing below a chosen record", async () => {
    const control = page.locator(".ts-wrapper").nth(1);
    const options = control.locator(".option");
    await control.locator(".ts-control").click();
    await expect.poll(() => options.count()).toBe(3);
    await options.filter({ hasText: "Archive" }).click();
    // The record is shown with the path that leads to it.
    expect((await chosen(1))[0]).toMatch(/^Office->Archive/);
    // The filter matches parts of a text, so the path of Archive may match too; the first match is
    // Office itself. Choosing it replaces Archive, which lies below it.
    await options.filter({ hasText: "Office" }).first().click();
    expect(await chosen(1)).toEqual(["Office"]);
    await control.locator(".remove").click();
    await control.locator(".ts-control").click();
    // With Office let go, the records below it are offered again.
    await expect.poll(() => options.count()).toBe(3);
  });
});

test("the bar of pages says what is shown, and turns to another page", async () => {
  const page = await open();
  const line = page.locator(".number-of-records");
  const turn = (name: string) => page.locator(".pagination").getByRole("button", { name, exact: true });
  expect(await line.textContent()).toContain("11 to 20 of 57");
  await turn("6").click();
  // With ten on a page, 57 records make six pages, and the last one holds seven.
  expect(await line.textContent()).toContain("51 to 57 of 57");
  expect(await turn("Next page").isDisabled()).toBe(true);
  // Five steps from page 6 lead to page 1.
  for (let back = 0; back < 5; back++) await turn("Previous page").press("Enter");
  expect(await line.textContent()).toContain("1 to 10 of 57");
  // The button that was pressed keeps the focus, even on the first page, where it leads no
  // further.
  expect(await page.evaluate("document.activeElement.textContent")).toBe("Previous page");
});

test("a dialog takes the focus and gives it back, and its toasts stand above it", async () => {
  const page = await open();
  await page.locator("#remove").focus();
  await page.keyboard.press("Enter");
  const button = page.locator("#confirm");
  // The word counts in capitals only, while blanks around it are forgiven, as the next entry
  // shows.
  await page.locator("#word").fill("delete");
  expect(await button.isDisabled()).toBe(true);
  await page.locator("#word").fill(" DELETE ");
  await button.click();
  await page.getByText("Converter deleted").waitFor();
  // The focus is back on the button that opened the dialog.
  expect(await page.evaluate("document.activeElement.id")).toBe("remove");
  expect(await page.locator("#removal").isVisible()).toBe(false);
});

test("fields take what they should", async () => {
  const page = await open();
  await page.getByLabel("Blue").check();
  expect(await page.locator("#colour").inputValue()).toBe("#45aaf2");
  // The button writes the values to the output as JSON. An output still empty is read as null.
  const taken = async () => {
    await page.getByRole("button", { name: "Take" }).click();
    return JSON.parse((await page.locator("#entry output").textContent()) || "null");
  };
  await page.getByLabel("Card number").fill("026,11834");
  await page.getByLabel("Moment").fill("2025-02-01 07:15");
  await page.getByLabel("Birthday").fill("5.7.1995");
  // Nothing is typed here: the click alone fills in the present moment. That is why this value is
  // compared apart, with two minutes to spare.
  await page.getByLabel("Since").click();
  await page.getByLabel("Margin").fill("20");
  const { since, ...others } = await taken();
  expect(Math.abs(Date.now() - since)).toBeLessThan(120_000);
  // The card number is given in hexadecimal: 26 is 1A and 11834 is 2E3A. The time wasn't touched
  // and is the field's own 08:05, while 20 minutes make 1,200,000. A birthday is noon in local
  // time.
  expect(others).toEqual({
    card: "1A2E3A",
    moment: new Date(2025, 1, 1, 7, 15).getTime(),
    birthday: new Date(1995, 6, 5, 12).getTime(),
    time: 29_100_000,
    margin: 1_200_000,
  });
  // Whatever form was typed, the field shows its own in the end.
  expect(await page.getByLabel("Moment").inputValue()).toBe("01/02/2025 07:15");
});

// The first entry holds the same card number in two forms, which is one too many. The dates are a
// day that doesn't exist, a year of two digits and a year too far ahead.
test.each([
  ["Card number", "0001715770 026,11834", "Three digits, a comma and five digits"],
  ["Birthday", "31/02/1995", "Day, month and four-digit year"],
  ["Birthday", "31/12/27", "Day, month and four-digit year"],
  ["Birthday", "31/12/2999", "This date is too early or too late"],
  ["Moment", "", "Fill in this field"],
  ["Time", "25:00", "A time such as 08:30"],
  ["Margin", "75", "A whole number from 0 to 59"],
])("%s keeps %j, and says why it can't be taken", async (label, typed, reason) => {
  const page = await open();
  const field = page.getByLabel(label);
  await field.click();
  await field.fill(typed);
  await page.getByRole("button", { name: "Take" }).click();
  await page.locator(".field-problem", { hasText: reason }).waitFor();
  // The refused text stays for correction, and no value at all is handed out.
  expect([await field.inputValue(), await page.locator("#entry output").textContent()]).toEqual([typed, ""]);
});

test("one thing is chosen in the place of the one before, by keyboard alone", async () => {
  const page = await open();
  const owner = page.locator("#owner + .ts-wrapper");
  const chosen = () => owner.locator(".item").allInnerTexts();
  expect(await chosen()).toEqual(["No"]);
  await page.locator("#owner-ts-control").focus();
  // Carla is typed while Anna is chosen, and has to take her place instead of joining her.
  for (const name of ["Anna", "Carla"]) {
    await page.keyboard.type(name);
    await page.keyboard.press("Enter");
  }
  expect(await chosen()).toEqual(["Carla Eck"]);
  await page.keyboard.press("Backspace");
  expect(await chosen()).toEqual(["No"]);
});

test("an editor in steps is left once a step is done, with Enter", async () => {
  const page = await open();
  const name = page.locator("#steps [name=name]");
  await name.focus();
  await page.keyboard.press("Enter");
  await page.getByText("Fill in this field").waitFor();
  // The later step can't be reached by its tab either while the name is missing.
  await page.getByRole("radio", { name: "More" }).click();
  expect(await page.getByRole("radio", { name: "Details" }).isChecked()).toBe(true);
  await name.fill("Hall");
  await page.getByLabel("Rate").fill("1 234,50");
  await page.keyboard.press("Enter");
  // Enter finishes the step and puts the focus into the first field of the next.
  expect(await page.evaluate("document.activeElement.name")).toBe("comment");
  await page.getByRole("button", { name: "Back" }).click();
  // The typed "1 234,50" comes back in the form the field uses itself.
  expect(await page.getByLabel("Rate").inputValue()).toBe("1,234.50");
  await page.getByRole("radio", { name: "More" }).click();
  await page.getByRole("button", { name: "Save" }).click();
  // The comment was left empty and doesn't appear among the values.
  expect(await page.locator("#steps output").textContent()).toBe('{"name":"Hall","rate":"1,234.50"}');
});

test("whoever leaves a department gets access by no rule of it", async () => {
  const page = await open();
  const access = page.locator("#access");
  const record = async () => {
    await access.getByRole("button", { name: "Show the record" }).click();
    return JSON.parse((await access.locator("output").textContent()) || "null");
  };
  const leave = () => access.getByRole("button", { name: "Leave the department" }).click();
  // Polled because the rules may not be there yet when the page opens.
  await expect.poll(record).toEqual({ accessType: "department" });
  await access.getByLabel("In the zones").check();
  const choose = async (zone: string, kind: string) => {
    // Office belongs to the second group of zones, and its label has a dash in front.
    await access.getByRole("listbox").selectOption({ label: zone });
    await access.getByRole("group", { name: "Access", exact: true }).last().getByLabel(kind).check();
  };
  await choose("Hall", "On schedule");
  await choose("-Office", "On schedule");
  await access.locator("[name=active]").first().uncheck();
  // Going to "Always" and back must not bring back the period that was unticked.
  await choose("-Office", "Always");
  await choose("-Office", "On schedule");
  const hall = { id: "1", workZone: "no", access: "schedule", activePeriod: "0" };
  // Of the two periods of Office the first is unticked, which leaves "2". Hall has no periods and
  // gives "0".
  const office = { ...hall, id: "2", activePeriod: "2" };
  expect(await record()).toEqual({ accessType: "entity", objectsSettings: [hall, office] });
  await choose("-Office", "By department");
  // Office followed the department, so leaving closes it. Hall has a rule of its own and keeps it.
  await leave();
  const closed = { id: "2", workZone: "no", access: "never" };
  expect(await record()).toEqual({ accessType: "entity", objectsSettings: [hall, closed] });
  await access.getByLabel("The same in all zones").check();
  await leave();
  // The same holds for a single rule for all zones: it followed the department and becomes
  // "never".
  expect(await record()).toEqual({ accessType: "allow", workZone: "no", access: "never" });
});

test("a short list of zones can be made taller, by whole rows", async () => {
  const page = await open();
  const access = page.locator("#access");
  await access.getByLabel("In the zones").check();
  const list = access.getByRole("listbox");
  await list.scrollIntoViewIfNeeded();
  const size = async () => Number(await list.getAttribute("size"));
  const before = await size();
  const { x = 0, y = 0, width = 0, height = 0 } = (await list.boundingBox()) ?? {};
  // Four pixels inside the lower right corner, where the browser has its handle for resizing.
  await page.mouse.move(x + width - 4, y + height - 4);
  await page.mouse.down();
  // Drags the corner down by 100 pixels, which is then expressed as a greater number of rows in
  // the size attribute.
  await page.mouse.move(x + width - 4, y + height + 96);
  await page.mouse.up();
  await expect.poll(size).toBeGreaterThan(before);
});

test("shown records change between two loads, and a double click is one", async () => {
  const page = await open();
  const rows = page.locator("#people tbody tr");
  await rows.first().getByRole("button", { name: "Delete" }).dblclick();
  // Only the first record has changed. The second click must not reach the other one.
  expect(await rows.locator("td:nth-child(2)").allInnerTexts()).toEqual(["gone", "-"]);
  expect(await rows.last().innerText()).toContain("<b>Carla</b>");
});

test("a record is restored once somebody says why", async () => {
  const page = await open();
  const bodies: unknown[] = [];
  // Answers in place of the server and notes each request, so a second one would show up in the
  // list.
  await page.route("**/person/1/restore", (route) => {
    bodies.push(route.request().postDataJSON());
    return route.fulfill({ json: { code: 200, messageCode: "EMPLOYEE_RESTORE_OK" } });
  });
  await page.getByRole("button", { name: "Restore" }).click();
  const dialog = page.getByRole("dialog", { name: "Restoration" });
  const button = dialog.getByRole("button", { name: "Restore" });
  // Typed without a click, so the dialog has to put the focus into its field. This much isn't yet
  // reason enough.
  await page.keyboard.type("  back ");
  expect(await button.isDisabled()).toBe(true);
  await page.keyboard.type("again");
  await page.keyboard.press("Enter");
  await dialog.waitFor({ state: "hidden" });
  // Exactly one request, with the blanks in front of the text left as they were typed.
  expect(bodies).toEqual([{ comment: "  back again" }]);
});

test("a text is copied without the browser's own interface for that", async () => {
  const page = await open();
  // From now on navigator.clipboard is undefined, and the page has to copy in another way.
  await page.evaluate("delete Navigator.prototype.clipboard");
  await page.getByRole("button", { name: "Copy" }).click();
  await page.getByRole("button", { name: "Copied" }).waitFor();
  await page.getByLabel("Card number").focus();
  // A real paste shows that the text has reached the clipboard, which the word "Copied" alone
  // wouldn't prove.
  await page.keyboard.press("Control+V");
  expect(await page.getByLabel("Card number").inputValue()).toBe("a key");
});

test("a card takes the whole room below the header", async () => {
  const page = await open();
  const card = page.locator("#steps-card");
  const toggle = page.getByRole("button", { name: "Full screen" });
  const before = await card.boundingBox();
  await toggle.click();
  const header = await page.locator(".frame-top").boundingBox();
  // The card begins where the header ends and is as wide as the page, 1280 pixels.
  expect(await card.boundingBox()).toMatchObject({ x: 0, y: header?.height, width: 1280 });
  await toggle.click();
  // The second click gives the card its former width back.
  expect((await card.boundingBox())?.width).toBe(before?.width);
});
