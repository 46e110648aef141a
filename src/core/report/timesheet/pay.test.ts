/*
 * Pins down, to the hundredth, how worked milliseconds turn into pay. Partial day records become a
 * work, which goes through `payByHour` or `payByZone`; the amounts of the days, their sum and
 * their average are then compared with figures that would differ if a cut were swapped for a
 * rounding.
 */
import { expect, test } from "vitest";
import type { DayRecord } from "../types.ts";
import { payByHour, payByZone, preparedRate } from "./pay.ts";
import { workTimeOf } from "./totals.ts";

/** Somebody's work, a day for each record. */
function workOf(...records: Partial<DayRecord>[]) {
  const none = { firstEventTime: null, lastEventTime: null, floating: 0, stricly: 0 };
  const days = records.map((record, day): [number, DayRecord] => [day, { ...none, ...record }]);
  return { days: new Map(days), ...workTimeOf(days.map(([, record]) => record)) };
}

test("a rate is a plain number from 0 up", () => {
  expect([150.5, "150.50", 0, "0.00", 19.99].map(preparedRate)).toEqual([15050, 15050, 0, 0, 1999]);
  // Blank strings need their own check, since `Number("")` is 0 and would pass as a rate of
  // nothing.
  const unusable = ["", " ", null, undefined, -1, "1,000", "abc", Number.POSITIVE_INFINITY];
  expect(unusable.map(preparedRate)).toEqual(unusable.map(() => undefined));
});

test("the amount of a day is cut, that of an average rounded", () => {
  // 30,620 seconds at 15050 hundredths make 128008.6, cut to 1280.08. 59,500 ms count as 60
  // seconds, 59,499 ms as 59.
  const times = [30_620_000, 32_400_000, 1000, 59_500, 59_499, 28_800_000];
  const amounts = times.map(
    (stricly) => payByHour(workOf({ stricly }), 15050, 150.5).inTotal.totalRate?.stricly,
  );
  expect(amounts).toEqual([1280.08, 1354.5, 0.04, 2.5, 2.46, 1204]);
  expect(payByHour(workOf({ stricly: 28_800_000 }), 1999, "19.99").inTotal.totalRate).toEqual({
    stricly: 159.92,
    floating: 0,
    rateForHour: "19.99",
  });
  // Twelve and thirteen hours at one hundredth make 25 in all; their average of 12.5 rounds up to
  // 0.13.
  const { days, inTotal, average } = payByHour(
    workOf({ stricly: 43_200_000, floating: null }, { stricly: 46_800_000 }),
    1,
    0.01,
  );
  expect(Array.from(days.values(), ({ totalRate }) => totalRate?.stricly)).toEqual([0.12, 0.13]);
  expect([inTotal, average].map(({ totalRate }) => totalRate?.stricly)).toEqual([0.25, 0.13]);
});

test("each zone pays by its own rate, and one without a rate nothing", () => {
  const work = workOf(
    { stricklyByEntity: { 1: 8_100_000, 2: 3_600_000 } },
    { stricklyByEntity: { 1: 1_830_000 } },
    {},
  );
  const { days, inTotal, average } = payByZone(
    work,
    new Map([
      [1, 200],
      [2, null],
    ]),
  );
  const zone = (entityId: string, entityTime: number, entityRateSum: number) => ({
    entityId,
    entityTime,
    entityRateSum,
    entityRate: entityId === "1" ? 200 : undefined,
  });
  const total = (stricly: number) => ({ stricly, floating: 0, rateForHour: 0 });
  expect(days.get(0)).toMatchObject({
    rateByEntitys: [zone("1", 8_100_000, 450), zone("2", 3_600_000, 0)],
    totalRate: total(450),
  });
  expect(days.get(2)).toMatchObject({ rateByEntitys: [], totalRate: total(0) });
  expect(inTotal).toMatchObject({
    rateByEntitys: [zone("1", 9_930_000, 551.66), zone("2", 3_600_000, 0)],
    totalRate: total(551.66),
  });
  // A zone's average is taken over the days with a stay in it, 551.66 / 2, but the total's over
  // all three days, 551.66 / 3.
  expect(average).toMatchObject({
    rateByEntitys: [zone("1", 4_965_000, 275.83), zone("2", 3_600_000, 0)],
    totalRate: total(183.89),
  });
});
