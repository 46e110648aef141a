/*
 * Drives the backup routes against a real SQLite file and a real folder of copies, then checks
 * copying, listing, downloading, the schedule and its validation. The tests build on each other:
 * the first leaves a finished copy, the second damages the contents of that copy to have something
 * broken to back up, and the third finds it in the list. Settings and the backup system are made
 * once and shared, so the changes of one test are still there in the next.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { dataDirectory } from "../../test/support/dataDirectory.ts";
import { sqlite3 } from "../utils/sqlite3.ts";
import type { BackupFile } from "./backupSystemController.ts";

/**
 * Static imports run before any other line of a module, so dataDirectory.ts has been run when
 * these are loaded. Turning them into static imports would lose that certainty.
 */
const { serveApi } = await import("../../test/support/api.ts");
const { BackupSystemClass } = await import("../core/backupSytemClass.ts");
const { SytemSettingsClass } = await import("../core/systemSettingsClass.ts");
const { models } = await import("../models/index.ts");

const folder = join(dataDirectory, "backups");
const core: import("../core/registry.ts").Core = {};
let api: Awaited<ReturnType<typeof serveApi>>;
let settings: InstanceType<typeof SytemSettingsClass>;

beforeAll(async () => {
  api = await serveApi(core);
  settings = await SytemSettingsClass.build(models);
  core.backupSystem = new BackupSystemClass(settings);
  await core.backupSystem.init();
  return () => api.close();
});
// Runs after a failed test too, so faked timers can't leak into the next one.
afterEach(() => {
  vi.useRealTimers();
});

const progress = async () =>
  (await api.send<{ status: string; name: string }>("GET", "/backup/progress")).data;
const list = async (query = "") =>
  (await api.send<{ recordsTotal: number; data: BackupFile[] }>("GET", `/backup/fileList?draw=1${query}`))
    .data;

/** All rows of one table, out of a database file. */
function rowsOf(path: string, table: string): Promise<{ message: string }[]> {
  return new Promise((resolve, reject) => {
    const copy = new sqlite3.Database(path);
    copy.all("PRAGMA integrity_check", (_, found) => expect(found).toEqual([{ integrity_check: "ok" }]));
    // The promise settles only after the file is closed, so the test doesn't go on while the copy
    // is still open.
    copy.all<{ message: string }>(`SELECT * FROM "${table}" ORDER BY id`, (error, rows) =>
      copy.close(() => (error ? reject(error) : resolve(rows))),
    );
  });
}

test("a copy that is made beside writes is a whole database, as it was at one moment", async () => {
  expect(await list()).toMatchObject({ recordsTotal: 0, data: [] });
  // A message starts with its number and is about 2000 characters long. Ten thousand of them make
  // some 20 MB, which keeps the copying busy while the loop below writes.
  const row = (index: number) => ({ message: `${index} ${"x".repeat(2000)}` });
  await models.SysLogEvent.pushBulk(Array.from({ length: 10_000 }, (_, index) => row(index)));

  expect(await api.send("POST", "/backup/forceStart")).toMatchObject({ status: 200 });
  // The first request was answered while its copy was still being made, so the second one meets it
  // and is refused.
  expect(await api.send("POST", "/backup/forceStart")).toMatchObject({
    status: 500,
    messageCode: "BACKUP_FORCE_START_SYSTEM_ERROR",
    message: expect.stringContaining(" STATUS: [ERROR_INVALID_ACCESS]  MESSAGE: [backup in progress]"),
  });
  let written = 10_000;
  // The numbers go on from 10,000 without a gap, one row at a time, until the copy is done.
  while ((await progress()).status === "IN_PROGRESS") await models.SysLogEvent.pushBulk([row(written++)]);

  // The name differs from run to run, so it is taken out before the rest is compared.
  const { name, ...done } = await progress();
  expect(done).toMatchObject({ status: "DONE", error: null });
  // The finished copy is alone in the folder: nothing unfinished is left beside it.
  expect(readdirSync(folder)).toEqual([name]);
  const rows = await rowsOf(join(folder, name), "SysLogEvents");
  expect(rows.length).toBeGreaterThanOrEqual(10_000);
  // How many of the late rows got into the copy is open, but they must be an unbroken beginning.
  // If it has 10,003 rows, the last one must be number 10,002; a gap would shift the numbers
  // against their indexes.
  expect(rows.map(({ message }) => Number.parseInt(message, 10))).toEqual(rows.map((_, index) => index));
});

