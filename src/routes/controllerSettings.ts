/*
 * Serves a controller's settings, lock times, modes, mode zones and state. Saves of the settings
 * and of the zones go through `savedInTurn`, which lines them up per controller and refuses those
 * from an outdated card; the routes for state and mode take no part in this. A save of the
 * settings turns to the converter's commands first and writes to the database after that, so a
 * door in evacuation can stop it before anything is stored. Its answer leaves out whatever wasn't
 * taken.
 */
import {
  type Controller,
  getModeTimeZones,
  type LockTimes,
  switchModes,
  updateModeTimeZones,
} from "../core/controllerClass.ts";
import type { ConvertorClass } from "../core/converterClass.ts";
import { isFireMode, lockedByFire } from "../core/fireModeLock.ts";
import { type ControllerRow, stateOf } from "../models/controller.ts";
import { isOutdated } from "../models/database/outdated.ts";
import { models } from "../models/index.ts";
import { type BasicResponse, isOk, unwrap } from "../utils/response.ts";
import { Turns } from "../utils/turns.ts";
import { deviceManager } from "./devices/deviceManager.ts";
import { listedController } from "./devices/listedController.ts";
import { lockedByEvacuation, onController, onSwitchedController, type Work } from "./devices/onController.ts";
import {
  decimal,
  type Field,
  flag,
  listOf,
  maybeShort,
  optional,
  orElse,
  orNull,
  part,
  recordOf,
  short,
  stamp,
  text,
  whole,
} from "./frame/fields.ts";
import { isEmpty } from "./frame/read.ts";
import { type Answer, labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONTROLLER_ROUTE = "CONTROLLER_ROUTE";

const code = optional(orNull(whole));

/** A row that nobody has changed there has the mode as a record, without a code until the controller has told it. */
const blockMode: Field<ReturnType<typeof code>> = (sent) =>
  typeof sent === "object" && sent !== null ? part({ code })(sent).code : code(sent);

/**
 * Used for the `modes` within the settings and for the whole body of the mode route, so both
 * accept the same.
 */
const modes = {
  blockMode,
  securMode: optional(orNull(flag)),
  fireMode: optional(orNull(flag)),
};

const lockTimes = part({ lockOpenTime: decimal, waitForOpenTime: decimal, waitForLoseTime: decimal });

/**
 * The settings and the route for zones share this check, so a list that one accepts has the right
 * form for the other.
 */
const modePeriods = listOf(
  part({
    number: whole,
    days: whole,
    from: whole,
    to: whole,
    active: flag,
    mode: whole,
  }),
);

const settings = {
  name: optional(short(text)),
  desc: maybeShort,
  utcTimeZoneId: optional(whole),
  isInverseDirection: optional(flag),
  activeGeneralTime: optional(flag),
  /** Nobody knows those of a controller that hasn't been on line since the start. The rest is stored all the same. */
  lockTimeParams: orElse(lockTimes, undefined),
  modes: optional(part(modes)),
  modeZones: optional(modePeriods),
};

export const router = createRouter();

/**
 * Both kinds of save share this one instance. With one for each route, a save of zones could run
 * in the middle of a save of settings.
 */
const saves = new Turns();

/**
 * Saves of one controller come one after another, also while the door takes its part, and none undoes what has changed since
 * its card was opened. The card stays open after some of them, and so learns the new `updatedAt`.
 */
function savedInTurn(updatedAt: unknown, save: Work): Work {
  const saveNow: Work = async (found) => {
    // The stamp is read and compared only once the turn has come. Of two saves with the same
    // stamp, the second thus meets the `updatedAt` that the first has written, and is refused.
    const opened = recordOf({ updatedAt }, { updatedAt: optional(stamp) }, "CONTROLLER_ERROR_INVALID_DATA");
    const read = async () => unwrap(await models.Controller.getProps(found.id));
    if (isOutdated(await read(), opened))
      return { key: "RECORD_UPDATE_ERROR_OUTDATED", details: labelled({ "CONTROLLER ID": found.id }) };
    const answer = await save(found);
    // Read again, since the save may have moved the stamp. `answer.data` may be undefined, as
    // after a save of zones; spreading it then adds nothing. Refusals that `save` returns get the
    // stamp too, but one that it throws doesn't pass here.
    return { ...answer, data: { ...(answer.data as object), updatedAt: (await read()).updatedAt } };
  };
  return (found) => saves.take(found.id, async () => saveNow(found));
}

router.put(
  "/controller/:id/params",
  route(CONTROLLER_ROUTE, "CONTROLLER_UPDATE", "always", (request, { journal }) =>
    onController(
      request,
      savedInTurn(request.body?.updatedAt, async ({ id, converter, controller }) => {
        const sent = recordOf(request.body, settings, "CONTROLLER_ERROR_INVALID_DATA");
        if (isEmpty(sent)) return { key: "CONTROLLER_ERROR_INVALID_DATA" };
        // Without modes in the body, `setMode` below still runs, with an empty record.
        const { lockTimeParams: times, modes = {}, modeZones, ...props } = sent;
        const about = { "CONTROLLER ID": id };
        const timed = times && (await converter.commands.setLockParams(id, times));
        const switched = await converter.commands.setMode(id, modes);
        // Has to stand before the first write to the database. A body with a new name and a block
        // mode, sent during evacuation, gets 423 and leaves the old name.
        const locked = lockedByEvacuation(timed, about) ?? lockedByEvacuation(switched, about);
        if (locked) return locked;
        // Any other refusal of the modes is only journalled, and the save goes on, so that a
        // controller out of reach can still be renamed.
        journal({
          key: isOk(switched) ? "BLOCKMODE_CHANGE_OK" : "BLOCKMODE_CHANGE_ERROR",
          details: labelled(about),
        });

        // The card and the column have different names for the direction.
        const { isInverseDirection: inverseDirection, ...columns } = props;
        // Modes are stored only if the controller has taken them; otherwise the row would claim a
        // mode that the door doesn't have.
        const saved = await controller.props.set(
          { ...columns, inverseDirection },
          isOk(switched) ? modes : undefined,
        );
        // Thrown rather than returned, which ends the save before the zones are touched.
        if (!isOk(saved)) throw saved;
        // The zones come last, and their failure isn't thrown: the settings are stored by then and
        // stay so.
        const zoned = modeZones && (await updateModeTimeZones(controller, modeZones));
        if (zoned) journal(answerToZones(id, zoned));
        // What is set to undefined after the body drops out of the JSON. A body of name, times and
        // modes whose modes were refused comes back as name and times.
        return {
          key: "CONTROLLER_PARAMS_UPDATE_OK",
          details: labelled({ "CONTROLLER S/N": controller.props.serial }),
          // The browser sees by what is missing what wasn't taken.
          data: {
            ...request.body,
            ...(!(timed && isOk(timed)) && { lockTimeParams: undefined }),
            ...(!isOk(switched) && { modes: undefined }),
            ...(zoned && !isOk(zoned) && { modeZones: undefined }),
          },
        };
      }),
      "CONVERTER_GET_ERROR",
    ),
  ),
);

router.get(
  "/controller/:id/params",
  route(
    CONTROLLER_ROUTE,
    "CONTROLLER_GET_PARAMETERS",
    { journal: "failures", console: "always" },
    (request) =>
      onController(request, async ({ id, converter, controller }) => {
        // Read before the settings: of a save that comes in between, the card may have more than it knows, but never less.
        const { updatedAt } = unwrap(await models.Controller.getProps(id));
        // A failed read is no error here. It only decides whether the times are shown as fresh or
        // as stale.
        const read = await converter.commands.getLockParams(id);
        return {
          key: "CONTROLLER_GET_OK",
          details: labelled({ "CONTROLLER S/N": controller.props.serial }),
          data: { ...parametersOf(converter, controller, isOk(read)), updatedAt },
        };
      }),
  ),
);

export type ControllerParameters = ReturnType<typeof parametersOf> & Pick<ControllerRow, "updatedAt">;

/**
 * The entry of the list is spread first, so a field named below wins over one of the same name in
 * it.
 */
function parametersOf(converter: ConvertorClass, controller: Controller, areTimesFresh: boolean) {
  const { props, info, status } = controller;
  return {
    ...listedController(converter, controller),
    flags: info.flags,
    subFlags: info.subFlags,
    isSync: status === "ONLINE",
    isInverseDirection: props.inverseDirection,
    utcTimeZoneId: props.utcTimeZone.id,
    activeGeneralTime: props.activeGeneralTime,
    addedToSystem: true,
    subType: 0,
    ...toldLockTimes(controller, areTimesFresh),
  };
}

/**
 * Empty if no times are known. The two last fields come together, and only with times that weren't
 * read just now.
 */
interface ToldLockTimes {
  lockTimeParams?: LockTimes;
  lockTimeParamsStale?: true;
  lockTimeParamsReadAt?: number;
}

/** The times that the controller has just told, or else the last that were read or written. */
function toldLockTimes({ lastLockParams }: Controller, areFresh: boolean): ToldLockTimes {
  // The card then has no times at all, rather than zeros that a later save would send to the door.
  if (!lastLockParams) return {};
  // `readAt` is split off so that `lockTimeParams` can be sent back in a save as it is.
  const { readAt, ...lockTimeParams } = lastLockParams;
  return areFresh
    ? { lockTimeParams }
    : { lockTimeParams, lockTimeParamsStale: true, lockTimeParamsReadAt: readAt };
}

router.put(
  "/controller/:id/modeZones",
  route(CONTROLLER_ROUTE, "CONTROLLER_PUT_MODE_ZONES", "always", (request) =>
    onController(
      request,
      // The body is the list of the periods.
      savedInTurn(request.query.updatedAt, async ({ id, controller }) => {
        // `recordOf` checks named fields, so the bare list is wrapped under a name first.
        const { periods } = recordOf(
          { periods: request.body },
          { periods: modePeriods },
          "UPDATE_MODE_TIME_ZONES_ERROR",
        );
        return answerToZones(id, await updateModeTimeZones(controller, periods));
      }),
    ),
  ),
);

/**
 * Gives the answer of the zones route, and in a save of the settings just an entry for the
 * journal.
 */
function answerToZones(id: number, updated: BasicResponse): Answer {
  const about = { "CONTROLLER ID": id };
  if (isOk(updated)) return { key: "UPDATE_MODE_TIME_ZONES_OK", details: labelled(about) };
  return { key: "UPDATE_MODE_TIME_ZONES_ERROR", details: labelled({ ERROR: updated, ...about }) };
}

router.get(
  "/controller/:id/modeZones",
  route(CONTROLLER_ROUTE, "CONTROLLER_GET_MODE_ZONES", "always", (request) =>
    onController(request, ({ id, controller }) => {
      // Taken from the controller object without asking the door. It fails for a controller that
      // doesn't know block modes.
      const zones = getModeTimeZones(controller);
      const about = { "CONTROLLER ID": id };
      if (isOk(zones)) return { key: "GET_MODE_TIME_ZONES_OK", details: labelled(about), data: zones.data };
      return { key: "GET_MODE_TIME_ZONES_ERROR", details: labelled({ ERROR: zones, ...about }) };
    }),
  ),
);

router.put(
  "/controller/:id/state/:state",
  route(CONTROLLER_ROUTE, "CONTROLLER_SWITCH_STATE", "always", (request) =>
    onSwitchedController(request, async ({ controller }) => {
      const { state } = request.params;
      // While the system is in fire mode or this controller is left open, only switching on is let
      // through. `stateOf` reads the text of the path, so "active" passes as well as the number
      // for it.
      const isNeeded = isFireMode(deviceManager(request)) || controller.isLeftOpen;
      if (isNeeded && stateOf(state) !== "ACTIVE") return lockedByFire("PUT", request.path);
      const { status } = await controller.switchState(state);
      const serial = { "CONTROLLER S/N": controller.props.serial };
      return status === "OK"
        ? { key: "CONTROLLER_SWITCH_STATE_OK", details: labelled({ ...serial, STATE: state }) }
        : { key: "CONTROLLER_SWITCH_STATE_ERROR", details: labelled({ ...serial, STATUS: status }) };
    }),
  ),
);

/** Stores the modes alone; nothing is sent to the controller. */
router.put(
  "/controller/:id/mode",
  route(CONTROLLER_ROUTE, "CONTROLLER_SWITCH_MODE", "always", (request) =>
    onSwitchedController(request, async ({ id, converter, controller }) => {
      // Checked before the body, so during evacuation even an unusable body gets the answer about
      // the lock.
      const locked = lockedByEvacuation(converter.checkFireLock(controller), { "CONTROLLER ID": id });
      if (locked) return locked;
      const sent = recordOf(request.body, modes, "CONTROLLER_SWITCH_MODE_ERROR");
      // `switchModes` has its own say on the values: block mode 7 has a proper form, yet is
      // refused here.
      if (isEmpty(sent) || !isOk(await switchModes(controller, sent)))
        return { key: "CONTROLLER_SWITCH_MODE_ERROR" };
      const about = { "CONTROLLER S/N": controller.props.serial, MODES: JSON.stringify(sent) };
      return { key: "CONTROLLER_SWITCH_MODE_OK", details: labelled(about) };
    }),
  ),
);
