import type { ScheduleRow } from "../../models/schedules.ts";

/* What the parts of a timesheet hand to each other. Days stand under their keys; all lengths are milliseconds. */

/** A card opened a door. Of a passage between two zones there are two: an exit and an entry. */
export interface Pass {
  time: number;
  direction: number;
  /** 0 at a door without a zone. */
  entityId: number;
}

/** Whether the time that somebody spends in a zone is work. */
export type IsWorkZone = (entityId: number) => boolean;

export type WorkingHours = Pick<
  ScheduleRow,
  "dayStartTime" | "dayEndTime" | "lunchStartTime" | "lunchEndTime" | "startLate" | "endEarly"
>;

/** The times stand under the ids of the zones. */
export type TimeByZone = Record<number, number>;

/** What somebody did on one day. */
export interface DayRecord extends Partial<Violations>, Partial<Pay> {
  /*
   * On days worked by day the door times of the first and the last pass. On those worked by night times of day: when
   * the longest absence began and ended, which is null where the day did.
   */
  firstEventTime: number | null;
  lastEventTime: number | null;
  /** It lasts from the first pass to the last, and is null on days worked by night. */
  floating: number | null;
  /** What entries and exits prove. */
  stricly: number | null;
  /** It is there where only work zones count. */
  stricklyByEntity?: TimeByZone;
  /* Only days worked by day have these. */
  firstEventInsideTime?: number | null;
  lastEventInsideTime?: number | null;
  firstEventOutsideTime?: number | null;
  lastEventOutsideTime?: number | null;
}

/** A day measured by the working hours of the department. */
export interface WorkResult {
  /** These are times of day, or null where there is none. */
  dateStartedWork: number | null;
  dateFinishedWork: number | null;
  /** The time worked beyond what the day asks for, or short of it. */
  workResult: number;
}

/** Each is null where there is nothing to complain about. */
export interface Violations {
  /** The time of day of a late arrival. */
  lateness: number | null;
  /** That of an early departure. */
  earlyDepartures: number | null;
  imperfections: number | null;
  overhours: number | null;
}

/** Amounts in currency units, with two decimals at most. */
export interface Pay {
  totalRate: { stricly: number; floating: number; rateForHour: number | string | null };
  /** It is there where the zones have the rates. */
  rateByEntitys: ZonePay[];
}

export interface ZonePay {
  entityId: string;
  entityRate?: number;
  entityTime: number;
  entityRateSum: number;
}

/** Stands in for the record of a day of leave. */
export interface LockDay {
  abbrev: string;
  isLockMode: true;
}

export type DayRecords = Map<number, DayRecord>;

/** One day of a department with working hours. */
export interface MeasuredDay {
  record: DayRecord;
  work: WorkResult;
}
