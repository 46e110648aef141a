const dayFirst = /(\d{1,2})\W+(\d{1,2})\W+(\d{4})/.source;
const yearFirst = /(\d{4})\W+(\d{1,2})\W+(\d{1,2})/.source;
const time = /[\s,T]+(\d{1,2}):(\d{2})(?::\d{2})?/.source;
const pattern = new RegExp(`^(?:${dayFirst}|${yearFirst})(?:${time})?$`);

/**
 * The local date that was typed or pasted: day, month and a year of four digits, or the year first, and a time if wanted.
 * Nothing for anything else, so that no other day is made of it.
 */
export function readDate(typed: string): Date | undefined {
  const found = pattern.exec(typed.trim());
  if (!found) return undefined;
  const [day = 0, month = 0, year = 0, firstYear = 0, secondMonth = 0, lastDay = 0, hours = 0, minutes = 0] =
    found.slice(1).map((digits) => Number(digits ?? 0));
  const wanted = { year: year || firstYear, month: (month || secondMonth) - 1, day: day || lastDay };
  const date = new Date(wanted.year, wanted.month, wanted.day, hours, minutes);
  // The 31st of February would become the 3rd of March.
  const isThatDay = date.getMonth() === wanted.month && date.getDate() === wanted.day;
  return isThatDay && date.getFullYear() === wanted.year && minutes < 60 ? date : undefined;
}

const timeOfDay = /^(\d{1,2})(?:\W(\d{1,2})|(\d{2}))?$/;

/** A time of day, on whatever date: "8:05", and as people in a hurry type it, "8.05", "805" or "8". */
export function readTime(typed: string): Date | undefined {
  const [, hours, minutes, joined] = timeOfDay.exec(typed.trim()) ?? [];
  const wanted = { hours: Number(hours ?? 24), minutes: Number(minutes ?? joined ?? 0) };
  return wanted.hours < 24 && wanted.minutes < 60
    ? new Date(2000, 0, 1, wanted.hours, wanted.minutes)
    : undefined;
}
