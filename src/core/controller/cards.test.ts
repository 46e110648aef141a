import { expect, test, vi } from "vitest";
import { lineAnswering, openBus } from "../../../test/support/bus.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { isCardExpired, parseCardMemoryCell } from "./cardCells.ts";
import { clearIdentifierByAddres, clearIdentifiers } from "./cards.ts";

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
  const expired = [Date.now() - 1, String(Date.now() - 1), Date.now() + 60_000, 0, null, undefined, "never"];
  expect(expired.map((validTo) => isCardExpired({ validTo }))).toEqual([
    ...[true, true],
    ...[false, false, false, false, false],
  ]);
});

test("clears the cards of both banks, and single ones", async () => {
  const { site, bus, close } = await openBus({
    controllers: [{ address: 2, serial: 1, twoBanks: true }],
  });
  const controller = site.controller(2);
  for (let card = 1; card <= 12; card++) controller.put(`A0000${card.toString(16)}`);
  const progress = { update: vi.fn() };
  const cleared = await clearIdentifiers(2, HEADER_BYTE, false, true, 10, progress, bus.line);
  expect(String(cleared)).toBe("OK::CLEAR_CONTROLLER_IDS_PROC_DONE_OK");
  expect(progress.update.mock.calls.flat()).toEqual([4, 4, 2]);
  expect([0, 1].map((bank) => controller.cards(bank).map((card) => card.cell))).toEqual([
    [10, 11],
    [10, 11],
  ]);
  await clearIdentifierByAddres(2, HEADER_BYTE, false, true, 80, bus.line);
  expect([0, 1].map((bank) => controller.cards(bank).map((card) => card.cell))).toEqual([[11], [11]]);
  expect(site.complaints).toEqual([]);
  await close();
});

test("repeats a failed write in both banks, and gives up in the end", async () => {
  const line = lineAnswering("00", "55", "55");
  expect((await clearIdentifiers(2, HEADER_BYTE, true, true, 3, undefined, line)).status).toBe("OK");
  expect(line.requests.map(({ payload }) => payload.subarray(0, 5).toString("hex"))).toEqual([
    ...["00a00c00c0", "01a00c00c0"],
    ...["00a00c00c0", "01a00c00c0"],
  ]);

  const refusing = lineAnswering("00");
  const refused = await clearIdentifiers(2, HEADER_BYTE, false, false, 8, undefined, refusing);
  expect(String(refused)).toBe("ERROR::CLEAR_CONTROLLER_IDS_PROC_DONE_ERROR");
  expect(refusing.requests).toHaveLength(6);
});
