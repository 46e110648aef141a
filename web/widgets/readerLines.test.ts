/*
 * Checks both parsers on raw reader text: a banner must give the model's text and the serial
 * number without its trailing blank, and a card line must give six hexadecimal digits or nothing.
 * The two models parsed at the top are fed into the Mifare cases.
 */
import { expect, test } from "vitest";
import { readBanner, readCard } from "./readerLines.ts";

const banner = (word: string) => `${word} v1.2 S/N:004682 \r\nAll rights reserved\r\n`;
const adapter = readBanner(banner("R-8 USB ADAPTER"))?.model;
const mifare = readBanner(banner("R8USB-MIFARE"))?.model;

test.each([
  ["ADAPTER", "extReaderR8"],
  ["R8USB-MIFARE", "extReaderR8MF"],
  ["R-8_USB-MF-I", "extReaderR8MFI"],
])("a banner with %s tells the model and its number", (word, text) => {
  expect(readBanner(banner(word))).toMatchObject({ model: { text }, serial: "004682" });
  expect(readCard(banner(word))).toBeUndefined();
});

// 12345 is 0x3039 and 90 is 0x5A, hence 5A3039. Seven Mifare bytes give 776655 from the last
// three, unless a Mifare model makes the first three count.
test.each([
  ["Em-Marine[5A00] 090,12345", undefined, "5A3039"],
  ["HID[0102A7] 12345", undefined, "A73039"],
  ["DALLAS[01F2] 026,11834", undefined, "1A2E3A"],
  ["[01F2]DALLAS 026,11834", undefined, "1A2E3A"],
  ["Mifare[11223344] UL", mifare, "332211"],
  ["Mifare[11223344556677] UL", undefined, "776655"],
  ["Mifare[11223344556677] UL", adapter, "776655"],
  ["Mifare[11223344556677] UL", mifare, "332211"],
  ["Em-Marine 090,12345", undefined, undefined],
  ["Em-Marine[5A00]", undefined, undefined],
  ["Mifare[1122] UL", undefined, undefined],
  ["No card", undefined, undefined],
])("the line %j of the reader gives the card", (line, model, card) => {
  expect(readCard(`${line}\r\n`, model)).toBe(card);
});
