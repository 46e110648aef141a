import { once } from "node:events";
import { connect, createServer } from "node:net";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Site, type SiteOptions, startSite } from "../../../simulator/index.ts";
import { emptyDatabase } from "../../../test/support/database.ts";
import { freePort } from "../../../test/support/freePort.ts";
import { useSettings } from "../../../test/support/settings.ts";
import { openModels } from "../../models/database/open.ts";
import type { Models } from "../../models/registry.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import { log as converterLog } from "../converter/log.ts";
import { VantelDeviceMangager } from "../deviceManager.ts";
import { log } from "./log.ts";

// Read when the modules are loaded.
vi.hoisted(() => {
  process.env.TCP_SERVER_WRITE_TIME_OUT = "300";
});

let models: Models;
let manager: VantelDeviceMangager;
let port: number;
const sites: Site[] = [];
const told = vi.spyOn(log, "console");
const reported = vi.spyOn(log, "reportFault");
const journalled = vi.spyOn(converterLog, "journal");

beforeAll(async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  models = await openModels(engine);
  return async () => {
    await models.connection.close();
    await drop();
  };
});

beforeEach(async () => {
  port = await freePort();
  useSettings({ tcp_server_state: true, tcp_server_port: port });
  manager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
});

afterEach(async () => {
  await manager.stop();
  for (const site of sites.splice(0)) {
    await site.stop();
    expect(site.complaints).toEqual([]);
  }
  await models.Converter.empty();
  vi.clearAllMocks();
});

async function start(options?: SiteOptions): Promise<Site> {
  const site = await startSite(options);
  sites.push(site);
  return site;
}

/** Other simulators on this machine are heard too. */
const found = (serial: string) =>
  manager.converter.getlist().filter(({ info, props }) => (info.serial ?? props.serial) === serial);
const keysTold = () => told.mock.calls.map(([, key]) => key);
const soon = (check: () => void | Promise<void>) => vi.waitFor(check, { timeout: 10_000, interval: 100 });

test("a converter on the network is found by itself, and costs no statement once it is known", async () => {
  const site = await start({ serial: 301 });
  site.announce();
  // Other tests search too, and only one can at a time.
  await soon(async () => {
    await manager.scanDevice();
    expect(found("00301")).toMatchObject([
      {
        props: { inSystem: false, type: "K480-WEB", state: "DISACTIVE" },
        line: { type: "TCP", address: "127.0.0.1", port: site.port },
      },
    ]);
  });
  await soon(() => expect(found("00301")).toMatchObject([{ info: { status: "DISACTIVE" } }]));
  expect(journalled).not.toHaveBeenCalled();
  const query = vi.spyOn(models.connection.sequelize, "query");
  await manager.scanDevice();
  expect(query).not.toHaveBeenCalled();
});

test("a converter that dials in is there as long as it likes, and with it nobody else", async () => {
  await manager.connectionHandler();
  const site = await start({ serial: 302 });
  await site.dial("127.0.0.1", port);
  await soon(() =>
    expect(found("00302")).toMatchObject([{ props: { inSystem: false }, line: { type: "SERVER" } }]),
  );
  site.announce();
  for (let search = 0; search < 2; search++) await manager.scanDevice();
  expect(found("00302")).toMatchObject([{ line: { type: "SERVER", address: "127.0.0.1" } }]);

  const unlisted = await start({ serial: 303, model: "X-1" });
  await unlisted.dial("127.0.0.1", port);
  const silent = connect(port, "127.0.0.1");
  silent.resume();
  await once(silent, "close");
  expect(found("00303")).toEqual([]);
  expect(found("00302")).toHaveLength(1);
});

test("the port for dialling in follows its settings, and a taken one is told once", async () => {
  const other = createServer().listen(port);
  await once(other, "listening");
  for (let tick = 0; tick < 3; tick++) {
    await manager.connectionHandler();
    await soon(() => expect(reported).toHaveBeenCalledOnce());
  }
  other.close();
  await once(other, "close");
  await soon(async () => {
    await manager.connectionHandler();
    expect(keysTold()).toContain("CREATE_TCP_SERVER_OK");
  });

  useSettings({ tcp_server_state: false, tcp_server_port: port });
  await manager.connectionHandler();
  const [refusal] = await once(connect(port, "127.0.0.1"), "error");
  expect(refusal.code).toBe("ECONNREFUSED");
  useSettings({ tcp_server_state: true, tcp_server_port: 70_000 });
  await manager.connectionHandler();
  await manager.connectionHandler();
  expect(reported).toHaveBeenCalledTimes(2);
});

test("a proxy server is asked for the converters under each key, and joins us to a new one once", async () => {
  const site = await start();
  const proxyPort = await site.openProxy("KEY1");
  useSettings({ tcp_proxi_state: true, tcp_proxi_ip: "127.0.0.1", tcp_proxi_port: proxyPort });
  manager.connectionSettings.proxy.keysArr.push("KEY0", "KEY1");
  await manager.connectionHandler();
  expect(found("00214")).toMatchObject([
    {
      props: { inSystem: false, type: "K480-WEB" },
      line: { type: "PROXY", port: proxyPort, authKey: "KEY1" },
    },
  ]);
  const requests = site.requests.length;
  await manager.connectionHandler();
  expect(site.requests).toHaveLength(requests);
  expect(found("00214")).toHaveLength(1);
  expect(JSON.stringify([told.mock.calls, reported.mock.calls])).not.toContain("KEY1");
});
