const format = new Intl.DateTimeFormat("sv-SE", { dateStyle: "short", timeStyle: "medium" });

/** An instant on the clock of the server, as "2024-03-07 09:05:00". */
export function localTime(instant: number): string {
  return format.format(instant);
}

/** The same in the name of a file, where no colon may stand: "2024-03-07_09-05-00". */
export function localTimeInName(instant: number): string {
  return localTime(instant).replace(" ", "_").replaceAll(":", "-");
}
