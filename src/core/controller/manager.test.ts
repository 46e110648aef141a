/*
 * Checks how the manager of one converter's controllers loads them from the tables, merges what a
 * scan of the bus has found, hands them out in turn and takes in new ones. The suite runs inside
 * onBothEngines, and its tests store real rows and read the outcome from the live objects in
 * listMap. They mostly follow one path: store rows, sync to load them, then
 * syncControllerListByScan to give them an address, since a loaded controller isn't served before
 * a scan has found it. models, converterId and manager are shared by the tests and set anew before
 * each of them, so a helper works with whatever they hold when it is called.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { onBothEngines } from "../../../test/support/database.ts";
import { useSettings } from "../../../test/support/settings.ts";
import type { Models } from "../../models/registry.ts";
import { failure, isOk, ok } from "../../utils/response.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import { ControllerManager } from "./manager.ts";
import type { Controller, Passport, ScanRecord } from "./types.ts";

vi.spyOn(console, "log").mockImplementation(() => {});

const flags = {
  isDoubleMode: false,
  isWeigandMode: false,
  isJoinMode: false,
  hasTwoBanks: false,
  hasNewEvents: false,
};

/**
 * One answer of a scan: a controller that has sent its passport. The facts are spread last, so
 * they win over the defaults. An address without a readable passport has a failure in its place,
 * as in the test with the silent one.
 */
const at = (idOnBus: number, serial: number, facts: Partial<Passport> = {}): ScanRecord => ({
  idOnBus,
  passport: ok("", {
    serial,
    type: "W-2T Net",
    memorySizeBits: 512,
    flags,
    firmwareVersion: "3.7",
    lastWrittenAddres: 0,
    lastReadAddress: 0,
    ...facts,
  }),
});

const line = { name: "Gate", state: "ACTIVE", address: "10.0.0.5", port: 1000, connType: "TCP" };
const card = { accessType: "{}", statusFlags: "{}" };
/**
 * The table keeps times of day in milliseconds since midnight: 28,800,000 is 8 hours and
 * 64,800,000 is 18. The loaded controller has to show them as "08:00" and "18:00".
 */
const zone = { number: 1, days: 31, from: 28_800_000, to: 64_800_000, active: true, mode: 1 };

