/*
 * Checks the trace that records the exchanges of a line in a file, and the rules for starting,
 * stopping, keeping and handing out such files. The clock stands still at a known instant, so file
 * names, times and durations can be compared exactly, while the files themselves are real. The
 * trace belongs to its module and not to a test, so each test ends by stopping it and removing the
 * folder.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, test, vi } from "vitest";
import { dataDirectory } from "../../test/support/dataDirectory.ts";
import { type LineResult, VantelClient, type WriteResult } from "./line/vantelClient.ts";
import * as trace from "./protocolTrace.ts";

const folder = join(dataDirectory, "logs/ProtocolTrace");

beforeEach(() => {
  // Months count from 0, so 2 is March. The 7 ms show up as ".007" in the lines.
  vi.useFakeTimers({ now: new Date(2024, 2, 7, 9, 5, 0, 7) });
  vi.spyOn(console, "log").mockImplementation(() => {});
});

afterEach(() => {
  trace.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/** The lines of a trace, once all of them are on the disk. */
async function linesOf(name: string | null, last = /STOP/): Promise<string[]> {
  // The file is written in real time, so the wait needs the real clock. A test can't move the fake
  // one after this.
  vi.useRealTimers();
  const read = () => readFileSync(join(folder, String(name)), "utf8");
  await vi.waitUntil(() => last.test(read()));
  return read().trimEnd().split("\n");
}

/** A line whose answers are given. */
class AnsweringLine extends VantelClient {
  /**
   * One queue for all instances; each write that reaches `send` takes the first answer left in it.
   */
  static answers: WriteResult[] = [];
  protected readonly defaultTimeout = 1;
  connect = async (): Promise<LineResult> => ({ status: "OK", message: "" });
  /**
   * Fields are set in order, so `connect` has to stand above those that borrow it.
   */
  close = this.connect;
  protected greet = this.connect;
  protected firstReply = () => undefined;
  protected onTimeout = () => {};
  protected fail = () => {};
  protected send(_data: unknown, report: (refusal?: WriteResult) => void): void {
    // An answer ends the write on the spot. Without one the data only count as sent: a write that
    // wants no reply succeeds, but one that wants a reply would wait forever, as `onTimeout` does
    // nothing.
    const answer = AnsweringLine.answers.shift();
    if (answer) this.end(answer);
    else report();
  }
}

