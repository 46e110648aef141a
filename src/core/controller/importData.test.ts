/*
 * Checks how the cards and events that a door already holds are taken over, with a simulated
 * controller and one sqlite database for the whole file. The tests on raw cells lay bytes into the
 * simulated memory, run CardImport directly and compare slot rows, cards and waiting actions. The
 * two on a driven site let a converter do the work from its maintenance queue and wait until
 * controller.maintenance is cleared. As the database outlives each test, converters, cards and
 * waiting events are deleted before the next.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type ControllerOptions, startSite } from "../../../simulator/index.ts";
import { openBus } from "../../../test/support/bus.ts";
import { emptyDatabase } from "../../../test/support/database.ts";
import { controllerOf, driveSite, idleConverter, listController } from "../../../test/support/devices.ts";
import { openModels } from "../../models/database/open.ts";
import type { Models } from "../../models/registry.ts";
import { CardImport } from "./cardImport.ts";
import type { Controller } from "./controller.ts";
import { log } from "./log.ts";

// The driver reads it when it is loaded.
vi.hoisted(() => {
  // Imports are evaluated before the body of a module, so a plain assignment would come too late.
  // vi.hoisted runs ahead of them.
  process.env.CONVERTER_POLLING_INERVAL = "10";
});

/**
 * Address of the first card cell. Slot rows count from here and not from zero: cell 5 has
 * memoryFrom 40 and lies at 192 + 40 = 232.
 */
const CARDS = 0xc0;

let models: Models;

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  models = await openModels(engine);
  // Vitest runs a function returned from beforeAll as the teardown. The connection is closed
  // first, so that nothing holds the database when it is dropped.
  return async () => {
    await models.connection.close();
    await drop();
  };
});

beforeEach(async () => {
  // Each drive numbers its events anew.
  for (const { table } of [models.Converter, models.Identifier, models.WaitingAccessEvent])
    await table.delete();
});

/** A door that holds these cells, given in hexadecimal, and the controller that knows nothing of them. */
async function door(cells: string[], options: Partial<ControllerOptions> = {}) {
  const { site, bus, close } = await openBus({ controllers: [{ address: 2, serial: 100, ...options }] });
  const [simulated] = site.controllers;
  if (!simulated) throw new Error("There is no controller");
  const memory = simulated.memory(0xa0, 0);
  memory.write(cells.join(""), CARDS, "hex");
  // The pointer to the end of the cells has to agree with what was written, as it bounds the scan.
  // Two hex digits make a byte, so nine cells of 8 bytes give 192 + 72 = 264.
  memory.writeUInt16BE(CARDS + cells.join("").length / 2, 0xbe);
  const line = { address: "127.0.0.1", port: site.port, connType: "TCP", state: "ACTIVE" };
  const { id: converterId } = await models.Converter.table.insert(line);
  const row = { serial: "100", type: "W-2T Net", converterId, idOnBus: 2, inverseDirection: false };
  const { id } = await models.Controller.table.insert(row);
  const controller = listController(idleConverter(models, { id: converterId }), { ...row, id });
  const { twoBanks = false, wiegand = false, x2 = false } = options;
  // No info read runs here, so the flags are set by hand. They come from the same options as the
  // simulated controller, so that both sides agree on the layout of a cell.
  const flags = { hasTwoBanks: twoBanks, isWeigandMode: wiegand, isDoubleMode: x2 };
  controller.info = { memorySizeBits: 512, flags: { ...flags, isJoinMode: false, hasNewEvents: false } };
  // Each call begins with a new CardImport, so an earlier pass shows just in the tables, the
  // controller and the door's memory.
  const read = async () => {
    const cards = new CardImport();
    await cards.goOn(controller, bus, () => {});
    return String(cards);
  };
  return { site, memory, controller, read, close };
}

