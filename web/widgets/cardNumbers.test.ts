/*
 * Checks how a card number is turned into its written forms, which typed numbers are taken or
 * refused, and when a card has expired. The stored hexadecimal number is the common ground: forms
 * are derived from it, and typed text is turned back into it. The cases share no state, so their
 * order doesn't matter.
 */
import { describe, expect, test } from "vitest";
import {
  AllNumberCard,
  codeDec2Hex,
  codeTxt2Hex,
  getEmMarine,
  getIdentifierNumberAllFormat,
  isIdentifierExpired,
} from "./cardNumbers.ts";

// Only the last six digits count. In 0A1B2C, 0A is 10 and 1B2C is 6956, hence 010,06956.
test.each([
  ["0A1B2C", ["0A1B2C", "0000662316", "010,06956", "01B2C"]],
  ["123456ABCDEF", ["ABCDEF", "0011259375", "171,52719", "0BCDEF"]],
  ["123456abcdef", ["ABCDEF", "0011259375", "171,52719", "0BCDEF"]],
  ["000000", ["000000", "0000000000", "000,00000", ""]],
  ["FFFFFF", ["FFFFFF", "0016777215", "255,65535", "FFFFFF"]],
])("the forms of %s", (number, [DALLAS, DECIMAL, EM_MARINE, CODE]) => {
  expect(getIdentifierNumberAllFormat(number)).toEqual({ DALLAS, DECIMAL, EM_MARINE, CODE });
  expect(getEmMarine(number)).toBe(EM_MARINE);
});

test.each([662316, "0000662316"])("a journal's number %s is decimal", (number) => {
  expect(getIdentifierNumberAllFormat(number, "number")).toEqual(getIdentifierNumberAllFormat("0A1B2C"));
});

test("the journal's number 0 is a card too", () => {
  expect(getIdentifierNumberAllFormat(0, "number")).toEqual(getIdentifierNumberAllFormat("000000"));
});

// Each part keeps its own low bits: 99999 is 1869F and leaves 869F without touching the 255, and
// 300 is 12C and leaves 2C.
test.each([
  ["010,06956", "0A1B2C"],
  ["255,65535", "FFFFFF"],
  ["255,99999", "FF869F"],
  ["300,00001", "2C0001"],
])("%s is stored as %s", (text, hex) => {
  expect(codeTxt2Hex(text)).toBe(hex);
});

test("decimal numbers keep their low 24 bits", () => {
  expect(codeDec2Hex("16777215")).toBe("FFFFFF");
  expect(codeDec2Hex("16777216")).toBe("000000");
});

// In a CODE each typed 0 stands for A, but the zeros that pad it to six digits stay: 5 becomes
// 000005.
test.each([
  ["EM_MARINE", "123,45678", "7BB26E"],
  ["EM_MARINE", "02611834", "1A2E3A"],
  ["EM_MARINE", "0001715770 026,11834", undefined],
  ["EM_MARINE", "000,17157 ", "004305"],
  ["EM_MARINE", "256,00001", undefined],
  ["EM_MARINE", "255,65536", undefined],
  ["EM_MARINE", "000,00000", undefined],
  ["DECIMAL", "0001715770", "1A2E3A"],
  ["DECIMAL", "1715770", undefined],
  ["DALLAS", "0a1b2c", "0A1B2C"],
  ["CODE", "102030", "1A2A3A"],
  ["CODE", "5", "000005"],
  ["CODE", "000000", "AAAAAA"],
  ["", "123456ABCDEF", "123456ABCDEF"],
])("as %s %j is the card %s", (form, typed, stored) => {
  expect(AllNumberCard(typed, form)?.DALLAS).toBe(stored);
});

describe("a card", () => {
  test.each([null, "", 0, -5, "never", Date.now() + 60_000])(
    "that is valid to %s hasn't expired",
    (validTo) => {
      expect(isIdentifierExpired(validTo)).toBe(false);
    },
  );

  // An end may also come as a string of milliseconds.
  test("expires when its time has passed", () => {
    expect(isIdentifierExpired(String(Date.now() - 1))).toBe(true);
  });
});
