import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import {
  plugInReader,
  plugInStranger,
  type Site,
  type SiteOptions,
  startSite,
} from "../../../simulator/index.ts";
import { emptyDatabase } from "../../../test/support/database.ts";
import { dataOf } from "../../../test/support/results.ts";
import { openModels } from "../../models/database/open.ts";
import type { Models } from "../../models/registry.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import { VantelDeviceMangager } from "../deviceManager.ts";
import { assaignSystemSettings } from "../global.ts";
import { SytemSettingsClass } from "../systemSettingsClass.ts";
import { log } from "./log.ts";
import { NetworkSearch } from "./networkSearch.ts";

// Read when the modules are loaded.
vi.hoisted(() => {
  process.env.CONVERTER_POLLING_INERVAL = "10";
  process.env.DEF_SERCH_INTEREVAL = "0";
});

interface Device {
  readonly port: Site["usbPorts"][number] | undefined;
  close(): Promise<void>;
}

let models: Models;
let manager: VantelDeviceMangager;
let sites: Site[];
let devices: Device[];
const reported = vi.spyOn(log, "report");

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  models = await openModels(engine);
  return async () => {
    await models.connection.close();
    await drop();
  };
});

beforeEach(async () => {
  sites = [];
  devices = [];
  vi.spyOn(NetworkSearch.prototype, "scanIPdevice").mockResolvedValue([]);
  await startManager();
});

afterEach(async () => {
  await manager.stop();
  for (const device of devices) await device.close();
  for (const site of sites) {
    await site.stop();
    expect(site.complaints).toEqual([]);
  }
  await models.Converter.empty();
  await models.SystemSetting.setToDefault();
  reported.mockClear();
});

async function startManager(): Promise<void> {
  assaignSystemSettings(await SytemSettingsClass.build(models));
  const plugged = () => [
    ...sites.flatMap(({ usbPorts }) => usbPorts),
    ...devices.flatMap(({ port }) => port ?? []),
  ];
  manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) }, async () =>
    plugged(),
  );
  await manager.init();
}

async function start(options: SiteOptions = {}): Promise<Site> {
  const site = await startSite({ model: "K480-Vantel", ...options });
  sites.push(site);
  return site;
}

const members = () => [...manager.converter.workList.values()];
const keysReported = () => reported.mock.calls.map(([, key]) => key);
const soon = (check: () => void) => vi.waitFor(check, { timeout: 5000, interval: 20 });

/** Adds a converter to the system, and waits until it answers. */
async function add(path: string, fields: object = {}): Promise<ConvertorClass> {
  const place = { address: path, port: 230_400, connType: "SERIAL" };
  const { id } = dataOf(await manager.createConverter({ ...place, ...fields }));
  const converter = manager.converter.workList.get(id);
  if (!converter) throw new Error("no converter");
  await soon(() => expect(converter.isAnswering).toBe(true));
  return converter;
}

test("a converter on a USB port is found, and keeps its record wherever it is plugged in", async () => {
  const site = await start();
  const path = await site.openSerial({ adapter: "FT1" });
  await manager.scanDevice();
  expect(manager.converter.getlist()).toMatchObject([
    {
      props: { inSystem: false, type: "K480-Vantel", usbSerial: "FT1" },
      info: { serial: "00214", mode: "Advanced" },
      line: { type: "SERIAL", address: path, port: 230_400 },
    },
  ]);
  const converter = await add(path, { serial: "00214" });

  await site.pullSerial(path);
  const next = await site.openSerial({ adapter: "FT1" });
  await manager.scanDevice();
  await soon(() => expect(converter.isAnswering).toBe(true));
  expect(members()).toEqual([converter]);
  expect(await models.Converter.table.findAll()).toMatchObject([{ address: next, usbSerial: "FT1" }]);
  expect(keysReported()).toContain("CONVERTER_UPDATE_OK");
});

test("a search leaves the line of a working converter open, and learns its adapter", async () => {
  const site = await start();
  const converter = await add(await site.openSerial({ adapter: "FT1" }));
  const { client } = converter;
  const isClosed = vi.fn();
  client?.emitter.on("close", isClosed);
  await manager.scanDevice();
  expect((await models.Converter.table.findById(converter.props.id))?.usbSerial).toBe("FT1");
  const query = vi.spyOn(models.Converter.table, "findAll");
  await manager.scanDevice();
  expect([isClosed.mock.calls, query.mock.calls, members()]).toEqual([[], [], [converter]]);
});

test("two converters that have changed places are told apart by their adapters", async () => {
  const [first, second] = [await start(), await start({ serial: 215 })];
  const paths = [
    await first.openSerial({ adapter: "FT1" }),
    await second.openSerial({ adapter: "FT2" }),
  ] as const;
  const converters = [await add(paths[0]), await add(paths[1])] as const;
  await manager.scanDevice();
  await Promise.all([first.pullSerial(paths[0]), second.pullSerial(paths[1])]);
  await Promise.all([
    first.openSerial({ adapter: "FT1", path: paths[1] }),
    second.openSerial({ adapter: "FT2", path: paths[0] }),
  ]);
  // Each line opens again before the search, with the other converter behind it.
  for (const { reconnection } of converters) reconnection.retryNow();
  await soon(() => expect(converters.map(({ isAnswering }) => isAnswering)).toEqual([true, true]));
  await manager.scanDevice();
  expect(converters.map(({ line }) => line.address)).toEqual([paths[1], paths[0]]);
  await soon(() => expect(converters.map(({ isAnswering }) => isAnswering)).toEqual([true, true]));
  await soon(() => expect(converters.map(({ props }) => props.serial)).toEqual(["00214", "00215"]));
});