/** The number of the card in each cell, as our tables have it. */
async function placesOf({ props }: Controller): Promise<Record<number, string>> {
  // A row whose card can't be found gives an empty string instead of dropping out, so the
  // comparison would show it.
  const rows = await models.ControllerMemory.table.findAll({ controllerId: props.id });
  const cards = await models.Identifier.table.byId(rows.map(({ identifierId }) => identifierId));
  return Object.fromEntries(
    rows.map(({ identifierId, memoryFrom }) => [memoryFrom, cards.get(identifierId ?? 0)?.number ?? ""]),
  );
}

const stored = async () =>
  (await models.Identifier.table.findAll()).map(({ number, active, modeType }) => [number, active, modeType]);

const EMPTY = "55".repeat(8);

test("the cards of a door are taken over, and none goes on opening it that must not", async () => {
  // The first six bytes of a cell are the number, lowest byte first: 8A44C2000000 is the card
  // 000000C2448A. Two more bytes follow, and the last of them is looked at again in the waiting
  // list below.
  const known = "8A44C200000020FF";
  const removed = "0B0B0B00000020FF";
  const switchedOff = "0C0C0C0000002003";
  const unknown = "0D0D0D00000022FF";
  const long = "F6E5D4C3B2A100FF";
  // Differs from the card before in its sixth byte alone. If fewer bytes were compared, the two
  // would pass for one card.
  const likeLong = "F6E5D4C3B2A200FF";
  const notYetValid = "0E0E0E0000002000";
  const cells = [known, removed, switchedOff, unknown, EMPTY, long, likeLong, notYetValid, known];
  const { controller, memory, read, site, close } = await door(cells);
  const { Identifier, ControllerMemory } = models;
  const cards = await Identifier.table.insertAll([
    { number: "000000C2448A", active: 1, modeType: 5 },
    { number: "0000000B0B0B", active: 2, modeType: 5 },
    { number: "0000000C0C0C", active: 0, modeType: 5 },
    { number: "A1B2C3D4E5F6", active: 1, modeType: 3 },
    { number: "0000000E0E0E", active: 1, modeType: 3 },
    { number: "0000000F0F0F", active: 1, modeType: 5 },
  ]);
  const rule = { accessTypeSource: "ever", activePeriodMask: null } as const;
  // Places are relative to the first cell and include their last byte: cell 7 runs from 56 to 63.
  const slot = (card: number, cell: number) => ({
    identifierId: cards[card]?.id ?? 0,
    controllerId: controller.props.id,
    memoryFrom: cell * 8,
    memoryTo: cell * 8 + 7,
    configIdentifier: rule,
  });
  // One has left its cell without us.
  await ControllerMemory.addSlots([slot(5, 4), slot(4, 7)]);

  // Nine cells are scanned. The empty one isn't counted but the repeated card is, which makes 8.
  // The 488 is the room for cells of 8 bytes: from 192 they reach up to 4096.
  expect(await read()).toBe("FOUND: [8] SCAN: [9/488]");
  // Offset 32 is missing although a row was stored for it, because that cell is empty. Offset 64
  // is missing because its card already has its place at 0.
  expect(await placesOf(controller)).toEqual({
    0: "000000C2448A",
    8: "0000000B0B0B",
    16: "0000000C0C0C",
    24: "0000000D0D0D",
    40: "A1B2C3D4E5F6",
    48: "A2B2C3D4E5F6",
    56: "0000000E0E0E",
  });
  // The second cell of the repeated card, at 8 * 8 = 64, is emptied in the door itself. Otherwise
  // the card would still open it after its one known cell was cleared.
  expect(memory.toString("hex", CARDS + 64, CARDS + 72)).toBe(EMPTY);
  // A row that already matched its cell keeps the rule it was stored with.
  const [kept] = await ControllerMemory.table.findAll({ identifierId: cards[4]?.id });
  expect(kept?.configIdentifier).toEqual(rule);
  // Known cards keep their active value whatever the door holds, and the two unknown ones are
  // added as active. The cell changes the modeType of A1B2C3D4E5F6 from 3 to 5, while
  // 0000000E0E0E, whose cell ends in 00, keeps its 3.
  expect(await stored()).toEqual([
    ["000000C2448A", 1, 5],
    ["0000000B0B0B", 2, 5],
    ["0000000C0C0C", 0, 5],
    ["A1B2C3D4E5F6", 1, 5],
    ["0000000E0E0E", 1, 3],
    ["0000000F0F0F", 1, 5],
    ["0000000D0D0D", 1, 1],
    ["A2B2C3D4E5F6", 1, 5],
  ]);
  const waiting = controller.resources.identifiersActionsList.list();
  // A deletion shows as true, and any other action as the last byte of the cell it will write. So
  // the removed card is to leave the door, and the one switched off gets 0 in place of its 03.
  expect(
    waiting.map(({ idClass }) => [idClass.props.id, idClass.statusFlag.delete ?? idClass.getRaw()[7]]),
  ).toEqual([
    [cards[1]?.id, true],
    [cards[2]?.id, 0],
  ]);
  expect(site.complaints).toEqual([]);
  await close();
});

