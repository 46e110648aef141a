import { describe, expect, test, vi } from "vitest";
import { isOk } from "../../utils/response.ts";
import { parseControllerInfo } from "./passport.ts";

vi.spyOn(console, "log").mockImplementation(() => {});

// The header, serial number 4682, type 25, then its flags, version 3.7 and the two journal pointers.
const body = (flags: string, more = "") =>
  Uint8Array.from(
    Buffer.from(`0016A5070002 4A12 25 ${flags} 0307 00 4001 3800 ${more}`.replaceAll(" ", ""), "hex"),
  );

const read = (bytes: Uint8Array) => {
  const result = parseControllerInfo(bytes);
  if (!isOk(result)) throw result;
  return result.data;
};

test("reads the shortest passport", () => {
  expect(read(body("CC"))).toEqual({
    serial: 4682,
    type: "W-2T Net",
    memorySizeBits: 2048,
    flags: {
      isDoubleMode: false,
      isWeigandMode: true,
      isJoinMode: false,
      hasTwoBanks: true,
      hasNewEvents: true,
    },
    firmwareVersion: "3.7",
    lastWrittenAddres: 320,
    lastReadAddress: 56,
    subFlags: undefined,
  });
});

describe("with every byte more", () => {
  test("18: Wiegand mode stands in a byte of its own", () => {
    expect(read(body("CC", "00")).flags.isWeigandMode).toBe(false);
    expect(read(body("C4", "11"))).toMatchObject({ flags: { isWeigandMode: true }, subFlags: undefined });
  });

  test("19: the abilities are there", () => {
    const { flags, subFlags, memorySizeBits } = read(body("05", "00 A7"));
    expect(flags).toMatchObject({ isDoubleMode: false, isJoinMode: false });
    expect(memorySizeBits).toBe(4096);
    expect(subFlags).toEqual({
      hasBlockMode: true,
      hasDoubleTimezones: false,
      hasDoubleCards: false,
      hasExtendedRequest: true,
      hasAntipassback: false,
      hasBigTime: true,
    });
  });

  test("20: card modes and memory are there, and joined banks are two banks", () => {
    expect(read(body("14", "00 02 00"))).toMatchObject({
      memorySizeBits: 2048,
      flags: { isDoubleMode: true, isJoinMode: false, hasTwoBanks: false },
    });
    expect(read(body("04", "00 01 20"))).toMatchObject({
      memorySizeBits: 1024,
      flags: { isDoubleMode: false, isJoinMode: true, hasTwoBanks: true },
    });
  });
});

test.each([
  ["04", "", 2048],
  ["05", "", 4096],
  ["06", "", 8192],
  ["07", "", 512],
  ["06", "00 00 00", 8192],
  ["06", "00 00 10", 512],
  ["07", "00 00 30", 2048],
  ["07", "00 00 40", 4096],
  ["07", "00 00 50", 8192],
  ["07", "00 00 F0", 8192],
])("finds the size of the memory: %s, then %s", (flags, more, cells) => {
  expect(read(body(flags, more)).memorySizeBits).toBe(cells);
});

test("reads long serial numbers where all three bytes are there", () => {
  const long = body("04", "00 00 18 00 01");
  long.set([0x39, 0x30, 0x28], 6);
  expect(read(long).serial).toBe(40_077_881);
  expect(read(long.subarray(0, 21)).serial).toBe(0x3039);
  long[8] = 0x25;
  expect(read(long).serial).toBe(0x3039);
});

test("tells a silent controller from a damaged or misplaced answer", () => {
  const misplaced = body("04");
  misplaced[5] = 0x82;
  const refusals = [null, new Uint8Array(8), new Uint8Array(16), misplaced].map((bytes) =>
    parseControllerInfo(bytes).toString(),
  );
  const done = "Pull controllers info done with errors.";
  expect(refusals).toEqual([
    `ERROR_PATH_NOT_FOUND::${done} Controller doesn't found on bus`,
    `ERROR_PATH_NOT_FOUND::${done} Controller doesn't found on bus`,
    `ERROR_BAD_LENGTH::${done} Wrong controller length packet`,
    `ERROR_PATH_NOT_FOUND::${done} Wrong controller Address`,
  ]);
});
