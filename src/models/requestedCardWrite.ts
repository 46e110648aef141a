import { Op } from "sequelize";
import { attempt, type BasicResponse, ok, unwrap } from "../utils/response.ts";
import { primaryKey, reference, string } from "./database/columns.ts";
import { errorFromModel, Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  /** Who has asked for it. */
  mode: string({ required: true }),
  user: string(),
};

/** Controllers that are to get all their cards anew, until they have them. It outlives the end of the server. */
export class RequestedCardWrite extends Model<typeof columns> {
  static readonly definition = defineTable("RequestedCardWrites", columns);

  ask(controllerId: number, origin: { mode: string; user: string }): Promise<BasicResponse<undefined>> {
    const replace = async () => {
      await this.table.delete({ controllerId });
      await this.table.insert({ controllerId, mode: origin.mode, user: origin.user });
    };
    return this.change(controllerId, () => this.table.connection.transaction(replace));
  }

  /** The same for all controllers that serve a zone, or for some of them. */
  askInZones(
    origin: { mode: string; user: string },
    controllerIds?: readonly number[],
  ): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      const where = { entityId: { [Op.ne]: null }, ...(controllerIds && { id: [...controllerIds] }) };
      for (const id of await this.models.Controller.table.ids({ where })) unwrap(await this.ask(id, origin));
      return ok("OK");
    }, errorFromModel);
  }

  end(controllerId: number): Promise<BasicResponse<undefined>> {
    return this.change(controllerId, () => this.table.delete({ controllerId }));
  }

  private change(controllerId: number, work: () => Promise<unknown>): Promise<BasicResponse<undefined>> {
    return this.inTurn(controllerId, () =>
      attempt(async () => {
        await work();
        return ok("OK");
      }, errorFromModel),
    );
  }
}
