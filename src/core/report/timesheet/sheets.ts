import type { Cell, Sheet } from "../../../utils/workbook.ts";
import { RATE_TYPE } from "../generalType.ts";
import { durationText, type ReportLanguage } from "../reportLanguage.ts";
import type { Timesheet, TimesheetReport, TimesheetRow } from "../timesheetClass.ts";
import type { DayRecord } from "../types.ts";
import type { InTotal } from "./totals.ts";

/** What one sheet tells about each person. */
interface View {
  /** The key of its title. */
  title: string;
  day: (record: DayRecord) => Cell;
  average: (average: InTotal) => Cell;
  inTotal: (inTotal: InTotal) => Cell;
  withRate?: boolean;
}

const NO_TIME = "****";

/** One sheet for each kind of figure, with a row for each person and a column for each day. */
export function timesheetSheets(timesheet: Timesheet, language: ReportLanguage): Sheet[] {
  const { calendar, employees = [] } = timesheet.report;
  const days = calendar.toSorted((first, second) => first - second);
  const column = (key: string) => ({ title: language.text(`reports.xlsx.timesheet.${key}`), width: 25 });
  return viewsOf(timesheet, language).map((view) => ({
    name: language.text(`reports.listOfSheets.${view.title}`),
    columns: [
      ...[column("nameEmployee"), column("Department")],
      ...days.map((day) => ({ title: language.date(day), width: 14 })),
      ...[column("average"), column("inTotal")],
      ...(view.withRate ? [column("rateForHour")] : []),
    ],
    rows: rowsOf(employees, days, view),
  }));
}

function* rowsOf(rows: readonly TimesheetRow[], days: readonly number[], view: View): Generator<Cell[]> {
  for (const { employeeInfo, eventsByDate = {}, average, inTotal } of rows) {
    const { fullName, department, rateForHour } = employeeInfo;
    const cells = days.map((key) => {
      const day = eventsByDate[key];
      if (!day) return undefined;
      return "isLockMode" in day ? day.abbrev : view.day(day);
    });
    const total = view.inTotal(inTotal);
    const hasRate = view.withRate && total !== undefined && typeof rateForHour === "string";
    yield [fullName, department, ...cells, view.average(average), total, ...(hasRate ? [rateForHour] : [])];
  }
}

function viewsOf({ request, report }: Timesheet, language: ReportLanguage): View[] {
  const { sDepartmentId, rateFlag } = request;
  const withRate = rateFlag === RATE_TYPE.GENERAL || rateFlag === RATE_TYPE.PERSONAL;

  const duration = (name: "stricly" | "floating" | "imperfections" | "overhours"): View => ({
    title: name,
    day: ({ [name]: time }) => (time == null ? undefined : durationText(time)),
    average: (average) => durationText(average[name] ?? 0),
    inTotal: (inTotal) => durationText(inTotal[name] ?? 0),
  });
  const violation = (name: "lateness" | "earlyDepartures"): View => ({
    title: name,
    day: ({ [name]: time }) => (time == null ? undefined : language.time(time)),
    average: () => "-",
    inTotal: (inTotal) => inTotal[name],
  });
  const pay = (title: string, name: "stricly" | "floating"): View => ({
    title,
    day: ({ totalRate }) => totalRate?.[name],
    average: ({ totalRate }) => totalRate?.[name],
    inTotal: ({ totalRate }) => totalRate?.[name],
    withRate,
  });

  const views = [arrivals(language), duration("stricly")];
  if (hasFloatingTimes(report)) views.push(duration("floating"));
  if (sDepartmentId !== 0)
    views.push(
      ...[duration("imperfections"), duration("overhours")],
      ...[violation("lateness"), violation("earlyDepartures")],
    );
  if (rateFlag > RATE_TYPE.DISACTIVE) views.push(pay("tariffStrickly", "stricly"));
  if (withRate) views.push(pay("tariffFloating", "floating"));
  return views;
}

function arrivals(language: ReportLanguage): View {
  return {
    title: "arrivalsAndDepartures",
    day: ({ firstEventTime: first, lastEventTime: last }) => {
      const arrival = first === null ? NO_TIME : language.time(first);
      const departure = last === null || last === first ? NO_TIME : language.time(last);
      return `${arrival} - ${departure}`;
    },
    average: () => "-",
    inTotal: () => "-",
  };
}

/** People who all work by night have none. */
function hasFloatingTimes({ employees }: TimesheetReport): boolean {
  return (
    employees?.every(
      ({ eventsByDate }) =>
        eventsByDate &&
        !Object.values(eventsByDate).some((day) => !("isLockMode" in day) && day.floating !== null),
    ) !== true
  );
}
