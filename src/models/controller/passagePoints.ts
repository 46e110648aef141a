import type { ControllerRow } from "../controller.ts";
import type { EntityRow } from "../entity.ts";
import type { PassPointRow } from "../passPoints.ts";
import type { Models } from "../registry.ts";

interface Side {
  entityId: number | null;
  title: string | null;
  isActiveTitle: boolean;
}

/** A controller with the zone that it serves and its pass point. */
export interface PassagePoint {
  controller: Pick<ControllerRow, "id" | "type" | "name" | "desc" | "state" | "serial">;
  entity?: Pick<EntityRow, "name" | "comment" | "color">;
  passPoint?: Pick<PassPointRow, "name" | "state"> & { inside: Side; outside: Side };
}

export async function passagePoints(
  { Entity, PassPoint }: Models,
  controllers: readonly ControllerRow[],
): Promise<PassagePoint[]> {
  const zones = await Entity.table.byId(controllers.map(({ entityId }) => entityId));
  const passPointsOf = await PassPoint.table.referring("controllerId", controllers);
  return controllers.map((controller) => {
    const { id, type, name, desc, state, serial, entityId } = controller;
    const zone = zones.get(entityId);
    const [passPoint] = passPointsOf(controller);
    return {
      controller: { id, type, name, desc, state, serial },
      ...(zone && { entity: { name: zone.name, comment: zone.comment, color: zone.color } }),
      ...(passPoint && { passPoint: shownPassPoint(passPoint) }),
    };
  });
}

export function shownPassPoint(point: PassPointRow): NonNullable<PassagePoint["passPoint"]> {
  return {
    outside: {
      entityId: point.outsideEntitysId,
      title: point.outZoneTitle,
      isActiveTitle: point.isActiveOutTitle,
    },
    inside: {
      entityId: point.insideEntityId,
      title: point.insZoneTitle,
      isActiveTitle: point.isActiveInsTitle,
    },
    name: point.name,
    state: point.state,
  };
}
