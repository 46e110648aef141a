/*
 * Serves departments over HTTP: the tree, the flat list, single departments and the people to pick
 * for them. Path and body go through `recordOf`, which gives typed values or refuses with the
 * outcome named in the call. A `DepartmentClass` made for the request then does the work, and its
 * status is translated into a message key and handed back to `route`. Adding and editing share the
 * field checks in `form`, so a change there reaches both.
 */
import type { Request } from "express";
import { DepartmentClass, type DepartmentTree, type PickedPerson } from "../../core/departmentClass.ts";
import type { Outcome } from "../../core/outcome.ts";
import type { DepartmentRecord } from "../../models/departments.ts";
import { models } from "../../models/index.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import { type Field, flag, ids, maybeText, optional, recordOf, stamp, text, whole } from "../frame/fields.ts";
import type { Json } from "../frame/json.ts";
import { isEmpty, loginOf, PAGE_LIMIT } from "../frame/read.ts";
import { type Answer, answerTo, because, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { departmentAccess } from "./accessSettings.ts";

const DEPARTMENT = "DEPARTMENT";

export type DepartmentsByParent = Json<DepartmentTree>;
export type ListedDepartment = Json<DepartmentRecord>;
export type PickedPeople = Json<{ recordsQty: number; records: PickedPerson[] }>;

export const router = createRouter();

/**
 * Made anew for each request, because it is bound to the login of whoever asks.
 */
function departments(request: Request): DepartmentClass {
  return new DepartmentClass(models, loginOf(request));
}

router.get(
  "/departments",
  route(DEPARTMENT, "DEPARTMENTS_GET_TO_PARENT", "always", async (request) =>
    listAnswer(await departments(request).pullAllDepartments(hasRules(request))),
  ),
);

router.get(
  "/departments/list",
  route(DEPARTMENT, "DEPARTMENTS_GET", "always", async (request) =>
    listAnswer(await departments(request).pullDepartments(hasRules(request))),
  ),
);

/** The pages do without the rules: the lists would be a hundred times as long. */
function hasRules({ query }: Request): boolean {
  // Just `?rules=none` leaves the rules out; a request without the parameter gets them.
  return query.rules !== "none";
}

/**
 * Shared by the tree and the flat list. An empty table is told apart from a failed read: it gives
 * 204, which has no body, while a failure gets the reason as details.
 */
function listAnswer(read: BasicResponse): Answer {
  if (isOk(read)) return { key: "DEPARTMENT_GET_OK", data: read.data };
  if (read.status === "ERROR_NOT_FOUND") return { key: "DEPARTMENT_GET_ERROR_NOT_FOUND", status: 204 };
  return { key: "DEPARTMENT_GET_ERROR", details: because(read) };
}

router.get(
  "/department/:id",
  route(DEPARTMENT, "DEPARTMENT_GET", "always", async (request) => {
    // An id such as "abc" is refused here, before any read, and gets another key than a number
    // that no department has.
    const { id } = recordOf(request.params, { id: whole }, unexpected("Invalid incoming data"));
    const read = await departments(request).pullDepartment(id);
    if (isOk(read)) return { key: "DEPARTMENT_GET_OK", data: read.data };
    return { key: "DEPARTMENT_GET_ERROR_NOT_FOUND", details: ` Department id:  ${id}`, data: [] };
  }),
);

/** Anything but a list is an empty one. */
const members: Field<number[]> = (sent) => (Array.isArray(sent) ? ids(sent) : []);

/**
 * Nearly all fields are optional, so that an edit can send just what changes, such as `{ name:
 * "Store" }`. A route that needs a field replaces its check, as adding does with the name. The two
 * member lists turn a missing or null value into an empty list.
 */
const form = {
  name: optional(text),
  comment: maybeText,
  parentId: optional(whole),
  isFlexitime: optional(flag),
  dayStartTime: optional(whole),
  dayEndTime: optional(whole),
  lunchStartTime: optional(whole),
  lunchEndTime: optional(whole),
  shortDay: optional(whole),
  shortDayEndTime: optional(whole),
  startEarly: optional(whole),
  startLate: optional(whole),
  endEarly: optional(whole),
  endLate: optional(whole),
  outOfOffice: optional(whole),
  forAssigneeEmp: members,
  forUnassignee: members,
  personalSettings: optional(departmentAccess),
};

router.post(
  "/department",
  route(DEPARTMENT, "DEPARTMENT_ADD", "always", async (request) => {
    const { body } = request;
    // Asked before the field checks, as an empty body would otherwise be refused as invalid data
    // for its missing name.
    if (isEmpty(body)) return { key: "DEPARTMENT_ADD_ERROR_EMPTY_DATA" };
    // The later `name` replaces the optional one of `form`, so a department can't be added without
    // it.
    const department = recordOf(body, { ...form, name: text }, "DEPARTMENT_ADD_ERROR_INVALID_DATA");
    const added = await departments(request).createDepartment(department);
    // The table goes from status to message key, with details where a pair is given. The last pair
    // is for a status that the table doesn't name.
    const answer = answerTo(
      added,
      {
        OK: ["DEPARTMENT_ADD_OK", ` NAME: ${department.name}`],
        ERROR_ALREADY_EXIST: "DEPARTMENT_ADD_ERROR_ALREADY_EXIST",
        ERROR_INVALID_DATA: ["DEPARTMENT_ADD_ERROR_INVALID_DATA", because(added)],
        DEPARTMENT_ADD_ERROR_NOT_CREATE_SCHEDULE: "DEPARTMENT_ADD_ERROR_NOT_CREATE_SCHEDULE",
      },
      ["DEPARTMENT_ADD_ERROR", ` MESSAGE: ${added.message}`],
    );
    // Set for refusals as well: when the name is taken, the data holds the id of the existing
    // department.
    return { ...answer, data: added.data };
  }),
);

router.put(
  "/department/:id",
  route(DEPARTMENT, "DEPARTMENT_UPDATE", "always", async (request) => {
    const { params, body } = request;
    // Path and body are read separately because each has its own refusal. The details quote the
    // raw id, since there is no number to show when this check fails.
    const { id: departmentId } = recordOf(
      params,
      { id: whole },
      {
        key: "DEPARTMENT_UPDATE_ERROR_INVALID_DATA",
        details: ` DEPARTMENT ID: [${params.id}]`,
      },
    );
    // `updatedAt` is accepted for an edit alone. Rules that don't fit, such as an unknown access
    // word, end here with the validation key.
    const departmentInfo = recordOf(
      body,
      { ...form, updatedAt: optional(stamp) },
      {
        key: "DEPARTMENT_UPDATE_ERROR_VALIDATION",
        details: "  STATUS: [ERROR_INVALID_PARAMETER]",
      },
    );
    const edited = await departments(request).editDepartment({ departmentInfo, departmentId });
    const subject = ` Department id:  [${departmentId}]`;
    // A parent equal to the department itself has its own key. Other parents that would break the
    // tree, such as a child of its own or one that doesn't exist, come back as invalid data.
    return answerTo(
      edited,
      {
        OK: ["DEPARTMENT_UPDATE_OK", subject],
        DEPARTMENT_UPDATE_ERROR_ID_EQUALLY_PARENT: "DEPARTMENT_UPDATE_ERROR_ID_EQUALLY_PARENT",
        ERROR_INVALID_DATA: ["DEPARTMENT_UPDATE_ERROR_INVALID_DATA", because(edited)],
        ERROR_NOT_FOUND: "DEPARTMENT_GET_ERROR_NOT_FOUND",
        RECORD_UPDATE_ERROR_OUTDATED: ["RECORD_UPDATE_ERROR_OUTDATED", subject],
      },
      ["DEPARTMENT_UPDATE_ERROR", because(edited)],
    );
  }),
);

router.delete(
  "/department/:id",
  route(DEPARTMENT, "DEPARTMENT_DELETE", "always", async (request) => {
    const { id } = recordOf(
      request.params,
      { id: whole },
      {
        key: "DEPARTMENT_DELETE_ERROR",
        details: " MESSAGE: [Invalid incoming data]",
      },
    );
    const deleted = await departments(request).deleteDepartment(id);
    if (isOk(deleted)) return { key: "DEPARTMENT_DELETE_OK", data: deleted.data };
    // `as const` keeps this a pair of key and details; without it TypeScript would see an array of
    // any length.
    const failed = ["DEPARTMENT_DELETE_ERROR", because(deleted)] as const;
    return answerTo(deleted, { ERROR_NOT_FOUND: "DEPARTMENT_GET_ERROR_NOT_FOUND" }, failed);
  }),
);

router.get(
  "/department/:id/get/employees",
  route(DEPARTMENT, "PULL_EMPLOYEES_FOR_ASSIGNEE", "always", async (request) => {
    const { id } = recordOf(request.params, { id: whole }, noDepartment);
    const { data } = await departments(request).getEmployeesIds(id);
    return { key: "EMLOYEE_FOR_DEPARTMENT_EDIT_GET_OK", data };
  }),
);

/**
 * Read while a request is handled, so the route above may use it although it is declared further
 * down.
 */
const noDepartment: Outcome = { key: "DEPARTMENT_GET_ERROR", details: " DEPARTMENT ID: [ null]" };

/**
 * A missing limit becomes the largest page, and a larger one is lowered to it rather than refused.
 * The default applies to undefined, so a null still goes through `whole`.
 */
const limit: Field<number> = (sent = PAGE_LIMIT) => Math.min(whole(sent), PAGE_LIMIT);
const offset: Field<number> = (sent = 0) => whole(sent);

const pickerPage = { whereLike: text, limit, offset };

/** The body may name another department than the path, and turn the question round. */
const membersPage = { ...pickerPage, id: optional(whole), isIncludeDep: optional(flag) };

// Both routes ask the same question and differ in the default of `isIncludeDep`: members for
// "assignee", everybody else for "unassignee". `as const` keeps the keys as literal types, which
// an answer needs.
for (const [path, isIncludeDep, key] of [
  ["assignee", true, "ASSIGNEE_DEPARTMENT_EMPLOYEES_GET_OK"],
  ["unassignee", false, "UNASSIGNEE_DEPARTMENT_EMPLOYEES_GET_OK"],
] as const)
  router.post(
    `/department/:id/get/${path}/employees`,
    route(DEPARTMENT, "PULL_ASSIGNEE_EMPLOYEES", "always", async (request) => {
      const { id } = recordOf(request.params, { id: whole }, noDepartment);
      const page = recordOf(request.body, membersPage, unexpected("Invalid incoming data"));
      // The order matters: `page` is spread last, so an `id` or `isIncludeDep` in the body
      // replaces the one from the path. A body with neither keeps the path's department and the
      // route's default.
      const read = departments(request).pullDepAssigneeUnassigneeEmployees({ id, isIncludeDep, ...page });
      return { key, data: (await read).data };
    }),
  );

router.post(
  "/department/get/employees",
  route(DEPARTMENT, "PULL_ASSIGNEE_EMPLOYEES", "always", async (request) => {
    const { body } = request;
    // The list is checked ahead of the page, so a body that lacks both is told about the list. An
    // empty list passes.
    const { selectedEmployees } = recordOf(
      body,
      { selectedEmployees: ids },
      unexpected("Selected employees should be an array."),
    );
    const page = recordOf(body, pickerPage, unexpected("Invalid incoming data"));
    const { data } = await departments(request).pullShortEmployeesInfo({ ...page, selectedEmployees });
    return { key: "EMLOYEE_FOR_DEPARTMENT_EDIT_GET_OK", data };
  }),
);

/**
 * The parameter `text` is the wording of the message here and hides the field check imported under
 * the same name.
 */
function unexpected(text: string): Outcome {
  return { key: "UNEXPTED_ERROR", text };
}
