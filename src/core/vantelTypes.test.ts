/*
 * Checks the lookups between names, type bytes and modes of devices. Texts that converters report
 * have to match exactly, while stored controller names are compared without regard to case and
 * punctuation. Codes may come as numbers or as text, and an unknown value gives a fixed fallback
 * instead of an exception.
 */
import { describe, expect, it, test } from "vitest";
import {
  ControllerMode,
  ControllerTypeNum,
  getControllerFirmwareMethod,
  getControllerTypeCodeByName,
  getConverterModeName,
  getConverterState,
  getTypeNum,
  IdentifierModeFlags,
  isConverterModeAdvanced,
  isWebInterfaceDeviceType,
} from "./vantelTypes.ts";

describe("device types", () => {
  test.each([
    ["K480-Vantel", 0],
    ["k480-vantel", 0xff],
    ["K480-Vantel ", 0xff],
    ["W2T-WEB_BT converter", 5],
    [undefined, 0xff],
  ])("converter %j is type %i", (text, type) => {
    expect(getTypeNum(text)).toBe(type);
  });

  it("finds the type byte of every model name, and of the names that older versions stored", () => {
    // Runs over the table itself, so that two model names that normalise to the same text would
    // fail here: the later one would take the place of the earlier in the lookup.
    for (const [code, name] of Object.entries(ControllerTypeNum))
      expect(getControllerTypeCodeByName(name)).toBe(Number(code));
    expect(getControllerTypeCodeByName("Solvo-2-Net")).toBe(0x24);
    expect(getControllerTypeCodeByName("W2T-Net")).toBe(0x25);
    expect(getControllerTypeCodeByName("w-2t net 8000")).toBe(0x25);
    for (const unknown of ["", null, undefined, "W-2T Net 9000"])
      expect(getControllerTypeCodeByName(unknown)).toBeNull();
  });

  // Only the low byte counts: 0x125 & 0xff is 0x25, a bus type. For undefined, NaN & 0xff gives 0,
  // which is in none of the lists.
  test.each([
    [0x125, "BUS"],
    [0x27, "USB"],
    [0x2a, "NFC"],
    ["17", "WEB"],
    [0x26, "UNKNOWN"],
    [0x99, "UNKNOWN"],
    [undefined, "UNKNOWN"],
  ])("firmware for type byte %s goes by %s", (code, method) => {
    expect(getControllerFirmwareMethod(code)).toBe(method);
  });

  // K480-WEB contains WEB, but its prefix rules it out before the pattern is tried.
  test.each([
    ["K480-WEB", false],
    ["W-2T Web mini", true],
    ["W2T_WF", true],
    ["Solvo-II Net", false],
    [undefined, false],
  ])("%s has web pages: %s", (name, expected) => {
    expect(isWebInterfaceDeviceType(name)).toBe(expected);
  });
});

test("numbers are known as such and as text", () => {
  expect([3, "2", 4, -1, "", null].map(ControllerMode.valid)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
  expect(["1", 3, -1, 7, "x"].map(getConverterModeName)).toEqual([
    "Advanced",
    "Accept",
    "Unknown",
    "Unknown",
    "Unknown",
  ]);
  expect(["1", 1, 0, undefined].map(isConverterModeAdvanced)).toEqual([true, true, false, false]);
  expect([3, "5", 4].map(IdentifierModeFlags.getNameByCode)).toEqual(["BLOCKING", "SHORT", undefined]);
});

test("the switch is written in capitals or in small letters", () => {
  expect(["active", "DISACTIVE", "Active", null].map(getConverterState)).toEqual([
    "ACTIVE",
    "DISACTIVE",
    null,
    null,
  ]);
});
