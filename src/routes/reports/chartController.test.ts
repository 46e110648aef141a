/*
 * Sends choices to the three chart routes through a served API and compares the answers with
 * passes written beforehand. The database is filled once, before the first test, and the tests
 * share it, so their order matters: the last one takes the table of passes away. `choose`, `dayOf`
 * and `rangesOf` each post to one route with usable defaults, and a test overrides just the fields
 * it is about. Where the system journal is checked, it is emptied first, because `api.journal` is
 * shared as well.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { passesOf, timeOfDay } from "../../../test/support/passes.ts";
import { insertSite } from "../../../test/support/site.ts";
import { EventType } from "../../core/vantel_event_info.ts";
import { models } from "../../models/index.ts";
import type { ChartChoices, DayChart, RangesChart } from "./chartController.ts";

const DAY = 86_400_000;
/**
 * Months count from zero, so this is midnight UTC on 10 January 2024, and adding `DAY` gives the
 * next midnight.
 */
const FIRST = Date.UTC(2024, 0, 10);
const at = timeOfDay;

let api: Awaited<ReturnType<typeof serveApi>>;

/** Anna (1) works in the office (1), for which all zones are work zones, and Boris (2) has come to no door. */
beforeAll(async () => {
  // The order gives the ids: the site brings Anna as employee 1, so Boris becomes 2, the number
  // that the link to his department uses.
  api = await serveApi();
  await insertSite(models);
  await models.Employee.table.insert({ fullName: "Boris Zorn", accessTypeSource: "never" });
  await models.DepartmentsHasEmployee.table.insert({ employeeId: 2, departmentsId: 1 });
  const pass = { number: 1, type: EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED, employeeId: 1, cntrlId: 1 };
  const passes = [
    ...passesOf(FIRST, "in 08:00, out 17:00"),
    ...passesOf(FIRST + DAY, "in 08:30 2, out 18:00 2"),
  ];
  // The fields of the single pass come last and win over the shared ones. All four passes carry
  // employee 1, which leaves Boris with none.
  await models.AccessGateWayEvent.table.insertAll(passes.map((own) => ({ ...pass, ...own })));
  // Vitest calls a function returned from `beforeAll` once the tests are over, and so the server
  // is closed.
  return api.close;
});

/**
 * The default span ends a millisecond before the fourth midnight, so it covers exactly three days.
 * The body is spread last, which lets a test replace even the chart type.
 */
const choose = (body: object, span = `from/${FIRST}/to/${FIRST + 3 * DAY - 1}`) =>
  api.send<ChartChoices>("POST", `/reports/charts/department/0/${span}`, {
    chartType: "BY_ENTITYS_ONE_EMPLOYEE",
    selectedPersons: [],
    ...body,
  });

test("the screen learns whose days it can ask for, and which", async () => {
  const chosen = { zone: true, selectedEntitys: ["2"], selectedCntrlrs: [], utcOffset: 180 };
  // An empty calendar counts as no choice. It comes back as undefined, which `toEqual` ignores,
  // and the days are then worked out from the period.
  const { messageCode, data } = await choose({ ...chosen, calendar: [] });
  expect(messageCode).toBe("CREATE_PARAMS_FOR_ENTITYS_CHART_OK");
  expect(data.chartParams).toEqual({ ...chosen, type: "BY_ENTITYS_ONE_EMPLOYEE" });
  expect(data.prepared.employeesList.map(({ fullName }) => fullName)).toEqual(["Anna Berg", "Boris Zorn"]);
  expect(data.prepared.calendar).toEqual([FIRST, FIRST + DAY, FIRST + 2 * DAY]);

  // Both ends get a time of day, the end two days after the start. An end no later in its day than
  // the start opens no third day: from 08:00 to 06:00 gives two days, from 20:00 to 23:00 three.
  const calendarOf = async (from: string, to: string) => {
    const span = `from/${FIRST + at(from)}/to/${FIRST + 2 * DAY + at(to)}`;
    return (await choose({ utcOffset: -300 }, span)).data.prepared.calendar;
  };
  expect(await calendarOf("00:00", "00:00")).toEqual([FIRST, FIRST + DAY]);
  expect(await calendarOf("08:00", "06:00")).toEqual([FIRST, FIRST + DAY]);
  expect(await calendarOf("20:00", "23:00")).toEqual([FIRST, FIRST + DAY, FIRST + 2 * DAY]);
  // Days that the screen names itself are taken as they are, even if they lie outside the period.
  expect((await choose({ calendar: [5] })).data.prepared.calendar).toEqual([5]);
  const nobody = await choose({ selectedPersons: ["77"] });
  expect(nobody).toMatchObject({ status: 200, data: { prepared: { employeesList: [] } } });
});

