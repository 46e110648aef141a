import { DIRECTION } from "../generalType.ts";
import type { DayRecord, IsWorkZone, Pass, TimeByZone } from "../types.ts";

interface Rules {
  /** Without it all zones count, and an absence between two passes does, too. */
  isWorkZone?: IsWorkZone;
  /** The day lasts from the first entry to the last exit. */
  isFlexitime?: boolean;
  /** Of people without a department a pass in another zone ends no stay, and only zones with a stay are listed. */
  isWithoutDepartment?: boolean;
}

export type PresenceByDay = DayRecord & { floating: number; stricly: number };

/** One day of somebody who works by day, from the passes of that day alone, in their order. */
export function dayRecord(passes: readonly Pass[], rules: Rules = {}): PresenceByDay {
  const { isWorkZone, isFlexitime = false } = rules;
  const counted = isWorkZone ? passes.filter(({ entityId }) => isWorkZone(entityId)) : passes;
  const all = extremes(counted);
  const entries = extremes(counted.filter(({ direction }) => direction === DIRECTION.IN));
  const exits = extremes(counted.filter(({ direction }) => direction === DIRECTION.OUT));
  const stays = isWorkZone && staysOf(passes, isWorkZone, rules);
  return {
    firstEventTime: isFlexitime ? entries.first : all.first,
    lastEventTime: isFlexitime ? exits.last : all.last,
    floating: isFlexitime ? 0 : lengthOf(all.first, all.last),
    stricly: stays ? sum(Object.values(stays)) : lengthOf(entries.first, exits.last),
    firstEventInsideTime: entries.first,
    lastEventInsideTime: entries.last,
    firstEventOutsideTime: exits.first,
    lastEventOutsideTime: exits.last,
    ...(stays && { stricklyByEntity: stays }),
  };
}

/** The time in each work zone, from an entry to the exit from the same zone. */
function staysOf(passes: readonly Pass[], isWorkZone: IsWorkZone, rules: Rules): TimeByZone {
  const { isWithoutDepartment = false } = rules;
  const stays: TimeByZone = {};
  let open: Pass | undefined;
  for (const pass of passes) {
    const { entityId, direction, time } = pass;
    if (!isWorkZone(entityId)) {
      if (!isWithoutDepartment) open = undefined;
      continue;
    }
    if (!isWithoutDepartment) stays[entityId] ??= 0;
    if (direction === DIRECTION.OUT && open?.entityId === entityId)
      stays[entityId] = (stays[entityId] ?? 0) + time - open.time;
    open = direction === DIRECTION.IN ? pass : undefined;
  }
  return stays;
}

function extremes(passes: readonly Pass[]): { first: number | null; last: number | null } {
  return { first: passes[0]?.time ?? null, last: passes.at(-1)?.time ?? null };
}

/** It is 0 when an end is missing, or lies before the beginning. */
function lengthOf(from: number | null, to: number | null): number {
  return from === null || to === null ? 0 : Math.max(to - from, 0);
}

function sum(lengths: number[]): number {
  return lengths.reduce((total, length) => total + length, 0);
}