// An x2 cell has four bytes, three of them the number, so the second card is at offset 4. A
// Wiegand number isn't reversed: 0000A2C2448A stays as it is.
test.each([
  ["x2 cells", { x2: true }, ["8A44C2FF", "0D0D0D01"], { 0: "000000C2448A", 4: "0000000D0D0D" }],
  ["Wiegand codes", { wiegand: true }, ["0000A2C2448A00FF"], { 0: "0000A2C2448A" }],
])("%s are read as they are written", async (_, options, cells, places) => {
  const { controller, read, close } = await door(cells, options);
  await read();
  expect(await placesOf(controller)).toEqual(places);
  // A second pass over the same cells must change nothing.
  await read();
  expect(await placesOf(controller)).toEqual(places);
  await close();
});

test("cells that can't be read keep their rows, and too many of them end it", async () => {
  const cells = Array.from(
    { length: 100 },
    (_, index) => `${(index + 1).toString(16).padStart(2, "0")}0A0A00000020FF`,
  );
  const { controller, read, site, close } = await door(cells);
  await read();
  const places = await placesOf(controller);
  expect(Object.keys(places)).toHaveLength(100);
  const [first] = await models.Identifier.table.findAll({ number: "0000000A0A01" });
  // With another number on the card of cell 0, its row shows whether the cell was read: a good
  // read would bring back 0000000A0A01.
  await models.Identifier.table.update({ number: "00000077" }, { id: first?.id ?? 0 });
  // The pointer comes first.
  site.fault("late", { ms: 0 });
  // The undelayed answer lets the pointer through, and the three broken ones use up the tries for
  // the first block. A block has six cells, so 100 - 6 = 94 are found.
  site.fault("broken", { times: 3 });
  expect(await read()).toBe("FOUND: [94] SCAN: [100/488]");
  expect(Object.values(await placesOf(controller))).toContain("00000077");
  // The last cells fail as well, and end nothing.
  site.fault("late", { times: 17, ms: 0 });
  // The 17 good answers are the pointer and 16 blocks, or 96 cells. The block that fails holds the
  // last four.
  site.fault("broken", { times: 3 });
  expect(await read()).toBe("FOUND: [96] SCAN: [100/488]");
  site.fault("late", { ms: 0 });
  // Nine broken answers spoil three blocks in a row, which ends the import. The third begins at
  // cell 12, hence address 192 + 12 * 8 = 288.
  site.fault("broken", { times: 9 });
  await expect(read()).rejects.toMatchObject({
    status: "ERROR_INVALID_HANDLE",
    message: "Controller S/N [100]: read cards memory failed at address [288]",
  });
  // Not even an import that was broken off takes rows away.
  expect(Object.keys(await placesOf(controller))).toHaveLength(100);
  await close();
});