test("impossible choices are refused", async () => {
  // Emptied in place, so that the check below sees just what the two refusals write, which is
  // nothing.
  api.journal.length = 0;
  const messageCode = "DEFAULT_MESSAGE";
  const unknown = { messageCode, message: expect.stringContaining("Instance handler class is invalid") };
  expect(await choose({ chartType: "BY_PERIOD_ONE_EMPLOYEE" })).toMatchObject(unknown);
  const missing = { messageCode, message: expect.stringContaining("Incoming data is invalid") };
  expect(await choose({ chartType: null })).toMatchObject(missing);
  expect(api.journal).toEqual([]);
  // Null is allowed for this field, so the request gets past the reading of its fields. The
  // failure comes from the handler and has the route's own key instead of
  // `ERROR_INVALID_PARAMETER`.
  expect(await choose({ selectedPersons: null })).toMatchObject({
    messageCode: "CREATE_PARAMS_FOR_ENTITYS_CHART_ERROR",
  });
  const invalid = { messageCode: "ERROR_INVALID_PARAMETER" };
  // The end is the last millisecond that a JavaScript `Date` can hold: a whole number, yet no
  // usable end for a period that starts at zero.
  expect(await choose({}, "from/0/to/8640000000000000")).toMatchObject(invalid);
  expect(await choose({}, "from/x/to/1")).toMatchObject(invalid);
});

const dayOf = (employee: number, body: object, date = FIRST) =>
  api.send<DayChart>("POST", `/reports/chart/by/entitys/byEmployee/${employee}/byDate/${date}`, body);

test("the chart of a day shows where somebody was and when", async () => {
  // The date in the body has to lose against the one in the path: `params.fromDate` below is
  // `FIRST`, not 5.
  const { messageCode, data } = await dayOf(1, { zone: true, date: 5, selectedCntrlrs: ["1"] });
  expect(messageCode).toBe("CHART_BY_ENTITYS_INFO_GET_OK");
  const [from, to] = [FIRST + at("08:00"), FIRST + at("17:00")];
  expect(data).toEqual({
    employeeFullInfo: { id: 1, fullName: "Anna Berg", shortName: "" },
    entitysInfo: { 1: { name: "Office", color: null } },
    historyByEvents: {
      firstEventTime: from,
      firstEventInsideTime: from,
      lastEventTime: to,
      lastEventOutsideTime: to,
      periodsByEntity: { 1: [[from, to]] },
    },
    params: { fromDate: FIRST, toDate: FIRST + DAY, sEmployee: [1], sEntitys: [], sControllers: [1] },
    schedule: { dayStartTime: at("09:00"), dayEndTime: at("18:00"), lunchStartTime: 0, lunchEndTime: 0 },
    workZones: ["all"],
  });
});

test("where there is nothing to draw, the chart has what was found", async () => {
  const chart = { entitysInfo: {}, historyByEvents: {} };
  const nothing = { ...chart, employeeFullInfo: {}, params: {}, schedule: {}, workZones: {} };
  // Nobody has the id 77. `chartAnswer` gives the not-found outcome the key of success, so the
  // status stays 200.
  expect(await dayOf(77, { zone: false })).toMatchObject({ status: 200, data: nothing });
  expect((await dayOf(2, { zone: true })).data).toMatchObject({
    ...chart,
    workZones: [],
    employeeFullInfo: { id: 2 },
  });
  // Anna's passes of this day don't belong to zone 2. The filter is still reported back, as a
  // number although it was sent as text.
  const elsewhere = await dayOf(1, { zone: false, selectedEntitys: ["2"] });
  expect(elsewhere.data).toMatchObject({ ...chart, params: { sEntitys: [2] } });
  // `zone` has to be a real boolean: neither its absence nor the text "true" will do.
  for (const body of [{}, { zone: "true" }])
    expect(await dayOf(1, body)).toMatchObject({ messageCode: "ERROR_INVALID_PARAMETER" });
});

