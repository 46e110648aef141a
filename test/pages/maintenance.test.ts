/*
 * Tests the pages for copies and maintenance against a running server: what they store, what they
 * start, and what they show of replies that are hard to bring about. `open` puts a page into the
 * shared `page` and waits until its schedule can be used; the small helpers work on that page.
 * What was stored is read back from the server with `stored`, while `watchChanges` records what
 * the page sends, from the moment it's called. Where a reply is replaced, the tests call
 * `pages.open` or `pages.shoot` themselves.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import { holdBack, Pages, root } from "../support/pages.ts";
import { send } from "../support/places.ts";

/* What keeps the database safe and small: copies, clean-ups, and the log of what the devices say. */

const BACKUP = "/settings-backup.html";
const MAINTENANCE = "/settings-dbmaint.html";

type Settings = Record<string, { value: unknown }>;

let pages: Pages;
let page: Page;

// Vitest runs the returned function after the last test. Starting may take up to two minutes,
// given in milliseconds.
beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

const open = async (path: string) => {
  page = await pages.open(path, { login: root });
  // Both pages have such a schedule. A test that acted while it's still disabled would be ahead of
  // the page.
  await page.locator(".schedule:enabled").waitFor();
};
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Finds any part of a name, so "Day" alone would also match "Day of the week".
 */
const part = (name: string) => page.getByRole("textbox", { name });
/**
 * Several toasts can be there at once. `last` picks one of them, as Playwright refuses to wait for
 * a locator that matches more than one.
 */
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).last().waitFor();
/**
 * Asks the server and not the page. The values come in the order of the names, with undefined for
 * a setting that isn't there.
 */
const stored = async (...names: string[]) => {
  const settings = await send<Settings>(page, "GET", "/system-settings");
  return names.map((name) => settings[name]?.value);
};
/** What the page has stored from now on. */
const watchChanges = () => {
  // The caller gets this same array, and it goes on filling. Comparing it later therefore covers
  // requests made in the meantime.
  const changes: object[] = [];
  page.on("request", (request) => {
    if (request.method() === "PUT" && request.url().endsWith("/system-settings"))
      changes.push(request.postDataJSON());
  });
  return changes;
};
const schedule = () => stored("backup_system_schedule", "backup_system_state");

