import { expect, test, vi } from "vitest";
import { lineAnswering, openBus } from "../../../test/support/bus.ts";
import { unwrap } from "../../utils/response.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { isCardExpired, parseCardInfo, parseCardMemoryCell } from "./cardCells.ts";
import { CardMemory, Clearing } from "./cardMemory.ts";
import type { Controller } from "./types.ts";

const cell = (hex: string) => Buffer.from(hex, "hex");

test("reads cards back from every layout", () => {
  const short = { number: "0000001A2B3C", shortNumber: "1A2B3C" };
  const ever = { active: 1, accessTypeSource: "ever", activePeriodMask: 255, access: 255 };
  const plain = { ...short, ...ever, modeType: 5 };
  expect(parseCardMemoryCell(cell("3C2B1A00000020FF"), false, false)).toEqual(plain);
  expect(parseCardMemoryCell(cell("3C2B1AFF"), true, true)).toEqual(plain);
  expect(parseCardMemoryCell(cell("0000001A2B3C0203"), false, true)).toMatchObject({
    ...short,
    modeType: 1,
    accessTypeSource: "schedule",
    activePeriodMask: 3,
  });
  expect(parseCardMemoryCell(cell("A1B2C3D4E5F60800"), false, true)).toMatchObject({
    number: "A1B2C3D4E5F6",
    modeType: 3,
    active: 0,
    accessTypeSource: "never",
  });
});

test.each([
  ["F6E5D4C3B2A100FF", false, false, "000000d4e5f6"],
  ["A1B2C3D4E5F600FF", false, true, "f6e5d4c3b2a1"],
  ["3C2B1AFF", true, true, "0000001a2b3c"],
])("the bytes of %s give a code (x2 %s, Wiegand %s)", (hex, isDoubleMode, isWeigandMode, code) => {
  const info = unwrap(parseCardInfo(cell(hex), isDoubleMode, isWeigandMode));
  expect([Buffer.from(info.code).toString("hex"), info.timezones]).toEqual([code, 0xff]);
});

test.each([
  ["5555555555555555", false],
  ["0000000000000000", false],
  ["FFFFFFFFFFFFFFFF", false],
  ["00000000000020FF", false],
  ["FFFFFF00000020FF", false],
  ["3C2B1A", true],
  ["3C2B1AFF", false],
])("finds no card in %s", (hex, isDoubleMode) => {
  expect(parseCardMemoryCell(cell(hex), isDoubleMode, false)).toBeNull();
});

test("knows when a card's time is over", () => {
  const [past, future] = [Date.now() - 1, Date.now() + 60_000];
  const times = [past, String(past), future, 0, null, undefined, "never"];
  expect(times.filter((validTo) => isCardExpired({ validTo }))).toEqual([past, String(past)]);
});

const bankFlags = { isDoubleMode: false, hasTwoBanks: true, isWeigandMode: false };

function controllerWith(flags: object, setRepairState = vi.fn()): Controller {
  const info = { flags: { ...bankFlags, ...flags }, memorySizeBits: 512 };
  return { info, props: { idOnBus: 2 }, status: "ONLINE", setRepairState } as unknown as Controller;
}

test("clears the first cells of both banks, and goes on where it was interrupted", async () => {
  const { site, bus, close } = await openBus({
    controllers: [{ address: 2, serial: 1, twoBanks: true }],
  });
  const controller = site.controller(2);
  for (let card = 1; card <= 12; card++) controller.put(`A0000${card.toString(16)}`);
  const memory = new CardMemory(controllerWith({}), bus);
  expect(await memory.countCells()).toBe(12);
  const progress = vi.fn();
  const clearing = new Clearing(10, progress);
  const interruption = () => {
    if (progress.mock.calls.length === 1) throw new Error("Something else comes first");
  };
  await expect(clearing.goOn(memory, interruption)).rejects.toThrow();
  expect(String(await clearing.goOn(memory))).toBe("OK::CLEAR_CONTROLLER_IDS_PROC_DONE_OK");
  expect(progress.mock.calls.flat()).toEqual([4, 4, 2]);
  expect([0, 1].map((bank) => controller.cards(bank).map((card) => card.cell))).toEqual([
    [10, 11],
    [10, 11],
  ]);
  expect(site.complaints).toEqual([]);
  await close();
});

test("a cell that can't be cleared keeps no other card in the door", async () => {
  const { site, bus, close } = await openBus({ controllers: [{ address: 2, serial: 1 }] });
  const controller = site.controller(2);
  for (let card = 1; card <= 7; card++) controller.put(`A0000${card}`);
  controller.wornCells.add(1);
  const clearing = new Clearing(7, undefined, (cell) => cell === 5);
  const cleared = await clearing.goOn(new CardMemory(controllerWith({ hasTwoBanks: false }), bus));
  expect(String(cleared)).toBe("ERROR::CLEAR_CONTROLLER_IDS_PROC_DONE_ERROR");
  expect(clearing.refused).toEqual([{ from: 8, to: 16 }]);
  expect(controller.cards().map(({ cell }) => cell)).toEqual([1, 5]);
  await close();
});

test.each([
  ["0000", 488],
  ["ffff", 488],
  ["00c0", 0],
  ["00e1", 5],
])("a write pointer of %s means %s cells", async (pointer, cells) => {
  const memory = new CardMemory(controllerWith({}), { header: HEADER_BYTE, line: lineAnswering(pointer) });
  expect(await memory.countCells()).toBe(cells);
});

test("repeats what was refused, gives up in the end, and leaves a silent controller alone", async () => {
  const sent = ({ requests }: ReturnType<typeof lineAnswering>) =>
    requests.map(({ payload }) => payload.subarray(0, 5).toString("hex"));
  const hesitant = lineAnswering("00", "55");
  const x2 = new CardMemory(controllerWith({ isDoubleMode: true }), { header: HEADER_BYTE, line: hesitant });
  expect(await new Clearing(3).goOn(x2)).toMatchObject({ status: "OK" });
  expect(sent(hesitant)).toEqual(["00a00c00c0", "00a00c00c0", "01a00c00c0"]);

  const refusing = lineAnswering("00");
  const single = controllerWith({ hasTwoBanks: false });
  const refused = await new CardMemory(single, { header: HEADER_BYTE, line: refusing }).clear(0, 8);
  expect(refused).toMatchObject({ status: "ERROR_INVALID_HANDLE" });
  expect(refusing.requests).toHaveLength(6);

  const setRepairState = vi.fn();
  const silent = lineAnswering("");
  const memory = new CardMemory(controllerWith({}, setRepairState), { header: HEADER_BYTE, line: silent });
  await expect(memory.clear(0, 8)).rejects.toMatchObject({ status: "ERROR_NOT_READY" });
  expect(silent.requests).toHaveLength(3);
  expect(setRepairState).toHaveBeenCalledOnce();
});
