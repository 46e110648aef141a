import type { ControllerRow } from "../../models/controller.ts";
import { unwrap } from "../../utils/response.ts";
import { invokeSyncIdentifiers } from "./fullWriteRequest.ts";
import { describePeriods } from "./modeZones.ts";
import { CORE } from "./syncLog.ts";
import type { Controller } from "./types.ts";

/**
 * Gives a device all settings of the door that it has come to, and has all its cards written anew. It is stored before
 * anything is sent: the device can come online days later, or after the end of the server.
 */
export async function takeOverDoor(controller: Controller, former: ControllerRow): Promise<void> {
  const { props, services } = controller;
  const { connection, Controller, LockTime, ModePeriods, RequestedCardWrite } = services.models;
  const { name, desc, inverseDirection, activeGeneralTime, utcTimeZoneId } = former;
  const periods = await ModePeriods.table.findAll({ cntrlId: former.id });
  const lockTimes = await lockTimesOf(controller, former);
  await connection.transaction(async () => {
    const settings = { name, desc, inverseDirection, activeGeneralTime, utcTimeZoneId };
    // The write of all cards clears what it has from its past, even if the door has left its zone by then.
    unwrap(await Controller.setGlobalProps(props.id, { ...settings, clearMemory: true }));
    await ModePeriods.table.delete({ cntrlId: props.id });
    await ModePeriods.table.insertAll(periods.map(({ id, ...period }) => ({ ...period, cntrlId: props.id })));
    if (lockTimes) unwrap(await LockTime.keep(props.id, lockTimes));
    unwrap(await RequestedCardWrite.ask(props.id, CORE));
  });
  controller.clearFlags.resetAll();
  controller.renew(unwrap(await Controller.getProps(props.id)));
  props.modePeriods = periods.length > 0 ? describePeriods(periods) : undefined;
  controller.modePeriodsSignature = null;
  if (lockTimes) controller.takeLockTimes(lockTimes);
  invokeSyncIdentifiers(controller, undefined, CORE);
}

/** The times that the former device has told last. This one has yet to take them. */
async function lockTimesOf({ services }: Controller, { id: controllerId }: ControllerRow) {
  const stored = await services.models.LockTime.table.findOne({ controllerId });
  if (!stored) return undefined;
  const { lockOpenTime, waitForOpenTime, waitForLoseTime, readAt } = stored;
  return { lockOpenTime, waitForOpenTime, waitForLoseTime, readAt, isOwed: true };
}
