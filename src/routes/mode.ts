import { deviceManager } from "./devices/deviceManager.ts";
import { answerTo, labelled, reasonOf, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

/** Asked for every few seconds by every open page. */
router.get(
  "/mode",
  route("MODE", "MODE_GET", "exceptions", (request) => ({
    key: "MODE_GET_OK",
    data: deviceManager(request).getFireState(),
  })),
);

router.post(
  "/mode",
  route("MODE", "MODE_SET", "failures", async (request) => {
    const { mode, updatedAt: seen } = request.body;
    const manager = deviceManager(request);
    // The question before the end of a fire can stand open while that fire ends and another one begins.
    const isNews = seen !== undefined && manager.isNewFire(seen);
    if (mode === "NORMAL" && isNews) {
      const { updatedAt } = manager.getFireState();
      return { key: "FIRE_MODE_SET_ERROR_NEW_FIRE", data: { fireLock: true, updatedAt } };
    }
    const set = manager.setMode(mode);
    // Whoever begins a fire knows of that one, but of none that was there before, or comes while this is being stored.
    const updatedAt = isNews ? seen : manager.getFireState().updatedAt;
    await manager.storeEvacuations();
    const answer = answerTo(
      set,
      {
        OK: "FIRE_MODE_SET_OK",
        ERROR_INVALID_PARAMETER: ["FIRE_MODE_SET_ERROR_INVALID_DATA", labelled({ "Try write mode": mode })],
      },
      ["FIRE_MODE_SET_ERROR", labelled(reasonOf(set))],
    );
    return { ...answer, data: { mode, updatedAt } };
  }),
);
