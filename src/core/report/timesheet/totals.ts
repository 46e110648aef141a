import type { DayRecord, Pay, TimeByZone } from "../types.ts";

/** The figures of one person over all days. Who didn't pass any door has no times. */
interface Totals extends Partial<Pay> {
  stricly: number | null;
  floating: number | null;
  /* Only people with a department have these. */
  overhours?: number;
  imperfections?: number;
  stricklyByEntity?: TimeByZone;
}

/** Lateness and early departures are counted, not added up. */
export interface InTotal extends Totals {
  lateness?: number;
  earlyDepartures?: number;
}

export interface Summary {
  inTotal: InTotal;
  average: Totals;
}

export const withoutPasses: Summary = {
  inTotal: {
    stricly: null,
    floating: null,
    lateness: 0,
    earlyDepartures: 0,
    overhours: 0,
    imperfections: 0,
  },
  average: { stricly: null, floating: null, overhours: 0, imperfections: 0 },
};

export function workTimeOf(days: readonly DayRecord[]): Summary {
  const stricly = sum(days.map((day) => day.stricly ?? 0));
  const floating = sum(days.map((day) => day.floating ?? 0));
  const perDay = (total: number) => Math.trunc(total / days.length);
  return {
    inTotal: { stricly, floating },
    average: { stricly: perDay(stricly), floating: perDay(floating) },
  };
}

/** Adds what the hours of the department say. Overtime and undertime have the average of the days with some. */
export function summaryOf(days: readonly DayRecord[]): Summary {
  const { inTotal, average } = workTimeOf(days);
  const found = (name: "lateness" | "earlyDepartures" | "overhours" | "imperfections") =>
    days.flatMap((day) => day[name] ?? []);
  const overhours = found("overhours");
  const imperfections = found("imperfections");
  const byZone: TimeByZone = {};
  for (const { stricklyByEntity = {} } of days)
    for (const [zone, time] of Object.entries(stricklyByEntity))
      byZone[Number(zone)] = (byZone[Number(zone)] ?? 0) + time;
  return {
    inTotal: {
      ...inTotal,
      lateness: found("lateness").length,
      earlyDepartures: found("earlyDepartures").length,
      overhours: sum(overhours),
      imperfections: sum(imperfections),
      stricklyByEntity: byZone,
    },
    average: {
      ...average,
      overhours: mean(overhours),
      imperfections: mean(imperfections),
      stricklyByEntity: Object.fromEntries(
        Object.entries(byZone).map(([zone, time]) => [zone, time / days.length]),
      ),
    },
  };
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

function mean(values: readonly number[]): number {
  return values.length > 0 ? sum(values) / values.length : 0;
}
