/*
 * Turns the name of a view into conditions for a database query, and a stored person into a row to
 * show. Both maps are built from the same four conditions, so a change to one of them reaches each
 * view that uses it. A name that a map doesn't hold gives undefined, which sets no condition. The
 * row is built without a query: the caller hands over the last access and the zones.
 */
import type { RequestedCondition } from "../../models/database/conditions.ts";
import { RowState } from "../../models/database/removal.ts";
import type { FullEmployee } from "../../models/employee.ts";
import type { EntityRow } from "../../models/entity.ts";
import type { LastAccess } from "../accessGatewayClass.ts";
import { EventSourceNum } from "../vantel_event_info.ts";

const current: RequestedCondition = ["state", "!=", RowState.REMOVED];
const removed: RequestedCondition = ["state", "=", RowState.REMOVED];
const employee: RequestedCondition = ["isGuest", "=", false];
const guest: RequestedCondition = ["isGuest", "=", true];

/** Whom each view of the table of people shows. Any other shows everybody. */
export const tableViews = new Map([
  ["employees", [employee, current]],
  ["removed", [removed]],
  ["guests", [guest, current]],
]);

/** Whom each view of a picker offers. */
export const pickerViews = new Map([
  ["allRemoved", [removed]],
  ["allNotRemoved", [current]],
  ["employeesActive", [employee, current]],
  ["employeesRemoved", [employee, removed]],
  ["employeesAll", [employee]],
  ["guestsActive", [guest, current]],
  ["guestsRemoved", [guest, removed]],
  ["guestsAll", [guest]],
]);

/** One row of the table of people, with where somebody was let in last. */
export function tableRow(
  person: FullEmployee,
  last: LastAccess | undefined,
  zones: ReadonlyMap<number, EntityRow>,
) {
  const { id, imgDist, fullName, personalNumber, position, state, isGuest, identifiers } = person;
  // Without a last access the lookup is for zone 0. When the map has no such zone, name and color
  // become empty texts.
  const zone = zones.get(last?.entityId ?? 0);
  // Direction 0 is a real value, so the test is against null and undefined, not for truth.
  const direction = (last?.direction != null && EventSourceNum[last.direction as 0 | 1]) || "";
  return {
    id,
    avatarAnddirection: { direction, imgDist },
    fullName,
    location: {
      direction,
      entityName: zone?.name ?? "",
      entityColor: zone?.color ?? "",
      time: last?.time ?? "",
      exitZone: last?.exitZone,
    },
    personalNumber,
    departments: person.departmentsInfo.map(({ props }) => props.name),
    position,
    identifiersInfo: {
      qtyIdentifier: identifiers.length,
      qtyActiveIdentifier: identifiers.filter(({ active }) => active === RowState.ON).length,
    },
    state,
    isGuest,
  };
}
