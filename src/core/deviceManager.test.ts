/*
 * Exercises VantelDeviceMangager against a database that onBothEngines hands in and against
 * simulated sites on local sockets. Before each test the converter table is emptied and a new gate
 * and manager are built; afterwards the manager is stopped, which empties its pool. Converters
 * come in by three ways: rows written straight to the table and then loaded, createConverter, and
 * objects handed to cesspool like the finds of a device search. The assertions then compare pool,
 * table and reported log keys, because a change has to arrive in all of them. Timing against live
 * connections is bridged with vi.waitFor.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { ConnectionError } from "sequelize";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { type ControllerOptions, mixedControllers, startSite } from "../../simulator/index.ts";
import { onBothEngines } from "../../test/support/database.ts";
import { dataOf } from "../../test/support/results.ts";
import type { Models } from "../models/registry.ts";
import { AccessGateWayClass } from "./accessGatewayClass.ts";
import { type ConverterFields, ConvertorClass, type LineRecord } from "./converterClass.ts";
import { log } from "./deviceManager/log.ts";
import { VantelDeviceMangager } from "./deviceManager.ts";
import { ControllerTypeNum } from "./vantelTypes.ts";

// The driver reads it when it is loaded.
vi.hoisted(() => {
  // vi.hoisted runs ahead of the imports. A plain assignment at this place would come after the
  // imported modules have been evaluated, too late for a value read at load time.
  process.env.CONVERTER_POLLING_INERVAL = "10";
});

/** Nobody listens there, so that these lines fail at once. */
const tcp = { address: "127.0.0.1", port: 1, connType: "TCP", state: "ACTIVE" };
const usb = { address: "/dev/none", port: 230_400, connType: "SERIAL", state: "ACTIVE" };

