import { RowState } from "../../models/database/removal.ts";
import type { FullEmployee } from "../../models/employee.ts";
import type { ZoneRecord } from "../../models/entity.ts";
import type { IdentifierRecord } from "../../models/identifier.ts";
import type { Models } from "../../models/registry.ts";
import { unwrap } from "../../utils/response.ts";
import { unhurried } from "../../utils/unhurried.ts";
import { accessRules, wholeReading, type ZoneRules } from "../accessRules.ts";
import type { Card } from "../controllerClass.ts";
import { IdentifierClass } from "../identifierClass.ts";
import { log } from "./log.ts";

/** Somebody with cards, own rules and departments, but no PIN: many may see this record. */
type Worker = Omit<FullEmployee, "identifiers"> & { identifiers: IdentifierRecord[] };

export interface WorkerAccess {
  props: Worker;
  accessRules: ZoneRules;
}

/** What each person may do, by their ids. */
export type WorkersAccess = ReadonlyMap<number, WorkerAccess>;

/** All zones by their ids, with their doors and hours. */
export type Zones = ReadonlyMap<number, ZoneRecord>;

export async function readZones({ Entity }: Models): Promise<Zones> {
  return new Map(unwrap(await Entity.pullAllWithPeriods()).map((zone) => [zone.id, zone]));
}

/** Everybody who isn't removed, with what they may do in each of the zones. */
export async function readWorkers({ Employee }: Models, zones: Zones): Promise<WorkersAccess> {
  const people = await Employee.pullAllFullInfo();
  const workers = new Map<number, WorkerAccess>();
  if (people.status === "ERROR_NOT_FOUND") return workers;
  const zoneIds = [...zones.keys()];
  for await (const person of unhurried(unwrap(people))) {
    const rules = accessRules(person, zoneIds, wholeReading);
    if (!rules) log.console("SYNC_FROM_DB_EMPLOYEES_RULES", "EMPLOYEES_UNKNOWN_ERROR");
    const identifiers = person.identifiers.map(({ pinCode, ...card }) => card);
    workers.set(person.id, { props: { ...person, identifiers }, accessRules: rules ?? new Map() });
  }
  return workers;
}

/** The cards of everybody who has a rule in the zone, one by one: with all zones at once they would fill the memory. */
export function* zoneCards(workers: WorkersAccess, zoneId: number): Generator<Card> {
  for (const { props, accessRules } of workers.values()) {
    const rule = accessRules.get(zoneId);
    if (!rule) continue;
    for (const card of props.identifiers)
      if (card.active !== RowState.REMOVED) yield new IdentifierClass(card, rule);
  }
}
