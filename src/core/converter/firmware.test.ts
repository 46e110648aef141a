/*
 * Updates converters and controllers from end to end on a simulated site, with an SQLite database
 * that all tests share. Each test opens its own site and converter through drive, and the hooks
 * close them and empty the converter table. Progress is read from firmwareGlobal, which belongs to
 * the module and is therefore reset before each test. Several tests start an update without
 * awaiting it, so that they can interfere while it runs.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Site, type SiteOptions, startSite } from "../../../simulator/index.ts";
import { emptyDatabase } from "../../../test/support/database.ts";
import { controllerOf, driveSite, forgetEvacuations } from "../../../test/support/devices.ts";
import { openModels } from "../../models/database/open.ts";
import type { Models } from "../../models/registry.ts";
import { type ConvertorClass, firmwareGlobal } from "../converterClass.ts";

// Vitest runs this before the imports, so modules that read these variables while they load
// already see the short times.
vi.hoisted(() => {
  process.env.CONVERTER_POLLING_INERVAL = "10";
  process.env.TCP_CLIENT_WRITE_TIME_OUT = "300";
});

/** Small files, and pauses that pass faster, make an update a matter of seconds. */
const FILE_SIZE = 2000;
/**
 * How many times faster performance.now runs: at 5, 300 real milliseconds read as 1500. Timers
 * keep their real pace.
 */
let haste: number;

let models: Models;
let site: Site;
let converter: ConvertorClass;

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  models = await openModels(engine);
  // Vitest runs this after the last test. The connection closes before its database is dropped.
  return async () => {
    await models.connection.close();
    await drop();
  };
});

beforeEach(() => {
  // Bound before the spy replaces it, otherwise the mock would call itself. The factor is read at
  // each call, so a test can still change it.
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() * haste);
  haste = 5;
  firmwareGlobal.result = null;
});

// The converter goes before the site it talks to, and the clock is restored last, so the disposal
// still runs on the fast one.
afterEach(async () => {
  await converter.dispose();
  await site.stop();
  await models.Converter.empty();
  vi.restoreAllMocks();
});

async function drive(options: SiteOptions = {}, isSerial = false): Promise<void> {
  forgetEvacuations(models);
  site = await startSite(options);
  // Without a serial line this is false, which becomes undefined below and leaves the choice of
  // the line to driveSite.
  const serial = isSerial && ({ type: "SERIAL", address: await site.openSerial(), port: 230_400 } as const);
  converter = await driveSite(models, site, serial || undefined);
}

const waitUntil = (check: () => void, timeout = 20_000) => vi.waitFor(check, { timeout, interval: 10 });
/**
 * By default the file is one made for this very controller; a test passes another to see it
 * refused.
 */
const loadController = (serial: number, file = site.controller(serial).rom(FILE_SIZE), name = "new.rom") =>
  converter.updateControllerFirmware(idOf(serial), file, name);

const idOf = (serial: number) => controllerOf(converter, serial).props.id;
/**
 * Judged by the door's own event log, not by what the converter believes it has sent.
 */
const isEvacuated = (address: number) =>
  site
    .controller(address)
    .events()
    .some(({ raw }) => raw.startsWith("260901") || raw.startsWith("09"));

test.each(["K480-WEB", "K480-Vantel"])(
  "a %s gets new firmware, and goes on with its doors",
  async (model) => {
    await drive({ model }, model === "K480-Vantel");
    const file = site.rom(FILE_SIZE);
    // Not awaited: the progress has to be set before the call returns, as the next line already
    // expects it.
    const updating = converter.updateFirmware(file);
    expect(firmwareGlobal).toMatchObject({ updating: true, result: { status: "progress", percent: 0 } });
    // Whoever comes second doesn't disturb the first.
    expect(await converter.updateFirmware(file)).toMatchObject({
      message: "Firmware update error Обновление прошивки уже выполняется",
    });
    // The refusal of the second update must not overwrite the progress of the first.
    expect(firmwareGlobal.result?.status).toBe("progress");
    expect(await converter.setState("DISACTIVE")).toMatchObject({ status: "ERROR_BUSY" });

    expect(await updating).toMatchObject({ status: "OK", data: "00214" });
    expect(firmwareGlobal).toMatchObject({ updating: false, result: { status: "ok", percent: 100 } });
    expect(site.firmware.received.equals(file)).toBe(true);
    // The converter connects again and stores its version in its own time, after the update has
    // answered. Until then the row may be missing or old, which just leads to another try.
    await vi.waitFor(async () => {
      const row = await models.Converter.table.findById(converter.props.id);
      expect([converter.status, row?.firmwareVersion]).toEqual(["CONNECTED", "3.0.76"]);
    }, 20_000);
    expect(site.complaints).toEqual([]);
  },
  60_000,
);

