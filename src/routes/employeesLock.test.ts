import { beforeAll, beforeEach, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { insertSite } from "../../test/support/site.ts";
import { models } from "../models/index.ts";
import type { ListedLockPeriod } from "./employeesLockController.ts";
import type { ListedReason } from "./reasonsLockController.ts";

let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi();
  expect(await api.send("GET", "/reasons-lock/")).toMatchObject({ status: 200, data: [] });
  await insertSite(models);
  await models.EmployeesLockMode.table.delete();
  return api.close;
});

beforeEach(() => {
  api.journal.length = 0;
});

const [ANNA, HOLIDAY] = [1, 1];
const hour = 3_600_000;
const now = Date.now();
const period = {
  dateFrom: now - hour,
  dateTo: now + hour,
  status: true,
  reasonId: "1",
  isIncludeReport: false,
};

test("an absence is kept, shown as the nearest, and refuses another one that touches it", async () => {
  const absences = `/reasons-lock-employee/${ANNA}`;
  const nearest = `/reason-lock-first-employee/${ANNA}`;
  expect(await api.send("GET", absences)).toMatchObject({ status: 200, data: { absenceTime: null } });
  expect(await api.send("GET", nearest)).toMatchObject({
    data: { periodsLockMode: [], periodsLockModeQty: 0 },
  });

  const path = `/reason-lock-employee/${ANNA}`;
  const forged = { ...period, id: 9, state: 1, deleteStatus: 2, employeeId: 9 };
  const added = await api.send<ListedLockPeriod>("POST", path, forged);
  expect(added).toMatchObject({
    status: 200,
    messageCode: "EMPLOYEE_REASON_LOCK_ADD_OK",
    data: { substatus: "ACTIVE", reasonName: "Holiday", state: 2, deleteStatus: 1, employeeId: ANNA },
  });
  const next = { ...period, dateFrom: period.dateTo, dateTo: period.dateTo + hour };
  expect(await api.send("POST", path, next)).toEqual({
    status: 500,
    messageCode: "LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS",
    data: {},
    message: "Time with a given period already exists",
  });
  const errors = api.journal.filter(({ facility }) => facility === "ERROR");
  expect(new Set(errors.map(({ messageKey }) => messageKey))).toEqual(
    new Set(["LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS"]),
  );

  const own = `/reason-lock-employee/${added.data.id}`;
  expect(await api.send("PUT", own, { ...period, status: false })).toMatchObject({
    messageCode: "EMPLOYEE_REASON_LOCK_UPDATE_OK",
    data: { substatus: "BLOCKED" },
  });
  expect(await api.send("GET", own)).toMatchObject({
    messageCode: "REASON_LOCK_GET_OK",
    data: { status: false },
  });
  expect(await api.send("GET", nearest)).toMatchObject({
    data: { periodsLockMode: [{}], periodsLockModeQty: 1 },
  });
  expect(await api.send("DELETE", own, { deleteDescription: "back early" })).toMatchObject({
    status: 200,
    messageCode: "EMPLOYEE_REASON_LOCK_DELETE_OK",
    data: {},
  });
  expect(await api.send("GET", own)).toMatchObject({ data: { deleteDescription: "back early" } });
  expect(await api.send("GET", absences)).toMatchObject({ data: { absenceTime: null } });
});

test.each([
  ["POST", "/reason-lock-employee/1", {}, "ERROR_INVALID_PARAMETER"],
  ["POST", "/reason-lock-employee/1", { ...period, isIncludeReport: null }, "ERROR_INVALID_PARAMETER"],
  ["POST", "/reason-lock-employee/1", { ...period, dateFrom: now + 2 * hour }, "ERROR_INVALID_PARAMETER"],
  ["PUT", "/reason-lock-employee/1", { ...period, reasonId: "0" }, "ERROR_INVALID_PARAMETER"],
  ["GET", "/reason-lock-employee/777", undefined, "UNEXPTED_ERROR"],
  ["GET", "/reason-lock-first-employee/x", undefined, "NO_ARGUMENTS_ERROR"],
  ["GET", "/reason-lock/777", undefined, "REASONA_LOCK_GET_ERROR"],
  ["PUT", "/reason-lock/777", {}, "REASONA_LOCK_UPDATE_ERROR"],
  ["DELETE", "/reason-lock/777", undefined, "REASONA_LOCK_CHECK_USE_ERROR"],
  ["POST", "/reason-lock", { fullTitel: {} }, "REASONA_LOCK_ADD_ERROR"],
])("%s %s %j answers %s", async (method, path, body, messageCode) => {
  expect(await api.send(method, path, body)).toMatchObject({ status: 500, messageCode, data: {} });
});

test("a reason goes only when no absence names it, deleted ones included", async () => {
  const reasons = async () => (await api.send<ListedReason[]>("GET", "/reasons-lock")).data;
  const made = await api.send<ListedReason>("POST", "/reason-lock", {});
  expect(made).toMatchObject({
    messageCode: "REASONA_LOCK_ADD_OK",
    data: { fullTitel: "", abbreviation: "" },
  });
  const path = `/reason-lock/${made.data.id}`;
  const changed = await api.send("PUT", path, { fullTitel: "Ill", abbreviation: "I" });
  expect(changed).toMatchObject({ status: 200, messageCode: "REASONA_LOCK_UPDATE_OK", data: undefined });
  expect(await api.send("GET", path)).toMatchObject({ data: { fullTitel: "Ill" } });
  expect(await reasons()).toMatchObject([
    { id: HOLIDAY, employeesLockModeQty: 1, isDelete: false },
    { id: made.data.id, employeesLockModeQty: 0, isDelete: true },
  ]);
  expect(await api.send("DELETE", `/reason-lock/${HOLIDAY}`)).toMatchObject({
    status: 500,
    messageCode: "REASONA_LOCK_ALREADY_IN_USE",
  });
  expect(await api.send("DELETE", path)).toMatchObject({
    status: 200,
    messageCode: "REASONA_LOCK_DELETE_OK",
  });
  expect(await reasons()).toHaveLength(1);
});
