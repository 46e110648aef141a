/*
 * Stores the version text of the database and reads it back. `get` takes the first row found,
 * without a condition, so its answer is definite only while the table holds a single row.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { primaryKey, type Row, string } from "./database/columns.ts";
import { errorFromModel, Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  version: string({ required: true, default: "base" }),
};

type VersionRow = Row<typeof columns>;

/** The one row that names the schema version of the database. */
export class Version extends Model<typeof columns> {
  static readonly definition = defineTable("Versions", columns);

  get(): Promise<BasicResponse<VersionRow>> {
    return attempt(async () => {
      const row = await this.table.findOne();
      return row ? ok("Get version succsesfully", row) : failure("ERROR_NOT_FOUND", "Version DB not found");
    }, errorFromModel);
  }

  /**
   * Null inserts a row without looking for an existing one, so it suits only an empty table;
   * otherwise pass the id that `get` returned.
   */
  versionUpdate(id: number | null, version: string): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (id === null) await this.table.insert({ version });
      else await this.table.update({ version }, { id });
      return ok("Update version succsesfully");
    }, errorFromModel);
  }
}
