/*
 * Checks the table of pass points in two ways. Prepared replies give the pictures and the refused
 * changes a fixed table with one row for each kind of pass point, while the last test works on the
 * server itself, with the yard that is set up for it, and follows a change from the table to the
 * journal. The server is started once, and the pages are closed after each test.
 */
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";
import { setUp } from "../support/setUp.ts";
import { openYard } from "../support/yard.ts";

const PATH = "/passage-system.html";
const CARD = "C2448A";

let pages: Pages;

setUp(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

const zones = [
  { id: 1, name: "Plant", parentId: 0, color: "rgb(220, 223, 226)" },
  { id: 2, name: "Office building of the administration", parentId: 1, color: "rgb(241, 196, 15)" },
];
/**
 * Without arguments beyond the zone a side has no title. A zone of null stands for a side that
 * leads out of the zones, which the table shows as "Exit from the zone".
 */
const side = (entityId: number | null, title = "", isActiveTitle = false) => ({
  entityId,
  title,
  isActiveTitle,
});
/**
 * One with both sides set, one that is off and leads nowhere, and none at all. Their order is that
 * of the rows, which the tests address by place.
 */
const passPoints = [
  { name: "Main gate", state: true, inside: side(1), outside: side(2, "Street", true) },
  {
    name: "A name that is longer than what fits into a cell",
    state: false,
    inside: side(null),
    outside: side(null),
  },
  undefined,
];
/**
 * The place in the list serves as the id. So the third controller has no state, since the array of
 * states ends at 1, and gets the first colour again, as 2 % 2 is 0.
 */
const listed = passPoints.map((passPoint, id) => ({
  controller: {
    id,
    type: "W-2T Net",
    name: "Gate",
    desc: "Left",
    state: ["ACTIVE", "DISACTIVE"][id],
    serial: `46${id}`,
  },
  entity: { name: "Plant", comment: id ? null : "All halls", color: zones[id % 2]?.color },
  passPoint,
}));
/**
 * Both are GET requests. There is no prepared answer to a change, and the test of what can't be
 * saved counts on its being refused.
 */
const replies = {
  "GET /objectList": { code: 200, data: zones },
  "GET /passagePoints": { recordsTotal: 5, recordsFiltered: 3, data: listed },
};

const row = (page: Page, place: number) => page.locator("tbody tr").nth(place);
const edit = (page: Page, editor: string) => row(page, 0).locator(`.j-edit-${editor}`).click();
const save = (page: Page) => page.getByRole("button", { name: "Save" }).click();

test("the pass points look right", async () => {
  const isDrawn = (page: Page) => page.getByText("Main gate").waitFor();
  await pages.shoot("pass-points", PATH, { login: root, replies }, isDrawn);
  await pages.shoot("pass-points-edited", PATH, { login: root, replies }, async (page) => {
    await edit(page, "name");
    // Two editors of one row are open at the same time in this picture.
    await edit(page, "outside");
    await page.getByLabel("Show the title").waitFor();
  });
  const isEmpty = (page: Page) => page.getByText("There is no data").waitFor();
  await pages.shoot("pass-points-empty", PATH, { login: root }, isEmpty);
}, 240_000);

test("what can't be saved stays in its editor, and a reload closes that", async () => {
  const page = await pages.open(PATH, { login: root, replies });
  await page.getByText("Main gate").waitFor();
  // The last two cells are the inner and the outer side. An active title comes first, with the
  // zone in brackets after it.
  const texts = await row(page, 0).locator("td").allInnerTexts();
  expect(texts.slice(-2).map((text) => text.trim())).toEqual([
    "Plant",
    "Street(-Office building of the administration)",
  ]);
  expect((await row(page, 1).locator("td").last().innerText()).trim()).toBe("Exit from the zone");
  expect((await row(page, 2).locator("td").last().innerText()).trim()).toBe("-");
  const toggles = page.getByRole("switch");
  expect(await Promise.all([0, 1, 2].map((place) => toggles.nth(place).isEnabled()))).toEqual([
    true,
    false,
    false,
  ]);

  await toggles.first().click();
  await page.locator(".toast-message.is-error").waitFor();
  // The switch goes back to what it was before the refused click. It is polled because that may
  // come later than the message.
  await expect.poll(() => toggles.first().isChecked()).toBe(true);
  await edit(page, "inside");
  await page.getByLabel("Inner zone").selectOption("0");
  await save(page);
  // The second message tells that this attempt was refused too. The editor is still open then and
  // holds the choice that wasn't saved.
  await page.locator(".toast-message.is-error").nth(1).waitFor();
  expect(await page.getByLabel("Inner zone").inputValue()).toBe("0");
  await page.getByRole("button", { name: "Refresh" }).click();
  await page.getByLabel("Inner zone").waitFor({ state: "detached" });
});

test("a pass point between two zones is set up, and the journal tells both", async () => {
  const browser = await openYard(pages, CARD);
  const info = { name: "Office", rate: "", parentId: "0", isPeriodInheritance: false };
  await browser.send("POST", "/object", { info, controllers: [], timeZones: [] });
  const page = await pages.open(PATH, { login: root });
  const gate = page.locator("tbody tr").filter({ hasText: "4682" });
  // "Save" appears under the pointer, and isn't pressed by a double click.
  await gate.locator(".j-edit-name").dblclick();
  await page.keyboard.type("Gate");
  await page.keyboard.press("Enter");
  await gate.getByText("Gate").waitFor();
  for (const [editor, zone] of [
    ["inside", "Office"],
    ["outside", "Yard"],
  ] as const) {
    await gate.locator(`.j-edit-${editor}`).click();
    await gate.locator("select").selectOption({ label: zone });
    await save(page);
    // The button for editing is back when the editor has closed, and the next side is begun only
    // then.
    await gate.locator(`.j-edit-${editor}`).waitFor();
  }
  const state = gate.getByRole("switch");
  await state.check();
  // Waits until the switch can be used again, so that the reload doesn't cut the change short.
  await expect.poll(() => state.getAttribute("aria-disabled")).toBe(null);
  await page.reload();
  await gate.getByText("Office").waitFor();
  expect(await state.isChecked()).toBe(true);
  // Cells without text are dropped, so the list holds just what a reader of the row would see.
  expect((await gate.locator("td").allInnerTexts()).map((text) => text.trim()).filter(Boolean)).toEqual([
    "Yard",
    "Gate",
    expect.stringContaining("Door 4682"),
    "s/n: 4682",
    "Office",
    "Yard",
  ]);

  // Going in leads from the outer side to the inner one, so the journal has to name the gate, then
  // Yard, then Office.
  expect(pages.site.controller(2).badge(CARD, "in")).toBe("admitted");
  const journal = await pages.open("/controller-events.html", { login: root });
  const passage = journal.locator(".event-row").filter({ hasText: "Anna Berg" }).first();
  await passage.waitFor();
  expect(await passage.innerText()).toMatch(/Gate\s+Yard\s+Office/);

  // The page hasn't heard yet of what a colleague has changed, and undoes none of it.
  const controllerId = Number(await gate.getAttribute("data-id"));
  // The outer side is changed to 0 from another page while this one still shows Yard. Saving a
  // title here must leave the zone at 0, which gives "Road(Exit from the zone)" and not
  // "Road(Yard)".
  await browser.send("PUT", "/passagePoints/point/outside", { controllerId, entityId: 0 });
  await gate.locator(".j-edit-outside").click();
  await gate.getByLabel("Show the title").check();
  await gate.getByLabel("Title instead of the zone").fill("Road");
  await save(page);
  await gate.getByText("Road(Exit from the zone)").waitFor();
}, 120_000);
