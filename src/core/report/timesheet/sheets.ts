/*
 * Turns a timesheet, which arrives in parts, into the sheets of a workbook. Each part is laid out
 * once for every view, and the finished rows go to the scratch file, so that memory needn't hold
 * the rows of everybody. What stays behind are functions that read the blocks back when the rows
 * of a sheet are asked for, so the scratch file must remain readable until the sheets are written.
 * Which views there are depends on the request; only the sheet of floating times is decided on
 * after the last part.
 */
import type { ScratchFile } from "../../../utils/scratchFile.ts";
import { unhurried } from "../../../utils/unhurried.ts";
import type { Cell, Sheet } from "../../../utils/workbook.ts";
import { RATE_TYPE } from "../generalType.ts";
import { durationText, type ReportLanguage } from "../reportLanguage.ts";
import type { Timesheet, TimesheetRequest, TimesheetRow } from "../timesheetClass.ts";
import type { DayRecord } from "../types.ts";
import type { InTotal } from "./totals.ts";

/** What one sheet tells about each person. */
interface View {
  /** The key of its title. */
  title: string;
  /**
   * An undefined cell means that there is nothing to show, unlike a 0.
   */
  day: (record: DayRecord) => Cell;
  average: (average: InTotal) => Cell;
  inTotal: (inTotal: InTotal) => Cell;
  /**
   * Adds a last column with the hourly rate.
   */
  withRate?: boolean;
}

/** Gets the rows of one part of the people back from the disk. */
type ReadBlock = () => Promise<Cell[][]>;

const NO_TIME = "****";

/** One sheet for each kind of figure, with a row for each person and a column for each day. */
export async function timesheetSheets(
  { calendar, parts, request }: Timesheet,
  language: ReportLanguage,
  scratch: ScratchFile,
  signal?: AbortSignal,
): Promise<Sheet[]> {
  // Headings and cells both follow this one sorted copy; with two different orders, figures would
  // stand under the wrong dates.
  const days = calendar.toSorted((first, second) => first - second);
  const drafts = viewsOf(request, language).map((view) => ({ view, blocks: [] as ReadBlock[] }));
  const floating = new FloatingTimes();
  for await (const people of parts) {
    floating.lookAt(people);
    for (const { view, blocks } of drafts) {
      const rows: Cell[][] = [];
      for await (const person of unhurried(people, signal)) rows.push(rowOf(person, days, view));
      // Waiting for each block keeps the parts in order, so that people stand in the same order on
      // every sheet.
      blocks.push(await scratch.put(rows));
    }
  }
  const column = (key: string) => ({ title: language.text(`reports.xlsx.timesheet.${key}`), width: 25 });
  return drafts
    .filter(({ view }) => view.title !== "floating" || floating.areShown)
    .map(({ view, blocks }) => ({
      name: language.text(`reports.listOfSheets.${view.title}`),
      columns: [
        column("nameEmployee"),
        column("Department"),
        ...days.map((day) => ({ title: language.date(day), width: 14 })),
        column("average"),
        column("inTotal"),
        ...(view.withRate ? [column("rateForHour")] : []),
      ],
      rows: rowsOf(blocks),
    }));
}

/**
 * A block is read only once the rows of the one before it have been taken.
 */
async function* rowsOf(blocks: readonly ReadBlock[]): AsyncGenerator<Cell[]> {
  for (const read of blocks) yield* await read();
}

function rowOf(
  { employeeInfo, eventsByDate = {}, average, inTotal }: TimesheetRow,
  days: readonly number[],
  view: View,
): Cell[] {
  const { fullName, department, rateForHour } = employeeInfo;
  const cells = days.map((key) => {
    const day = eventsByDate[key];
    if (!day) return undefined;
    // Only days of leave have `isLockMode`; they show their abbreviation on every sheet, whatever
    // its figure.
    return "isLockMode" in day ? day.abbrev : view.day(day);
  });
  const total = view.inTotal(inTotal);
  // The rate is a map when zones have the rates, and null when there is none. The row then ends a
  // cell early, which shifts nothing, as this column is the last.
  const hasRate = view.withRate && total !== undefined && typeof rateForHour === "string";
  return [fullName, department, ...cells, view.average(average), total, ...(hasRate ? [rateForHour] : [])];
}

function viewsOf({ sDepartmentId, rateFlag }: TimesheetRequest, language: ReportLanguage): View[] {
  const withRate = rateFlag === RATE_TYPE.GENERAL || rateFlag === RATE_TYPE.PERSONAL;

  // A day without the figure stays empty, while a missing average or total is written as a
  // duration of 0.
  const duration = (name: "stricly" | "floating" | "imperfections" | "overhours"): View => ({
    title: name,
    day: ({ [name]: time }) => (time == null ? undefined : durationText(time)),
    average: (average) => durationText(average[name] ?? 0),
    inTotal: (inTotal) => durationText(inTotal[name] ?? 0),
  });
  // The cell of a day holds a time of day, not how long somebody was late; the total is written as
  // it is, not as a duration.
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

  const views = [arrivals(language), duration("stricly"), duration("floating")];
  // A report about everybody, with department 0, does without these four.
  if (sDepartmentId !== 0)
    views.push(
      duration("imperfections"),
      duration("overhours"),
      violation("lateness"),
      violation("earlyDepartures"),
    );
  if (rateFlag > RATE_TYPE.DISACTIVE) views.push(pay("tariffStrickly", "stricly"));
  // Pay by zone sets each floating amount to 0, so that this sheet is made only where one rate per
  // hour applies.
  if (withRate) views.push(pay("tariffFloating", "floating"));
  return views;
}

function arrivals(language: ReportLanguage): View {
  return {
    title: "arrivalsAndDepartures",
    day: ({ firstEventTime: first, lastEventTime: last }) => {
      const arrival = first === null ? NO_TIME : language.time(first);
      // A single pass is both first and last. It is shown as the arrival alone: "08:00 - ****".
      const departure = last === null || last === first ? NO_TIME : language.time(last);
      return `${arrival} - ${departure}`;
    },
    average: () => "-",
    inTotal: () => "-",
  };
}

/** People who all work by night have no floating times: their workbook does without that sheet. */
class FloatingTimes {
  private hasPeople = false;
  private hasRows = false;
  private hasDays = false;
  private hasAny = false;

  /**
   * Has to see every part before `areShown` is read, as one floating time in the last part is
   * enough to keep the sheet.
   */
  lookAt(people: readonly TimesheetRow[]): void {
    this.hasPeople = true;
    for (const { eventsByDate } of people) {
      this.hasRows = true;
      this.hasDays ||= eventsByDate !== undefined;
      this.hasAny ||= Object.values(eventsByDate ?? {}).some(
        (day) => !("isLockMode" in day) && day.floating !== null,
      );
    }
  }

  get areShown(): boolean {
    // Rows without any days keep the sheet. Once there are days, one must have a floating time;
    // days of leave don't count as such.
    return !this.hasPeople || this.hasAny || (this.hasRows && !this.hasDays);
  }
}
