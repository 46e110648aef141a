import { beforeAll, describe, expect, test, vi } from "vitest";
import type { Site } from "../../../simulator/index.ts";
import { lineAnswering, openBus } from "../../../test/support/bus.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import * as registers from "./registers.ts";
import type { Line } from "./types.ts";

vi.spyOn(console, "log").mockImplementation(() => {});

describe("at a simulated site", () => {
  let site: Site;
  let line: Line;

  beforeAll(async () => {
    const opened = await openBus();
    site = opened.site;
    line = opened.bus.line;
    return async () => {
      expect(site.complaints).toEqual([]);
      await opened.close();
    };
  });

  test("writes lock times in tenths of a second and reads them back", async () => {
    const times = { lockOpenTime: 3, waitForOpenTime: "0.5", waitForLoseTime: "10" };
    expect(await registers.setLockParams(2, HEADER_BYTE, times, line)).toMatchObject({
      status: "OK",
      data: { lockOpenTime: 30, waitForOpenTime: 5, waitForLoseTime: 100 },
    });
    expect(site.controller(2).memory(0xa0, 0).subarray(0, 3).toString("hex")).toBe("1e0564");
    expect((await registers.getLockParams(2, HEADER_BYTE, line)).data).toEqual({
      lockOpenTime: 3,
      waitForOpenTime: 0.5,
      waitForLoseTime: 10,
    });
  });

  test("opens the door", async () => {
    const opened = await registers.setDoorState(2, HEADER_BYTE, 1, line);
    expect(String(opened)).toBe("OK::Set door state done successfully");
    expect(site.controller(2).events().at(-1)).toMatchObject({ raw: expect.stringMatching(/^09/) });
  });

  test("sets modes, clock and pointer, and reads the work block", async () => {
    const sunday = Date.UTC(2024, 2, 17, 8, 5, 9);
    await registers.writeCurrentTime(2, HEADER_BYTE, sunday, line);
    expect(site.controller(2).memory(0xd0, 0).subarray(0, 7).toString("hex")).toBe("09050807170324");
    await registers.setBlockModeState(2, HEADER_BYTE, "2", line);
    await registers.setSecurModeState(2, HEADER_BYTE, true, line);
    await registers.writeEventReadPointer(2, HEADER_BYTE, 8, line);
    site.controller(2).badge("A1B2C3D4E5F6", "in");

    const block = await registers.readInfoBatch(2, false, HEADER_BYTE, line);
    expect(block).toMatchObject({
      status: "OK",
      data: {
        time: { year: 2024, month: 2, day: 17, hours: 8, minutes: 5, seconds: 9 },
        readEventPointer: 8,
        writeEventPointer: site.controller(2).status.eventWritePointer,
        lastReadCode: Uint8Array.of(0, 0, 0, 0xd4, 0xe5, 0xf6),
      },
    });
    const { mode } = block.data as registers.WorkBlock;
    expect(registers.parseModeInfo(mode)).toMatchObject({ blockMode: 2, securMode: 1, doorState: 0 });
    expect((await registers.readPointer(2, true, HEADER_BYTE, line)).data).toMatchObject({
      readEventPointer: 8,
      lastReadCode: Uint8Array.of(0xf6, 0xe5, 0xd4, 0xc3, 0xb2, 0xa1),
    });
  });

  test("commands evacuation both ways", async () => {
    await registers.writeFireModeState(2, HEADER_BYTE, 1, line);
    await registers.writeFireModeMemory(3, HEADER_BYTE, true, line);
    expect([2, 3].map((address) => site.controller(address).status.evacuation)).toEqual([true, true]);
    expect(String(await registers.writeFireModeState(4, HEADER_BYTE, 1, line))).toBe(
      "ERROR_INVALID_HANDLE::Write failed 0",
    );
  });

  test("reports what the converter says of an address that nobody has", async () => {
    expect(await registers.readInfoBatch(99, false, HEADER_BYTE, line)).toMatchObject({
      status: "ERROR_INVALID_HANDLE",
      data: { code: "UNKNOWN_CONTROLLER" },
    });
    expect(String(await registers.setDoorState(99, HEADER_BYTE, 1, line))).toBe("ERROR::Unknown controller");
  });
});

test.each([
  [1, "03", "OK"],
  [1, "02", "ERROR_INVALID_HANDLE"],
  [0, "00", "OK"],
  [0, "03", "ERROR_INVALID_HANDLE"],
  [2, "", "ERROR_INVALID_HANDLE"],
])("block mode %i answered with [%s]: %s", async (mode, answer, status) => {
  const result = await registers.setBlockModeState(2, HEADER_BYTE, mode, lineAnswering(answer));
  expect(result.status).toBe(status);
});

test("takes no silence for a success", async () => {
  const silent = lineAnswering("");
  const results = await Promise.all([
    registers.setSecurModeState(2, HEADER_BYTE, true, silent),
    registers.writeFireModeState(2, HEADER_BYTE, 0, silent),
    registers.setDoorState(2, HEADER_BYTE, 0, silent),
    registers.readPointer(2, false, HEADER_BYTE, lineAnswering("014000")),
    registers.getLockParams(2, HEADER_BYTE, lineAnswering("1E05")),
    registers.readInfoBatch(2, false, HEADER_BYTE, lineAnswering("0905080717")),
  ]);
  expect(results.map(({ status }) => status)).toEqual([
    "ERROR_INVALID_HANDLE",
    "ERROR_INVALID_HANDLE",
    "ERROR_ACCESS_DENIED",
    "ERROR_INVALID_HANDLE",
    "ERROR_INVALID_HANDLE",
    "ERROR_INVALID_HANDLE",
  ]);
  expect(String(results[1])).toBe("ERROR_INVALID_HANDLE::Write failed 597");
});

test("doesn't send what doesn't fit", async () => {
  const line = lineAnswering("55");
  const times = { lockOpenTime: 3, waitForOpenTime: 3, waitForLoseTime: 3 };
  for (const lockOpenTime of [30, 25.6, -1, Number.NaN, "", "3s", "0x3"])
    expect(await registers.setLockParams(2, HEADER_BYTE, { ...times, lockOpenTime }, line)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  for (const mode of [4, -1, 1.5, "x"])
    expect(await registers.setBlockModeState(2, HEADER_BYTE, mode, line)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  expect(line.requests).toHaveLength(0);
});

test("reads pointers as unsigned numbers, and no clock that was never set", async () => {
  const pointer = await registers.readLastIdentifierPointer(2, HEADER_BYTE, lineAnswering("8000"));
  expect(pointer.data).toBe(32_768);
  const erased = await registers.readInfoBatch(2, false, HEADER_BYTE, lineAnswering("FF".repeat(18)));
  expect(String(erased)).toBe("UNEXPTED_ERROR::readInfoBatch get error");
});

test("begins the journal anew after its last byte", async () => {
  const line = lineAnswering("55");
  await registers.writeEventReadPointer(2, HEADER_BYTE, 65_536, line);
  expect(line.requests[0]?.payload.toString("hex")).toBe("00d002000a0000");
});
