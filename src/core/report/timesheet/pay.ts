import { groupBy } from "../../../utils/groupBy.ts";
import { MILLISECONDS_IN_SECOND } from "../helpers.ts";
import type { DayRecord, ZonePay } from "../types.ts";
import type { Work } from "./shifts.ts";

/*
 * Money is reckoned in whole hundredths of the currency unit, so that eight hours at 19.99 make 159.92. The amount of a
 * day is cut, sums and averages are rounded.
 */

/** An hourly rate in hundredths. There is none without a plain number from 0 up. */
export function preparedRate(rate: unknown): number | undefined {
  const number = typeof rate === "string" && rate.trim() !== "" ? Number(rate) : rate;
  if (typeof number !== "number" || !Number.isFinite(number) || number < 0) return undefined;
  return Math.round(Number(number.toFixed(2)) * 100);
}

/** `rateForHour` is the rate as it was entered. */
export function payByHour(work: Work, rate: number, rateForHour: number | string): Work {
  const totalRate = (stricly: number, floating: number) => ({
    totalRate: { stricly: inUnits(stricly), floating: inUnits(floating), rateForHour },
  });
  const total = { stricly: 0, floating: 0 };
  const days = new Map<number, DayRecord>();
  for (const [day, record] of work.days) {
    const stricly = amountFor(record.stricly, rate);
    const floating = amountFor(record.floating, rate);
    total.stricly += stricly;
    total.floating += floating;
    days.set(day, { ...record, ...totalRate(stricly, floating) });
  }
  return {
    days,
    inTotal: { ...work.inTotal, ...totalRate(total.stricly, total.floating) },
    average: { ...work.average, ...totalRate(total.stricly / days.size, total.floating / days.size) },
  };
}

/** Pays by the rates of the zones in which the time was spent. Where a zone has none, the time there earns nothing. */
export function payByZone(work: Work, rates: ReadonlyMap<number, number | null>): Work {
  const payOf = (zones: EarnedInZone[], total: number) => ({
    rateByEntitys: zones.map(({ amount, ...zone }): ZonePay => ({ ...zone, entityRateSum: inUnits(amount) })),
    totalRate: { stricly: inUnits(total), floating: 0, rateForHour: 0 },
  });
  const earned: EarnedInZone[] = [];
  const days = new Map<number, DayRecord>();
  for (const [day, record] of work.days) {
    const zones = Object.entries(record.stricklyByEntity ?? {}).map(([entityId, entityTime]) => {
      const entityRate = rates.get(Number(entityId)) ?? undefined;
      const amount = amountFor(entityTime, preparedRate(entityRate) ?? 0);
      return { entityId, entityRate, entityTime, amount };
    });
    earned.push(...zones);
    days.set(day, { ...record, ...payOf(zones, sumOf(zones, "amount")) });
  }
  const total = sumOf(earned, "amount");
  const stays = [...groupBy(earned, ({ entityId }) => entityId).values()];
  const summed = (parts: (zone: EarnedInZone[]) => number) =>
    stays.flatMap((zone) => {
      const [first] = zone;
      const entityTime = Math.round(sumOf(zone, "entityTime") / parts(zone));
      return first ? [{ ...first, entityTime, amount: sumOf(zone, "amount") / parts(zone) }] : [];
    });
  return {
    days,
    inTotal: {
      ...work.inTotal,
      ...payOf(
        summed(() => 1),
        total,
      ),
    },
    average: {
      ...work.average,
      ...payOf(
        summed(({ length }) => length),
        total / days.size,
      ),
    },
  };
}

interface EarnedInZone extends Omit<ZonePay, "entityRateSum"> {
  amount: number;
}

/** Half a second counts as one. */
function amountFor(time: number | null, rate: number): number {
  return Math.trunc((rate * Math.round((time ?? 0) / MILLISECONDS_IN_SECOND)) / 3600);
}

function inUnits(hundredths: number): number {
  return Number((hundredths / 100).toFixed(2));
}

function sumOf(zones: readonly EarnedInZone[], name: "amount" | "entityTime"): number {
  return zones.reduce((total, zone) => total + zone[name], 0);
}