test("a door that was in use elsewhere brings its whole journal along, each record once", async () => {
  const site = await startSite({ controllers: [{ address: 2, serial: 100 }] });
  const simulated = site.controller(2);
  for (const card of ["0A0A01", "0B0B0B"]) simulated.put(card);
  await models.Identifier.table.insert({ number: "0000000B0B0B", active: 2 });
  for (let passage = 0; passage < 20; passage++) simulated.badge("0A0A01", "in");
  // The other server has read it all.
  const registers = simulated.memory(0xd0, 0);
  // Copies the two bytes at 0x08 over those at 0x0a. With both pointers equal, the driver finds no
  // new events among the first 20 passages.
  registers.copyWithin(0x0a, 0x08, 0x0a);
  const converter = await driveSite(models, site);
  simulated.badge("0A0A01", "out");
  const controller = controllerOf(converter, 100);
  const { id } = controller.props;
  const count = () => models.ControllerEvent.table.count({ controller_id: id });
  // One passage leaves two events, so these are from the last one alone. The 20 before it account
  // for the 40 that the import creates.
  await vi.waitFor(async () => expect(await count()).toBe(2), 5000);

  const journal = vi.spyOn(log, "report");
  const ask = () =>
    converter.commands.queueControllerMaintenance(id, "import", { cards: true, events: true });
  expect(ask()).toMatchObject({ status: "OK" });
  // The first request still stands, so a second one is refused instead of being queued behind it.
  expect(ask()).toMatchObject({ status: "ERROR_BUSY", data: { busy: true } });
  await vi.waitFor(() => expect(controller.maintenance).toBeUndefined(), 10_000);
  // The two events that polling had stored aren't stored again: 2 + 40 makes the whole journal.
  expect(await count()).toBe(simulated.events().length);
  expect(journal).toHaveBeenCalledWith(
    "IMPORT_ALL_DATA",
    "CONTROLLER_READ_ALL_DATA_OK",
    " S/N: [100] CARDS: [FOUND: [2] SCAN: [2/488]] EVENTS: [CREATED: [40] FROM: [RING]]",
  );
  expect(controller.props.eventQty).toBe(simulated.events().length);
  // The import finds both cards, but 0B0B0B is marked as removed in the table. It is taken out of
  // the door by a later write, hence the wait.
  await vi.waitFor(() => expect(simulated.cards().map(({ number }) => number)).toEqual(["0A0A01"]), 5000);
  await converter.dispose();
  await site.stop();
  expect(site.complaints).toEqual([]);
});

test("a door where people pass all the time is read back up to the beginning, and each failure is told", async () => {
  const site = await startSite({ controllers: [{ address: 2, serial: 200 }] });
  const simulated = site.controller(2);
  const converter = await driveSite(models, site);
  const controller = controllerOf(converter, 200);
  const { id } = controller.props;
  // New events keep coming during the import, so the end of the journal moves while it is read.
  const passages = setInterval(() => simulated.badge("0A0A01", "in"), 100);
  const read = async (options: object) => {
    // It may be getting its hours.
    await vi.waitFor(() => expect(controller.busy).toBeNull(), 8000);
    const queued = converter.commands.queueControllerMaintenance(id, "import", options);
    expect(queued).toMatchObject({ status: "OK" });
    await vi.waitFor(() => expect(controller.maintenance).toBeUndefined(), 8000);
  };
  const done = vi.spyOn(log, "report");
  await read({ events: true });
  expect(done).toHaveBeenCalledWith("IMPORT_ALL_DATA", "CONTROLLER_READ_ALL_DATA_OK", expect.anything());
  clearInterval(passages);

  const failed = vi.spyOn(log, "reportFault");
  // The converter makes its own CardImport, so the method is replaced on the prototype.
  vi.spyOn(CardImport.prototype, "goOn").mockRejectedValue(new Error("no cards"));
  for (let time = 1; time <= 2; time++) {
    await read({ cards: true });
    // The count grows with each round, so a repeated failure is reported again. The second round
    // could not be queued if the first had left controller.maintenance set.
    expect(failed).toHaveBeenCalledTimes(time);
  }
  const text = "Read all controller data: no cards::UNEXPTED_ERROR S/N: [200]";
  expect(failed).toHaveBeenLastCalledWith("MAINTENANCE", text);
  vi.restoreAllMocks();
  await converter.dispose();
  await site.stop();
  expect(site.complaints).toEqual([]);
});
