/*
 * Runs a simulated site and a server on an empty SQLite database, and checks who may open the
 * photo verification WebSocket, what a screen is shown and what ends its connection. The setup
 * stores the devices, one zone and one employee before the server starts. The test goes through
 * refused connections, one badge that is seen live, on the map and among past events, two sockets
 * that send too much, and last the logout. The first screen has to stay open until then.
 */
import { once } from "node:events";
import { expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type Site, startSite } from "../simulator/index.ts";
import { ControllerTypeNum } from "../src/core/vantelTypes.ts";
import { openModels } from "../src/models/database/open.ts";
import { emptyDatabase } from "./support/database.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/* Whoever badges at a door is seen on the screens of those who may see it, and of nobody else. */

const DOOR = 2;
const CARD = "C2448A";

let site: Site;
let server: TestServer;

setUp(async () => {
  site = await startSite();
  site.controller(DOOR).put(CARD);
  const { engine, drop } = await emptyDatabase("sqlite");
  const models = await openModels(engine);
  const line = { address: "127.0.0.1", port: site.port, connType: "TCP", state: "ACTIVE" };
  const converter = await models.Converter.table.insert(line);
  const zone = await models.Entity.table.insert({ name: "Yard", state: 1 });
  for (const { address, serial, type } of site.controllers) {
    const controller = { idOnBus: address, serial, type: ControllerTypeNum[type], entityId: zone.id };
    await models.Controller.add(controller, converter.id);
  }
  const anna = await models.Employee.table.insert({
    fullName: "Anna Berg",
    accessTypeSource: "allow",
    state: 1,
  });
  const shop = await models.Department.table.insert({ name: "Shop", accessTypeSource: "allow" });
  await models.DepartmentsHasEmployee.connectionWorkerToDepartment(anna.id, shop.id);
  // The stored number is the card behind six zeros, 000000C2448A, while the device holds only
  // C2448A. The event has to find Anna across this difference.
  await models.Identifier.table.insert({ number: `000000${CARD}`, active: 1, employeeId: anna.id });
  await models.User.add({ login: "clerk", password: "clerk", role: "ACCOUNTANT" });
  // The test's own connection is closed before the server opens the same database.
  await models.connection.close();
  server = await TestServer.start({ engine });
  return async () => {
    await server.remove();
    await site.stop();
    await drop();
  };
});

async function connect(browser: Browser, port: number, origin = server.url, more = {}): Promise<WebSocket> {
  const headers = { cookie: browser.cookie, ...more };
  const socket = new WebSocket(`ws://127.0.0.1:${port}/fotoverification`, { origin, headers });
  await once(socket, "open");
  return socket;
}

test("a screen sees who badges, until its user logs out", async () => {
  const root = await server.asRoot();
  const { body } = await root.get("/fotoverification/connection");
  const { port, reconnectTimeMs } = (body as { data: { port: number; reconnectTimeMs: string } }).data;
  expect(reconnectTimeMs).toBe("2");

  await expect(connect(server.browser(), port)).rejects.toThrow("401");
  const clerk = server.browser();
  await clerk.logIn("clerk", "clerk");
  await expect(connect(clerk, port)).rejects.toThrow("403");
  // The same host at another port is another origin, so it is refused like a foreign host.
  const otherPort = "http://127.0.0.1:1";
  for (const origin of ["http://elsewhere.example", otherPort])
    await expect(connect(root, port, origin)).rejects.toThrow("403");
  // With x-forwarded-for the same origin is let in: behind a proxy the browser sees another port
  // than the one the server listens on.
  (await connect(root, port, otherPort, { "x-forwarded-for": "10.0.0.9" })).close();

  const screen = await connect(root, port);
  screen.send(JSON.stringify({ cmd: "start" }));
  const shown: unknown[] = [];
  screen.on("message", (text) => {
    // The answers to commands are empty.
    if (String(text)) shown.push(JSON.parse(String(text)));
  });
  expect(site.controller(DOOR).badge(CARD, "in")).toBe("admitted");
  // The converter has only just been found.
  await vi.waitFor(() => expect(shown).toHaveLength(1), { timeout: 15_000 });
  const snapshot = {
    fullName: "Anna Berg",
    department: "Shop",
    workZone: "Yard",
    identifier: `000000${CARD}`,
  };
  // The same passage reads 0 here, INSIDE on the map and inside in the request for past events.
  expect(shown[0]).toMatchObject({ ...snapshot, direction: 0 });
  await vi.waitFor(async () => {
    const map = await root.get("/accessGateway/map");
    expect(map.body).toMatchObject({
      messageCode: "ACCESS_GATEWAY_MAP_GET_OK",
      data: [{ direction: "INSIDE", type: "EVENT_KEY_FOUND_DOOR_UNLOCKED" }],
    });
  });
  const past = await root.send("POST", "/fotoverification/event", { direction: "inside", limit: 1 });
  expect(past.body).toMatchObject({ messageCode: "FV_GET_OK", data: [snapshot] });

  // 65 KiB is 66,560 bytes. Close code 1009 means that a message was too big.
  const flood = await connect(root, port);
  flood.send("x".repeat(65 * 1024));
  expect(await once(flood, "close")).toContain(1009);
  // Eleven messages in a row are too many. Code 1006 is never sent: it tells that the socket ended
  // without a close frame.
  const restless = await connect(root, port);
  for (let message = 0; message < 11; message++)
    restless.send(JSON.stringify({ cmd: "upd_filter", data: {} }));
  expect(await once(restless, "close")).toContain(1006);

  await root.get("/logout");
  // If the socket outlived the session, this wait would not end and the test would time out.
  await once(screen, "close");
});
