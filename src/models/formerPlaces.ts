import { attempt, type BasicResponse, ok } from "../utils/response.ts";
import { bigint, integer, primaryKey, reference, string } from "./database/columns.ts";
import { errorFromModel, Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  converterId: reference("Converters", { required: true, onDelete: "CASCADE" }),
  address: string({ required: true }),
  port: integer({ required: true }),
  leftAt: bigint({ required: true }),
};

interface Place {
  address: string;
  port: number;
}

/** So long after a move the new place is as well known as the old one was. */
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Where converters were on the network before a search or a call told that they had moved. Anybody can tell that while one is
 * without power, and it comes back to its former place.
 */
export class FormerPlace extends Model<typeof columns> {
  static readonly definition = defineTable("FormerPlaces", columns);

  /** A converter has moved. Of several moves in a row the first one counts, until it is back. */
  leave(converterId: number, from: Place, to: Place): Promise<BasicResponse<undefined>> {
    return this.inTurn(converterId, () =>
      attempt(async () => {
        const known = await this.table.findOne({ converterId });
        const isBack = known?.address === to.address && known.port === to.port;
        if (known && !isBack && Date.now() - known.leftAt < DAY_MS) return ok("OK");
        await this.table.delete({ converterId });
        const { address, port } = from;
        if (!isBack) await this.table.insert({ converterId, address, port, leftAt: Date.now() });
        return ok("OK");
      }, errorFromModel),
    );
  }

  forget(converterId: number): Promise<BasicResponse<number>> {
    return attempt(async () => ok("OK", await this.table.delete({ converterId })), errorFromModel);
  }
}
