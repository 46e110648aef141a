import { bigint, integer, json, primaryKey, type Row, reference } from "./database/columns.ts";
import { Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

/** The access that a card has at one controller. */
export interface CardRule {
  accessTypeSource: "ever" | "never" | "schedule";
  /** Of "schedule": a bit for each period of the zone. */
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

/** Which card occupies which bytes of a controller's card memory. */
export class ControllerMemory extends Model<Columns> {
  static readonly definition = defineTable("ControllerMemories", columns, ["controllerId", "identifierId"]);
}