onBothEngines((database) => {
  let models: Models;
  let accessGate: AccessGateWayClass;
  let manager: VantelDeviceMangager;
  // One spy serves all tests, so its calls have to be reset before each of them; otherwise
  // reported() would still list the keys of the previous test.
  const report = vi.spyOn(log, "report");

  beforeEach(async () => {
    models = database.models;
    await models.Converter.empty();
    report.mockReset();
    accessGate = new AccessGateWayClass(models);
    manager = new VantelDeviceMangager({ models, accessGate });
  });

  // Stopping clears the timers and the storing round that init starts and disposes of the pool's
  // converters, so nothing of one test goes on polling during the next.
  afterEach(() => manager.stop());

  // Writes rows behind the manager's back: the pool learns of them at the next init or
  // loadConvertersDB. The cast merely satisfies the parameter type of insertAll.
  const store = (...rows: object[]) => models.Converter.table.insertAll(rows as [typeof tcp]);
  const stored = (id: number) => models.Converter.table.findById(id);
  // A Map iterates in the order of insertion, and many tests below rely on that when they pick
  // converters by position.
  const members = () => [...manager.converter.workList.values()];
  const reported = () => report.mock.calls.map(([, key]) => key);

  /** Hands the pool a converter as the search for devices finds one. */
  async function find(
    line: Partial<LineRecord>,
    props: Partial<ConverterFields> = {},
    socket?: Socket,
  ): Promise<ConvertorClass> {
    const place = { num: 1, type: "TCP", address: tcp.address, port: tcp.port, client: "0.0.0.0" } as const;
    const found = new ConvertorClass({ models, accessGate }, { ...place, ...line }, {}, socket);
    // A line that came in from outside already has its open socket, so its client is started
    // before the pool gets the object.
    if (socket) await found.client?.start();
    // The id 300 is a wish, not a promise: when the pool has it in use already, the newcomer ends
    // up under another one. Tests that care about the id pass their own in props.
    await manager.cesspool(found, { id: 300, inSystem: false, ...props });
    return found;
  }

  describe("the start", () => {
    test("pauses the records of one USB port, since only a search can tell which device is there", async () => {
      // The first two rows agree in address and port and are therefore paused. The third is a USB
      // port of its own and the fourth a TCP line, so neither gets a mismatch.
      await store(usb, { ...usb, serial: "7" }, { ...usb, address: "/dev/other" }, tcp);
      await manager.init();
      expect(members().map(({ deviceMismatch }) => deviceMismatch?.serial)).toEqual([
        "",
        "",
        undefined,
        undefined,
      ]);
      const [first] = manager.converter.getlist();
      expect(first?.info).toMatchObject({ status: "DEVICE_MISMATCH", controllerQty: 0 });
    });

    test("waits for a database that is away for a moment", async () => {
      await store(tcp);
      const away = new ConnectionError(new Error("The database system is starting up"));
      // Each table fails exactly once, as init reads evacuations first and converters after that.
      // Both reads have to be repeated for init to end with the converter loaded.
      for (const { table } of [models.Evacuation, models.Converter])
        vi.spyOn(table, "findAll").mockRejectedValueOnce(away);
      await manager.init();
      expect(members()).toHaveLength(1);
    });

    test("gives two records with one serial number an object each, and loads nothing twice", async () => {
      await store({ ...tcp, serial: "7" }, { ...tcp, port: 2, serial: "7" });
      await manager.loadConvertersDB();
      const before = members();
      await manager.loadConvertersDB();
      expect(members()).toEqual(before);
      expect(members().map(({ line }) => line.port)).toEqual([1, 2]);
      await manager.reloadConverters();
      expect(members().map(({ props }) => props.serial)).toEqual(["7", "7"]);
      // toContain compares by identity: reloading disposes of the old objects and builds new ones,
      // even though the rows behind them are the same.
      expect(members()).not.toContain(before[0]);
    });
  });

  describe("adding a converter", () => {
    test("puts a found one into the system, which stays the same object and keeps its adapter", async () => {
      const found = await find(
        { type: "SERIAL", address: usb.address, port: usb.port },
        { serial: "A1", usbSerial: "A1" },
      );
      // The new record names no adapter, but the search has already read A1 from the port. That
      // value has to survive the null and reach the table, while the serial number of the record
      // replaces the found one.
      const { id } = dataOf(await manager.createConverter({ ...usb, serial: "00214", usbSerial: null }));
      expect(members()).toEqual([found]);
      expect(manager.converter.workList.get(id)).toBe(found);
      expect(found.props).toMatchObject({ id, inSystem: true, state: "ACTIVE", serial: "00214" });
      expect(await stored(id)).toMatchObject({ usbSerial: "A1", serial: "00214" });
    });

    test("refuses a place that is taken, unless another device has come to the USB port", async () => {
      const taken = { status: "ERROR_ALREADY_ASSIGNED" };
      await manager.createConverter(tcp);
      // The port arrives as text here. createConverter turns "1" into 1 before it looks for the
      // place, so this still collides with the record added above.
      expect(await manager.createConverter({ ...tcp, port: "1" as unknown as number })).toMatchObject(taken);
      await manager.createConverter({ ...usb, usbSerial: "A1" });
      expect(await manager.createConverter({ ...usb, usbSerial: "A1" })).toMatchObject(taken);
      // Same address and port, but adapter A2 instead of A1: that counts as another device, so a
      // second record for the port is accepted. With the TCP one this makes three members.
      expect(await manager.createConverter({ ...usb, usbSerial: "A2" })).toMatchObject({ status: "OK" });
      expect(members()).toHaveLength(3);
    });

    test("brings a record back that the pool has lost, unless it is to be replaced", async () => {
      const [lost] = await store({ ...tcp, serial: "7" });
      const taken = { status: "ERROR_ALREADY_ASSIGNED" };
      // This has to come before the restoring call: it leaves the pool as it is, so the record is
      // still lost when the next line asks for it.
      expect(await manager.createConverter(tcp, { restore: false })).toMatchObject(taken);
      expect(dataOf(await manager.createConverter(tcp))).toEqual(lost);
      expect(reported()).toEqual(["CONVERTER_RESTORED_FROM_DB"]);
      expect(members().map(({ props }) => props.id)).toEqual([lost?.id]);
    });

    test("moves a found converter away from the new record's id", async () => {
      const found = await find({ port: 2 }, { serial: "7" });
      await store({ ...tcp, id: 300, port: 3 });
      await manager.loadConvertersDB();
      // A stored row keeps its id, since the table refers to it. The found converter that had 300
      // in the pool has to move to a free id and remains the same object.
      expect(manager.converter.workList.get(300)?.line.port).toBe(3);
      expect(manager.converter.workList.get(found.props.id)).toBe(found);
      const another = await find({ port: 4 }, { id: 301, serial: "8" });
      await store({ ...tcp, id: 301, port: 4, serial: "8" });
      await manager.loadConvertersDB();
      // Here place and serial number match the row as well, so the row is merged into the found
      // object instead of pushing it to another id.
      expect(manager.converter.workList.get(301)).toBe(another);
      expect((await find({ port: 5 }, { serial: "9" })).props.id).not.toBe(300);
      expect(members()).toHaveLength(4);
    });
  });

  test("a converter is changed and deleted by its id", async () => {
    const { id } = dataOf(await manager.createConverter(tcp));
    expect(await manager.updateConverter(id, { name: "Gate", port: 2 })).toMatchObject({ status: "OK" });
    expect([members()[0]?.props.name, (await stored(id))?.port]).toEqual(["Gate", 2]);
    expect(await manager.updateConverter(id + 1, {})).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    // The table is asked before the pool is touched, so a failed deletion leaves the converter in
    // place.
    expect(await manager.deleteConverter(id + 1)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(members()).toHaveLength(1);
    expect(await manager.deleteConverter(id)).toMatchObject({ status: "OK" });
    expect([members(), await stored(id)]).toEqual([[], undefined]);
  });

  describe("a stored converter", () => {
    test("is followed to a new place, but not while it answers at the old one", async () => {
      const site = await startSite();
      const { id } = dataOf(await manager.createConverter({ ...tcp, port: site.port, serial: "00214" }));
      const [converter] = members();
      await vi.waitFor(() => expect(converter?.status).toBe("CONNECTED"), 5000);
      // The stored converter is connected, so a second device with its serial number must neither
      // move the record nor keep its own connection open.
      const impostor = await find({ port: 2 }, { serial: "00214" });
      await find({ type: "SERVER", port: 3 }, { serial: "00214" });
      expect([(await stored(id))?.port, reported(), impostor.client?.connState]).toEqual([
        site.port,
        [],
        "DISCONNECTED",
      ]);

      await site.stop();
      // The manager has to have noticed the loss first; a find before that would be treated like
      // the impostor above.
      await vi.waitFor(() => expect(converter?.status).toBe("DISCONNECTED"), 5000);
      const moved = await startSite();
      await find({ port: moved.port }, { serial: "00214" });
      expect(await stored(id)).toMatchObject({ port: moved.port, connType: "TCP" });
      expect(reported()).toEqual(["CONVERTER_UPDATE_OK"]);
      await vi.waitFor(() => expect(converter?.status).toBe("CONNECTED"), 5000);
      expect(members()).toEqual([converter]);
      await moved.stop();
    });

    test("goes on over the new connection when it dials in again, and the old one is closed", async () => {
      const server = createServer().listen(0, "127.0.0.1");
      await once(server, "listening");
      const site = await startSite();
      const dialIn = async () => {
        // The wait for the connection is registered before the site dials, so the event can't be
        // missed. once yields the event's arguments as an array, hence the nested brackets.
        const [[socket]] = await Promise.all([
          once(server, "connection"),
          site.dial("127.0.0.1", (server.address() as AddressInfo).port),
        ]);
        // The remote port differs from one dial-in to the next, so the serial number, not the
        // place, ties the new socket to the stored converter.
        const line = { type: "SERVER", address: socket.remoteAddress, port: socket.remotePort } as const;
        await find(line, { serial: "00214" }, socket);
        return socket as Socket;
      };
      const dialled = { ...tcp, connType: "SERVER", serial: "00214" };
      const { id } = dataOf(await manager.createConverter(dialled));
      const first = await dialIn();
      const [converter] = members();
      await vi.waitFor(() => expect(converter?.status).toBe("CONNECTED"), 5000);
      const second = await dialIn();
      expect(first.destroyed).toBe(true);
      await vi.waitFor(() => expect(converter?.info.firmwareVersion).toBe("3.0.75"), 5000);
      expect((await stored(id))?.port).toBe(second.remotePort);
      expect(members()).toEqual([converter]);
      await site.stop();
      server.close();
    });

    test("gives way when somebody names one serial number after another, unless it is in the system", async () => {
      const own = await manager.createConverter({ ...tcp, state: "DISACTIVE", serial: "7" });
      // 100 to 1100 makes 1001 found converters, 1002 with the stored one. One has to go: the
      // oldest found, serial 100. The stored one is older still but stays, so 101 comes second.
      for (let serial = 100; serial <= 1100; serial++)
        await find({ type: "SERVER" }, { serial: `${serial}` });
      expect(members()).toHaveLength(1001);
      const [first, second] = members();
      expect([first?.props.id, second?.props.serial]).toEqual([dataOf(own).id, "101"]);
    });

    test("moves with its USB adapter, and whoever was on that port waits for his own device", async () => {
      const other = { ...usb, address: "/dev/other" };
      await store({ ...usb, serial: "7", usbSerial: "A7" }, { ...other, serial: "8", usbSerial: "A8" });
      await manager.loadConvertersDB();
      const [moved, occupant] = members();
      const place = { type: "SERIAL", address: other.address, port: other.port } as const;
      // The first attempt to store the move fails. Until the table has the new place, the line
      // must stay where it was and the occupant must not be paused.
      vi.spyOn(models.Converter, "updateProps").mockResolvedValueOnce({ status: "ERROR" } as never);
      await find(place, { serial: "7", usbSerial: "A7" });
      expect([moved?.line.address, occupant?.deviceMismatch]).toEqual([usb.address, null]);
      await find(place, { serial: "7", usbSerial: "A7" });
      expect([moved?.line.address, occupant?.deviceMismatch?.serial]).toEqual([other.address, "A7"]);
      expect((await stored(moved?.props.id ?? 0))?.address).toBe(other.address);
      expect(reported()).toEqual(["CONVERTER_UPDATE_ERROR", "CONVERTER_UPDATE_OK"]);
    });
  });

  test("the site's mode reaches every converter, also one that comes later", async () => {
    await manager.createConverter(tcp);
    expect(manager.setMode("fire")).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    expect(manager.getMode()).toBe("NORMAL");
    const alarm = { controllerId: 1, serial: "4682", reason: 3, reasonName: "On by sensor Fire" };
    accessGate.eventTransmiter.transmitFireAlarm(alarm);
    expect(manager.getMode()).toBe("FIRE");
    const { updatedAt } = manager.getFireState();
    expect(manager.isNewFire(updatedAt)).toBe(false);
    // The site is in fire mode already, so this alarm is not reported again, yet it moves
    // updatedAt on by at least 1, even within the same millisecond. Whoever saw the earlier state
    // thereby learns of it.
    accessGate.eventTransmiter.transmitFireAlarm(alarm);
    expect(manager.isNewFire(updatedAt)).toBe(true);
    const details = " CONTROLLER S/N: [4682] REASON: [On by sensor Fire] STATUS: [OK]";
    expect(report.mock.calls).toEqual([["FIRE_ALARM", "FIRE_MODE_AUTO_ON", details]]);
    await manager.createConverter({ ...tcp, port: 2 });
    expect(members().map(({ internalMode }) => internalMode)).toEqual(["FIRE", "FIRE"]);
    expect(manager.setMode("NORMAL")).toMatchObject({ status: "OK" });
  });

  test("a controller that hangs on the bus of another converter by now opens its door in a fire, too", async () => {
    const [stayed, moved] = mixedControllers(2) as [ControllerOptions, ControllerOptions];
    const sites = [
      await startSite({ serial: 1, controllers: [stayed] }),
      await startSite({ serial: 2, controllers: [moved] }),
    ];
    const [first] = await store(
      ...sites.map(({ port }, index) => ({ ...tcp, port, serial: `0000${index + 1}` })),
    );
    const doors = sites.flatMap(({ controllers }) => controllers);
    // Both controllers are recorded under the first converter, although the second one hangs on
    // the other site's bus.
    for (const { address, serial, type } of doors)
      await models.Controller.add({ idOnBus: address, serial, type: ControllerTypeNum[type] }, first?.id);
    await manager.init();
    const listed = () => members().map(({ controllersManager }) => controllersManager.listMap.size);
    // The first converter lists its two records, and the second has found the moved controller on
    // its own bus: three entries for two doors.
    await vi.waitFor(() => expect(listed()).toEqual([2, 1]), { timeout: 10_000 });
    for (const mode of ["FIRE", "NORMAL"]) {
      manager.setMode(mode);
      const isOpen = mode === "FIRE";
      // Reads the simulated doors themselves, not what the manager believes of them, so the
      // command has to have arrived over the right bus.
      const areOpen = () => expect(doors.map(({ status }) => status.evacuation)).toEqual([isOpen, isOpen]);
      await vi.waitFor(areOpen, { timeout: 5000 });
    }
    for (const site of sites) await site.stop();
  });
});
