const dayFirst = /(\d{1,2})\W+(\d{1,2})\W+(\d{4})/.source;
const yearFirst = /(\d{4})\W+(\d{1,2})\W+(\d{1,2})/.source;
const clock = /[\s,T]+(\d{1,2}\W\d{1,2}|\d{1,4})(?::\d{2})?/.source;
const pattern = new RegExp(`^(?:${dayFirst}|${yearFirst})(?:${clock})?$`);

/**
 * The local date that was typed or pasted: day, month and a year of four digits, or the year first, and a time if wanted.
 * Nothing for anything else, so that no other day is made of it. A date alone gets the usual time.
 */
export function readDate(typed: string, usualTime = "0:00"): Date | undefined {
  const [, day, month, year, firstYear, secondMonth, lastDay, time = usualTime] =
    pattern.exec(typed.trim()) ?? [];
  const wanted = { year: Number(year ?? firstYear), month: Number(month ?? secondMonth) - 1 };
  const date = new Date(wanted.year, wanted.month, Number(day ?? lastDay));
  const moment = readTime(time);
  // The 31st of February would become the 3rd of March.
  if (date.getMonth() !== wanted.month || date.getFullYear() !== wanted.year || !moment) return undefined;
  date.setHours(moment.getHours(), moment.getMinutes());
  return date;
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
