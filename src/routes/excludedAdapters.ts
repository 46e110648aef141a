import type { Request } from "express";
import type { VantelDeviceMangager } from "../core/deviceManager.ts";
import { isOk } from "../utils/response.ts";
import { deviceManager } from "./devices/deviceManager.ts";
import { type Answer, labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const EXCLUDED_ADAPTERS = "EXCLUDED_ADAPTERS";

export type ExcludedAdapter = Awaited<ReturnType<VantelDeviceMangager["getExcludedAdapters"]>>[number];

export const router = createRouter();

router.get(
  "/excluded-adapters",
  route(EXCLUDED_ADAPTERS, "GET", "exceptions", async (request) => {
    const adapters = await deviceManager(request).getExcludedAdapters();
    return {
      key: "EXCLUDED_ADAPTERS_GET_OK",
      details: labelled({ QTY: adapters.length }),
      data: adapters,
    };
  }),
);

router.delete(
  "/excluded-adapters",
  route(EXCLUDED_ADAPTERS, "CLEAR", "always", (request) => clear(request)),
);

router.delete(
  "/excluded-adapters/:serial",
  route(EXCLUDED_ADAPTERS, "CLEAR", "always", (request) => clear(request, String(request.params.serial))),
);

/** Their ports are asked anew who is there. */
async function clear(request: Request, serial?: string): Promise<Answer> {
  const cleared = await deviceManager(request).clearExcludedAdapters(serial);
  if (isOk(cleared))
    return {
      key: "EXCLUDED_ADAPTERS_CLEAR_OK",
      details: labelled({ "S/N": cleared.data.join(", ") }),
      data: cleared.data,
    };
  if (cleared.status === "ERROR_NOT_FOUND")
    return { key: "EXCLUDED_ADAPTERS_NOT_FOUND", details: labelled({ "S/N": serial }), data: [] };
  return { key: "UNEXPTED_ERROR", text: cleared.message, data: cleared };
}
