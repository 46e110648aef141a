/*
 * Drives the settings page in a browser and compares what it shows with what the server has
 * stored. One Pages instance and its data serve all tests here, so the two reasons for locks saved
 * at the start, and whatever a test changes, are still there for the tests that come later. A test
 * first puts its page into the shared variable, mostly through open(), and then works with the
 * small helpers, which look that variable up when they are called. The last test swaps the reasons
 * for fixed ones, so its pictures don't depend on what was edited before.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import { holdBack, Pages, root } from "../support/pages.ts";
import { send } from "../support/places.ts";

/* The settings that everybody shares, each saved as soon as it's changed, and the reasons for locks. */

const SETTINGS = "/settings.html";
const DAY = 86_400_000;

type Settings = Record<string, { value: unknown }>;

let pages: Pages;
let page: Page;

beforeAll(async () => {
  pages = await Pages.start();
  // This page hides the shared one on purpose of scope: it only saves the two reasons, Holiday
  // first, and is closed again before the tests begin.
  const page = await pages.open(SETTINGS, { login: root });
  for (const [fullTitel, abbreviation] of [
    ["Holiday", "HOL"],
    ["Sick leave", "SICK"],
  ])
    await send(page, "POST", "/reason-lock", { fullTitel, abbreviation });
  await page.context().close();
  // Vitest calls the function returned here once the tests of this file are over.
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

/**
 * The page is a parameter because shoot() hands over a page of its own, not the shared one.
 */
const isReady = (page: Page) => page.locator(".j-settings:enabled").waitFor();
const open = async () => {
  page = await pages.open(SETTINGS, { login: root });
  await isReady(page);
};
const setting = (name: string) => page.locator(`[data-setting=${name}]`);
const button = (name: string) => page.getByRole("button", { name, exact: true });
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).last().waitFor();
/**
 * Asks the server and not the fields, so a change that is merely shown doesn't pass. A name that
 * the server doesn't list gives undefined.
 */
const stored = async (name: string) => (await send<Settings>(page, "GET", "/system-settings"))[name]?.value;

describe("a setting", () => {
  test("can't be changed before those of the server are here", async () => {
    const replies = { "GET /system-settings": { code: 500, data: {} } };
    // open() is of no use here: it waits for enabled settings, and with this refusal they stay
    // disabled.
    page = await pages.open(SETTINGS, { login: root, replies });
    await toast("The server can't be reached, or has refused the request");
    expect(await page.getByRole("radio").first().isDisabled()).toBe(true);
    expect(await setting("idtnf_def_period").getByLabel("Days").isDisabled()).toBe(true);
  });

  test("offers the time zones also when they were refused at first", async () => {
    const answers = [
      { code: 500, data: {} },
      { code: 200, data: [{ id: 7, zoneName: "Samara" }] },
    ];
    // The first request gets the refusal, the second the list. Samara can therefore only appear if
    // the page asks again by itself.
    const replies = { "GET /utcTimeZones": () => answers.shift() };
    page = await pages.open(SETTINGS, { login: root, replies });
    await setting("time_zone_value").getByText("Samara").waitFor({ state: "attached" });
  });

  test("is saved as soon as it's chosen, and the last choice holds", async () => {
    await open();
    const term = setting("idtnf_def_period");
    const shown = () =>
      Promise.all(["Years", "Months", "Days"].map((part) => term.getByLabel(part).inputValue()));
    await expect.poll(shown).toEqual(["0", "2", "29"]);
    // The first save stays unanswered until answerFirst() is called, so the later choices are made
    // while it is still under way.
    const answerFirst = await holdBack(page, /\/system-settings$/);
    await term.getByLabel("Days").selectOption("5");
    await term.getByLabel("Days").selectOption("7");
    await setting("auto_sync_identifiers").getByLabel("Off").check();
    await answerFirst();
    // This was the last choice made. Once it is stored, the period is read without polling and
    // must already be the later one, 7 days and not 5.
    await expect.poll(() => stored("auto_sync_identifiers")).toBe(false);
    // A month counts as 31 days: 2 * 31 + 7 = 69 days in milliseconds.
    expect(await stored("idtnf_def_period")).toBe((2 * 31 + 7) * DAY);

    const repetition = setting("access_mngr_auto_upd_period");
    await repetition.getByLabel("Days").selectOption("0");
    // A period of nothing isn't kept: with 0 days chosen, one day is stored.
    await expect.poll(() => stored("access_mngr_auto_upd_period")).toBe(DAY);
    await repetition.getByLabel("Months").selectOption("11");
    await repetition.getByLabel("Days").selectOption("30");
    // 11 * 31 + 30 = 371 days, which is more than a calendar year. After the reload it still has
    // to be shown as 11 months and 30 days, and not as a year and some days.
    await expect.poll(() => stored("access_mngr_auto_upd_period")).toBe(371 * DAY);
    await page.reload();
    await isReady(page);
    await expect.poll(() => repetition.getByLabel("Months").inputValue()).toBe("11");
    expect(await repetition.getByLabel("Days").inputValue()).toBe("30");

    await button("Reset all settings").click();
    await expect.poll(shown).toEqual(["0", "2", "29"]);
    expect(await stored("auto_sync_identifiers")).toBe(true);
  });

  test("that is a number says why it can't be taken, and is saved with its button", async () => {
    await open();
    const port = page.getByLabel("Port of the server mode");
    const save = setting("tcp_server_port").getByRole("button");
    await expect.poll(() => port.inputValue()).toBe("25000");
    expect(await save.isDisabled()).toBe(true);
    // One above the highest port. The button stays disabled for a number out of range just as for
    // an unchanged one.
    await port.fill("65536");
    await port.blur();
    await page.getByText("A whole number from 1 to 65535").waitFor();
    expect(await save.isDisabled()).toBe(true);
    await port.fill("25001");
    await port.press("Enter");
    await expect.poll(() => stored("tcp_server_port")).toBe(25_001);
    await expect.poll(() => save.isDisabled()).toBe(true);
    await page.getByLabel("How long an employee's last event is shown").fill("2");
    await setting("max_last_event_age").getByRole("button").click();
    // The field takes hours and the server milliseconds: 2 hours are a twelfth of a day,
    // 7,200,000.
    await expect.poll(() => stored("max_last_event_age")).toBe(DAY / 12);
  });

  test("for a fourth form of card numbers can't be switched on", async () => {
    await open();
    const form = (name: string) => setting(`display_${name}_format`);
    await form("dallas").getByLabel("On").check();
    await form("code").getByLabel("On").check();
    expect(await form("decimal").getByLabel("On").isDisabled()).toBe(true);
    // Three forms may be on at once. Switching off em_marine, which was on without a click here,
    // makes room for the fourth.
    await form("em_marine").getByLabel("Off").check();
    expect(await form("decimal").getByLabel("On").isEnabled()).toBe(true);
  });
});

test("the reason that is changed is the one that was asked for last", async () => {
  await open();
  const inRow = (reason: string, name: string) =>
    page.getByRole("row", { name: reason }).getByRole("button", { name });
  // Holiday is asked for first but answered last. Its late answer must not replace the text of
  // Sick leave in the open editor.
  const answerFirst = await holdBack(page, /\/reason-lock\/1\?/);
  await inRow("Holiday", "Edit").click();
  await inRow("Sick leave", "Edit").click();
  await page.getByRole("textbox", { name: "Reason" }).waitFor();
  await answerFirst();
  expect(await page.getByRole("textbox", { name: "Reason" }).inputValue()).toBe("Sick leave");
  // A blank alone counts as empty.
  await page.getByLabel("Abbreviation").fill(" ");
  await page.keyboard.press("Enter");
  await page.getByText("Fill in this field").waitFor();
  await page.getByLabel("Abbreviation").fill("ILL");
  await page.keyboard.press("Enter");
  await page.getByRole("row", { name: "ILL Sick leave" }).waitFor();
  await button("Add").click();
  // Typed without a click, so the editor has to put the focus into its first field.
  await page.keyboard.type("Study");
  expect(await page.getByRole("textbox", { name: "Reason" }).inputValue()).toBe("Study");
  await page.keyboard.press("Escape");
  // The next one lies under the pointer after the first click.
  await inRow("Holiday", "Delete").dblclick();
  // The header and one reason. Had the double click deleted both reasons, one row would be left.
  await expect.poll(() => page.getByRole("row").count()).toBe(2);
});

test("looks right", async () => {
  const reason = { id: 1, fullTitel: "Holiday", abbreviation: "HOL", isDelete: true };
  const reasons = [
    reason,
    { ...reason, id: 2, fullTitel: "Sick leave", abbreviation: "ILL", isDelete: false },
  ];
  const visit = { login: root, replies: { "GET /reasons-lock": { code: 200, data: reasons } } };
  await pages.shoot("settings", SETTINGS, visit, isReady);
  await pages.shoot(
    "reason",
    SETTINGS,
    visit,
    (page) => page.getByRole("button", { name: "Add" }).click(),
    [390],
  );
});
