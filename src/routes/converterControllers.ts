/*
 * Adds a found controller to a converter, deletes one, lists those stored for a converter, and
 * opens a door. Each change goes through the device manager or the commands of the converter, so
 * that the pool follows the database, and the result's status is then mapped to a message key. The
 * path names converter and controller by id, while the messages name them by serial, which is read
 * from the database where the request doesn't carry it.
 */
import { DEFAULT_MODE_PERIODS } from "../core/controllerClass.ts";
import { lockedByFire } from "../core/fireModeLock.ts";
import { setting } from "../core/settings.ts";
import type { ControllerRow } from "../models/controller.ts";
import { models } from "../models/index.ts";
import { naturalNumber } from "../utils/numbers.ts";
import { isOk } from "../utils/response.ts";
import { deviceManager, pooledConverter } from "./devices/deviceManager.ts";
import { foundDevice } from "./devices/foundDevice.ts";
import { lockedByEvacuation } from "./devices/onController.ts";
import { flag, maybeText, optional, orNull, part, recordOf, whole } from "./frame/fields.ts";
import type { Json } from "./frame/json.ts";
import { idOf } from "./frame/read.ts";
import { answerTo, labelled, reasonOf, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONVERTER_ROUTE = "CONVERTER_ROUTE";

/** A controller as the converter that found it lists it. */
const newController = {
  ...foundDevice,
  converter: part({ id: whole }),
  name: maybeText,
  desc: maybeText,
  inverseDirection: optional(flag),
  utcTimeZoneId: optional(orNull(whole)),
};

/**
 * What the page gets after adding: the stored row with two marks that are not part of it. They
 * tell whether the controller is new and whether maintenance is to be offered.
 */
interface Added extends ControllerRow {
  isNew?: boolean;
  /** Its memory may hold the cards of another site. */
  offerMaintenance: boolean;
}

export type AddedController = Json<Added>;

export const router = createRouter();

router.post(
  "/converter/:id/controller",
  route(CONVERTER_ROUTE, "CONVERTER_CONTROLLER_ADD", "always", async (request) => {
    const { params } = request;
    // Only a strict true counts as cleared, so a missing setting leads to the offer of
    // maintenance.
    const isCleared = setting("controller_auto_clear_after_add") === true;
    // The converter of the path is the one that gets the controller. The one in the body, read
    // below, is the one that found it.
    const converter = pooledConverter(request, params.id);
    if (!converter)
      return { key: "CONVETER_GET_ERROR_NOT_FOUND", details: labelled({ "CONVERTER ID": params.id }) };
    const row = recordOf(request.body, newController, "CONTROLLER_CONVERTER_ADD_ERROR_INVALID_DATA");
    const { converter: finder, ...fields } = row;
    const { serial } = fields;
    // If the finder isn't in the pool, the list is empty and the request ends in the error about
    // the passport.
    const listed = pooledConverter(request, finder.id)?.controllersManager.listMap.values() ?? [];
    // Compared as text, because a scan gives the serial as a number and the database as a string.
    const found = [...listed].find(({ props }) => String(props.serial) === String(serial));
    // Covers two cases: the controller isn't in the list of its finder, or it is but its flags
    // haven't been read. The subflags below depend on that passport, so nothing is added without
    // it.
    if (!found?.info.flags) throw new Error(`The passport of controller [${serial}] isn't known`);

    // Periods are handed over only for a controller with block mode. For others they stay
    // undefined and none are stored.
    const added = await deviceManager(request).converter.addController(converter, {
      ...fields,
      modePeriods: found.info.subFlags?.hasBlockMode ? DEFAULT_MODE_PERIODS : undefined,
    });
    // Stands beside the data in the result. It is false when the controller was already stored and
    // only changes its converter; the message then gets a remark that it was moved.
    const { isNew } = added;
    if (isOk(added)) {
      const serials = labelled({ "CONVERTER S/N": converter.props.serial, "CONTROLLER S/N": serial });
      return {
        key: "CONTROLLER_CONVERTER_ADD_OK",
        details: isNew ? serials : `${serials} (контроллер переподключён с другого конвертера)`,
        data: { ...added.data, isNew, offerMaintenance: isNew === true && !isCleared } satisfies Added,
      };
    }
    const reason = labelled({ MESSAGE: added.message });
    // Looks up the status of the result. One that isn't listed here gets the default message with
    // the same reason.
    const answer = answerTo(
      added,
      {
        ERROR_INVALID_DATA: ["CONTROLLER_CONVERTER_ADD_ERROR_INVALID_DATA", reason],
        ERROR: ["CONTROLLER_CONVERTER_ADD_ERROR", reason],
      },
      ["DEFAULT_MESSAGE", reason],
    );
    // Data of a failed addition goes to the page too, next to the error key.
    return { ...answer, data: added.data };
  }),
);

router.delete(
  "/converter/:convId/controller/:cntrlId",
  route(CONVERTER_ROUTE, "CONVERTER_CONTROLLER_DELETE", "always", async (request) => {
    const converter = pooledConverter(request, request.params.convId);
    if (!converter) return { key: "CONVETER_GET_ERROR_NOT_FOUND" };
    const id = idOf(request.params.cntrlId);
    // Tested before the deletion starts, so a controller that is left open stays in its list and
    // in the database. An id that couldn't be read falls back to 0.
    if (converter.controllersManager.listMap.get(id ?? 0)?.isLeftOpen)
      return lockedByFire("DELETE", request.path);
    // The serial has to be read before the deletion, as afterwards the row is gone and the message
    // would show null. Deleting the same controller twice shows just that: the second answer is a
    // 404 with "[null]".
    const serials = labelled({
      "CONVERTER S/N": converter.props.serial,
      "CONTROLLER S/N": await serialOf(id),
    });
    const deleted = await deviceManager(request).converter.deleteController(converter, id);
    const reason = labelled({ MESSAGE: deleted.message });
    return answerTo(
      deleted,
      {
        OK: ["CONTROLLER_DELETE_OK", serials],
        ERROR_NOT_FOUND: ["CONTROLLER_CONVERTER_DELETE_ERROR_NOT_FOUND", serials],
        ERROR: ["CONTROLLER_CONVERTER_DELETE_ERROR", reason],
      },
      ["DEFAULT_MESSAGE", reason],
    );
  }),
);

/**
 * Serves the messages only, so a controller without a stored row gives null and doesn't stop the
 * request.
 */
async function serialOf(controllerId: number): Promise<string | null> {
  const stored = await models.Controller.getProps(controllerId);
  return isOk(stored) ? stored.data.serial : null;
}

router.get(
  "/converter/:id/controllers/inSystem",
  route(CONVERTER_ROUTE, "CONVERTER_CONTROLLERS_GET_IN_SYSTEM", "failures", async ({ params }) => {
    // Asks the database and not the pool, so found controllers that were never added don't appear
    // here.
    const stored = await models.Controller.getToConverter(naturalNumber(params.id));
    const id = { "CONVERTER ID": params.id };
    if (isOk(stored))
      return {
        key: "CONTROLLERS_CONVERTER_IN_SYSTEM_GET_OK",
        details: labelled(id),
        data: stored.data,
      };
    // Only "not found" has a key of its own. Other failures share the general one, with their
    // reason next to the id.
    return answerTo(
      stored,
      { ERROR_NOT_FOUND: ["CONTROLLERS_CONVERTER_IN_SYSTEM_GET_ERROR_NOT_FOUND", labelled(id)] },
      ["CONTROLLERS_CONVERTER_IN_SYSTEM_GET_ERROR", labelled({ ...id, ...reasonOf(stored) })],
    );
  }),
);

router.post(
  "/converter/:convId/controller/:cntrlId/door",
  route(CONVERTER_ROUTE, "CONVERTER_CONTROLLER_OPEN_DOOR", "always", async (request) => {
    const converterId = idOf(request.params.convId);
    const id = idOf(request.params.cntrlId);
    // Both ids are checked before the converter is looked up, so converter 0 is answered as
    // invalid data and not as a 404.
    if (!converterId || !id) return { key: "CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_INVALID_DATA" };
    const converter = pooledConverter(request, converterId);
    if (!converter)
      return { key: "CONVETER_GET_ERROR_NOT_FOUND", details: labelled({ "CONVERTER ID": converterId }) };

    // Read before the command, because the success message and the one about a lock both name the
    // controller by serial.
    const serial = await serialOf(id);
    const direction = naturalNumber(request.body.direction);
    const opened = await converter.commands.openDoor(id, direction);
    // Only these two go back to the page on success, so whatever else the result holds stays here.
    const { status, message } = opened;
    if (status === "OK") {
      const serials = { "CONVERTER S/N": converter.props.serial, "CONTROLLER S/N": serial };
      return {
        key: "CONTROLLER_CONVERTER_OPEN_DOOR_OK",
        details: labelled({ DIRECTION: direction, ...serials }),
        data: { status, message },
      };
    }
    // A controller that didn't confirm is denied access too, and says nothing of a fire.
    const locked = lockedByEvacuation(opened, { DIRECTION: direction, "CONTROLLER S/N": serial });
    // Has to come before the general mapping, which has no entry for a denial. With fireLock in
    // the data the answer is a 423; a denial without data falls through to the general error.
    if (locked) return locked;
    const reason = labelled({ MESSAGE: message });
    // The converter reports its own state through the status: disactive, busy or a wrong parameter
    // each get a key, and the rest, a plain denial included, get the general one.
    return answerTo(
      opened,
      {
        ERROR_INVALID_ACCESS: ["CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_DISACTIVE", reason],
        ERROR_BUSY: ["CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_BUSY", reason],
        ERROR_INVALID_PARAMETER: ["CONTROLLER_CONVERTER_OPEN_DOOR_ERROR_INVALID_DATA", reason],
      },
      ["CONTROLLER_CONVERTER_OPEN_DOOR_ERROR", labelled(reasonOf(opened))],
    );
  }),
);
