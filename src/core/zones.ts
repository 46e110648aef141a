/*
 * Reads the tree of access zones and adds, changes or removes a zone. Each change runs inside
 * connection.alone: adding and changing write the zone first, then its controllers and hours,
 * while removing empties the zone first and deletes it last. Failures found before a write are
 * mostly returned as an answer with a message key. Once something is written, a failing step is
 * mostly thrown, as a Refusal or by unwrap, so that no half of a change is kept.
 */
import { isOutdated, type Opened } from "../models/database/outdated.ts";
import { RowState } from "../models/database/removal.ts";
import type { ZoneSettings } from "../models/entity.ts";
import type { Models } from "../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../utils/response.ts";
import { answerTo, because, type Outcome, Refusal } from "./outcome.ts";
import type { MessageKey } from "./systemLogMessage.ts";
import { replaceControllers } from "./zones/controllers.ts";
import { log } from "./zones/log.ts";
import { type SentPeriod, savePeriods } from "./zones/periods.ts";
import { type ZoneTree, zoneTree } from "./zones/tree.ts";

export type { ZoneTree } from "./zones/tree.ts";

/** What the editor of zones sends beside the settings: all controllers of the zone by their ids, and its hours. */
interface Belongings {
  controllers?: readonly number[];
  timeZones?: readonly SentPeriod[];
}

/** Keeps the access zones of the site. A change is stored as a whole, and the doors hear of every zone whose hours it changes. */
export class Zones {
  constructor(private readonly models: Models) {}

  /** The zones that aren't removed, with the hours in effect. */
  tree(): Promise<BasicResponse<ZoneTree>> {
    return attempt(async () => {
      const { Entity } = this.models;
      // When this list is empty, a second read follows whose data is dropped: it counts only if it
      // fails, and unwrap then throws.
      const zones = unwrap(await Entity.pullAllWithPeriods());
      // There may be none but removed ones.
      if (zones.length === 0) unwrap(await Entity.pullForReport());
      return ok("The tree is read", zoneTree(zones));
    });
  }

  add(settings: ZoneSettings, { controllers = [], timeZones = [] }: Belongings): Promise<Outcome> {
    const { Entity, Period, connection } = this.models;
    const { name, parentId, isPeriodInheritance } = settings;
    const invalid = "ENTITY_ADD_ERROR_INVALID_DATA";
    return connection.alone(async () => {
      // A parentId of 0 puts the zone at the top, so there is no parent to look for.
      if (parentId && !(await this.isInTree(parentId)))
        return { key: invalid, details: "  MESSAGE: [The parent is gone]" };
      const created = await Entity.createObject(settings);
      if (!isOk(created)) {
        const details = because(created);
        return answerTo(created, { ERROR_INVALID_DATA: [invalid, details] }, ["ENTITY_ADD_ERROR", details]);
      }
      const { id } = created.data;
      // Hours are stored only on an explicit false. With the setting true or left out, hours that
      // were sent are ignored.
      if (isPeriodInheritance === false && timeZones.length > 0) {
        const periods = timeZones.map((period) => ({ ...period, entityId: id }));
        const added = await Period.add(periods, id);
        // The zone has been created by now, so this is thrown, unlike the failure above, which is
        // returned.
        if (!isOk(added)) throw new Refusal({ key: "ENTITY_ADD_PERIOD_ERROR", details: because(added) });
      }
      await replaceControllers(this.models, id, { current: [], wanted: controllers }, "ENTITY_ADD");
      // Told even when no hours were sent, since the zone may have hours that it inherits.
      await Period.eventUpdate(id);
      return { key: "ENTITY_ADD_OK", details: ` NAME: [${name}]` };
    });
  }

