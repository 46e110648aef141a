import { EmployeeLockModeClass, type ShownLockPeriod } from "../core/employeeLockModeClass.ts";
import { EmployeesClass } from "../core/employeesClass.ts";
import type { Outcome } from "../core/outcome.ts";
import { type MessageKey, SystemMessage } from "../core/systemLogMessage.ts";
import { models } from "../models/index.ts";
import { type BasicResponse, isOk, unwrap } from "../utils/response.ts";
import { flag, given, optional, recordOf, short, stamp, text, whole } from "./frame/fields.ts";
import type { Json } from "./frame/json.ts";
import { idOf } from "./frame/read.ts";
import { type Answer, because, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const EMPLOYEES_LOCK = "EMPLOYEES_LOCK";

export type ListedLockPeriod = Json<ShownLockPeriod>;

/** What the editor of a period sends. */
export const lockPeriod = {
  dateFrom: whole,
  dateTo: whole,
  status: flag,
  reasonId: whole,
  isIncludeReport: flag,
};

const incomplete: Outcome = { key: "ERROR_INVALID_PARAMETER", text: "Invalid incoming parameters" };

const periods = new EmployeeLockModeClass(models);

export const router = createRouter();

router.get(
  "/reasons-lock-employee/:employeeId",
  route(EMPLOYEES_LOCK, "REASONS_LOCK_EMPLOYEE_GET", "failures", async ({ params }) => {
    const absences = unwrap(await periods.getLockModesByEmployee(idOf(params.employeeId)));
    // A result without periods arrives without data.
    return { key: "REASONS_LOCK_GET_OK", data: { absenceTime: absences ?? null } };
  }),
);

router.get(
  "/reason-lock-first-employee/:employeeId",
  route(EMPLOYEES_LOCK, "REASON_LOCK_EMPLOYEE_GET", "exceptions", async ({ params, user }) => {
    const { employeeId } = recordOf(params, { employeeId: whole }, "NO_ARGUMENTS_ERROR");
    const read = await new EmployeesClass(models, user).getReasonLockEmployee(employeeId);
    if (isOk(read)) return { key: "REASON_LOCK_GET_OK", data: read.data };
    return { key: "UNEXPTED_ERROR", details: because(read) };
  }),
);

router.get(
  "/reason-lock-employee/:id",
  route(EMPLOYEES_LOCK, "REASON_LOCK_GET", "failures", async ({ params }) => {
    return { key: "REASON_LOCK_GET_OK", data: unwrap(await periods.getLockModeById(idOf(params.id))) };
  }),
);

router.post(
  "/reason-lock-employee/:employeeId",
  route(EMPLOYEES_LOCK, "REASON_LOCK_EMPLOYEE_ADD", "failures", async ({ params, body }) => {
    const { employeeId } = recordOf(params, { employeeId: whole }, incomplete);
    const added = await periods.addPeriod({ ...recordOf(body, lockPeriod, incomplete), employeeId });
    return isOk(added) ? { key: "EMPLOYEE_REASON_LOCK_ADD_OK", data: added.data } : failed(added);
  }),
);

router.put(
  "/reason-lock-employee/:id",
  route(EMPLOYEES_LOCK, "REASON_LOCK_EMPLOYEE_UPDATE", "failures", async ({ params, body }) => {
    const { id } = recordOf(params, { id: whole }, incomplete);
    const fields = { ...lockPeriod, reasonId: given, updatedAt: optional(stamp) };
    const { updatedAt, ...period } = recordOf(body, fields, incomplete);
    const updated = await periods.updatePeriod({ ...period, id }, { updatedAt });
    return isOk(updated) ? { key: "EMPLOYEE_REASON_LOCK_UPDATE_OK", data: updated.data } : failed(updated);
  }),
);

router.delete(
  "/reason-lock-employee/:id",
  route(EMPLOYEES_LOCK, "REASON_LOCK_EMPLOYEE_DELETE", "failures", async ({ params, body }) => {
    const { id } = recordOf(params, { id: whole }, incomplete);
    const fields = { deleteDescription: optional(short(text)), updatedAt: optional(stamp) };
    const { deleteDescription, updatedAt } = recordOf(body, fields, incomplete);
    const deleted = await periods.deletePeriod({ id, deleteDescription }, { updatedAt });
    return isOk(deleted) ? { key: "EMPLOYEE_REASON_LOCK_DELETE_OK" } : failed(deleted);
  }),
);

/** Some failures have the key of their message for a status. */
function failed({ status, message }: BasicResponse): Answer {
  const key = Object.hasOwn(SystemMessage, status) ? (status as MessageKey) : "UNEXPTED_ERROR";
  return { key, text: message };
}
