import type { Request } from "express";
import type { DbMaintenanceClass } from "../core/dbMaintenanceClass.ts";
import type { Core } from "../core/registry.ts";
import { models } from "../models/index.ts";
import type { BasicResponse } from "../utils/response.ts";
import { answerTo, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { jobAnswer, refusalOf } from "./maintenance/jobAnswer.ts";

const DBMAINT = "DBMAINT";

export const router = createRouter();

/** Trims one journal at once, whatever else is under way. The messages speak of the system journal for all of them. */
function rotation(path: string, subModule: string, trim: (core: Core) => Promise<BasicResponse>): void {
  router.post(
    path,
    route(DBMAINT, subModule, "always", async ({ core }) => {
      const trimmed = await trim(core);
      const details = refusalOf(trimmed);
      return answerTo(
        trimmed,
        { OK: "DBMRLOG_START_SYSTEM_OK", ERROR_NOT_FOUND: ["DBMRLOG_START_SYSTEM_NOTFOUND", details] },
        ["DBMRLOG_START_SYSTEM_ERROR", details],
      );
    }),
  );
}

rotation("/dbmaint/rotlog/start", "ROTLOG_START_SYSTEM", async ({ SystemLogHandler }) => {
  if (SystemLogHandler) return SystemLogHandler.rotateLogHandler();
  throw new Error("The system journal is not ready.");
});
rotation("/dbmaint/rotevnt/start", "ROTLOG_START_SYSTEM", () => models.ControllerEvent.deleteForRotation());
rotation("/dbmaint/rotpass/start", "ROTLOG_START_SYSTEM", () =>
  models.AccessGateWayEvent.deleteForRotation(),
);
rotation("/dbmaint/rotsync/start", "ROTLOG_START_SYNC", () => models.ControllerSyncLog.deleteForRotation());

router.post(
  "/dbmaint/forceStart",
  route(DBMAINT, "FORCE_START", "always", (request) => {
    const started = maintenance(request).force(request.user?.login);
    return jobAnswer(started, "DBMAINT_FORCE_START_OK", "DBMAINT_FORCE_START_ERROR");
  }),
);

export type MaintenanceStatus = ReturnType<DbMaintenanceClass["getStatus"]>;

router.get(
  "/dbmaint/status",
  route(DBMAINT, "STATUS_GET", "exceptions", (request) => ({
    key: "DBMAINT_STATUS_GET_OK",
    data: maintenance(request).getStatus(),
  })),
);

/** The answer to an invalid schedule has no data. */
router.put(
  "/dbmaint/validate",
  route(DBMAINT, "VALIDATE_SCHEDULE", "exceptions", (request) => {
    const { data } = maintenance(request).validate(request.body.schedule);
    return { key: "DBMAINT_VALIDATE_OK", data };
  }),
);

function maintenance({ core }: Request): DbMaintenanceClass {
  if (core.dbMaintenance) return core.dbMaintenance;
  throw new Error("The database maintenance is not ready.");
}
