/*
 * Checks how the kinds of timesheet lines turn times, durations and gaps into what a cell shows.
 */
import { expect, test } from "vitest";
import { type Kind, kinds } from "./kinds.ts";

/**
 * Midnight in UTC: at(17.5) adds 63,000,000 ms and is expected to read 17:30:00, whatever the time
 * zone of the machine.
 */
const DAY = Date.UTC(2026, 0, 1);
const at = (hours: number) => DAY + hours * 3_600_000;

/**
 * The cast lets a test name just the fields that its kind reads.
 */
const day = (record: object) => record as Parameters<Kind["day"]>[0];
const cellsOf = (type: string) => kinds.find((kind) => kind.type === type) as Kind;

test.each([
  [at(8), at(17.5), "08:00:00 - 17:30:00"],
  [at(8), at(8), "08:00:00 - ****"],
  [null, at(17), "**** - 17:00:00"],
  [at(0), null, "00:00:00 - ****"],
  [0, 0, "00:00:00 - ****"],
])("who came at %s and left at %s has the times %s", (firstEventTime, lastEventTime, text) => {
  expect(cellsOf("arrivals-and-departures").day(day({ firstEventTime, lastEventTime }))).toBe(text);
});

test("what there is none of is a line, a time that is missing is none at all, and pay is 0", () => {
  const none = day({ stricly: null, overhours: null, lateness: null });
  const texts = ["stricly", "overhours", "lateness", "tariff-stricly"].map((type) => cellsOf(type).day(none));
  expect(texts).toEqual(["00:00:00", "-", "-", 0]);
  expect(cellsOf("lateness").day(day({ lateness: 33_425_000 }))).toBe("09:17:05");
  // This is 300 ms short of 41 hours, so the fraction of a second has to be rounded, not cut off.
  expect(cellsOf("stricly").total({ stricly: 147_599_700, floating: null })).toBe("41:00:00");
});
