/*
 * Checks the journal of movements as a table read page by page and as a workbook. Five records are
 * written once, before the tests, and none of the tests changes them. `ask` reduces a page to
 * times relative to noon, so that an expected result is a short list of offsets, such as -1000 for
 * the record a second earlier. The workbook test sends its filter in a cookie and compares whole
 * rows.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { insertSite } from "../../../test/support/site.ts";
import { sheetsOf } from "../../../test/support/workbook.ts";
import type { FoundPage } from "../../models/database/table.ts";
import { models } from "../../models/index.ts";
import type { AccessJournalRow } from "./movementsController.ts";

const NOON = Date.UTC(2024, 2, 5, 12);
/**
 * The period is the hour up to noon, and its end belongs to it: the record at `NOON` is found, the
 * one at `NOON + 1` isn't.
 */
const span = `from/${NOON - 3_600_000}/to/${NOON}`;

let api: Awaited<ReturnType<typeof serveApi>>;

/** Anna (1) belongs to the office, Boris (2) to a workshop that is part of it, and one card to nobody. */
beforeAll(async () => {
  api = await serveApi();
  await insertSite(models);
  // The parent is the office, department 1. The workshop becomes 2, which is where Boris is put
  // below.
  const department = { accessTypeSource: "allow", parentId: 1 };
  await models.Department.table.insert({ ...department, name: "Workshop" });
  await models.Employee.table.insert({ fullName: "Boris Zorn", accessTypeSource: "allow" });
  await models.DepartmentsHasEmployee.table.insert({ employeeId: 2, departmentsId: 2 });
  // The card number is written in hexadecimal because the workbook shows it so: its cell reads
  // 123456.
  const record = { number: 0x123456, type: 2, direction: 0 };
  // Three of the five can be found. The one at -100 has its `displayFlag` off, and the last lies a
  // millisecond after the period.
  await models.AccessGateWayEvent.table.insertAll([
    { ...record, time: NOON, cntrlId: 1, passPointId: 1, entityId: 1, employeeId: 1 },
    {
      ...record,
      time: NOON - 100,
      cntrlId: 1,
      passPointId: 1,
      entityId: 2,
      employeeId: 1,
      displayFlag: false,
    },
    { ...record, time: NOON - 1000, direction: 1, entityId: 2, employeeId: 2, type: 8 },
    { ...record, time: NOON - 2000, number: 0 },
    { ...record, time: NOON + 1, employeeId: 1 },
  ]);
  return api.close;
});

/** The times of the rows, counted from noon, and the number of them on all pages. */
async function ask(query: string) {
  // Adds the paging that the query lacks, because the route refuses a request without `start`. Six
  // characters are enough to recognise either name.
  const page = ["start=0", "length=10"].filter((text) => !query.includes(text.slice(0, 6)));
  const path = `/reports/movements/${span}?${[query, ...page].join("&")}`;
  const { messageCode, data } = await api.send<FoundPage<AccessJournalRow>>("GET", path);
  const times = data.data?.map(({ time }) => (time ?? 0) - NOON);
  return { messageCode, times, total: data.recordsFiltered };
}

/**
 * The order names a column by its place, so column 0 has to be described in the same query.
 */
const byName = (direction: string) =>
  `columns[0][name]=employeeFullName&order[0][column]=0&order[0][dir]=${direction}`;
