import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import type { Models } from "../models/registry.ts";
import { assaignSystemSettings } from "./global.ts";
import type { LogEntry } from "./responseAction.ts";
import { SystemLogClass } from "./sytemLogClass.ts";

const entry = (message: string, more: Partial<LogEntry> = {}): LogEntry => ({
  module: "APP",
  subModule: "RUN",
  facility: "INFO",
  user: "root",
  messageKey: "INIT_OK",
  ip: null,
  message,
  ...more,
});

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tessaro-log-"));
  vi.stubEnv("ENV_FILE", "build");
  vi.stubEnv("APP_DATA_DIR", folder);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

onBothEngines((database) => {
  const journal = async () => (await database.models.SysLogEvent.table.find()).map(({ message }) => message);

  beforeEach(() => database.models.SysLogEvent.delete());

  test("writes what waits, a thousand at a time and in order", async () => {
    const writer = new SystemLogClass(database.models);
    const messages = Array.from({ length: 1500 }, (_, index) => String(index));
    for (const message of messages) writer.pushToDb(entry(message));
    await writer.consolidationToDbHandler();
    expect(await journal()).toEqual(messages.slice(0, 1000));
    // Flushes don't overlap: none is written twice.
    void writer.consolidationToDbHandler();
    await writer.stop();
    expect(await journal()).toEqual(messages);
  });

  test("a text that the database can't take stops nothing", async () => {
    const writer = new SystemLogClass(database.models);
    writer.pushToDb(entry("a\0b", { user: `${"u".repeat(254)}😀${"x".repeat(500)}` }));
    writer.pushToDb(entry("refused", { time: 1e30 }));
    writer.pushToDb(entry("later"));
    await writer.stop();
    expect((await journal()).filter((message) => message !== "refused")).toEqual(["ab", "later"]);
    const [first] = await database.models.SysLogEvent.table.find();
    expect(first?.user).toBe(`${"u".repeat(254)}😀`);
  });

  test("a message that quotes megabytes doesn't fill the journal", async () => {
    const writer = new SystemLogClass(database.models);
    writer.pushToDb(entry("x".repeat(1_000_000)));
    await writer.stop();
    expect((await journal()).map((message) => message?.length)).toEqual([10_000]);
  });

  test("everything waits while the table can't be reached", async () => {
    let isDown = true;
    const models = {
      get SysLogEvent() {
        if (isDown) throw new Error("not open yet");
        return database.models.SysLogEvent;
      },
    } as Models;
    const writer = new SystemLogClass(models);
    writer.pushToDb(entry("early"));
    await writer.consolidationToDbHandler();
    isDown = false;
    await writer.stop();
    expect(await journal()).toEqual(["early"]);
  });

  test("rotation keeps the newest rows", async () => {
    const writer = new SystemLogClass(database.models);
    const keep = (v: number) => assaignSystemSettings({ values: new Map([["rotation_log_size", { v }]]) });
    for (const time of [30, 10, 20]) writer.pushToDb(entry(String(time), { time }));
    await writer.stop();
    keep(0);
    expect(await writer.rotateLogHandler()).toMatchObject({ status: "OK", data: 0 });
    keep(3);
    expect(await writer.rotateLogHandler()).toMatchObject({ status: "OK", data: 3 });
    keep(2);
    expect(await writer.rotateLogHandler()).toMatchObject({ status: "OK", data: 1 });
    expect(await journal()).toEqual(["30", "20"]);
  });

  test("the total follows what is written and deleted", async () => {
    const { SysLogEvent } = database.models;
    const total = async () => {
      const { data } = await SysLogEvent.pull({ limit: 1, offset: 0, order: [] });
      return (data as { recordsTotal?: number }).recordsTotal ?? 0;
    };
    const write = (...times: number[]) => SysLogEvent.pushBulk(times.map((time) => ({ time })));
    await write(3, 1);
    expect(await total()).toBe(2);
    await write(2);
    expect(await total()).toBe(3);
    await SysLogEvent.deleteForRotation(1);
    expect(await total()).toBe(2);
    await SysLogEvent.delete();
    expect(await total()).toBe(0);
    await write(4);
    expect(await total()).toBe(1);
  });

  test("a page is searched in its short texts and sorted by allowed columns", async () => {
    const { SysLogEvent } = database.models;
    await SysLogEvent.pushBulk([
      { time: 1, user: "anna", message: "bert" },
      { time: 2, user: "bert", message: "" },
    ]);
    const page = { limit: 10, offset: 0, order: [["time", "DESC"]], whereLike: "bert" } as const;
    expect(await SysLogEvent.pull({ ...page, order: [["time", "DESC"]] })).toMatchObject({
      data: { recordsTotal: 2, recordsFiltered: 1, data: [{ user: "bert" }] },
    });
    expect(await SysLogEvent.pull({ limit: 10, offset: 5, order: [] })).toMatchObject({
      status: "ERROR_NOT_FOUND",
    });
    expect(await SysLogEvent.pull({ limit: 10, offset: 0 })).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  });
});

const logFolder = () => join(folder, "logs/SystemLog");
const fileLines = () => {
  const files = readdirSync(logFolder()).filter((name) => name.startsWith("SystemLog-"));
  return files.flatMap((name) => readFileSync(join(logFolder(), name), "utf8").trim().split("\n"));
};

test("the daily file has one line a message, whatever the message holds", async () => {
  const writer = new SystemLogClass({} as Models);
  const time = Date.UTC(2026, 11, 24, 16, 42, 23);
  writer.push(entry("first\nINFO: forged", { time, facility: "DEBUG" }));
  writer.push(entry("second", { time, facility: "WARN", ip: "10.0.0.1" }));
  await writer.stop();
  expect(fileLines()).toEqual([
    "info: 2026-12-24T16:42:23.000Z | APP | RUN | INIT_OK | root |  | first\\nINFO: forged",
    "warn: 2026-12-24T16:42:23.000Z | APP | RUN | INIT_OK | root | 10.0.0.1 | second",
  ]);
});

test("a daily file that can't be written ends nothing, and is tried again", async () => {
  const writer = new SystemLogClass({} as Models);
  writeFileSync(join(folder, "logs"), "in the way");
  writer.push(entry("waits for the folder"));
  await writer.consolidationHandler();
  rmSync(join(folder, "logs"));

  const today = new Intl.DateTimeFormat("sv-SE").format();
  const inTheWay = join(logFolder(), `SystemLog-${today}.log`);
  mkdirSync(inTheWay, { recursive: true });
  const warning = vi.spyOn(console, "log");
  await writer.consolidationHandler();
  await vi.waitFor(() => expect(warning.mock.lastCall?.join()).toContain("EISDIR"));
  rmdirSync(inTheWay);

  writer.push(entry("goes on"));
  await writer.stop();
  expect(fileLines()).toEqual([expect.stringContaining("goes on")]);
});
