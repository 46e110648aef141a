import { Op } from "sequelize";
import type { CardRule } from "../../models/controllerMemory.ts";
import { RowState } from "../../models/database/removal.ts";
import type { IdentifierRecord } from "../../models/identifier.ts";
import type { Models } from "../../models/registry.ts";
import { admits, areShutOut, isSameRule, type ZoneRule, type ZoneRules } from "../accessRules.ts";
import type { WorkersAccess, Zones } from "./accessMaps.ts";
import type { Change } from "./types.ts";

const changed = (identifierId: number): Change => ({ event: "IDENTIFIER_UPDATE", data: { identifierId } });
const takenBack = (identifierId: number): Change => ({
  event: "IDENTIFIER_UNASSIGN",
  data: { identifierId },
});

/**
 * Cards whose validity has begun. Controllers know no dates: they hold such a card as one that opens nothing. When the
 * clock was set back, it may have ended again, and cards that had expired are valid.
 */
export async function findBegun({ Identifier }: Models, since: number, until: number): Promise<Change[]> {
  const between = { [Op.gte]: Math.min(since, until), [Op.lt]: Math.max(since, until) };
  const limits = until < since ? [{ validFrom: between }, { validTo: between }] : [{ validFrom: between }];
  const where = { [Op.or]: limits, active: RowState.ON, employeeId: { [Op.ne]: null } };
  return (await Identifier.table.findAll(where, { columns: [] })).map(({ id }) => changed(id));
}

/**
 * Cards that controllers hold although their owners have lost the right to it, or that have changed or become valid since
 * they were written: the end of the last process may have come before anybody was told.
 */
export async function findOutdated(models: Models, workers: WorkersAccess, zones: Zones): Promise<Change[]> {
  const zoneOf = new Map(
    [...zones.values()].flatMap(({ id, controllers }) => controllers.map((one) => [one.id, id])),
  );
  const owned = new Map<number | null, { card: IdentifierRecord; accessRules: ZoneRules }>();
  for (const { props, accessRules } of workers.values())
    for (const card of props.identifiers) owned.set(card.id, { card, accessRules });

  const now = Date.now();
  const outdated = new Set<number>();
  /** When the cards of nobody, and those of removed people, were written. */
  const ownerless = new Map<number, number>();
  const columns = ["controllerId", "identifierId", "updateTime", "configIdentifier"] as const;
  for await (const slots of models.ControllerMemory.table.blocks({}, { columns }))
    for (const { controllerId, identifierId, updateTime, configIdentifier } of slots) {
      if (identifierId === null) continue;
      const held = owned.get(identifierId);
      const zone = zoneOf.get(controllerId);
      if (!held) {
        ownerless.set(identifierId, Math.min(updateTime, ownerless.get(identifierId) ?? updateTime));
        continue;
      }
      const { card, accessRules } = held;
      const rule = accessRules.get(zone ?? 0);
      const isOther =
        zone === undefined
          ? areShutOut([...accessRules.values()])
          : !admits(rule) || !isKept(configIdentifier, rule);
      if (isOther || Number(card.updatedAt) > updateTime || isBetween(card.validFrom, updateTime, now))
        outdated.add(identifierId);
    }

  const rows = await models.Identifier.table.findAll(
    { id: [...ownerless.keys()] },
    { columns: ["employeeId", "active", "updatedAt"] },
  );
  // A card that was read from a door has no owner yet, and opens it all the same. It hasn't changed since.
  const withdrawn = rows.filter(
    ({ id, employeeId, active, updatedAt }) =>
      employeeId !== null || active !== RowState.ON || Number(updatedAt) > (ownerless.get(id) ?? 0),
  );
  return [...Array.from(outdated, changed), ...withdrawn.map(({ id }) => takenBack(id))];
}

/** Whether a card was written with the rule that holds now. Older versions don't tell. */
function isKept(written: CardRule | "", rule: ZoneRule | undefined): boolean {
  return !written || isSameRule(written, rule);
}

function isBetween(time: number | null, from: number, to: number): boolean {
  return time !== null && time > from && time < to;
}
