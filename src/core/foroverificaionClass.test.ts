/*
 * Runs the photo verification service over real sockets on the local machine, with the gateway's
 * transmitter in the role of the doors. `start` creates gateway and service, `open` connects a
 * screen that collects what it receives, and the tests transmit events or change the conditions
 * and then wait for what reaches the screens. Tests that read rows stand inside `onBothEngines`;
 * the others get an empty object for the models. Each test stops its own service.
 */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { onBothEngines } from "../../test/support/database.ts";
import { askForHttps } from "../../test/support/https.ts";
import { dataOf } from "../../test/support/results.ts";
import { insertSite } from "../../test/support/site.ts";
import type { Models } from "../models/registry.ts";
import { type AccessEvent, AccessGateWayClass } from "./accessGatewayClass.ts";
import { FotoVerificationClass, type FVSnaphot, type Guard } from "./foroverificaionClass.ts";

const [ANNA, OFFICE, YARD, DEPARTMENT, POINT] = [1, 1, 2, 1, 1];
/**
 * A guard that answers no status refuses nobody.
 */
const admitted: Guard = async () => undefined;

/**
 * Enough for tests that transmit no passage and ask for no history: the service itself then reads
 * nothing from the models.
 */
const noModels = {} as Models;

/** A service on one of these ports, by default any free one, and what happens at the doors. */
async function start(models: Models, { guard = admitted, ports = [0, 0] } = {}) {
  // Has to come before the service is created, which reads both variables while its fields are set
  // up. Port 0 lets the system choose a free one.
  vi.stubEnv("WS_PORT_START", String(ports[0]));
  vi.stubEnv("WS_PORT_END", String(ports[1]));
  const gateway = new AccessGateWayClass(models);
  const service = new FotoVerificationClass(models, gateway, guard);
  // The status is handed on unchecked, because one test expects the start to fail. `info.port` is
  // null then, and the address can't be used.
  const { status } = await service.init();
  const pass = (event: Partial<AccessEvent>) => gateway.eventTransmiter.transmit(event as AccessEvent);
  return { gateway, service, status, pass, address: `127.0.0.1:${service.info.port}/fotoverification` };
}

/** A screen with what it has been shown, and how often it was answered. */
async function open(url: string) {
  // Without this option the client would turn down a certificate that it can't trace to a known
  // authority.
  const socket = new WebSocket(url, { rejectUnauthorized: false });
  const shown: FVSnaphot[] = [];
  const answers: string[] = [];
  socket.on("message", (data) => {
    const text = String(data);
    // An empty text is the answer to a message; anything else is a snapshot in JSON. Keeping them
    // apart lets the tests count both.
    if (text) shown.push(JSON.parse(text));
    else answers.push(text);
  });
  await once(socket, "open");
  const send = async (text: string) => {
    socket.send(text);
    // The answer tells that the message has been read.
    socket.ping();
    // The close is for messages that end the connection: no pong would come then, and the wait
    // would never end.
    await Promise.race([once(socket, "pong"), once(socket, "close")]);
  };
  return {
    socket,
    shown,
    answers,
    send,
    say: (cmd: string, data?: unknown) => send(JSON.stringify({ cmd, data })),
  };
}

onBothEngines((database) => {
  let models: Models;
  let event: Partial<AccessEvent>;

  beforeAll(async () => {
    ({ models } = database);
    await insertSite(models);
    const emploeeProps = dataOf(await models.Employee.readData(ANNA));
    event = {
      emploeeProps,
      code: "000000C2448A",
      time: 5,
      instant: 3,
      type: 2,
      direction: 0,
      entityId: OFFICE,
      passPointId: POINT,
    };
  });

  test("screens are shown who passes, each what it asks for, with one look at the zone", async () => {
    const { service, pass, address } = await start(models);
    const [all, leaving, narrow] = [
      await open(`ws://${address}`),
      await open(`ws://${address}`),
      await open(`ws://${address}`),
    ];
    // Counts the reads of zone names while the real method goes on answering.
    const readsZone = vi.spyOn(models.Entity, "getEntitysShortInfo");
    await all.say("start");
    await leaving.say("start", { direction: "outside" });
    await narrow.say("upd_filter", { departments: [""], employees: [String(ANNA)], entitys: [YARD] });
    await narrow.say("start");
    // A text in place of a list doesn't cost a live screen its connection, whereas the history
    // refuses it.
    await narrow.say("upd_filter", { entitys: "1" });
    // The answers tell a screen that it isn't cut off.
    expect([all, narrow].map(({ answers }) => answers.length)).toEqual([1, 3]);

    // The hidden record goes first. If it were shown, `all` would have three snapshots at the end
    // in place of two.
    pass({ ...event, displayFlag: false });
    pass(event);
    await vi.waitFor(() => expect(all.shown).toHaveLength(1));
    // A missing photo is an empty text here, while the history gives null for the same person.
    expect(all.shown[0]).toEqual({
      fullName: "Anna Berg",
      shortName: "",
      position: "",
      imgDist: "",
      department: "Office",
      sex: null,
      personalNumber: null,
      description: null,
      comment: null,
      workZone: "Office",
      identifier: "000000C2448A",
      time: 5,
      instant: 3,
      direction: 0,
      directionType: 2,
    });
    // Two events have been transmitted, but the hidden one is dropped before its zone is looked
    // up.
    expect(readsZone).toHaveBeenCalledTimes(1);
    pass({ ...event, direction: 1, entityId: YARD });
    await vi.waitFor(() =>
      expect([all, leaving, narrow].map(({ shown }) => shown.length)).toEqual([2, 1, 1]),
    );
    // The name is read once for an event, not once for a screen: four snapshots have gone out
    // after two reads.
    expect(readsZone).toHaveBeenCalledTimes(2);
    // The next test uses the same models.
    readsZone.mockRestore();
    service.stop();
  });

  test("the history narrows the newest records, and refuses a text in place of a list", async () => {
    const { service } = await start(models);
    const found = async (filter: object, limit?: number) => dataOf(await service.getEvents(filter, limit));
    // Ids are accepted as texts and as numbers: "1" finds the same zone as 1 would.
    expect(
      await found({ direction: "inside", entitys: ["1"], departments: [DEPARTMENT], passPoint: [POINT] }),
    ).toEqual([
      expect.objectContaining({
        fullName: "Anna Berg",
        imgDist: null,
        identifier: "000000C2448A",
        workZone: "Office",
      }),
    ]);
    // An empty list is a filter that nothing fits, not the absence of one.
    for (const filter of [{ direction: "outside" }, { employees: [] }, { departments: [""] }])
      expect(await found(filter)).toEqual([]);
    // A limit of 0 means no records; it isn't taken for a missing limit.
    expect(await found({ direction: "all-direction", employees: null }, 0)).toEqual([]);
    // The refusal arrives as an answer with a status. The promise isn't rejected.
    expect(await service.getEvents({ employees: "1" })).toMatchObject({
      status: "ERROR_INVALID_DATA",
      message: "incoming filters have to be is array",
    });
    service.stop();
  });
});

