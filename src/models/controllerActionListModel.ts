import { DataTypes } from "sequelize";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { date, json, primaryKey, type Row, reference } from "./database/columns.ts";
import { errorFromModel, type Maybe, Model, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, isComplete, type PageQuery } from "./database/table.ts";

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

interface Pair {
  identifierId: number;
  controllerId: number;
}

/** Changes of cards that wait to be written into controllers, at most one for a card and a controller. */
export class ControllerAction extends Model<Columns> {
  static readonly definition = defineTable("ControllerActions", columns, ["controllerId", "identifierId"]);

  getAllByIdentId(identifierId: Maybe<number>): Promise<BasicResponse<ControllerActionRow[]>> {
    return attempt(async () => {
      if (identifierId == null) return wrongIncomingData(identifierId);
      return ok("Ids get successfully", await this.table.find({ where: { identifierId } }));
    }, errorFromModel);
  }

  getAllByCntrlId(controllerId: Maybe<number>): Promise<BasicResponse<ControllerActionRow[]>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      return ok("Ids get successfully", await this.table.find({ where: { controllerId } }));
    }, errorFromModel);
  }

  deleteAllByCntrlId(controllerId: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      return ok("Actions delete successfully", await this.table.delete({ controllerId }));
    }, errorFromModel);
  }

  deleteAllByIdnId(identifierId: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (identifierId == null) return wrongIncomingData(identifierId);
      const deleted = await this.table.delete({ identifierId });
      if (!deleted) return failure("ERROR_NOT_FOUND", "Action by this crd not found");
      return ok("Destroy all action by this cards");
    }, errorFromModel);
  }

  delete(controllerId: Maybe<number>, id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (controllerId == null || id == null) return wrongIncomingData(controllerId, id);
      await this.table.delete({ id, controllerId });
      return ok("Destroy action done");
    }, errorFromModel);
  }

  deleteOne(pair: Partial<Pair>): Promise<BasicResponse<ControllerActionRow>> {
    return attempt(async () => {
      const { identifierId, controllerId } = pair;
      if (identifierId == null || controllerId == null) return wrongIncomingData(pair);
      const action = await this.table.findOne({ identifierId, controllerId });
      if (!action)
        return failure(
          "ERROR_NOT_FOUND",
          `Memory cell for identfier:[${identifierId}] in controller:[${controllerId}]`,
        );
      await this.table.delete({ id: action.id });
      return ok("Update identifier in memory done successfully", action);
    }, errorFromModel);
  }

  deleteOneByProps(pair: Partial<Pair>): Promise<BasicResponse<ControllerActionRow>> {
    return this.deleteOne(pair);
  }

  deleteAll(identifierId: Maybe<number>, controllerIds: Maybe<number[]>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (identifierId == null || !controllerIds) return wrongIncomingData(identifierId, controllerIds);
      await this.table.delete({ identifierId, controllerId: controllerIds });
      return ok("Delete identifier in memory done successfully");
    }, reduceModelResponse);
  }

  /** One page of a controller's actions. A search text filters nothing. */
  getAllByCntrlIdAndFilter(query: Maybe<PageQuery>, controllerId: number) {
    return attempt(async () => {
      if (!isComplete(query)) return wrongIncomingData(query, controllerId);
      const { data: actions, ...totals } = await this.table.page(
        { ...query, whereLike: "" },
        {
          accessType: "accessType",
          statusFlags: "statusFlags",
          createdAt: "createdAt",
          "Identifier.number": this.table.reached("identifierId", "number"),
        },
        { controllerId },
      );
      if (actions.length === 0) return failure("ERROR_NOT_FOUND", "Controllers does not have any events", []);
      const cards = await this.models.Identifier.table.byId(
        actions.map(({ identifierId }) => identifierId),
        ["id", "number"],
      );
      const data = actions.map(({ id, createdAt, accessType, statusFlags, identifierId }) => ({
        id,
        createdAt,
        accessType,
        statusFlags,
        identifier: cards.get(identifierId) ?? {},
      }));
      return ok("Controllers events get ok", { ...totals, data });
    });
  }
}
