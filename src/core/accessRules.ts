import type { FullEmployee } from "../models/employee.ts";
import type { ParameterRow } from "../models/parameters.ts";
import { type AccessRule, TypeAccess } from "./identifierClass.ts";

/** What somebody may do in one zone. */
export interface ZoneRule {
  /** "ever", "never" or "schedule". */
  accessTypeSource: string | null;
  /** For "schedule" it has a bit for each period of the zone. */
  activePeriodMask: number | null;
  /** The department whose rule it is. */
  departmentId: number | null;
}

/** The rules of one person by the ids of the zones. Where there is none, the doors don't know the cards. */
export type ZoneRules = ReadonlyMap<number, ZoneRule>;

type Person = Pick<FullEmployee, "accessTypeSource" | "parameters" | "departmentsInfo">;
type Department = Person["departmentsInfo"][number];

/** What the two ways to read rules differ in. */
interface Reading {
  /** Whether all departments of somebody count together, or only the first. */
  joinsDepartments: boolean;
  /** Whether a department's rules for single zones count when it has chosen them, or whenever it has any. */
  heedsChoice: boolean;
  /** What is left to somebody who follows a department and has none. */
  withoutDepartment?: ZoneRule;
  /** Which of two own rules for the same zone counts. */
  ofTwo: "earlier" | "later";
}

/** The lists of all cards are made this way. */
export const wholeReading: Reading = { joinsDepartments: true, heedsChoice: true, ofTwo: "later" };

/** Cards that have changed or come back are treated this way. */
export const singleReading: Reading = {
  joinsDepartments: false,
  heedsChoice: false,
  withoutDepartment: { accessTypeSource: TypeAccess.NEVER, activePeriodMask: null, departmentId: null },
  ofTwo: "earlier",
};

/** The rules of one person in these zones. There are none when the person's source of rules is unknown. */
export function accessRules(
  { accessTypeSource, parameters, departmentsInfo }: Person,
  zones: readonly number[],
  reading: Reading,
): ZoneRules | undefined {
  const ofDepartments = () => departmentRules(departmentsInfo, zones, reading);
  const [general] = parameters;
  switch (accessTypeSource) {
    case TypeAccess.DEPARTMENT:
      return ofDepartments();
    case TypeAccess.ALLOW:
      if (general?.accessTypeSource === TypeAccess.DEPARTMENT) return ofDepartments();
      return everywhere(zones, general);
    case TypeAccess.ENTITY: {
      const rules = new Map<number, ZoneRule>();
      const follows = (row: ParameterRow) => row.accessTypeSource === TypeAccess.DEPARTMENT;
      const inherited = parameters.some(follows) ? ofDepartments() : undefined;
      for (const row of reading.ofTwo === "later" ? parameters : parameters.toReversed()) {
        if (row.entityId === null) continue;
        const rule = follows(row) ? inherited?.get(row.entityId) : ruleOf(row);
        if (rule) rules.set(row.entityId, rule);
      }
      return rules;
    }
    default:
      return undefined;
  }
}

/** Whether the doors of the zone open, be it only at some hours. */
export function admits(rule: ZoneRule | undefined): boolean {
  return rule?.accessTypeSource === TypeAccess.EVER || rule?.accessTypeSource === TypeAccess.SCHEDULE;
}

/** Whether a door opens at the same times by both. */
export function isSameRule(one: AccessRule | undefined, other: AccessRule | undefined): boolean {
  if (!one || !other || one.accessTypeSource !== other.accessTypeSource) return false;
  return (one.activePeriodMask ?? null) === (other.activePeriodMask ?? null);
}

/**
 * Whether people with these rules may enter nothing at all. Nobody has rules for a door outside all zones: it keeps the
 * cards of all others.
 */
export function areShutOut(rules: readonly ZoneRule[]): boolean {
  return rules.length > 0 && !rules.some(admits);
}

function departmentRules(
  departments: readonly Department[],
  zones: readonly number[],
  { joinsDepartments, heedsChoice, withoutDepartment }: Reading,
): ZoneRules {
  if (departments.length === 0) return everywhere(zones, withoutDepartment);
  const joined = new Map<number, ZoneRule>();
  for (const { props, entities, parameters } of joinsDepartments ? departments : departments.slice(0, 1)) {
    const hasZoneRules = heedsChoice ? props.accessTypeSource === TypeAccess.ENTITY : entities.length > 0;
    const rules = hasZoneRules
      ? entities.map((zone) => [zone.props.id, ruleOf(zone.parameters)] as const)
      : everywhere(zones, parameters[0]);
    for (const [zone, rule] of rules) {
      const other = joined.get(zone);
      joined.set(zone, other ? join(other, rule) : rule);
    }
  }
  return joined;
}

/** "never" is stronger than "ever", and "ever" than any hours, which add up. */
function join(first: ZoneRule, next: ZoneRule): ZoneRule {
  for (const kind of [TypeAccess.NEVER, TypeAccess.EVER]) {
    if (first.accessTypeSource === kind) return first;
    if (next.accessTypeSource === kind) return next;
  }
  return { ...first, activePeriodMask: (first.activePeriodMask ?? 0) | (next.activePeriodMask ?? 0) };
}

function everywhere(zones: readonly number[], given: ZoneRule | undefined): ZoneRules {
  const rule = given && ruleOf(given);
  return new Map(rule && zones.map((zone) => [zone, rule]));
}

function ruleOf({ accessTypeSource, activePeriodMask, departmentId }: ZoneRule | ParameterRow): ZoneRule {
  return { accessTypeSource, activePeriodMask, departmentId };
}
