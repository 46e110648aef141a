/*
 * Describes the lines of a timesheet as data: each has a type, a title key and functions for the
 * cell of a day, of the average and of the total. Small builders make most of them from a field
 * name, and the array at the end fixes their order.
 */
import type { TimesheetReport } from "../../../src/routes/reports/timesheetController.ts";
import { durationText } from "../../runtime/durations.ts";
import type { LANG_FILE } from "../../runtime/language.ts";
import { doorClockText } from "../../runtime/time.ts";

export type Row = NonNullable<TimesheetReport["employees"]>[number];
/**
 * Locked and empty days are outside this type, so a caller has to sort them out before it calls
 * day.
 */
type Day = Exclude<NonNullable<Row["eventsByDate"]>[number], { isLockMode: true }>;

/** One line that a timesheet can have for each person. */
export interface Kind {
  type: string;
  title: keyof typeof LANG_FILE.reports.listOfSheets;
  day: (day: Day) => string | number;
  average: (average: Row["average"]) => string | number;
  total: (total: Row["inTotal"]) => string | number;
}

const NOTHING = "-";
const NO_TIME = "****";

const arrivals: Kind = {
  type: "arrivals-and-departures",
  title: "arrivalsAndDepartures",
  // Only null means no time; 0 is midnight and is printed. The same time in both fields counts as
  // an arrival alone.
  day: ({ firstEventTime: first, lastEventTime: last }) => {
    const arrival = first === null ? NO_TIME : doorClockText(first);
    const departure = last === null || last === first ? NO_TIME : doorClockText(last);
    return `${arrival} - ${departure}`;
  },
  average: () => NOTHING,
  total: () => NOTHING,
};

/**
 * The second parameter matters for a day only; a missing average or total is shown as zero time in
 * every case.
 */
const duration = (
  name: "stricly" | "floating" | "imperfections" | "overhours",
  withoutIt = durationText(0),
): Kind => ({
  type: name,
  title: name,
  // The loose comparison takes an absent field like null, while a real 0 goes through
  // durationText.
  day: ({ [name]: time }) => (time == null ? withoutIt : durationText(time)),
  average: ({ [name]: time }) => durationText(time ?? 0),
  total: ({ [name]: time }) => durationText(time ?? 0),
});

/**
 * A day holds a time, the total a plain number; the average is a fixed 0.
 */
const violation = (type: string, name: "lateness" | "earlyDepartures"): Kind => ({
  type,
  title: name,
  day: ({ [name]: time }) => (time == null ? NOTHING : doorClockText(time)),
  average: () => 0,
  total: ({ [name]: days }) => days ?? 0,
});

/**
 * One function serves all three cells, as each source carries totalRate. Amounts stay numbers, and
 * without a rate they are 0.
 */
const pay = (type: string, title: Kind["title"], name: "stricly" | "floating"): Kind => {
  const amount = ({ totalRate }: Pick<Day, "totalRate">) => totalRate?.[name] ?? 0;
  return { type, title, day: amount, average: amount, total: amount };
};

/** All kinds in the order of their lines. */
export const kinds = [
  arrivals,
  duration("stricly"),
  duration("floating"),
  duration("imperfections", NOTHING),
  duration("overhours", NOTHING),
  violation("lateness", "lateness"),
  violation("early-departures", "earlyDepartures"),
  pay("tariff-stricly", "tariffStrickly", "stricly"),
  pay("tariff-floating", "tariffFloating", "floating"),
];