onBothEngines((database) => {
  let models: Models;
  let converterId: number;
  let manager: ControllerManager;

  // Stores a controller of the current converter and answers its id. The fields come last and
  // replace the defaults. The address 9 in the row is no proof of where the controller is now:
  // tests that need it served run a scan.
  const store = async (serial: string, fields: object = {}): Promise<number> => {
    const row = {
      type: "W-2T Net",
      serial,
      idOnBus: 9,
      inverseDirection: false,
      state: "ACTIVE",
      converterId,
    };
    return (await models.Controller.table.insert({ ...row, ...fields })).id;
  };
  // A second manager on the same tables knows only what was stored, just like a server that has
  // started again.
  const newManager = () =>
    new ControllerManager(converterId, { models, accessGate: new AccessGateWayClass(models) });
  // Serials are compared as text, because a loaded controller has its serial as a string and one
  // that only a scan has found has a number. The cast hides a miss: a test that looks for an
  // absent controller fails at the first property it reads.
  const find = (serial: string | number) =>
    [...manager.listMap.values()].find(({ props }) => String(props.serial) === String(serial)) as Controller;
  // One step of the cursor. It answers undefined at the end of a round, and the step after that
  // begins at the front again; it is undefined at once when nobody can be served.
  const lap = () => manager.getNextActiveController()?.props.serial;

  beforeEach(async () => {
    models = database.models;
    await models.Controller.empty();
    converterId = (await models.Converter.table.insert(line)).id;
    manager = newManager();
  });

  describe("the load", () => {
    test("reads zones, waiting cards and the clear flag of all controllers", async () => {
      // Only the first has zones, a clear flag and a pointer, while both have a waiting card. So
      // it shows when rows end up with the wrong controller.
      const first = await store("1", { clearMemory: true, readEventPointer: 64 });
      const second = await store("2");
      await models.ModePeriods.table.insert({ ...zone, cntrlId: first });
      const identifier = await models.Identifier.table.insert({ number: "0000001A2B3C", pinCode: 1234 });
      for (const controllerId of [first, second])
        await models.ControllerAction.table.insert({ ...card, controllerId, identifierId: identifier.id });

      expect(String(await manager.sync())).toBe("OK::Sync controllers list done");
      const { props, info, resources, clearFlags, status } = find(1);
      expect(status).toBe("OFFLINE");
      expect(info.readEventPointer).toBe(64);
      expect(clearFlags.isHaveToReset()).toBe(true);
      expect(props.modePeriods).toMatchObject([{ days: 31, from: "08:00", to: "18:00", mode: 1 }]);
      expect(find(2).props.modePeriods).toBeUndefined();
      const waiting = resources.identifiersActionsList.list();
      expect(waiting).toMatchObject([
        { idClass: { props: { id: identifier.id, number: { string: "0000001A2B3C" } } } },
      ]);
      // The identifier was stored with a pin code, which must not travel along in the list of
      // waiting cards.
      expect(JSON.stringify(waiting)).not.toContain("pinCode");
    });

    test("keeps the objects when the line returns, and lets those go that moved away", async () => {
      const id = await store("1");
      const other = await store("2");
      await manager.sync();
      await manager.syncControllerListByScan([at(2, 1), at(3, 2), at(4, 77)]);
      const controller = find(1);
      // This flag is set on the object alone. It would be gone if the next sync built a new object
      // from the row.
      controller.invokeIdentifiersFlag = true;
      models.Evacuation.end([controller.props.device]);
      controller.setOnlineState();
      await models.Controller.table.update({ name: "Gate" }, { id });
      await models.Controller.table.delete({ id: other });

      manager.leaveBus();
      await manager.sync();
      // The second is dropped because its row was deleted. The stranger 77 never had a row and
      // stays.
      expect([...manager.listMap.values()].map(({ props }) => props.serial)).toEqual(["1", 77]);
      // The very same object, not an equal one: a JournalStore or Runs holds on to the controller
      // it was made with and would go on working with an outdated one.
      expect(find(1)).toBe(controller);
      expect(controller).toMatchObject({
        status: "OFFLINE",
        invokeIdentifiersFlag: true,
        fireOffPending: true,
      });
      expect(controller.props).toMatchObject({ name: "Gate", idOnBus: null });
      expect(controller.info.flags).toBeUndefined();
    });

    test("may end after the scan that has found its controllers", async () => {
      await store("1");
      // The scan is started first and may meet serial 1 before its row is loaded. There must still
      // be one entry, with the serial from the row and the address from the scan.
      await Promise.all([manager.syncControllerListByScan([at(2, 1)]), manager.sync()]);
      expect([...manager.listMap.values()].map(({ props }) => [props.serial, props.idOnBus])).toEqual([
        ["1", 2],
      ]);
    });

    test("fails as a whole when a table can't be read", async () => {
      await store("1");
      vi.spyOn(models.ModePeriods.table, "findAll").mockRejectedValueOnce(new Error("locked"));
      expect(await manager.sync()).toMatchObject({ status: "ERROR", data: "locked" });
      // No controller is listed without its zones: one failed table leaves the list empty,
      // although the controllers themselves could be read.
      expect(manager.listMap.size).toBe(0);
    });
  });

  describe("a scan", () => {
    test("makes stored controllers servable and lists the others apart", async () => {
      const id = await store("4682");
      await manager.sync();
      expect(lap()).toBeUndefined();
      const silent = { idOnBus: 5, passport: failure("ERROR_PATH_NOT_FOUND", "") };
      // Of the four answers two count. The silent address has no passport, and a serial of 0 is
      // not listed either.
      await manager.syncControllerListByScan([at(2, 4682), at(3, 77), silent, at(6, 0)]);
      expect(manager.listMap.size).toBe(2);
      expect(find(4682)).toMatchObject({
        props: { id, idOnBus: 2 },
        info: { firmwareVersion: "3.7", idntifiersMaxQty: 488, identifiersQtyInMap: 0 },
      });
      const stranger = find(77);
      expect(stranger).toMatchObject({ status: "NOT_IN_SYSTEM", props: { idOnBus: 3, inSystem: false } });
      expect(stranger.props.id).toBeGreaterThanOrEqual(260);
      expect(stranger.props.id).toBeLessThan(450);
      // The stranger is listed but not served, so each round consists of 4682 alone.
      expect([lap(), lap(), lap()]).toEqual(["4682", undefined, "4682"]);
    });

    test("keeps what we count ourselves", async () => {
      const controllerId = await store("1");
      const { id } = await models.Identifier.table.insert({ number: "0000001A2B3C" });
      const slot = { memoryFrom: 0, memoryTo: 7, updateTime: 0, configIdentifier: "" } as const;
      await models.ControllerMemory.table.insert({ ...slot, controllerId, identifierId: id });
      await manager.sync();
      // The passport of the next scan says 0 for lastReadAddress. It must not set back the
      // pointer, which JournalStore moves on as it stores events.
      Object.assign(find(1).info, { readEventPointer: 8, identifiersQty: 4 });
      await manager.syncControllerListByScan([at(2, 1)]);
      expect(find(1).info).toMatchObject({ readEventPointer: 8, identifiersQty: 4, identifiersQtyInMap: 1 });
    });

    test("finds who has got the command into evacuation that was meant for another one", async () => {
      for (const serial of ["1", "2"]) await store(serial);
      await manager.sync();
      models.Evacuation.begin([find(1).props.device]);
      const { evacuatedAddress } = find(1);
      // The command went to the address where the first was believed to be. Now the first turns up
      // at 5 and the second at that address, so it is the second that counts as opened.
      await manager.syncControllerListByScan([at(5, 1)]);
      await manager.syncControllerListByScan([at(evacuatedAddress ?? 0, 2)]);
      expect(find(2).isCommandedOpen).toBe(true);
      models.Evacuation.end();
    });

    test("doesn't hand on the end of an earlier fire to who is open at the address of a dead one", async () => {
      for (const serial of ["1", "2"]) await store(serial);
      await manager.sync();
      models.Evacuation.end([find(1).props.device]);
      models.Evacuation.begin([find(2).props.device]);
      await manager.syncControllerListByScan([at(find(1).evacuatedAddress ?? 0, 2)]);
      // The first still had an end of fire to be told. Had the second taken that over with the
      // address, it would work against the evacuation that has just begun for it.
      expect(find(2)).toMatchObject({ isCommandedOpen: true, fireOffPending: false });
      models.Evacuation.end();
    });

    test("gives one address to one controller, before it waits for anything", async () => {
      for (const serial of ["1", "2", "3"]) await store(serial);
      await manager.sync();
      await manager.syncControllerListByScan([at(2, 1), at(3, 2), at(4, 3)]);
      for (const serial of [1, 2, 3]) find(serial).setOnlineState();
      // Not awaited on purpose. The expectations below run before anything behind the merge's
      // first wait can, so they see only what it does at once. The first two swap addresses, and
      // the third loses its own to the stranger 99 and goes offline.
      const merged = manager.syncControllerListByScan([at(3, 1), at(2, 2), at(4, 99)]);
      expect([1, 2, 3].map((serial) => find(serial).props.idOnBus)).toEqual([3, 2, null]);
      expect([1, 2, 3].map((serial) => find(serial).status)).toEqual(["ONLINE", "ONLINE", "OFFLINE"]);
      await merged;
    });

    test("never takes a stored id for a found controller", async () => {
      // Found controllers get ids from 260 to 449. These rows take 260 to 448, which leaves 449
      // for the first one, and the others go on from 1,000,000. The manager below belongs to
      // another converter and never loads these rows, so its own list can't tell it which ids are
      // taken.
      const others = Array.from({ length: 189 }, (_, index) => store(`other ${index}`, { id: 260 + index }));
      await Promise.all(others);
      manager = new ControllerManager(-1, { models, accessGate: new AccessGateWayClass(models) });
      await manager.syncControllerListByScan([at(2, 1), at(3, 2), at(4, 3)]);
      expect([1, 2, 3].map((serial) => find(serial).props.id)).toEqual([449, 1_000_000, 1_000_001]);
    });
  });

  describe("the cursor", () => {
    test("passes over who waits for repair and who is switched off", async () => {
      for (const serial of ["1", "2", "3"]) await store(serial);
      await store("4", { state: "DISACTIVE" });
      await manager.sync();
      await manager.syncControllerListByScan([at(2, 1), at(3, 2), at(4, 3), at(5, 4)]);
      find(2).setRepairState("ERROR_TIMEOUT", "");
      expect([lap(), lap(), lap(), lap()]).toEqual(["1", "3", undefined, "1"]);
      // With true the round starts over: the last step gave "1", so a plain one would go on to
      // "3".
      expect(manager.getNextActiveController(true)?.props.serial).toBe("1");
      manager.stop();
    });

    test("follows the live list", async () => {
      for (const serial of ["1", "2", "3"]) await store(serial);
      await manager.sync();
      await manager.syncControllerListByScan([at(2, 1), at(3, 2), at(4, 3)]);
      expect(lap()).toBe("1");
      await manager.delete(String(find(2).props.id));
      await manager.add({ serial: 5, type: "W-2T Net", idOnBus: 6 });
      // The round goes on behind "1" in the changed list: the deleted one is passed over, and the
      // one just added still gets its turn in this round.
      expect([lap(), lap(), lap()]).toEqual(["3", "5", undefined]);
    });
  });

  describe("adding", () => {
    test("turns a found controller into one of the system, with its passport", async () => {
      await manager.syncControllerListByScan([at(2, 4682)]);
      // The address comes as text, past the type check, and has to end up as the number 2.
      const request = { serial: 4682, type: "W-2T Net", idOnBus: "2" as never, modePeriods: [zone] };
      const added = await manager.add(request);
      expect(added).toMatchObject({ status: "OK", isNew: true });
      expect(manager.listMap.size).toBe(1);
      expect(find(4682)).toMatchObject({
        status: "OFFLINE",
        props: { idOnBus: 2, inSystem: true, modePeriods: [{ from: "08:00" }] },
        info: { flags, firmwareVersion: "3.7" },
      });
    });

    test("brings the waiting cards of a controller that moves here", async () => {
      const controllerId = await store("1");
      const { id } = await models.Identifier.table.insert({ number: "0000001A2B3C" });
      await models.ControllerAction.table.insert({ ...card, controllerId, identifierId: id });
      const { id: here } = await models.Converter.table.insert(line);
      // This manager has loaded nothing, so the waiting card can only come in through add itself.
      // The serial is already stored under the other converter, hence isNew is false.
      manager = new ControllerManager(here, { models, accessGate: new AccessGateWayClass(models) });
      const added = await manager.add({ serial: "1", type: "W-2T Net", idOnBus: 3 });
      expect(added.isNew).toBe(false);
      expect(find(1).resources.identifiersActionsList.list()).toHaveLength(1);
    });

    test("has the memory of a controller cleared, also when the server ends before all is stored", async () => {
      useSettings({ controller_auto_clear_after_add: true });
      // Storing the zones fails after the controller was accepted. The clear flag has to be in the
      // table by then, or the manager that starts next would not know of it.
      vi.spyOn(models.ModePeriods, "createUpdate").mockRejectedValueOnce(new Error("away"));
      const request = { serial: 1, type: "W-2T Net", idOnBus: 2, modePeriods: [zone] };
      expect(isOk(await manager.add(request))).toBe(false);
      manager = newManager();
      await manager.sync();
      expect(find(1).clearFlags.isHaveToReset()).toBe(true);
    });

    test("refuses a serial that another type has", async () => {
      await store("1");
      const added = await manager.add({ serial: "1", type: "Pantak", idOnBus: 3 });
      expect(added.status).toBe("ERROR_INVALID_DATA");
      // If the controller were accepted, the left side would be true and not 0, so this one line
      // checks both the refusal and the empty list.
      expect(isOk(added) || manager.listMap.size).toBe(0);
    });
  });
});
