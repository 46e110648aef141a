/*
 * Runs the fire, clock and work block tasks of a controller against a line with prepared answers,
 * and checks what was sent and what state the controller ends in. Time stands still unless a test
 * moves it, so intervals are checked to the millisecond. The line keeps its requests, and the
 * tests compare their payloads as hex text. All tests share one `Evacuation`, through which fires
 * are begun and ended.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { lineAnswering } from "../../../test/support/bus.ts";
import { Evacuation } from "../../models/evacuation.ts";
import type { Models } from "../../models/registry.ts";
import { ok } from "../../utils/response.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { syncTimeThread } from "./clock.ts";
import { Controller } from "./controller.ts";
import { getFireCommandKind, syncFireModeTask } from "./fire.ts";
import { handleFireEvent } from "./fireEvents.ts";
import { syncGenericInfoTask } from "./genericInfo.ts";

/**
 * Months count from 0, so this is 1 June 2026, 12:00 UTC. With the offset of three hours below,
 * the wall clock of the door shows 15:00.
 */
const NOW = Date.UTC(2026, 5, 1, 12);
const HOUR = 3_600_000;
const DONE = "55";

/**
 * Holds just what the tasks ask for here. `Evacuation` is the real class, the rest are stubs that
 * succeed.
 */
const models = {
  utcTimeZone: { getGMTOffset: async () => ok("OK", 3 * HOUR) },
  Controller: { setGlobalProps: async () => ok("OK") },
  LockTime: { keep: async () => ok("OK") },
  Evacuation: new Evacuation({} as never, {} as never),
} as unknown as Models;

const controllers: Controller[] = [];

function controllerOf(type: string, hasBlockMode = true): Controller {
  const fields = { id: 7, idOnBus: 2, serial: "4682", type, state: "ACTIVE", inSystem: true };
  const controller = new Controller(fields, { models, accessGate: new AccessGateWayClass(models) });
  // Type and flags are set by hand, since no passport is read in these tests.
  Object.assign(controller.info, { flags: { isWeigandMode: false }, subFlags: { hasBlockMode } });
  controllers.push(controller);
  return controller;
}

/**
 * Ends the fire for the device in `Evacuation`, which is a different step from setting `fireMode`
 * to false in the modes.
 */
const endFire = ({ props }: Controller) => models.Evacuation.end([props.device]);

const busOf = (line: ReturnType<typeof lineAnswering>) => ({ header: HEADER_BYTE, line });

/** What goes to a controller when its fire mode is seen to after so many milliseconds. */
async function sentAfter(ms: number, controller: Controller, line: ReturnType<typeof lineAnswering>) {
  // Counts from the present fake time, so the delays of successive calls add up. A negative value
  // sets the clock back.
  vi.setSystemTime(Date.now() + ms);
  const before = line.requests.length;
  await syncFireModeTask(controller, busOf(line));
  // Only the requests of this pass. 01010101 and 00000000 are the fire mode command for on and
  // off, 0100 opens the door to go out.
  return line.requests.slice(before).map(({ payload }) => payload.toString("hex"));
}

beforeEach(() => {
  // Only `Date` is faked. Real timers go on, which `vi.waitFor` needs to poll.
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  vi.spyOn(console, "log").mockImplementation(() => {});
});

afterEach(() => {
  // `splice(0)` empties the list and hands over its contents, so no controller is stopped again
  // after the next test.
  for (const controller of controllers.splice(0)) controller.stop();
  vi.useRealTimers();
});