describe("a schedule", () => {
  test("of the user's own begins as the one in force, and a look at it stores nothing", async () => {
    await open(BACKUP);
    const changes = watchChanges();
    // "Off" is short enough to be part of another label, so it alone is compared exactly.
    const choose = (name: string) => page.getByLabel(name, { exact: name === "Off" }).check();
    const own = () =>
      Promise.all(["Minute", "Hour", "Day of the week"].map((name) => part(name).inputValue()));
    await choose("Once a month");
    // Minute, hour, day, month and day of the week: midnight on the first of each month.
    await expect.poll(schedule).toEqual(["0 0 1 * *", "ACTIVE"]);
    await page.reload();
    await page.locator(".schedule:enabled").waitFor();
    await choose("Own schedule");
    // The fields take over the monthly schedule that was in force: minute 0, hour 0, any day of
    // the week.
    expect(await own()).toEqual(["0", "0", "*"]);
    await choose("Every 12 hours");
    await choose("Own schedule");
    expect(await own()).toEqual(["0", "*/12", "*"]);
    await choose("Off");
    await choose("Own schedule");
    // After "Off" no schedule is in force to start from, so the fields are empty.
    expect(await own()).toEqual(["", "", ""]);
    await page.getByText("This is not a schedule").waitFor();
    // The last change sent is still that of "Off". Had opening the user's own schedule stored
    // anything, that would have come after it.
    await expect.poll(() => changes.at(-1)).toEqual({ backup_system_state: "DISACTIVE" });
  });

  test("of the user's own is stored once it is one, and stays when its choice is clicked again", async () => {
    await open(BACKUP);
    const own = page.getByLabel("Own schedule");
    await own.check();
    // The fields are filled one by one, so the schedule is incomplete until the last of them. Only
    // "Day" needs the exact name here.
    for (const [name, text] of [
      ["Minute", "30"],
      ["Hour", "2"],
      ["Day", "*"],
      ["Month", "*"],
      ["Day of the week", "1"],
    ] as const)
      await page.getByRole("textbox", { name, exact: name === "Day" }).fill(text);
    // Half past two on Mondays.
    await expect.poll(schedule).toEqual(["30 2 * * 1", "ACTIVE"]);
    // An "x" is no month. The reload then has to bring back the schedule stored before, with its
    // hour 2.
    await part("Month").fill("x");
    await page.getByText("This is not a schedule").waitFor();
    await page.reload();
    await page.locator(".schedule:enabled").waitFor();
    expect(await own.isChecked()).toBe(true);
    expect(await part("Hour").inputValue()).toBe("2");
    const changes = watchChanges();
    // The choice is already made, so this click must send nothing. The list below may hold the
    // change by "Off" and no other.
    await own.click();
    await page.getByLabel("Off", { exact: true }).check();
    await expect.poll(() => changes).toEqual([{ backup_system_state: "DISACTIVE" }]);
  });

  test("whose check comes too late is dropped", async () => {
    await open(BACKUP);
    await page.getByLabel("Once a day").check();
    await expect.poll(schedule).toEqual(["0 0 * * *", "ACTIVE"]);
    await page.getByLabel("Own schedule").check();
    // Holds the check of the schedule, which the new hour sets off, until "Off" has been chosen.
    const answerFirst = await holdBack(page, /\/backup\/validate$/);
    const changes = watchChanges();
    await part("Hour").fill("5");
    await page.getByLabel("Off", { exact: true }).check();
    // The check now comes back for a schedule that nobody wants any more.
    await answerFirst();
    await page.getByLabel("Once a week").check();
    await expect.poll(schedule).toEqual(["0 0 * * 0", "ACTIVE"]);
    // One change for "Off" and one for "Once a week". A third would be the dropped schedule with
    // the hour 5.
    expect(changes).toHaveLength(2);
  });
});

test("a copy is made at once, and can be downloaded", async () => {
  await open(BACKUP);
  const rows = page.locator("tbody tr[data-num]");
  await page.getByText("There are no backups yet").waitFor();
  await button("Back up now").click();
  await toast("Backup started");
  await expect
    .poll(
      async () => {
        // The copy takes a while, so the list is fetched anew every half second, for at most 20
        // seconds.
        await button("Refresh").click();
        return rows.count();
      },
      { timeout: 20_000, interval: 500 },
    )
    .toBe(1);
  // The wait and the click start together, as the download could begin before a wait that came
  // later.
  const [download] = await Promise.all([page.waitForEvent("download"), page.getByLabel("Download").click()]);
  expect(await download.failure()).toBeNull();
});

test("no copies are offered of a database that isn't copied here", async () => {
  const progress = { status: "IDLE", isSupported: false };
  // Not through `open`, which would wait for a schedule that can be used.
  page = await pages.open(BACKUP, {
    login: root,
    replies: { "GET /backup/progress": { code: 200, data: progress } },
  });
  await page.getByText("PostgreSQL, which isn't copied here").waitFor();
  expect([await page.getByRole("radio").count(), await button("Back up now").count()]).toEqual([0, 0]);
});

test("a copy that has failed says why", async () => {
  const failed = {
    isSupported: true,
    status: "ERROR",
    endTime: 1767083696123,
    error: { message: "The disk is full" },
  };
  const replies = { "GET /backup/progress": { code: 200, data: failed } };
  page = await pages.open(BACKUP, { login: root, replies });
  await page.getByRole("alert").filter({ hasText: "The disk is full" }).waitFor();
});

