import { isDeepStrictEqual } from "node:util";
import { type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import { log } from "./log.ts";
import * as registers from "./registers.ts";
import type { Bus, Controller, LockTimes, ModeValues } from "./types.ts";

/** Opens the door: direction 0 to come in, 1 to go out. */
export async function setDoorState(
  { props }: Controller,
  { header, line }: Bus,
  direction: 0 | 1,
): Promise<BasicResponse<undefined>> {
  const { idOnBus, serial } = props;
  if (idOnBus === null || idOnBus < 1)
    return failure("ERROR_NOT_READY", `Controller [${serial}] has no address on the bus`);
  const result = await registers.setDoorState(idOnBus, header, direction, line);
  const details = ` STATUS: [${result.status}] DIRECTION: [${direction}] S/N: [${serial}]`;
  log.report("DOOR_STATE_SET", "OPEN_DOOR_SET_STATUS", details);
  return result;
}

/** How long the lock opens, and how long it waits for the door to open and to close. */
export async function getLockParams(controller: Controller, bus: Bus): Promise<BasicResponse<LockTimes>> {
  const { header, line } = bus;
  const { idOnBus, serial } = controller.props;
  const handed = await handOverLockTimes(controller, bus);
  if (!isOk(handed)) return handed as BasicResponse<never>;
  const result = await registers.getLockParams(idOnBus, header, line);
  if (isOk(result)) keepLockTimes(controller, result.data);
  log.report("LOCK_PARAMS_GET", "LOCK_PRMS_GET_STATUS", ` STATUS: [${result.status}] S/N: [${serial}]`);
  return result;
}

/** Takes seconds, also as decimal texts. */
export async function setLockParams(
  controller: Controller,
  { header, line }: Bus,
  times: Record<keyof LockTimes, number | string>,
): Promise<BasicResponse<LockTimes>> {
  const { idOnBus, serial } = controller.props;
  const { lockOpenTime, waitForOpenTime, waitForLoseTime } = times;
  const result = await registers.setLockParams(idOnBus, header, times, line);
  if (isOk(result))
    keepLockTimes(controller, {
      lockOpenTime: Number(lockOpenTime),
      waitForOpenTime: Number(waitForOpenTime),
      waitForLoseTime: Number(waitForLoseTime),
    });
  else controller.areLockTimesUnsure = true;
  log.report("LOCK_PARAMS_SET", "LOCK_PRMS_SET_STATUS", ` STATUS: [${result.status}] S/N: [${serial}]`);
  return result;
}

/** Whether the door has these already, as far as it has told. */
export function hasLockTimes({ areLockTimesUnsure, lastLockParams }: Controller, times: LockTimes): boolean {
  return !areLockTimesUnsure && isDeepStrictEqual({ ...lastLockParams, ...times }, lastLockParams);
}

/** The line doesn't wait for the database. */
function keepLockTimes(controller: Controller, read: LockTimes): void {
  const { props, services } = controller;
  const times = { ...read, readAt: Date.now() };
  controller.lastLockParams = times;
  controller.owesLockTimes = false;
  controller.areLockTimesUnsure = false;
  if (!props.inSystem) return;
  const store = async () =>
    unwrap(await services.models.LockTime.keep(props.id, { ...times, isOwed: false }));
  log.watch("LOCK_PARAMS_KEEP", store());
}

/**
 * Sets a device that has come to a door to the lock times of the one before it. After a lost answer the next visit does it
 * again; a refusal would only be repeated.
 */
export async function handOverLockTimes(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { lastLockParams, owesLockTimes } = controller;
  if (!owesLockTimes || !lastLockParams) return ok("The device has its lock times");
  const written = await setLockParams(controller, bus, lastLockParams);
  if (written.status === "ERROR_INVALID_HANDLE") controller.owesLockTimes = false;
  return written;
}

type SwitchableModes = Pick<ModeValues, "blockMode" | "securMode">;

/** Whether the door has these already, as far as it has told. */
export function hasModes(
  { areModesUnsure, modes }: Controller,
  { blockMode, securMode }: SwitchableModes,
): boolean {
  const isTold = (mode: unknown, told: unknown) => mode == null || (!areModesUnsure && Number(mode) === told);
  return isTold(blockMode, modes.blockMode.code) && isTold(securMode, modes.security);
}

/** Commands the modes that the door doesn't have yet. It stores nothing: the caller does, once they are set. */
export async function setMode(
  controller: Controller,
  bus: Bus,
  { blockMode, securMode }: SwitchableModes,
): Promise<BasicResponse> {
  const results: BasicResponse[] = [];
  if (blockMode != null && !hasModes(controller, { blockMode }))
    results.push(await setBlockMode(controller, bus, blockMode));
  if (securMode != null && !hasModes(controller, { securMode }))
    results.push(await setSecurityMode(controller, bus, Boolean(securMode)));
  const failed = results.find((result) => !isOk(result));
  controller.areModesUnsure ||= failed !== undefined;
  return failed ?? results.at(-1) ?? ok("Done successfully");
}

/* Pages show what the controller has told last, and send that back: what was just set is noted as told. */

async function setBlockMode({ modes, props }: Controller, { header, line }: Bus, mode: number) {
  const result = await registers.setBlockModeState(props.idOnBus, header, mode, line);
  if (isOk(result)) {
    modes.update({ blockMode: Number(mode) });
    log.console("MODE_SET", "BLOCKMODE_CHANGE_INFO");
  } else log.report("MODE_SET", "BLOCKMODE_CHANGE_ERROR", ` [${result.message}]`);
  return result;
}

async function setSecurityMode(controller: Controller, { header, line }: Bus, isOn: boolean) {
  const result = await registers.setSecurModeState(controller.props.idOnBus, header, isOn, line);
  if (isOk(result)) {
    controller.modes.update({ securMode: Number(isOn) });
    return result;
  }
  log.report("MODE_SET", "SECURITYMODE_CHANGE_ERROR", ` [${result.message}]`);
  // The line doesn't wait for the database.
  log.watch("MODE_SET", restoreSecurityMode(controller));
  return result;
}

async function restoreSecurityMode({ modes, props }: Controller): Promise<void> {
  const restored = await props.updateModes({ securMode: modes.security });
  if (isOk(restored)) log.console("MODE_SET", "SECURITYMODE_RESET_OK");
  else log.report("MODE_SET", "SECURITYMODE_RESET_ERROR", ` [${restored.message}]`);
}

/** Stores modes without sending anything. */
export async function switchModes(
  controller: Controller,
  modes: ModeValues | null | undefined,
): Promise<BasicResponse> {
  if (!controller.info.subFlags?.hasBlockMode)
    return failure("ERROR_ACCESS_DENIED", "Decline set mode for this controller");
  if (!modes) return failure("ERROR_INVALID_DATA", "Wrong Modes values");
  return controller.props.updateModes(modes);
}
