import { expect, test } from "vitest";
import { lineAnswering } from "../../../test/support/bus.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { fillTimePeriodToBuffer, timeZoneCrc, writeTimePeriods } from "./timeZones.ts";

const always = { active: true, days: 127, from: "00:00", to: "23:59" };

test.each([
  [always, "7f0000235900009c"],
  [{ active: true, days: 0x1f, from: "08:00", to: "17:30" }, "1f08001730000078"],
  [{ active: true, days: 127, from: "22:00", to: "06:00", mode: 1 }, "7f22000600010084"],
  [{ active: false, days: 127, from: "00:00", to: "00:00" }, "0000000000000000"],
])("encodes %o", (zone, record) => {
  expect(Buffer.from(fillTimePeriodToBuffer(zone)).toString("hex")).toBe(record);
});

test("has the checksum of the 1-Wire bus", () => {
  expect(timeZoneCrc(Buffer.from("123456789"))).toBe(0xa1);
});

const write = (count: number, line: ReturnType<typeof lineAnswering>, hasTwoBanks = false, isMode = false) =>
  writeTimePeriods(2, HEADER_BYTE, hasTwoBanks, Array(count).fill(always), line, isMode);

test("writes zones into their slots, in every bank", async () => {
  const line = lineAnswering("55");
  await write(3, line);
  await write(2, line, true, true);
  expect(line.requests.map(({ payload }) => payload.subarray(0, 5).toString("hex"))).toEqual([
    "00a0080078",
    "00a0080080",
    "00a0080088",
    "00a0080068",
    "00a0080070",
    "01a0080068",
    "01a0080070",
  ]);
});

test("goes on after a failed write and reports it", async () => {
  const result = await write(3, lineAnswering("55", "00", "55"));
  expect(result).toMatchObject({ status: "ERROR", message: "Has errors when writing" });
  const statuses = (result.data as { status: string }[]).map(({ status }) => status);
  expect(statuses).toEqual(["OK", "ERROR_INVALID_HANDLE", "OK"]);
});

test("refuses a list that doesn't fit", async () => {
  const line = lineAnswering("55");
  const refusals = [await write(8, line), await write(3, line, false, true), await write(0, line)];
  expect(refusals.map(String)).toEqual([
    "ERROR_INVALID_PARAMETER::Too many timezones in a list, normal less 7",
    "ERROR_INVALID_PARAMETER::Too many timezones in a list, normal less 7",
    "ERROR_INVALID_PARAMETER::No timezones in a list, normal less 7",
  ]);
  expect(line.requests).toHaveLength(0);
});
