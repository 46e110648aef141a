import { Op } from "sequelize";
import { attempt, type BasicResponse, ok } from "../utils/response.ts";
import { primaryKey, reference, string } from "./database/columns.ts";
import { errorFromModel, Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
  /** "AUTO" when the system has asked for it, "MANUAL" when somebody has. */
  mode: string({ required: true }),
  user: string(),
};

interface SyncOrigin {
  mode: string;
  user: string;
}

/** Controllers that are to get all their cards anew, until they have them. It outlives the end of the server. */
export class RequestedCardWrite extends Model<typeof columns> {
  static readonly definition = defineTable("RequestedCardWrites", columns);

  ask(controllerId: number, origin: SyncOrigin): Promise<BasicResponse<undefined>> {
    return this.change(controllerId, () =>
      this.table.connection.transaction(() => this.store([controllerId], origin)),
    );
  }

  /** The same for all controllers that serve a zone, or for some of them. Answers which they are. */
  askInZones(origin: SyncOrigin, controllerIds?: readonly number[]): Promise<BasicResponse<number[]>> {
    return this.table.connection.save(async () => {
      const where = { entityId: { [Op.ne]: null }, ...(controllerIds && { id: [...controllerIds] }) };
      const ids = await this.models.Controller.table.ids({ where });
      await this.store(ids, origin);
      return ok("OK", ids);
    }, errorFromModel);
  }

  end(controllerId: number): Promise<BasicResponse<undefined>> {
    return this.change(controllerId, () => this.table.delete({ controllerId }));
  }

  private async store(controllerIds: number[], { mode, user }: SyncOrigin): Promise<void> {
    await this.table.delete({ controllerId: controllerIds });
    await this.table.insertAll(controllerIds.map((controllerId) => ({ controllerId, mode, user })));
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
