/*
 * Drives doors through the server's interface and compares its answers with the state of the
 * simulated controllers. The setup adds the converter and its four controllers the way an operator
 * would, and goes on once all of them are polled. The tests then open doors, change settings,
 * start fires and cut the line. Some of them leave a mode or a fire behind them unless they undo
 * it, so they restore the normal state before they end.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { type Site, startSite } from "../simulator/index.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

interface Row {
  id: number;
  name: string;
  serial: string;
  status: string;
  inSystem: boolean;
  converter: { id: number };
}

const page = "draw=1&start=0&length=100";

let site: Site;
let server: TestServer;
let root: Browser;

setUp(async () => {
  site = await startSite();
  server = await TestServer.start();
  root = await server.asRoot();
  await addDoors();
  return async () => {
    await server.remove();
    await site.stop();
    expect(site.complaints).toEqual([]);
  };
});

/**
 * Nothing is asserted here, because several tests expect a refusal and look at its status and
 * code.
 */
async function send(method: string, path: string, body?: object) {
  const reply = await root.send(method, path, body);
  const { messageCode, data } = reply.body as { messageCode: string; data: Record<string, unknown> };
  return { status: reply.status, messageCode, data };
}

async function controllers(): Promise<Row[]> {
  return ((await root.get(`/controllers?${page}`)).body as { data: Row[] }).data;
}

/**
 * Reads the list anew on each call, so the row shows the present status. The serial comes as a
 * string and is compared as a number.
 */
async function door(serial: number): Promise<Row> {
  const found = (await controllers()).find((row) => Number(row.serial) === serial);
  if (!found) throw new Error(`There is no controller ${serial}`);
  return found;
}

const within = (timeout: number, check: () => Promise<void>) => vi.waitFor(check, { timeout, interval: 100 });

async function open({ id, converter }: Row, direction = "0") {
  return send("POST", `/converter/${converter.id}/controller/${id}/door`, { direction });
}

/** A converter that is added shows its controllers, and they are polled once they are added. */
async function addDoors(): Promise<void> {
  const line = { type: "TCP", address: "127.0.0.1", port: site.port };
  const added = await send("POST", "/converter", { info: {}, line });
  expect(added).toMatchObject({ messageCode: "CONVERTER_ADD_OK", data: { inSystem: true } });
  // The list of controllers is complete only when the converter has counted all four.
  await within(10_000, async () => {
    const { data } = await send("GET", `/converters?${page}`);
    expect(data).toMatchObject({ data: [{ id: added.data.id, status: "CONNECTED", controllerQty: 4 }] });
  });
  // Found on the line but not yet in the system: adding them is a separate step, which sends back
  // each row as it was listed.
  const found = await controllers();
  expect(found.map(({ serial, inSystem }) => [serial, inSystem])).toEqual(
    site.controllers.map(({ serial }) => [serial, false]),
  );

  for (const row of found)
    expect(await send("POST", `/converter/${added.data.id}/controller`, row)).toMatchObject({
      messageCode: "CONTROLLER_CONVERTER_ADD_OK",
      data: { isNew: true, serial: String(row.serial) },
    });
  await within(10_000, async () => {
    // A controller that isn't in the system gives false instead of its status, so one comparison
    // checks both.
    const statuses = (await controllers()).map(({ status, inSystem }) => inSystem && status);
    expect(statuses).toEqual(Array(4).fill("ONLINE"));
  });
}

/**
 * Counts all events of the simulated controller, of whatever kind. It is the measure of how often
 * the door has really opened, independent of what the server says.
 */
const openings = () => site.controller(2).events().length;

test("a door opens", async () => {
  expect(await open(await door(4682))).toMatchObject({
    status: 200,
    messageCode: "CONTROLLER_CONVERTER_OPEN_DOOR_OK",
    data: { status: "OK" },
  });
  // An exact count, so this holds only on a controller where nothing has happened before.
  expect(openings()).toBe(1);
});

test("lock times reach the controller, except those that don't fit", async () => {
  const gate = await door(4682);
  const path = `/controller/${gate.id}/params`;
  // The controller keeps each as one byte of ten times the value: 5, 2 and 7.5 become 50, 20 and
  // 75, or 32 14 4b in hex, as read from its memory below.
  const times = { lockOpenTime: 5, waitForOpenTime: 2, waitForLoseTime: 7.5 };
  const written = await send("PUT", path, { ...gate, name: "Gate", lockTimeParams: times });
  expect(written).toMatchObject({
    messageCode: "CONTROLLER_PARAMS_UPDATE_OK",
    data: { lockTimeParams: times },
  });
  // 30 would be 300, more than the 255 that a byte holds. The request still gets an answer, but
  // without lock times, and the earlier ones stay in the controller.
  const refused = await send("PUT", path, {
    ...gate,
    name: "Gate",
    lockTimeParams: { ...times, lockOpenTime: 30 },
  });
  expect(refused.data).not.toHaveProperty("lockTimeParams");
  expect(site.controller(2).memory(0xa0, 0).toString("hex", 0, 3)).toBe("32144b");
  expect(await send("GET", path)).toMatchObject({
    data: { name: "Gate", isSync: true, lockTimeParams: times },
  });
});

test("a mode that has just been set isn't put back by the next save", async () => {
  const { id } = await door(4682);
  const path = `/controller/${id}/params`;
  const settings = async () => (await send("GET", path)).data;
  // Going back to normal in between makes both other modes start from the same state, and leaves
  // the door normal at the end.
  for (const [code, blockMode] of [
    [2, "free"],
    [0, "normal"],
    [1, "block"],
    [0, "normal"],
  ]) {
    const { modes } = await settings();
    await send("PUT", path, { modes: { ...(modes as object), blockMode: code, securMode: code === 1 } });
    // The settings are read back and saved whole with a new description. If the server still gave
    // out the former mode, this save would write it to the door again.
    expect(await send("PUT", path, { ...(await settings()), desc: `${blockMode}` })).toMatchObject({
      status: 200,
    });
    expect(site.controller(2).status).toMatchObject({ blockMode, security: code === 1 });
  }
});

