/*
 * Replaces simulated controllers through the HTTP API and looks at what the devices then hold and
 * what the journal records. In the first test SPARE takes the place of GATE while it is out of
 * reach and the server is killed. In the second HALL takes the place of LAB, and LAB is added
 * again as a door of its own. Requests name a door by the id it got when the devices were stored,
 * whichever device stands behind it.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import { emptyDatabase } from "./support/database.ts";
import { storeDevices } from "./support/devices.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* A device has died, and another one takes its place at the door. */

const [GATE, SPARE, LAB, HALL] = [2, 3, 4, 5];
const HOUR = 3_600_000;

let site: Site;
let server: TestServer;
let root: Browser;
let doors: Map<number, number>;

setUp(async () => {
  site = await startSite();
  const { engine, drop } = await emptyDatabase("sqlite");
  doors = await storeDevices(engine, site);
  server = await TestServer.start({ engine });
  root = await server.asRoot();
  await send("PUT", "/system-settings", { controller_auto_clear_after_add: false });
  return async () => {
    await server.remove();
    await site.stop();
    await drop();
    expect(site.complaints).toEqual([]);
  };
});

async function send(method: string, path: string, body?: object) {
  return (await root.send(method, path, body)).body as { messageCode: string };
}

test("it has the settings of the door and no cards of another, though the server died before it was told", async () => {
  const gate = `/controller/${doors.get(GATE)}`;
  const device = site.controller(SPARE);
  const lockTimeParams = { lockOpenTime: 4, waitForOpenTime: 2, waitForLoseTime: 7.5 };
  const settings = { name: "Lobby", activeGeneralTime: false, utcTimeZoneId: 30, lockTimeParams };
  // Repeated until the answer holds the new times, since the server may not have reached the
  // device yet.
  await expect
    .poll(() => send("PUT", `${gate}/params`, settings), { timeout: 20_000 })
    .toMatchObject({ data: { lockTimeParams } });
  // 127 has its seven lowest bits set, and 86,340,000 ms is 23:59.
  const free = { days: 127, from: 0, to: 86_340_000, active: true, mode: 2 };
  const periods = [1, 2].map((number) => ({ ...free, number }));
  expect((await send("PUT", `${gate}/modeZones`, periods)).messageCode).toBe("UPDATE_MODE_TIME_ZONES_OK");

  // The spare gives up its own door first. While out of reach it then gets a card that has to be
  // gone at the end.
  await send("DELETE", `/converter/1/controller/${doors.get(SPARE)}`);
  device.offline();
  device.put("ABCDEF");
  const found = { idOnBus: SPARE, type: "W-2T Net", serial: String(device.serial) };
  expect((await send("PUT", `${gate}/replace`, found)).messageCode).toBe("CONTROLLER_REPLACE_OK");
  // The replacement was confirmed while the device could not hear it. After the kill only what was
  // stored can bring it the settings.
  await server.stop("SIGKILL");
  device.online();
  await server.start();
  root = await server.asRoot();

  await expect
    .poll(() => ({ ...device.status, cards: device.cards() }), { timeout: 30_000 })
    .toMatchObject({ lockTimes: [4, 2, 7.5], blockMode: "free", cards: [] });
  // The device's clock names no time zone. Read as UTC, it has to be nine hours ahead, give or
  // take 15 seconds.
  const ahead = Date.parse(`${device.status.clock}Z`) - Date.now();
  expect(Math.abs(ahead - 9 * HOUR)).toBeLessThan(15_000);
}, 60_000);

test("at its next door a replaced device brings none of its passages a second time", async () => {
  const device = site.controller(LAB);
  device.put("C2448A");
  const passages = async () => {
    const { data } = (await root.get("/controllers/event?draw=1&start=0&length=100")).body as {
      data: { data: { number: number }[] };
    };
    return data.data.filter(({ number }) => number === 0xc2448a).length;
  };
  const pass = async (direction: "in" | "out", expected: number) => {
    device.badge("C2448A", direction);
    await expect.poll(passages, { timeout: 20_000 }).toBe(expected);
  };
  const registers = device.memory(0xd0, 0);
  // A copy, because the registers themselves change as passages are read. Putting these two bytes
  // back makes the device offer both passages again.
  const readPointer = Buffer.from(registers.subarray(0x0a, 0x0c));
  await pass("in", 1);
  await pass("out", 2);
  // It is told only every ten minutes how far it was read.
  readPointer.copy(registers, 0x0a);

  const found = (address: number) => ({
    idOnBus: address,
    type: "W-2T Net",
    serial: String(site.controller(address).serial),
  });
  await send("DELETE", `/converter/1/controller/${doors.get(HALL)}`);
  await send("PUT", `/controller/${doors.get(LAB)}/replace`, found(HALL));
  // The bus is looked through at once.
  for (const state of ["DISACTIVE", "ACTIVE"]) await send("POST", "/converter/1/state", { state });
  // Asked again until it is accepted, as the search of the bus takes time.
  const add = () => send("POST", "/converter/1/controller", { ...found(LAB), converter: { id: 1 } });
  await expect.poll(add, { timeout: 20_000 }).toMatchObject({ messageCode: "CONTROLLER_CONVERTER_ADD_OK" });
  device.put("C2448A");
  // Nobody passes two doors within a second.
  await delay(1000);
  // Had the two old passages been stored again for the new door, the count would go past 3.
  await pass("in", 3);
}, 60_000);
