/*
 * Reads one controller's state over the bus and copies its clock, last card code, write pointer
 * and modes onto the shared controller object. A good read marks the controller online before mode
 * zones, lock times and clock are dealt with, in that order. A failed read sets a repair state and
 * hands the same response back. While the door is fire locked, mode zones and lock times are left
 * alone, but the clock is still synced.
 */
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { cardLayoutOf } from "../cardLayout.ts";
import { SystemMessage } from "../systemLogMessage.ts";
import type { ProtocolError } from "../vantelProtocol.ts";
import { syncTimeThread } from "./clock.ts";
import { handOverLockTimes } from "./door.ts";
import { log } from "./log.ts";
import { syncModeTimeZones } from "./modeZones.ts";
import { parseModeInfo, readInfoBatch } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_GENERIC_INFO";

/** Reads a controller's clock, modes and last card, and keeps its clock and mode zones right. */
export function syncGenericInfoTask(
  controller: Controller,
  bus: Bus,
  isFireLocked: boolean,
): Promise<BasicResponse> {
  return attempt(async () => {
    const { info, modes, props } = controller;
    if (!info.flags) return failure("UNEXPTED_ERROR", "Flags not init");
    const { isHighestFirst } = cardLayoutOf(info);
    const read = await readInfoBatch(props.idOnBus, isHighestFirst, bus.header, bus.line);
    if (!isOk(read)) return giveUp(controller, read);

    // This comes before the mode zones: one that comes online has to get them.
    controller.setOnlineState();
    const { year, month, day, hours, minutes, seconds } = read.data.time;
    const stamp = Date.UTC(year, month, day, hours, minutes, seconds);
    // readAt comes from a monotonic clock, so the time since this read can be told even if the
    // host's clock is set anew.
    controller.time = { stamp, iso: read.data.time, readAt: performance.now() };
    info.lastReadCode = read.data.lastReadCode;
    info.lastWrittenAddres = read.data.writeEventPointer;
    // Without block mode the modes and areModesUnsure stay as they were, and no mode zones are
    // synced.
    if (info.subFlags?.hasBlockMode) {
      modes.update(parseModeInfo(read.data.mode));
      controller.areModesUnsure = false;
      props.modes.update({ blockMode: modes.blockMode.code });
      if (!isFireLocked) await syncModeTimeZones(controller, bus);
    }
    if (!isFireLocked) await handOverLockTimes(controller, bus);
    await syncTimeThread(controller, bus);
    controller.setOnlineState();
    return ok("sync Generic Info Task");
  });
}

/**
 * The data of a failure is taken for a protocol error just to word the message: without a code the
 * ERROR part is left out.
 */
function giveUp(controller: Controller, read: BasicResponse): BasicResponse {
  const error = read.data as ProtocolError | undefined;
  const bus = error?.code ? ` ERROR: [${error.code}: ${error.desc}]` : "";
  const details = ` S/N: [${controller.props.serial}] MESSAGE: [${read.message}]${bus}`;
  log.console(SUB_MODULE, "READ_INFO_ERROR", details);
  controller.setRepairState("READ_INFO_ERROR", ` ${SystemMessage.READ_INFO_ERROR.message}${details}`);
  return read;
}
