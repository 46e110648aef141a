/*
 * Runs the department routes against a served API and looks at three things: the reply, the
 * journal and the rows left in the tables. The tests share one database, so each removes the
 * department it adds, and the last one counts on the office being alone again. People and the
 * office come from the setup and stay throughout.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { noHours } from "../../../test/support/hours.ts";
import { insertSite } from "../../../test/support/site.ts";
import { models } from "../../models/index.ts";

let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi();
  // This has to come before the site is inserted, since an empty table is what makes both lists
  // answer 204.
  for (const path of ["/departments", "/departments/list"])
    expect(await api.root.get(path)).toMatchObject({ status: 204, body: "" });
  // A 204 reply has no body, so the message key can be seen in the journal alone.
  expect(api.journal.at(-1)).toMatchObject({ messageKey: "DEPARTMENT_GET_ERROR_NOT_FOUND" });
  await insertSite(models);
  await models.Employee.table.insert({ fullName: "Boris Holm", accessTypeSource: "allow", state: 1 });
  // Vitest runs a function returned from `beforeAll` as the teardown, which closes the server
  // after the last test.
  return api.close;
});

beforeEach(() => {
  // Tests count journal rows, so those of the setup and of earlier tests must be gone.
  api.journal.length = 0;
});

/** Anna works in the office, and Boris is added to the site. */
const [OFFICE, ANNA, BORIS] = [1, 1, 2];

/**
 * The end of the day is sent as a string on purpose: it has to come back as the number 64800000.
 */
const hours = { ...noHours, dayStartTime: 32_400_000, dayEndTime: "64800000" };
const personalSettings = { accessType: "allow", workZone: "no", access: "ever" };
const form = { name: "Shop", comment: "", parentId: "1", isFlexitime: false, ...hours, personalSettings };

test("a department is made, edited and deleted", async () => {
  // The null stands for a list that wasn't filled in; the route reads it as an empty one instead
  // of refusing the form.
  const body = { ...form, forAssigneeEmp: [BORIS], forUnassignee: null };
  const added = await api.send<{ id: number }>("POST", "/department", body);
  expect(added).toMatchObject({ status: 200, messageCode: "DEPARTMENT_ADD_OK", data: { name: "Shop" } });
  expect(added.message).toMatch(/ NAME: Shop$/);
  const { id } = added.data;
  // The refusal carries the id of the department that already has the name, so the caller can find
  // it.
  const again = await api.send("POST", "/department", form);
  expect(again).toMatchObject({ messageCode: "DEPARTMENT_ADD_ERROR_ALREADY_EXIST", data: { id } });

  const path = `/department/${id}`;
  // The parent is the department's own id, again as a string. The new name must not be saved
  // either, since the edit is refused as a whole.
  const own = { ...form, parentId: `${id}`, name: "Moved" };
  expect(await api.send("PUT", path, own)).toMatchObject({
    status: 500,
    messageCode: "DEPARTMENT_UPDATE_ERROR_ID_EQUALLY_PARENT",
    data: {},
  });
  // An edit may send a single field. The reads that follow show that parent, rules and schedule
  // keep their values.
  expect(await api.send("PUT", path, { name: "Store" })).toMatchObject({
    status: 200,
    messageCode: "DEPARTMENT_UPDATE_OK",
    data: {},
  });
  // The form said "allow" with the access "ever", and it is the access that comes back as
  // `accessTypeSource`.
  const department = { id, name: "Store", parentId: OFFICE, parameters: [{ accessTypeSource: "ever" }] };
  expect(await api.send("GET", path)).toMatchObject({
    data: { ...department, schedule: { dayEndTime: 64_800_000 } },
  });
  // The outer key is the parent's id and the inner one a position: the office is under 0, having
  // no parent, and the new department under 1, the id of the office.
  expect(await api.send("GET", "/departments")).toMatchObject({
    data: { 0: { 0: {} }, 1: { 0: department } },
  });
  expect(await api.send("GET", "/departments/list")).toMatchObject({ data: [{ id: OFFICE }, department] });

  expect(await api.send("DELETE", path)).toMatchObject({ status: 200, messageCode: "DEPARTMENT_DELETE_OK" });
  const gone = await api.send("GET", path);
  // A single department that is missing gives 404 with a body, unlike the lists, which give 204
  // without one.
  expect(gone).toMatchObject({ status: 404, messageCode: "DEPARTMENT_GET_ERROR_NOT_FOUND", data: [] });
  expect(gone.message.endsWith(` Department id:  ${id}`)).toBe(true);
  expect(await api.send("PUT", path, form)).toMatchObject({ messageCode: "DEPARTMENT_GET_ERROR_NOT_FOUND" });
  // Ten requests were sent, and these routes write a row for reads and refusals too.
  expect(api.journal).toHaveLength(10);
});

