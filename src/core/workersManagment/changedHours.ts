/*
 * Works out which controllers a batch of changes concerns and hands them the hours of their zones.
 * The changes only name zones and controllers; the hours are read from the tables once the turn
 * has come, so a late or repeated change still sends what holds now.
 */
import { Op } from "sequelize";
import type { Models } from "../../models/registry.ts";
import { unwrap } from "../../utils/response.ts";
import { Turns } from "../../utils/turns.ts";
import { PeriodsClass } from "../controllerClass.ts";
import { log } from "./log.ts";
import type { Change, Doors } from "./types.ts";

const turns = new Turns();

/** Has the controllers write the hours of zones that have new ones, and of zones that they have come to. */
export function bringHoursToDoors(models: Models, doors: Doors, changes: readonly Change[]): Promise<void> {
  // Older hours must not come last.
  return turns.take(models, () => handOut(models, doors, changes));
}

async function handOut(
  { Controller, Entity }: Models,
  doors: Doors,
  changes: readonly Change[],
): Promise<void> {
  const of = (event: string) => changes.filter((change) => change.event === event).map(({ data }) => data);
  const zones = of("PERIOD_UPDATE").flatMap(({ entityId }) => entityId ?? []);
  const assigned = of("CONTROLLER_ASSIGN").flatMap(({ controllerId }) => controllerId ?? []);
  // A changed zone brings in its controllers, an assigned controller only itself.
  const controllers = await Controller.table.findAll(
    { [Op.or]: [{ entityId: zones }, { id: assigned }] },
    { columns: ["entityId"] },
  );
  const hours = new Map<number, PeriodsClass>();
  const ofZones = new Map<number, PeriodsClass>();
  for (const { id, entityId } of controllers) {
    // A controller may have left its zone since the change was noted.
    if (entityId === null) continue;
    // Read once per zone: controllers 1 and 2 of zone 5 share one PeriodsClass.
    const known = ofZones.get(entityId) ?? new PeriodsClass(unwrap(await Entity.getPeriods(entityId)));
    ofZones.set(entityId, known);
    hours.set(id, known);
  }
  if (hours.size === 0) return;
  unwrap(doors.invokeSmartSyncShcedule(hours));
  log.console("PROVIDER_FLOW_FUNC", "PERIODS_INVOKE_OK");
}