describe("fire mode", () => {
  // The second row shows that a W-2T gets the command even without block mode.
  test.each([
    ["W-2T Net", true, "MODE_CMD"],
    ["W-2T Web", false, "MODE_CMD"],
    ["Vantel Net", true, "MEMORY"],
    ["Solvo-II Net", false, "DOOR"],
  ])("%s with block mode %s is evacuated by %s", (type, hasBlockMode, kind) => {
    expect(getFireCommandKind(controllerOf(type, hasBlockMode))).toBe(kind);
  });

  test("the command repeats until the controller confirms it, and ends once", async () => {
    const controller = controllerOf("W-2T Net");
    const line = lineAnswering(DONE);
    await controller.props.updateModes({ fireMode: true });
    expect(await sentAfter(0, controller, line)).toEqual(["01010101"]);
    // 7199 ms are one too few: the command is due again after 7200, although the controller has
    // answered the first one with `DONE`.
    expect(await sentAfter(7199, controller, line)).toEqual([]);
    expect(await sentAfter(1, controller, line)).toEqual(["01010101"]);
    // The event, not the answer to the command, confirms the fire mode. Its time is that of the
    // wall clock, hence the three hours.
    handleFireEvent(controller, { flags: 0x0901, time: Date.now() + 3 * HOUR });
    expect(await sentAfter(60_000, controller, line)).toEqual([]);

    await controller.props.updateModes({ fireMode: false });
    // Changing the modes alone sends nothing. The command to end goes out only once `Evacuation`
    // knows of the end.
    expect(await sentAfter(60_000, controller, line)).toEqual([]);
    endFire(controller);
    controller.lastFireCmdStamp = 0;
    expect(await sentAfter(0, controller, line)).toEqual(["00000000"]);
    // For the end the answer `DONE` is enough. No event follows here, and still nothing is
    // repeated.
    expect(await sentAfter(60_000, controller, line)).toEqual([]);
  });

  test("a door without fire mode is held open, also one that misses polls meanwhile", async () => {
    const controller = controllerOf("Solvo-II Net", false);
    const line = lineAnswering(DONE);
    await controller.props.updateModes({ fireMode: true });
    expect(await sentAfter(0, controller, line)).toEqual(["0100"]);
    // Being offline must not stop the opening, or the door would lock during a fire.
    controller.setOfflineState();
    expect(await sentAfter(1500, controller, line)).toEqual(["0100"]);
    // The server's clock was set back.
    expect(await sentAfter(-HOUR, controller, line)).toContain("0100");
  });

  test("a door without fire mode that locks after a second is opened twice as often", async () => {
    const controller = controllerOf("Solvo-II Net", false);
    // The third answer holds the lock times in tenths of a second: 0x0a is an opening time of 1
    // second.
    const line = lineAnswering(DONE, DONE, "0a0564", DONE);
    await controller.props.updateModes({ fireMode: true });
    expect(await sentAfter(0, controller, line)).toEqual(["0100"]);
    // Now there is time to ask for its opening time, too.
    expect(await sentAfter(1500, controller, line)).toContain("0100");
    // With the door locking after 1 second the next opening is due after 500 ms, so 499 are still
    // too few.
    expect(await sentAfter(499, controller, line)).toEqual([]);
    expect(await sentAfter(1, controller, line)).toEqual(["0100"]);
  });

  test("a door that refuses evacuation is held open, and now and then gets the command again", async () => {
    const controller = controllerOf("W-2T Net");
    const line = lineAnswering("00", DONE);
    await controller.props.updateModes({ fireMode: true });
    // The refusal is answered in the same pass: the door is opened at once instead of waiting for
    // the next turn.
    expect(await sentAfter(0, controller, line)).toEqual(["01010101", "0100"]);
    // Four passes of 1500 ms make 6000, which is less than the 7200 after which the command is due
    // again. The fifth makes 7500, so the command goes out then.
    for (let held = 1; held <= 4; held++) expect(await sentAfter(1500, controller, line)).toEqual(["0100"]);
    expect(await sentAfter(1500, controller, line)).toEqual(["01010101"]);
    // This time the command was accepted, so the door needs no opening and the next command has to
    // wait.
    expect(await sentAfter(1500, controller, line)).toEqual([]);
  });

  test("a fire that begins while a door hears of the end of the last one is told at once", async () => {
    const controller = controllerOf("W-2T Net");
    const line = lineAnswering(DONE);
    endFire(controller);
    // Not awaited yet, so that the new fire begins while the command to end the last one is on its
    // way.
    const ending = syncFireModeTask(controller, busOf(line));
    models.Evacuation.begin([controller.props.device]);
    Object.assign(controller, { fireOnPending: true, lastFireCmdStamp: 0 });
    await ending;
    await controller.props.updateModes({ fireMode: true });
    // No time has passed, so this fails if the finished command leaves a stamp or clears a flag
    // that holds the new one back.
    expect(await sentAfter(0, controller, line)).toEqual(["01010101"]);
  });

  test("a refused command is repeated after its time, and shown as an error", async () => {
    const controller = controllerOf("Vantel Net");
    const line = lineAnswering("00", DONE);
    endFire(controller);
    // The answer 00 isn't `DONE`. The end of the fire stays pending, which is what brings about
    // the repetition below.
    expect(await syncFireModeTask(controller, busOf(line))).toMatchObject({ status: "ERROR_INVALID_HANDLE" });
    expect(controller).toMatchObject({
      status: "ERROR",
      error: "FIRE_MODE_ERROR_VALUE",
      fireOffPending: true,
    });
    vi.setSystemTime(NOW + 7200);
    await syncFireModeTask(controller, busOf(line));
    expect(controller).toMatchObject({ status: "ONLINE", fireOffPending: false });
  });

  // Each row gives flags, age of the event in milliseconds against now, the expected state and the
  // alarm. In these rows the low byte is the reason, as 0x0107 with reason 7 shows, and 0x0100 is
  // set wherever the fire mode is on. An old event still changes the state but raises no alarm,
  // and neither does a command.
  test.each([
    ["on by command", 0x0901, 0, 1, undefined],
    ["on by the fire input", 0x0303, 0, 1, "On by sensor Fire"],
    ["on by the fire input, two minutes ago", 0x0303, -120_000, 1, undefined],
    ["on for a reason of its own", 0x0107, 60_000, 1, "Unknown reason 7"],
    ["off by the temperature sensor", 0x0004, 0, 0, undefined],
  ])("a controller that is %s", async (_, flags, age, fireState, alarm) => {
    const controller = controllerOf("W-2T Net");
    // The offset comes from an asynchronous call. Before it is there, an event with wall time
    // would seem three hours off.
    await vi.waitFor(() => expect(controller.props.utcTimeZone.GMTOffset).toBe(3 * HOUR));
    controller.knownFires.areComplete = true;
    const alarms: string[] = [];
    const { eventTransmiter } = controller.services.accessGate;
    eventTransmiter.on("AGW_FIRE_ALARM", ({ reasonName }) => alarms.push(reasonName));
    handleFireEvent(controller, { flags, time: NOW + 3 * HOUR + age });
    expect(controller).toMatchObject({ fireState, modes: { fire: fireState === 1 } });
    expect(alarms).toEqual(alarm ? [alarm] : []);
  });
});

