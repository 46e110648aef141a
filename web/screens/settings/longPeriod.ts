import { MILLISECONDS_IN_DAY } from "../../runtime/time.ts";

/** How long each part of a long period lasts, the longest first. */
const lengths = {
  years: 365 * MILLISECONDS_IN_DAY,
  months: 31 * MILLISECONDS_IN_DAY,
  days: MILLISECONDS_IN_DAY,
};

export type Part = keyof typeof lengths;
type LongPeriod = Partial<Record<Part, number>>;

/** What is left over after whole days is dropped. */
export function partsOf(milliseconds: number, parts: readonly Part[]): LongPeriod {
  let rest = milliseconds;
  const counted = (Object.keys(lengths) as Part[])
    .filter((part) => parts.includes(part))
    .map((part) => {
      const count = Math.floor(rest / lengths[part]);
      rest %= lengths[part];
      return [part, count];
    });
  return Object.fromEntries(counted);
}

export function lengthOf(period: LongPeriod): number {
  return Object.entries(period).reduce((sum, [part, count]) => sum + count * lengths[part as Part], 0);
}
