/*
 * Decides for one person which zones count as work zones. Rules become maps from zone to flag, and
 * the answer is a function that looks zones up in either the department's map or the person's own,
 * with references to the department filled in.
 */
import type { DetailedEmployee } from "../../../models/employee.ts";
import type { ParameterRow } from "../../../models/parameters.ts";
import { TYPE_WORK_ZONE } from "../generalType.ts";
import type { IsWorkZone } from "../types.ts";

type Flags = ReadonlyMap<number, string | null>;

/** Stands for a rule without a zone. */
const EVERY_ZONE = 0;

/** What somebody's rules, and those of the first department, say about the zones. */
export function workZonesOf({
  parameters,
  accessTypeSource,
  departmentsInfo: [department],
}: Pick<DetailedEmployee, "parameters" | "accessTypeSource" | "departmentsInfo">): IsWorkZone {
  const inherited = department ? flagsOf(department.entities) : new Map([[EVERY_ZONE, TYPE_WORK_ZONE.NO]]);
  const own = flagsOf(parameters);
  const [first, ...others] = parameters;
  // A single rule that points to the department hands over all zones, whatever zone it names.
  // Without own rules accessTypeSource decides.
  const followsDepartment = first
    ? others.length === 0 && first.isWorkZone === TYPE_WORK_ZONE.DEPARTMENT
    : accessTypeSource === "department";
  return isWorkZoneBy(followsDepartment ? inherited : resolved(own, inherited));
}

function flagsOf(rules: readonly ParameterRow[]): Flags {
  return new Map(rules.map(({ entityId, isWorkZone }) => [entityId ?? EVERY_ZONE, isWorkZone]));
}

function resolved(own: Flags, inherited: Flags): Flags {
  // A null flag for the zone also falls back to the department's general rule.
  const flagIn = (zone: number) => inherited.get(zone) ?? inherited.get(EVERY_ZONE) ?? null;
  return new Map(
    Array.from(own, ([zone, flag]) => [zone, flag === TYPE_WORK_ZONE.DEPARTMENT ? flagIn(zone) : flag]),
  );
}

function isWorkZoneBy(flags: Flags): IsWorkZone {
  // A general "yes" wins over a "no" for one zone: with 0 "yes" and 2 "no", zone 2 still counts.
  return (zone) => [EVERY_ZONE, zone].some((key) => flags.get(key) === TYPE_WORK_ZONE.YES);
}
