/*
 * Keeps the table of number forms and fills it at the start. The default method compares the count
 * of stored rows with the built-in list and inserts what is absent, and read returns the whole
 * table. Both report failures as responses instead of throwing.
 */
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { primaryKey, type Row, stamps, string } from "./database/columns.ts";
import { ExchangeableModel, errorFromModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  type: string(),
  /** The entry pattern of a number in this form. */
  mask: string(),
  ...stamps,
};

type Columns = typeof columns;
export type IdentifierTypeRow = Row<Columns>;

/**
 * The ids are fixed because identifiers refer to them: the column identifierTypeId defaults to 2,
 * which is DALLAS here. The order matters as well, since default picks the missing rows by
 * position.
 */
const types = [
  { id: 1, type: "EM_MARINE", mask: "999,99999" },
  { id: 2, type: "DALLAS", mask: "00:00:00:00:00:00" },
  { id: 3, type: "DECIMAL", mask: "999999999" },
  { id: 4, type: "CODE", mask: "999999" },
];

const log = new Log("IdentifierType", process.env.MODELS_LOG_LEVEL);

/** The forms in which the number of an identifier can be written. */
export class IdentifierType extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("IdentifierTypes", columns);

  override async default(): Promise<BasicResponse<IdentifierTypeRow | undefined>> {
    log.info("Init identifier in base");
    try {
      // Only the count is compared: 0 inserts all four, 3 inserts just CODE, and another count
      // inserts nothing.
      const stored = await this.table.count();
      // Early versions had three types.
      const missing = stored === 0 ? types : stored === 3 ? types.slice(3) : [];
      const [first] = await this.table.insertAll(missing);
      // The first row is returned only when the table was empty, so data stays undefined after a
      // mere top-up.
      return ok("Default identifier type done.", stored === 0 ? first : undefined);
    } catch (error) {
      log.error("Init identifier type in base ", error);
      return failure("ERROR", "Error create identifier type", error);
    }
  }

  read(): Promise<BasicResponse<IdentifierTypeRow[]>> {
    return attempt(async () => {
      const types = await this.table.find();
      if (types.length === 0) return failure("ERROR_NOT_FOUND", "Identifier types not found", []);
      return ok("Get identifier type successfully", types);
    }, errorFromModel);
  }
}
