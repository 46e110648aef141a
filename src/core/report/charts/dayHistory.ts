import { DIRECTION } from "../generalType.ts";
import { getClearMillisecondsFromDate, MILLISECONDS_IN_DAY } from "../helpers.ts";
import { offDutyGap } from "../offDutyGap.ts";
import type { Pass } from "../types.ts";
import { isEveryZone, type ZoneList } from "./zones.ts";

/** A time is null where there is no such pass. */
export interface DayHistory extends Times {
  /** The stays in each zone last from door time to door time. */
  periodsByEntity: Record<number, [from: number, to: number][]>;
}

/** These are door times, or times of day in a department that works by night. */
interface Times {
  firstEventTime: number | null;
  lastEventTime: number | null;
  firstEventInsideTime: number | null;
  lastEventOutsideTime: number | null;
}

interface Day {
  /** The passes of one person, in their order. */
  passes: readonly Pass[];
  /** The moment when the day begins. */
  date: number;
  isNight: boolean;
  /** Without them all zones count. */
  workZones?: ZoneList;
}

/** Tells when somebody came and left, and was in which zone. */
export function createDateHistoryByEvents(day: Day): DayHistory {
  const { passes, workZones, isNight } = day;
  const counted =
    !workZones || isEveryZone(workZones)
      ? passes
      : passes.filter(({ entityId }) => workZones.includes(entityId));
  return { ...(isNight ? timesByNight(counted) : timesByDay(counted)), periodsByEntity: stays(counted, day) };
}

function timesByDay(passes: readonly Pass[]): Times {
  return {
    firstEventTime: passes.at(0)?.time ?? null,
    lastEventTime: passes.at(-1)?.time ?? null,
    firstEventInsideTime: passes.find(isEntry)?.time ?? null,
    lastEventOutsideTime: passes.findLast(isExit)?.time ?? null,
  };
}

/** The longest absence ends with the arrival. At midnight sharp there is neither an arrival nor a departure. */
function timesByNight(passes: readonly Pass[]): Times {
  const { entry, exit } = offDutyGap(passes) ?? {};
  const arrival = entry || null;
  const departure = exit || null;
  return {
    firstEventTime: arrival,
    firstEventInsideTime: arrival,
    lastEventTime: departure,
    lastEventOutsideTime: departure,
  };
}

/** A stay lasts from an entry to the exit from the same zone. Who works by night can be there at either end of the day. */
function stays(counted: readonly Pass[], { passes, date, isNight }: Day): DayHistory["periodsByEntity"] {
  const periods: DayHistory["periodsByEntity"] = {};
  const add = (zone: number, from: number, to: number) => {
    periods[zone] ??= [];
    periods[zone].push([from, to]);
  };
  let open: Pass | undefined;
  for (const pass of counted) {
    const { entityId, time } = pass;
    if (isEntry(pass)) {
      if (isNight && pass === passes.at(-1)) add(entityId, time, date + MILLISECONDS_IN_DAY);
      open = pass;
    } else {
      if (isNight && pass === passes[0]) add(entityId, date, time);
      if (open?.entityId === entityId) add(entityId, open.time, time);
      open = undefined;
    }
  }
  return periods;
}

type Span = [from: number | null, to: number | null];

/** Times of day over many days: of the first and the last arrival and departure, and when somebody was always there. */
interface Ranges {
  enters: Span;
  exits: Span;
  work: Span;
}

export interface PeriodRanges {
  /** Only entries and exits count here. */
  strickly: Ranges;
  floating: Ranges;
}

export function createRangeByEvents(days: readonly DayHistory[]): PeriodRanges {
  const timesOf = (name: keyof Times) =>
    days.flatMap(({ [name]: time }) => (time === null ? [] : getClearMillisecondsFromDate(time)));
  return {
    strickly: rangesOf(timesOf("firstEventInsideTime"), timesOf("lastEventOutsideTime")),
    floating: rangesOf(timesOf("firstEventTime"), timesOf("lastEventTime")),
  };
}

function rangesOf(arrivals: number[], departures: number[]): Ranges {
  const enters: Span = [first(arrivals), last(arrivals)];
  const exits: Span = [first(departures), last(departures)];
  return { enters, exits, work: [enters[1], exits[0]] };
}

function first(times: number[]): number | null {
  return times.length > 0 ? Math.min(...times) : null;
}

function last(times: number[]): number | null {
  return times.length > 0 ? Math.max(...times) : null;
}

function isEntry({ direction }: Pass): boolean {
  return direction === DIRECTION.IN;
}

function isExit({ direction }: Pass): boolean {
  return direction === DIRECTION.OUT;
}
