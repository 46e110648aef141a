import type { Request } from "express";
import type { DbMaintenanceClass } from "../core/dbMaintenanceClass.ts";
import { models } from "../models/index.ts";
import type { BasicResponse } from "../utils/response.ts";
import { answerTo, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { serviceOf } from "./frame/service.ts";
import { jobAnswer, refusalOf } from "./maintenance/jobAnswer.ts";

const DBMAINT = "DBMAINT";

export const router = createRouter();

const maintenance = (request: Request) => serviceOf(request, "dbMaintenance");

/** Trims one journal at once, whatever else is under way. The messages speak of the system journal for all of them. */
function rotation(path: string, subModule: string, trim: (request: Request) => Promise<BasicResponse>): void {
  router.post(
    path,
    route(DBMAINT, subModule, "always", async (request) => {
      const trimmed = await trim(request);
      const details = refusalOf(trimmed);
      return answerTo(
        trimmed,
        { OK: "DBMRLOG_START_SYSTEM_OK", ERROR_NOT_FOUND: ["DBMRLOG_START_SYSTEM_NOTFOUND", details] },
        ["DBMRLOG_START_SYSTEM_ERROR", details],
      );
    }),
  );
}

rotation("/dbmaint/rotlog/start", "ROTLOG_START_SYSTEM", (request) =>
  serviceOf(request, "SystemLogHandler").rotateLogHandler(),
);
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
