/*
 * Checks the bytes that a card and its access rule become, in the default cell and in the Wiegand
 * and double modes. Dates, status flags and rules are seen through the access byte at the cell's
 * end, and unusable numbers through the error of `getRaw`.
 */
import { expect, test } from "vitest";
import { type AccessRule, BLOCKED, IdentifierClass, type StatusFlags } from "./identifierClass.ts";

const EVER = { accessTypeSource: "ever" };
const schedule = (activePeriodMask: number) => ({ accessTypeSource: "schedule", activePeriodMask });
const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex").toUpperCase();

/**
 * Mode numbers are bit positions in the flags byte: 1 sets 0x02 and 3 sets 0x08.
 */
const FUNCTIONAL = 1;
const BLOCKING = 3;

// The blocking bit depends on access: mask 0x05 gives 28 05, while an empty mask gives 20 00,
// without 0x08.
test.each<[string, number | undefined, AccessRule, StatusFlags | undefined, string]>([
  ["1A2B3C", undefined, EVER, undefined, "3C2B1A00000020FF"],
  ["1A2B3C", BLOCKING, schedule(0x05), undefined, "3C2B1A0000002805"],
  ["1A2B3C", BLOCKING, schedule(0), undefined, "3C2B1A0000002000"],
  ["1A2B3C", BLOCKING, { accessTypeSource: "never" }, undefined, "3C2B1A0000002000"],
  ["1A2B3C", FUNCTIONAL, EVER, undefined, "3C2B1A00000022FF"],
  ["1A2B3C", undefined, EVER, { [BLOCKED]: true }, "3C2B1A0000002000"],
  ["A1B2C3D4E5F6", undefined, EVER, undefined, "F6E5D4C3B2A100FF"],
])("encodes %s in mode %s by %o", (number, modeType, rule, status, cell) => {
  expect(hex(new IdentifierClass({ number, modeType }, rule, status).getRaw())).toBe(cell);
});

test("encodes for Wiegand and x2 mode", () => {
  const functional = new IdentifierClass({ number: "1A2B3C", modeType: FUNCTIONAL }, schedule(0x03));
  // Here the code comes highest byte first, then flags and access; the four-byte cell below has no
  // flags.
  expect(hex(functional.getRaw(true))).toBe("0000001A2B3C0203");
  expect(hex(functional.getRaw(true, true))).toBe("3C2B1A03");
  expect(hex(new IdentifierClass({ number: "1A2B3C" }, EVER).getRaw(true))).toBe("0000001A2B3C00FF");
});

test("denies access to who is switched off, too early or too late", () => {
  const now = Date.now();
  const denied = [
    { active: 0 },
    { active: 1, validFrom: now + 60_000 },
    { active: 1, validTo: now - 1 },
    { active: 1, accessDenied: true },
  ];
  for (const fields of denied)
    expect(new IdentifierClass({ number: "1A2B3C", ...fields }, EVER).getRaw()[7]).toBe(0);
  // Both limits are exclusive, so a start equal to the current millisecond would still deny
  // access.
  const valid = { number: "1A2B3C", active: 1, validFrom: now - 1, validTo: now + 60_000 };
  expect(new IdentifierClass(valid, EVER).getRaw()[7]).toBe(0xff);
});

// Empty, an odd digit count, a digit that isn't hexadecimal, and seven bytes.
test.each(["", "1A2B3", "1A2B3G", "A1B2C3D4E5F607"])("gives no cell for the number [%s]", (number) => {
  expect(() => new IdentifierClass({ number }, EVER).getRaw()).toThrow(`No card has the number [${number}]`);
});