describe("the clock", () => {
  // Ten seconds are still tolerated, one millisecond more is not, in either direction.
  test.each([
    [10_000, 0],
    [10_001, 1],
    [-10_001, 1],
  ])("%s ms off is written %s times", async (difference, times) => {
    const controller = controllerOf("W-2T Net");
    await controller.props.timeZoneCheck();
    // The clock of the controller shows wall time, so the difference is added on top of the
    // offset.
    controller.time = { stamp: NOW + 3 * HOUR + difference };
    const line = lineAnswering(DONE);
    await syncTimeThread(controller, busOf(line));
    expect(line.requests).toHaveLength(times);
    expect(controller.status).toBe("ONLINE");
  });
});

describe("the work block", () => {
  /** 15:00:00 on 1 June 2026, door open and blocked, mode "free", pointers 320 and 56. */
  const block = "0000150101062625014000380cb1a2000000";

  test("shows modes, clock and last card", async () => {
    const controller = controllerOf("W-2T Net");
    const line = lineAnswering(block);
    expect(await syncGenericInfoTask(controller, busOf(line), true)).toMatchObject({ status: "OK" });
    // Clock, modes, pointers and card come from a single read.
    expect(line.requests).toHaveLength(1);
    const iso = { year: 2026, month: 5, day: 1, hours: 15, minutes: 0, seconds: 0 };
    expect(controller).toMatchObject({ status: "ONLINE", time: { stamp: NOW + 3 * HOUR, iso } });
    // The mode byte 0x25 has bits 0 and 2 set, for the open and the blocked door, and 2 in bits 4
    // and 5.
    expect(controller.modes.values()).toMatchObject({ doorState: 1, doorBlock: 1, blockMode: { code: 2 } });
    expect(controller.props.modes.blockMode).toMatchObject({ name: "FREE_MODE" });
  });

  test("that can't be read lets the controller rest", async () => {
    const controller = controllerOf("W-2T Net");
    // An empty answer is shorter than the block, so nothing of it may be decoded.
    const result = await syncGenericInfoTask(controller, busOf(lineAnswering("")), true);
    expect(result).toMatchObject({ status: "ERROR_INVALID_HANDLE" });
    expect(controller).toMatchObject({ status: "WAIT_REPAIR", error: "READ_INFO_ERROR" });
  });

  test("tells when the converter doesn't know the address any more", async () => {
    const line = lineAnswering();
    // The line itself reports success. The trouble is in the payload, and its code has to come
    // through as the data of the result.
    line.write = async () => ({ status: "OK", message: "", payload: Buffer.from("\x02HC\r") });
    const result = await syncGenericInfoTask(controllerOf("W-2T Net"), busOf(line), true);
    expect(result.data).toMatchObject({ code: "UNKNOWN_CONTROLLER" });
  });
});
