import type { LanguagePack, LanguagePacks } from "../LanguageClass.ts";
import { getClearMillisecondsFromDate, millisecondsToTime } from "./helpers.ts";

const ENGLISH = "en";
const RUSSIAN = "ru";

/** The texts and the forms of dates in the workbooks of one user. */
export class ReportLanguage {
  private readonly pack: LanguagePack;
  private readonly isRussian: boolean;

  /** Without a pack of its own a language is English. */
  constructor(packs: LanguagePacks, code: string | null | undefined) {
    const known = packs.has(code ?? "") ? code : ENGLISH;
    this.pack = packs.get(known ?? "") ?? {};
    this.isRussian = known === RUSSIAN;
  }

  /** Finds a text by the path of its key, such as "reports.xlsx.traffic.title". */
  text(path: string): string {
    let found: LanguagePack | string | undefined = this.pack;
    for (const key of path.split(".")) found = typeof found === "object" ? found[key] : undefined;
    return typeof found === "string" ? found : "";
  }

  /** "31/01/2024" or "31.01.2024" */
  date(doorTime: number): string {
    const [year, month, day] = new Date(doorTime).toISOString().slice(0, 10).split("-");
    return [day, month, year].join(this.isRussian ? "." : "/");
  }

  /** "08:05:09" or "8:05:09", also of a time of day. */
  time(doorTime: number): string {
    const time = new Date(getClearMillisecondsFromDate(doorTime)).toISOString().slice(11, 19);
    return this.isRussian ? time.replace(/^0/, "") : time;
  }

  dateAndTime(doorTime: number): string {
    return `${this.date(doorTime)} ${this.time(doorTime)}`;
  }
}

/** The hours may be more than 24, as in "41:07:00". */
export function durationText(duration: number): string {
  const { hours, minutes, seconds } = millisecondsToTime(duration);
  return [hours, minutes, seconds].map((part) => String(part).padStart(2, "0")).join(":");
}