test("no department drops out of the tree, below itself or below one that is gone", async () => {
  const { data } = await api.send<{ id: number }>("POST", "/department", { ...form, parentId: OFFICE });
  const before = await api.send("GET", "/departments");
  // The first pair would close a circle, with the office below its own child. The second would
  // hang the child on a parent that doesn't exist.
  for (const [id, parentId] of [
    [OFFICE, data.id],
    [data.id, 777],
  ])
    expect(await api.send("PUT", `/department/${id}`, { parentId })).toMatchObject({
      status: 500,
      messageCode: "DEPARTMENT_UPDATE_ERROR_INVALID_DATA",
    });
  expect(await api.send("POST", "/department", { ...form, name: "Lost", parentId: 777 })).toMatchObject({
    status: 500,
    messageCode: "DEPARTMENT_ADD_ERROR_INVALID_DATA",
  });
  // Comparing the whole tree also catches a refused request that had changed something before it
  // failed.
  expect(await api.send("GET", "/departments")).toEqual(before);
  await api.send("DELETE", `/department/${data.id}`);
});

test("the editor finds members and everybody else, page by page", async () => {
  const page = { whereLike: "", limit: 10, offset: 0 };
  const anna = { id: ANNA, fullName: "Anna Berg", department: { id: OFFICE, name: "Office" } };
  const boris = { id: BORIS, fullName: "Boris Holm" };
  // The path is put in the middle: "1/get/assignee" asks `/department/1/get/assignee/employees`,
  // and "get" asks `/department/get/employees`.
  const ask = (path: string, more: object = {}) =>
    api.send("POST", `/department/${path}/employees`, { ...page, ...more });
  expect(await api.send("GET", `/department/${OFFICE}/get/employees`)).toMatchObject({
    data: { departmentEmpIds: [ANNA], allEmpIds: [BORIS] },
  });
  expect(await ask("1/get/assignee")).toMatchObject({
    messageCode: "ASSIGNEE_DEPARTMENT_EMPLOYEES_GET_OK",
    data: { recordsQty: 1, records: [anna] },
  });
  const others = await ask("1/get/unassignee");
  expect(others).toMatchObject({ data: { recordsQty: 1, records: [boris] } });
  expect(others.data).not.toHaveProperty("records.0.department");
  // The path asks for people outside department 9, but the body names department 1 and asks for
  // its members. The body wins on both counts, so Anna is found.
  expect(await ask("9/get/unassignee", { id: "1", isIncludeDep: true })).toMatchObject({
    data: { records: [anna] },
  });
  const selectedEmployees = [ANNA, String(BORIS)];
  // The offset of 1 skips Anna, while `recordsQty` still counts both people, as it is the number
  // before paging.
  expect(await ask("get", { selectedEmployees, offset: 1 })).toMatchObject({
    messageCode: "EMLOYEE_FOR_DEPARTMENT_EDIT_GET_OK",
    data: { recordsQty: 2, records: [boris] },
  });
  // The search ignores case and narrows the count, not just the page.
  expect(await ask("get", { selectedEmployees, whereLike: "BERG" })).toMatchObject({
    data: { recordsQty: 1 },
  });
  // With nobody selected the data is a bare empty list, without `recordsQty` and `records`.
  expect(await ask("get", { selectedEmployees: [] })).toMatchObject({ status: 200, data: [] });
});

/**
 * "always" is not among the words allowed for a zone's access, so these rules fail the field
 * check.
 */
const rules = { accessType: "entity", objectsSettings: [{ id: 1, workZone: "yes", access: "always" }] };

// Each row gives a request, the key it must be refused with and a part of the message. The same
// faulty rules get different keys when adding and when editing. A form without `endLate` passes
// the field checks, where times are optional, and fails later, when the schedule is to be made.
test.each([
  ["GET", "/department/abc", undefined, "UNEXPTED_ERROR", "Invalid incoming data"],
  ["GET", "/department/x/get/employees", undefined, "DEPARTMENT_GET_ERROR", " DEPARTMENT ID: [ null]"],
  ["DELETE", "/department/abc", undefined, "DEPARTMENT_DELETE_ERROR", " MESSAGE: [Invalid incoming data]"],
  ["PUT", "/department/x", form, "DEPARTMENT_UPDATE_ERROR_INVALID_DATA", ""],
  ["PUT", "/department/1", { personalSettings: rules }, "DEPARTMENT_UPDATE_ERROR_VALIDATION", ""],
  ["POST", "/department", {}, "DEPARTMENT_ADD_ERROR_EMPTY_DATA", ""],
  ["POST", "/department", { ...form, personalSettings: rules }, "DEPARTMENT_ADD_ERROR_INVALID_DATA", ""],
  [
    "POST",
    "/department",
    { ...form, name: "X", endLate: undefined },
    "DEPARTMENT_ADD_ERROR_NOT_CREATE_SCHEDULE",
    "",
  ],
  [
    "POST",
    "/department/get/employees",
    { whereLike: "" },
    "UNEXPTED_ERROR",
    "Selected employees should be an array.",
  ],
])("%s %s %j answers %s", async (method, path, body, messageCode, text) => {
  const reply = await api.send(method, path, body);
  expect(reply).toMatchObject({ status: 500, messageCode });
  expect(reply.message).toMatch(text);
  expect(api.journal.map(({ messageKey }) => messageKey)).toEqual([messageCode]);
  // The office is the one department left, so a refused form leaves no half-made department
  // behind, even when it fails at the schedule.
  expect(await models.Department.table.count()).toBe(1);
});
