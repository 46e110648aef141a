/*
 * Serves the requests about employees and guests: their records, the lending of cards, the tables
 * and the short lists for pickers. A handler checks the parameters and body with the readers of
 * the frame, then passes the typed result to an `EmployeesClass` made for that request. Tables go
 * through `pageAnswer`, which is given the reading and the keys to answer with. The short lists
 * end in `shortList`, after the case of finding nothing has been dealt with.
 */
import type { Request } from "express";
import { EMPLOYEES_CLASS } from "../../core/employees/belongings.ts";
import type { tableRow } from "../../core/employees/table.ts";
import { EmployeesClass, type LockSummary } from "../../core/employeesClass.ts";
import type { ShortRecord } from "../../models/employee/queries.ts";
import type { DetailedEmployee } from "../../models/employee.ts";
import { models } from "../../models/index.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import { accessColumns } from "../controllerEvents.ts";
import { lockPeriod } from "../employeesLockController.ts";
import {
  chosen,
  type Field,
  filled,
  flag,
  given,
  ids,
  listOf,
  Misfit,
  maybeShort,
  maybeText,
  oneOf,
  optional,
  orElse,
  part,
  picture,
  recordOf,
  short,
  stamp,
  text,
  whole,
} from "../frame/fields.ts";
import type { Json } from "../frame/json.ts";
import { pageAnswer } from "../frame/list.ts";
import {
  complete,
  idOf,
  isEmpty,
  sameColumns,
  strictTableRequest,
  type TableRequest,
} from "../frame/read.ts";
import { type Answer, answerTo, because, labelled, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { personAccess } from "./accessSettings.ts";

/** Somebody as pickers show them. */
export type { ShortRecord as Person };
export type StoredPerson = Json<DetailedEmployee & LockSummary>;
export type { HistoryEntry as PersonHistoryEntry } from "../../models/employeesLog.ts";
/**
 * Taken from what `tableRow` returns, so a change to the row changes this type with it.
 */
export type ListedPerson = ReturnType<typeof tableRow>;

export const router = createRouter();

/**
 * Made anew for each request, because it holds the user who sent it. A shared one would act for
 * the wrong user.
 */
const people = ({ user }: Request) => new EmployeesClass(models, user);

/* Their records. */

const noArguments = { key: "NO_ARGUMENTS_ERROR", journal: false } as const;

/**
 * An id that isn't a whole number ends the request with `noArguments`, which also keeps it out of
 * the journal.
 */
const idIn = ({ params }: Request) => recordOf(params, { id: whole }, noArguments).id;

/** Blanks and commas only group the digits. */
const checkRateValue: Field<number> = (sent) => {
  // The comma is no decimal sign: "1,234.50" gives 1234.5, but "12,5" gives 125. If nothing is
  // left after the removal, `Number("")` makes it 0.
  const digits = text(sent).replaceAll(/[\s,]/g, "");
  const rate = Number(digits);
  // Refuses both NaN, as from "abc", and Infinity, as from "1e999". A negative number passes.
  if (!Number.isFinite(rate)) throw new Misfit();
  return rate;
};

/**
 * The fields that adding and updating have in common. The full name and the avatar are absent
 * because they are read in a second pass, whose refusal has another key.
 */
const sentEmployee = {
  shortName: maybeText,
  personalNumber: maybeText,
  position: maybeText,
  comment: maybeText,
  description: maybeText,
  sex: optional(chosen(whole)),
  isGuest: optional(flag),
  birthdayUnixTime: optional(chosen(whole)),
  personalRate: checkRateValue,
  personalSettings: personAccess,
  selectedDepartments: optional(ids),
  identifiers: optional(part({ exist: listOf(part({ id: whole })), held: optional(ids) })),
};

router.post(
  "/worker",
  route(EMPLOYEES_CLASS, "ADD_EMPLOYEE", "always", (request) => {
    const fields = { ...sentEmployee, periodsLockMode: optional(listOf(part(lockPeriod))) };
    // The body is read twice to give two kinds of refusal. This pass comes first, so a body wrong
    // in both parts is answered with `noArguments` and not with the key for invalid data.
    const sent = recordOf(request.body, fields, noArguments);
    const identity = { fullName: text, avatar: picture };
    const shown = recordOf(request.body, identity, "EMPLOYEE_ADD_ERROR_INVALID_DATA");
    return people(request).addEmployee({ ...sent, ...shown });
  }),
);

router.get(
  "/worker/:id",
  route(EMPLOYEES_CLASS, "EMPLOYEE_GET", "failures", (request) => people(request).getEmployee(idIn(request))),
);

router.put(
  "/worker/:id",
  route(EMPLOYEES_CLASS, "EMPLOYEE_UPDATE", "always", (request) => {
    const { params, body } = request;
    // Serves twice, as the refusal of an unreadable id and as the answer to an empty body. It
    // quotes the id as it was sent, since that may not be a number.
    const nobody = {
      key: "EMPLOYEE_UPDATE_ERROR_EMPTY_DATA",
      details: `  Employee ID:[ ${params.id}]`,
      journal: false,
    } as const;
    const { id } = recordOf(params, { id: whole }, nobody);
    if (isEmpty(body)) return nobody;
    const sent = recordOf(body, { ...sentEmployee, updatedAt: optional(stamp) }, noArguments);
    // The name may be left out of an update, while adding requires it.
    const identity = { fullName: optional(text), avatar: picture };
    const shown = recordOf(body, identity, "EMPLOYEE_UPDATE_ERROR_INVALID_DATA");
    return people(request).updateEmployee({ ...sent, ...shown }, id);
  }),
);

router.delete(
  "/worker/:id",
  route(EMPLOYEES_CLASS, "DELETE_EMPLOYEE", "always", (request) =>
    people(request).deleteEmployee(idIn(request)),
  ),
);

router.put(
  "/employee/restore/:id",
  route(EMPLOYEES_CLASS, "EMPLOYEE_RESTORE", "always", (request) => {
    // The comment is checked before the id, so a restore without one is refused whatever the id
    // is.
    const { comment } = recordOf(request.body, { comment: filled }, noArguments);
    return people(request).restoreEmployee(idIn(request), comment);
  }),
);

router.delete(
  "/employee/avatar/delete/:id",
  route(EMPLOYEES_CLASS, "EMPLOYEE_AVATAR_DELETE", "always", (request) =>
    people(request).deleteAvatar(idOf(request.params.id)),
  ),
);

/* Guest cards are lent, to visitors and to those who forgot theirs. */

const lent = { journal: "exceptions", console: "failures" } as const;

/**
 * Keeps the key and `journal: false` of `noArguments` and adds the details.
 */
const incomplete = { ...noArguments, details: "  MESSAGE: [Invalid parameters incoming to method]" };

/**
 * Common to both ways of lending a card. Handlers take `identifier` out, and the remaining three
 * fields travel together as `terms`.
 */
const lending = { identifier: idOf, validFrom: given, validTo: given, isActiveInTheZone: flag };

const newGuest = {
  fullName: short(filled),
  documentNumber: maybeShort,
  idDepartment: whole,
};

router.post(
  "/guest",
  route(EMPLOYEES_CLASS, "ADD_GUEST", lent, (request) => {
    const { body } = request;
    const kind = { argument: oneOf("add-guest", "select-guest") };
    // Read ahead of the rest because it decides which fields are required next: "add-guest" needs
    // those of `newGuest`, "select-guest" needs `idGuest`. Any other value is refused here with
    // its own key.
    const { argument } = recordOf(body, kind, "INVALID_ARGUMENTS_ERROR");
    const { identifier, ...terms } = recordOf(body, lending, incomplete);
    // `argument` stays in the object, so the receiver can tell the two shapes apart by it.
    const guest =
      argument === "add-guest"
        ? { argument, ...recordOf(body, newGuest, incomplete) }
        : { argument, ...recordOf(body, { idGuest: given }, incomplete) };
    return people(request).addGuest(identifier, terms, guest);
  }),
);

router.post(
  "/employee/identifier",
  route(EMPLOYEES_CLASS, "GET_GESTS_IDENTIFIER_TO_EMPLOYEE", lent, (request) => {
    const fields = { ...lending, idEmployee: given };
    const { identifier, idEmployee, ...terms } = recordOf(request.body, fields, incomplete);
    return people(request).getIdentifierToEmployee(identifier, terms, idEmployee);
  }),
);

/* Tables. */

const sortedBy = new Map([
  ["avatarAnddirection", "id"],
  ...sameColumns("fullName", "personalNumber", "position", "state", "isGuest"),
]);

/** A query that can't be read becomes a page without a start, which is refused like any other such page. */
function pageOfPeople(query: Request["query"]): TableRequest {
  try {
    const page = strictTableRequest(query, sortedBy, "data");
    // Without an order, or with a direction other than exactly "asc" or "desc", the page isn't
    // returned and control falls to the last line, just as after an exception.
    if (query.order && page.order.every(([, direction]) => /^(asc|desc)$/.test(direction))) return page;
  } catch {}
  // `draw` is kept so that even the refusal can be matched to the request of the table.
  return { draw: query.draw, whereLike: "", order: [] };
}

// The parameter matches a single path segment, so this route doesn't catch the longer paths ending
// in "/short" further down.
router.get(
  "/employees/:argument",
  route(EMPLOYEES_CLASS, "GET_EMPLOYEES", "failures", async (request) => {
    const { params, query, core } = request;
    const answer = await pageAnswer(pageOfPeople(query), {
      read: (page) => people(request).getEmployees(page, String(params.argument), core),
      found: "EMPLOYEES_GET_OK",
      nothing: { key: "EMPLOYEES_GET_ERROR_NOT_FOUND", status: 200 },
      // The message and the status are repeated in `data`, because the reply below sends nothing
      // else of the answer but its code.
      failed: ({ status, message }) => ({
        key: status === "ERROR_NOT_READY" ? "EMPLOYEES_ACCESS_GATE_WAY_GET_ERROR" : "EMPLOYEES_GET_ERROR",
        details: labelled({ STATUS: status }),
        data: { message, messageCode: status },
      }),
    });
    // Replaces the usual reply: the body is the bare `data`, without a message key around it.
    return { ...answer, reply: (response, { code, data }) => response.status(code).json(data) };
  }),
);

router.get(
  "/employee/movements/:id",
  route(EMPLOYEES_CLASS, "GET_EMPLOYEE_MOVEMENTS", "exceptions", (request) => {
    const id = idIn(request);
    return pageAnswer(strictTableRequest(complete(request.query), accessColumns), {
      read: (page) => people(request).getEmployeeMovements(id, page),
      found: "EMPLOYEE_EVENTS_GET_OK",
      failed: (read) => ({ key: "DEFAULT_MESSAGE", details: because(read) }),
      range: request.query,
    });
  }),
);

const historyColumns = sameColumns("time", "user", "codeEvent");

router.get(
  "/employee/history/:id",
  route(EMPLOYEES_CLASS, "GET_EMPLOYEE_HISTORY", "failures", async (request) => {
    const id = idOf(request.params.id);
    const answer = await pageAnswer(strictTableRequest(complete(request.query), historyColumns, "data"), {
      read: (page) => people(request).gatEmployeeHistory(id, page),
      found: "EMPLOYEE_HISTORY_GET_OK",
      failed: (read) => ({ key: "EMPLOYEE_HISTORY_GET_ERROR", details: because(read) }),
    });
    // The order of the spread matters: details that the answer brings, such as the reason of a
    // failure, replace the employee id set before it.
    return { details: labelled({ "Employee ID": id }), ...answer };
  }),
);

/* Lists for pickers. */

router.get(
  "/employees/:argument/short",
  route(EMPLOYEES_CLASS, "EMPLOYEE_GET_SHOT_INFO", "exceptions", async (request) => {
    // Finding nobody gives an empty list with the OK key here, whereas the list of a department
    // answers 204.
    const read = await people(request).getEmployeesShortInfo(String(request.params.argument));
    return read.status === "ERROR_NOT_FOUND" ? { key: "EMPLOYEE_GET_OK", data: [] } : shortList(read);
  }),
);

router.get(
  "/employees/:argument/short/department/:idDepartment",
  route(EMPLOYEES_CLASS, "EMPLOYEE_GET_SHOT_INFO_TO_DEPARTMENT", "exceptions", async (request) => {
    const { params, query } = request;
    // A department that isn't a whole number, such as "all", becomes 0, while "5" is read as 5.
    // Departments below it are asked for only by the exact text "true".
    const read = await people(request).getEmployeesShortInfoToDepartment(
      String(params.argument),
      orElse(whole, 0)(params.idDepartment),
      query.includeSubDepartments === "true",
    );
    return read.status === "ERROR_NOT_FOUND"
      ? { key: "EMPLOYEE_GET_ERROR_NOT_FOUND", status: 204 }
      : shortList(read);
  }),
);

/**
 * Callers must handle ERROR_NOT_FOUND first, or it would end as UNEXPTED_ERROR, like any status
 * here but OK and ERROR.
 */
function shortList(read: BasicResponse<ShortRecord[]>): Answer {
  if (isOk(read)) return { key: "EMPLOYEE_GET_OK", data: read.data };
  return answerTo(read, { ERROR: ["EMPLOYEE_GET_ERROR", because(read)] }, ["UNEXPTED_ERROR", because(read)]);
}
