import type { DetailedEmployee } from "../../../models/employee.ts";
import type { ParameterRow } from "../../../models/parameters.ts";
import { TYPE_WORK_ZONE } from "../generalType.ts";

const EVERY_ZONE = "all";

export type ZoneList = number[] | [typeof EVERY_ZONE];

const { YES, NO, DEPARTMENT } = TYPE_WORK_ZONE;

/**
 * The work zones of somebody. It throws where a rule leaves them to a department that there isn't, or that says nothing
 * about the zone.
 */
export function workZoneList({
  accessTypeSource,
  parameters,
  departmentsInfo: [department],
}: Pick<DetailedEmployee, "accessTypeSource" | "parameters" | "departmentsInfo">): ZoneList {
  const inherited = () => {
    if (!department) throw new Error("There is no department to take the work zones from");
    return department.entities;
  };
  switch (accessTypeSource) {
    case "department":
      return zonesBy(inherited());
    case "entity":
      return zonesBy(
        parameters.flatMap((rule) => (rule.isWorkZone === DEPARTMENT ? resolved(rule, inherited()) : rule)),
      );
    case "allow":
      if (parameters[0]?.isWorkZone === DEPARTMENT) return zonesBy(inherited());
      return parameters[0]?.isWorkZone === YES ? [EVERY_ZONE] : [];
    default:
      return [];
  }
}

export function isEveryZone(zones: ZoneList): zones is [typeof EVERY_ZONE] {
  return zones[0] === EVERY_ZONE;
}

/** The chosen ones of the work zones: an empty list for all zones, nothing where none is left. */
export function desiredZones(chosen: number[] | null, workZones: ZoneList): number[] | undefined {
  if (isEveryZone(workZones)) return chosen ?? [];
  const zones = chosen ? chosen.filter((zone) => workZones.includes(zone)) : workZones;
  return zones.length > 0 ? zones : undefined;
}

/** The rule with what the department says about its zone. */
function resolved(rule: ParameterRow, inherited: readonly ParameterRow[]): ParameterRow[] {
  const [first, ...others] = inherited;
  if (!first) return [];
  const isByZone = others.length > 0 && first.entityId !== null;
  const same = isByZone ? inherited.find(({ entityId }) => entityId === rule.entityId) : first;
  if (!same) throw new Error(`The department has no rule for the zone ${rule.entityId}`);
  return [{ ...rule, isWorkZone: same.isWorkZone }];
}

/** A rule for every zone leaves nothing to the others. */
function zonesBy(rules: readonly ParameterRow[]): ZoneList {
  const everywhere = rules.findLast(({ entityId }) => entityId === null);
  if (everywhere) return everywhere.isWorkZone === NO ? [] : [EVERY_ZONE];
  const zones = rules.flatMap(({ entityId, isWorkZone }) => (isWorkZone === NO ? [] : (entityId ?? [])));
  return zones.sort((first, second) => first - second);
}
