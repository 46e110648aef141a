import { RowState } from "../../models/database/removal.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, found, ok, unwrap } from "../../utils/response.ts";
import { ModuleLog } from "../moduleLog.ts";
import { EventType } from "../vantel_event_info.ts";
import type { Period } from "./calendar.ts";
import { DEFAULT_LIMIT, DEFAULT_OFFSET, DIRECTION } from "./generalType.ts";
import { possiblePage } from "./helpers.ts";

export interface TrafficParams extends Period {
  /** "all" for all zones at once. */
  offset?: number | "all";
  limit?: number;
}

export interface TrafficReport {
  result: ZoneTraffic[];
  /** The number includes the zones on other pages. */
  recordsTotal: number;
}

interface ZoneTraffic {
  entity: { id: number; name: string; desc: string | null; state: number };
  /* How often people left the zone, entered it, and opened a door by its button. */
  outside: number;
  inside: number;
  button: number;
}

const { EVENT_OPENED_WITH_BUTTON, EVENT_KEY_FOUND_DOOR_UNLOCKED } = EventType;

const log = new ModuleLog("TRAFFIC_CLASS");

/** How busy each zone was. */
export class Traffic {
  constructor(private readonly models: Models) {}

  async make({ fromDate, toDate, ...page }: TrafficParams): Promise<BasicResponse<TrafficReport>> {
    const made = await attempt(async () => {
      const zones = (await this.countedZones({ fromDate, toDate })).filter(isShown);
      const report = { result: pageOf(zones, page), recordsTotal: zones.length };
      return ok("Generation flow done successfully", report);
    });
    log.outcome("MAKE", made, "report");
    return made;
  }

  /** Answers all zones, sorted by id. */
  private async countedZones({ fromDate, toDate }: Period): Promise<ZoneTraffic[]> {
    const { AccessGateWayEvent, Entity } = this.models;
    const entities = found(await Entity.pullForReport()) ?? [];
    const zones = new Map<number | null, ZoneTraffic>();
    for (const entity of entities.toSorted((first, second) => first.id - second.id))
      zones.set(entity.id, { entity, outside: 0, inside: 0, button: 0 });
    const types = [EVENT_OPENED_WITH_BUTTON, EVENT_KEY_FOUND_DOOR_UNLOCKED];
    const groups = unwrap(await AccessGateWayEvent.countByZone(fromDate, toDate, types));
    for (const { entityId, type, direction, quantity } of groups) {
      if (entityId === null) continue;
      const zone = zones.get(entityId);
      if (!zone) throw new Error(`Somebody passed the unknown zone ${entityId}`);
      if (type === EVENT_OPENED_WITH_BUTTON) zone.button += quantity;
      else if (direction === DIRECTION.IN) zone.inside += quantity;
      else if (direction === DIRECTION.OUT) zone.outside += quantity;
    }
    return [...zones.values()];
  }
}

/** A removed zone is only shown if something happened in it. */
function isShown({ entity, outside, inside, button }: ZoneTraffic): boolean {
  return entity.state !== RowState.REMOVED || outside + inside + button > 0;
}

/** Zones that fit on one page are all shown, whichever page is asked for. */
function pageOf(
  zones: ZoneTraffic[],
  { offset = DEFAULT_OFFSET, limit = DEFAULT_LIMIT }: Pick<TrafficParams, "offset" | "limit">,
): ZoneTraffic[] {
  if (offset === "all" || limit >= zones.length) return zones;
  const page = possiblePage(offset, limit);
  return zones.slice(page.offset, page.offset + page.limit);
}