  /** What isn't sent of the settings and the hours stays as it is. */
  update(
    id: number,
    settings: Partial<ZoneSettings> & { parentId: number },
    { controllers: wanted, timeZones }: Belongings & { controllers: readonly number[] },
    opened: Opened,
  ): Promise<Outcome> {
    const { Entity, Period, connection } = this.models;
    return connection.alone(async () => {
      await this.checkParent(settings.parentId, id);
      const zone = await Entity.readObjects(id);
      if (!isOk(zone)) return { key: "ENTITY_GET_ERROR", details: about(id, zone) };
      // This has to come before the first write: the list of controllers is complete, so an old
      // one would disconnect doors that somebody else has added meanwhile.
      if (isOutdated(zone.data, opened)) return { key: "RECORD_UPDATE_ERROR_OUTDATED", details: about(id) };
      // Must be read before the update, as a new parent or a change of inheritance can alter the
      // hours of this zone and of those below it.
      const hours = await Entity.hoursInEffect();
      const updated = await Entity.updateObject({ ...zone.data, ...settings }, id);
      if (!isOk(updated)) return answerTo(updated, { ERROR: ["ENTITY_UPDATE_ERROR", about(id, updated)] });
      const current = zone.data.controllers.map((controller) => controller.id);
      // Only the difference is written: with current 1, 2 and wanted 2, 3, controller 1 is
      // released, 3 is connected and 2 isn't touched.
      await replaceControllers(this.models, id, { current, wanted }, "ENTITY_UPDATE");
      // The stored value steps in only where the setting is undefined; a false that was sent
      // counts.
      const { isPeriodInheritance = zone.data.isPeriodInheritance } = settings;
      const haveDoorsHeard = await savePeriods(this.models, { id, isPeriodInheritance }, timeZones);
      // Compares all zones with the texts read before the update. If zone 4 inherits from zone 3
      // and the hours of 3 change, both differ and both are told. The zone itself is left out when
      // savePeriods has already told of it.
      for (const [entityId, text] of await Entity.hoursInEffect())
        if (text !== hours.get(entityId) && !(haveDoorsHeard && entityId === id))
          await Period.eventUpdate(entityId);
      return { key: "ENTITY_UPDATE_OK", details: about(id) };
    });
  }

  /** Its doors belong to no zone then, and the zones below it to its parent. */
  remove(id: number): Promise<Outcome> {
    const { Controller, Entity, PassPoint, connection } = this.models;
    const refuse = (key: MessageKey, failed: BasicResponse) =>
      new Refusal({ key, details: about(id, failed) });
    // The journal line waits until the change is stored, so a later refusal leaves no note of a
    // step that didn't last.
    const tell = (key: MessageKey, done: BasicResponse) =>
      connection.onceStored(() => log.journal("ENTITY_DELETE", key, about(id, done)));
    return connection.alone(async () => {
      const zone = await Entity.readObjects(id);
      if (!isOk(zone)) throw refuse("ENTITY_GET_ERROR", zone);
      // With "allDelete" the id is that of the zone; without it, as in replaceControllers, it is
      // that of a single controller.
      const freed = await Controller.deleteObject(id, "allDelete");
      if (!isOk(freed)) throw refuse("ENTITY_CONTROLLERS_DELETE_ERROR", freed);
      tell("ENTITY_CONTROLLERS_DELETE_OK", freed);
      // Done before the zone is deleted, or the zones below would hang on a removed parent and
      // vanish from the tree.
      const moved = await Entity.changeParent(zone.data);
      if (!isOk(moved)) throw refuse("ENTITY_CHANGE_PARENT_ERROR", moved);
      tell("ENTITY_CHANGE_PARENT_OK", moved);
      // If zone 7 lies below zone 3, what the pass points say of 7 becomes 3.
      unwrap(await PassPoint.replaceZone(id, zone.data.parentId));
      const deleted = await Entity.deleteObject(id);
      // Two of the failures below are returned, not thrown, so the steps before them stand.
      if (isOk(deleted)) return { key: "ENTITY_DELETE_OK", details: about(id) };
      // The zone was removed before.
      if (deleted.status === "ERROR_ACCESS_DENIED" || deleted.status === "ERROR_NOT_FOUND")
        return { key: "ENTITY_CHANGE_PARENT_OK", details: about(id, moved) };
      throw refuse("ENTITY_DELETE_ERROR", deleted);
    });
  }

  /** What lies below a removed zone can't be seen any more, while its rules and doors go on. */
  private async isInTree(id: number): Promise<boolean> {
    // An id without a record is missing from the map and counts as gone, just like a removed zone.
    const zone = unwrap(await this.models.Entity.getSpecific([id])).get(id);
    return zone !== undefined && zone.state !== RowState.REMOVED;
  }

  /** A zone below itself would drop out of the tree. */
  private async checkParent(parentId: number, id: number): Promise<void> {
    if (parentId === 0) return;
    if (!(await this.isInTree(parentId))) throw wrongParent("Empty");
    // With 1 above 2 and 2 above 3, moving 1 below 3 is refused, because 3 is in the subtree of 1.
    if ((await this.models.Entity.getSubtreeIds(id)).includes(parentId))
      throw wrongParent("The parent is the zone itself or lies below it");
  }
}

/**
 * Thrown by checkParent, it ends update before the zone is read or written.
 */
function wrongParent(reason: string): Refusal {
  return new Refusal({ key: "ENTITY_UPDATE_ERROR_INVALID_PARENT", details: `  MESSAGE: [${reason}]` });
}

function about(id: number, result?: BasicResponse): string {
  return ` Entity id: [${id}]${result ? ` MESSAGE: [${result.message}]` : ""}`;
}
