import { expect, test, vi } from "vitest";
import { lineAnswering } from "../../../test/support/bus.ts";
import { isOk } from "../../utils/response.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { answerOf } from "./command.ts";
import { readMemory, writeMemory } from "./memory.ts";

vi.spyOn(console, "log").mockImplementation(() => {});

test("asks for a place and finds the bytes behind the echo", async () => {
  const line = lineAnswering("1E0564");
  const read = await readMemory(2, HEADER_BYTE, 0xd0, 0, 0x010c, 3, line);
  expect(line.requests[0]).toMatchObject({ command: 0x1f, operation: 0x02, address: 2 });
  expect(line.requests[0]?.payload.toString("hex")).toBe("00d003010c");
  expect(isOk(read) && [...answerOf(read.data)]).toEqual([0x1e, 0x05, 0x64]);
});

test("writes as much as one command takes, and no more", async () => {
  const line = lineAnswering("55");
  expect(await writeMemory(2, HEADER_BYTE, 0xa0, 1, 0xc0, new Uint8Array(96), line)).toMatchObject({
    message: "Write memory block done successfully",
  });
  expect(line.requests[0]?.payload.subarray(0, 5).toString("hex")).toBe("01a06000c0");
  expect(await writeMemory(2, HEADER_BYTE, 0xa0, 1, 0xc0, new Uint8Array(97), line)).toMatchObject({
    status: "ERROR_INVALID_DATA",
  });
  expect(line.requests).toHaveLength(1);
});

test("sends nothing to an unknown block, behind the last bank or without an address", async () => {
  const line = lineAnswering("55");
  const refusals = [
    await readMemory(2, HEADER_BYTE, 0xb0, 0, 0, 1, line),
    await writeMemory(2, HEADER_BYTE, 0xb0, 0, 0, [1], line),
    await readMemory(null, HEADER_BYTE, 0xa0, 0, 0, 1, line),
    await writeMemory(null, HEADER_BYTE, 0xa0, 0, 0, [1], line),
    await writeMemory(2, HEADER_BYTE, 0xa0, 0, 0xffff, [1, 2], line),
  ];
  expect(refusals.map(String)).toEqual([
    "ERROR_INVALID_PARAMETER::Invalid block type",
    "ERROR_INVALID_PARAMETER::Invalid block type",
    "ERROR_INVALID_PARAMETER::Wrong id, null",
    "ERROR_INVALID_PARAMETER::Wrong id, null",
    "ERROR_INVALID_PARAMETER::Wrong address",
  ]);
  expect(line.requests).toHaveLength(0);
});

test.each([
  ["00", "ERROR_INVALID_HANDLE::Write failed 0"],
  ["", "ERROR_BAD_LENGTH::Write failed, wrong response packet lentgh"],
])("takes the answer [%s] for no success", async (answer, result) => {
  expect(String(await writeMemory(2, HEADER_BYTE, 0xa0, 0, 0, [1], lineAnswering(answer)))).toBe(result);
});