test("a controller that replaces itself stays, with its journal", async () => {
  const gate = await door(4682);
  await open(gate);
  // The total, not the rows of the page, so the limit of 100 doesn't matter.
  const journal = async () => (await send("GET", `/controller/${gate.id}/events?${page}`)).data.recordsTotal;
  await within(3000, async () => expect(await journal()).toBe(openings()));
  // The controller is given as its own replacement. Treating it as a new one would show in a
  // changed id or an emptied journal.
  expect(await send("PUT", `/controller/${gate.id}/replace`, gate)).toMatchObject({
    messageCode: "CONTROLLER_REPLACE_OK",
  });
  expect(await door(4682)).toMatchObject({ id: gate.id, name: gate.name, inSystem: true });
  expect(await journal()).toBe(openings());
});

test("fire at one door locks the commands to all, until the operator ends it", async () => {
  const mode = async () => (await send("GET", "/mode")).data.mode;
  site.controller(3).fire(true);
  await within(3000, async () => expect(await mode()).toBe("FIRE"));
  const gate = await door(4682);
  // This door is at address 2 while the fire is at 3: the lock is for the whole site.
  expect(await open(gate)).toMatchObject({
    status: 423,
    messageCode: "FIRE_MODE_CONTROL_LOCKED",
    data: { fireLock: true },
  });

  site.controller(3).fire(false);
  // The input is off, yet the mode stays. A value in small letters is refused and must not end the
  // fire by accident.
  expect(await send("POST", "/mode", { mode: "fire" })).toMatchObject({
    status: 500,
    messageCode: "FIRE_MODE_SET_ERROR_INVALID_DATA",
  });
  expect(await mode()).toBe("FIRE");
  expect(await send("POST", "/mode", { mode: "NORMAL" })).toMatchObject({
    status: 200,
    data: { mode: "NORMAL" },
  });
  // A failed attempt starts again with the first door, so doors may open several times here. Tests
  // that count openings therefore compare with a count taken before.
  await within(10_000, async () => {
    for (const row of await controllers()) expect(await open(row)).toMatchObject({ status: 200 });
  });
});

test("a door that its own fire input holds open gets its name at once, and its hours once it is free", async () => {
  const device = site.controller(3);
  const { id } = await door(device.serial);
  const path = `/controller/${id}`;
  // Releases the input even if an assertion fails, so that this fire doesn't reach into another
  // test.
  onTestFinished(() => void device.fire(false));
  device.fire(true);
  // The fire has to be known before the mode is set back, or it would be reported afterwards and
  // lock everything again.
  await within(3000, async () => expect((await send("GET", "/mode")).data.mode).toBe("FIRE"));
  await send("POST", "/mode", { mode: "NORMAL" });

  const { data } = await send("GET", `${path}/params`);
  expect(await send("PUT", `${path}/params`, { ...data, name: "Stairs" })).toMatchObject({ status: 200 });
  expect(await door(device.serial)).toMatchObject({ name: "Stairs" });
  // A changed lock time has to be written to the controller, which its input prevents. The code
  // differs from that of the fire mode, which is already over.
  const lockTimeParams = { ...(data.lockTimeParams as object), lockOpenTime: 9 };
  expect(await send("PUT", `${path}/params`, { lockTimeParams })).toMatchObject({
    status: 423,
    messageCode: "FIRE_INPUT_CONTROL_LOCKED",
  });
  // Mode 2 is the one that the controller reports as free, as in the test of the modes above.
  const free = { days: 127, from: 0, to: 86_340_000, active: true, mode: 2 };
  const periods = [1, 2].map((number) => ({ ...free, number }));
  // Accepted at once although the door can't take it yet: its state is unchanged until the input
  // is released, and then the hours arrive without another request.
  expect(await send("PUT", `${path}/modeZones`, periods)).toMatchObject({ status: 200 });
  expect(device.status).toMatchObject({ evacuation: true, blockMode: "normal" });
  device.fire(false);
  await within(20_000, async () =>
    expect(device.status).toMatchObject({ evacuation: false, blockMode: "free" }),
  );
  // The same periods with mode 0 take the door out of free mode again.
  await send(
    "PUT",
    `${path}/modeZones`,
    periods.map((period) => ({ ...period, mode: 0 })),
  );
  await within(20_000, async () => expect(device.status).toMatchObject({ blockMode: "normal" }));
}, 60_000);

test("a door that couldn't be opened stays closed when the converter is back", async () => {
  const gate = await door(4682);
  // Taken before the line breaks, so that the failed command would be counted if it were carried
  // out late.
  const before = openings();
  await site.offline();
  const asked = Date.now();
  expect((await open(gate)).messageCode).toMatch(/^CONTROLLER_CONVERTER_OPEN_DOOR_ERROR/);
  // The operator has to hear of the failure promptly, not when the converter is back.
  expect(Date.now() - asked).toBeLessThan(2000);
  await within(10_000, async () => expect(await door(4682)).toMatchObject({ status: "OFFLINE" }));
  await site.online();
  await within(10_000, async () => expect(await door(4682)).toMatchObject({ status: "ONLINE" }));
  expect(await open(gate)).toMatchObject({ status: 200 });
  // One more, from the second command. Had the first been kept and sent after the reconnection,
  // there would be two.
  expect(openings()).toBe(before + 1);
});