it("writes each exchange with its meaning, and no text", async () => {
  const line = new (trace.withTrace(AnsweringLine))({
    type: "SERIAL",
    address: "/dev/ttyUSB0",
    port: 230_400,
  });
  // Four answers for the four writes that want a reply. The two writes without one find the queue
  // empty.
  AnsweringLine.answers = [
    { status: "OK", message: "Get data from server", payload: Buffer.from("0248430d", "hex") },
    { status: "OK", message: "Get data from server", payload: null },
    {
      status: "ERROR",
      message: "Write data error",
      payload: Object.assign(new Error("gone"), { code: "EIO" }),
    },
    { status: "OK", message: "Get data from server", payload: Buffer.from("BUSY") },
  ];
  const request = Buffer.from([0xc8, 0x0d]);
  const { fileName } = trace.start("5", "root");
  for (let count = 0; count < 3; count++) await line.write(request);
  // The request holds a key, so the trace may say only that a text was sent. The answer to it is
  // shown in full.
  await line.write("CONN 1A2B secret-key");
  await line.write(request, false);
  trace.stop();
  // Comes after the stop and must leave no line in the file.
  await line.write(request, false);

  expect(fileName).toBe("trace_2024-03-07_09-05-00.log");
  const lines = await linesOf(fileName);
  const time = "2024-03-07 09:05:00.007";
  const label = "[SERIAL /dev/ttyUSB0:230400]";
  expect(lines.every((text) => text.startsWith(`${time} `))).toBe(true);
  // Leaves out the two lines at the head and the STOP line. Each duration is 0 because the clock
  // doesn't move.
  expect(lines.slice(2, -1).map((text) => text.slice(time.length + 1))).toEqual([
    `${label} -> C8 0D | GET_SMALL_INFO(0xC8)`,
    `${label} <- 02 48 43 0D | ERROR "HC" UNKNOWN_CONTROLLER: Unknown controller (+0 мс)`,
    `${label} -> C8 0D | GET_SMALL_INFO(0xC8)`,
    `${label} !! OK Get data from server (+0 мс)`,
    `${label} -> C8 0D | GET_SMALL_INFO(0xC8)`,
    `${label} !! ERROR Write data error EIO (+0 мс)`,
    `${label} ->  | TEXT`,
    `${label} <- 42 55 53 59 | TEXT "BUSY" (+0 мс)`,
    `${label} -> C8 0D | GET_SMALL_INFO(0xC8) (без ответа)`,
  ]);
  expect(lines[0]).toMatch(/# START user=\[root\] minutes=\[5\] app=\[\d+\.\d+\.\d+\]$/);
  expect(lines.at(-1)).toMatch(/# STOP reason=\[user\] bytes=\[\d+\]$/);
});

test.each([
  [undefined, 30],
  ["x", 30],
  [0, 30],
  [-5, 30],
  [5000, 1440],
  ["15", 15],
  [2.7, 2],
])("%j minutes last %i", (minutes, duration) => {
  const { startedAt, until } = trace.start(minutes);
  expect(Number(until) - Number(startedAt)).toBe(duration * 60_000);
  vi.advanceTimersByTime(duration * 60_000 - 1);
  expect(trace.isEnabled()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(trace.status()).toMatchObject({ enabled: false, stopReason: "timeout" });
  // Stopping a trace that has already ended keeps the first reason.
  expect(trace.stop()).toMatchObject({ stopReason: "timeout" });
});

it("begins a new file when it is started again, and keeps twenty", async () => {
  mkdirSync(folder, { recursive: true });
  for (let day = 1; day <= 25; day++) {
    const path = join(folder, `trace_${day}.log`);
    writeFileSync(path, "");
    // The times are seconds, so a higher number means a newer file. Beside the new trace 19 old
    // ones remain, 25 down to 7, which makes trace_7.log the last in the list.
    utimesSync(path, day, day);
  }
  writeFileSync(join(folder, "other.log"), "");
  const { fileName } = trace.start();
  expect(trace.status().files).toHaveLength(20);
  expect(trace.status().files.at(-1)).toMatchObject({ name: "trace_7.log", active: false });
  // Names go down to the second, so a second later the new file gets a name of its own.
  vi.advanceTimersByTime(1000);
  expect(trace.start().fileName).toBe("trace_2024-03-07_09-05-01.log");
  expect(readdirSync(folder)).toContain("other.log");
  expect((await linesOf(fileName)).at(-1)).toContain("# STOP reason=[restart]");
});

it("stops when its file is full", async () => {
  const { fileName } = trace.start();
  // Faked after the start, so that only the lines below seem huge. The first is still written; the
  // second finds the file full and is left out.
  const byteLength = vi.spyOn(Buffer, "byteLength").mockReturnValue(200 * 1024 * 1024);
  trace.writeLine("last");
  trace.writeLine("too much");
  byteLength.mockRestore();
  expect(trace.status()).toMatchObject({ enabled: false, stopReason: "size limit" });
  expect((await linesOf(fileName)).slice(2)).toEqual([
    expect.stringMatching(/ last$/),
    expect.stringMatching(/# STOP reason=\[size limit\]/),
  ]);
});

it("stops when the disk is full", async () => {
  mkdirSync(folder, { recursive: true });
  // On Linux each write to this device fails with ENOSPC. The link can be laid in advance because
  // the fixed clock makes the name of the trace known.
  symlinkSync("/dev/full", join(folder, "trace_2024-03-07_09-05-00.log"));
  trace.start();
  vi.useRealTimers();
  await expect.poll(trace.status).toMatchObject({ enabled: false, stopReason: "write error" });
  expect(console.log).toHaveBeenCalledWith("%s", expect.stringContaining("ENOSPC"));
});

it("gives out trace files and no others", () => {
  const { fileName } = trace.start();
  // Both files exist, so it is the wrong ending or the wrong folder that gets them refused, not
  // their absence.
  writeFileSync(join(folder, "trace_x.txt"), "");
  writeFileSync(join(folder, "../trace_x.log"), "");
  expect(trace.resolveFile(fileName)).toBe(join(folder, String(fileName)));
  for (const name of [undefined, "", "../trace_x.log", "trace_x.txt", "trace_y.log", `./${fileName}`])
    expect(trace.resolveFile(name)).toBeNull();
});
