import { DIRECTION } from "../generalType.ts";
import { getClearMillisecondsFromDate, MILLISECONDS_IN_DAY } from "../helpers.ts";
import { gapLength, offDutyGap } from "../offDutyGap.ts";
import type { DayRecord, IsWorkZone, MeasuredDay, Pass, TimeByZone, WorkingHours } from "../types.ts";
import { type NightLunch, nightLunchTime } from "./lunch.ts";

/**
 * One day of somebody who works by night, from the passes of that day alone, in their order. All of it is work but the
 * longest absence, or what was spent in the work zones, where only these count.
 */
export function nightRecord(passes: readonly Pass[], isWorkZone?: IsWorkZone): DayRecord {
  const gap = offDutyGap(isWorkZone ? passes.filter(({ entityId }) => isWorkZone(entityId)) : passes);
  const times = { firstEventTime: gap?.exit ?? null, lastEventTime: gap?.entry ?? null, floating: null };
  if (!isWorkZone) return { ...times, stricly: MILLISECONDS_IN_DAY - (gap ? gapLength(gap) : 0) };
  const stays = staysOf(passes, isWorkZone);
  const lengths = Object.values(stays);
  return {
    ...times,
    stricly: lengths.length > 0 ? lengths.reduce((total, length) => total + length, 0) : null,
    stricklyByEntity: Object.fromEntries(Object.entries(stays).filter(([, length]) => length !== 0)),
  };
}

/** The time in each work zone. Who is there at midnight has come, or stays, over it. */
function staysOf(passes: readonly Pass[], isWorkZone: IsWorkZone): TimeByZone {
  const stays: TimeByZone = {};
  const add = (zone: number, length: number) => {
    if (isWorkZone(zone)) stays[zone] = (stays[zone] ?? 0) + length;
  };
  let open: { zone: number; since: number } | undefined;
  for (const [index, { entityId: zone, direction, time }] of passes.entries()) {
    const timeOfDay = getClearMillisecondsFromDate(time);
    if (direction === DIRECTION.IN) {
      open = { zone, since: timeOfDay };
      continue;
    }
    if (index === 0) open = { zone, since: 0 };
    if (open?.zone === zone) add(zone, timeOfDay - open.since);
    open = undefined;
  }
  if (open) add(open.zone, MILLISECONDS_IN_DAY - open.since);
  return stays;
}

/**
 * One day of a department that works over midnight: the morning of one shift and the evening of the next. Where one of
 * them is missing, only the other is due. The lunch leaves the hours worked, but not what is due.
 */
export function nightShiftDay(
  passes: readonly Pass[],
  { dayStartTime, dayEndTime }: WorkingHours,
  { isWorkZone, lunch }: { isWorkZone?: IsWorkZone; lunch?: NightLunch },
): MeasuredDay {
  const record = nightRecord(passes, isWorkZone);
  const { firstEventTime: exit, lastEventTime: entry } = record;
  const worked = record.stricly ?? 0;
  const morning = exit === null ? 0 : dayEndTime;
  const evening = exit !== null && entry === null ? 0 : MILLISECONDS_IN_DAY - dayStartTime;
  const work = { dateStartedWork: entry, dateFinishedWork: exit, workResult: worked - morning - evening };
  if (!lunch) return { record, work };
  return {
    record: { ...record, stricly: Math.max(worked - nightLunchTime(lunch, entry, exit), 0) },
    work,
  };
}