const rangesOf = (department: number, body: object) => {
  const span = `from/${FIRST}/to/${FIRST + 2 * DAY}`;
  const calendar = [FIRST, FIRST + DAY];
  return api.send<RangesChart>("POST", `/reports/chart/ranges/department/${department}/${span}`, {
    calendar,
    utcOffset: 180,
    ...body,
  });
};

test("the ranges chart shows between which times the members of a department came and left", async () => {
  const { messageCode, data } = await rangesOf(1, {});
  expect(messageCode).toBe("CHART_BY_RANGES_INFO_GET_OK");
  expect(data.department).toMatchObject({
    idDepartment: 1,
    shedule: { dayEndTime: at("18:00") },
    isNight: false,
  });
  // No persons were sent, which reaches the chart as null, and a missing `workZoneState` means no.
  expect(data.prms).toMatchObject({ sEmployee: null, workZoneFlag: false, utcOffset: 180 });
  const none = [null, null];
  // The keys are places in the list, not ids: Anna is 0 here. Each pair has the earliest and the
  // latest time over the days. `work` runs from the latest coming, 08:30, to the earliest leaving,
  // 17:00, the hours she was there on both days.
  expect(data.employeesInfo).toMatchObject({
    0: {
      fullName: "Anna Berg",
      workZones: [],
      periodRanges: {
        strickly: {
          enters: [at("08:00"), at("08:30")],
          exits: [at("17:00"), at("18:00")],
          work: [at("08:30"), at("17:00")],
        },
      },
    },
    1: { fullName: "Boris Zorn", periodRanges: { strickly: { enters: none, exits: none, work: none } } },
  });
  // With this filter just the second day counts, so `work` is that day's own span, 08:30 to 18:00.
  const inWorkZones = await rangesOf(1, { workZoneState: "yes", selectedEntitys: ["2"] });
  expect(inWorkZones.data.employeesInfo).toMatchObject({
    0: { workZones: ["all"], periodRanges: { strickly: { work: [at("08:30"), at("18:00")] } } },
    1: { workZones: [] },
  });

  // The start in the body replaces the one in the path. It lies after the last pass, at 18:00 of
  // the second day, and the members are listed nevertheless.
  const unmeasured = await rangesOf(1, { fromDate: FIRST + DAY + at("20:00") });
  expect(unmeasured).toMatchObject({
    status: 200,
    data: { employeesInfo: { 0: { periodRanges: {} }, 1: {} } },
  });
  expect(await rangesOf(77, {})).toMatchObject({
    status: 200,
    data: { department: {}, employeesInfo: {}, prms: {} },
  });
  // An empty list becomes undefined, and this chart doesn't work out its days from the period as
  // the first route does.
  expect(await rangesOf(1, { calendar: [] })).toMatchObject({ messageCode: "ERROR_INVALID_PARAMETER" });
  api.journal.length = 0;
  const noDepartment = expect.stringContaining("Department should be selected");
  // Department 0 stands for no choice here. Unlike the refusals above, this one is journalled,
  // once.
  expect(await rangesOf(0, {})).toMatchObject({ messageCode: "DEFAULT_MESSAGE", message: noDepartment });
  expect(api.journal).toHaveLength(1);
});

test("a chart that lacks the passes because they can't be read is no empty chart", async () => {
  // The table isn't renamed back, so a test that needs passes has to come before this one.
  await models.connection.sequelize.query('ALTER TABLE "AccessGateWayEvents" RENAME TO "Lost"');
  const messageCode = "CHART_BY_RANGES_INFO_GET_ERROR";
  expect(await rangesOf(1, {})).toMatchObject({ status: 500, messageCode });
  expect(await dayOf(1, { zone: false })).toMatchObject({ messageCode: "CHART_BY_ENTITYS_INFO_GET_ERROR" });
});
