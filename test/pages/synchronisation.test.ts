/*
 * Tests the page that writes cards into controllers and shows how far that has come. Two tests
 * feed it invented replies, put together by the small factories below, so that runs, failures and
 * histories can be set at will. Another goes the whole way with a real run, from the start button
 * to the exported workbook, and the last one breaks the download halfway. The pages share one
 * Pages instance and are closed after each test.
 */
import ExcelJS from "exceljs";
import type { Page } from "playwright-core";
import { afterEach, expect, test, vi } from "vitest";
import { Pages, root } from "../support/pages.ts";
import { setUp } from "../support/setUp.ts";
import { openYard } from "../support/yard.ts";

const PATH = "/sync-indentifiers.html";
const STATUS = "GET /controller/all/sync/status";

let pages: Pages;

setUp(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/**
 * A new state shows only after the page has asked for the status again, hence the long limit.
 */
const soon = <T>(value: () => T) => expect.poll(value, { timeout: 30_000 });

/**
 * Knows the ids 1 to 4 only, since the name is looked up by id - 1. Number 4 is the one that isn't
 * active.
 */
const controller = (id: number) => ({
  id,
  type: "W-2T Net",
  serial: String(4680 + id),
  state: id === 4 ? "DISACTIVE" : "ACTIVE",
  name: ["Main gate", "Gate of the car park behind the assembly hall", "Office", "Store"][id - 1],
});
/**
 * The id also picks the colour, and the empty text merely fills place 0. Zone 3 finds no colour
 * there and so comes without one.
 */
const zone = (id: number, name: string, ...ids: number[]) => ({
  id,
  name,
  color: ["", "rgb(94, 186, 0)", "rgb(69, 170, 242)"][id],
  controllers: ids.map(controller),
});
const zones = {
  code: 200,
  data: { 0: { 0: zone(1, "Plant", 1, 2, 3), 1: zone(3, "Empty") }, 1: { 0: zone(2, "Office building", 4) } },
};

type Run = "IDLE" | "IN_PROGRESS" | "DONE" | "ERROR";

/**
 * Only a stage that has failed carries an error; the others say null.
 */
const stage = (name: string, status: Run, progress: number, total: number) => ({
  name,
  status,
  progress,
  total,
  error: status === "ERROR" ? { message: "CLEAR_CONTROLLER_IDS_PROC_DONE_ERROR" } : null,
});

/** A controller whose cards are being written, or were, or which waits for that. */
const status = (id: number, run?: Run, connection = "ONLINE") => ({
  id,
  status: connection,
  lastSync: id % 2 ? { time: Date.UTC(2025, 2, 12, 10, 30), mode: "MANUAL", user: "root" } : null,
  process: {
    syncIdentifiers: {
      status: run ?? "IDLE",
      map: run
        ? [
            stage("schedule", "DONE", 7, 7),
            stage("preparation", "DONE", 1, 1),
            stage("clear", "DONE", 0, 0),
            stage("write", run, run === "DONE" ? 7 : 3, 7),
          ]
        : [],
    },
  },
});

const start = (page: Page) => page.getByRole("button", { name: "Start synchronization" });
const progress = (page: Page) => page.getByRole("progressbar").innerText();

test("the synchronisation looks right", async () => {
  // One controller for each state worth a picture: done, running, failed, and offline without a
  // run.
  const data = [
    status(1, "DONE"),
    status(2, "IN_PROGRESS", "SYNCING"),
    status(3, "ERROR"),
    status(4, undefined, "OFFLINE"),
  ];
  const stages = {
    schedule: { progress: 7, total: 7 },
    write: { progress: 3, total: 7, error: "The line is lost" },
  };
  // The place in the list gives the id and a time one second earlier per row, from 10:30:59 down
  // to 10:30:56. The row is spread last, so the AUTO of the fourth one wins over the common
  // MANUAL.
  const rows = [
    { action: "SUCCESS", details: stages },
    { action: "START", details: { identifiers: 7 } },
    { action: "DEFERRED", details: { status: "OFFLINE" } },
    {
      action: "SMART_ERROR",
      mode: "AUTO",
      details: { written: 2, deleted: 1, failed: 1, error: "No answer" },
    },
  ].map((row, id) => ({
    id,
    time: Date.UTC(2025, 2, 12, 10, 30, 59 - id),
    controllerName: "Main gate",
    controllerSerial: "4681",
    mode: "MANUAL",
    user: "root",
    ...row,
  }));
  // The first action grants a card access on schedule, the second takes one away and has no card
  // number left. Access and flags are JSON texts inside the JSON reply. The escape in the flag's
  // name is a Cyrillic letter that looks like a Latin c, so a search for the plain word won't find
  // it.
  const actions = ["schedule", "never"].map((accessTypeSource, id) => ({
    id,
    createdAt: "2025-03-12T10:30:59.000Z",
    identifier: id ? {} : { id: 5, number: "000000C2448A" },
    accessType: JSON.stringify({ accessTypeSource, activePeriodMask: id ? null : 5 }),
    statusFlags: JSON.stringify({ delete: Boolean(id), ...(!id && { "blo\u0441ked": false }) }),
    isRevocation: Boolean(id),
  }));
  const table = (data: object[]) => ({ code: 200, data: { recordsTotal: 4, recordsFiltered: 4, data } });
  const replies = {
    "GET /objects": zones,
    [STATUS]: { code: 200, data },
    "GET /controller/all/sync/history": table(rows),
    "GET /controller/1/actions": table(actions),
  };
  const visit = { login: root, replies };
  // The word comes from the connection of controller 2, and so appears only once the statuses are
  // drawn.
  const isDrawn = (page: Page) => page.getByText("SYNCING").waitFor();
  await pages.shoot("synchronisation", PATH, visit, isDrawn);
  await pages.shoot("synchronisation-empty", PATH, { login: root });
  await pages.shoot("synchronisation-history", PATH, visit, async (page) => {
    await page.getByRole("button", { name: "Synchronization history of all controllers" }).click();
    await page.getByText("No answer").waitFor();
  });
  await pages.shoot("synchronisation-actions", PATH, visit, async (page) => {
    await page.getByRole("button", { name: "Cards waiting" }).first().click();
    await page.getByText("Hours: 5").waitFor();
    const lost = page.getByRole("row", { name: "The card is taken away" });
    // What takes a card away can't be dropped from the queue, so its row offers no button.
    expect(await lost.getByRole("button").count()).toBe(0);
  });
}, 240_000);

test("the progress and the start button follow the runs, through failures too", async () => {
  // The stub reads this variable at each request. A new value is what the page gets the next time
  // it asks.
  let reply: object = { code: 200, data: [status(1), status(4, "IN_PROGRESS", "OFFLINE")] };
  const replies = { "GET /objects": zones, [STATUS]: () => reply };
  const page = await pages.open(PATH, { login: root, replies });
  const state = async () => [
    await progress(page),
    (await start(page).getAttribute("aria-disabled")) !== "true",
  ];
  // Controller 4 is offline and not active, so its run neither moves the bar nor holds the button.
  await soon(state).toEqual(["0%", true]);
  await soon(() => start(page).isEnabled()).toBe(true);
  // The runs of controllers 1 and 2, then the bar, then whether a start is possible. The bar is
  // the share of controllers that are done: one of two gives 50%. An idle one beside a finished
  // one is still waiting for its turn and holds the button, while a failed one doesn't.
  const runs: [Run[], string, boolean][] = [
    [["DONE", "IN_PROGRESS"], "50%", false],
    [["IDLE", "DONE"], "50%", false],
    [["DONE", "DONE"], "100%", true],
    [["DONE", "ERROR"], "50%", true],
    [["IDLE", "IDLE"], "0%", true],
  ];
  for (const [now, percent, isFree] of runs) {
    reply = { code: 200, data: now.map((run, place) => status(place + 1, run)) };
    await soon(state).toEqual([percent, isFree]);
  }
  expect(await page.locator(".sync-stage").nth(3).innerText()).toMatch(/Writing\s+7\/3\s+0%/);
  const errors = page.locator(".sync-errors");
  reply = { code: 200, data: [status(1, "ERROR")] };
  await errors.getByText("The controller could not be cleared").waitFor();
  reply = { code: 500, messageCode: "DEFAULT_MESSAGE" };
  // Without this wait the next reply could take the place of the failure before the page has met
  // it.
  await page.waitForResponse((response) => response.status() === 500);
  reply = { code: 200, data: [status(1, "IN_PROGRESS")] };
  // A new run clears the errors of the one before. It also proves that the page went on asking
  // after the failure.
  await soon(() => errors.count()).toBe(0);
  expect(await page.locator(".toast-message").count()).toBe(0);
  // The fourth stage, counted from 0, is the writing one: 3 of 7 cards are 42.9%, shown as 43%.
  expect(await page.locator(".sync-stage").nth(3).innerText()).toMatch(/Writing\s+7\/3\s+43%/);
});

test("cards are written into the chosen controllers, and the history opens as a workbook", async () => {
  const browser = await openYard(pages, "C2448A");
  const page = await pages.open(PATH, { login: root });
  // Starts from an empty choice, so that only the first card's controller is written to.
  await page.getByRole("button", { name: "Choose no controllers" }).click();
  const door = page.locator(".sync-card").first();
  await door.getByRole("switch").check();
  await start(page).click();
  await soon(() => progress(page)).toBe("100%");
  await soon(() => start(page).getAttribute("aria-disabled")).toBe(null);

  // An earlier run of the new door may have ended just now, and the list doesn't reload itself.
  await vi.waitFor(
    async () => {
      await door.getByRole("button", { name: "Synchronization history" }).click();
      const written = page.getByRole("dialog").getByText("Cards to write: 1").first();
      // Each attempt opens the history anew. When the entry is missing, Escape closes the dialog,
      // which would otherwise cover the button, and the rethrown error makes waitFor try again.
      await written.waitFor({ timeout: 3000 }).catch(async (missing) => {
        await page.keyboard.press("Escape");
        throw missing;
      });
    },
    { timeout: 40_000 },
  );
  // Waiting begins before the click, or a quick download could be missed.
  const saving = page.waitForEvent("download");
  await page.getByRole("button", { name: "Export" }).click();
  const saved = await saving;
  expect(saved.suggestedFilename()).toMatch(/^sync-history-.+\.xlsx$/);
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.readFile(await saved.path());
  expect(workbook.worksheets[0]?.rowCount).toBeGreaterThan(2);
  await page.keyboard.press("Escape");

  // Only administrators see what waits, and may drop it.
  await browser.send("POST", "/user", { login: "clerk", password: "secret", role: "hrManager" });
  const clerk = await pages.open(PATH, { login: { login: "clerk", password: "secret" } });
  // Proves that the cards are drawn. On a page still empty, the count of 0 below would mean
  // nothing.
  await clerk.getByRole("button", { name: "Synchronization history" }).nth(1).waitFor();
  expect(await clerk.getByRole("button", { name: "Cards waiting" }).count()).toBe(0);
  // Nor may a clerk raise the alarm.
  await expect.poll(() => clerk.locator("#j-btn-fire").count()).toBe(0);
}, 120_000);

test("a workbook whose second half is lost is told as a failure", async () => {
  const page = await pages.open(PATH, { login: root });
  await page.getByRole("button", { name: "Synchronization history of all controllers" }).click();
  // Headers and file name arrive in order, but reading the body fails. The replacement comes after
  // the history was asked for, because from here on all that the page fetches ends like this.
  await page.evaluate(`globalThis.fetch = async () => new Response(
    new ReadableStream({ pull: (file) => file.error(new TypeError("network error")) }),
    { headers: { "content-disposition": 'attachment; filename="history.xlsx"' } },
  )`);
  await page.getByRole("button", { name: "Export" }).click();
  await page.locator(".toast-message", { hasText: "The server can't be reached" }).waitFor();
});
