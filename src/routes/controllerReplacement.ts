import { takeOverDoor } from "../core/controllerClass.ts";
import { models } from "../models/index.ts";
import { isOk, unwrap } from "../utils/response.ts";
import { pooledConverter } from "./devices/deviceManager.ts";
import { addController, deleteController, foundDevice } from "./devices/membership.ts";
import { recordOf, whole } from "./frame/fields.ts";
import { answerTo, labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

/** Puts another device at a door. The door keeps its settings, its access rights and its past. */
router.put(
  "/controller/:id/replace",
  route("CONTROLLER_ROUTE", "CONTROLLER_REPLACE", "always", async (request) => {
    const { id } = recordOf(request.params, { id: whole }, "CONTROLLER_REPLACE_ERROR_INVALID_DATA");
    const device = recordOf(request.body, foundDevice, "CONTROLLER_REPLACE_ERROR_INVALID_DATA");
    const old = await models.Controller.getProps(id);
    if (!isOk(old)) {
      const about = { "CONTROLLER ID": id };
      return answerTo(old, { ERROR_NOT_FOUND: ["CONTROLLER_ERROR_NOT_FOUND", labelled(about)] }, [
        "CONTROLLER_PROPS_GET_ERROR",
        labelled({ ...about, STATUS: old.status }),
      ]);
    }
    const converter = pooledConverter(request, old.data.converterId);
    if (!converter) return { key: "CONVETER_GET_ERROR_NOT_FOUND" };

    const { entityId } = old.data;
    const added = await addController(request, converter, { ...device, entityId });
    const { isNew } = added;
    if (!isOk(added)) {
      const reason = labelled({ MESSAGE: added.message });
      return answerTo(added, {
        ERROR_INVALID_DATA: ["CONTROLLER_ADD_ERROR_INVALID_DATA", reason],
        ERROR: ["CONTROLLER_ADD_ERROR", reason],
      });
    }
    // The device itself, perhaps at another address of the bus.
    if (added.data.id === id) return { key: "CONTROLLER_REPLACE_OK" };
    if (!isNew) await moveToZone(added.data.id, entityId);
    const controller = converter.controllersManager.listMap.get(added.data.id);
    if (!controller) throw new Error("The controller has left its converter");
    await takeOverDoor(controller, old.data);

    const deleted = await deleteController(request, converter, id, added.data.id);
    const reason = labelled({ MESSAGE: deleted.message });
    return answerTo(deleted, {
      OK: "CONTROLLER_REPLACE_OK",
      ERROR_INVALID_DATA: ["CONTROLLER_DELETE_ERROR_INVALID_DATA", reason],
      ERROR: ["CONTROLLER_DELETE_ERROR", reason],
    });
  }),
);

/** A device that was in the system already has a row, with the access rights of its former door. */
async function moveToZone(id: number, entityId: number | null): Promise<void> {
  unwrap(await models.Controller.deleteObject(id));
  if (entityId !== null) unwrap(await models.Controller.connectObject(id, entityId));
}
