/*
 * Checks the timesheet as an answer for the screen and as a workbook. The tests build on each
 * other through one database: the first needs it empty, the second brings the site, the third adds
 * a day of work and the fourth twenty more people. What a later test mustn't see is removed, such
 * as the leave. The last test spies on shared prototypes and models to control when requests run,
 * and restores them when it finishes.
 */
import { readdirSync } from "node:fs";
import { get } from "node:http";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { insertSite } from "../../../test/support/site.ts";
import { sheetsOf } from "../../../test/support/workbook.ts";
import { reportFolder } from "../../core/report/reportFile.ts";
import { EventType } from "../../core/vantel_event_info.ts";
import { models } from "../../models/index.ts";
import { Turns } from "../../utils/turns.ts";
import type { TimesheetReport } from "./timesheetController.ts";

const HOUR = 3_600_000;
const DAY = Date.UTC(2024, 2, 5);
/**
 * Department 0 doesn't narrow the report to one department. The period is a single day up to its
 * last millisecond.
 */
const path = `/reports/timesheet/department/0/from/${DAY}/to/${DAY + 24 * HOUR - 1}`;
const request = { zone: false, rateFlag: 0 };

let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi();
  return api.close;
});

const ask = (choices: object, where = path) => api.send<TimesheetReport>("POST", where, choices);

/** The keys of what went to the system journal since the last look. */
const journalled = () => api.journal.splice(0).map(({ messageKey }) => messageKey);

test("a report about nobody isn't found, and an impossible one is refused at once", async () => {
  // Has to run before the site is inserted, because it relies on there being no employees.
  expect(await ask(request)).toMatchObject({
    status: 404,
    messageCode: "REPORTS_TIMESHEET_GET_ERROR_NOT_FOUND",
    data: {},
  });
  const refused = { status: 500, messageCode: "REPORTS_TIMESHEET_GET_ERROR_INVALID_PARAMETER" };
  // The end is the last millisecond a JavaScript `Date` can hold, a number that is valid but makes
  // an impossible period.
  const forever = "/reports/timesheet/department/0/from/0/to/8640000000000000";
  expect(await ask(request, forever)).toMatchObject(refused);
  expect(await ask(request, forever.replace("/0/from", "/x/from"))).toMatchObject(refused);
  // `zone` has no default, so a request without it is refused.
  expect(await ask({ rateFlag: 0 })).toMatchObject(refused);
  expect(await ask({ ...request, selectedPersons: ["x"] })).toMatchObject(refused);
});

test("who has passed no door has empty totals, and who was on leave the days of it", async () => {
  await insertSite(models);
  const totals = { stricly: null, floating: null, overhours: 0, imperfections: 0 };
  const inTotal = { ...totals, lateness: 0, earlyDepartures: 0 };
  const employeeInfo = {
    id: 1,
    fullName: "Anna Berg",
    department: "Office",
    rateForHour: null,
    employeesVisitedEntitys: [],
  };
  const anna = { employeeInfo, inTotal, average: totals };
  const { data } = await ask(request);
  expect(data).toEqual({ calendar: [DAY], employees: [anna], recordsTotal: 1 });

  // The leave lasts one hour, yet the whole day is marked with it.
  const period = { dateFrom: DAY + 12 * HOUR, dateTo: DAY + 13 * HOUR, isIncludeReport: true };
  const leave = { ...period, status: true, substatus: 1, employeeId: 1, reasonId: 1 };
  await models.EmployeesLockMode.table.insert(leave);
  // Sent as texts with the earlier day first, the days come back as numbers with the latest first.
  const calendar = [String(DAY), String(DAY + 24 * HOUR)];
  const onLeave = await ask({ ...request, calendar });
  expect(onLeave.data).toMatchObject({
    calendar: [DAY + 24 * HOUR, DAY],
    employees: [{ eventsByDate: { [DAY]: { abbrev: "H", isLockMode: true } } }],
  });
  // The next test works out hours for the same person and day, so the leave has to go.
  await models.EmployeesLockMode.table.delete();
});

