/*
 * Keeps the pass point of a controller: its name, its state, and a zone and title for each side.
 * The public changes check their arguments, turn them into column values and hand them to `set`,
 * which makes the row if needed and updates it. There undefined means "leave as it is" and null
 * means "empty", and the methods depend on that difference. Reading and deleting go straight to
 * the table, and `replaceZone` repairs the rows that point to a zone about to be lost.
 */
import { Op } from "sequelize";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { boolean, primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import { ExchangeableModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { RowState } from "./database/removal.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  name: string(),
  state: boolean({ required: true, default: false }),
  /* Own titles of the two sides, and whether they are shown in place of the zones' names. */
  isActiveInsTitle: boolean({ required: true, default: false }),
  isActiveOutTitle: boolean({ required: true, default: false }),
  insZoneTitle: string(),
  outZoneTitle: string(),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  insideEntityId: reference("Entities", { onDelete: "CASCADE" }),
  outsideEntitysId: reference("Entities", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type PassPointRow = Row<Columns>;

/** Passages between two access zones, each through the door of one controller. */
export class PassPoint extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("PassPoints", columns);

  /** The two sides, as requests name them. */
  readonly DIRECTIONS = Object.freeze({ INSIDE: "inside", OUTSIDE: "outside" });

  async changeName(controllerId: Maybe<number>, name: Maybe<string>): Promise<BasicResponse<PassPointRow>> {
    if (controllerId == null || name == null) return wrongIncomingData(controllerId, name);
    return this.set(controllerId, { name });
  }

  async changeState(
    controllerId: Maybe<number>,
    state: Maybe<boolean>,
  ): Promise<BasicResponse<PassPointRow>> {
    // The comparison is with null and not by truthiness, since false is a valid state that
    // switches the pass point off.
    if (controllerId == null || state == null) return wrongIncomingData(controllerId, state);
    return this.set(controllerId, { state });
  }

  /** Sets one side. The zone 0 stands for none, and what is left out stays as it is. */
  async change(
    controllerId: Maybe<number>,
    entityId: Maybe<number>,
    side: Maybe<string>,
    title?: string | null,
    isActiveTitle?: boolean,
  ): Promise<BasicResponse<PassPointRow>> {
    if (controllerId == null || side == null)
      return wrongIncomingData(controllerId, entityId, side, title, isActiveTitle);
    // Null empties the column and undefined leaves it alone, so only 0 is translated. `change(1,
    // 0, "inside")` clears the inner zone and keeps its title, while `change(1, undefined,
    // "inside", "Yard")` sets the title and keeps the zone.
    const zone = entityId === 0 ? null : entityId;
    if (side === this.DIRECTIONS.INSIDE)
      return this.set(controllerId, {
        insideEntityId: zone,
        isActiveInsTitle: isActiveTitle,
        insZoneTitle: title,
      });
    if (side === this.DIRECTIONS.OUTSIDE)
      return this.set(controllerId, {
        outsideEntitysId: zone,
        isActiveOutTitle: isActiveTitle,
        outZoneTitle: title,
      });
    return failure("ERROR", "Type point error.");
  }

  readAll(): Promise<BasicResponse<PassPointRow[]>> {
    return attempt(async () => ok("Found passs point ok.", await this.table.find()), reduceModelResponse);
  }

  getByControllerId(controllerId: Maybe<number>): Promise<BasicResponse<PassPointRow>> {
    return attempt(async () => {
      if (controllerId == null) return failure("ERROR_INVALID_PARAMETER", "Wron controller id");
      const passPoint = await this.table.findOne({ controllerId });
      return passPoint ? ok("Found  passs point for this controller.", passPoint) : notFound();
    });
  }

  deleteByControllerId(controllerId: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (controllerId == null) return failure("ERROR_INVALID_PARAMETER", "Wron controller id");
      // The ids have to be read and handed over before the delete, because afterwards there is no
      // row left to find them by.
      for (const { id } of await this.table.find({ columns: ["id"], where: { controllerId } }))
        await this.models.AccessGateWayEvent.handOver("passPointId", id);
      const deleted = await this.table.delete({ controllerId });
      return deleted ? ok("Delete passs point for controller.") : notFound();
    });
  }

  /** The parent of a removed zone takes its place. A pass point that leads nowhere by then is switched off. */
  replaceZone(id: number, parentId: number | null): Promise<BasicResponse<undefined>> {
    // Gives the zone that a side has after the removal. With zone 5 removed and parent 2, a side
    // with 5 becomes 2, and a side with 3 or null stays.
    const present = (zone: number | null) => (zone === id ? parentId : zone);
    return attempt(async () => {
      const where = { [Op.or]: [{ insideEntityId: id }, { outsideEntitysId: id }] };
      for (const point of await this.table.find({ where })) {
        const insideEntityId = present(point.insideEntityId);
        const outsideEntitysId = present(point.outsideEntitysId);
        // With zone 5 going to parent 2, a point between 5 and 2 ends up as 2 and 2 and is
        // switched off, while one between 5 and 3 becomes 2 and 3 and keeps its state. Without a
        // parent, a point whose other side is empty has null on both sides, which also counts as
        // equal. A point that was off is never switched on here.
        const state = point.state && insideEntityId !== outsideEntitysId;
        await this.table.update({ insideEntityId, outsideEntitysId, state }, { id: point.id });
      }
      return ok("The zone is replaced");
    }, reduceModelResponse);
  }

  /** The first change of any kind makes the pass point. Answers with the row as it was before the change. */
  private set(controllerId: number, values: Partial<PassPointRow>): Promise<BasicResponse<PassPointRow>> {
    // Changes of one controller wait for each other. Otherwise two first changes could both find
    // no row and both insert one, and the controller would have two pass points.
    return this.inTurn(controllerId, () =>
      attempt(async () => {
        // A page that was opened before a zone was removed still offers it.
        const zoneId = values.insideEntityId ?? values.outsideEntitysId ?? 0;
        // One lookup is enough, since `change` sets one side at a time. A change of name or state,
        // or one that clears a side, looks for id 0, and a zone that isn't found passes this
        // check.
        const zone = await this.models.Entity.table.findById(zoneId);
        if (zone?.state === RowState.REMOVED) return failure("ERROR", "The zone is removed.");
        const stored = await this.table.findOne({ controllerId });
        // Inserted with the controller alone, so the answer to a first change shows the defaults,
        // such as state false, and not the new values.
        const passPoint = stored ?? (await this.table.insert({ controllerId }));
        const changed = await this.table.update(values, { controllerId });
        if (!changed) return failure("ERROR", "Error to update pass point.", passPoint);
        return ok("Pass point update successfully.", passPoint);
      }, reduceModelResponse),
    );
  }
}

function notFound(): BasicResponse<never> {
  return failure("ERROR_NOT_FOUND", "Not found any passs point for this controller.");
}
