import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { BackupSystemClass } from "../core/backupSytemClass.ts";
import { DbMaintenanceClass } from "../core/dbMaintenanceClass.ts";
import { assaignSystemSettings } from "../core/global.ts";
import type { Core } from "../core/registry.ts";
import { SytemSettingsClass } from "../core/systemSettingsClass.ts";
import { SystemLogClass } from "../core/sytemLogClass.ts";
import type { Columns } from "../models/database/columns.ts";
import type { Table } from "../models/database/table.ts";
import { models } from "../models/index.ts";
import type { MaintenanceStatus } from "./dbMaintenanceController.ts";

const core: Core = {};
let api: Awaited<ReturnType<typeof serveApi>>;
let settings: SytemSettingsClass;
let backup: BackupSystemClass;

const entries = Array.from({ length: 5 }, (_, time) => ({ time, message: `entry ${time}` }));

beforeAll(async () => {
  api = await serveApi(core);
  settings = await SytemSettingsClass.build(models);
  assaignSystemSettings(settings);
  const journal = new SystemLogClass(models);
  backup = new BackupSystemClass(settings);
  core.SystemLogHandler = journal;
  core.dbMaintenance = new DbMaintenanceClass(settings, journal, backup);
  await core.dbMaintenance.init();
  await models.SysLogEvent.pushBulk(entries);
  return async () => {
    await journal.stop();
    await api.close();
  };
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const set = (name: string, value: string | number) => settings.values.get(name)?.set(value);
const status = async () => (await api.send<MaintenanceStatus>("GET", "/dbmaint/status")).data;
const idle = () => vi.waitFor(async () => expect(await status()).toMatchObject({ inProgress: false }));

test("one journal is trimmed at once", async () => {
  const trim = (journal: string) => api.send("POST", `/dbmaint/${journal}/start`);
  await set("rotation_log_size", 3);
  expect(await trim("rotlog")).toMatchObject({ status: 200, messageCode: "DBMRLOG_START_SYSTEM_OK" });
  const left = await models.SysLogEvent.table.find();
  expect(left.map(({ message }) => message)).toEqual(["entry 2", "entry 3", "entry 4"]);
  for (const journal of ["rotevnt", "rotpass", "rotsync"])
    expect(await trim(journal)).toMatchObject({
      status: 200,
      messageCode: "DBMRLOG_START_SYSTEM_NOTFOUND",
      message: expect.stringContaining(" STATUS: [ERROR_NOT_FOUND]  MESSAGE: ["),
    });

  vi.spyOn(models.SysLogEvent.table, "count").mockRejectedValue(new Error("The disk is full"));
  expect(await trim("rotlog")).toMatchObject({ status: 500, messageCode: "UNEXPTED_ERROR", data: {} });
});

test("two clean-ups at a time leave as much as one", async () => {
  const numbers = Array.from({ length: 10 }, (_, number) => number);
  const passage = { number: 1, direction: 1, type: 8, displayFlag: true };
  await models.AccessGateWayEvent.table.insertAll(numbers.map((time) => ({ ...passage, time })));
  await models.SysLogEvent.pushBulk(numbers.map((time) => ({ time, message: "" })));
  await set("rotation_pass_size", 7);
  await set("rotation_log_size", 7);
  const trimTwice = async <C extends Columns>(journal: string, table: Table<C>) => {
    const deleteFirst = table.deleteFirst.bind(table);
    let last: Promise<unknown> = Promise.resolve();
    // On a large journal the one still deletes when the other begins to.
    vi.spyOn(table, "deleteFirst").mockImplementation((...first) => {
      const next = last.then(() => deleteFirst(...first));
      last = next;
      return next;
    });
    await Promise.all([1, 2].map(() => api.send("POST", `/dbmaint/${journal}/start`)));
    return table.count();
  };
  expect(await trimTwice("rotpass", models.AccessGateWayEvent.table)).toBe(7);
  expect(await trimTwice("rotlog", models.SysLogEvent.table)).toBe(7);
});

test("a run waits for a backup, does every task, and is remembered", async () => {
  expect(await status()).toMatchObject({ inProgress: false, current: null, lastRun: null });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  vi.spyOn(models.ControllerEvent, "deleteForRotation").mockRejectedValue(new Error("x".repeat(600)));
  backup.BackupProccess.start("backup-1.db");
  expect(await api.send("POST", "/dbmaint/forceStart")).toMatchObject({ status: 200 });
  expect(await api.send("POST", "/dbmaint/forceStart")).toMatchObject({
    status: 500,
    messageCode: "DBMAINT_FORCE_START_ERROR",
    message: expect.stringContaining("[ERROR_INVALID_ACCESS]  MESSAGE: [DB maintenance already in progress]"),
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await status()).toMatchObject({ current: { user: "root", stage: "WAIT_BACKUP" } });
  backup.BackupProccess.end(null);
  const maintenance = core.dbMaintenance as DbMaintenanceClass;
  const whileSaving: unknown[] = [];
  const setting = settings.values.get("dbmaint_last_run");
  const save = setting?.set.bind(setting);
  if (setting)
    vi.spyOn(setting, "set").mockImplementation((run) => {
      whileSaving.push(maintenance.getStatus());
      return save?.(run) as never;
    });
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await idle();
  expect(whileSaving).toMatchObject([{ inProgress: true, lastRun: null }]);

  const { lastRun } = await status();
  const nothing = { ok: true, status: "ERROR_NOT_FOUND" };
  expect(lastRun).toMatchObject({
    user: "root",
    results: [
      { task: "ROTATION_SYSTEM_LOG", ok: true, status: "OK" },
      {
        task: "ROTATION_CONTROLLER_EVENTS",
        ok: false,
        status: "UNEXPTED_ERROR",
        message: `${"x".repeat(500)}...`,
      },
      { task: "ROTATION_PASSES", ...nothing },
      { task: "ROTATION_SYNC_LOG", ...nothing },
    ],
  });
  const restarted = await SytemSettingsClass.build(models);
  const next = new DbMaintenanceClass(restarted, new SystemLogClass(models), backup);
  expect(next.getStatus().lastRun).toEqual(lastRun);
});

test("the schedule counts only while it is switched on", async () => {
  const run = vi.spyOn(core.dbMaintenance as DbMaintenanceClass, "runAll").mockResolvedValue({} as never);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], now: new Date(2026, 0, 1, 12, 30) });
  const runsIn = async (hours: number) => {
    run.mockClear();
    await vi.advanceTimersByTimeAsync(hours * 3_600_000);
    return run.mock.calls.length;
  };
  await set("dbmaint_schedule", "0 * * * *");
  expect(await runsIn(3)).toBe(0);
  await set("dbmaint_state", "ACTIVE");
  expect(await runsIn(3)).toBe(3);
  await set("dbmaint_schedule", "0 */3 * * *");
  expect(await runsIn(6)).toBe(2);
  await set("dbmaint_state", "active");
  expect(await runsIn(6)).toBe(0);
});
