import { groupBy } from "../../utils/groupBy.ts";
import { LONGEST_PAGE } from "./generalType.ts";

/*
 * Reports reckon in door times: the wall clock at the doors, written as if it were UTC. A day is named by its key, the
 * door time at which it begins.
 */

export const MILLISECONDS_IN_SECOND = 1000;
export const MILLISECONDS_IN_DAY = 86_400_000;

export function createDayKey(doorTime: number): number {
  return doorTime - getClearMillisecondsFromDate(doorTime);
}

/** Answers the time of day. */
export function getClearMillisecondsFromDate(doorTime: number): number {
  return ((doorTime % MILLISECONDS_IN_DAY) + MILLISECONDS_IN_DAY) % MILLISECONDS_IN_DAY;
}

/** The records of each day, in their order. */
export function sortEventByDate<Event extends { time: number }>(events: readonly Event[]) {
  return groupBy(events, ({ time }) => createDayKey(time));
}

/** What the clock at the doors shows at an instant. */
export function doorTimeOf(instant: number): number {
  return instant - new Date(instant).getTimezoneOffset() * 60_000;
}

/** A duration in whole seconds, half a second counting as one. The hours may be more than 24. */
export function millisecondsToTime(duration: number): { hours: number; minutes: number; seconds: number } {
  const seconds = Math.round(duration / MILLISECONDS_IN_SECOND);
  return {
    hours: Math.floor(seconds / 3600),
    minutes: Math.floor(seconds / 60) % 60,
    seconds: seconds % 60,
  };
}

/** What can be read of a page that was asked for. */
export function possiblePage(offset: number, limit: number): { offset: number; limit: number } {
  return { offset: Math.max(offset, 0), limit: Math.min(Math.max(limit, 0), LONGEST_PAGE) };
}

/** Keeps the first of equal values in a filter. */
export function onlyUnique<Value>(value: Value, index: number, values: readonly Value[]): boolean {
  return values.indexOf(value) === index;
}
