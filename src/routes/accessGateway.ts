/*
 * Answers where everybody was last seen, pages of the stored access history, and a request to
 * delete records dated too far ahead. The map is read from the gateway's memory, not from the
 * database: lastAccesses picks the entries and drops the old ones, then mapEntries turns codes
 * into names and adds the zone. The other two routes go to the AccessGateWayEvent model.
 */
import type { AccessGateWayClass, LastAccess } from "../core/accessGatewayClass.ts";
import type { Core } from "../core/registry.ts";
import { doorTimeOf } from "../core/report/helpers.ts";
import { setting } from "../core/settings.ts";
import { EventSourceNum, EventType } from "../core/vantel_event_info.ts";
import { models } from "../models/index.ts";
import { unwrap } from "../utils/response.ts";
import { ids, optional, recordOf } from "./frame/fields.ts";
import type { Json } from "./frame/json.ts";
import { inPieces } from "./frame/pieces.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const ACCESS_GATEWAY = "ACCESS_GATEWAY";
const DAY_MS = 24 * 60 * 60 * 1000;

export type AccessMapEntry = Json<ReturnType<typeof mapEntry>>;

export const router = createRouter();

/**
 * Open screens ask for it every second, most of them for the people that they show. Entries are replaced, never changed,
 * so those of one moment stay so.
 */
router.get(
  "/accessGateway/map",
  route(ACCESS_GATEWAY, "PULL_ACCESS_MAP", "exceptions", ({ core, query }) => {
    // Before the access rules are there no zone is known, and entries are answered without a zone
    // name instead of failing.
    const zones = core.WorkersMangement?.entitiesMap ?? new Map();
    const { employees } = recordOf(query, { employees: optional(ids) }, "UNEXPTED_ERROR");
    const entries = lastAccesses(core.AccessGateWay, employees);
    // mapEntries is a generator, so nothing is mapped here yet: an entry is mapped when the reader
    // of data asks for it.
    return { key: "ACCESS_GATEWAY_MAP_GET_OK", data: mapEntries(entries, zones), reply: inPieces };
  }),
);

/** The last accesses of everybody, or of some. */
function lastAccesses(gateway?: Pick<AccessGateWayClass, "userMap">, employees?: number[]): LastAccess[] {
  const accesses = gateway?.userMap ?? new Map<number, LastAccess>();
  // Chosen people come in the order in which they were asked for, and those without an access are
  // passed over.
  const entries = employees ? employees.flatMap((id) => accesses.get(id) ?? []) : [...accesses.values()];
  const limit = setting("max_last_event_age") ?? 0;
  // Entries carry the door's wall clock, so now has to be turned into door time before the two are
  // compared. With a limit of 3,600,000 an entry of two hours ago is dropped. A missing time
  // counts as 0 and is dropped too, while a limit of 0 keeps everything.
  const oldest = doorTimeOf(Date.now()) - limit;
  return limit > 0 ? entries.filter(({ time }) => (time ?? 0) > oldest) : entries;
}

type Zones = NonNullable<Core["WorkersMangement"]>["entitiesMap"];

function* mapEntries(entries: readonly LastAccess[], zones: Zones) {
  for (const entry of entries) yield mapEntry(entry, zones);
}

function mapEntry(entry: LastAccess, zones: Zones) {
  const { entityId, direction, type } = entry;
  // No zone gives empty texts, but an id that isn't among the zones gives undefined, and JSON
  // leaves those fields out.
  const zone = entityId !== null && entityId > 0 ? zones.get(entityId) : { name: "", color: "" };
  // A new object is made, as the entry belongs to the gateway. The names must follow the spread to
  // take the place of the codes. A direction without a name stays the code that it was.
  return {
    ...entry,
    direction: EventSourceNum[direction as keyof typeof EventSourceNum] ?? direction,
    type: type === null ? "-" : EventType.getNameByCode(type),
    entityName: zone?.name,
    entityColor: zone?.color,
  };
}

router.get(
  "/accessGateway/history",
  route(ACCESS_GATEWAY, "PULL_ACCESS_LIST_HISTORY", "exceptions", async ({ query }) => {
    // parseInt reads leading digits, so "1x" is 1; a missing parameter becomes NaN and is handed
    // on as such.
    const [offset, limit] = [query.offset, query.limit].map((text) => Number.parseInt(String(text), 10));
    const records = unwrap(await models.AccessGateWayEvent.history(offset, limit));
    return { key: "GET_ACCESS_GATEWAY_MAP_OK", data: records };
  }),
);

/** Controllers with a wrong clock date records into the future. */
router.get(
  "/accessGateway/wrong/time/events",
  route(ACCESS_GATEWAY, "DELETE_WRONG_TIME_EVENTS", "exceptions", async () => {
    // Stored times are wall clock times and may rightly be hours ahead of UTC. A day of margin
    // keeps those: 23 hours ahead stays, 25 hours ahead goes.
    const failed = await models.AccessGateWayEvent.deleteWrongTimeEvents(Date.now() + DAY_MS);
    // A failure comes back as a result, so it has to be thrown for route to treat it as one.
    if (failed) throw failed;
    return { key: "WRONG_TIME_EVENTS_DELETED_OK" };
  }),
);
