/*
 * Puts another device in the place of a stored controller. The id in the path and the device in
 * the body are checked first, under one and the same error key, and `Replacements` then does the
 * work and gives the answer.
 */
import { Replacements } from "../core/replacements.ts";
import { models } from "../models/index.ts";
import { deviceManager } from "./devices/deviceManager.ts";
import { foundDevice } from "./devices/foundDevice.ts";
import { recordOf, whole } from "./frame/fields.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

router.put(
  "/controller/:id/replace",
  route("CONTROLLER_ROUTE", "CONTROLLER_REPLACE", "always", (request) => {
    const { id } = recordOf(request.params, { id: whole }, "CONTROLLER_REPLACE_ERROR_INVALID_DATA");
    const device = recordOf(request.body, foundDevice, "CONTROLLER_REPLACE_ERROR_INVALID_DATA");
    return new Replacements(deviceManager(request), models).controller(id, device);
  }),
);
