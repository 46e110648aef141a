/*
 * Writes the passes of a few people into a new database of each dialect and checks what the server
 * makes of them: the timesheet as JSON, the workbook, and who may fetch them. Company fills the
 * tables before the server starts; daysOf then picks one day per person from a timesheet, and
 * sheetsFor unpacks a workbook. Times in the replies are milliseconds, either a length or a time
 * of day since midnight, so 27,000,000 is 7.5 hours in one field and 07:30 in another. The last
 * test takes the passes away.
 */
import { describe, expect, test } from "vitest";
import { EventType } from "../src/core/vantel_event_info.ts";
import { openModels } from "../src/models/database/open.ts";
import type { Models } from "../src/models/registry.ts";
import type { TimesheetReport } from "../src/routes/reports/timesheetController.ts";
import { dialects, emptyDatabase } from "./support/database.ts";
import { noHours } from "./support/hours.ts";
import { passesOf, timeOfDay } from "./support/passes.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";
import { sheetsOf } from "./support/workbook.ts";

/* What an accountant gets from the passes in the database. */

const FIRST_DAY = Date.UTC(2024, 2, 5);
/**
 * Date.UTC counts months from zero, so the three days are 5, 6 and 7 March 2024.
 */
const SECOND_DAY = Date.UTC(2024, 2, 6);
const THIRD_DAY = Date.UTC(2024, 2, 7);

/**
 * The ids that a new database gives to the two zones, in the order in which addZones inserts them.
 */
const [OFFICE, YARD] = [1, 2];

interface Hours {
  from: string;
  to: string;
  lunch: [from: string, to: string];
  /**
   * In minutes; addDepartment turns it into milliseconds.
   */
  startLate: number;
}

/** Fills a new database with people whose passes are written like "in 08:00, out 17:00". */
class Company {
  constructor(private readonly models: Models) {}

  async addZones(): Promise<void> {
    for (const name of ["Office", "Yard"]) await this.models.Entity.table.insert({ name, state: 1 });
  }

  /**
   * Without hours the department is flexitime and gets no schedule.
   */
  async addDepartment(name: string, hours?: Hours): Promise<number> {
    const department = { name, accessTypeSource: "allow", isFlexitime: !hours };
    const { id } = await this.models.Department.table.insert(department);
    if (hours)
      await this.models.Schedule.table.insert({
        ...noHours,
        dayStartTime: timeOfDay(hours.from),
        dayEndTime: timeOfDay(hours.to),
        lunchStartTime: timeOfDay(hours.lunch[0]),
        lunchEndTime: timeOfDay(hours.lunch[1]),
        startLate: hours.startLate * 60_000,
        departmentId: id,
      });
    return id;
  }

  /**
   * The passes are keyed by the midnight of their day in milliseconds. Object keys are strings,
   * hence the Number below.
   */
  async addPerson(fullName: string, departmentsId: number | null, passes: Record<number, string>) {
    const person = { fullName, accessTypeSource: "entity", isGuest: false, state: 1 };
    const { id } = await this.models.Employee.table.insert(person);
    if (departmentsId)
      await this.models.DepartmentsHasEmployee.table.insert({ employeeId: id, departmentsId });
    for (const [entityId, isWorkZone] of [
      [OFFICE, "yes"],
      [YARD, "no"],
    ] as const)
      await this.models.Parameter.table.insert({
        employeeId: id,
        entityId,
        isWorkZone,
        accessTypeSource: "ever",
      });
    for (const [day, list] of Object.entries(passes))
      for (const { entityId, ...pass } of passesOf(Number(day), list))
        await this.models.AccessGateWayEvent.table.insert({
          ...pass,
          number: 1,
          type: EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED,
          employeeId: id,
          entityId: entityId || null,
          // Of the two records of a passage between zones the journal shows one, and reports need both.
          displayFlag: pass.direction === 0,
        });
  }
}