test("a copy of a damaged database has failed, and says why", async () => {
  const { engine } = models.connection;
  if (engine.dialect !== "sqlite") throw new Error("Only files can be copied.");
  const { storage } = engine;
  const before = readdirSync(folder);
  // The progress still tells of the copy that the first test has made.
  const { name } = await progress();
  const damaged = readFileSync(join(folder, name));
  // The damage starts in the middle, so the beginning of the file, with SQLite's header, stays as
  // it was.
  damaged.fill(7, damaged.length / 2, damaged.length / 2 + 20_000);
  // Copies are made from the file that the engine names, so this puts the damaged one in place of
  // the real one. The path must be put back, or later tests would work on the damaged file.
  engine.storage = join(dataDirectory, "damaged.sqlite");
  onTestFinished(() => {
    engine.storage = storage;
  });
  writeFileSync(engine.storage, damaged);

  await api.send("POST", "/backup/forceStart");
  // The request is answered before the copy has failed, so the status has to be polled.
  await expect.poll(progress).toMatchObject({
    status: "ERROR",
    error: { message: expect.stringContaining("The database is damaged: ") },
  });
  // What there is of the copy goes after that.
  await expect.poll(() => readdirSync(folder)).toEqual(before);
});

test("lists the copies, the newest first, and hands out nothing else", async () => {
  // The number in the name is smaller than that of a copy made now, which puts this one last.
  writeFileSync(join(folder, "backup-1000000000000.db"), "old");
  writeFileSync(join(folder, "unfinished-backup-2.db"), "half");
  mkdirSync(join(folder, "sub"));
  writeFileSync(join(dataDirectory, "config.json"), "secret");
  // Three entries count: the folder, the copy of the first test and the old one; the unfinished
  // copy is left out. The ids run down to 0, so a first page of two has 2 and 1, and start=2 gives
  // 0.
  const { data } = await list("&length=2");
  expect(data.map(({ id, file }) => [id, file])).toEqual([
    [2, "sub"],
    [1, expect.stringMatching(/^backup-\d{13}\.db$/)],
  ]);
  expect(await list("&start=2")).toMatchObject({
    recordsTotal: 3,
    data: [{ id: 0, file: "backup-1000000000000.db", stats: { size: 3 } }],
  });

  // Encoding keeps a name such as "../config.json" one piece of the path, so it reaches the route
  // as it is and isn't resolved on the way.
  const file = (name: string) => api.root.get(`/backup-file/${encodeURIComponent(name)}`);
  expect((await file("backup-1000000000000.db")).body).toEqual(Buffer.from("old"));
  // A path out of the folder, a folder, a name with a NUL character, an unfinished copy and a name
  // with a drive are all answered as not found.
  for (const name of ["../config.json", "sub", "a\0b", "unfinished-backup-2.db", "C:config.json"])
    expect(await file(name)).toMatchObject({
      status: 404,
      body: { messageCode: "BACKUP_DOWNLOAD_FILE_ERROR_NOT_FOUND" },
    });

  // The next start of the server finds what the last one has left.
  await core.backupSystem?.init();
  expect(existsSync(join(folder, "unfinished-backup-2.db"))).toBe(false);
});

test("runs on the schedule that is in force, unless it is switched off", async () => {
  const { BackupProccess } = core.backupSystem ?? {};
  // Calls are counted even though they throw, so the schedule can be checked without making
  // copies.
  const start = vi.spyOn(BackupProccess as object as { start(): void }, "start").mockImplementation(() => {
    throw new Error("No copy is needed here.");
  });
  // Tells how many copies were started within the given hours. The count is cleared first, and the
  // async advance lets promises go on between the timers.
  const runsIn = async (hours: number) => {
    start.mockClear();
    await vi.advanceTimersByTimeAsync(hours * 3_600_000);
    return start.mock.calls.length;
  };
  const set = (name: string, value: string) => settings.values.get(name)?.set(value);
  // The clock starts at 12:30 local time. Only these functions are faked, so requests can still be
  // sent meanwhile.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], now: new Date(2026, 0, 1, 12, 30) });
  // A task reckons from the time at which it was made.
  await set("backup_system_schedule", "0 0 * * *");
  // From 12:30 on, 24 hours pass midnight once.
  expect(await runsIn(24)).toBe(1);
  await set("backup_system_schedule", "0 * * * *");
  // It is 12:30 again, and 13:00, 14:00 and 15:00 come within three hours.
  expect(await runsIn(3)).toBe(3);
  await set("backup_system_state", "DISACTIVE");
  expect(await runsIn(3)).toBe(0);
  await set("backup_system_schedule", "30 * * * *");
  // A new schedule doesn't switch the backups on again.
  expect(await runsIn(3)).toBe(0);
  await set("backup_system_state", "ACTIVE");
  // By now it is 21:30. The schedule that was set while they were off holds: 22:30, 23:30 and
  // 00:30, the last one just as the three hours end.
  expect(await runsIn(3)).toBe(3);
  await api.send("POST", "/backup/stop");
  expect(await runsIn(3)).toBe(0);
  start.mockRestore();
});

test("only a schedule is answered with data", async () => {
  const validate = async (schedule: unknown) =>
    (await api.send("PUT", "/backup/validate", { schedule })).data;
  expect(await validate("0 */12 * * *")).toBe(true);
  // The key isn't looked at here: what tells a wrong schedule from a right one is that data is
  // missing.
  for (const wrong of ["often", "", 5, null]) expect(await validate(wrong)).toBeUndefined();
});