// The total is given only where the page is shorter than the result: `start=1&length=1` shows one
// of 3. A negative start counts as the first row, and a negative length gives nothing. Sorted
// upwards, the card without an owner comes before Anna and Boris. Department and persons must both
// fit, so department 1 with person 2 finds nobody. Zones and controllers are no filters of this
// journal, so 77 changes nothing.
test.each<[query: string, times: number[], total?: number]>([
  ["", [0, -1000, -2000]],
  ["selectedEventsTypes=all", [0, -1000, -2000]],
  ["selectedEventsTypes[]=8&selectedEventsTypes[]=0", [-1000]],
  ["start=1&length=1", [-1000], 3],
  ["start=-5&length=2", [0, -1000], 3],
  ["length=-1", [], 0],
  [byName("asc"), [-2000, 0, -1000]],
  [byName("desc"), [-1000, 0, -2000]],
  ["selectedPersons=2", [-1000]],
  ["selectedPersons=2&selectedPersons=1", [0, -1000]],
  ["selectedPersons[5000]=2", [-1000]],
  ["departmentId=1", [0]],
  ["departmentId=1&includeSubDepartments=true", [0, -1000]],
  ["departmentId=1&selectedPersons=2", []],
  ["selectedEntitys=77&selectedCntrlrs=77", [0, -1000, -2000]],
])("the journal is narrowed, sorted and cut as the screen asks: %s", async (query, times, total) => {
  const messageCode = "REPORTS_MOVEMENTS_GET_OK";
  expect(await ask(query)).toEqual({ messageCode, times, total: total ?? times.length });
});

test("what can't be a filter is refused, and isn't taken for none", async () => {
  const messageCode = "REPORTS_MOVEMENTS_ERROR_INVALID_PARAMETER";
  expect(await ask("selectedPersons=x")).toMatchObject({ messageCode });
  // Without any query `start` is missing, which is refused like a bad filter.
  expect(await api.send("GET", `/reports/movements/${span}`)).toMatchObject({ status: 500, messageCode });
  // A column that the journal doesn't offer for sorting ends in the key for unexpected errors, not
  // in the one for parameters.
  expect(await ask(byName("asc").replace("employeeFullName", "pin"))).toMatchObject({
    messageCode: "REPORTS_MOVEMENTS_GET_ERROR_UNEXPTED",
  });
});

test("the workbook has all rows of the filter that a cookie brings", async () => {
  // Without a filter the `userData` cookie is left out, but the session cookie is still sent, so
  // the failure below is not one of login.
  const download = (filter?: object, path = span) => {
    const userData = filter ? `; userData=${JSON.stringify(filter)}` : "";
    const headers = { cookie: api.root.cookie + userData };
    return api.root.send("GET", `/reports/xlsx/movements/${path}`, undefined, headers);
  };
  const { Перемещения: rows } = await sheetsOf((await download({})).body);
  // An empty cell is undefined in the sheet that is read back.
  const cellsOf = (row: string) => row.split("|").map((cell) => cell || undefined);
  const expected = [
    "ВРЕМЯ|КОНТРОЛЛЕР|ВХОД И ВЫХОД|Проход|Из зоны|В зону|КАРТА|Отдел|Сотрудник|Событие",
    "05.03.2024 12:00:00| G1[100]|Вход|-|Yard|Office|123456|Office|Anna Berg|Ключ найден, дверь открыта",
    "05.03.2024 11:59:59||Выход|-|Yard|Нет информации|123456|Workshop|Boris Zorn|Проход состоялся",
    "05.03.2024 11:59:58||Вход|-|-|-||||Ключ найден, дверь открыта",
  ];
  expect(rows).toEqual(expected.map(cellsOf));
  // An empty list and "all" both mean no restriction. The heading, Anna and Boris make the three
  // rows; the card without an owner belongs to no department.
  const filter = {
    departmentId: 1,
    includeSubDepartments: true,
    selectedPersons: [],
    selectedEventsTypes: ["all"],
  };
  expect((await sheetsOf((await download(filter)).body)).Перемещения).toHaveLength(3);

  const exportFailed = { status: 500, body: { messageCode: "REPORTS_MOVEMENTS_GET_ERROR_EXPORT_DATA" } };
  expect(await download()).toMatchObject(exportFailed);
  expect(await download({ selectedPersons: ["x"] })).toMatchObject(exportFailed);
  // The filter has to be a good one here, because it is read before the period and would otherwise
  // be refused first.
  expect(await download({}, "from/x/to/1")).toMatchObject({
    body: { messageCode: "REPORTS_MOVEMENTS_ERROR_INVALID_DATA" },
  });
});