test("the choices reach the report, and a bad rate only the journal", async () => {
  const pass = { number: 1, type: EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED, employeeId: 1, entityId: 2 };
  // In at 9:00 and out at 17:00 makes the 8 hours expected below.
  for (const [direction, hours] of [
    [0, 9],
    [1, 17],
  ] as const)
    await models.AccessGateWayEvent.table.insert({ ...pass, direction, time: DAY + hours * HOUR });
  // Undefined means that the answer has no list of employees, null that the person is listed
  // without any time. A filter on zone 1 gives null, as both passes belong to zone 2; an unknown
  // person or a limit of 0 gives undefined.
  const worked = async (choices: object) =>
    (await ask({ ...request, ...choices })).data.employees?.map(({ inTotal }) => inTotal.stricly);
  expect(await worked({})).toEqual([8 * HOUR]);
  expect(await worked({ selectedEntitys: ["all"], selectedPersons: ["1"] })).toEqual([8 * HOUR]);
  expect(await worked({ selectedEntitys: ["1"] })).toEqual([null]);
  expect(await worked({ selectedPersons: ["2"] })).toBeUndefined();
  expect(await worked({ limit: 0 })).toBeUndefined();

  // Called for its side effect: it empties the journal, so that the checks below see only their
  // own entries.
  journalled();
  const paid = async (choices: object) =>
    (await ask({ ...request, ...choices })).data.employees?.map(({ inTotal }) => inTotal.totalRate?.stricly);
  // The comma is dropped from the rate: 1234.5 for each of 8 hours makes 9876.
  expect(await paid({ rateFlag: 1, generalRate: "1,234.50" })).toEqual([9876]);
  expect(journalled()).not.toContain("GET_RATE_PARAMS_ERROR");
  // An unknown kind of rate and a negative rate each leave the report whole but without pay.
  for (const rates of [{ rateFlag: 7 }, { rateFlag: 1, generalRate: -5 }]) {
    expect(await paid(rates)).toEqual([undefined]);
    expect(journalled()).toContain("GET_RATE_PARAMS_ERROR");
  }
  // A rate of 0 counts as none, so there is no total of 0 either.
  expect(await paid({ rateFlag: 1, generalRate: 0 })).toEqual([undefined]);
});

const workbook = `/reports/xlsx${path.slice("/reports".length)}?zone=false&rateFlag=0`;

test("a workbook of more people than are worked out at once has them all in their order, on each sheet", async () => {
  const person = { accessTypeSource: "allow", isGuest: false, state: 1 };
  // As 7 and 20 have no common factor, each number from 00 to 19 comes up once, but out of order:
  // 00, 07, 14, 01 and so on. An order kept from the insertion would be noticed.
  const names = Array.from(
    { length: 20 },
    (_, index) => `Person ${String((index * 7) % 20).padStart(2, "0")}`,
  );
  await models.Employee.table.insertAll(names.map((fullName) => ({ ...person, fullName })));
  // `replace` changes the first match only, which is the start of the period. It moves 3650 days
  // back, and the end stays.
  const tenYears = workbook.replace(String(DAY), String(DAY - 3650 * 24 * HOUR));
  const { body } = await api.root.send("GET", tenYears);
  const sheets = Object.values(await sheetsOf(body));
  expect(sheets).toHaveLength(3);
  // The first row of each sheet is the heading and is skipped. Anna sorts before the names that
  // begin with "Person".
  for (const [, ...rows] of sheets)
    expect(rows.map(([name]) => name)).toEqual(["Anna Berg", ...names.toSorted()]);
});

test("workbooks are made one after another, and those whose browsers have gone aren't finished", async () => {
  const files = () => readdirSync(reportFolder().path).length;
  const before = files();
  // Counts how often the server gives up work, which is how the test learns that both lost
  // browsers were noticed.
  const noticed = vi.spyOn(AbortController.prototype, "abort");
  const read = vi.spyOn(models.Employee, "readDataReportTest");
  const takes = vi.spyOn(Turns.prototype, "take");
  onTestFinished(() => void vi.restoreAllMocks());
  const arrived = () => takes.mock.calls.filter(([name]) => name === "workbook").length;
  const until = (isSo: () => boolean) => vi.waitUntil(isSo, { timeout: 20_000 });
  // Holds the first workbook in the middle of its reading until both requests are known to be
  // gone. The replacement is good for one call, so the call inside it reaches the real method and
  // doesn't wait again.
  read.mockImplementationOnce(async (query) => {
    await until(() => noticed.mock.calls.length >= 2);
    return models.Employee.readDataReportTest(query);
  });
  journalled();
  // A plain request can be destroyed halfway. That raises an error event, which would end the
  // process if nobody listened.
  const begin = () =>
    get(api.origin + workbook, { headers: { cookie: api.root.cookie } }).on("error", () => {});
  const underWay = begin();
  // Without these two waits it would be open which request is being worked on and which one stands
  // in the queue.
  await until(() => read.mock.calls.length === 1);
  const waiting = begin();
  await until(() => arrived() === 2);
  // Not awaited yet, because it can't get its turn before the first request is given up.
  const patient = api.root.get(workbook);
  // The end of a former request can have come late.
  noticed.mockClear();
  for (const request of [underWay, waiting]) request.destroy();
  expect((await patient).status).toBe(200);
  // The first one was read, and read again by its stand-in; nobody began with the second.
  expect(read).toHaveBeenCalledTimes(3);
  // Only the patient request leaves a file behind; what the first one had begun is gone.
  expect(files()).toBe(before + 1);
  // A browser that leaves is no failure of the export, so it isn't journalled as one.
  expect(journalled()).not.toContain("REPORTS_TIMESHEET_GET_ERROR_EXPORT_DATA");
});
