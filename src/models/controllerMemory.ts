import { Op, Sequelize } from "sequelize";
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { bigint, integer, json, type NewRow, primaryKey, type Row, reference } from "./database/columns.ts";
import {
  errorFromModel,
  errorLoggedBy,
  type Maybe,
  Model,
  type UpdateResult,
  wrongIncomingData,
} from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const log = new Log("CONTROLLER_MEMORY", process.env.MODELS_LOG_LEVEL);

/** The access that a card has at one controller. */
export interface CardRule {
  accessTypeSource: "ever" | "never" | "schedule";
  /** With "schedule", one bit for each period of the zone. */
  activePeriodMask: number | null;
}

const columns = {
  id: primaryKey(),
  memoryFrom: integer({ required: true }),
  /** The last byte, included. */
  memoryTo: integer({ required: true }),
  updateTime: bigint({ required: true }),
  /** The access rule that was written with the card, or empty text. */
  configIdentifier: json<CardRule | "">()({ required: true }),
  identifierId: reference("Identifiers", { onDelete: "CASCADE" }),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
export type ControllerMemoryRow = Row<Columns>;

interface Slot {
  identifierId: number;
  controllerId: number;
  memoryFrom: number;
  memoryTo: number;
  updateTime?: Maybe<number>;
  configIdentifier?: Maybe<CardRule>;
}

/** Which card occupies which bytes of a controller's card memory. */
export class ControllerMemory extends Model<Columns> {
  static readonly definition = defineTable("ControllerMemories", columns, ["controllerId", "identifierId"]);

  /** A card has one slot in a controller: written into another cell, it takes its slot along. */
  createOrUpdateIdentifier(slot: Slot): Promise<BasicResponse<ControllerMemoryRow | UpdateResult>> {
    const { identifierId, controllerId, memoryFrom, memoryTo } = slot;
    const updateTime = slot.updateTime || Date.now();
    const values = {
      memoryFrom,
      memoryTo,
      updateTime,
      configIdentifier: slot.configIdentifier ?? ("" as const),
    };
    const pair = { identifierId, controllerId };
    return this.inTurn(`${controllerId} ${identifierId}`, () =>
      attempt<ControllerMemoryRow | UpdateResult>(async () => {
        if (!(await this.table.findOne(pair)))
          return ok("Create successfully", await this.table.insert({ ...pair, ...values }));
        const changed = await this.table.update(values, pair);
        if (!changed) return failure("ERROR", "Update identifiers in memory done with errors", [changed]);
        return ok("Update identifiers in memory done successfully", [changed]);
      }, errorLoggedBy(log)),
    );
  }

  /** Adds the slots of cards that have none yet. */
  addSlots(slots: readonly Slot[]): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      const updateTime = Date.now();
      await this.table.insertAll(
        slots.map((slot) => ({
          updateTime,
          ...slot,
          configIdentifier: slot.configIdentifier ?? "",
        })) as NewRow<Columns>[],
      );
      return ok("Create successfully");
    }, errorFromModel);
  }

  /** Notes that cards were written anew in their cells, all with the same rule. */
  updateRule(
    controllerId: number,
    identifierId: number[],
    configIdentifier: CardRule | "",
  ): Promise<BasicResponse<number>> {
    return attempt(async () => {
      const values = { updateTime: Date.now(), configIdentifier };
      const changed = await this.table.update(values, { controllerId, identifierId });
      return ok("Update identifiers in memory done successfully", changed);
    }, errorFromModel);
  }

  deleteIdentifier(pair: {
    identifierId?: Maybe<number>;
    controllerId?: Maybe<number>;
  }): Promise<BasicResponse<ControllerMemoryRow>> {
    return attempt(async () => {
      const { identifierId, controllerId } = pair;
      if (identifierId == null || controllerId == null) return wrongIncomingData(pair);
      const slot = await this.table.findOne({ identifierId, controllerId });
      if (!slot)
        return failure(
          "ERROR_NOT_FOUND",
          `Memory cell for identfier:[${identifierId}] in controller:[${controllerId}]`,
        );
      await this.table.delete({ id: slot.id });
      return ok("Update identifier in memory done successfully", slot);
    }, errorFromModel);
  }

  /** The controllers that hold a card. */
  getCntrlIdByIdentifier(
    identifierId: Maybe<number>,
  ): Promise<BasicResponse<Pick<ControllerMemoryRow, "controllerId">[]>> {
    return attempt(async () => {
      if (identifierId == null) return wrongIncomingData(identifierId);
      const slots = await this.table.find({ where: { identifierId } });
      return ok(
        "Controllers ID get successfully",
        slots.map(({ controllerId }) => ({ controllerId })),
      );
    }, errorFromModel);
  }

  /** Finds the cards in controllers whose validity is over, or whose owners are among these. */
  findEnded(
    employeeIds: readonly number[],
    now: number,
  ): Promise<BasicResponse<Pick<ControllerMemoryRow, "controllerId" | "identifierId">[]>> {
    return attempt(async () => {
      const owners = employeeIds.map(Number).join(", ") || "NULL";
      const ended = `("validTo" > 0 AND "validTo" < ${Number(now)}) OR "employeeId" IN (${owners})`;
      const cards = Sequelize.literal(`(SELECT "id" FROM "Identifiers" WHERE ${ended})`);
      const columns = ["controllerId", "identifierId"] as const;
      const slots = await this.table.findAll({ identifierId: { [Op.in]: cards } }, { columns });
      return ok("Cards without access found", slots);
    }, errorFromModel);
  }

  getIdentifierByCntrlId(controllerId: Maybe<number>): Promise<BasicResponse<ControllerMemoryRow[]>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      return ok("Ids get successfully", await this.table.find({ where: { controllerId } }));
    }, errorFromModel);
  }

  /** Which bytes of a controller's card memory have cards: the first and the last one of each. */
  findOccupied(controllerId: number): Promise<BasicResponse<[number, number][]>> {
    return attempt(async () => {
      const occupied: [number, number][] = [];
      for await (const rows of this.table.digits(["memoryFrom", "memoryTo"], { controllerId }))
        for (const row of rows) occupied.push(row.split(" ").map(Number) as [number, number]);
      return ok("Occupied memory found", occupied);
    }, errorFromModel);
  }

  getIdentifiersQtyByCntrl(controllerId: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      const done = "Get quantity of all identifiers on this controller done successfully";
      return ok(done, await this.table.count({ controllerId }));
    }, errorFromModel);
  }

  deleteByCntrlId(controllerId: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      const deleted = await this.table.delete({ controllerId });
      return ok("Delete all identifiers in memory for this controller", deleted);
    }, errorFromModel);
  }

  deleteIdentArrByCntr(
    controllerId: Maybe<number>,
    identifierIds: Maybe<number[]>,
  ): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId, identifierIds);
      const deleted = await this.table.delete({ controllerId, identifierId: identifierIds ?? [] });
      return ok("Delete  identifiers in memory for this controller", deleted);
    }, errorFromModel);
  }
}
