import { MILLISECONDS_IN_DAY } from "../helpers.ts";
import type { WorkingHours } from "../types.ts";

/** It lasts from one time of day to a later one. */
export interface Span {
  from: number;
  to: number;
}

export function overlap(first: Span, second: Span): number {
  return Math.max(Math.min(first.to, second.to) - Math.max(first.from, second.from), 0);
}

/** The lunch of a day shift. There is none when it ends before it starts. */
export function dayLunch({ lunchStartTime: from, lunchEndTime: to }: WorkingHours): Span | undefined {
  return from <= to ? { from, to } : undefined;
}

/** The lunch of a shift over midnight, as far as it falls on the evening and on the morning. */
export interface NightLunch {
  evening?: Span;
  morning?: Span;
}

/** There is none when it lies outside of the shift at both ends. One that does at one end takes nothing away. */
export function nightLunch(hours: WorkingHours): NightLunch | undefined {
  const { dayStartTime, dayEndTime, lunchStartTime: from, lunchEndTime: to } = hours;
  const startsInShift = from >= dayStartTime;
  const endsInShift = to <= dayEndTime;
  if (!startsInShift && !endsInShift) return undefined;
  if (from < to) return startsInShift ? { evening: { from, to } } : { morning: { from, to } };
  const isOverMidnight = from > to && startsInShift && endsInShift;
  return isOverMidnight ? { evening: { from, to: MILLISECONDS_IN_DAY }, morning: { from: 0, to } } : {};
}

/**
 * What the lunch takes from a night that begins with the evening's entry and ends with the morning's exit. A part that
 * touches midnight is taken whole.
 */
export function nightLunchTime(
  { evening, morning }: NightLunch,
  entry: number | null,
  exit: number | null,
): number {
  const taken = (part: Span, worked: Span) =>
    part.from === 0 || part.to === MILLISECONDS_IN_DAY ? part.to - part.from : overlap(part, worked);
  return (
    (evening && entry !== null ? taken(evening, { from: entry, to: MILLISECONDS_IN_DAY }) : 0) +
    (morning && exit ? taken(morning, { from: 0, to: exit }) : 0)
  );
}
