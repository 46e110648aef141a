import { unhurried } from "../../../utils/unhurried.ts";
import { RATE_TYPE } from "../generalType.ts";
import type { DayRecord, LockDay } from "../types.ts";
import type { Person, TimesheetData } from "./reader.ts";
import type { TimesheetRequest } from "./request.ts";
import type { Work } from "./shifts.ts";
import type { Summary } from "./totals.ts";

/** One person in the report. */
export interface TimesheetRow extends Summary {
  employeeInfo: {
    id: number;
    fullName: string;
    department: string;
    /** Where the zones have the rates, these stand under the ids of the zones. */
    rateForHour: string | Record<number, number | null> | null;
    /** The zones stand in the order of the first passes. */
    employeesVisitedEntitys: number[];
  };
  /** The days stand under their keys. Where nobody has any, no row has this. */
  eventsByDate?: Record<number, DayRecord | LockDay>;
}

/** Who has no work, because it couldn't be worked out, isn't in the report. */
export async function timesheetRows(
  { people, zoneRates }: TimesheetData,
  works: ReadonlyMap<number, Work>,
  request: TimesheetRequest,
): Promise<TimesheetRow[]> {
  const hasDays = people.some(({ id, lockDays }) => lockDays.size > 0 || works.get(id)?.days.size);
  const ratesByZone = Object.fromEntries(zoneRates);
  const rows: TimesheetRow[] = [];
  for await (const person of unhurried(people)) {
    const work = works.get(person.id);
    if (!work) continue;
    const zones = [...person.passes.values()].flat().map(({ entityId }) => entityId);
    rows.push({
      employeeInfo: {
        id: person.id,
        fullName: person.fullName,
        department: person.department?.name ?? "",
        rateForHour: request.rateFlag === RATE_TYPE.ENTITYS ? ratesByZone : rateText(person, request),
        employeesVisitedEntitys: [...new Set(zones)],
      },
      inTotal: work.inTotal,
      average: work.average,
      ...(hasDays && { eventsByDate: Object.fromEntries([...work.days, ...person.lockDays]) }),
    });
  }
  return rows;
}

function rateText({ personalRate }: Person, { rateFlag, generalRate }: TimesheetRequest): string | null {
  if (rateFlag === RATE_TYPE.GENERAL) return Number(generalRate ?? 0).toFixed(2);
  return rateFlag === RATE_TYPE.PERSONAL ? (personalRate?.toFixed(2) ?? null) : null;
}
