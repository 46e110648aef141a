/*
 * Checks access rules in two steps: the kind is read first, and it decides which other fields of
 * the same object are read at all. With "allow" one rule covers everything, with "entity" each
 * zone brings its own, and "department" carries nothing more. The check for departments builds on
 * the one for persons.
 */
import type { AccessSettings, DepartmentAccess } from "../../models/parameters.ts";
import { type Field, listOf, Misfit, oneOf, optional, orNull, part, whole } from "../frame/fields.ts";

const accessType = part({ accessType: oneOf("allow", "entity", "department") });

const workZone = oneOf("yes", "no", "department");

/**
 * "schedule" is missing here because it goes with a period, which is sent zone by zone.
 */
const everywhere = part({ workZone, access: oneOf("ever", "never", "department") });

const zoneByZone = part({
  objectsSettings: listOf(
    part({
      id: whole,
      workZone,
      access: oneOf("ever", "never", "schedule", "department"),
      activePeriod: optional(orNull(whole)),
    }),
  ),
});

/** What the editor of a person sends as `personalSettings`. */
export const personAccess: Field<AccessSettings> = (sent) => {
  const kind = accessType(sent);
  switch (kind.accessType) {
    case "allow":
      return { accessType: "allow", ...everywhere(sent) };
    case "entity":
      return { accessType: "entity", ...zoneByZone(sent) };
    case "department":
      return { accessType: "department" };
  }
};

/** The same of a department, which has nobody else's rules to follow. */
export const departmentAccess: Field<DepartmentAccess> = (sent) => {
  const settings = personAccess(sent);
  // A well-formed "department" passes the person's check, so it has to be turned down here.
  if (settings.accessType === "department") throw new Misfit();
  return settings;
};
