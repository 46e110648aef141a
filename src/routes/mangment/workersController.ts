import { models } from "../../models/index.ts";
import { isOk } from "../../utils/response.ts";
import { because, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";

/** For pickers. */
export type { ShortRecord as Person } from "../../models/employee/queries.ts";

export const router = createRouter();

/** Everybody, guests and removed people included, for pickers over past events. */
router.get(
  "/employees/all/short/department/all",
  route("EMPLOYEE_ROUTE", "EMPLOYEE_GET_SHOT_INFO_TO_DEPARTMENT", "failures", async () => {
    const read = await models.Employee.readShortDataToDepartment(null);
    if (isOk(read)) return { key: "EMPLOYEE_GET_OK", data: read.data };
    if (read.status !== "ERROR_NOT_FOUND") return { key: "EMPLOYEE_GET_ERROR", details: because(read) };
    return { key: "EMPLOYEE_GET_ERROR_NOT_FOUND", status: 204, journal: false };
  }),
);
