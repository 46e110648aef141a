import { deviceManager } from "./devices/deviceManager.ts";
import { answerTo, labelled, reasonOf, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

/** Asked for every few seconds by every open page. */
router.get(
  "/mode",
  route("MODE", "MODE_GET", "exceptions", (request) => ({
    key: "MODE_GET_OK",
    data: { mode: deviceManager(request).getMode() },
  })),
);

router.post(
  "/mode",
  route("MODE", "MODE_SET", "failures", (request) => {
    const { mode } = request.body;
    const set = deviceManager(request).setMode(mode);
    const answer = answerTo(
      set,
      {
        OK: "FIRE_MODE_SET_OK",
        ERROR_INVALID_PARAMETER: ["FIRE_MODE_SET_ERROR_INVALID_DATA", labelled({ "Try write mode": mode })],
      },
      ["FIRE_MODE_SET_ERROR", labelled(reasonOf(set))],
    );
    return { ...answer, data: { mode } };
  }),
);
