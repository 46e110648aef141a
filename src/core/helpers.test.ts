/*
 * Checks the number, BCD, hexadecimal and time-of-day helpers on fixed pairs, some by a round trip
 * and some at the edge of what a format can hold.
 */
import { expect, test } from "vitest";
import * as helpers from "./helpers.ts";

test.each([
  [helpers.codeHex2Txt, "00FFFF", "000,65535"],
  [helpers.codeHex2Txt, "01E240", "001,57920"],
  [helpers.codeTxt2Hex, "001,57920", "01E240"],
  [helpers.codeTxt2Hex, "255,65535", "FFFFFF"],
  [helpers.codeTxt2Hex, "256,00001", "000001"],
  [helpers.codeDec2Hex, "123456", "01E240"],
  [helpers.codeDec2Hex_, "123456", "0000001E240"],
  [helpers.codeDec2Hex_, "123", "0000007B"],
  [helpers.codeHex2Dec, "FFFFFF", "0016777215"],
])("%o turns %s into %s", (convert, given, expected) => {
  // In the last card number, 256 is one more than a byte holds and comes out as 00. 57920 is
  // 0xE240, the lower two bytes.
  expect(convert(given)).toBe(expected);
});

test("a stored card number in all display forms", () => {
  expect(helpers.identifierNumberAllFormat("00000001E240")).toEqual({
    DALLAS: "01E240",
    DECIMAL: "0000123456",
    EM_MARINE: "001,57920",
    CODE: "1E24",
  });
  expect(helpers.identifierNumberAllFormat("00123a").CODE).toBe("1230");
});

test("packed BCD refuses what two decimal digits can't hold", () => {
  for (const value of [0, 9, 10, 59, 99]) expect(helpers.BCDToDec(helpers.DecToBCD(value))).toBe(value);
  expect(helpers.DecToBCD(59)).toBe(0x59);
  expect(() => helpers.DecToBCD(100)).toThrow("Invalid decimal value for convertion to BCD");
  // 0x5a has ten units, 0xa0 ten tens and 0x100 sixteen tens.
  for (const byte of [0x5a, 0xa0, 0x100]) expect(() => helpers.BCDToDec(byte)).toThrow("Invalid BCD value");
});

test("bytes as hexadecimal text", () => {
  // Each value is cut to its lowest byte, so 256 gives 00.
  expect(helpers.toHexString([0x0a, 0xff, 256], ",")).toBe("0a,ff,00");
  expect(() => helpers.toHexString(null)).toThrow("[HEX_STRING_ERROR] MESSAGE: [");
});

test("times of day drop the seconds and reach 24:00", () => {
  // 30,659,999 ms is 59,999 ms past 08:30; the way back therefore gives 30,600,000. 86,400,000 ms
  // is 1440 minutes, which stays 24:00 and doesn't wrap to 00:00.
  const periods = [{ from: 30_659_999, to: 86_400_000, days: 3 }];
  const texts = helpers.convertMilisecondsToStr(periods);
  expect(texts).toEqual([{ from: "08:30", to: "24:00", days: 3 }]);
  expect(helpers.convertStrToMilliseconds(texts)).toEqual([{ from: 30_600_000, to: 86_400_000, days: 3 }]);
});

test("the items of a validation failure", () => {
  expect(helpers.parseVlidationError({ errors: [{ message: "a" }, { message: "b" }] })).toBe("a, b");
  // Without a list of errors the fallback text is given.
  expect(helpers.parseVlidationError(null)).toBe("parse null error value");
});