test("all clean-ups run with the limits that the fields show", async () => {
  await open(MAINTENANCE);
  await page.getByText("The cleanup has never run").waitFor();
  const limit = page.getByLabel("Most records in the passage log");
  // Only whole numbers are taken. The run must be refused, and the focus must go to the field at
  // fault.
  await limit.fill("2.5");
  await button("Run all tasks").click();
  await toast("Some fields are not filled in correctly");
  expect(await page.locator(":focus").getAttribute("name")).toBe("rotation-pass-size");
  await limit.fill("2000");
  // Read before the stored limit is changed to 10 behind the page's back. The run has to store
  // this number again, because it's the one the user sees.
  const shown = Number(await page.getByLabel("Most records in the system log").inputValue());
  // A colleague has other plans.
  await send(page, "PUT", "/system-settings", { rotation_log_size: 10 });
  await button("Run all tasks").click();
  await toast("The cleanup has started");
  expect(await stored("rotation_pass_size", "rotation_log_size")).toEqual([2000, shown]);
  // The results are counted only after this mark has appeared, since `count` doesn't wait.
  await page.locator(".dot.is-good").waitFor();
  expect(await page.locator(".task-results li").count()).toBe(4);
});

test("the exchange with the devices is recorded until it's switched off, and can be downloaded", async () => {
  await open(MAINTENANCE);
  // One more than the highest number allowed.
  await page.getByLabel("Switch on for").fill("1441");
  await button("Switch on").click();
  await page.getByText("A whole number from 1 to 1440").waitFor();
  await page.getByLabel("Switch on for").fill("5");
  await button("Switch on").click();
  await page.getByText("Recording until").waitFor();
  // Exact, because "Recording until" also contains these three letters when case is ignored.
  await page.getByText("REC", { exact: true }).waitFor();
  await button("Switch off").click();
  await page.getByText("Recording is off").waitFor();
  const [download] = await Promise.all([page.waitForEvent("download"), page.getByLabel("Download").click()]);
  expect(await download.failure()).toBeNull();
});

describe("looks right:", () => {
  test("the copies", async () => {
    // Gives 2.sqlite with id 1 and 1.sqlite with id 0. The size is 46 times 1024 times 1024 bytes,
    // shown as 46.00 MB.
    const files = [2, 1].map((id) => ({
      id: id - 1,
      file: `${id}.sqlite`,
      stats: { birthtimeMs: 1767083696123, size: 48_234_496 },
    }));
    const data = { recordsTotal: 2, recordsFiltered: 2, data: files };
    const replies = { "GET /backup/fileList": { code: 200, data } };
    // The function gets the page to be pictured as its argument, which hides the shared `page`.
    await pages.shoot("backup", BACKUP, { login: root, replies }, async (page) => {
      await page.locator(".schedule:enabled").waitFor();
      await page.getByLabel("Own schedule").check();
      await page.getByText("46.00 MB").first().waitFor();
    });
  });

  test("the maintenance", async () => {
    const startTime = 1767083696123;
    const result = { task: "ROTATION_PASSES", ok: true, status: "OK", message: "" };
    // Three outcomes beside one another: a task that went well, one that failed with a message,
    // and one with `ok` set but another status.
    const results = [
      { ...result, task: "ROTATION_SYSTEM_LOG" },
      { ...result, ok: false, message: "The database is locked" },
      { ...result, task: "ROTATION_SYNC_LOG", status: "ERROR_NOT_FOUND" },
    ];
    // The last run took 65 seconds, so its length has both minutes and seconds.
    const lastRun = { startTime, endTime: startTime + 65_000, user: "core", results };
    const current = { startTime, user: "root", stage: "WAIT_BACKUP" };
    const file = { name: "trace_2026-01-02.log", size: 3_145_728, mtime: startTime, active: true };
    // Name and size are taken from the one file, so the totals agree with the list.
    const trace = { enabled: true, until: startTime, fileName: file.name, bytes: file.size, files: [file] };
    // One adapter has a port and a converter, the other has neither, so both kinds of entry are in
    // the picture.
    const adapters = [
      {
        serial: "A50285BI",
        ports: [{ path: "/dev/ttyUSB0" }],
        converter: { id: 4, serial: "12", inList: false },
      },
      { serial: "A50285BJ", ports: [], converter: null },
    ];
    const replies = {
      "GET /dbmaint/status": { code: 200, data: { inProgress: true, current, lastRun } },
      "GET /protocol-trace": { code: 200, data: trace },
      "GET /excluded-adapters": { code: 200, data: adapters },
    };
    await pages.shoot("maintenance", MAINTENANCE, { login: root, replies }, (page) =>
      page.getByText("A50285BJ").waitFor(),
    );
  });
});
