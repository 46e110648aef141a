import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { dataOf } from "../../test/support/results.ts";
import { useSettings } from "../../test/support/settings.ts";
import { insertSite } from "../../test/support/site.ts";
import type { NewControllerEvent } from "./controllerEvent.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let ControllerEvent: Models["ControllerEvent"];
  const button = { type: "EVENT_OPENED_WITH_BUTTON", type_num: 0, addrInBank: 0, time: 1, controller_id: 1 };

  beforeAll(() => insertSite(database.models));
  beforeEach(async () => {
    ({ ControllerEvent } = database.models);
    await ControllerEvent.empty();
  });
  afterEach(() => void vi.restoreAllMocks());

  function events(quantity: number): NewControllerEvent[] {
    return Array.from({ length: quantity }, (_, position) => ({
      ...button,
      addrInBank: position,
      time: position,
    }));
  }

  test("zero is a value, and an event without a card has a number all the same", async () => {
    const [stored] = dataOf(await ControllerEvent.pushBatch([{ ...button, direction: 0, code: "" }]));
    expect(stored).toMatchObject({ id: expect.any(Number), code: "000000000000", direction: 0, flags: null });
    expect(await ControllerEvent.table.find()).toEqual([stored]);
  });

  test.each([
    [{ type: "" }, "'type' is null or empty"],
    [{ time: undefined }, "'time' is null or empty"],
    [{ direction: -1 }, "'direction' is null or empty"],
    [{ gmtOffsetId: -1 }, "'gmtOffset' is null or empty"],
  ])("one event with %j keeps a long batch out", async (fault, reason) => {
    const batch = [...events(600), { ...button, ...fault } as NewControllerEvent];
    expect(await ControllerEvent.pushBatch(batch)).toMatchObject({
      status: "ERROR_INVALID_DATA",
      message: expect.stringContaining(reason),
    });
    expect(await ControllerEvent.table.count()).toBe(0);
  });

  test("finds the stored events that were read from the same cells", async () => {
    await ControllerEvent.pushBatch(events(400));
    const cells = Array.from({ length: 301 }, (_, cell) => cell);
    const found = dataOf(await ControllerEvent.findImportCandidates(1, cells, 10, 300));
    expect(found).toHaveLength(291);
    expect(found[0]).toEqual({
      id: expect.any(Number),
      addrInBank: 10,
      type_num: 0,
      direction: null,
      code: "000000000000",
      time: 10,
    });
    expect(await ControllerEvent.findImportCandidates(1, [], 0, 9)).toMatchObject({ status: "OK", data: [] });
    expect(await ControllerEvent.findImportCandidates(1, [1], 0, null)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  });

  test("pages through one controller's journal, the newest first unless told otherwise", async () => {
    await ControllerEvent.pushBatch([...events(2), { ...button, type: "EVENT_FIRE", code: "00000000000A" }]);
    const query = { limit: 2, offset: 0, order: [], whereLike: "" };
    expect(await ControllerEvent.readAllEvents(1, query)).toMatchObject({
      data: { recordsTotal: 3, recordsFiltered: 3, data: [{ type: "EVENT_FIRE" }, { addrInBank: 1 }] },
    });
    const fire = { ...query, whereLike: "FIRE" };
    expect(await ControllerEvent.readAllEvents(1, fire)).toMatchObject({
      data: { recordsTotal: 3, recordsFiltered: 1, data: [{ code: "00000000000A" }] },
    });
    const sorted = {
      ...query,
      order: [
        ["code", "desc"],
        ["time", "asc"],
      ],
    };
    expect(await ControllerEvent.readAllEvents(1, sorted)).toMatchObject({
      data: { data: [{}, { time: 0 }] },
    });
    expect(await ControllerEvent.readAllEvents(1, { ...query, offset: 3 })).toMatchObject({
      status: "ERROR_NOT_FOUND",
      data: { recordsTotal: 3, recordsFiltered: 3, data: [] },
    });
  });

  test("deletes a journal of any length, the oldest rows first", async () => {
    await ControllerEvent.pushBatch(events(5001));
    expect(await ControllerEvent.deleteAllEvents(1)).toMatchObject({ status: "OK", data: 1 });
    expect(await ControllerEvent.deleteAllEvents(1)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  test("keeps the newest rows when it is rotated", async () => {
    await ControllerEvent.pushBatch(events(5003));
    useSettings({ rotation_evnt_size: 0 });
    expect(await ControllerEvent.deleteForRotation()).toMatchObject({ status: "OK", data: 0 });
    useSettings({ rotation_evnt_size: 2 });
    expect(await ControllerEvent.deleteForRotation()).toMatchObject({ status: "OK" });
    expect(await ControllerEvent.table.find()).toMatchObject([{ time: 5001 }, { time: 5002 }]);
    expect(await ControllerEvent.deleteForRotation()).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  test("what a controller tells while its journal is cut is no failure", async () => {
    const { table } = ControllerEvent;
    const cut = table.deleteFirst.bind(table);
    vi.spyOn(table, "deleteFirst").mockImplementation(async (...which) => {
      await ControllerEvent.pushBatch(events(1));
      return cut(...which);
    });
    useSettings({ rotation_evnt_size: 2 });
    await ControllerEvent.pushBatch(events(5));
    expect(await ControllerEvent.deleteForRotation()).toMatchObject({ status: "OK" });
    expect(await ControllerEvent.deleteAllEvents(1)).toMatchObject({ status: "OK" });
  });
});
