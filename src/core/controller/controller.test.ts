/*
 * Tests the controller object, first alone and then against a simulated bus, with the whole suite
 * registered for the databases that the wrapper hands in. Before each test the controller table is
 * emptied and a row for a new controller is inserted, so state changes can be checked in the
 * object and in the database alike. The inner group opens a simulated site and gives the
 * controller the passport of the device at address 2. From there commands run through the real
 * functions, and the tests compare three views: what the object believes, what is stored, and what
 * the simulated door holds. The controller has to be stopped after each test, because it owns
 * timers.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { Site } from "../../../simulator/index.ts";
import { openBus } from "../../../test/support/bus.ts";
import { onBothEngines } from "../../../test/support/database.ts";
import type { Models } from "../../models/registry.ts";
import { isOk } from "../../utils/response.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import { assaignSystemSettings } from "../global.ts";
import { Controller } from "./controller.ts";
import { getLockParams, hasLockTimes, setDoorState, setLockParams, setMode, switchModes } from "./door.ts";
import { log } from "./log.ts";
import { getModeTimeZones, syncModeTimeZones, updateModeTimeZones } from "./modeZones.ts";
import { parseControllerInfo, pushBasicInfo } from "./passport.ts";
import type { Bus, Passport } from "./types.ts";

vi.spyOn(console, "log").mockImplementation(() => {});

const line = { name: "Gate", state: "ACTIVE", address: "10.0.0.5", port: 1000, connType: "TCP" };
const HOUR = 3_600_000;

onBothEngines((database) => {
  let models: Models;
  let controller: Controller;
  // The map itself is handed to the system settings, so a test can change a setting later with
  // `set` and needn't register it again.
  let settings: Map<string, { v: unknown }>;

  // Reads the row anew at each call, so an assertion on it proves that a change has reached the
  // database and not just the object.
  const stored = () => models.Controller.table.findById(controller.props.id);

  // The converter goes in first, because the controller's row needs its id. With `inSystem` and
  // the state ACTIVE the object starts as OFFLINE, not ONLINE: nothing has answered yet.
  beforeEach(async () => {
    models = database.models;
    await models.Controller.empty();
    settings = new Map([["time_zone_value", { v: 16 }]]);
    assaignSystemSettings({ values: settings });
    const { id: converterId } = await models.Converter.table.insert(line);
    const fields = { type: "W-2T Net", serial: "4682", idOnBus: 2, inverseDirection: false, state: "ACTIVE" };
    const row = await models.Controller.table.insert({ ...fields, converterId, utcTimeZoneId: 18 });
    const services = { models, accessGate: new AccessGateWayClass(models) };
    controller = new Controller({ ...row, inSystem: true }, services);
  });

  // Stopping comes before the real timers return, so that timers made under a fake clock are
  // cleared by the same clock.
  afterEach(() => {
    controller.stop();
    vi.useRealTimers();
  });

  describe("the state", () => {
    // Three misses are tolerated: the counter goes 1, 2, 3 without effect, and 4 exceeds the
    // limit. Coming online resets it to 0, so the later OFFLINE is due to the forced call alone
    // and not to misses left over.
    test("becomes offline with the fourth missed poll, or at once with the line", () => {
      controller.setOnlineState();
      const states = [1, 2, 3, 4].map(() => {
        controller.setOfflineState();
        return controller.status;
      });
      expect(states).toEqual(["ONLINE", "ONLINE", "ONLINE", "OFFLINE"]);
      controller.setOnlineState();
      controller.setOfflineState(true);
      expect(controller.status).toBe("OFFLINE");
    });

    // The first repair runs out and ends as OFFLINE, from where polling goes on. In the second the
    // controller answers while the timer is still pending; when that fires, it changes nothing, as
    // it acts on the status WAIT_REPAIR only.
    test("waits for repair, and is online as soon as the controller answers", () => {
      vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
      controller.setRepairState("READ_INFO_ERROR", "");
      vi.advanceTimersByTime(10_000);
      expect(controller.status).toBe("OFFLINE");
      controller.setRepairState("ERROR_TIMEOUT", "Write data timeout");
      controller.setOnlineState();
      vi.advanceTimersByTime(10_000);
      expect(controller.status).toBe("ONLINE");
    });

    test("stands in the system journal once while it changes all the time, with a count at the end", () => {
      vi.useFakeTimers();
      vi.spyOn(console, "log").mockImplementation(() => {});
      const lines: string[] = [];
      // Collects what goes to `report` and `journal`, but not `console`, where repeated failures
      // end up. `void` drops the new length that `push` returns.
      const note = (_: string, key: string, details = "") => void lines.push(`${key}${details}`);
      vi.spyOn(log, "report").mockImplementation(note);
      vi.spyOn(log, "journal").mockImplementation(note);
      // Plays a controller that answers every ten seconds. Both ends count: one minute makes 7
      // answers and moves the clock by 70 seconds.
      const answer = (minutes: number) => {
        for (let seconds = 0; seconds <= minutes * 60; seconds += 10) {
          controller.setOnlineState();
          vi.advanceTimersByTime(10_000);
        }
      };
      answer(1);
      // Answers for one or three minutes don't end the trouble, so these rounds add a single line.
      // Repairs and lost lines count as the same kind of failure, whatever their error key.
      for (let failures = 0; failures < 20; failures++) {
        controller.setRepairState("ERROR_TIMEOUT", "Write data timeout");
        controller.setRepairState("READ_INFO_ERROR", "");
        answer(1);
        controller.setOfflineState(true);
        answer(3);
      }
      // A clock error is of a kind of its own, and therefore gets a line although the silence has
      // been reported already.
      controller.setErrorState("TIME_WRITE_ERROR", "");
      answer(10);
      // ERROR_TIMEOUT is no message key and falls back to DEFAULT_MESSAGE. The count adds up as 20
      // rounds with two outages each, 40, and the clock error: two repairs with no answer between
      // them count once.
      expect(lines).toEqual([
        "ONLINE_STATE_ACTIVE  S/N: [4682]",
        "DEFAULT_MESSAGE CONTROLLER S/N: [4682] ERROR: [ERROR_TIMEOUT][Write data timeout]",
        "TIME_WRITE_ERROR CONTROLLER S/N: [4682] ERROR: [TIME_WRITE_ERROR][]",
        "ONLINE_STATE_ACTIVE  S/N: [4682] FAILURES: [41]",
      ]);
      // One that was away for long is back at once.
      controller.setOfflineState(true);
      vi.advanceTimersByTime(600_000);
      controller.setOnlineState();
      // The count is added only above 1, so a single outage ends with the plain line.
      expect(lines.slice(4)).toEqual([
        "OFFLINE_STATE_ACTIVE  S/N: [4682]",
        "ONLINE_STATE_ACTIVE  S/N: [4682]",
      ]);
      // `log` is one object shared by the tests that follow, which would otherwise go on writing
      // into this list.
      vi.mocked(log.report).mockRestore();
      vi.mocked(log.journal).mockRestore();
    });

    test("follows the operator's switch", async () => {
      expect((await controller.switchState("off")).status).toBe("ERROR_INVALID_PARAMETER");
      await controller.switchState("disactive");
      expect([controller.status, (await stored())?.state]).toEqual(["DISACTIVE", "DISACTIVE"]);
      // Switched on again it is merely OFFLINE: only an answer makes it ONLINE.
      await controller.switchState(1);
      expect(controller.status).toBe("OFFLINE");
    });
  });

  test("makes up cards for trials until it is stopped", () => {
    // `clearTimeout` has to be faked together with `setInterval`, because `stop` clears intervals
    // with it, too.
    vi.useFakeTimers({ toFake: ["setInterval", "clearTimeout"] });
    vi.stubEnv("TEST_ACCSESS_EVENT_INTERVAL", "500");
    const { props, services } = controller;
    const pushEvent = vi.spyOn(services.accessGate, "pushEvent");
    // The variable has to be set while the constructor runs, which starts the events, and can go
    // right afterwards. At 500 ms the first second brings two events, and the second after `stop`
    // none.
    const tried = new Controller({ id: props.id, serial: "4682", inSystem: true }, services);
    vi.unstubAllEnvs();
    vi.advanceTimersByTime(1000);
    tried.stop();
    vi.advanceTimersByTime(1000);
    expect(pushEvent).toHaveBeenCalledTimes(2);
  });

  test("a busy mark belongs to whoever set it", () => {
    const token = controller.startBusy("READ_CARDS", 10);
    expect(controller.startBusy("SCHEDULE_WRITE")).toBeNull();
    // An operation that was refused a mark holds null and may still call this at its end: null
    // doesn't match the mark of the other one, which stays.
    controller.endBusy(null);
    controller.updateBusy(token, 4);
    expect(controller.busy).toMatchObject({ operation: "READ_CARDS", progress: 4, total: 10 });
    // The mark remains the same object, so the old token stays valid, while 4 of 10 starts over as
    // 0 of 0.
    controller.setBusyOperation(token, "READ_ALL_EVENTS");
    expect(controller.busy).toMatchObject({ operation: "READ_ALL_EVENTS", progress: 0, total: 0 });
    controller.endBusy(token);
    controller.updateBusy(token, 5);
    expect(controller.busy).toBeNull();
  });

  describe("the properties", () => {
    test("take over modes that differ, and store them as numbers", async () => {
      const update = vi.spyOn(models.Controller, "setGlobalProps").mockClear();
      await controller.props.updateModes({ fireMode: true });
      // `true` was taken over as 1, so this is no difference and the database isn't written again.
      await controller.props.updateModes({ fireMode: 1 });
      expect(update).toHaveBeenCalledTimes(1);
      // One bad value doesn't hold back the good one: the answer is an error, yet the security
      // mode is stored as 1 and the block mode stays 0.
      const refused = await controller.props.updateModes({ blockMode: 7, securMode: true });
      expect(refused).toMatchObject({ status: "ERROR_INVALID_PARAMETER", message: "Some vlaues is wrong." });
      expect(await stored()).toMatchObject({ fireMode: 1, securMode: 1, blockMode: 0 });
    });

    test("follow the site's time zone or their own, and keep the last offset that was found", async () => {
      const { props } = controller;
      await props.timeZoneCheck();
      expect(props.utcTimeZone.GMTOffset).toBe(3 * HOUR);
      // Until now the controller's own zone 18 counted, with three hours. With this setting on,
      // the site's zone 16 takes over, with one.
      settings.set("time_zone_state", { v: true });
      await props.timeZoneCheck();
      expect(props.utcTimeZone.GMTOffset).toBe(HOUR);
      // No zone has this id. The offset found before stays in force, so the clock isn't left
      // without one.
      settings.set("time_zone_value", { v: 666 });
      await props.timeZoneCheck();
      expect(props.utcTimeZone.GMTOffset).toBe(HOUR);

      await props.set({ name: "Gate", activeGeneralTime: false, utcTimeZoneId: 17 });
      expect(props).toMatchObject({ name: "Gate", utcTimeZone: { GMTOffset: 2 * HOUR } });
      expect(await stored()).toMatchObject({ name: "Gate", activeGeneralTime: false, utcTimeZoneId: 17 });
    });
  });

  describe("on the bus", () => {
    let site: Site;
    let bus: Bus;

    // The parser expects six bytes ahead of the passport, which zeros fill here. A passport that
    // can't be parsed throws, and so fails the test at its cause.
    const passportOf = (address: number): Passport => {
      const bytes = Buffer.concat([Buffer.alloc(6), site.controller(address).passport()]);
      const passport = parseControllerInfo(bytes);
      if (!isOk(passport)) throw passport;
      return passport.data;
    };

    beforeEach(async () => {
      const opened = await openBus();
      ({ site, bus } = opened);
      pushBasicInfo(controller, passportOf(2));
      // Vitest runs a returned function after each test. Besides closing the bus it checks that
      // the simulated site had nothing to complain of, so a malformed request fails a test that
      // doesn't look for it.
      return async () => {
        await opened.close();
        expect(site.complaints).toEqual([]);
      };
    });

    test("loses its address to another device", () => {
      expect(controller).toMatchObject({ status: "OFFLINE", info: { memorySizeBits: 512 } });
      // The device at address 3 has another serial number. The controller must give up the
      // address, or its commands would go to a stranger's door.
      pushBasicInfo(controller, passportOf(3));
      expect(controller).toMatchObject({ status: "ERROR", error: "BASIC_INFO_PUSH_WRONG_SERIAL" });
      expect(controller.props.idOnBus).toBeNull();
    });

    test("opens its door, but not without an address", async () => {
      expect((await setDoorState(controller, bus, 1)).status).toBe("OK");
      expect(site.controller(2).events()).toMatchObject([{ raw: expect.stringMatching(/^09/) }]);
      controller.props.idOnBus = null;
      const sent = site.requests.length;
      expect((await setDoorState(controller, bus, 1)).status).toBe("ERROR_NOT_READY");
      // The refusal comes before anything is sent: the number of requests hasn't changed.
      expect(site.requests).toHaveLength(sent);
    });

    test("remembers its lock times", async () => {
      const times = { lockOpenTime: "3", waitForOpenTime: "0.5", waitForLoseTime: "10" };
      await setLockParams(controller, bus, times);
      const seconds = { lockOpenTime: 3, waitForOpenTime: 0.5, waitForLoseTime: 10 };
      expect(controller.lastLockParams).toMatchObject(seconds);
      site.fault("broken");
      expect((await getLockParams(controller, bus)).status).toBe("ERROR_INVALID_HANDLE");
      expect((await setLockParams(controller, bus, { ...times, lockOpenTime: 30 })).status).toBe(
        "ERROR_INVALID_PARAMETER",
      );
      // Neither the failed read nor the refused 30 seconds may overwrite what is remembered, which
      // still equals what the door holds.
      expect(controller.lastLockParams).toMatchObject(seconds);
      expect(site.controller(2).status.lockTimes).toEqual([3, 0.5, 10]);
    });

    test("has no lock times for sure after a lost answer until it tells them", async () => {
      const times = { lockOpenTime: 3, waitForOpenTime: 5, waitForLoseTime: 5 };
      const longer = { ...times, lockOpenTime: 20 };
      const known = () => [times, longer].map((each) => hasLockTimes(controller, each));
      await setLockParams(controller, bus, times);
      expect(known()).toEqual([true, false]);
      site.fault("broken");
      await setLockParams(controller, bus, longer);
      // The object can't tell whether the door has 3 or 20 seconds now, so it vouches for neither.
      // The read then shows that the command had arrived and only its answer was lost.
      expect(known()).toEqual([false, false]);
      await getLockParams(controller, bus);
      expect(known()).toEqual([false, true]);
    });

    test("is sent the modes that differ from what it has told, and answers with the first failure", async () => {
      controller.modes.update({ blockMode: 0, securMode: 0 });
      // This changes what is wanted, not what the controller has told. The next call asks for what
      // it has told, and therefore sends nothing.
      await switchModes(controller, { blockMode: 2, securMode: true });
      const sent = site.requests.length;
      expect(String(await setMode(controller, bus, { blockMode: 0, securMode: false }))).toBe(
        "OK::Done successfully",
      );
      expect(site.requests).toHaveLength(sent);
      expect((await setMode(controller, bus, { blockMode: 2 })).status).toBe("OK");
      expect(site.controller(2).status).toMatchObject({ blockMode: "free", security: false });

      site.fault("refused");
      // The fault hits the first command only. The block mode stays free, but the security mode is
      // still sent and taken, and the answer is the earlier failure.
      const refused = await setMode(controller, bus, { blockMode: 1, securMode: true });
      // The first letter is the Cyrillic Es, which looks like a Latin C. The escape keeps it from
      // being mistaken, as a Latin letter wouldn't match.
      expect(refused.message).toBe("\u0421ontroller mode is not changed.");
      expect(site.controller(2).status).toMatchObject({ blockMode: "free", security: true });
    });

    test("keeps the stored security mode in step when the command fails", async () => {
      await switchModes(controller, { securMode: true });
      controller.modes.update({ securMode: 1 });
      site.fault("broken");
      expect((await setMode(controller, bus, { securMode: false })).status).toBe("ERROR_INVALID_HANDLE");
      expect((await stored())?.securMode).toBe(1);

      // It has taken that all the same.
      expect((await setMode(controller, bus, { securMode: true })).status).toBe("OK");
      // The mode told last is 1, so comparing with it alone would send nothing and leave the door
      // at false. After a failed command the mode has to be sent regardless.
      expect(site.controller(2).status.security).toBe(true);
    });

    test("gets its mode zones once, and again when it comes back", async () => {
      // Sixteen bytes, eight for each of the two mode zones.
      const zones = () => site.controller(2).memory(0xa0, 0).subarray(0x68, 0x78).toString("hex");
      expect((await syncModeTimeZones(controller, bus))?.status).toBe("ERROR_INVALID_PARAMETER");
      await syncModeTimeZones(controller, bus);
      expect(zones()).toBe("7f0000235900009c".repeat(2));
      const stored = () => models.ModePeriods.getById(controller.props.id);
      // The sync doesn't wait until the default zones are stored, so the test has to poll for the
      // row.
      await vi.waitFor(async () => expect(await stored()).toMatchObject({ status: "OK" }));

      const night = { number: 1, active: true, days: 127, from: 22 * HOUR, to: 6 * HOUR, mode: 1 };
      const off = { number: 2, active: false, days: 0, from: 0, to: 0, mode: 0 };
      expect((await updateModeTimeZones(controller, [night, off])).status).toBe("OK");
      expect(getModeTimeZones(controller).data).toEqual([night, off]);
      await syncModeTimeZones(controller, bus);
      expect(zones()).toBe("7f220006000100840000000000000000");

      const sent = site.requests.length;
      expect(String(await syncModeTimeZones(controller, bus))).toBe("OK::Mode time zones already written");
      // Coming online forgets which zones were written, since the controller may have restarted
      // without them. That works here because the status was still OFFLINE; on one that is ONLINE
      // already the call would leave them as written.
      controller.setOnlineState();
      await syncModeTimeZones(controller, bus);
      expect(site.requests).toHaveLength(sent + 2);
    });

    test("refuses mode zones that its memory can't hold", async () => {
      // Each entry breaks one rule: days end at 127, times run from 0 to just below 24 hours,
      // modes stay below 4, and fractions are refused.
      const wrong = [{ days: 128 }, { from: -1 }, { to: 24 * HOUR }, { mode: 4 }, { days: 1.5 }];
      for (const zone of wrong)
        expect(String(await updateModeTimeZones(controller, [{ number: 1, ...zone }]))).toBe(
          "ERROR_INVALID_PARAMETER::Wrong incoming parameters",
        );
      expect((await updateModeTimeZones(controller, [{}, {}, {}])).message).toBe("Wrong incoming length");
      expect(await models.ModePeriods.table.count()).toBe(0);
      // The serial number is replaced so that the passport passes for this controller's. Otherwise
      // it would count as another device, and the test wouldn't get to a controller without mode
      // zones.
      pushBasicInfo(controller, { ...passportOf(4), serial: 4682 });
      expect((await updateModeTimeZones(controller, [])).status).toBe("ERROR_BAD_COMMAND");
      expect(await syncModeTimeZones(controller, bus)).toBeUndefined();
    });
  });
});