test("over HTTPS the screens are served with the certificate of the pages", async () => {
  // Comes before `start`, because the web server is made together with the service.
  const stop = askForHttps();
  const { service, address } = await start(noModels);
  const { socket } = await open(`wss://${address}`);
  expect(socket.readyState).toBe(WebSocket.OPEN);
  await expect(open(`ws://${address}`)).rejects.toThrow();
  service.stop();
  stop();
});

test("whoever isn't admitted gets no socket, and whoever is no longer loses it", async () => {
  // The guard reads this variable anew at each call, so that changing it below also affects a
  // connection that is already open.
  let refusal: number | undefined = 401;
  const { service, address } = await start(noModels, { guard: async () => refusal });
  await expect(open(`ws://${address}`)).rejects.toThrow("401");
  refusal = undefined;
  const { socket } = await open(`ws://${address}`);
  // The service asks the guard again every second, so the close follows without anything being
  // sent.
  refusal = 403;
  await once(socket, "close");
  await vi.waitFor(() => expect(service.connPool.size).toBe(0));
  service.stop();
});

test("screens lose the connection while people pass of whom nobody learns", async () => {
  const { gateway, service, address } = await start(noModels);
  const { socket } = await open(`ws://${address}`);
  const journal = {};
  // One entry that has been waiting for 60 seconds is enough for the gateway to count as late.
  // That closes open screens and refuses new ones with 503, until the entry is gone.
  gateway.unstored.set(journal, Date.now() - 60_000);
  await once(socket, "close");
  await expect(open(`ws://${address}`)).rejects.toThrow("503");
  gateway.unstored.delete(journal);
  await open(`ws://${address}`);
  service.stop();
});

test("a screen that gives no sign of life any more is let go", async () => {
  // Only intervals are faked, and before any screen connects. The sockets themselves go on in real
  // time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { service, address } = await start(noModels);
  // This client leaves pings unanswered, although its connection stays open.
  const sleeping = new WebSocket(`ws://${address}`, { autoPong: false });
  await once(sleeping, "open");
  const awake = await open(`ws://${address}`);
  // Two steps of 30 seconds, with a round trip after each. It gives the answers of `awake` real
  // time to arrive; a single jump of 60 seconds would leave none.
  for (let time = 0; time < 2; time++) {
    vi.advanceTimersByTime(30_000);
    await awake.say("upd_filter");
  }
  await vi.waitFor(() => expect(service.connPool.size).toBe(1));
  expect(awake.socket.readyState).toBe(WebSocket.OPEN);
  service.stop();
  vi.useRealTimers();
});

test.each(["no JSON", "7", "null", '{"cmd":"stop"}'])("%s closes the connection", async (message) => {
  const { service, address } = await start(noModels);
  const [other, screen] = [await open(`ws://${address}`), await open(`ws://${address}`)];
  // An unknown command is tolerated. Text that isn't JSON, JSON that isn't an object, and "stop"
  // end the connection, but only that of the screen that sent them.
  await other.say("dance");
  await screen.send(message);
  expect(screen.socket.readyState).not.toBe(WebSocket.OPEN);
  expect(other.socket.readyState).toBe(WebSocket.OPEN);
  service.stop();
});

test("the next port is taken when one isn't free, and none when all are taken", async () => {
  // Holds a port that the system has chosen, so that the first attempt of the service is bound to
  // fail.
  const taken = createServer().listen(0);
  await once(taken, "listening");
  const { port } = taken.address() as AddressInfo;
  // Another program can have the next one, too.
  const { service } = await start(noModels, { ports: [port, port + 9] });
  expect(service.info.port).toBeGreaterThan(port);
  service.stop();
  // From the greater to the smaller end there is but one port to try.
  const without = await start(noModels, { ports: [port + 1, port] });
  // A failed start is answered with a status, not thrown, and leaves the port null.
  expect([without.status, without.service.info.port]).toEqual(["UNEXPTED_ERROR", null]);
  without.service.stop();
  taken.close();
});