test("a desktop reader is left alone, after a restart too, until the list is cleared", async () => {
  const site = await start();
  const path = await site.openSerial({ adapter: "FT1" });
  const converter = await add(path, { serial: "00214", usbSerial: "FT1" });
  await site.pullSerial(path);
  const reader = await plugInReader({ adapter: "FT9", path });
  devices.push(reader);
  await manager.scanDevice();
  await manager.scanDevice();
  expect(converter.deviceMismatch?.serial).toBe("FT9");
  expect(keysReported()).toEqual(["CONVERTER_DEVICE_MISMATCH"]);
  expect(await manager.getExcludedAdapters()).toEqual([
    {
      serial: "FT9",
      ports: [{ path, productId: "6001" }],
      converter: { id: converter.props.id, serial: "00214", inSystem: true, inList: true },
    },
  ]);

  await manager.stop();
  await startManager();
  await manager.scanDevice();
  expect(members()).toMatchObject([{ deviceMismatch: { serial: "FT9" } }]);
  expect(await manager.clearExcludedAdapters("FT1")).toMatchObject({ status: "ERROR_NOT_FOUND" });
  expect(dataOf(await manager.clearExcludedAdapters())).toEqual(["FT9"]);
  expect(await manager.getExcludedAdapters()).toEqual([]);

  await reader.close();
  await site.openSerial({ adapter: "FT1", path });
  await manager.scanDevice();
  await soon(() => expect(members()).toMatchObject([{ deviceMismatch: null, isAnswering: true }]));
  expect(keysReported().at(-1)).toBe("CONVERTER_DEVICE_MISMATCH_CLEARED");
});

test("of several records that wait for one port the number of the converter decides", async () => {
  const site = await start();
  const path = await site.openSerial();
  await manager.stop();
  const place = { address: path, port: 230_400, connType: "SERIAL", state: "ACTIVE" };
  await models.Converter.table.insertAll([
    { ...place, serial: "215" },
    { ...place, serial: "214" },
  ]);
  await startManager();
  expect(members()).toMatchObject([{ deviceMismatch: { serial: "" } }, { deviceMismatch: { serial: "" } }]);
  await manager.scanDevice();
  await soon(() => expect(members()[1]?.isAnswering).toBe(true));
  expect(members()).toMatchObject([{ deviceMismatch: { serial: "" } }, { deviceMismatch: null }]);
  expect(keysReported()).toEqual([]);
});

test("behind an adapter without a number a converter is known by its own, and nothing else is judged", async () => {
  const site = await start();
  const path = await site.openSerial();
  const [reader, stranger] = [await plugInReader({}), await plugInStranger({})];
  devices.push(reader, stranger);
  await manager.scanDevice();
  expect(manager.converter.getlist()).toMatchObject([{ line: { address: path }, info: { serial: "00214" } }]);
  expect(await manager.getExcludedAdapters()).toEqual([]);
  const converter = await add(path, { serial: "00214" });
  const startedAt = performance.now();
  await manager.scanDevice();
  expect(performance.now() - startedAt).toBeLessThan(300);
  expect(converter.isAnswering).toBe(true);

  await site.pullSerial(path);
  const next = await site.openSerial();
  await soon(() => expect(converter.isAnswering).toBe(false));
  await manager.scanDevice();
  await soon(() => expect(converter.isAnswering).toBe(true));
  expect([members(), converter.line.address]).toEqual([[converter], next]);
});

test.each([
  ["behind adapters with numbers", ["FT1", "FT2", "FT3"]],
  ["behind adapters without any", []],
])(
  "converters %s keep their records when one more is plugged in while the server is off",
  async (_, adapters) => {
    const serials = [214, 215, 216];
    const options = serials.map((serial) => ({ serial, controllers: [{ address: 2, serial }] }));
    const [first, second, third] = (await Promise.all(options.map(start))) as [Site, Site, Site];
    const [one, other] = [
      await first.openSerial({ adapter: adapters[0] }),
      await second.openSerial({ adapter: adapters[1] }),
    ];
    for (const [index, path] of [one, other].entries()) {
      const { props } = await add(path);
      await models.Controller.add({ idOnBus: 2, serial: serials[index], type: "W-2T Net" }, props.id);
    }
    await manager.scanDevice();
    await soon(() => expect(members().map(({ props }) => props.serial)).toEqual(["00214", "00215"]));
    await manager.stop();

    // The new one gets the first port, and the others move on.
    await first.pullSerial(one);
    await second.pullSerial(other);
    await third.openSerial({ adapter: adapters[2], path: one });
    await first.openSerial({ adapter: adapters[0], path: other });
    const last = await second.openSerial({ adapter: adapters[1] });
    sites = [third, first, second];
    await startManager();
    await soon(() => expect(members().map(({ isItself }) => isItself)).toEqual([false, false]));
    for (let search = 0; search < 4; search++) await manager.scanDevice();
    await soon(() =>
      expect(members()).toMatchObject([
        { isAnswering: true, isItself: true, props: { serial: "00214" }, line: { address: other } },
        { isAnswering: true, isItself: true, props: { serial: "00215" }, line: { address: last } },
        { props: { inSystem: false }, line: { address: one } },
      ]),
    );
  },
);
