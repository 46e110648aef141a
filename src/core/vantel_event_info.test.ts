/*
 * Feeds journal records, written as hex text, to the parser and compares the decoded events, the
 * refusals and the cells that count as empty. It also pins down which of the 256 codes are known,
 * how names and colours are looked up, and what a reversed direction gives.
 */
import { afterEach, describe, expect, it, test, vi } from "vitest";
import {
  EventSource,
  EventSourceString,
  EventType,
  EventTypeColor,
  getEventSourceByCode,
  isEmptyEventRecord,
  parseEvent,
} from "./vantel_event_info.ts";

const bytes = (hex: string) => Uint8Array.from(Buffer.from(hex.replaceAll(" ", ""), "hex"));

describe("a journal record", () => {
  // Months count from 0, so the BCD byte 03 becomes 2.
  const time = { year: 0, month: 2, day: 15, hours: 8, minutes: 30, seconds: 45 };

  // The word after the code has its high byte first: 0x0120 is 288. Codes 0x14 and 0x26 are even
  // and still count as OUTSIDE, because only a type with a pair of codes tells an entry from an
  // exit.
  test.each([
    ["04 0120 03 15 08 30 45", "EVENT_KEY_FOUND_DOOR_UNLOCKED", 2, 0, { address: 288, flags: 0 }],
    ["05 0120 03 15 08 30 45", "EVENT_KEY_FOUND_DOOR_UNLOCKED", 2, 1, { address: 288, flags: 0 }],
    ["26 0305 03 15 08 30 45", "EVENT_FIRE", 21, 1, { address: 0, flags: 0x0305 }],
    ["14 0001 03 15 08 30 45", "EVENT_REBOOT", 11, 1, { address: 1, flags: 0 }],
    ["28 0000 03 15 08 30 45", "EVENT_ENTER_TIMEOUT", 30, 0, { address: 0, flags: 0 }],
    ["30 0000 03 15 08 30 45", "EVENT_GATEWAY_ENTER", 23, 0, { address: 0, flags: 0 }],
  ])("%s is %s", (record, name, code, source, word) => {
    const sourceStr = source ? "OUTSIDE" : "INSIDE";
    expect(parseEvent(bytes(record)).data).toEqual({
      type: { code, name },
      source,
      sourceStr,
      ...word,
      time,
    });
  });

  it("holds a card number without a time", () => {
    const record = bytes("55 00 11 22 33 44 55 66");
    const event = { type: { code: 29, name: "EVENT_KEY_NUMBER" }, source: 1, sourceStr: "OUTSIDE" };
    const code = [0x11, 0x22, 0x33, 0x44, 0x55, 0x66];
    expect(parseEvent(record).data).toEqual({ ...event, address: 0, flags: 0, code });
    // In this mode the first three bytes of the number, 11 22 33, are dropped, and 44 55 66
    // follows three zeros in reversed order.
    expect(parseEvent(record, true).data).toMatchObject({ code: [0, 0, 0, 0x66, 0x55, 0x44] });
  });

  // Each row fails at another step: seven bytes at the length check, 0x18 (24) at the lookup of
  // the name, and the month 1A at the BCD conversion, since A is no decimal digit.
  test.each([
    ["04 0120 03 15 08 30", "ERROR_BAD_LENGTH", "Given array is not a valid representation of event"],
    ["18 0000 03 15 08 30 45", "UNEXPTED_ERROR", "Catch parse error: Invalid event code: 24"],
    ["04 0000 1A 15 08 30 45", "UNEXPTED_ERROR", "Catch parse error: Invalid BCD value"],
  ])("%s is refused", (record, status, message) => {
    expect(parseEvent(bytes(record))).toMatchObject({ status, message });
  });

  // Codes above 0x55 are empty and 0x55 itself isn't, whatever the other bytes hold. Below it the
  // time alone decides, which is why 0x54 passes though no event has that code.
  test.each([
    ["FF FFFF FF FF FF FF FF", true],
    ["56 0000 03 15 08 30 45", true],
    ["55 FFFF FF FF FF FF FF", false],
    ["54 0000 03 15 08 30 45", false],
    ["04 0000 03 15 08 30 45", false],
    ["04 0000 12 31 23 59 59", false],
    ["04 0000 00 15 08 30 45", true],
    ["04 0000 13 15 08 30 45", true],
    ["04 0000 03 00 08 30 45", true],
    ["04 0000 03 32 08 30 45", true],
    ["04 0000 03 15 24 30 45", true],
    ["04 0000 03 15 08 60 45", true],
    ["04 0000 03 15 08 30 60", true],
    ["04 0000 03 15 08 1A 45", true],
    ["FF FFFF", false],
  ])("%s is an empty cell: %s", (record, expected) => {
    expect(isEmptyEventRecord(bytes(record))).toBe(expected);
  });
});

it("knows exactly the codes that controllers write", () => {
  const valid = (code: number) => {
    try {
      return getEventSourceByCode(code) >= 0;
    } catch {
      return false;
    }
  };
  const invalid = Array.from({ length: 256 }, (_, code) => code).filter((code) => !valid(code));
  const range = (from: number, to: number) =>
    Array.from({ length: to - from + 1 }, (_, index) => from + index);
  expect(invalid).toEqual(
    [
      [0x18, 0x19],
      [0x2a, 0x2f],
      [0x38, 0x3f],
      [0x42, 0x54],
      [0x56, 0xff],
    ].flatMap(([from = 0, to = 0]) => range(from, to)),
  );
});

test("names and colours are found by number and by name", () => {
  expect([30, "30", 31].map(EventType.getNameByCode)).toEqual([
    "EVENT_ENTER_TIMEOUT",
    "EVENT_ENTER_TIMEOUT",
    undefined,
  ]);
  // The lookup method is a property of the same object as the colours, so its own name has to give
  // the default and not a function.
  expect(["EVENT_FIRE", "getColorByType", undefined].map(EventTypeColor.getColorByType)).toEqual([
    "#f858f838",
    "#FFFFFF38",
    "#FFFFFF38",
  ]);
});

describe("a reversed direction", () => {
  afterEach(() => vi.restoreAllMocks());

  it("is the opposite one, and the entrance for an unknown one, with a line on the console", () => {
    // The constant shadows the global console, so its initialiser has to go through globalThis;
    // the bare name would be read before it has a value.
    const console = vi.spyOn(globalThis.console, "log").mockImplementation(() => {});
    expect([0, 1].map(EventSource.reverse)).toEqual([1, 0]);
    expect(["INSIDE", "OUTSIDE"].map(EventSourceString.reverse)).toEqual(["OUTSIDE", "INSIDE"]);
    expect(console).not.toHaveBeenCalled();
    expect(EventSource.reverse(2)).toBe(0);
    expect(console).toHaveBeenCalledExactlyOnceWith(
      "%s",
      expect.stringContaining("Unknown direction. Direction is set as default"),
    );
  });
});