test("a controller gets new firmware, while the converter's line stays open", async () => {
  await drive();
  // It needs 2 s to start.
  haste = 1.4;
  // Kept to show at the end that the line was never replaced by a new client.
  const { client } = converter;
  const door = site.controller(4682);
  const file = door.rom(FILE_SIZE);
  const updating = loadController(4682, file);
  const controller = controllerOf(converter, 4682);
  expect(controller.busy).toMatchObject({ operation: "FIRMWARE", total: 100 });
  expect(await updating).toMatchObject({ status: "OK", data: "4682" });
  // The controller gets the file without its first 24 bytes, whereas a converter gets the whole of
  // it.
  expect(door.firmware.received.equals(file.subarray(24))).toBe(true);
  expect(controller).toMatchObject({ busy: null });
  expect(converter.client).toBe(client);
  expect(controller.info.firmwareVersion).toBe("3.8");
  expect(site.complaints).toEqual([]);

  // A file for the converter is refused for a controller, and the message names the device.
  const other = await loadController(4682, site.rom(FILE_SIZE));
  expect(other).toMatchObject({ status: "ERROR", message: expect.stringContaining("[K480IPV2]") });
  // In the middle of the file.
  site.fault("refused", { every: 10 });
  await loadController(4682);
  expect(firmwareGlobal).toMatchObject({
    updating: false,
    result: { status: "error", percent: null, serial: "4682", message: expect.stringContaining("[5]") },
  });
  // A failed controller update must leave the line open for the other doors.
  expect(converter.client?.connState).toBe("CONNECTED");
}, 60_000);

test("a fire ends an update that hasn't reached the loader yet, and comes first after any other", async () => {
  await drive();
  const { version } = site.firmware;
  const early = converter.updateFirmware(site.rom(FILE_SIZE));
  // The converter has let go of its line, but nothing has been written yet, so the fire can still
  // end the update.
  await waitUntil(() => expect(converter.client?.connState).toBe("DISCONNECTED"));
  converter.setInternalMode("FIRE");
  const inFire = { status: "ERROR", data: expect.stringContaining("пожара") };
  expect(await early).toMatchObject(inFire);
  await waitUntil(() => expect([2, 3, 4, 5].every(isEvacuated)).toBe(true), 5000);
  expect(await loadController(4682)).toMatchObject({ message: expect.stringContaining("пожара") });
  // The old version shows that neither attempt wrote anything, and the mark is free for the next
  // update.
  expect([site.firmware.version, firmwareGlobal.updating]).toEqual([version, false]);

  // The second half needs a site without a fire, so this repeats the clean-up by hand. The hook
  // then finds the new site and converter in the same variables.
  await converter.dispose();
  await site.stop();
  await models.Converter.empty();
  await drive();
  const late = converter.updateFirmware(site.rom(FILE_SIZE));
  // Above 0 the writing has begun. From here the update is finished in spite of the fire, and the
  // doors are told afterwards.
  await waitUntil(() => expect(firmwareGlobal.result?.percent).toBeGreaterThan(0));
  converter.setInternalMode("FIRE");
  expect(await late).toMatchObject({ status: "OK" });
  await waitUntil(() => expect([2, 3, 4, 5].every(isEvacuated)).toBe(true), 5000);
  expect(site.firmware.version).toBe("3.0.76");

  // So it is after a restart in the fire. A door without a fire mode would lock meanwhile.
  converter.setInternalMode("NORMAL");
  // The mode is no longer FIRE here, so it is the doors still standing open that have to refuse
  // the update.
  await waitUntil(() => expect(converter.hasOpenDoors).toBe(true));
  expect(await converter.updateFirmware(site.rom(FILE_SIZE))).toMatchObject({
    message: expect.stringContaining("пожара"),
  });
}, 60_000);

test("a fire that begins while a controller is half written waits for it, and then reaches its door too", async () => {
  await drive();
  const updating = loadController(4682);
  // The fire must begin only after some data is written; earlier it would end the update instead
  // of waiting for it.
  await waitUntil(() => expect(firmwareGlobal.result?.percent).toBeGreaterThan(0));
  converter.setInternalMode("FIRE");
  expect(await updating).toMatchObject({ status: "OK" });
  await waitUntil(() => expect([2, 3, 4, 5].every(isEvacuated)).toBe(true), 8000);
  expect(site.controller(4682).firmware.version).toBe("3.8");
}, 60_000);