describe.each(dialects)("on %s", (dialect) => {
  let browser: Browser;
  let server: TestServer;
  let query: (statement: string) => Promise<unknown>;

  setUp(async () => {
    const { engine, drop } = await emptyDatabase(dialect);
    const models = await openModels(engine);
    const company = new Company(models);
    await company.addZones();
    const byDay = await company.addDepartment("By day", {
      from: "08:00",
      to: "17:00",
      lunch: ["12:00", "13:00"],
      startLate: 5,
    });
    const byNight = await company.addDepartment("By night", {
      from: "20:00",
      to: "08:00",
      lunch: ["01:00", "02:00"],
      startLate: 10,
    });
    const flexible = await company.addDepartment("Flexible");
    // The results expected below hang on these times. A digit after a time is the zone; without
    // one the pass belongs to the office.
    await company.addPerson("Anna", byDay, { [FIRST_DAY]: "in 08:04:30, out 12:20, in 13:10, out 17:45" });
    await company.addPerson("Boris", byDay, {
      [FIRST_DAY]: "in 08:00, out 12:00, in 12:05 2, out 12:40 2, in 13:00, out 16:30",
    });
    await company.addPerson("Clara", byNight, { [FIRST_DAY]: "out 07:30, in 20:15" });
    await company.addPerson("David", flexible, {
      [FIRST_DAY]: "in 07:00, out 16:00",
      [SECOND_DAY]: "in 22:00",
      [THIRD_DAY]: "out 06:00",
    });
    await company.addPerson("Emma", flexible, {
      [FIRST_DAY]: "in 20:00",
      [SECOND_DAY]: "in 00:10, out 08:00, in 20:00, out 23:50",
      [THIRD_DAY]: "in 00:10, out 08:00",
    });
    // Zone 0 stands for a door without a zone.
    await company.addPerson("Gleb", flexible, {
      [FIRST_DAY]: "in 08:00, out 16:00",
      [SECOND_DAY]: "in 08:00, out 16:00 0",
      [THIRD_DAY]: "in 08:00, out 16:00",
    });
    // He forgets to badge once.
    await company.addPerson("Hugo", flexible, {
      [FIRST_DAY]: "in 08:00, out 16:00",
      [SECOND_DAY]: "out 16:00",
      [THIRD_DAY]: "in 08:00, out 16:00",
    });
    await company.addPerson("Fedor", null, { [FIRST_DAY]: "in 08:00, out 16:00" });
    query = (statement) => models.connection.sequelize.query(statement);
    server = await TestServer.start({ engine });
    browser = await server.asRoot();
    return async () => {
      await server.remove();
      await models.connection.close();
      await drop();
    };
  });

  /** The day of each person, by name. */
  async function daysOf(day: number, request: object, [first, last] = [FIRST_DAY, THIRD_DAY]) {
    // The span ends with the last millisecond of the last day. Department 0 also brings Fedor, who
    // has no department.
    const span = `from/${first}/to/${last + 86_399_999}`;
    const { status, body } = await browser.send("POST", `/reports/timesheet/department/0/${span}`, request);
    expect(status).toBe(200);
    const { employees = [] } = (body as { data: TimesheetReport }).data;
    return Object.fromEntries(
      employees.map(({ employeeInfo, eventsByDate }) => [employeeInfo.fullName, eventsByDate?.[day]]),
    );
  }

  test("a timesheet tells what people worked by day and by night, and what it pays", async () => {
    const request = { zone: false, lunchTime: true, rateFlag: 1, generalRate: 19.99 };
    const first = await daysOf(FIRST_DAY, request);
    // From 08:04:30 to 17:45 less the lunch hour is 8:40:30, or 31,230,000 ms; being out from
    // 12:20 to 13:10 changes nothing. That is 40:30 over eight hours. She comes 4:30 late, within
    // the five minutes allowed. The pay is 8.675 hours at 19.99, so 173.41.
    expect(first.Anna).toMatchObject({
      stricly: 31_230_000,
      floating: 31_230_000,
      overhours: 2_430_000,
      lateness: null,
      earlyDepartures: null,
      imperfections: null,
      totalRate: { stricly: 173.41, floating: 173.41, rateForHour: 19.99 },
    });
    // The day holds the end of one night and the start of the next: 00:00 to 07:30 less the lunch
    // hour, and 20:15 to midnight, together 10:15. Lateness and early departure are given as times
    // of day, 20:15 and 07:30, while imperfections adds up the 15 and 30 minutes.
    expect(first.Clara).toMatchObject({
      firstEventTime: 27_000_000,
      lastEventTime: 72_900_000,
      stricly: 36_900_000,
      floating: null,
      lateness: 72_900_000,
      earlyDepartures: 27_000_000,
      imperfections: 2_700_000,
      overhours: null,
    });
    expect(first.David).toMatchObject({ stricly: 32_400_000, floating: 0 });
    expect(first.Fedor).toMatchObject({ stricly: 28_800_000, totalRate: { stricly: 159.92 } });
    const second = await daysOf(SECOND_DAY, request);
    // A shift is cut at midnight: 22:00 to 06:00 gives two hours to this day and six to the next.
    expect(second.David).toMatchObject({ stricly: 7_200_000, floating: null });
    // Twelve hours, 00:00 to 08:00 and 20:00 to 24:00: the gap from 23:50 to 00:10 isn't taken
    // off.
    expect(second.Emma).toMatchObject({ stricly: 43_200_000, floating: null });
    // He left by a door without a zone, and the day counts as zero, not as open until midnight.
    expect(second.Gleb).toMatchObject({ stricly: 0, floating: 0 });
    const third = await daysOf(THIRD_DAY, request);
    expect(third.David).toMatchObject({ stricly: 21_600_000, floating: null });
    // Shifts go on beyond the report.
    expect(await daysOf(SECOND_DAY, request, [SECOND_DAY, SECOND_DAY])).toEqual(second);
  });

  test("where work zones count, the time outside of them doesn't", async () => {
    const { Boris } = await daysOf(FIRST_DAY, { zone: true, lunchTime: true, rateFlag: 0 });
    // In the office he was from 08:00 to 12:00 and from 13:00 to 16:30, 7.5 hours, while floating
    // spans 08:00 to 16:30, 8.5 hours. The 1.5 hours of imperfections are what 7.5 leaves of the
    // nine from 08:00 to 17:00.
    expect(Boris).toMatchObject({
      stricly: 27_000_000,
      stricklyByEntity: { [OFFICE]: 27_000_000 },
      floating: 30_600_000,
      earlyDepartures: 59_400_000,
      imperfections: 5_400_000,
      lateness: null,
      overhours: null,
    });
  });

  const workbook = `/reports/xlsx/timesheet/department/0/from/${FIRST_DAY}/to/${SECOND_DAY - 1}`;

  /** Each sheet with its rows. */
  async function sheetsFor(
    user: Browser,
    choices: string,
    path = workbook,
  ): Promise<Record<string, unknown[][]>> {
    const { status, headers, body } = await user.get(`${path}?${choices}`);
    expect(status).toBe(200);
    expect(headers.get("content-disposition")).toMatch(/filename=reports-timesheet-[\d-]+\.xlsx/);
    return sheetsOf(body);
  }

  async function userWith(role: string, lang: string): Promise<Browser> {
    const user = server.browser();
    // The login joins role and language, so users of different tests don't collide.
    await browser.send("POST", "/user", { login: role + lang, password: "secret", role, lang });
    await user.logIn(role + lang, "secret");
    return user;
  }

  test("of two workbooks at once each speaks the language of its user", async () => {
    const users = [await userWith("accountant", "en"), await userWith("accountant", "ru")];
    // The comma in the rate separates thousands. Persons 1 and 3 are Anna and Clara, by the order
    // of insertion.
    const choices = "zone=false&rateFlag=1&generalRate=1,019.99&lunchTime=true&selectedPersons=1,3";
    // Both are asked for at once, so a language kept in one place for the whole server could show
    // up in the wrong workbook.
    const [english, russian] = await Promise.all(users.map((user) => sheetsFor(user, choices)));
    // Clara's 10.25 hours at 1,019.99 come to 10,454.8975 and appear as 10,454.89: cut, not
    // rounded.
    expect(english).toMatchObject({
      "Arrivals & Departures": [
        ["Employee", "Department", "05/03/2024", "Average", "Total"],
        ["Anna", "By day", "08:04:30 - 17:45:00", "-", "-"],
        ["Clara", "By night", "07:30:00 - 20:15:00", "-", "-"],
      ],
      Strict: [expect.anything(), ["Anna", "By day", "08:40:30", "08:40:30", "08:40:30"], expect.anything()],
      "Pay, strict": [
        ["Employee", "Department", "05/03/2024", "Average", "Total", "Hourly rate"],
        ["Anna", "By day", 8848.41, 8848.41, 8848.41, "1019.99"],
        ["Clara", "By night", 10_454.89, 10_454.89, 10_454.89, "1019.99"],
      ],
    });
    // Dates have dots and hours no leading zero here, so the formats follow the language as well
    // as the titles.
    expect(russian?.["Приходы и уходы"]).toEqual([
      ["ФАМИЛИЯ И.О.", "Отдел", "05.03.2024", "СРЕДНЕЕ", "ИТОГО"],
      ["Anna", "By day", "8:04:30 - 17:45:00", "-", "-"],
      ["Clara", "By night", "7:30:00 - 20:15:00", "-", "-"],
    ]);
  });

  test("a workbook about nobody has its titles alone", async () => {
    // The setup makes no department with this id. The user's language is et, and the titles come
    // in English.
    const path = workbook.replace("department/0", "department/99");
    const sheets = await sheetsFor(await userWith("accountantReports", "et"), "zone=false&rateFlag=2", path);
    expect(Object.keys(sheets)).toHaveLength(9);
    expect(sheets.Flexible).toEqual([["Employee", "Department", "05/03/2024", "Average", "Total"]]);
  });

  test("reports are for those who pay people, and their files for nobody", async () => {
    const guard = await userWith("security", "en");
    expect(await guard.get(`${workbook}?zone=false&rateFlag=0`)).toMatchObject({ status: 403 });
    const { headers } = await browser.get(`${workbook}?zone=false&rateFlag=0`);
    // The name is taken from the reply itself. Even root, who has just got the report, can't fetch
    // it from the uploads.
    const [, name] = /filename=(.+)/.exec(headers.get("content-disposition") ?? "") ?? [];
    expect(await browser.get(`/uploads/reports/${name}`)).toMatchObject({ status: 403 });
  });

  test("without the passes there is no report that says that nobody worked", async () => {
    // With the table renamed the reading fails, where an empty table would look like nobody
    // worked. Nothing here gives it its name back, so tests that need the passes belong above.
    await query('ALTER TABLE "AccessGateWayEvents" RENAME TO "Lost"');
    const timesheet = `/reports/timesheet/department/0/from/${FIRST_DAY}/to/${SECOND_DAY}`;
    const messageCode = "REPORTS_TIMESHEET_GET_ERROR_UNEXPTED";
    expect(await browser.send("POST", timesheet, { zone: false, rateFlag: 0 })).toMatchObject({
      status: 500,
      body: { messageCode },
    });
    expect(await browser.get(`${workbook}?zone=false&rateFlag=0`)).toMatchObject({
      status: 500,
      body: { messageCode: "REPORTS_TIMESHEET_GET_ERROR_EXPORT_DATA" },
    });
  });
});
