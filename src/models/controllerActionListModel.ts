import { DataTypes } from "sequelize";
import { date, json, primaryKey, type Row, reference } from "./database/columns.ts";
import { Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** The access rule, and the status of the card, each as JSON text: it is encoded once more on its way in. */
  accessType: json<string>()({ required: true }),
  statusFlags: json<string>()({ required: true }),
  /** When the card was first queued. */
  createdAt: date({ required: true, default: DataTypes.NOW }),
  identifierId: reference("Identifiers", { required: true, onDelete: "CASCADE" }),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
export type ControllerActionRow = Row<Columns>;

/** Changes of cards that wait to be written into controllers, at most one for a card and a controller. */
export class ControllerAction extends Model<Columns> {
  static readonly definition = defineTable("ControllerActions", columns, ["controllerId", "identifierId"]);
}
