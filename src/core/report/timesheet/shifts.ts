import { attempt, type BasicResponse, failure, ok } from "../../../utils/response.ts";
import { unhurried } from "../../../utils/unhurried.ts";
import { ModuleLog } from "../../moduleLog.ts";
import { MILLISECONDS_IN_DAY } from "../helpers.ts";
import type { DayRecord, DayRecords, IsWorkZone, Pass, WorkingHours } from "../types.ts";
import { dayRecord } from "./dayRecord.ts";
import { dayShiftDay } from "./dayShift.ts";
import { isWorkedByNight } from "./flexitime.ts";
import { dayLunch, nightLunch } from "./lunch.ts";
import { nightRecord, nightShiftDay } from "./nightShift.ts";
import { type Summary, summaryOf, workTimeOf } from "./totals.ts";
import { violationsOf } from "./violations.ts";

/** Somebody who passed doors. */
export interface Worker {
  id: number;
  /** The passes that count, by day. */
  passes: ReadonlyMap<number, Pass[]>;
  /** All passes in zones by day, also those of the days around the report. People in flexitime need them. */
  allPasses?: ReadonlyMap<number, Pass[]>;
  /** Present where only work zones count. */
  isWorkZone?: IsWorkZone;
}

export interface Work extends Summary {
  days: DayRecords;
}

/** Works out the days of people who work alike. The classes differ in how they make a record of one day. */
export abstract class ShiftClass {
  private readonly log: ModuleLog;

  protected constructor(
    module: string,
    private readonly done: string,
    private readonly summarize = summaryOf,
  ) {
    this.log = new ModuleLog(module);
  }

  /** The work of each by the worker's id. */
  async make(workers: readonly Worker[]): Promise<BasicResponse<Map<number, Work>>> {
    const made = await attempt(async () => {
      const works = new Map<number, Work>();
      for await (const worker of unhurried(workers)) {
        const days = new Map(
          Array.from(worker.passes, ([day, passes]) => [day, this.recordOf(passes, worker, day)]),
        );
        works.set(worker.id, { days, ...this.summarize([...days.values()]) });
      }
      return ok(this.done, works);
    });
    this.log.partOutcome("MAKE", made, "report");
    return made;
  }

  protected abstract recordOf(passes: readonly Pass[], worker: Worker, day: number): DayRecord;
}

export class DayShiftClass extends ShiftClass {
  private readonly lunch;

  constructor(
    private readonly hours: WorkingHours,
    withLunch: boolean,
  ) {
    super("DAY_SHIFT_CLASS", "DayShift done successfully");
    this.lunch = withLunch ? accepted(dayLunch(hours), "LUNCH_TIME_DAY_SHIFT") : undefined;
  }

  protected override recordOf(passes: readonly Pass[], { isWorkZone }: Worker): DayRecord {
    const { record, work } = dayShiftDay(passes, this.hours, { isWorkZone, lunch: this.lunch });
    return { ...record, ...violationsOf(work, this.hours) };
  }
}

export class NightShiftClass extends ShiftClass {
  private readonly lunch;

  constructor(
    private readonly hours: WorkingHours,
    withLunch: boolean,
  ) {
    super("NIGHT_SHIFT_CLASS", "NightShift done successfully");
    this.lunch = withLunch ? accepted(nightLunch(hours), "LUNCH_TIME_NIGHT_SHIFT") : undefined;
  }

  protected override recordOf(passes: readonly Pass[], { isWorkZone }: Worker): DayRecord {
    const { record, work } = nightShiftDay(passes, this.hours, { isWorkZone, lunch: this.lunch });
    return { ...record, ...violationsOf(work, this.hours) };
  }
}

/** Without working hours, each day is taken for what it looks like. */
export class FlexitimeShiftClass extends ShiftClass {
  constructor() {
    super("FLEXITIME_SHIFT_CLASS", "FlexitimeShift done successfully");
  }

  protected override recordOf(passes: readonly Pass[], worker: Worker, day: number): DayRecord {
    const { isWorkZone, allPasses } = worker;
    const passesOn = (key: number) => allPasses?.get(key) ?? [];
    const [before, after] = [day - MILLISECONDS_IN_DAY, day + MILLISECONDS_IN_DAY];
    return isWorkedByNight(passesOn(before), passesOn(day), passesOn(after))
      ? nightRecord(passes, isWorkZone)
      : dayRecord(passes, { isWorkZone, isFlexitime: true });
  }
}

export class ShiftWithoutDepartmentsClass extends ShiftClass {
  constructor() {
    super("WITHOUT_DEPARTMENTS_SHIFT_CLASS", "shift without department done successfully", workTimeOf);
  }

  protected override recordOf(passes: readonly Pass[], { isWorkZone }: Worker): DayRecord {
    return dayRecord(passes, { isWorkZone, isWithoutDepartment: true });
  }
}

/** Hours with an impossible lunch are counted as if there were none. */
function accepted<Lunch>(lunch: Lunch | undefined, module: string): Lunch | undefined {
  if (!lunch) {
    const refusal = failure("ERROR_INVALID_PARAMETER", "Indicated lunch time is ivalid");
    new ModuleLog(module).outcome("MAKE", refusal, "report");
  }
  return lunch;
}
